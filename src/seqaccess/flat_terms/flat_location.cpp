#include "seqaccess/flat_terms/flat_location.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/kx_cache.h"
#include "objmgr/sequence_hooks.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/gather/loc_remap.h"
#include "seqaccess/locations/mapped_fuzz.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

std::string range_text(const char* format, int64_t from, int64_t to) {
  char text[64];
  std::snprintf(text, sizeof text, format, static_cast<long>(from), static_cast<long>(to));
  return text;
}

const char* limit_mark(int32_t limit) {
  if (limit == LIM_GT || limit == LIM_TR) return ">";
  return limit == LIM_LT || limit == LIM_TL ? "<" : "";
}

// A point with an uncertain position, or a site between two residues. `n` is counted from 1.
std::string fuzzy_text(int64_t n, const IntFuzz& fuzz, bool is_site) {
  switch (fuzz.choice) {
    case FUZZ_P_M:
      if (!is_site) return range_text("(%ld.%ld)", n - fuzz.a, n + fuzz.a);
      return range_text("(%ld.%ld)", n - fuzz.a, n) + ".." + range_text("(%ld.%ld)", n, n + fuzz.a);
    case FUZZ_RANGE:
      return range_text(is_site ? "%ld^%ld" : "(%ld.%ld)", int64_t{fuzz.b} + 1,
                        int64_t{fuzz.a} + 1);
    case FUZZ_PCT: {
      const int64_t thousandths = n * fuzz.a;
      return range_text(is_site ? "%ld^%ld" : "(%ld.%ld)", (n * 1000 - thousandths) / 1000,
                        (n * 1000 + thousandths) / 1000);
    }
    case FUZZ_LIM:
      if (is_site && fuzz.a == LIM_TR) return range_text("%ld^%ld", n, n + 1);
      if (is_site && fuzz.a == LIM_TL && n > 1) return range_text("%ld^%ld", n - 1, n);
      return limit_mark(fuzz.a) + std::to_string(n);
    default:
      return std::to_string(n);
  }
}

const SeqLoc* parts_in(const SeqLoc& location) { return record_of<SeqLoc>(&location); }

void append_part(std::string& list, const std::string& part) {
  if (part.empty()) return;
  if (!list.empty() && list.back() != '(') list += ',';
  list += part;
}

}  // namespace

bool FlatLocationWriter::is_own(const SeqId* id) const { return SeqIdIn(id, sequence_->id); }

// Virtual sequences are not shown: nobody can look them up.
bool FlatLocationWriter::is_real_id(const SeqId* id) const {
  if (!id) return false;
  if (is_own(id)) return true;
  const Bioseq* other = BioseqFind(id);
  return !other || other->repr != REPR_VIRTUAL;
}

// Does the part only tell that something is missing between the others?
bool FlatLocationWriter::FlatVirtLoc(const SeqLoc& part) const {
  switch (part.choice) {
    case SEQLOC_NULL:
      return true;
    case SEQLOC_WHOLE:
      return !is_real_id(record_of<SeqId>(&part));
    case SEQLOC_INT:
      return !part.data.pointer_value || !is_real_id(record_of<SeqInt>(&part)->id);
    case SEQLOC_PNT:
      return !part.data.pointer_value || !is_real_id(record_of<SeqPnt>(&part)->id);
    default:
      return false;
  }
}

std::string FlatLocationWriter::FF_DoFlatLoc(const SeqLoc& location, bool allow_complement) {
  if (allow_complement && SeqLocStrand(&location) == STRAND_MINUS) {
    const OwnedLocation turned(SeqLocCopy(&location));
    SeqLocRevCmp(turned.get());
    const std::string text = FF_DoFlatLoc(*turned, false);
    return text.empty() ? "" : "complement(" + text + ")";
  }
  if (FlatVirtLoc(location)) return "";
  switch (location.choice) {
    case SEQLOC_MIX:
    case SEQLOC_PACKED_INT:
      for (const SeqLoc& part : each(parts_in(location))) {
        if (FlatVirtLoc(part)) return order_text(parts_in(location));
      }
      return join_text(parts_in(location), "join(");
    case SEQLOC_EQUIV:
      return join_text(parts_in(location), "one-of(");
    default:
      return FlatLocElement(location);
  }
}

std::string FlatLocationWriter::join_text(const SeqLoc* parts, const char* opening) {
  std::string text;
  int32_t count = 0;
  for (const SeqLoc& part : each(parts)) {
    const std::string part_text = FF_DoFlatLoc(part, false);
    if (part_text.empty()) continue;
    append_part(text, part_text);
    ++count;
  }
  return count > 1 ? opening + text + ")" : text;  // a single part is joined to nothing
}

// Neighbours that nothing separates are joined: "order(join(a,b),c)".
std::string FlatLocationWriter::order_text(const SeqLoc* parts) {
  std::string text = "order(";
  const size_t start = text.size();
  std::string run;  // of joined intervals
  int run_length = 0;
  const auto end_run = [&] {
    append_part(text, run_length > 1 ? "join(" + run + ")" : run);
    run.clear();
    run_length = 0;
  };
  for (const SeqLoc& part : each(parts)) {
    if (FlatVirtLoc(part)) {
      end_run();
      continue;
    }
    const std::string part_text = FF_DoFlatLoc(part, false);
    if (part_text.empty()) continue;
    if (run_length == 0 && part.choice != SEQLOC_INT) {
      append_part(text, part_text);  // a join begins with an interval
      continue;
    }
    append_part(run, part_text);
    ++run_length;
  }
  end_run();
  return text.size() == start ? "" : text + ")";
}

std::string FlatLocationWriter::FlatLocElement(const SeqLoc& element) {
  const auto on_strand = [](uint8_t strand, const std::string& text) {
    return strand == STRAND_MINUS ? "complement(" + text + ")" : text;
  };
  if (!element.data.pointer_value) return "";
  switch (element.choice) {
    case SEQLOC_WHOLE: {
      const auto* id = record_of<SeqId>(&element);
      const Bioseq* whole = is_own(id) ? sequence_ : BioseqFind(id);
      if (!whole) return "";
      std::string text = FlatLocPoint(id, 0, nullptr, false);
      if (has_two_ends(whole->length)) text += ".." + std::to_string(whole->length);
      return text;
    }
    case SEQLOC_INT: {
      const auto& interval = *record_of<SeqInt>(&element);
      std::string text = FlatLocPoint(interval.id, interval.from, interval.if_from, false);
      if (interval.to > 0 && (interval.to != interval.from || interval.if_from || interval.if_to)) {
        text += ".." + FlatLocPoint(nullptr, interval.to, interval.if_to, false);
      }
      return on_strand(interval.strand, text);
    }
    case SEQLOC_PNT: {
      const auto& point = *record_of<SeqPnt>(&element);
      return on_strand(point.strand, FlatLocPoint(point.id, point.point, point.fuzz, true));
    }
    case SEQLOC_PACKED_PNT: {
      const auto* points = record_of<PackSeqPnt>(&element);
      std::string text;
      for (const PackSeqPnt& block : each(points)) {
        for (int i = 0; i < block.used; ++i) {
          append_part(text, FlatLocPoint(points->id, block.pnts[i], points->fuzz, false));
        }
      }
      return text;
    }
    case SEQLOC_BOND: {
      const auto& bond = *record_of<SeqBond>(&element);
      if (!bond.a || !bond.a->id) return "";
      std::string text = "bond(" + FlatLocPoint(bond.a->id, bond.a->point, bond.a->fuzz, false);
      if (bond.b) text += "," + FlatLocPoint(nullptr, bond.b->point, bond.b->fuzz, false);
      return text + ")";
    }
    default:
      return "";
  }
}

std::string FlatLocationWriter::FlatLocPoint(const SeqId* id, int32_t position, const IntFuzz* fuzz,
                                             bool is_site) {
  std::string text;
  if (id && !is_own(id)) text = (is_site && fuzz ? accession_of_site(id) : accession(id)) + ":";
  const int64_t n = int64_t{position} + 1;
  return text += fuzz ? fuzzy_text(n, *fuzz, is_site) : std::to_string(n);
}

namespace {

// The best identifier of a sequence that a report can name comes first.
constexpr uint8_t kIdOrder[kSeqIdKinds] = {0,  18, 9, 10, 19, 1, 2, 13, 14, 15, 4,
                                           17, 16, 3, 11, 12, 5, 6, 7,  8,  0};

class ReportLocationWriter : public FlatLocationWriter {
 public:
  ReportLocationWriter(Bioseq* sequence, bool* problem)
      : FlatLocationWriter(sequence), problem_(problem) {}

 protected:
  std::string accession(const SeqId* id) override {
    std::string text;
    if (const Bioseq* loaded = BioseqFind(id)) {
      text = best_of(loaded->id);
    } else if (id->choice == SEQID_KX) {
      text = GetAccnVerFromServer(id->data.int_value);
      if (!text.empty()) return text;
      const Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(id->data.int_value));
      text = best_of(known.get());
    }
    if (text.empty()) {
      Bioseq* fetched = BioseqLockById(id);
      if (fetched) text = best_of(fetched->id);
      BioseqUnlock(fetched);
    }
    if (text.empty()) text = written(id);
    if (!text.empty()) return text;
    note_problem();
    return "?00000";
  }

 private:
  std::string best_of(const SeqId* ids) { return written(SeqIdSelect(ids, kIdOrder, kSeqIdKinds)); }
  std::string written(const SeqId* id) {
    if (!id) return "";
    if (id->choice != SEQID_KX) return seqid_text(id, SEQID_TEXT_ACC_VERSION);
    note_problem();  // a number is no accession
    return seqid_text(id, SEQID_TEXT_FASTA_LONG);
  }
  void note_problem() {
    if (problem_) *problem_ = true;
  }

  bool* problem_;
};

// The uncertainty of a point whose part may lie the other way round in the whole.
IntFuzz* fuzz_on_master(const SeqPnt& point, const SeqPnt& merged) {
  const bool turned = (point.strand == STRAND_MINUS) != (merged.strand == STRAND_MINUS);
  const auto place = [&](int32_t position) {
    const int64_t distance = int64_t{position} - point.point;
    return static_cast<int32_t>(merged.point + (turned ? -distance : distance));
  };
  return mapped_fuzz(point.fuzz, turned, [&](int32_t from, int32_t to) {
    return MappedStretch(std::minmax({place(from), place(to)}));
  });
}

// A location in the coordinates of the segmented sequence that its parts belong to.
OwnedLocation on_master(Bioseq* master, const SeqLoc* location) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(location, &partial5, &partial3);
  const LocationMerge how = {.fuse = true, .nulls = LocationHasNullsBetween(location)};
  const OwnedLocation cut(cut_to_segments(location, master, &partial5, &partial3));
  OwnedLocation merged(SeqLocMerge(master, cut ? cut.get() : location, nullptr, how));
  if (!merged) return nullptr;
  FreeAllFuzz(merged.get());
  SetSeqLocPartial(merged.get(), partial5, partial3);
  if (location->choice == SEQLOC_PNT && merged->choice == SEQLOC_PNT) {
    auto& point = *record_of<SeqPnt>(merged.get());
    if (!point.fuzz) point.fuzz = fuzz_on_master(*record_of<SeqPnt>(location), point);
  }
  return merged;
}

}  // namespace

std::string FFFlatLoc(Bioseq* sequence, const SeqLoc* location, bool master_style, bool* problem) {
  if (!sequence || !location) return "";
  ReportLocationWriter writer(sequence, problem);
  if (!master_style) return writer.write(*location);
  const OwnedLocation merged(location_on_whole(sequence, location));
  return merged ? writer.write(*merged) : "?";
}

SeqLoc* location_on_whole(Bioseq* whole, const SeqLoc* location) {
  return on_master(whole, location).release();
}

namespace {

// Where the parts of a stretch begin, when it runs over the origin of a circle; else nothing.
std::vector<int32_t> turning_points(const SeqLoc* stretch) {
  std::vector<int32_t> starts;
  bool steps_back = false;
  const bool minus = SeqLocStrand(stretch) == STRAND_MINUS;
  for (const SeqLoc& part : parts_of(stretch)) {
    const int32_t start = SeqLocStart(&part);
    steps_back |= !starts.empty() && (minus ? start > starts.back() : start < starts.back());
    starts.push_back(start);
  }
  if (!steps_back || !SeqLocId(stretch)) return {};
  std::ranges::sort(starts);
  return starts;
}

// The interval in pieces that each lie on one side of all points, in its own direction.
void append_pieces(ListBuilder<SeqLocSetFree>& pieces, const SeqLoc& location,
                   const std::vector<int32_t>& points) {
  const OwnedLocation copy(SeqLocCopy(&location));  // gives its ends away
  auto& interval = *record_of<SeqInt>(copy.get());
  std::vector<OwnedLocation> cut;
  const auto add = [&](int32_t from, int32_t to) {
    cut.emplace_back(SeqLocIntNew(from, to, interval.strand, interval.id));
  };
  int32_t from = interval.from;
  for (const int32_t point : points) {
    if (point <= from || point > interval.to) continue;
    add(from, point - 1);
    from = point;
  }
  add(from, interval.to);
  std::swap(record_of<SeqInt>(cut.front().get())->if_from, interval.if_from);
  std::swap(record_of<SeqInt>(cut.back().get())->if_to, interval.if_to);
  if (interval.strand == STRAND_MINUS) std::ranges::reverse(cut);
  for (OwnedLocation& piece : cut) pieces.append(piece.release());
}

// What lies on both ends of a stretch over the origin isn't one piece there. Null for the rest.
OwnedLocation cut_for_stretch(const SeqLoc* location, const SeqLoc* stretch) {
  const bool has_intervals = location->choice == SEQLOC_INT ||
                             location->choice == SEQLOC_PACKED_INT ||
                             location->choice == SEQLOC_MIX;
  const std::vector<int32_t> points =
      has_intervals ? turning_points(stretch) : std::vector<int32_t>();
  if (points.empty()) return nullptr;
  const int32_t first = SeqLocStart(stretch), last = SeqLocStop(stretch);
  ListBuilder<SeqLocSetFree> pieces;
  for (const SeqLoc& part : parts_of(location)) {
    const auto* interval = part.choice == SEQLOC_INT ? record_of<SeqInt>(&part) : nullptr;
    const bool covers_all = interval && interval->from <= first && interval->to >= last;
    if (interval && interval->id && !covers_all) {
      append_pieces(pieces, part, points);
    } else {
      pieces.append(SeqLocCopy(&part));
    }
  }
  OwnedLocation cut(new_record<SeqLoc>());
  cut->choice = SEQLOC_MIX;
  cut->data.pointer_value = pieces.release();
  return cut;
}

SeqLoc* map_to_stretch(const SeqId* new_id, const SeqLoc* stretch, const SeqLoc* location,
                       int32_t offset, bool reverse) {
  const OwnedLocation cut = cut_for_stretch(location, stretch);
  return SeqLocReMap(new_id, stretch, cut ? cut.get() : location, offset, reverse);
}

}  // namespace

SeqLoc* SeqLocReMapEx(const SeqId* new_id, const SeqLoc* segment, const SeqLoc* location,
                      int32_t offset, bool reverse, bool master_style) {
  if (!new_id || !segment || !location) return nullptr;
  if (!master_style) {
    const SearchScope everywhere(nullptr);
    return map_to_stretch(new_id, segment, location, offset, reverse);
  }
  const SeqId* id = SeqLocId(segment);
  Bioseq* master = id ? BioseqFind(id) : nullptr;
  const SearchScope everywhere(nullptr);
  if (!master && id) master = BioseqFind(id);
  if (!master) return nullptr;
  const OwnedLocation merged = on_master(master, location);
  if (!merged) return nullptr;
  SeqLoc* mapped = map_to_stretch(new_id, segment, merged.get(), offset, reverse);
  const Owned<SeqId, SeqIdFree> best(SeqIdStripLocus(SeqIdDup(SeqIdFindBest(master->id, 0))));
  return SeqLocReplaceID(mapped, best.get());
}

void A2VQSeqLocReplaceID(SeqLoc* location, const SeqLoc* reference) {
  if (const Bioseq* sequence = BioseqFindFromSeqLoc(reference)) {
    SeqLocReplaceID(location, SeqIdFindBest(sequence->id, 0));
  }
}

}  // namespace quorl

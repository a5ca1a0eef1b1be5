#include "seqaccess/locations/product_mapping.h"

#include <algorithm>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"

namespace quorl {

namespace {

enum class End { start, stop };  // of a location, on its strand

bool has_limit(const IntFuzz* fuzz, int32_t limit) {
  return fuzz && fuzz->choice == FUZZ_LIM && fuzz->a == limit;
}

// An end is partial when its limit points outwards. On the minus strand the start is on the right.
bool is_on_left(uint8_t strand, End end) { return (strand == STRAND_MINUS) == (end == End::stop); }

bool is_partial(const SeqLoc* part, End end) {
  if (part->choice == SEQLOC_PNT) {
    return has_limit(record_of<SeqPnt>(part)->fuzz, end == End::start ? LIM_LT : LIM_GT);
  }
  if (part->choice != SEQLOC_INT) return false;
  const auto* interval = record_of<SeqInt>(part);
  return is_on_left(interval->strand, end) ? has_limit(interval->if_from, LIM_LT)
                                           : has_limit(interval->if_to, LIM_GT);
}

void make_partial(SeqLoc* part, End end) {
  IntFuzz** fuzz;
  bool left;
  if (part->choice == SEQLOC_INT) {
    auto* interval = record_of<SeqInt>(part);
    left = is_on_left(interval->strand, end);
    fuzz = left ? &interval->if_from : &interval->if_to;
  } else if (part->choice == SEQLOC_PNT) {
    left = is_on_left(record_of<SeqPnt>(part)->strand, end);
    fuzz = &record_of<SeqPnt>(part)->fuzz;
  } else {
    return;
  }
  IntFuzzFree(*fuzz);
  *fuzz = new_limit(left ? LIM_LT : LIM_GT);
}

void carry_partial_end(const SeqLoc* from, SeqLoc* to, End end) {
  if (is_partial(from, end)) make_partial(to, end);
}

SeqLoc* last_of(SeqLoc* chain) {
  while (chain && chain->next) chain = chain->next;
  return chain;
}

SeqLoc* first_part(const SeqLoc* location) { return SeqLocFindNext(location, nullptr); }

SeqLoc* last_part(const SeqLoc* location) {
  SeqLoc* last = nullptr;
  for (SeqLoc& part : parts_of(location)) last = &part;
  return last;
}

// The intervals that hold the residues `first` to `last`, counted along the location.
SeqLoc* stretch_of(const SeqLoc* location, int32_t first, int32_t last) {
  SeqLoc* intervals = nullptr;
  int64_t passed = 0;  // damaged intervals may be longer than any sequence
  for (const SeqLoc& part : parts_of(location)) {
    const int32_t length = SeqLocLen(&part);
    if (length <= 0) continue;
    const auto from = int32_t(std::max<int64_t>(first - passed, 0));
    const auto to = int32_t(std::min<int64_t>(last - passed, length - 1));
    if (from <= to) {
      const uint8_t strand = SeqLocStrand(&part);
      const int32_t start = SeqLocStart(&part), stop = SeqLocStop(&part);
      const bool minus = strand == STRAND_MINUS;
      SeqLocAdd(&intervals,
                SeqLocIntNew(minus ? stop - to : start + from, minus ? stop - from : start + to,
                             strand, SeqLocId(&part)),
                true);
    }
    passed += length;
    if (passed > last) break;
  }
  return intervals;
}

// `with_rest`: the last residue takes the bases behind its codon with it.
SeqLoc* map_part(const SeqFeat* feature, const SeqLoc* part, bool starts_partial, bool with_rest) {
  const int32_t start = SeqLocStart(part), stop = SeqLocStop(part);
  if (start < 0 || stop < 0) return nullptr;
  SeqLoc* intervals = productInterval_to_locationIntervals(feature, start, stop, starts_partial);
  if (intervals && with_rest) {
    const int32_t behind = bases_before_codons(coding_data(feature)->frame) + 3 * (stop + 1);
    for (SeqLoc& rest : each(stretch_of(feature->location, behind, INT32_MAX))) {
      rest.next = nullptr;
      SeqLocAdd(&intervals, &rest, true);
    }
  }
  if (intervals) {
    carry_partial_end(part, intervals, End::start);
    carry_partial_end(part, last_of(intervals), End::stop);
  }
  return intervals;
}

SeqLoc* map_point(const SeqFeat* feature, const SeqPnt* point) {
  return point ? productInterval_to_locationIntervals(feature, point->point, point->point, false)
               : nullptr;
}

SeqLoc* null_part() { return ValNodeAddPointer(nullptr, SEQLOC_NULL, nullptr); }

SeqLoc* map_location(const SeqFeat* feature, const SeqLoc* on_product, bool with_rest) {
  if (!feature || !feature->product || !on_product) return nullptr;
  if (!SeqIdForSameBioseq(SeqLocId(on_product), SeqLocId(feature->product))) return nullptr;
  ListBuilder<SeqLocSetFree> mapped;
  if (on_product->choice == SEQLOC_BOND) {
    const auto* bond = record_of<SeqBond>(on_product);
    mapped.append(map_point(feature, bond->a));
    if (SeqLoc* second = map_point(feature, bond->b)) {
      mapped.append(null_part());
      mapped.append(second);
    }
    return SeqLocPackage(mapped.release());
  }
  bool starts_partial, stops_partial;
  CheckSeqLocForPartial(on_product, &starts_partial, &stops_partial);
  const SeqLoc* last = last_part(on_product);
  for (const SeqLoc& part : parts_of(on_product)) {
    mapped.append(part.choice == SEQLOC_NULL
                      ? null_part()
                      : map_part(feature, &part, starts_partial, with_rest && &part == last));
  }
  return SeqLocPackage(mapped.release());
}

// The first and last offset along the part where the location lies on it.
struct Overlap {
  int32_t first = INT32_MAX, last = -1;
};
Overlap overlap_of(const SeqLoc* part, const SeqLoc* location) {
  Overlap overlap;
  const int32_t start = SeqLocStart(part), stop = SeqLocStop(part);
  if (start < 0) return overlap;  // no sequence goes that far
  const bool minus = SeqLocStrand(part) == STRAND_MINUS;
  for (const SeqLoc& piece : parts_of(location)) {
    const int32_t from = std::max(SeqLocStart(&piece), start);
    const int32_t to = std::min(SeqLocStop(&piece), stop);
    if (from < 0 || from > to || !SeqIdForSameBioseq(SeqLocId(part), SeqLocId(&piece))) continue;
    overlap.first = std::min(overlap.first, minus ? stop - to : from - start);
    overlap.last = std::max(overlap.last, minus ? stop - from : to - start);
  }
  return overlap;
}

// A part of a coding region, with the ends of its overlap in bases of the protein's codons.
struct CodingStretch {
  int32_t start, end;
  bool partial5, partial3, minus;
};

// The last base that counts when a stretch runs into the terminator, which begins at `codons_end`.
int32_t end_before_terminator(const CodingStretch& stretch, int32_t codons_end) {
  if (stretch.end < codons_end) return stretch.end;
  if (!stretch.partial3) {
    return stretch.partial5 && !stretch.minus ? codons_end - 1 : stretch.end - 3;
  }
  if (stretch.end == codons_end) return stretch.end;
  return stretch.partial5 || stretch.minus ? codons_end - 1 : stretch.end - 3;
}

}  // namespace

SeqLoc* productInterval_to_locationIntervals(const SeqFeat* feature, int32_t from, int32_t to,
                                             bool starts_partial) {
  if (!feature || from < 0 || to < from) return nullptr;
  const CdRegion* region = coding_data(feature);
  if (!region) return stretch_of(feature->location, from, to);
  if (to > INT32_MAX / 3 - 2) return nullptr;
  const int32_t before = bases_before_codons(region->frame);
  const int32_t first = from == 0 && starts_partial ? 0 : before + 3 * from;
  return stretch_of(feature->location, first, before + 3 * to + 2);
}

SeqLoc* productLoc_to_locationLoc(const SeqFeat* feature, const SeqLoc* on_product) {
  return map_location(feature, on_product, false);
}

SeqLoc* aaFeatLoc_to_dnaFeatLoc(const SeqFeat* coding_region, const SeqLoc* on_protein) {
  if (!coding_data(coding_region) || !on_protein) {
    return productLoc_to_locationLoc(coding_region, on_protein);
  }
  bool starts_partial, stops_partial;
  CheckSeqLocForPartial(on_protein, &starts_partial, &stops_partial);
  // An incomplete last codon codes for nothing, but belongs to what goes on behind it.
  const bool with_rest = coding_region->partial && stops_partial &&
                         SeqLocPartialCheck(coding_region->location) & PARTIAL_STOP &&
                         SeqLocStop(on_protein) == sequence_length(SeqLocId(on_protein), false) - 1;
  return map_location(coding_region, on_protein, with_rest);
}

SeqLoc* dnaLoc_to_aaLoc(const SeqFeat* coding_region, const SeqLoc* on_dna, bool merge,
                        int32_t* frame, bool with_terminator) {
  const CdRegion* region = coding_data(coding_region);
  if (!region || !coding_region->product || !on_dna) return nullptr;
  if (SeqLocAinB(on_dna, coding_region->location) < 0) return nullptr;
  const SeqId* protein = SeqLocId(coding_region->product);
  const int32_t length = sequence_length(protein, true);
  if (length < 0) return nullptr;

  const int32_t before = bases_before_codons(region->frame);
  SeqLoc* intervals = nullptr;
  SeqLoc* pending = nullptr;  // the last interval, whose end may still be marked
  const int32_t codons_end = 3 * std::min(length, INT32_MAX / 3);
  int32_t last_residue = -20, last_start = 0;
  int64_t passed = 0;
  auto add_pending = [&](bool is_last) {
    if (!pending) return;
    if (!intervals) carry_partial_end(first_part(on_dna), pending, End::start);
    if (is_last) carry_partial_end(last_part(on_dna), pending, End::stop);
    SeqLocAdd(&intervals, pending, merge);
  };
  for (const SeqLoc& part : parts_of(coding_region->location)) {
    const auto before_part = static_cast<int32_t>(passed);
    passed += std::max(SeqLocLen(&part), 0);
    if (passed > INT32_MAX) break;  // longer than any sequence
    const Overlap overlap = overlap_of(&part, on_dna);
    if (overlap.last < 0) continue;
    CodingStretch stretch;
    CheckSeqLocForPartial(&part, &stretch.partial5, &stretch.partial3);
    stretch.minus = SeqLocStrand(&part) == STRAND_MINUS;
    stretch.start = before_part + overlap.first - before;
    stretch.end = before_part + overlap.last - before;
    if (stretch.start < 0) {
      const bool keeps_bases =
          stretch.partial5 ? stretch.partial3 || !stretch.minus : stretch.partial3 && stretch.minus;
      stretch.start = keeps_bases ? before_part + overlap.first : stretch.start + 3;
    }
    if (!with_terminator) stretch.end = end_before_terminator(stretch, codons_end);
    int32_t first = stretch.start / 3, last = stretch.end / 3;
    if (!with_terminator) last = std::min(last, length - 1);
    if (merge) first = std::max(first, last_residue + 1);
    last_start = stretch.start;
    if (first > last || stretch.start > stretch.end) continue;
    add_pending(false);
    pending = SeqLocIntNew(first, last, STRAND_UNKNOWN, protein);
    last_residue = last;
  }
  add_pending(true);
  if (frame) *frame = last_start % 3;
  return SeqLocPackage(intervals);
}

}  // namespace quorl

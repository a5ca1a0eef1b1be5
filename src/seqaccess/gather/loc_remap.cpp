#include "seqaccess/gather/loc_remap.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "objects/general.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/mapped_fuzz.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

constexpr int32_t kNowhere = -1;

bool lies_on(const SeqLoc* reference, const SeqLoc* location) {
  return SeqLocCompare(reference, location) != SEQLOC_COMP_NONE;
}

// A location of several parts counts as one stretch, except when it has gaps or runs over the
// origin of a circular sequence.
enum class Shape { as_it_is, one_stretch, over_origin };
Shape shape_of(const SeqLoc* location) {
  const bool has_several = location->choice == SEQLOC_PACKED_INT ||
                           location->choice == SEQLOC_PACKED_PNT || location->choice == SEQLOC_MIX;
  if (!has_several || !SeqLocId(location)) return Shape::as_it_is;
  bool is_first = true, crosses = false;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) return Shape::as_it_is;
    const bool minus = SeqLocStrand(&part) == STRAND_MINUS;
    crosses |= SeqLocStart(&part) == 0 && minus == is_first;
    is_first = false;
  }
  return crosses ? Shape::over_origin : Shape::one_stretch;
}

bool any_part_lies_on(const SeqLoc* reference, const SeqLoc* location) {
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice != SEQLOC_NULL && lies_on(reference, &part)) return true;
  }
  return false;
}

// How a location runs along a part of the reference. One on several sequences has no strand of its
// own, but what lies on the part has.
uint8_t strand_along(const SeqLoc* reference, const SeqLoc* location) {
  uint8_t strand = SeqLocStrand(location);
  if (!SeqLocId(location)) {
    for (const SeqLoc& part : parts_of(location)) {
      if (part.choice == SEQLOC_NULL || !lies_on(reference, &part)) continue;
      strand = SeqLocStrand(&part);
      break;
    }
  }
  if (SeqLocStrand(reference) == STRAND_MINUS) return StrandCmp(strand);
  return strand == STRAND_UNKNOWN ? uint8_t{STRAND_PLUS} : strand;
}

// What a part of the reference shows of a location: offsets in the part. An end that lies elsewhere
// is cut to the part's boundary.
struct Extent {
  int32_t left, right;
  bool left_cut, right_cut;
};

Extent extent_on(const SeqLoc* part, const SeqLoc* location, bool over_origin) {
  Extent extent{0, SeqLocLen(part) - 1, true, true};
  uint8_t left_end = OFFSET_LEFT_END, right_end = OFFSET_RIGHT_END;
  if (SeqLocId(location) && !over_origin) {
    if (SeqLocStrand(part) == STRAND_MINUS) std::swap(extent.left, extent.right);
  } else {  // only the reference tells which end is the left one
    left_end = OFFSET_BIO_START;
    right_end = OFFSET_BIO_STOP;
    if (strand_along(part, location) == STRAND_MINUS) std::swap(left_end, right_end);
  }
  if (const int32_t end = GetOffsetInLoc(location, part, left_end); end != kNowhere) {
    extent.left = end;
    extent.left_cut = false;
  }
  if (const int32_t end = GetOffsetInLoc(location, part, right_end); end != kNowhere) {
    extent.right = end;
    extent.right_cut = false;
  }
  // A part that holds both sides of the origin has something of the location at both its ends.
  if (over_origin && extent.right < extent.left) {
    extent.left = 0;
    extent.right = SeqLocLen(part) - 1;
  }
  return extent;
}

bool measure(const SeqLoc* reference, const SeqLoc* location, bool over_origin, MappedSpan* span,
             int32_t shift) {
  int64_t left = std::numeric_limits<int64_t>::max(), right = kNowhere;
  int64_t passed = 0;  // length of the reference's parts before this one
  span->left_cut = span->right_cut = true;
  // Only a reference on one sequence has a strand of its own.
  std::optional<uint8_t> strand;
  if (SeqLocId(location) && SeqLocId(reference)) strand = strand_along(reference, location);
  for (const SeqLoc& part : parts_of(reference)) {
    const int32_t length = std::max(SeqLocLen(&part), 0);
    if (length > 0 && lies_on(&part, location)) {
      if (!strand) strand = strand_along(&part, location);
      const Extent extent = extent_on(&part, location, over_origin);
      span->left_cut &= extent.left_cut;
      span->right_cut &= extent.right_cut;
      left = std::min(left, passed + std::min(extent.left, extent.right));
      right = std::max(right, passed + std::max(extent.left, extent.right));
    }
    passed += length;
  }
  if (right == kNowhere) return false;
  span->strand = *strand;
  span->left = clamped_position(left + shift);
  span->right = clamped_position(right + shift);
  return true;
}

void set_limit(IntFuzz** fuzz, int32_t limit) {
  IntFuzzFree(*fuzz);
  *fuzz = new_limit(limit);
}

// A part whose outer neighbour was lost ends there only because of the cut.
void mark_cut(SeqLoc* part, bool at_start) {
  if (part->choice != SEQLOC_INT) return;
  auto* interval = record_of<SeqInt>(part);
  if (at_start == (interval->strand != STRAND_MINUS)) {
    set_limit(&interval->if_from, LIM_LT);
  } else {
    set_limit(&interval->if_to, LIM_GT);
  }
}

class ReMapper {
 public:
  const SeqId* new_id;
  const SeqLoc* reference;
  int32_t shift;
  bool reversed;

  SeqLoc* map(const SeqLoc* location) const {
    MappedSpan span;
    if (!location || !SeqLocOffset(reference, location, &span, shift)) return nullptr;
    // A reference on several sequences may turn some of them only, which its caller can't tell.
    const bool changes_strand =
        (SeqLocStrand(location) == STRAND_MINUS) != (span.strand == STRAND_MINUS);
    const bool turned = reversed || (!SeqLocId(reference) && changes_strand);
    switch (location->choice) {
      case SEQLOC_WHOLE:
        return interval(span, turned, nullptr, nullptr);
      case SEQLOC_INT: {
        const auto* old = record_of<SeqInt>(location);
        const IntFuzz *from = old->if_from, *to = old->if_to;
        if (turned) std::swap(from, to);
        return interval(span, turned, fuzz(from, location, turned), fuzz(to, location, turned));
      }
      case SEQLOC_PNT: {
        SeqLoc* point = SeqLocPntNew(span.left, span.strand, new_id, false);
        record_of<SeqPnt>(point)->fuzz = fuzz(record_of<SeqPnt>(location)->fuzz, location, turned);
        return point;
      }
      case SEQLOC_PACKED_PNT:
        return points(location, span.strand, turned);
      case SEQLOC_BOND:
        return bond(record_of<SeqBond>(location));
      case SEQLOC_PACKED_INT:
      case SEQLOC_MIX:
      case SEQLOC_EQUIV:
        return parts(location);
      default:
        return nullptr;
    }
  }

 private:
  IntFuzz* fuzz(const IntFuzz* old, const SeqLoc* location, bool turned) const {
    return ReMapIntFuzz(old, turned, reference, location, shift);
  }

  SeqLoc* interval(const MappedSpan& span, bool turned, IntFuzz* from, IntFuzz* to) const {
    SeqLoc* location = SeqLocIntNew(span.left, span.right, span.strand, new_id);
    auto* made = record_of<SeqInt>(location);
    made->if_from = from;
    made->if_to = to;
    // The flags tell of the old ends, which change places when the location is turned round.
    if (turned ? span.right_cut : span.left_cut) set_limit(&made->if_from, LIM_LT);
    if (turned ? span.left_cut : span.right_cut) set_limit(&made->if_to, LIM_GT);
    return location;
  }

  SeqLoc* points(const SeqLoc* location, uint8_t strand, bool turned) const {
    const auto* old = record_of<PackSeqPnt>(location);
    std::vector<int32_t> mapped;
    each_point(old, [&](int32_t point) {
      MappedSpan span;
      const StackInterval place(point, point, old->strand, old->id);
      if (SeqLocOffset(reference, place, &span, shift)) mapped.push_back(span.left);
    });
    if (mapped.empty()) return nullptr;
    if (turned) std::ranges::reverse(mapped);
    PackSeqPnt* made = PackSeqPntNew();
    for (int32_t point : mapped) PackSeqPntPut(made, point);
    made->id = SeqIdDup(new_id);
    made->strand = strand;
    made->fuzz = fuzz(old->fuzz, location, turned);
    return holder(SEQLOC_PACKED_PNT, made);
  }

  SeqLoc* bond(const SeqBond* old) const {
    auto map_point = [&](SeqPnt* point) -> SeqPnt* {
      if (!point) return nullptr;
      SeqLoc place{};
      place.choice = SEQLOC_PNT;
      place.data.pointer_value = point;
      const OwnedLocation mapped(map(&place));
      return mapped ? static_cast<SeqPnt*>(std::exchange(mapped->data.pointer_value, nullptr))
                    : nullptr;
    };
    SeqPnt *a = map_point(old->a), *b = map_point(old->b);
    if (!a) std::swap(a, b);
    if (!a) return nullptr;
    SeqBond* made = SeqBondNew();
    made->a = a;
    made->b = b;
    return holder(SEQLOC_BOND, made);
  }

  SeqLoc* parts(const SeqLoc* location) const {
    std::vector<OwnedLocation> kept;
    bool start_lost = false, end_lost = false;
    auto lose = [&] { (kept.empty() ? start_lost : end_lost) = true; };
    for (const SeqLoc& part : each(parts_chain(location))) {
      const bool is_gap = part.choice == SEQLOC_NULL;
      const bool gap_is_idle = kept.empty() || !part.next || kept.back()->choice == SEQLOC_NULL;
      OwnedLocation mapped(!is_gap       ? map(&part)
                           : gap_is_idle ? nullptr
                                         : holder(part.choice, nullptr));
      if (!mapped) {
        lose();
        continue;
      }
      end_lost = false;
      if (kept.empty() || !merge(kept.back().get(), mapped.get())) {
        kept.push_back(std::move(mapped));
      }
    }
    if (!kept.empty() && kept.back()->choice == SEQLOC_NULL) kept.pop_back();
    if (kept.empty()) return nullptr;

    const bool alternatives = location->choice == SEQLOC_EQUIV, one = kept.size() == 1;
    if (!alternatives) {
      if (start_lost) mark_cut(kept.front().get(), true);
      if (end_lost) mark_cut(kept.back().get(), false);
    }
    if (one) return kept.front().release();
    const bool all_intervals = std::ranges::all_of(
        kept, [](const OwnedLocation& part) { return part->choice == SEQLOC_INT; });
    ListBuilder<SeqLocSetFree> chain;
    for (OwnedLocation& part : kept) chain.append(part.release());
    return holder(alternatives    ? SEQLOC_EQUIV
                  : all_intervals ? SEQLOC_PACKED_INT
                                  : SEQLOC_MIX,
                  chain.release());
  }

  // Intervals that follow each other without a gap become one.
  static bool merge(SeqLoc* last, const SeqLoc* next) {
    if (last->choice != SEQLOC_INT || next->choice != SEQLOC_INT) return false;
    auto *whole = record_of<SeqInt>(last), *more = record_of<SeqInt>(next);
    const bool minus = whole->strand == STRAND_MINUS;
    if (minus != (more->strand == STRAND_MINUS)) return false;
    if (minus && whole->from == more->to + 1) {
      whole->from = more->from;
      std::swap(whole->if_from, more->if_from);
      return true;
    }
    if (!minus && whole->to == more->from - 1) {
      whole->to = more->to;
      std::swap(whole->if_to, more->if_to);
      return true;
    }
    return false;
  }

  static SeqLoc* holder(uint8_t choice, void* data) {
    auto* location = new_record<SeqLoc>();
    location->choice = choice;
    location->data.pointer_value = data;
    return location;
  }
};

}  // namespace

bool SeqLocOffset(const SeqLoc* reference, const SeqLoc* location, MappedSpan* span,
                  int32_t shift) {
  if (!reference || !location || !span) return false;
  switch (shape_of(location)) {
    case Shape::one_stretch: {
      const StackInterval stretch(SeqLocStart(location), SeqLocStop(location),
                                  SeqLocStrand(location), SeqLocId(location));
      return measure(reference, stretch, false, span, shift);
    }
    case Shape::over_origin:
      return any_part_lies_on(reference, location) &&
             measure(reference, location, true, span, shift);
    default:
      return measure(reference, location, false, span, shift);
  }
}

IntFuzz* ReMapIntFuzz(const IntFuzz* fuzz, bool reversed, const SeqLoc* reference,
                      const SeqLoc* location, int32_t shift) {
  SeqId* id = SeqLocId(location);
  return mapped_fuzz(fuzz, reversed, [&](int32_t from, int32_t to) -> MappedStretch {
    const StackInterval place(from, to, SeqLocStrand(location), id);
    MappedSpan span;
    const bool lies_there = id && SeqLocOffset(reference, place, &span, shift);
    return lies_there ? MappedStretch({span.left, span.right}) : std::nullopt;
  });
}

SeqLoc* SeqLocReMap(const SeqId* new_id, const SeqLoc* reference, const SeqLoc* location,
                    int32_t shift, bool reversed) {
  if (!new_id || !reference) return nullptr;
  return ReMapper{new_id, reference, shift, reversed}.map(location);
}

}  // namespace quorl

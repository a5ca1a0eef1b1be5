// How two locations lie to each other, and whether one is valid (seqloc.h).
#include <algorithm>

#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using Combination = int16_t[5][5];

// The result so far (row) with the result of the next part (column): A against each part of B,
constexpr Combination kOverPartsOfB = {
    {0, 1, 4, 1, 4}, {1, 1, 4, 1, 1}, {4, 4, 2, 2, 4}, {1, 1, 4, 3, 4}, {4, 1, 4, 4, 4}};
// and each part of A against B.
constexpr Combination kOverPartsOfA = {
    {0, 4, 2, 2, 4}, {4, 1, 4, 1, 4}, {2, 4, 2, 2, 4}, {2, 1, 2, 3, 4}, {4, 4, 4, 4, 4}};

// Folds the results over a chain: the first stands as it is, and each later one is looked up with
// the result so far as row and its own as column. Results are used as indexes, so the SEQLOC_COMP
// values must stay within 0 to 4 and in the order of the tables. With kOverPartsOfA, 1 followed by
// 0 gives 4, and as row 4 holds nothing but 4, no later part changes that.
template <class Compare>
int16_t combine(const SeqLoc* parts, const Combination& table, Compare compare) {
  if (!parts) return SEQLOC_COMP_NONE;
  int16_t result = compare(parts);
  for (const SeqLoc& part : each(parts->next)) result = table[result][compare(&part)];
  return result;
}

// Equal chains have equal parts in the same order and number. The same positions split in another
// way are not the same here and are left to the later tests.
bool same_parts(const SeqLoc* a, const SeqLoc* b) {
  for (; a && b; a = a->next, b = b->next) {
    if (SeqLocCompare(a, b) != SEQLOC_COMP_EQUAL) return false;
  }
  return !a && !b;
}

// Steps along both chains as long as each part of `inner` lies within a part of `outer`. True when
// all do; *touched tells whether any two parts had positions in common.
bool lies_within(const SeqLoc* inner, const SeqLoc* outer, bool* touched) {
  // The outer chain is never rewound, so the parts have to come in matching order. After A_IN_B
  // only inner moves on, since its next part may lie in the same outer part: 1-3 and 5-7 both lie
  // in 0-9. After a match of equals both move on, and without a match only outer does.
  while (outer) {
    const int16_t result = SeqLocCompare(inner, outer);
    *touched |= result != SEQLOC_COMP_NONE;
    // An inner part that covers or crosses the outer one ends the walk, but *touched is already
    // set, so the caller still learns of the contact.
    if (result == SEQLOC_COMP_B_IN_A || result == SEQLOC_COMP_OVERLAP) return false;
    if (result != SEQLOC_COMP_NONE) {
      inner = inner->next;
      if (!inner) return true;
    }
    if (result != SEQLOC_COMP_A_IN_B) outer = outer->next;
  }
  return false;
}

// The length counts as 0 when it is negative, which makes the expected end -1; asking for an end
// of at least 0 keeps an interval from matching that.
bool covers_whole(const SeqInt* interval) {
  return interval->from == 0 && interval->to >= 0 &&
         interval->to == std::max(sequence_length(interval->id, true), 0) - 1;
}

// Both ends are inclusive, so 10-20 and 20-30 share position 20 and overlap. Equality has to be
// tested before containment, because equal ranges would pass both of those tests.
int16_t compare_ranges(int32_t from_a, int32_t to_a, int32_t from_b, int32_t to_b) {
  if (from_a > to_b || from_b > to_a) return SEQLOC_COMP_NONE;
  if (from_a == from_b && to_a == to_b) return SEQLOC_COMP_EQUAL;
  if (from_a >= from_b && to_a <= to_b) return SEQLOC_COMP_A_IN_B;
  if (from_b >= from_a && to_b <= to_a) return SEQLOC_COMP_B_IN_A;
  return SEQLOC_COMP_OVERLAP;
}

template <class Inside>
int count_points(const PackSeqPnt* points, Inside inside) {
  int count = 0;
  each_point(points, [&](int32_t point) { count += inside(point); });
  return count;
}

bool holds_point(const PackSeqPnt* points, const SeqPnt* point) {
  // The null test lets callers pass the second point of a bond, which may be absent.
  return point && SeqIdForSameBioseq(points->id, point->id) &&
         count_points(points, [&](int32_t p) { return p == point->point; }) > 0;
}

int16_t compare_packed(const PackSeqPnt* a, const PackSeqPnt* b) {
  const int32_t size_a = PackSeqPntNum(a), size_b = PackSeqPntNum(b);
  bool same = size_a == size_b;
  int32_t index = 0;
  // Equality asks for the same points in the same order; the index into b runs along with the walk
  // over a.
  if (same) each_point(a, [&](int32_t point) { same &= point == PackSeqPntGet(b, index++); });
  if (same) return SEQLOC_COMP_EQUAL;
  int32_t pairs = 0;
  // Each point of a is counted against all of b, so order does not matter here: 3, 5 against 9, 5,
  // 3 gives two pairs, the size of a, and thus A_IN_B.
  each_point(a, [&](int32_t point) {
    pairs += count_points(b, [point](int32_t other) { return point == other; });
  });
  if (pairs == size_a) return SEQLOC_COMP_A_IN_B;
  return pairs == size_b ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_NONE;
}

// For three points, none inside is no match, two are an overlap, and three give the result passed
// in. Zero is tested first, so a record without points is no match and not a complete one.
int16_t all_some_none(int32_t inside, int32_t all, int16_t result_for_all) {
  if (inside == 0) return SEQLOC_COMP_NONE;
  return inside == all ? result_for_all : int16_t(SEQLOC_COMP_OVERLAP);
}

// Whether one of the bond's points fulfils the condition.
template <class Holds>
bool any_end(const SeqBond* bond, Holds holds) {
  return (bond->a && holds(bond->a)) || (bond->b && holds(bond->b));
}

int16_t compare_whole(const SeqId* id, const SeqLoc* b) {
  const bool same = SeqIdForSameBioseq(id, SeqLocId(b));
  switch (b->choice) {
    case SEQLOC_WHOLE:
      return same ? SEQLOC_COMP_EQUAL : SEQLOC_COMP_NONE;
    case SEQLOC_INT:
      if (!same) return SEQLOC_COMP_NONE;
      // For a sequence of 100 bases, the interval 0-99 equals the whole and 0-98 lies in it.
      return covers_whole(record_of<SeqInt>(b)) ? SEQLOC_COMP_EQUAL : SEQLOC_COMP_B_IN_A;
    case SEQLOC_PNT:
    case SEQLOC_PACKED_PNT:
      return same ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_NONE;
    case SEQLOC_BOND:
      // The points of a bond have identifiers of their own, so each is asked separately, and one
      // on this sequence is enough.
      return any_end(record_of<SeqBond>(b),
                     [&](const SeqPnt* end) { return SeqIdForSameBioseq(id, end->id); })
                 ? SEQLOC_COMP_B_IN_A
                 : SEQLOC_COMP_NONE;
    default:
      return SEQLOC_COMP_NONE;
  }
}

int16_t compare_interval(const SeqInt* a, const SeqLoc* b) {
  auto inside = [a](int32_t point) { return point >= a->from && point <= a->to; };
  // A bond is handled ahead of the common identifier test below, because its two points may lie on
  // different sequences.
  if (b->choice == SEQLOC_BOND) {
    return any_end(record_of<SeqBond>(b),
                   [&](const SeqPnt* end) {
                     // The cheap position test comes first and spares the identifier question,
                     // which may have to search the loaded sequences.
                     return inside(end->point) && SeqIdForSameBioseq(a->id, end->id);
                   })
               ? SEQLOC_COMP_B_IN_A
               : SEQLOC_COMP_NONE;
  }
  if (!SeqIdForSameBioseq(a->id, SeqLocId(b))) return SEQLOC_COMP_NONE;
  switch (b->choice) {
    case SEQLOC_WHOLE:
      // The counterpart of the interval case in compare_whole: a full-length interval is equal
      // from this side, too.
      return covers_whole(a) ? SEQLOC_COMP_EQUAL : SEQLOC_COMP_A_IN_B;
    case SEQLOC_INT: {
      auto* other = record_of<SeqInt>(b);
      return compare_ranges(a->from, a->to, other->from, other->to);
    }
    case SEQLOC_PNT:
      return inside(record_of<SeqPnt>(b)->point) ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_NONE;
    case SEQLOC_PACKED_PNT: {
      auto* points = record_of<PackSeqPnt>(b);
      return all_some_none(count_points(points, inside), PackSeqPntNum(points), SEQLOC_COMP_B_IN_A);
    }
    default:
      return SEQLOC_COMP_NONE;
  }
}

int16_t compare_point(const SeqPnt* a, const SeqLoc* b) {
  if (b->choice == SEQLOC_BOND) {
    auto* bond = record_of<SeqBond>(b);
    const bool touches = any_end(bond, [a](const SeqPnt* end) {
      return end->point == a->point && SeqIdForSameBioseq(a->id, end->id);
    });
    if (!touches) return SEQLOC_COMP_NONE;
    return bond->b ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_EQUAL;
  }
  if (!SeqIdForSameBioseq(a->id, SeqLocId(b))) return SEQLOC_COMP_NONE;
  switch (b->choice) {
    case SEQLOC_WHOLE:
      return SEQLOC_COMP_A_IN_B;
    case SEQLOC_INT: {
      auto* interval = record_of<SeqInt>(b);
      // The point is taken as a range of one base: 5 against 5-5 is equal, and 5 against 0-9 lies
      // in it.
      return compare_ranges(a->point, a->point, interval->from, interval->to);
    }
    case SEQLOC_PNT:
      return record_of<SeqPnt>(b)->point == a->point ? SEQLOC_COMP_EQUAL : SEQLOC_COMP_NONE;
    case SEQLOC_PACKED_PNT:
      return holds_point(record_of<PackSeqPnt>(b), a) ? SEQLOC_COMP_A_IN_B : SEQLOC_COMP_NONE;
    default:
      return SEQLOC_COMP_NONE;
  }
}

int16_t compare_points(const PackSeqPnt* a, const SeqLoc* b) {
  if (b->choice == SEQLOC_BOND) {
    auto* bond = record_of<SeqBond>(b);
    if (holds_point(a, bond->b)) return SEQLOC_COMP_OVERLAP;
    return holds_point(a, bond->a) ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_NONE;
  }
  if (!SeqIdForSameBioseq(a->id, SeqLocId(b))) return SEQLOC_COMP_NONE;
  switch (b->choice) {
    case SEQLOC_WHOLE:
      return SEQLOC_COMP_A_IN_B;
    case SEQLOC_INT: {
      auto* interval = record_of<SeqInt>(b);
      const int32_t inside = count_points(
          a, [&](int32_t point) { return point >= interval->from && point <= interval->to; });
      // Here a is the set of points, so when all are inside it is a that lies in b.
      return all_some_none(inside, PackSeqPntNum(a), SEQLOC_COMP_A_IN_B);
    }
    case SEQLOC_PNT:
      return holds_point(a, record_of<SeqPnt>(b)) ? SEQLOC_COMP_B_IN_A : SEQLOC_COMP_NONE;
    case SEQLOC_PACKED_PNT:
      return compare_packed(a, record_of<PackSeqPnt>(b));
    default:
      return SEQLOC_COMP_NONE;
  }
}

// Treats the two points as parts of A and joins their results by the same table as a chain: 1 for
// the first and 0 for the second give 4. With one point its result stands alone, and without a
// first point there is no match.
int16_t compare_bond(const SeqBond* a, const SeqLoc* b) {
  if (!a->a) return SEQLOC_COMP_NONE;
  const int16_t first = compare_point(a->a, b);
  return a->b ? kOverPartsOfA[first][compare_point(a->b, b)] : first;
}

// Chooses by the kind of a; the function called then chooses by the kind of b. Locations with
// parts were taken apart by SeqLocCompare before this, and kinds that are not handled count as no
// match.
int16_t compare_simple(const SeqLoc* a, const SeqLoc* b) {
  switch (a->choice) {
    case SEQLOC_NULL:
      return b->choice == SEQLOC_NULL ? SEQLOC_COMP_EQUAL : SEQLOC_COMP_NONE;
    case SEQLOC_EMPTY:
      return b->choice == SEQLOC_EMPTY && SeqIdForSameBioseq(SeqLocId(a), SeqLocId(b))
                 ? SEQLOC_COMP_EQUAL
                 : SEQLOC_COMP_NONE;
    case SEQLOC_WHOLE:
      return compare_whole(SeqLocId(a), b);
    case SEQLOC_INT:
      return compare_interval(record_of<SeqInt>(a), b);
    case SEQLOC_PNT:
      return compare_point(record_of<SeqPnt>(a), b);
    case SEQLOC_PACKED_PNT:
      return compare_points(record_of<PackSeqPnt>(a), b);
    case SEQLOC_BOND:
      return compare_bond(record_of<SeqBond>(a), b);
    default:
      return SEQLOC_COMP_NONE;
  }
}

// Nothing left after the subtraction means that b covers a; a remainder is needed just for this
// test and is freed at once.
bool is_covered(const SeqLoc* a, const SeqLoc* b) {
  return !Owned<SeqLoc, SeqLocFree>(SeqLocSubtract(a, b));
}

// An unknown length becomes the largest number, so that the range checks reject no position below
// INT32_MAX for want of a loaded sequence.
int32_t known_length(const SeqId* id) {
  const int32_t length = sequence_length(id, true);
  return length < 0 ? INT32_MAX : length;
}

}  // namespace

// Takes locations apart by recursion until two simple ones are left. If both have parts, the
// chains are first walked side by side; otherwise the parts of one are compared with the whole
// other location and the results are joined by a table.
int16_t SeqLocCompare(const SeqLoc* a, const SeqLoc* b) {
  if (!a || !b) return SEQLOC_COMP_NONE;
  if (has_parts(a)) {
    const SeqLoc* parts_a = parts_chain(a);
    if (has_parts(b) && parts_a && parts_chain(b)) {
      const SeqLoc* parts_b = parts_chain(b);
      if (same_parts(parts_a, parts_b)) return SEQLOC_COMP_EQUAL;
      bool touched = false;
      if (lies_within(parts_a, parts_b, &touched)) return SEQLOC_COMP_A_IN_B;
      if (lies_within(parts_b, parts_a, &touched)) return SEQLOC_COMP_B_IN_A;
      // If nothing touched, neither walk got past its first inner part, so the other parts have
      // not been compared yet and the fold below still has to do it.
      if (touched) return SEQLOC_COMP_OVERLAP;
    }
    return combine(parts_a, kOverPartsOfA,
                   [b](const SeqLoc* part) { return SeqLocCompare(part, b); });
  }
  if (has_parts(b)) {
    return combine(parts_chain(b), kOverPartsOfB,
                   [a](const SeqLoc* part) { return SeqLocCompare(a, part); });
  }
  return compare_simple(a, b);
}

// Gives -1 when a does not lie in b, 0 when they are equal, and otherwise how much longer b is: 10
// bases within 100 give 90. Because -1 has its own meaning, the difference is not allowed below 0.
int32_t SeqLocAinB(const SeqLoc* a, const SeqLoc* b) {
  const int16_t relation = SeqLocCompare(a, b);
  if (relation == SEQLOC_COMP_NONE) return -1;
  if (relation == SEQLOC_COMP_EQUAL) return 0;
  // Where parts of b adjoin or share a base, `a` can lie in b but in none of its parts.
  if (relation != SEQLOC_COMP_A_IN_B && !(has_parts(b) && is_covered(a, b))) return -1;
  // What reads a base twice can be longer than what it lies in.
  return int32_t(std::clamp<int64_t>(int64_t{SeqLocLen(b)} - SeqLocLen(a), 0, INT32_MAX));
}

// Ends are 0-based and inclusive, so a sequence of 100 bases allows 0-99 at most. A null interval
// passes, as null does in the two checks after this one.
bool SeqIntCheck(const SeqInt* interval) {
  return !interval || (0 <= interval->from && interval->from <= interval->to &&
                       interval->to < known_length(interval->id));
}

bool SeqPntCheck(const SeqPnt* point) {
  return !point || (0 <= point->point && point->point < known_length(point->id));
}

bool PackSeqPntCheck(const PackSeqPnt* points) {
  if (!points) return true;
  // Looked up once for all points, which share one identifier.
  const int32_t length = known_length(points->id);
  return count_points(points, [length](int32_t p) { return p < 0 || p >= length; }) == 0;
}

// Returns 0 for a part out of range, 1 for a null location or mixed strands, and 2 otherwise.
// Parts other than intervals, points and packed points have no positions tested here.
uint8_t SeqLocCheck(const SeqLoc* location) {
  uint8_t result = location ? 2 : 1;
  const SeqLoc* previous = nullptr;
  for (const SeqLoc& part : parts_of(location)) {
    // Null locations are passed over before previous is set, so the strands on both sides of a gap
    // are still compared with each other.
    if (part.choice == SEQLOC_NULL) continue;
    if (previous && SeqLocStrand(&part) != SeqLocStrand(previous)) {
      post_error("SeqAccess", SEV_WARNING, 0, 0, "Mixed strand location");
      result = 1;
    }
    previous = &part;
    const bool inside = part.choice == SEQLOC_INT   ? SeqIntCheck(record_of<SeqInt>(&part))
                        : part.choice == SEQLOC_PNT ? SeqPntCheck(record_of<SeqPnt>(&part))
                        : part.choice == SEQLOC_PACKED_PNT
                            ? PackSeqPntCheck(record_of<PackSeqPnt>(&part))
                            : true;
    // Leaves at once, so a position out of range outweighs a mixed strand found earlier.
    if (!inside) return 0;
  }
  return result;
}

}  // namespace quorl

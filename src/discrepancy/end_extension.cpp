/*
 * Measures how far the ends of locations are from the next gap or the end of the sequence, and
 * moves partial ends there. Stretches reads the parts of a sequence once and keeps its gaps in
 * order; the functions below ask it for distances and change the intervals. An interval has to
 * belong to the sequence that its Stretches was made from, since positions mean nothing elsewhere.
 */
#include "discrepancy/end_extension.h"

#include <algorithm>

#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {
namespace {

constexpr int32_t kShort = 2;

// To the gap, or to the end of the sequence where there is none.
int32_t extension(int32_t to_gap, int32_t to_end, bool short_only) {
  const int32_t distance = std::max(to_gap >= 0 ? to_gap : to_end, 0);
  // With `short_only` a longer distance gives 0 rather than 2: an end is moved all the way or not
  // at all.
  return distance <= kShort || !short_only ? distance : 0;
}

bool abuts(int32_t distance) { return distance >= 0 && distance <= kShort; }

int32_t extend_left(SeqInt* interval, const Stretches& stretches, bool short_only) {
  // if_from marks the left end as partial; an end without it stays where it is.
  const int32_t more = interval->if_from ? stretches.left_extension(interval->from, short_only) : 0;
  interval->from -= more;
  return more;
}
int32_t extend_right(SeqInt* interval, const Stretches& stretches, bool short_only) {
  const int32_t more = interval->if_to ? stretches.right_extension(interval->to, short_only) : 0;
  interval->to += more;
  return more;
}

}  // namespace

Stretches::Stretches(const Bioseq* sequence) : length_(sequence->length) {
  int32_t position = 0;
  for (const DeltaSeq& part : each(sequence_delta_parts(sequence))) {
    const int32_t length = part.choice == DELTA_LOC ? SeqLocLen(record_of<SeqLoc>(&part))
                                                    : record_of<SeqLit>(&part)->length;
    // Keeps the sum from overflowing: a length is cut to what fits below INT32_MAX, and a negative
    // one counts as 0.
    const int32_t room = INT32_MAX - position;  // damaged records may be longer
    const int32_t end = position + std::clamp(length, 0, room);
    // Parts are read in order, so the gaps come out sorted by start, which the binary search in
    // next_gap relies on.
    if (IsDeltaSeqGap(&part)) gaps_.push_back({position, end});
    position = end;
  }
}

std::vector<Stretches::Gap>::const_iterator Stretches::next_gap(int32_t position) const {
  // The first gap that starts behind the position. The one before it, if any, is therefore the
  // nearest that starts at or before the position.
  return std::upper_bound(gaps_.begin(), gaps_.end(), position,
                          [](int32_t at, const Gap& gap) { return at < gap.start; });
}

int32_t Stretches::DistanceToUpstreamGap(int32_t position) const {
  const auto next = next_gap(position);
  // A gap's end is already the first residue behind it: for a gap that ends at 5 and position 7,
  // the residues 5 and 6 lie between, so the distance is 2.
  return next == gaps_.begin() ? -1 : position - next[-1].end;
}
int32_t Stretches::DistanceToDownstreamGap(int32_t position) const {
  const auto next = next_gap(position);
  // The position itself isn't counted: from 10 to a gap that starts at 13 there are 2 residues, 11
  // and 12.
  return next == gaps_.end() ? -1 : next->start - position - 1;
}

int32_t Stretches::left_extension(int32_t left, bool short_only) const {
  return extension(DistanceToUpstreamGap(left), left, short_only);
}
int32_t Stretches::right_extension(int32_t right, bool short_only) const {
  return extension(DistanceToDownstreamGap(right), length_ - 1 - right, short_only);
}

bool Stretches::IsNonExtendableLeft(int32_t left) const {
  return left > kShort && !abuts(DistanceToUpstreamGap(left));
}
bool Stretches::IsNonExtendableRight(int32_t right) const {
  // In a sequence of 100 residues the last is 99, so ends at 97 and beyond are within two residues
  // of it and give false.
  return right < length_ - 1 - kShort && !abuts(DistanceToDownstreamGap(right));
}

bool ExtendPartialSeqIntToEndOrGap(SeqInt* interval, const Stretches& stretches) {
  // Both ends are moved before the sum is tested, so a shift on the left doesn't keep the right
  // end from moving.
  const int32_t left = extend_left(interval, stretches, true);
  return extend_right(interval, stretches, true) + left > 0;
}

int32_t ExtendSeqLocToEndOrGap(SeqLoc* location, const Bioseq* sequence, bool at_5_end) {
  if (!location || !location->data.pointer_value || !sequence) return 0;
  if (location->choice == SEQLOC_INT) {
    auto* interval = record_of<SeqInt>(location);
    // On the minus strand the 5' end is the right one, so from and to change roles.
    const bool is_left = at_5_end == (interval->strand != STRAND_MINUS);
    return (is_left ? extend_left : extend_right)(interval, Stretches(sequence), false);
  }
  if (location->choice != SEQLOC_MIX && location->choice != SEQLOC_PACKED_INT) return 0;
  // The parts of a compound location are taken in their order: the first holds the 5' end, the
  // last the 3' end. The call below handles nested ones the same way.
  auto* end = record_of<SeqLoc>(location);
  while (!at_5_end && end->next) end = end->next;
  return ExtendSeqLocToEndOrGap(end, sequence, at_5_end);
}

}  // namespace quorl

/*
 * Strings the letters of several subjects into one row and hands the hits found in it back to the
 * subjects they lie in. Subjects are added first, then the row is searched, and sort regroups its
 * hits by subject in that subject's own positions. The list of starts, ascending because each add
 * appends, ties these steps together.
 */
#include "search_core/extend/hits/joined_subjects.h"

#include <algorithm>
#include <iterator>

namespace quorl {

void JoinedSubjects::add(const QuorlSequenceBlk& subject) {
  add(subject.ordinal_id, 0, {subject.sequence, static_cast<size_t>(subject.length)});
}

void JoinedSubjects::add(int32_t ordinal_id, const FrameTranslator& frames) {
  for (int32_t context = 0; context < kFrameCount; ++context) {
    add(ordinal_id, context, frames.frame(context));
  }
}

void JoinedSubjects::add(int32_t ordinal_id, int32_t context, std::span<const uint8_t> letters) {
  if (!empty()) {
    // No two hits of different subjects are so near that they count as a pair, and no extension
    // gets past the sentinels.
    const auto end = static_cast<int32_t>(letters_.size());
    letters_.insert(letters_.end(), static_cast<size_t>(window_), kProtSentinel);
    gaps_.push_back({end, end + window_});
  }
  subjects_.push_back({ordinal_id, context, static_cast<int32_t>(letters_.size())});
  letters_.insert(letters_.end(), letters.begin(), letters.end());
}

void JoinedSubjects::clear() {
  letters_.clear();
  gaps_.clear();
  subjects_.clear();
}

// Borrows the letters and gaps, so the next add or clear makes it stale.
QuorlSequenceBlk JoinedSubjects::row() {
  QuorlSequenceBlk row = {};
  row.sequence = letters_.data();
  row.length = static_cast<int32_t>(letters_.size());
  row.ranges = gaps_.data();
  row.range_count = static_cast<uint32_t>(gaps_.size());
  return row;
}

const JoinedSubjects::Subject& JoinedSubjects::subject_at(int32_t place) const {
  // The last subject starting at or before the place: with starts 0 and 140, place 139 gives the
  // first, even from the gap. There must be a subject.
  return *std::prev(std::ranges::upper_bound(subjects_, place, {}, &Subject::start));
}

void JoinedSubjects::sort(const QuorlInitHitList& found) {
  sorted_.clear();
  for (const QuorlInitialHit& hit : found.hits) {
    const Subject& subject = subject_at(hit.subject_offset);
    const auto number = static_cast<size_t>(&subject - subjects_.data());
    QuorlInitialHit& own = sorted_.emplace_back(number, hit).hit;
    own.subject_offset -= subject.start;
    own.ungapped->subject_start -= subject.start;
  }
  // Stable, so that hits within a subject keep their order; visit needs the subjects ascending.
  std::ranges::stable_sort(sorted_, {}, &Sorted::subject);
}

}  // namespace quorl

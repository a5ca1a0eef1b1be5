/*
 * Lays subjects end to end in one buffer with sentinels between them, and later uses their
 * recorded starts to turn the row's hits back into hits of single subjects.
 */
#include "search_core/extend/joined_subjects.h"

#include <algorithm>

namespace quorl {

void JoinedSubjects::add(const QuorlSequenceBlk& subject) {
  if (!empty()) {
    // No two hits of different subjects are so near that they count as a pair, and no extension
    // gets past the sentinels.
    const auto end = static_cast<int32_t>(letters_.size());
    letters_.insert(letters_.end(), static_cast<size_t>(window_), kProtSentinel);
    gaps_.push_back({end, end + window_});
  }
  subjects_.push_back({subject.ordinal_id, static_cast<int32_t>(letters_.size())});
  letters_.insert(letters_.end(), subject.sequence, subject.sequence + subject.length);
}

void JoinedSubjects::clear() {
  letters_.clear();
  gaps_.clear();
  subjects_.clear();
}

// The row points into the vectors here, so it holds only until the next add() or clear().
QuorlSequenceBlk JoinedSubjects::row() {
  QuorlSequenceBlk row = {};
  row.sequence = letters_.data();
  row.length = static_cast<int32_t>(letters_.size());
  row.ranges = gaps_.data();
  row.range_count = static_cast<uint32_t>(gaps_.size());
  return row;
}

void JoinedSubjects::sort(const QuorlInitHitList& found) {
  sorted_.clear();
  for (const QuorlInitialHit& hit : found.hits) {
    // Starts ascend from 0, so the last one not above the offset counts: with starts 0 and 140,
    // offset 150 is place 10 of subject 1.
    const auto next = std::ranges::upper_bound(subjects_, hit.subject_offset, {}, &Subject::start);
    const auto subject = static_cast<size_t>(next - subjects_.begin()) - 1;
    QuorlInitialHit& own = sorted_.emplace_back(subject, hit).hit;
    own.subject_offset -= subjects_[subject].start;
    own.ungapped->subject_start -= subjects_[subject].start;
  }
  // visit() goes through the hits once and needs them grouped by subject.
  std::ranges::stable_sort(sorted_, {}, &Sorted::subject);
}

}  // namespace quorl

// Short protein subjects in one row, so that their word hits are found together: a single subject
// has hardly enough of them to fill a vector, unless the query is long.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/extend/diagonals.h"

namespace quorl {

class JoinedSubjects {
 public:
  struct Subject {
    int32_t ordinal_id;
    int32_t start;  // in the row
  };

  // Longer rows would hardly save time. Longer subjects are as well searched alone.
  static constexpr int32_t kEnoughLetters = 1 << 15;

  // With a larger window the gaps between them would cost more than joining saves.
  static constexpr int32_t kWidestGap = 256;

  explicit JoinedSubjects(int32_t window) : window_(window) {}

  // A subject without ranges. Its letters are copied.
  void add(const QuorlSequenceBlk& subject);
  void clear();
  bool empty() const { return subjects_.empty(); }
  bool is_full() const { return letters_.size() >= 2 * kEnoughLetters; }

  // What is searched in their place.
  QuorlSequenceBlk row();
  // The one that has this place of the row.
  const Subject& subject_at(int32_t place) const;
  // Calls visit(ordinal_id, hits) for each subject with those of the row's hits that lie in it, in
  // the same order, until that gives a status other than 0, and returns the last one.
  template <class Visit>
  int16_t visit(const QuorlInitHitList& found, const Visit& visit) {
    sort(found);
    auto hit = sorted_.begin();
    for (size_t i = 0; i < subjects_.size(); ++i) {
      hits_.hits.clear();
      for (; hit != sorted_.end() && hit->subject == i; ++hit) hits_.hits.push_back(hit->hit);
      const int16_t status = visit(subjects_[i].ordinal_id, hits_);
      if (status != 0) return status;
    }
    return 0;
  }

 private:
  struct Sorted {
    size_t subject;
    QuorlInitialHit hit;  // in the subject's positions
  };
  void sort(const QuorlInitHitList& found);

  const int32_t window_;
  std::vector<uint8_t> letters_;
  std::vector<SSeqRange> gaps_;
  std::vector<Subject> subjects_;
  std::vector<Sorted> sorted_;
  QuorlInitHitList hits_;
};

}  // namespace quorl

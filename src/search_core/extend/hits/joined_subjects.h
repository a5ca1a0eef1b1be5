// Short protein subjects, or the frames of translated ones, in one row, so that their word hits are
// found together: a single subject has hardly enough of them to fill a vector, unless the query is
// long.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/hits/diagonals.h"

namespace quorl {

class JoinedSubjects {
 public:
  struct Subject {  // or one of its frames
    int32_t ordinal_id;
    int32_t context;
    int32_t start;  // in the row
  };

  // Longer rows would hardly save time. Longer subjects are as well searched alone.
  static constexpr int32_t kEnoughLetters = 1 << 15;

  // With a larger window the gaps between them would cost more than joining saves.
  static constexpr int32_t kWidestGap = 256;

  explicit JoinedSubjects(int32_t window) : window_(window) {}

  // By context, of which a protein has one.
  using Hits = std::array<QuorlInitHitList, kFrameCount>;

  // A subject without ranges. Its letters are copied.
  void add(const QuorlSequenceBlk& subject);
  void add(int32_t ordinal_id, const FrameTranslator& frames);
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
    for (size_t i = 0; i < subjects_.size();) {
      const int32_t ordinal_id = subjects_[i].ordinal_id;
      for (QuorlInitHitList& of_context : hits_) of_context.hits.clear();
      for (; i < subjects_.size() && subjects_[i].ordinal_id == ordinal_id; ++i) {
        std::vector<QuorlInitialHit>& own = hits_[subjects_[i].context].hits;
        for (; hit != sorted_.end() && hit->subject == i; ++hit) own.push_back(hit->hit);
      }
      const int16_t status = visit(ordinal_id, hits_);
      if (status != 0) return status;
    }
    return 0;
  }

 private:
  struct Sorted {
    size_t subject;
    QuorlInitialHit hit;  // in the subject's positions
  };
  void add(int32_t ordinal_id, int32_t context, std::span<const uint8_t> letters);
  void sort(const QuorlInitHitList& found);

  const int32_t window_;
  std::vector<uint8_t> letters_;
  std::vector<SSeqRange> gaps_;
  std::vector<Subject> subjects_;
  std::vector<Sorted> sorted_;
  Hits hits_;
};

}  // namespace quorl

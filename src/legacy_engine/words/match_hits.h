// The word hits in an indexed subject, one or none for each place of a query word.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "search_core/extend/indexed_words.h"

namespace quorl {

struct MatchHit {
  uint32_t query_offset : 31;
  uint32_t may_be_good : 1;  // by the nearest bases
  int32_t subject_offset;

  int32_t diagonal() const { return subject_offset - static_cast<int32_t>(query_offset); }
  operator QuorlWordHit() const { return {static_cast<int32_t>(query_offset), subject_offset}; }
};

// Keeps some hits. Before there are too many it hands them on.
class MatchHits {
 public:
  explicit MatchHits(std::function<void(std::span<const MatchHit>)> take)
      : take_(std::move(take)) {}

  // Where to write up to so many further hits.
  MatchHit* room(size_t count) {
    if (count_ + count > hits_.size()) make_room(count);
    return hits_.data() + count_;
  }
  void set_end(const MatchHit* end) { count_ = static_cast<size_t>(end - hits_.data()); }
  std::span<MatchHit> kept() { return {hits_.data(), count_}; }

 private:
  static constexpr size_t kFewest = 1 << 11, kMost = 1 << 20;

  void make_room(size_t count) {
    if (count_ + count > kMost) {
      take_(kept());
      count_ = 0;
    }
    hits_.resize(std::max({hits_.size(), kFewest, 2 * (count_ + count)}));
  }

  std::function<void(std::span<const MatchHit>)> take_;
  std::vector<MatchHit> hits_;
  size_t count_ = 0;
};

// Each indexed word holds one hit, which begins with its first whole byte. A hit lies in up to four
// words of a match and is taken from the first one. The next hits of the match would lie in its
// extension. The bases that a longer match needs stand behind the word, four at most behind the
// hit.
struct MatchRules {
  const FlankScores& scores;
  int32_t needed;             // beside an indexed word, to reach the cutoff
  int32_t more_bases;         // of a match than an indexed word has
  int32_t last;               // place of a word on the subject
  const uint8_t* begins_hit;  // by query position, from -1 on

  bool covers_next() const { return more_bases <= 1; }  // four bases behind a hit are enough
  // Of an indexed word's flanks.
  uint32_t bases_behind() const {
    return ((1u << more_bases) - 1) << (IndexedWord::kFlank - more_bases);
  }
  static constexpr uint32_t kBaseBefore = 1 << IndexedWord::kFlank;
};

#ifdef __x86_64__
void find_matches_avx512(const IndexedQuery& query, int32_t end, const MatchRules& rules,
                         MatchHits* hits);
#endif

}  // namespace quorl

// The word hits in an indexed subject, one or none for each place of a query word.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "search_core/extend/hits/indexed_words.h"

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

// Which places of a query's word have a hit. Hits begin with whole bytes of the subject and indexed
// words at every other base, so each word holds one hit, which begins with it or two bases behind.
// A match that is long enough for a hit has a word that holds it. Where two do, the hit is taken
// from the one that it begins. The next hits of a match would lie in the extension of the first
// one.
struct MatchRules {
  // A hit needs so many matching bases beside its own eight, of which three before and four behind
  // count.
  MatchRules(const FlankScores& flank_scores, int32_t needed_score, int32_t around,
             int32_t last_word, const uint8_t* query_hits);

  static int32_t bases_before_hit(int32_t s) { return s & 2; }  // of the word at this place
  bool has_hit(int32_t q, int32_t s, uint32_t mismatches) const {
    const int32_t before = bases_before_hit(s);
    mismatches |= kAllBefore << std::min({q, s, kFlank}) | kTwoBehind >> std::min(last - s, kFlank);
    const uint32_t nearest = (mismatches >> kNearest & 31) | static_cast<uint32_t>(before) << 4;
    const uint8_t* const begins = begins_hit + q + before;
    const bool is_next = begins[-kBasesPerByte] & ((mismatches & earlier[before / 2]) == 0);
    return (sufficient >> nearest & 1) & begins[0] & !is_next;
  }

  // Of an IndexedWord's flanks: the bases before the word and the first two behind it. Three of the
  // former and the latter tell whether there is a hit.
  static constexpr int32_t kFlank = IndexedWord::kFlank;
  static constexpr uint32_t kAllBefore = ((1 << kFlank) - 1) << kFlank;
  static constexpr uint32_t kTwoBehind = 3 << (kFlank - 2);
  static constexpr int32_t kNearest = kFlank - 2;

  const FlankScores& scores;
  int32_t needed;                   // beside an indexed word, to reach the cutoff
  int32_t last;                     // place of a word on the subject
  const uint8_t* begins_hit;        // by query position, from -4 to two behind the last one
  uint64_t sufficient = 0;          // a bit for each combination of mismatches and bases_before_hit
  std::array<uint32_t, 2> earlier;  // bases that an earlier hit needs, by bases_before_hit / 2
};

#ifdef __x86_64__
void find_matches_avx512(const IndexedQuery& query, int32_t end, const MatchRules& rules,
                         MatchHits* hits);
#endif

}  // namespace quorl

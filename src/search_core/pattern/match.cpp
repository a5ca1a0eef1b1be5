#include "search_core/pattern/match.h"

#include <algorithm>
#include <bit>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/mask/mask_locations.h"
#include "search_core/pattern/compile.h"

namespace quorl {

namespace {

// A stretch of a sequence, with a letter a byte or packed four bases a byte.
struct Stretch {
  const uint8_t* letters;
  bool packed;
  int32_t begin;
  int32_t length;

  uint8_t operator[](int32_t i) const {
    const int32_t at = begin + i;
    return packed ? (letters[at / 4] >> (6 - 2 * (at % 4))) & 3 : letters[at];
  }
  Stretch part(int32_t from, int32_t count) const {
    return {letters, packed, begin + from, std::min(count, length - from)};
  }
};

// The alternative that ends at the lowest of the positions reached: its last position and the one
// before its first.
PatternPlace _PHIGetRightOneBits(uint32_t reached, uint32_t final_mask) {
  const int32_t last = std::countr_zero(reached & final_mask);
  const uint32_t below = final_mask & ((1u << last) - 1);
  return {static_cast<int32_t>(std::bit_width(below)), last};
}

// All alternatives side by side in one word: bit p says that the letters so far match up to p.
class WordMatcher {
 public:
  explicit WordMatcher(const PatternWord& word)
      : word_(word), starts_((word.final_mask << 1) | 1) {}

  bool next(uint8_t letter) {
    state_ = ((state_ << 1) | starts_) & word_.letter_positions[letter];
    return state_ & word_.final_mask;
  }
  PatternPlace place() const { return _PHIGetRightOneBits(state_, word_.final_mask); }

 private:
  const PatternWord& word_;
  uint32_t starts_;
  uint32_t state_ = 0;
};

class MultiWordMatcher {
 public:
  explicit MultiWordMatcher(const PatternMultiWord& pattern) : pattern_(pattern) {
    starts_ = pattern.final_masks;
    shift(starts_, 1);
  }

  bool next(uint8_t letter) {
    shift(state_, 0);
    bool matched = false;
    for (int32_t w = 0; w < pattern_.word_count; ++w) {
      state_[w] = (state_[w] | starts_[w]) & pattern_.letter_words[letter][w];
      matched = matched || (state_[w] & pattern_.final_masks[w]);
    }
    return matched;
  }
  PatternPlace place() const {
    PatternPlace place{0, 0};
    for (int32_t w = 0;; ++w) {
      const uint32_t finals = pattern_.final_masks[w];
      if (state_[w] & finals) {
        const PatternPlace in_word = _PHIGetRightOneBits(state_[w], finals);
        if (in_word.first > 0) place.first = w * kPatternWordBits + in_word.first;
        place.last = w * kPatternWordBits + in_word.last;
        return place;
      }
      if (finals) place.first = w * kPatternWordBits + static_cast<int32_t>(std::bit_width(finals));
    }
  }

 private:
  using Words = std::array<uint32_t, kMaxPatternWords>;
  void shift(Words& words, uint32_t carry) const {
    for (int32_t w = 0; w < pattern_.word_count; ++w) {
      const uint32_t shifted = (words[w] << 1) | carry;
      carry = shifted >> kPatternWordBits;
      words[w] = shifted & ((1u << kPatternWordBits) - 1);
    }
  }

  const PatternMultiWord& pattern_;
  Words starts_;
  Words state_{};
};

template <class Matcher>
void find_all(Matcher matcher, const Stretch& sequence, std::vector<PatternHit>& hits) {
  for (int32_t i = 0; i < sequence.length && hits.size() < kMaxPatternHits; ++i) {
    if (!matcher.next(sequence[i])) continue;
    const PatternPlace place = matcher.place();
    hits.push_back({i, i - (place.last - place.first)});
  }
}

// Starts from the rarest word and looks for the others on both sides of it.
void find_word_series(const PatternWordSeries& series, const Stretch& sequence,
                      std::vector<PatternHit>& hits) {
  const std::vector<PatternWordSeries::Part>& parts = series.parts;
  find_all(WordMatcher(parts[series.most_specific].word), sequence, hits);
  std::vector<PatternHit> extended;
  std::vector<PatternHit> found;
  // Replaces each hit by those that its next word gives.
  const auto extend = [&](const PatternWord& word, auto stretch_of, auto join) {
    extended.clear();
    for (const PatternHit& hit : hits) {
      const Stretch stretch = stretch_of(hit);
      found.clear();
      find_all(WordMatcher(word), stretch, found);
      for (const PatternHit& next : found) {
        if (extended.size() == kMaxPatternHits) break;
        extended.push_back(join(hit, next, stretch.begin - sequence.begin));
      }
    }
    hits.swap(extended);
  };
  for (size_t w = series.most_specific + 1; w < parts.size(); ++w) {
    const int32_t reach = parts[w - 1].spacing + parts[w].position_count;
    extend(
        parts[w].word, [&](const PatternHit& hit) { return sequence.part(hit.end + 1, reach); },
        [](const PatternHit& hit, const PatternHit& next, int32_t begin) {
          return PatternHit{begin + next.end, hit.start};
        });
  }
  for (size_t w = series.most_specific; w-- > 0;) {
    const int32_t reach = parts[w].spacing + parts[w].position_count;
    extend(
        parts[w].word,
        [&](const PatternHit& hit) {
          const int32_t begin = std::max(0, hit.start - reach);
          return sequence.part(begin, hit.start - begin);
        },
        [](const PatternHit& hit, const PatternHit& next, int32_t begin) {
          return PatternHit{hit.end, begin + next.start};
        });
  }
}

}  // namespace

void FindPatternHits(std::vector<PatternHit>& hits, const uint8_t* sequence, int32_t length,
                     bool packed, const SPHIPatternSearchBlk* pattern_blk) {
  hits.clear();
  const Stretch stretch{sequence, packed, 0, length};
  if (pattern_blk->one_word) {
    find_all(WordMatcher(*pattern_blk->one_word), stretch, hits);
  } else if (pattern_blk->multi_word) {
    find_all(MultiWordMatcher(*pattern_blk->multi_word), stretch, hits);
  } else if (pattern_blk->very_long) {
    find_word_series(*pattern_blk->very_long, stretch, hits);
  }
}

PatternPlace find_alternative(const uint8_t* occurrence, int32_t length,
                              const SPHIPatternSearchBlk* pattern_blk) {
  const auto place = [&](auto matcher) {
    bool matched = false;
    for (int32_t i = 0; i < length; ++i) matched = matcher.next(occurrence[i]);
    return matched ? matcher.place() : PatternPlace{0, -1};
  };
  return pattern_blk->one_word ? place(WordMatcher(*pattern_blk->one_word))
                               : place(MultiWordMatcher(*pattern_blk->multi_word));
}

std::vector<int32_t> place_words(const uint8_t* occurrence, int32_t length,
                                 const SPHIPatternSearchBlk* pattern_blk) {
  const std::vector<PatternWordSeries::Part>& parts = pattern_blk->very_long->parts;
  const Stretch whole{occurrence, false, 0, length};
  const size_t row = static_cast<size_t>(length) + 1;
  std::vector<bool> tried(parts.size() * row);  // words from a position on that lead nowhere
  std::vector<int32_t> starts;

  const auto place_from = [&](auto& self, int32_t begin) -> bool {
    const size_t w = starts.size();
    if (w == parts.size()) return begin == length;
    const size_t place = w * row + static_cast<size_t>(begin);
    if (tried[place]) return false;
    tried[place] = true;
    const int32_t spacing = w == 0 ? 0 : parts[w - 1].spacing;
    std::vector<PatternHit> found;
    find_all(WordMatcher(parts[w].word), whole.part(begin, spacing + parts[w].position_count),
             found);
    for (const PatternHit& hit : found) {
      starts.push_back(begin + hit.start);
      if (self(self, begin + hit.end + 1)) return true;
      starts.pop_back();
    }
    return false;
  };
  place_from(place_from, 0);
  return starts;
}

// ---- Occurrences in the query

SPHIQueryInfo* SPHIQueryInfoNew() {
  auto* info = core_new<SPHIQueryInfo>();
  info->capacity = 8;
  info->occurrences = core_array<SPHIPatternInfo>(static_cast<size_t>(info->capacity));
  return info;
}

SPHIQueryInfo* SPHIQueryInfoFree(SPHIQueryInfo* info) {
  if (!info) return nullptr;
  std::free(info->occurrences);
  std::free(info->pattern);
  std::free(info);
  return nullptr;
}

SPHIQueryInfo* SPHIQueryInfoCopy(const SPHIQueryInfo* info) {
  SPHIQueryInfo* copy = core_copy(info, 1);
  if (!copy) return nullptr;
  copy->pattern = core_text(info->pattern);
  copy->occurrences = core_copy(info->occurrences, static_cast<size_t>(info->count));
  copy->capacity = info->count;
  return copy;
}

int32_t PHIGetPatternOccurrences(const SPHIPatternSearchBlk* pattern_blk,
                                 const QuorlSequenceBlk* query, const QuorlSeqLoc* locations,
                                 bool is_nucleotide, QuorlQueryInfo* query_info) {
  const int32_t query_length =
      QuorlQueryInfoGetQueryLength(query_info, is_nucleotide ? kPhiQuorln : kPhiQuorlp, 0);
  SPHIQueryInfo* info = query_info->pattern_info;
  std::vector<PatternHit> hits;
  for (const QuorlSeqLoc* location = locations; location; location = location->next) {
    const int32_t from = location->range.left;
    FindPatternHits(hits, query->sequence + from, location->range.right - from + 1, false,
                    pattern_blk);
    for (const PatternHit& hit : hits) {
      const SPHIPatternInfo occurrence{from + hit.start, hit.end - hit.start + 1};
      if (occurrence.offset == 0 && occurrence.length == query_length) return kPatternCoversQuery;
      if (info->count == info->capacity) {
        info->capacity = std::max(2 * info->capacity, 8);
        info->occurrences = core_resize(info->occurrences, static_cast<size_t>(info->capacity));
      }
      info->occurrences[info->count++] = occurrence;
    }
  }
  return info->count;
}

}  // namespace quorl

/*
 * Finds where a compiled pattern occurs in a sequence, and how a known occurrence divides among
 * the pattern's alternatives or words. The matchers keep a bit for each position reached and
 * advance all alternatives together with a shift and a mask. FindPatternHits runs a single word
 * over the whole sequence; for the longer forms it looks for the rarest word first and then
 * examines what surrounds it. find_alternative and place_words then take the letters of one
 * occurrence, each for its own forms of pattern. Hits hold the first and last letter, both
 * inclusive.
 */
#include "search_core/pattern/match.h"

#include <algorithm>
#include <bit>

#include "search_core/pattern/compile.h"

namespace quorl {

namespace {

// The lowest bit that the state shares with the mask, and the highest one of the mask below it, or
// of the whole mask when they share none; -1 for no bit.
struct RightOneBits {
  int32_t right_one;
  int32_t right_mask_only;
};
// With state 10000 and mask 10010 in binary the results are 4 and 1. When nothing is shared,
// lowest is 0 and lowest - 1 has every bit set, so the second result comes from the whole mask.
// The -1 arises because countl_zero of 0 is 64.
RightOneBits _PHIGetRightOneBits(uint64_t state, uint64_t mask) {
  const uint64_t shared = state & mask;
  const uint64_t lowest = shared & -shared;
  const auto highest_of = [](uint64_t bits) { return 63 - std::countl_zero(bits); };
  return {highest_of(lowest), highest_of(mask & (lowest - 1))};
}

// A stretch of a sequence, with a letter a byte or packed four bases a byte.
struct Stretch {
  const uint8_t* letters;
  bool packed;
  int32_t begin;
  int32_t length;

  // from is relative to this stretch and must not exceed its length. A count that runs past the
  // end is cut, possibly to 0.
  Stretch part(int32_t from, int32_t count) const {
    return {letters, packed, begin + from, std::min(count, length - from)};
  }
};

// All alternatives side by side: bit p says that the letters so far match up to position p.
class WordMatcher {
 public:
  explicit WordMatcher(const PatternWord& word)
      : word_(word), starts_((word.final_mask << 1) | 1) {}

  bool next(uint8_t letter) {
    // The starts are added at every letter, so a new match can begin while older ones go on. A bit
    // shifted past the end of one alternative lands on the start of the next, which is set anyway.
    state_ = ((state_ << 1) | starts_) & word_.letter_positions[letter];
    return state_ & word_.final_mask;
  }
  // Takes the four bases of a byte, unless an alternative ends among them.
  bool skip(uint8_t bases) {
    // base_steps is filled only for packed bases. On false the state stays unchanged, because the
    // caller then feeds the same bases to next() one by one.
    const PatternWord::BaseStep& step = word_.base_steps[bases];
    if ((state_ | PatternWord::kAlways) & step.ending) return false;
    state_ = ((state_ << 4) & step.passed) | step.begun;
    return true;
  }
  // Of the alternatives that end at the last letter, the one that stands first in the pattern.
  PatternPlace place() const {
    // Meaningful only right after next() returned true. An alternative begins one past the
    // previous end, or at 0 when there is none, since -1 + 1 is 0.
    const auto [last, last_before] = _PHIGetRightOneBits(state_, word_.final_mask);
    return {last_before + 1, last};
  }

 private:
  const PatternWord& word_;
  uint32_t starts_;
  uint32_t state_ = 0;
};

// The same for a pattern of kWords words, each of which carries into the next.
template <size_t kWords>
class MultiWordMatcher {
 public:
  explicit MultiWordMatcher(const PatternMultiWord& pattern) : pattern_(pattern) {
    for (size_t w = 0; w < kWords; ++w) starts_[w] = shifted(pattern.final_masks, w);
    starts_[0] |= 1;
  }

  bool next(uint8_t letter) {
    const PatternMultiWord::Words& allowed = pattern_.letter_positions[letter];
    uint64_t ends = 0;
    // Runs from the highest word down, because each word takes the top bit of the one below as it
    // was before this letter.
    for (size_t w = kWords; w-- > 0;) {
      state_[w] = (shifted(state_, w) | starts_[w]) & allowed[w];
      ends |= state_[w] & pattern_.final_masks[w];
    }
    return ends;
  }
  PatternPlace place() const {
    constexpr auto kBits = static_cast<int32_t>(PatternMultiWord::kWordBits);
    int32_t first = 0;
    // The loop ends only at a final bit that is set, so next() must have returned true. first
    // carries over from lower words, since an alternative can begin in one word and end in a later
    // one.
    for (size_t w = 0;; ++w) {
      const auto [last, last_before] = _PHIGetRightOneBits(state_[w], pattern_.final_masks[w]);
      const int32_t begin = static_cast<int32_t>(w) * kBits;
      if (last_before >= 0) first = begin + last_before + 1;
      if (last >= 0) return {first, begin + last};
    }
  }

 private:
  template <class Words>
  static uint64_t shifted(const Words& words, size_t w) {
    return (words[w] << 1) | (w > 0 ? words[w - 1] >> (PatternMultiWord::kWordBits - 1) : 0);
  }

  const PatternMultiWord& pattern_;
  std::array<uint64_t, kWords> starts_;
  std::array<uint64_t, kWords> state_{};
};

// Turns the word count into a template argument by trying 1, 2 and so on up to kMaxWords, so that
// the matcher's loops have a fixed length.
template <class Use, size_t kWords = 1>
auto with_matcher(const PatternMultiWord& pattern, Use use) {
  if constexpr (kWords < PatternMultiWord::kMaxWords) {
    if (pattern.word_count > kWords) return with_matcher<Use, kWords + 1>(pattern, use);
  }
  return use(MultiWordMatcher<kWords>(pattern));
}

// An alternative at positions 2 to 4 that ends at letter 10 starts at letter 8. Hits beyond
// kMaxPatternHits are dropped.
template <class Matcher>
void add_hit(const Matcher& matcher, int32_t end, std::vector<PatternHit>& hits) {
  const PatternPlace place = matcher.place();
  if (hits.size() < kMaxPatternHits) hits.push_back({end, end - (place.last - place.first)});
}

// Takes the matcher by value, so a caller can search several windows with one matcher and each
// begins from the same state.
template <class Matcher>
void find_in_letters(Matcher matcher, const uint8_t* letters, int32_t begin, int32_t end,
                     std::vector<PatternHit>& hits) {
  for (int32_t i = begin; i < end; ++i) {
    if (!matcher.next(letters[i])) continue;
    add_hit(matcher, i, hits);
    if (hits.size() == kMaxPatternHits) return;
  }
}

void find_in_bases(WordMatcher matcher, const Stretch& sequence, std::vector<PatternHit>& hits) {
  const int32_t end = sequence.begin + sequence.length;
  for (int32_t at = sequence.begin; at < end && hits.size() < kMaxPatternHits;) {
    const uint8_t bases = sequence.letters[at / 4];
    // Only a whole byte within the stretch can be skipped. A stretch from base 6 takes bases 6 and
    // 7 singly and goes on with byte 2.
    if (at % 4 == 0 && at + 4 <= end && matcher.skip(bases)) {
      at += 4;
      continue;
    }
    const int32_t byte_end = std::min(at / 4 * 4 + 4, end);
    for (; at < byte_end; ++at) {
      if (matcher.next((bases >> (6 - 2 * (at % 4))) & 3)) {
        add_hit(matcher, at - sequence.begin, hits);
      }
    }
  }
}

void find_word(const PatternWord& word, const Stretch& sequence, std::vector<PatternHit>& hits) {
  if (sequence.packed) {
    find_in_bases(WordMatcher(word), sequence, hits);
  } else {
    // Moving the pointer makes the hits relative to the stretch, as the packed search does by
    // subtracting begin.
    find_in_letters(WordMatcher(word), sequence.letters + sequence.begin, 0, sequence.length, hits);
  }
}

// Follows the alternatives only where the pattern's rarest word is.
void find_multi_word(const PatternMultiWord& pattern, const uint8_t* letters, int32_t length,
                     std::vector<PatternHit>& hits) {
  std::vector<PatternHit> words;
  find_in_letters(WordMatcher(pattern.rarest_word), letters, 0, length, words);
  if (words.empty()) return;
  with_matcher(pattern, [&](auto matcher) {
    // A full list may lack later words, and windows around the known ones could miss occurrences,
    // so the whole sequence is searched.
    if (words.size() == kMaxPatternHits) return find_in_letters(matcher, letters, 0, length, hits);
    for (auto word = words.begin(); word != words.end() && hits.size() < kMaxPatternHits;) {
      // The window holds every occurrence around the word. With longest_match 40, words at 100 to
      // 109 and 130 to 139 give windows from 69 up to 140 and from 99 up to 170. They overlap and
      // are merged, so no occurrence is reported twice.
      const int32_t begin = std::max(word->end - pattern.longest_match, 0);
      int32_t end = 0;
      do {
        end = std::min(word->start + pattern.longest_match, length);
        ++word;
      } while (word != words.end() && word->end - pattern.longest_match <= end);
      find_in_letters(matcher, letters, begin, end, hits);
    }
  });
}

// Starts from the rarest word and looks for the others on both sides of it.
void find_word_series(const PatternWordSeries& series, const Stretch& sequence,
                      std::vector<PatternHit>& hits) {
  const std::vector<PatternWordSeries::Part>& parts = series.parts;
  find_word(parts[series.most_specific].word, sequence, hits);
  if (hits.empty()) return;
  std::vector<PatternHit> extended;
  std::vector<PatternHit> found;
  // Replaces each hit by those that its next word gives.
  const auto extend = [&](const PatternWord& word, auto stretch_of, auto join) {
    // A hit with no match for the next word disappears, and one with several matches becomes
    // several hits.
    extended.clear();
    for (const PatternHit& hit : hits) {
      const Stretch stretch = stretch_of(hit);
      found.clear();
      find_word(word, stretch, found);
      for (const PatternHit& next : found) {
        if (extended.size() == kMaxPatternHits) break;
        extended.push_back(join(hit, next, stretch.begin - sequence.begin));
      }
    }
    hits.swap(extended);
  };
  for (size_t w = series.most_specific + 1; w < parts.size(); ++w) {
    // With spacing 3 and a word of 5 positions the stretch has 8 letters, so the word starts at
    // most 3 letters after the hit. The start of the hit stays and its end moves.
    const int32_t reach = parts[w - 1].spacing + parts[w].position_count;
    extend(
        parts[w].word, [&](const PatternHit& hit) { return sequence.part(hit.end + 1, reach); },
        [](const PatternHit& hit, const PatternHit& next, int32_t begin) {
          return PatternHit{begin + next.end, hit.start};
        });
  }
  for (size_t w = series.most_specific; w-- > 0;) {
    // A gap is stored with the word on its left, which here is the word being looked for.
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

// The length counts letters, or bases when packed. Old hits are discarded. The multi-word branch
// can ignore packed because compile_pattern does not build that form for packed bases.
void FindPatternHits(std::vector<PatternHit>& hits, const uint8_t* sequence, int32_t length,
                     bool packed, const CompiledPattern* pattern) {
  hits.clear();
  const Stretch stretch{sequence, packed, 0, length};
  if (pattern->one_word) {
    find_word(*pattern->one_word, stretch, hits);
  } else if (pattern->multi_word) {
    find_multi_word(*pattern->multi_word, sequence, length, hits);
  } else if (pattern->very_long) {
    find_word_series(*pattern->very_long, stretch, hits);
  }
}

// Needs a pattern with one_word or multi_word, and a letter a byte. Only the state after the last
// letter counts; if no alternative ends there, or the length is 0, the result is {0, -1}.
PatternPlace find_alternative(const uint8_t* occurrence, int32_t length,
                              const CompiledPattern& pattern) {
  const auto place = [&](auto matcher) {
    bool matched = false;
    for (int32_t i = 0; i < length; ++i) matched = matcher.next(occurrence[i]);
    return matched ? matcher.place() : PatternPlace{0, -1};
  };
  return pattern.one_word ? place(WordMatcher(*pattern.one_word))
                          : with_matcher(*pattern.multi_word, place);
}

// Needs a very long pattern and a letter a byte. Gives the start of each word, or an empty list if
// the words cannot fill the occurrence exactly.
std::vector<int32_t> place_words(const uint8_t* occurrence, int32_t length,
                                 const CompiledPattern& pattern) {
  const std::vector<PatternWordSeries::Part>& parts = pattern.very_long->parts;
  const Stretch whole{occurrence, false, 0, length};
  // One more than the length, because a search may also begin just past the last letter.
  const size_t row = static_cast<size_t>(length) + 1;
  std::vector<bool> tried(parts.size() * row);  // words from a position on that lead nowhere
  std::vector<int32_t> starts;

  const auto place_from = [&](auto& self, int32_t begin) -> bool {
    const size_t w = starts.size();
    if (w == parts.size()) return begin == length;
    const size_t place = w * row + static_cast<size_t>(begin);
    if (tried[place]) return false;
    // Whether the rest fits depends only on the word and the position, so each pair needs one
    // search and backtracking cannot repeat work.
    tried[place] = true;
    // The first word has no gap before it and must start at letter 0.
    const int32_t spacing = w == 0 ? 0 : parts[w - 1].spacing;
    std::vector<PatternHit> found;
    find_word(parts[w].word, whole.part(begin, spacing + parts[w].position_count), found);
    for (const PatternHit& hit : found) {
      // The size of starts tells the recursion which word comes next, so a failed try must remove
      // its entry. Hits come in order of their ends, so the shortest gap is tried first.
      starts.push_back(begin + hit.start);
      if (self(self, begin + hit.end + 1)) return true;
      starts.pop_back();
    }
    return false;
  };
  place_from(place_from, 0);
  return starts;
}

}  // namespace quorl

// Tells of most pairs of proteins without an alignment that they can't be linked. One that links
// them is so good all along that somewhere two words in a row, without a gap, are nearly equal in
// both; proteins that are not related have hardly ever such a stretch in common.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/link_scores.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

// The letters of subjects: the amino acids in the order of kResiduePlace, and one for those of
// which nothing is known.
inline constexpr int kStretchLetters = kTrueAminoAcids + 1;
inline constexpr uint8_t kUnknownLetter = kTrueAminoAcids;
inline constexpr uint8_t kNoLetter = kStretchLetters;  // before and behind a sequence
// Letters that stand for two amino acids have no place there: too much is like them.
constexpr bool is_one_of_two(uint8_t residue) {
  return residue == kResidueB || residue == kResidueZ || residue == kResidueJ;
}
constexpr uint8_t stretch_letter(uint8_t residue) {
  return kResiduePlace[residue] < 0 ? kUnknownLetter : kResiduePlace[residue];
}

// The number of a word with less than five letters is that of the first one that begins so.
inline constexpr int kMostLetters = 5;
inline constexpr int kFewestLetters = 3;
constexpr uint32_t words_that_begin_with(int letters) {
  uint32_t count = 1;
  for (int i = letters; i < kMostLetters; ++i) count *= kStretchLetters;
  return count;
}

// How letters of a query score with those of subjects.
class StretchScores {
 public:
  explicit StretchScores(const LinkScores& links);

  struct Partner {
    uint32_t letter;
    int32_t score;
  };
  const LinkScores& links;
  std::array<std::array<int32_t, 32>, kAminoAcidCodes> pairs;
  std::array<std::array<Partner, kStretchLetters>, kAminoAcidCodes> partners;  // best first
};

// The stretches of a query of which every alignment that links it has one.
class QueryStretches {
 public:
  // `covered` is the part of the query that such an alignment covers.
  QueryStretches(const StretchScores& scores, std::span<const uint8_t> query, double covered);

  // A word that can be one half of a stretch in common.
  struct Word {
    uint32_t number;
    int32_t place;  // of the query's own word there
    int32_t score;  // with that
  };
  // No length, and no words, when an alignment could do without such a stretch.
  std::span<const Word> words() const { return words_; }
  int word_length() const { return word_length_; }

  // Whether a subject has the whole stretch where it has the word.
  bool is_common(const Word& word, const uint8_t* subject) const {
    const int n = word_length_;
    const int32_t place = word.place;
    return word.score + score_of(place + n, subject + n) >= least_[place + n] ||
           word.score + score_of(place - n, subject - n) >= least_[place];
  }

 private:
  int32_t score_of(int32_t place, const uint8_t* subject) const {
    const uint8_t* const letters = &letters_[place + kMostLetters];
    int32_t score = 0;
    for (int i = 0; i < word_length_; ++i) score += scores_.pairs[letters[i]][subject[i]];
    return score;
  }
  int32_t best(size_t from, size_t length) const { return sums_[from + length] - sums_[from]; }
  int32_t loss(size_t from) const { return losses_[from / word_length_] - strictness_; }
  bool set_strictness(size_t covered);
  bool needs_stretch(size_t covered) const;
  void add_words();
  void add_words(const Word& begun, int length, int32_t loss);

  const StretchScores& scores_;
  std::vector<uint8_t> letters_;  // with room for a word on both sides
  std::vector<int32_t> sums_;     // what the first letters score at best
  // Each stretch begins with one of the words that follow each other from the first letter on.
  int word_length_;
  std::vector<int32_t> losses_;  // by word: a quarter of the stretch's best score
  int32_t strictness_ = 0;       // how much less than that it may lose
  std::vector<int32_t> least_;   // what it must score, by the place of its second word
  std::vector<Word> words_;
};

}  // namespace quorl

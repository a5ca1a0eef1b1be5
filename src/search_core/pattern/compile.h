// Patterns such as A-[ST]-x(2)-{P}, made ready for the matchers.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "search_core/engine/residue_codes.h"

namespace quorl {

inline constexpr int32_t kMaxPatternPositions = 330;
inline constexpr int32_t kPatternWordBits = 30;  // most positions that one word holds

// What the letters of a pattern mean, and how the engines differ in reading it.
struct PatternLanguage {
  std::array<int32_t, 256> letter_sets;  // for each character the codes, a bit for each
  std::array<double, kAminoAcidCodes> probabilities;  // of each code at a random position
  int32_t code_count;                                 // codes that an x allows; others never match
  bool packed_bases;                                  // sequences come four bases a byte
  size_t max_expansion;     // positions that the alternatives may take together
  bool leading_gaps_count;  // a variable wildcard at the start is part of the occurrence
  bool gaps_reach_forward;  // in a very long pattern, over the wildcards that follow them
};

// At most 30 positions: bit p stands for position p.
struct PatternWord {
  uint32_t final_mask;                         // last positions of the alternatives
  std::array<uint32_t, 256> letter_positions;  // for each letter code the positions that allow it

  // What the four bases of a byte do to the positions reached before them.
  struct BaseStep {
    uint32_t passed;  // positions that are reached when the one four before was
    uint32_t begun;   // positions that are reached from a start within the byte
    uint32_t ending;  // positions from which an alternative ends within the byte, or kAlways
  };
  static constexpr uint32_t kAlways = 1u << 31;  // an alternative lies in the byte as a whole
  std::vector<BaseStep> base_steps;              // by byte; empty for sequences of letters
};

// A protein pattern of 31 to 330 positions, 64 a word.
struct PatternMultiWord {
  static constexpr size_t kWordBits = 64;
  static constexpr size_t kMaxWords = (kMaxPatternPositions + kWordBits - 1) / kWordBits;
  using Words = std::array<uint64_t, kMaxWords>;

  size_t word_count;
  Words final_masks;
  std::array<Words, 256> letter_positions;
  PatternWord rarest_word;  // of those that the variable wildcards divide; every occurrence has it
  int32_t longest_match;    // letters in the longest occurrence
};

// A longer pattern as a row of words with variable gaps between them.
struct PatternWordSeries {
  struct Part {
    PatternWord word;
    int32_t position_count;
    int32_t spacing;  // most extra letters that may follow the word
  };
  std::vector<Part> parts;
  size_t most_specific;  // the word that matches most rarely
};

enum PatternKind : int32_t { kPatternOneWord = 0, kPatternMultiWord = 1, kPatternVeryLong = 2 };

struct CompiledPattern {
  int32_t kind;
  double probability;        // of an occurrence at a random position, at most 1
  int32_t min_match_length;  // letters in the shortest occurrence
  // How many ways the variable wildcards can fall while the letters between them can match each
  // other.
  int32_t wildcard_product;
  std::unique_ptr<PatternWord> one_word;
  std::unique_ptr<PatternMultiWord> multi_word;
  std::unique_ptr<PatternWordSeries> very_long;
  // The letters that each position allows, a bit for each code (bases: A 0, C 1, G 2, T 3).
  // Variable wildcards are written out as alternatives, one after the other; a very long pattern
  // has -k for up to k further letters instead.
  std::vector<int32_t> positions;
  int32_t wildcard;         // what an x allows; the letter U allows more than that
  bool gaps_reach_forward;  // see PatternLanguage

  bool is_wildcard(size_t position) const { return positions[position] == wildcard; }
  // Whether the position takes part in a gap of variable length in a very long pattern.
  bool joins_gap(size_t position) const;
};

enum class PatternFault { kNone, kBadBracket, kRangeTooLong, kTooLong, kNoLetters };

// Only capital letters, and a small x, mean something.
PatternFault compile_pattern(std::string_view text, const PatternLanguage& language,
                             CompiledPattern& pattern);

}  // namespace quorl

// Pattern searches: a pattern such as A-[ST]-x(2)-{P} made ready for the matchers, and the word
// finder that looks for it in subjects.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "search_core/stats/score_table.h"

namespace quorl {

struct LookupTableWrap;
struct QuorlExtendWord;
struct QuorlInitHitList;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlSequenceBlk;
struct QuorlUngappedStats;
struct QuorlWordHit;
struct Quorl_Message;

inline constexpr int32_t kMaxPatternPositions = 330;
inline constexpr int32_t kPatternWordBits = 30;  // pattern positions in one word
inline constexpr int32_t kMaxPatternWords = kMaxPatternPositions / kPatternWordBits;
inline constexpr int32_t kPatternWildcard = 0x0FFFFFFF;  // all 28 letters

// At most 30 positions: bit p stands for position p.
struct PatternWord {
  uint32_t final_mask;                         // last positions of the alternatives
  std::array<uint32_t, 256> letter_positions;  // for each letter code the positions that allow it
};

// A protein pattern of 31 to 330 positions, 30 a word.
struct PatternMultiWord {
  int32_t word_count;
  std::array<uint32_t, kMaxPatternWords> final_masks;
  std::array<std::array<uint32_t, kMaxPatternWords>, 256> letter_words;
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

struct SPHIPatternSearchBlk {
  int32_t kind;
  double probability;        // of an occurrence at a random position, at most 1
  int32_t min_match_length;  // letters in the shortest occurrence
  std::unique_ptr<PatternWord> one_word;
  std::unique_ptr<PatternMultiWord> multi_word;
  std::unique_ptr<PatternWordSeries> very_long;
  // The letters that each position allows, a bit for each code (bases: A 0, C 1, G 2, T 3).
  // Variable wildcards are written out as alternatives, one after the other; a very long pattern
  // has -k for up to k further letters instead.
  std::vector<int32_t> positions;
  int32_t db_hit_count;  // occurrences in the database, set before the traceback
  std::string pattern;   // in upper case
};

// -1 with a message when the pattern cannot be used. `*pattern_blk` is to be freed also then.
int16_t SPHIPatternSearchBlkNew(const char* pattern, bool is_nucleotide, const QuorlScoreBlk* sbp,
                                SPHIPatternSearchBlk** pattern_blk, Quorl_Message** messages);
SPHIPatternSearchBlk* SPHIPatternSearchBlkFree(SPHIPatternSearchBlk* pattern_blk);

// A QuorlWordFinder: every occurrence of the pattern in the subject becomes an initial hit whose
// query offset is the occurrence's first subject position and whose subject offset is its last.
int16_t PHIQuorlWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* query,
                           const QuorlQueryInfo* query_info, const LookupTableWrap* lookup_wrap,
                           ScoreRows matrix, const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord* word_state, QuorlWordHit* offset_pairs,
                           int32_t max_hits, QuorlInitHitList* init_hits,
                           QuorlUngappedStats* ungapped_stats);

}  // namespace quorl

// The pattern of a pattern search: its occurrences in the query, and the word finder that looks for
// it in subjects.
#pragma once

#include <cstdint>
#include <string>

#include "search_core/pattern/compile.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct LookupTableWrap;
struct QuorlExtendWord;
struct QuorlInitHitList;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlSeqLoc;
struct QuorlSequenceBlk;
struct QuorlUngappedStats;
struct QuorlWordHit;
struct Quorl_Message;

struct SPHIPatternSearchBlk : CompiledPattern {
  int32_t db_hit_count;  // occurrences in the database, set before the traceback
  std::string pattern;   // in upper case
};

// -1 with a message when the pattern cannot be used. `*pattern_blk` is to be freed also then.
int16_t SPHIPatternSearchBlkNew(const char* pattern, bool is_nucleotide, const QuorlScoreBlk* sbp,
                                SPHIPatternSearchBlk** pattern_blk, Quorl_Message** messages);
SPHIPatternSearchBlk* SPHIPatternSearchBlkFree(SPHIPatternSearchBlk* pattern_blk);

// A WordFinderRoutine: every occurrence of the pattern in the subject becomes an initial hit whose
// query offset is the occurrence's first subject position and whose subject offset is its last.
int16_t PHIQuorlWordFinder(const QuorlSequenceBlk* subject, const QuorlSequenceBlk* query,
                           const QuorlQueryInfo* query_info, const LookupTableWrap* lookup_wrap,
                           ScoreRows matrix, const QuorlInitialWordParameters* word_params,
                           QuorlExtendWord* word_state, QuorlWordHit* offset_pairs,
                           int32_t max_hits, QuorlInitHitList* init_hits,
                           QuorlUngappedStats* ungapped_stats);

struct SPHIPatternInfo {
  int32_t offset;
  int32_t length;
};

// The occurrences of the pattern in the query.
struct SPHIQueryInfo {
  int32_t count;
  SPHIPatternInfo* occurrences;  // owned
  int32_t capacity;
  double probability;  // of the pattern at a random position
  char* pattern;       // owned text
};

SPHIQueryInfo* SPHIQueryInfoNew();
SPHIQueryInfo* SPHIQueryInfoFree(SPHIQueryInfo* info);
SPHIQueryInfo* SPHIQueryInfoCopy(const SPHIQueryInfo* info);

// What PHIGetPatternOccurrences answers when one occurrence covers the whole query.
inline constexpr int32_t kPatternCoversQuery = INT32_MAX;

// Finds the pattern in the given stretches of the query. Returns how many occurrences the query
// information now holds.
int32_t PHIGetPatternOccurrences(const SPHIPatternSearchBlk* pattern_blk,
                                 const QuorlSequenceBlk* query, const QuorlSeqLoc* locations,
                                 bool is_nucleotide, QuorlQueryInfo* query_info);

}  // namespace quorl

// The pattern of a pattern search, and where it occurs in the query.
#pragma once

#include <cstdint>
#include <string>

#include "search_core/pattern/compile.h"

namespace quorl {

struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlSeqLoc;
struct QuorlSequenceBlk;
struct Quorl_Message;

struct SPHIPatternSearchBlk : CompiledPattern {
  int32_t db_hit_count;  // occurrences in the database, set before the traceback
  std::string pattern;   // in upper case
};

// -1 with a message when the pattern cannot be used. `*pattern_blk` is to be freed also then.
int16_t SPHIPatternSearchBlkNew(const char* pattern, bool is_nucleotide, const QuorlScoreBlk* sbp,
                                SPHIPatternSearchBlk** pattern_blk, Quorl_Message** messages);
SPHIPatternSearchBlk* SPHIPatternSearchBlkFree(SPHIPatternSearchBlk* pattern_blk);

// What PHIGetPatternOccurrences answers when one occurrence covers the whole query.
inline constexpr int32_t kPatternCoversQuery = INT32_MAX;

// Finds the pattern in the given stretches of the query. Returns how many occurrences the query
// information now holds.
int32_t PHIGetPatternOccurrences(const SPHIPatternSearchBlk* pattern_blk,
                                 const QuorlSequenceBlk* query, const QuorlSeqLoc* locations,
                                 bool is_nucleotide, QuorlQueryInfo* query_info);

}  // namespace quorl

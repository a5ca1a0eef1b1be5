// Finds the occurrences of a compiled pattern in a sequence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorl {

struct QuorlQueryInfo;
struct QuorlSeqLoc;
struct QuorlSequenceBlk;
struct SPHIPatternSearchBlk;  // pattern/compile.h

// An occurrence, 0-based in the stretch that was searched, both ends included.
struct PatternHit {
  int32_t end;
  int32_t start;
};

inline constexpr size_t kMaxPatternHits = 10000;  // in one sequence; further ones are left out

// Replaces `hits` by the occurrences in the sequence, which has a letter a byte or is packed four
// bases a byte.
void FindPatternHits(std::vector<PatternHit>& hits, const uint8_t* sequence, int32_t length,
                     bool packed, const SPHIPatternSearchBlk* pattern_blk);

// Which positions of the pattern an occurrence goes through, both ends included.
struct PatternPlace {
  int32_t first;
  int32_t last;  // below `first` when the letters are no occurrence
};
// For patterns that are written out as alternatives.
PatternPlace find_alternative(const uint8_t* occurrence, int32_t length,
                              const SPHIPatternSearchBlk* pattern_blk);
// For very long patterns: where each word starts in the occurrence; empty when it is none.
std::vector<int32_t> place_words(const uint8_t* occurrence, int32_t length,
                                 const SPHIPatternSearchBlk* pattern_blk);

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

// Where the pattern of a pattern search occurs in the query.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlQueryInfo;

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

// Occurrences of the pattern in the query that lie far enough apart to count as independent.
int32_t PhiQuorlGetEffectiveNumberOfPatterns(const QuorlQueryInfo* query_info);

}  // namespace quorl

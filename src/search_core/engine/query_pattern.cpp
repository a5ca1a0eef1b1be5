/*
 * Makes, copies and frees the record of where a pattern occurs in a query, and counts the
 * occurrences that lie far enough apart. The record owns its list and its text, so both are freed
 * before it.
 */
#include "search_core/engine/query_pattern.h"

#include <cstdlib>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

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
  // Just the used entries were copied, so a copy has no spare room.
  copy->capacity = info->count;
  return copy;
}

int32_t PhiQuorlGetEffectiveNumberOfPatterns(const QuorlQueryInfo* query_info) {
  const SPHIQueryInfo* pattern = query_info->pattern_info;
  if (pattern->count < 2) return pattern->count;
  int32_t counted = 1;
  int32_t last = pattern->occurrences[0].offset;
  for (int32_t i = 1; i < pattern->count; ++i) {
    const int32_t offset = pattern->occurrences[i].offset;
    // The distance is taken from the last counted occurrence, so offsets must ascend. With an
    // adjustment of 50, offsets 0, 20, 30 and 60 count as 3: 20 is too near to 0.
    if (2 * (offset - last) > query_info->contexts[0].length_adjustment) {
      ++counted;
      last = offset;
    }
  }
  return counted;
}

}  // namespace quorl

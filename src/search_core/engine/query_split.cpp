/*
 * Keeps three growing lists and a pair of bounds for each chunk of a split query, all reached by
 * the chunk's number. A block starts with empty lists; the caller fills them by the add calls and
 * reads them back as fresh arrays, which stay usable after the block is freed. Calls that name a
 * chunk check it before they touch the block or an output.
 */
#include "search_core/engine/query_split.h"

#include "search_core/engine/containers.h"
#include "search_core/engine/memory.h"

namespace quorl {
namespace {

// The number is unsigned, so a negative one passed by mistake turns into a large value and fails
// here too.
bool has_chunk(const SplitQueryBlk* blk, uint32_t chunk) { return blk && chunk < blk->num_chunks; }

constexpr uint32_t kEndOfList = UINT32_MAX;  // reads -1 as a signed number

// A copy of the values with the end mark behind them.
uint32_t* terminated_copy(const DynamicUint4Array* array) {
  // The extra place holds the end mark, so an empty list still gives an array of one element.
  // Values 4 and 7 come out as 4, 7, UINT32_MAX.
  uint32_t* copy = core_array<uint32_t>(array->count + 1);
  for (uint32_t i = 0; i < array->count; ++i) copy[i] = array->values[i];
  copy[array->count] = kEndOfList;
  return copy;
}

}  // namespace

SplitQueryBlk* SplitQueryBlkNew(uint32_t num_chunks) {
  if (num_chunks == 0) return nullptr;
  auto* blk = core_new<SplitQueryBlk>();
  blk->num_chunks = num_chunks;
  blk->chunk_queries = core_array<DynamicUint4Array*>(num_chunks);
  blk->chunk_contexts = core_array<DynamicInt4Array*>(num_chunks);
  blk->chunk_context_offsets = core_array<DynamicUint4Array*>(num_chunks);
  blk->chunk_bounds = core_array<SeqRange>(num_chunks);
  // The add and get calls use these lists without a null check, so each chunk needs its three from
  // the start, even if it stays empty.
  for (uint32_t i = 0; i < num_chunks; ++i) {
    blk->chunk_queries[i] = DynamicUint4ArrayNew();
    blk->chunk_contexts[i] = DynamicInt4ArrayNew();
    blk->chunk_context_offsets[i] = DynamicUint4ArrayNew();
  }
  return blk;
}

SplitQueryBlk* SplitQueryBlkFree(SplitQueryBlk* blk) {
  if (!blk) return nullptr;
  for (uint32_t i = 0; i < blk->num_chunks; ++i) {
    DynamicUint4ArrayFree(blk->chunk_queries[i]);
    DynamicInt4ArrayFree(blk->chunk_contexts[i]);
    DynamicUint4ArrayFree(blk->chunk_context_offsets[i]);
  }
  // The lists were reached through these arrays, so the arrays go after them, and the block itself
  // goes last.
  __sfree(&blk->chunk_queries);
  __sfree(&blk->chunk_contexts);
  __sfree(&blk->chunk_context_offsets);
  __sfree(&blk->chunk_bounds);
  __sfree(&blk);
  return nullptr;
}

int16_t SplitQueryBlk_SetChunkBounds(SplitQueryBlk* blk, uint32_t chunk, int32_t start,
                                     int32_t end) {
  if (!has_chunk(blk, chunk)) return -1;
  // The pair is stored as given: neither its order nor its range is checked, and a second call
  // replaces the first.
  blk->chunk_bounds[chunk] = {start, end};
  return 0;
}

int16_t SplitQueryBlk_GetChunkBounds(const SplitQueryBlk* blk, uint32_t chunk, int32_t* start_out,
                                     int32_t* end_out) {
  if (!has_chunk(blk, chunk) || !start_out || !end_out) return -1;
  *start_out = blk->chunk_bounds[chunk].left;
  *end_out = blk->chunk_bounds[chunk].right;
  return 0;
}

int16_t SplitQueryBlk_AddQueryToChunk(SplitQueryBlk* blk, uint32_t query_index, uint32_t chunk) {
  if (!has_chunk(blk, chunk)) return -1;
  return DynamicUint4Array_Append(blk->chunk_queries[chunk], query_index);
}

int16_t SplitQueryBlk_AddContextToChunk(SplitQueryBlk* blk, int32_t context, uint32_t chunk) {
  if (!has_chunk(blk, chunk)) return -1;
  return DynamicInt4Array_Append(blk->chunk_contexts[chunk], context);
}

int16_t SplitQueryBlk_AddContextOffsetToChunk(SplitQueryBlk* blk, uint32_t offset, uint32_t chunk) {
  if (!has_chunk(blk, chunk)) return -1;
  return DynamicUint4Array_Append(blk->chunk_context_offsets[chunk], offset);
}

int16_t SplitQueryBlk_GetNumQueriesForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                            uint32_t* count_out) {
  if (!has_chunk(blk, chunk) || !count_out) return -1;
  *count_out = blk->chunk_queries[chunk]->count;
  return 0;
}

int16_t SplitQueryBlk_GetQueryIndicesForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                              uint32_t** indices_out) {
  if (!has_chunk(blk, chunk) || !indices_out) return -1;
  *indices_out = terminated_copy(blk->chunk_queries[chunk]);
  return 0;
}

int16_t SplitQueryBlk_GetQueryContextsForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                               int32_t** contexts_out, uint32_t* count_out) {
  if (!has_chunk(blk, chunk) || !contexts_out || !count_out) return -1;
  // Contexts may be negative, so an end mark of -1 could not be told from an entry; the count is
  // handed out instead.
  const DynamicInt4Array* contexts = blk->chunk_contexts[chunk];
  *contexts_out = core_copy(contexts->values, contexts->count);
  *count_out = contexts->count;
  return 0;
}

int16_t SplitQueryBlk_GetContextOffsetsForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                                uint32_t** offsets_out) {
  if (!has_chunk(blk, chunk) || !offsets_out) return -1;
  *offsets_out = terminated_copy(blk->chunk_context_offsets[chunk]);
  return 0;
}

int16_t SplitQueryBlk_SetChunkOverlapSize(SplitQueryBlk* blk, int32_t overlap) {
  if (!blk) return -1;
  blk->overlap = overlap;
  return 0;
}

int32_t SplitQueryBlk_GetChunkOverlapSize(const SplitQueryBlk* blk) {
  return blk ? blk->overlap : -1;
}

}  // namespace quorl

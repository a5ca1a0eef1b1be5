// How a long query was cut into overlapping chunks that are searched one by one: which queries and
// contexts each chunk covers. QuorlHSPStreamMerge (hsp/hsp_stream.h) puts the hits back together.
#pragma once

#include <cstdint>

#include "search_core/engine/sequence_block.h"

namespace quorl {

struct DynamicInt4Array;
struct DynamicUint4Array;

struct SplitQueryBlk {
  uint32_t num_chunks;
  DynamicUint4Array** chunk_queries;          // query indices of each chunk
  DynamicInt4Array** chunk_contexts;          // context in the full query, or negative
  DynamicUint4Array** chunk_context_offsets;  // of each context within the full query's
  SeqRange* chunk_bounds;                     // in the concatenated query
  int32_t overlap;                            // positions shared by neighbouring chunks
};

SplitQueryBlk* SplitQueryBlkNew(uint32_t num_chunks);
SplitQueryBlk* SplitQueryBlkFree(SplitQueryBlk* blk);

// Status 0; -1 for a missing block or output or a chunk that does not exist.
int16_t SplitQueryBlk_SetChunkBounds(SplitQueryBlk* blk, uint32_t chunk, int32_t start,
                                     int32_t end);
int16_t SplitQueryBlk_GetChunkBounds(const SplitQueryBlk* blk, uint32_t chunk, int32_t* start_out,
                                     int32_t* end_out);
int16_t SplitQueryBlk_AddQueryToChunk(SplitQueryBlk* blk, uint32_t query_index, uint32_t chunk);
int16_t SplitQueryBlk_AddContextToChunk(SplitQueryBlk* blk, int32_t context, uint32_t chunk);
int16_t SplitQueryBlk_AddContextOffsetToChunk(SplitQueryBlk* blk, uint32_t offset, uint32_t chunk);
int16_t SplitQueryBlk_GetNumQueriesForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                            uint32_t* count_out);
// New arrays that the caller frees. Query indices and context offsets end with -1 (all bits set).
int16_t SplitQueryBlk_GetQueryIndicesForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                              uint32_t** indices_out);
int16_t SplitQueryBlk_GetQueryContextsForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                               int32_t** contexts_out, uint32_t* count_out);
int16_t SplitQueryBlk_GetContextOffsetsForChunk(const SplitQueryBlk* blk, uint32_t chunk,
                                                uint32_t** offsets_out);
int16_t SplitQueryBlk_SetChunkOverlapSize(SplitQueryBlk* blk, int32_t overlap);
int32_t SplitQueryBlk_GetChunkOverlapSize(const SplitQueryBlk* blk);  // -1 without a block

}  // namespace quorl

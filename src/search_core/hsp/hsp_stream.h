// The hand-over from the preliminary search to the traceback.
//
// Search threads write HSP lists; a writer decides what is kept. Once the stream is closed, the
// lists come out again subject by subject, or query by query with the best first.
#pragma once

#include <cstdint>

#include "runtime/connect/mt_lock.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlExtensionOptions;
struct QuorlQueryInfo;
struct Quorl_HSPList;
struct Quorl_HSPResults;
struct SplitQueryBlk;

inline constexpr int kQuorlHSPStream_Error = -1;
inline constexpr int kQuorlHSPStream_Success = 0;
inline constexpr int kQuorlHSPStream_Eof = 1;

// What becomes of the HSP lists that are written.
struct QuorlHSPWriter {
  void* data;
  int (*init)(void* data, Quorl_HSPResults* results);
  int (*run)(void* data, Quorl_HSPList* hsp_list);  // takes the list; 0 on success
  int (*final)(void* data, Quorl_HSPResults* results);
  QuorlHSPWriter* (*free)(QuorlHSPWriter* writer);
};

struct QuorlHSPWriterInfo {
  void* params;
  QuorlHSPWriter* (*new_fn)(void* params, const QuorlQueryInfo* query_info);
};

// A step over the results of a stage.
struct QuorlHSPPipe {
  void* data;
  int (*run)(void* data, Quorl_HSPResults* results);
  QuorlHSPPipe* (*free)(QuorlHSPPipe* pipe);
  QuorlHSPPipe* next;
};

struct QuorlHSPPipeInfo {
  void* params;
  QuorlHSPPipe* (*new_fn)(void* params, const QuorlQueryInfo* query_info);
  QuorlHSPPipeInfo* next;
};

enum QuorlHSPPipeStage : int32_t { kPrelimSearchStage = 1, kTracebackStage = 2 };

// Info records are made with new. The first three consume them and clear the caller's pointer.
QuorlHSPWriter* QuorlHSPWriterNew(QuorlHSPWriterInfo** info, const QuorlQueryInfo* query_info);
QuorlHSPPipe* QuorlHSPPipeNew(QuorlHSPPipeInfo** info, const QuorlQueryInfo* query_info);
QuorlHSPPipeInfo* QuorlHSPPipeInfo_Add(QuorlHSPPipeInfo** head, QuorlHSPPipeInfo* info);

struct QuorlHSPStream;

// The stream owns the writer. With composition adjustment of protein queries it is read query by
// query: best subjects first with `evalue_sort`, else in the order of writing.
QuorlHSPStream* QuorlHSPStreamNew(QuorlProgramNumber program,
                                  const QuorlExtensionOptions* ext_options, bool evalue_sort,
                                  int32_t query_count, QuorlHSPWriter* writer);
int QuorlHSPStreamFree(QuorlHSPStream* stream);
// The lock under which lists are written, needed when several threads write. The stream owns it.
int QuorlHSPStreamRegisterMTLock(QuorlHSPStream* stream, MT_LOCK lock);
int QuorlHSPStreamRegisterPipe(QuorlHSPStream* stream, QuorlHSPPipe* pipe, int32_t stage);
QuorlHSPWriter* QuorlHSPStreamGetWriter(QuorlHSPStream* stream);

int QuorlHSPStreamWrite(QuorlHSPStream* stream, Quorl_HSPList** hsp_list);
void QuorlHSPStreamClose(QuorlHSPStream* stream);
int QuorlHSPStreamRead(QuorlHSPStream* stream, Quorl_HSPList** hsp_list);

// All HSP lists of one subject, one for each query that hit it.
struct QuorlHSPStreamResultBatch {
  int32_t count;
  Quorl_HSPList** lists;  // owned, a slot for every query
};

QuorlHSPStreamResultBatch* Quorl_HSPStreamResultBatchInit(int32_t query_count);
QuorlHSPStreamResultBatch* Quorl_HSPStreamResultBatchFree(QuorlHSPStreamResultBatch* batch);
void Quorl_HSPStreamResultBatchReset(QuorlHSPStreamResultBatch* batch);  // frees the lists held
int QuorlHSPStreamBatchRead(QuorlHSPStream* stream, QuorlHSPStreamResultBatch* batch);

// Runs the steps that follow the traceback over the final results.
void QuorlHSPStreamTBackClose(QuorlHSPStream* stream, Quorl_HSPResults* results);
// Adds the results of one chunk of a split query to those of the whole query. Chunks come in order.
int QuorlHSPStreamMerge(const SplitQueryBlk* split_blk, uint32_t chunk_num, QuorlHSPStream* stream,
                        QuorlHSPStream* combined_stream);

}  // namespace quorl

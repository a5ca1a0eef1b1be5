/*
 * Carries HSP lists from the threads that write them to the code that reads them back. Lists go
 * through the writer; closing, which a read does if need be, lets the writer finish, runs the
 * preliminary pipes and puts the lists in reading order. Without a score order they move to
 * `waiting_lists` and leave it subject by subject; with one they stay in the hit lists and leave
 * query by query. Writing takes the registered lock, but closing and reading don't, so writers
 * must be done by then. Chunks of a split query can be merged into another stream.
 */
#include "search_core/hsp/hsp_stream.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "runtime/record.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/query_split.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/hsp/hit_list.h"

namespace quorl {

// Reading query by query.
struct ScoreOrder {
  bool evalue_sort;    // best subjects first
  int32_t next_query;  // to read from
};

// An HSP list sits either in `results` or in `waiting_lists`, which keeps QuorlHSPStreamFree from
// freeing it twice.
struct QuorlHSPStream {
  QuorlProgramNumber program;
  std::vector<Quorl_HSPList*> waiting_lists;  // by decreasing ordinal id: reading takes the last
  Quorl_HSPResults* results;                  // filled by the writer
  bool closed = false;
  std::optional<ScoreOrder> score_order;  // none: the lists are read subject by subject
  MT_LOCK lock = nullptr;
  QuorlHSPWriter* writer;
  bool writer_started = false;
  QuorlHSPPipe* prelim_pipes = nullptr;
  QuorlHSPPipe* traceback_pipes = nullptr;
};

namespace {

// Walks the links rather than the nodes, so an empty chain needs no case of its own. `node->next`
// isn't touched: the caller must have set it.
template <class Node>
void append(Node** head, Node* node) {
  while (*head) head = &(*head)->next;
  *head = node;
}

// Takes the pipes one by one, runs them over the results if there are any, and frees them.
void finish_pipes(QuorlHSPPipe** pipes, Quorl_HSPResults* results) {
  // The head moves on first, as `next` is gone once the pipe is freed. The chain ends up empty, so
  // QuorlHSPStreamFree runs nothing again after a close.
  while (QuorlHSPPipe* pipe = *pipes) {
    *pipes = pipe->next;
    if (results) pipe->run(pipe->data, results);
    pipe->free(pipe);
  }
}

}  // namespace

// ---- Writers and pipes

QuorlHSPWriter* QuorlHSPWriterNew(QuorlHSPWriterInfo** info, const QuorlQueryInfo* query_info) {
  if (!info || !*info) return nullptr;
  // The params pass to `new_fn` and aren't freed here; the collector, for one, frees them together
  // with the writer.
  QuorlHSPWriter* writer = (*info)->new_fn((*info)->params, query_info);
  delete std::exchange(*info, nullptr);
  return writer;
}

// Appending keeps the order in which pipes were added, which is also the order they are built and
// run in.
QuorlHSPPipeInfo* QuorlHSPPipeInfo_Add(QuorlHSPPipeInfo** head, QuorlHSPPipeInfo* info) {
  append(head, info);
  return info;
}

QuorlHSPPipe* QuorlHSPPipeNew(QuorlHSPPipeInfo** info, const QuorlQueryInfo* query_info) {
  QuorlHSPPipe* pipes = nullptr;
  while (info && *info) {
    // Saved first, because the record is deleted at the end of the round; `*info` ends as null.
    QuorlHSPPipeInfo* next = (*info)->next;
    QuorlHSPPipe* pipe = (*info)->new_fn((*info)->params, query_info);
    pipe->next = nullptr;
    append(&pipes, pipe);
    delete std::exchange(*info, next);
  }
  return pipes;
}

// ---- The stream

QuorlHSPStream* QuorlHSPStreamNew(QuorlProgramNumber program,
                                  const QuorlExtensionOptions* ext_options, bool evalue_sort,
                                  int32_t query_count, QuorlHSPWriter* writer) {
  auto* stream = new QuorlHSPStream{};
  stream->program = program;
  stream->results = Quorl_HSPResultsNew(query_count);
  stream->writer = writer;
  if ((Quorl_QueryIsProtein(program) || Quorl_QueryIsPssm(program)) &&
      ext_options->composition_mode != 0) {
    stream->score_order = ScoreOrder{evalue_sort, 0};
  }
  return stream;
}

int QuorlHSPStreamFree(QuorlHSPStream* stream) {
  if (!stream) return 0;
  MT_LOCK_Delete(stream->lock);
  Quorl_HSPResultsFree(stream->results);
  std::for_each(stream->waiting_lists.begin(), stream->waiting_lists.end(), Quorl_HSPListFree);
  if (stream->writer) stream->writer->free(stream->writer);
  // Without results the remaining pipes are freed but not run.
  finish_pipes(&stream->prelim_pipes, nullptr);
  finish_pipes(&stream->traceback_pipes, nullptr);
  delete stream;
  return 0;
}

int QuorlHSPStreamRegisterMTLock(QuorlHSPStream* stream, MT_LOCK lock) {
  // A second lock is refused and deleted, so the caller gives its lock up in either case.
  if (!stream || (stream->lock && lock)) {
    MT_LOCK_Delete(lock);
    return -1;
  }
  stream->lock = lock;
  return 0;
}

int QuorlHSPStreamRegisterPipe(QuorlHSPStream* stream, QuorlHSPPipe* pipe, int32_t stage) {
  if (!stream || !pipe) return -1;
  if (stage != kPrelimSearchStage && stage != kTracebackStage) return -1;
  pipe->next = nullptr;
  append(stage == kPrelimSearchStage ? &stream->prelim_pipes : &stream->traceback_pipes, pipe);
  return 0;
}

QuorlHSPWriter* QuorlHSPStreamGetWriter(QuorlHSPStream* stream) { return stream->writer; }

int QuorlHSPStreamWrite(QuorlHSPStream* stream, Quorl_HSPList** hsp_list) {
  if (!stream) return kQuorlHSPStream_Error;
  // Releases the lock on the early error returns as well.
  class Hold {
   public:
    explicit Hold(MT_LOCK lock) : lock_(lock) { MT_LOCK_DoInternal(lock_, kLockWrite); }
    ~Hold() { MT_LOCK_DoInternal(lock_, kUnlock); }

   private:
    MT_LOCK lock_;
  } hold(stream->lock);

  // After an error the caller's pointer isn't cleared; the collector and the queue leave the list
  // to the caller then.
  if (stream->closed) return kQuorlHSPStream_Error;
  if (QuorlHSPWriter* writer = stream->writer) {
    if (!stream->writer_started) {
      writer->init(writer->data, stream->results);
      stream->writer_started = true;
    }
    if (writer->run(writer->data, *hsp_list) != 0) return kQuorlHSPStream_Error;
  } else {
    Quorl_HSPListFree(*hsp_list);
  }
  *hsp_list = nullptr;
  return kQuorlHSPStream_Success;
}

void QuorlHSPStreamClose(QuorlHSPStream* stream) {
  // Does nothing the second time, so the read functions can call it on each read.
  if (!stream || !stream->results || stream->closed) return;
  if (QuorlHSPWriter* writer = stream->writer) {
    // A stream that got no list still has its writer started, so that `final` doesn't come without
    // `init`.
    if (!stream->writer_started) writer->init(writer->data, stream->results);
    writer->final(writer->data, stream->results);
  }
  // Runs after `final`, so the pipes see what the writer kept, and before the ordering, so their
  // changes are still put in order.
  finish_pipes(&stream->prelim_pipes, stream->results);

  // Reads take the last list of a hit list, hence the reversed orders.
  if (stream->score_order) {
    if (stream->score_order->evalue_sort) {
      Quorl_HSPResultsReverseSort(stream->results);
    } else {
      Quorl_HSPResultsReverseOrder(stream->results);
    }
  } else {
    std::vector<Quorl_HSPList*>& waiting = stream->waiting_lists;
    for (int32_t query = 0; query < stream->results->query_count; ++query) {
      Quorl_HitList* hit_list = stream->results->hit_lists[query];
      if (!hit_list) continue;
      for (int32_t i = 0; i < hit_list->list_count; ++i) {
        if (!hit_list->lists[i]) continue;
        // The place in `results` tells the query, so it is noted before the list leaves there.
        hit_list->lists[i]->query_index = query;
        waiting.push_back(hit_list->lists[i]);
      }
      // The lists now belong to `waiting`; a count of 0 keeps the results from freeing them too.
      hit_list->list_count = 0;
    }
    // Puts lists of one subject side by side, the lowest id at the back. If query 0 hit subjects 5
    // and 9 and query 1 hit 5, the reads give subject 5 for query 1, 5 for query 0, then 9.
    std::stable_sort(
        waiting.begin(), waiting.end(),
        [](const Quorl_HSPList* a, const Quorl_HSPList* b) { return a->oid > b->oid; });
  }
  stream->closed = true;
  MT_LOCK_Delete(std::exchange(stream->lock, nullptr));
}

int QuorlHSPStreamRead(QuorlHSPStream* stream, Quorl_HSPList** hsp_list) {
  *hsp_list = nullptr;
  if (!stream) return kQuorlHSPStream_Error;
  if (!stream->results) return kQuorlHSPStream_Eof;
  QuorlHSPStreamClose(stream);

  if (!stream->score_order) {
    if (stream->waiting_lists.empty()) return kQuorlHSPStream_Eof;
    *hsp_list = stream->waiting_lists.back();
    stream->waiting_lists.pop_back();
    return kQuorlHSPStream_Success;
  }
  // A reference, so the position lasts between calls. The loop stays on a query until its count is
  // down to 0, then passes over queries without lists.
  for (int32_t& query = stream->score_order->next_query; query < stream->results->query_count;
       ++query) {
    Quorl_HitList* hit_list = stream->results->hit_lists[query];
    if (!hit_list || hit_list->list_count == 0) continue;
    *hsp_list = hit_list->lists[--hit_list->list_count];
    (*hsp_list)->query_index = query;
    return kQuorlHSPStream_Success;
  }
  return kQuorlHSPStream_Eof;
}

// ---- All lists of a subject at once

QuorlHSPStreamResultBatch* Quorl_HSPStreamResultBatchInit(int32_t query_count) {
  auto* batch = core_new<QuorlHSPStreamResultBatch>();
  batch->lists = core_array<Quorl_HSPList*>(static_cast<size_t>(query_count));
  return batch;
}

// Frees the array but not the lists in it; those need Quorl_HSPStreamResultBatchReset first,
// unless someone else took them over.
QuorlHSPStreamResultBatch* Quorl_HSPStreamResultBatchFree(QuorlHSPStreamResultBatch* batch) {
  if (batch) std::free(batch->lists);
  std::free(batch);
  return nullptr;
}

void Quorl_HSPStreamResultBatchReset(QuorlHSPStreamResultBatch* batch) {
  for (int32_t i = 0; i < batch->count; ++i) batch->lists[i] = Quorl_HSPListFree(batch->lists[i]);
  batch->count = 0;
}

// Takes the run of equal subject ids at the back of the waiting lists. With a score order nothing
// waits there, and the result is the end of the stream.
int QuorlHSPStreamBatchRead(QuorlHSPStream* stream, QuorlHSPStreamResultBatch* batch) {
  if (!stream || !batch) return kQuorlHSPStream_Error;
  // Forgets the lists of the last batch without freeing them, so they must have been reset or
  // taken over by now.
  batch->count = 0;
  if (!stream->results) return kQuorlHSPStream_Eof;
  QuorlHSPStreamClose(stream);

  std::vector<Quorl_HSPList*>& waiting = stream->waiting_lists;
  if (waiting.empty()) return kQuorlHSPStream_Eof;
  const int32_t oid = waiting.back()->oid;
  while (!waiting.empty() && waiting.back()->oid == oid) {
    // Relies on a query having at most one list for a subject, as the array has one slot for each
    // query.
    batch->lists[batch->count++] = waiting.back();
    waiting.pop_back();
  }
  return kQuorlHSPStream_Success;
}

// The pipes work on the results passed in, not on the stream's own, and are freed after the run.
void QuorlHSPStreamTBackClose(QuorlHSPStream* stream, Quorl_HSPResults* results) {
  if (stream && results) finish_pipes(&stream->traceback_pipes, results);
}

// ---- Split queries

namespace {

// Where a context of the full query begins in a chunk; -1 when the chunk doesn't have it.
int32_t start_in_chunk(const SplitQueryBlk& split, uint32_t chunk, int32_t context) {
  // Contexts and offsets run in parallel: entry i of one belongs to entry i of the other.
  const DynamicInt4Array& contexts = *split.chunk_contexts[chunk];
  for (uint32_t i = 0; i < contexts.count; ++i) {
    if (contexts.values[i] == context) {
      return static_cast<int32_t>(split.chunk_context_offsets[chunk]->values[i]);
    }
  }
  return -1;
}

}  // namespace

// Works on the hit lists in `results`. A stream closed without a score order has moved its lists
// out of there, so the merge has to come before that.
int QuorlHSPStreamMerge(const SplitQueryBlk* split_blk, uint32_t chunk_num, QuorlHSPStream* stream,
                        QuorlHSPStream* combined_stream) {
  if (!stream || !combined_stream) return kQuorlHSPStream_Error;
  const int32_t contexts_per_query =
      static_cast<int32_t>(QUORL_GetNumberOfContexts(combined_stream->program));
  using Freed = FreedBy<std::free>;
  uint32_t* block = nullptr;
  SplitQueryBlk_GetQueryIndicesForChunk(split_blk, chunk_num, &block);
  // Owned from here on, so the error return below frees whatever was obtained.
  const std::unique_ptr<uint32_t[], Freed> queries(block);
  int32_t* context_block = nullptr;
  uint32_t context_count = 0;
  SplitQueryBlk_GetQueryContextsForChunk(split_blk, chunk_num, &context_block, &context_count);
  const std::unique_ptr<int32_t[], Freed> contexts(context_block);
  SplitQueryBlk_GetContextOffsetsForChunk(split_blk, chunk_num, &block);
  const std::unique_ptr<uint32_t[], Freed> context_offsets(block);
  if (!queries || !contexts || !context_offsets) return kQuorlHSPStream_Error;

  std::vector<int32_t> split_offsets(static_cast<size_t>(contexts_per_query));
  for (int32_t query = 0; query < stream->results->query_count; ++query) {
    Quorl_HitList*& hit_list = stream->results->hit_lists[query];
    if (!hit_list) continue;
    // -1 stands for no known overlap: the context is missing here or in the chunk before, or this
    // is the first chunk and the strand is minus.
    std::fill(split_offsets.begin(), split_offsets.end(), -1);
    for (int32_t i = 0; i < contexts_per_query; ++i) {
      // Queries and contexts count within the chunk here, and the arrays translate them. With 2
      // contexts per query, query 1 of the chunk has contexts 2 and 3; if `contexts[3]` is 7, the
      // offset goes to slot 7 % 2 = 1.
      const int32_t local = query * contexts_per_query + i;
      const int32_t context = contexts[local];
      if (context < 0) continue;
      // The overlap with the chunk before begins where this chunk does; on the minus strand, where
      // the later chunk comes first, it begins where the one before does.
      const bool minus =
          QUORL_ContextToFrame(combined_stream->program, static_cast<uint32_t>(context)) < 0;
      int32_t& split_offset = split_offsets[context % contexts_per_query];
      if (!minus) {
        split_offset = static_cast<int32_t>(context_offsets[local]);
      } else if (chunk_num > 0) {
        split_offset = start_in_chunk(*split_blk, chunk_num - 1, context);
      }
    }

    const auto full_query = static_cast<int32_t>(queries[query]);
    for (int32_t i = 0; i < hit_list->list_count; ++i) {
      Quorl_HSPList* list = hit_list->lists[i];
      list->query_index = full_query;
      for (int32_t j = 0; j < list->hsp_count; ++j) {
        Quorl_HSP* hsp = list->hsps[j];
        // Read before the context is replaced, since the arrays are indexed by the chunk's own
        // contexts. An offset of 900 turns the query range 10 to 60 into 910 to 960.
        const auto offset = static_cast<int32_t>(context_offsets[hsp->context]);
        hsp->context = contexts[hsp->context];
        hsp->query.offset += offset;
        hsp->query.end += offset;
        hsp->query.seed += offset;
        hsp->query.frame =
            QUORL_ContextToFrame(combined_stream->program, static_cast<uint32_t>(hsp->context));
      }
    }
    Quorl_HitListMerge(&hit_list, &combined_stream->results->hit_lists[full_query],
                       contexts_per_query, split_offsets.data(),
                       SplitQueryBlk_GetChunkOverlapSize(split_blk));
  }

  // A list may now hold HSPs from several chunks, so the score order is restored.
  for (int32_t i = 0; i < combined_stream->results->query_count; ++i) {
    const Quorl_HitList* hit_list = combined_stream->results->hit_lists[i];
    for (int32_t j = 0; hit_list && j < hit_list->list_count; ++j) {
      Quorl_HSPListSortByScore(hit_list->lists[j]);
    }
  }
  // Lets the next read close the stream again, which puts the merged lists in reading order.
  combined_stream->closed = false;
  return kQuorlHSPStream_Success;
}

}  // namespace quorl

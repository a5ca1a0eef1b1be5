// The threads of the second stage of a search, which share its HSP lists.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/hsp/hit_list.h"

namespace quorl {

// What one thread traces with.
struct TracingThread {
  const QuorlSeqSrc* seq_src;
  QUORL_GapAlignStruct* gap_align;
  QuorlInterrupt interrupt = nullptr;  // asked before each list
  SQuorlProgress* progress = nullptr;
};

// Each thread has a Tracer, made of the stage and its own source and workspace. It takes some lists
// at a time and calls trace(some, i) for each of them in turn, which gives a status and may free
// the list. After a failure the lists that are left are freed. The others go into the results in
// their order, whichever thread was first.
template <class Tracer, class Stage>
int16_t trace_lists(const Stage& stage, const TracingThread& caller, int32_t thread_count,
                    size_t most_at_once, std::span<Quorl_HSPList*> lists,
                    Quorl_HSPResults* results) {
  const auto most_threads = static_cast<int32_t>(std::clamp<size_t>(lists.size(), 1, 1024));
  const int32_t threads = std::clamp(thread_count, 1, most_threads);
  const size_t at_once =
      std::clamp<size_t>(lists.size() / static_cast<size_t>(threads), 1, most_at_once);
  std::atomic<size_t> next = 0;
  std::atomic<int16_t> status = 0;
  const auto work = [&](const TracingThread& thread) {
    Tracer tracer(stage, thread.seq_src, thread.gap_align);
    for (size_t first; status == 0 && (first = next.fetch_add(at_once)) < lists.size();) {
      const auto some = lists.subspan(first, std::min(at_once, lists.size() - first));
      for (size_t i = 0; i < some.size(); ++i) {
        if (status == 0) {
          const bool stop = thread.interrupt && thread.interrupt(thread.progress);
          const int16_t failure = stop ? kStatusInterrupted : tracer.trace(some, i);
          if (failure == 0) continue;
          status = failure;
        }
        some[i] = Quorl_HSPListFree(some[i]);
      }
    }
  };
  const WorkspaceMaker new_workspace = workspaces_like(*caller.gap_align);
  run_workers(threads, [&](int32_t worker) {
    if (worker == 0) return work(caller);
    const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(QuorlSeqSrcCopy(caller.seq_src));
    const OwnedWorkspace workspace = new_workspace();
    work({source.get(), workspace.get()});
  });

  const size_t traced = std::min(next.load(), lists.size());
  for (size_t i = 0; i < lists.size(); ++i) {
    if (i < traced && lists[i] && lists[i]->hsp_count > 0) {
      Quorl_HSPResultsInsertHSPList(results, lists[i], stage.hit_params->options->hit_list_size);
    } else {
      Quorl_HSPListFree(lists[i]);
    }
  }
  return status;
}

}  // namespace quorl

/*
 * Implements the two places a written HSP list can go. The collector files it into the stream's
 * results, split by query, or by profile when a profile database is searched; it holds the results
 * from init to final. The queue leaves the results alone and hands lists to reading threads, which
 * block until one comes or writing ends. In both, run takes the list over when it returns 0 and
 * leaves it to the caller when it returns -1.
 */
#include "search_core/hsp/hsp_writers.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>
#include <vector>

#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_stream.h"

namespace quorl {

// ---- The collector

namespace {

struct Collector {
  QuorlHSPCollectorParams* params;
  Quorl_HSPResults* results = nullptr;  // the stream's, from init to final
  // Kept between runs to save allocations; outside collector_run its entries are null.
  std::vector<Quorl_HSPList*> lists{};  // by query, for the HSPs of one subject
};

// A hit list is made with the query's first subject, so a query without hits keeps a null entry.
void add_to_hit_list(const Collector& collector, int32_t query, Quorl_HSPList* list) {
  Quorl_HitList*& hit_list = collector.results->hit_lists[query];
  if (!hit_list) hit_list = Quorl_HitListNew(collector.params->prelim_list_size);
  Quorl_HitListUpdate(hit_list, list);
}

int collector_init(void* data, Quorl_HSPResults* results) {
  static_cast<Collector*>(data)->results = results;
  return 0;
}

int collector_final(void* data, Quorl_HSPResults* /*results*/) {
  static_cast<Collector*>(data)->results = nullptr;
  return 0;
}

// Gives each query its part of the list.
int collector_run(void* data, Quorl_HSPList* hsp_list) {
  auto& collector = *static_cast<Collector*>(data);
  if (!hsp_list) return 0;
  if (!collector.results) return -1;
  if (hsp_list->hsp_count == 0) {
    Quorl_HSPListFree(hsp_list);
    return 0;
  }
  if (collector.results->query_count == 1) {
    add_to_hit_list(collector, 0, hsp_list);
    return 0;
  }

  collector.lists.resize(static_cast<size_t>(collector.results->query_count));
  // Starts as an empty range, so the last loop looks just at the span of queries touched: with
  // HSPs for queries 3 and 7 of 1000, at 5 slots.
  int32_t first = collector.results->query_count;
  int32_t last = -1;
  for (int32_t i = 0; i < hsp_list->hsp_count; ++i) {
    Quorl_HSP* hsp = hsp_list->hsps[i];
    const int32_t query = Quorl_GetQueryIndexFromContext(hsp->context, collector.params->program);
    Quorl_HSPList*& list = collector.lists[static_cast<size_t>(query)];
    if (!list) {
      list = Quorl_HSPListNew(collector.params->max_hsps);
      list->oid = hsp_list->oid;
      first = std::min(first, query);
      last = std::max(last, query);
    }
    // The HSP changes owner here. One that the new list refuses is freed, since the old list is
    // about to forget it.
    if (!Quorl_HSPListPushBack(list, hsp)) Quorl_HSPFree(hsp);
  }
  // The HSPs have new owners or are freed; a count of 0 keeps them out of the free below.
  hsp_list->hsp_count = 0;
  Quorl_HSPListFree(hsp_list);
  for (int32_t query = first; query <= last; ++query) {
    Quorl_HSPList*& list = collector.lists[static_cast<size_t>(query)];
    if (list) add_to_hit_list(collector, query, std::exchange(list, nullptr));
  }
  return 0;
}

// Searches of a profile database: the contexts are the subjects, and the list belongs to one query.
int collector_run_profiles(void* data, Quorl_HSPList* hsp_list) {
  auto& collector = *static_cast<Collector*>(data);
  if (!hsp_list) return 0;
  if (!collector.results) return -1;
  // Brings the HSPs of a profile together, the best first, with null entries at the end. Contexts
  // 4, null, 2, 4 become 2, 4, 4, null, which makes two lists: subject 2 with one HSP and subject
  // 4 with two.
  std::stable_sort(hsp_list->hsps, hsp_list->hsps + hsp_list->hsp_count,
                   [](const Quorl_HSP* a, const Quorl_HSP* b) {
                     if (!a || !b) return a && !b;
                     if (a->context != b->context) return a->context < b->context;
                     return ScoreCompareHSPs(a, b) < 0;
                   });
  Quorl_HSP** const end = std::find(hsp_list->hsps, hsp_list->hsps + hsp_list->hsp_count, nullptr);
  for (Quorl_HSP** run = hsp_list->hsps; run != end;) {
    // Kept aside, as the inner loop sets the contexts to 0; the end of the run is found before
    // that for the same reason.
    const int32_t profile = (*run)->context;
    Quorl_HSP** const run_end =
        std::find_if(run, end, [profile](const Quorl_HSP* hsp) { return hsp->context != profile; });
    Quorl_HSPList* list = Quorl_HSPListNew(static_cast<int32_t>(run_end - run));
    list->oid = profile;
    list->query_index = hsp_list->query_index;
    for (; run != run_end; ++run) {
      (*run)->context = 0;
      Quorl_HSPListSaveHSP(list, *run);
    }
    add_to_hit_list(collector, hsp_list->query_index, list);
  }
  hsp_list->hsp_count = 0;
  Quorl_HSPListFree(hsp_list);
  return 0;
}

QuorlHSPWriter* collector_free(QuorlHSPWriter* writer) {
  auto* collector = static_cast<Collector*>(writer->data);
  QuorlHSPCollectorParamsFree(collector->params);
  delete collector;
  delete writer;
  return nullptr;
}

QuorlHSPWriter* collector_new(void* params, const QuorlQueryInfo* /*query_info*/) {
  auto* collector = new Collector{static_cast<QuorlHSPCollectorParams*>(params)};
  const bool profiles = Quorl_ProgramIsQdomain(collector->params->program);
  return new QuorlHSPWriter{collector, collector_init,
                            profiles ? collector_run_profiles : collector_run, collector_final,
                            collector_free};
}

}  // namespace

// Gives null for null options, which must not be passed on: collector_new reads the params at
// once.
QuorlHSPCollectorParams* QuorlHSPCollectorParamsNew(const QuorlHitSavingOptions* hit_options,
                                                    int32_t comp_based_stats, bool gapped) {
  if (!hit_options) return nullptr;
  return new QuorlHSPCollectorParams{
      hit_options->program,
      QuorlPrelimHitListSize(hit_options->hit_list_size, comp_based_stats, gapped),
      QuorlHspNumMax(gapped, hit_options)};
}

int16_t QuorlHSPCollectorParamsFree(QuorlHSPCollectorParams* params) {
  delete params;
  return 0;
}

// Hands the params on: once a writer is made from the record, they are freed with the writer.
QuorlHSPWriterInfo* QuorlHSPCollectorInfoNew(QuorlHSPCollectorParams* params) {
  return new QuorlHSPWriterInfo{params, collector_new};
}

// ---- The queue

namespace {

struct Queue {
  std::mutex lock;  // guards the other members
  std::condition_variable changed;
  std::deque<Quorl_HSPList*> lists;
  bool writing_finished = false;
};

int queue_init(void* /*data*/, Quorl_HSPResults* /*results*/) { return 0; }

int queue_run(void* data, Quorl_HSPList* hsp_list) {
  auto& queue = *static_cast<Queue*>(data);
  if (!hsp_list) return 0;
  // Needed besides the stream's lock, which the readers of the queue don't take.
  const std::lock_guard hold(queue.lock);
  if (queue.writing_finished) return -1;
  if (hsp_list->hsp_count == 0) {
    Quorl_HSPListFree(hsp_list);
    return 0;
  }
  queue.lists.push_back(hsp_list);
  // One list serves one reader, so one is woken.
  queue.changed.notify_one();
  return 0;
}

int queue_final(void* data, Quorl_HSPResults* /*results*/) {
  auto& queue = *static_cast<Queue*>(data);
  const std::lock_guard hold(queue.lock);
  queue.writing_finished = true;
  // Wakes all readers, as each has to see the end for itself.
  queue.changed.notify_all();
  return 0;
}

QuorlHSPWriter* queue_free(QuorlHSPWriter* writer) {
  auto* queue = static_cast<Queue*>(writer->data);
  // Lists that were not read still belong to the queue. No thread may be waiting on it by now.
  std::for_each(queue->lists.begin(), queue->lists.end(), Quorl_HSPListFree);
  delete queue;
  delete writer;
  return nullptr;
}

QuorlHSPWriter* queue_new(void* /*params*/, const QuorlQueryInfo* /*query_info*/) {
  return new QuorlHSPWriter{new Queue, queue_init, queue_run, queue_final, queue_free};
}

}  // namespace

QuorlHSPQueueParams* QuorlHSPQueueParamsNew() { return nullptr; }
int16_t QuorlHSPQueueParamsFree(QuorlHSPQueueParams* /*params*/) { return 0; }

QuorlHSPWriterInfo* QuorlHSPQueueInfoNew(QuorlHSPQueueParams* params) {
  return new QuorlHSPWriterInfo{params, queue_new};
}

int QuorlHSPQueueRead(void* queue_data, Quorl_HSPList** hsp_list) {
  auto& queue = *static_cast<Queue*>(queue_data);
  std::unique_lock hold(queue.lock);
  // Checked again after each wake-up, so a spurious one, or a list that another reader took first,
  // just means more waiting.
  queue.changed.wait(hold, [&queue] { return !queue.lists.empty() || queue.writing_finished; });
  *hsp_list = nullptr;
  // Lists queued before the end still come out; the end is reported once none is left.
  if (queue.lists.empty()) return kQuorlHSPStream_Eof;
  *hsp_list = queue.lists.front();
  queue.lists.pop_front();
  return kQuorlHSPStream_Success;
}

}  // namespace quorl

/*
 * Keeps the HSP lists of each query, one per subject, within a limit on their number. Lists are
 * appended until a hit list is full; from then on it is a heap with the worst list in front, which
 * a better newcomer replaces. Sorting, merging and reversing give up that heap order, and the next
 * update of a full list rebuilds it. The rest works on whole results: it fills them from a stream,
 * drops HSPs by e-value, culling or a total limit, and splits them by pattern occurrence. Lists
 * that lose all their HSPs there are freed and their slots closed up.
 */
#include "search_core/hsp/hit_list.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/hsp/interval_tree.h"
#include "search_core/hsp/worst_first_heap.h"

namespace quorl {

namespace {

using ListOrder = int (*)(const Quorl_HSPList*, const Quorl_HSPList*);

// Best subject first. The ordinal id makes the order complete, so that what a full hit list keeps
// does not depend on which search thread came first.
int compare_by_evalue(const Quorl_HSPList* a, const Quorl_HSPList* b) {
  // Empty lists go last, and two of them are equal. This must come first, as the score comparison
  // reads the first HSP.
  if (a->hsp_count == 0 || b->hsp_count == 0) return (a->hsp_count == 0) - (b->hsp_count == 0);
  if (const int result = Quorl_CompareEvalues(a->lowest_evalue, b->lowest_evalue)) return result;
  // The first HSP speaks for the list, so the best score has to be in front.
  if (a->hsps[0]->score != b->hsps[0]->score) return a->hsps[0]->score > b->hsps[0]->score ? -1 : 1;
  // The higher id goes first: of subjects 3 and 8 that are otherwise equal, 8 is the better one.
  return (a->oid < b->oid) - (a->oid > b->oid);
}

int compare_reverse(const Quorl_HSPList* a, const Quorl_HSPList* b) {
  return compare_by_evalue(b, a);
}

int compare_by_subject(const Quorl_HSPList* a, const Quorl_HSPList* b) {
  return (a->oid > b->oid) - (a->oid < b->oid);
}

void sort_lists(Quorl_HitList* hit_list, ListOrder compare) {
  std::stable_sort(
      hit_list->lists, hit_list->lists + hit_list->list_count,
      [compare](const Quorl_HSPList* a, const Quorl_HSPList* b) { return compare(a, b) < 0; });
  // A full list must be made a heap again before its first entry can be taken for the worst.
  hit_list->is_heap = false;
}

void purge_empty_lists(Quorl_HitList* hit_list) {
  for (int32_t i = 0; i < hit_list->list_count; ++i) {
    Quorl_HSPList*& list = hit_list->lists[i];
    if (Quorl_HSPList_IsEmpty(list)) list = Quorl_HSPListFree(list);
  }
  Quorl_HitListPurgeNullHSPLists(hit_list);
}

int16_t sort_results(Quorl_HSPResults* results, ListOrder compare) {
  if (!results) return 0;
  for (int32_t i = 0; i < results->query_count; ++i) {
    Quorl_HitList* hit_list = results->hit_lists[i];
    if (!hit_list) continue;
    // Empty lists may still be among them, which the comparison allows for; they go afterwards.
    if (hit_list->list_count > 1) sort_lists(hit_list, compare);
    purge_empty_lists(hit_list);
  }
  return 0;
}

}  // namespace

// ---- Hit lists

Quorl_HitList* Quorl_HitListNew(int32_t max_lists) {
  auto* hit_list = core_new<Quorl_HitList>();
  hit_list->max_lists = max_lists;
  return hit_list;
}

int16_t Quorl_HitListHSPListsFree(Quorl_HitList* hit_list) {
  if (!hit_list) return 0;
  // The HSP lists belong to the hit list and go with it.
  std::for_each(hit_list->lists, hit_list->lists + hit_list->list_count, Quorl_HSPListFree);
  __sfree(&hit_list->lists);
  hit_list->list_count = 0;
  hit_list->list_capacity = 0;
  hit_list->is_heap = false;
  return 0;
}

Quorl_HitList* Quorl_HitListFree(Quorl_HitList* hit_list) {
  Quorl_HitListHSPListsFree(hit_list);
  std::free(hit_list);
  return nullptr;
}

// Takes over the HSP list: it is either stored or freed here, so the caller must not use it
// afterwards unless it knows that it was kept.
int16_t Quorl_HitListUpdate(Quorl_HitList* hit_list, Quorl_HSPList* hsp_list) {
  // Computed anew, since HSPs may have changed since the list was made. An empty list keeps this
  // high value.
  hsp_list->lowest_evalue = INT32_MAX;
  for (int32_t i = 0; i < hsp_list->hsp_count; ++i) {
    hsp_list->lowest_evalue = std::min(hsp_list->lowest_evalue, hsp_list->hsps[i]->evalue);
  }

  if (hit_list->list_count < hit_list->max_lists) {
    if (hit_list->list_count == hit_list->list_capacity) {
      // Room grows from 0 to 100 to 200 and so on, but not past the limit: with max_lists 150 the
      // second step gives 150. The doubling is done in 64 bits so that it can't overflow.
      const int64_t wanted = std::max<int64_t>(100, 2 * int64_t{hit_list->list_capacity});
      const auto capacity = static_cast<int32_t>(std::min<int64_t>(wanted, hit_list->max_lists));
      // Other threads go on with the old room when there is no memory for more.
      hit_list->lists = core_resize(hit_list->lists, static_cast<size_t>(capacity));
      hit_list->list_capacity = capacity;
    }
    hit_list->lists[hit_list->list_count++] = hsp_list;
    return 0;
  }

  // The heap is only built when a list arrives at a full hit list, so searches with few subjects
  // never pay for it.
  if (!hit_list->is_heap) {
    make_worst_first_heap(hit_list->lists, hit_list->list_count, compare_by_evalue);
    hit_list->is_heap = true;
  }
  // The count is 0 here when the limit is 0, and then nothing is kept. With a limit of 2 and
  // e-values 0.1 and 5 stored, a list with 2 replaces the 5, while one with 7 is freed.
  if (hit_list->list_count == 0 || compare_by_evalue(hsp_list, hit_list->lists[0]) > 0) {
    Quorl_HSPListFree(hsp_list);
    return 0;
  }
  Quorl_HSPListFree(hit_list->lists[0]);
  hit_list->lists[0] = hsp_list;
  // The newcomer may be better than the lists below it, so it sinks until the worst is in front
  // again.
  sift_down(hit_list->lists, hit_list->list_count, 0, compare_by_evalue);
  return 0;
}

int16_t Quorl_HitListPurgeNullHSPLists(Quorl_HitList* hit_list) {
  if (!hit_list) return 0;
  Quorl_HSPList** end = hit_list->lists + hit_list->list_count;
  Quorl_HSPList** kept = std::remove(hit_list->lists, end, nullptr);
  // std::remove leaves old pointers in the tail. Clearing them makes sure that no list is referred
  // to twice.
  std::fill(kept, end, nullptr);
  hit_list->list_count = static_cast<int32_t>(kept - hit_list->lists);
  return 0;
}

// Takes over both hit lists. The result is in no order by e-value, since the lists come in by
// subject.
int16_t Quorl_HitListMerge(Quorl_HitList** old_list, Quorl_HitList** combined,
                           int32_t query_contexts, const int32_t* chunk_offsets, int32_t overlap) {
  if (!*old_list) return 0;
  if (!*combined) {
    *combined = std::exchange(*old_list, nullptr);
    return 0;
  }
  Quorl_HitList* merged = Quorl_HitListNew((*old_list)->max_lists);
  // The walk below finds equal subjects only if both sides are in increasing order of their ids.
  sort_lists(*old_list, compare_by_subject);
  sort_lists(*combined, compare_by_subject);
  // An offset above 0 means that the query was searched in chunks, whose HSPs can meet in the
  // overlap and need more than appending.
  const bool split = std::any_of(chunk_offsets, chunk_offsets + query_contexts,
                                 [](int32_t offset) { return offset > 0; });

  Quorl_HSPList** a = (*old_list)->lists;
  Quorl_HSPList** const a_end = a + (*old_list)->list_count;
  Quorl_HSPList** b = (*combined)->lists;
  Quorl_HSPList** const b_end = b + (*combined)->list_count;
  while (a != a_end || b != b_end) {
    // With subjects 2, 5 on one side and 5, 9 on the other, 2 is passed on alone, the two lists of
    // 5 are joined, and 9 follows alone.
    if (b == b_end || (a != a_end && (*a)->oid < (*b)->oid)) {
      Quorl_HitListUpdate(merged, *a++);
    } else if (a == a_end || (*b)->oid < (*a)->oid) {
      Quorl_HitListUpdate(merged, *b++);
    } else {
      if (split) {
        Quorl_HSPListsMerge(a, b, (*b)->max_hsps, chunk_offsets, query_contexts, overlap);
      } else {
        Quorl_HSPListAppend(a, b, (*b)->max_hsps);
      }
      Quorl_HSPListFree(*a++);  // an empty list stays behind
      // Read after the call above, which gets the address of this slot and may put another list
      // there.
      Quorl_HitListUpdate(merged, *b++);
    }
  }
  (*old_list)->list_count = 0;
  (*combined)->list_count = 0;
  *old_list = Quorl_HitListFree(*old_list);
  // With the counts at 0 only the arrays are freed; the lists went to the merged hit list or were
  // freed on the way.
  Quorl_HitListFree(*combined);
  *combined = merged;
  return 0;
}

// ---- Results

Quorl_HSPResults* Quorl_HSPResultsNew(int32_t query_count) {
  auto* results = core_new<Quorl_HSPResults>();
  results->query_count = query_count;
  // A query without hits has no hit list, so the slots have to be checked for null before use.
  results->hit_lists = core_array<Quorl_HitList*>(static_cast<size_t>(query_count));
  return results;
}

Quorl_HSPResults* Quorl_HSPResultsFree(Quorl_HSPResults* results) {
  if (!results) return nullptr;
  std::for_each(results->hit_lists, results->hit_lists + results->query_count, Quorl_HitListFree);
  std::free(results->hit_lists);
  std::free(results->unscorable_profiles);
  std::free(results);
  return nullptr;
}

int16_t Quorl_HSPResultsSortByEvalue(Quorl_HSPResults* results) {
  return sort_results(results, compare_by_evalue);
}

int16_t Quorl_HSPResultsReverseSort(Quorl_HSPResults* results) {
  return sort_results(results, compare_reverse);
}

int16_t Quorl_HSPResultsReverseOrder(Quorl_HSPResults* results) {
  if (!results) return 0;
  for (int32_t i = 0; i < results->query_count; ++i) {
    Quorl_HitList* hit_list = results->hit_lists[i];
    if (!hit_list) continue;
    // Only turns the present order around, without comparing, so it gives worst first only after a
    // sort by e-value.
    std::reverse(hit_list->lists, hit_list->lists + hit_list->list_count);
    hit_list->is_heap = false;
  }
  return 0;
}

void reap_by_evalue(Quorl_HSPResults* results, const QuorlHitSavingOptions* hit_options) {
  for (Quorl_HitList* hit_list : std::span(results->hit_lists, size_t(results->query_count))) {
    if (!hit_list) continue;
    for (Quorl_HSPList*& hits : std::span(hit_list->lists, size_t(hit_list->list_count))) {
      Quorl_HSPListReapByEvalue(hits, hit_options);
      // The slot becomes null and is closed up after the loop, so that the span stays valid while
      // it is walked.
      if (hits->hsp_count == 0) hits = Quorl_HSPListFree(hits);
    }
    Quorl_HitListPurgeNullHSPLists(hit_list);
  }
}

int16_t Quorl_HSPResultsInsertHSPList(Quorl_HSPResults* results, Quorl_HSPList* hsp_list,
                                      int32_t max_lists) {
  // Such a list is not taken over and remains the caller's.
  if (!hsp_list || hsp_list->hsp_count == 0) return 0;
  Quorl_HitList*& hit_list = results->hit_lists[hsp_list->query_index];
  // The limit counts only when the first list of a query comes in; later calls don't change it.
  if (!hit_list) hit_list = Quorl_HitListNew(max_lists);
  return Quorl_HitListUpdate(hit_list, hsp_list);
}

int16_t Quorl_HSPResultsPerformCulling(Quorl_HSPResults* results, const QuorlQueryInfo* query_info,
                                       int32_t cull_limit, int32_t query_length) {
  struct Entry {
    Quorl_HSPList* list;
    Quorl_HSP* hsp;
  };
  Quorl_IntervalTree* tree = Quorl_IntervalTreeInit(0, query_length + 1, 0, 0);
  std::vector<Entry> entries;
  for (int32_t i = 0; i < results->query_count; ++i) {
    Quorl_HitList* hit_list = results->hit_lists[i];
    if (!hit_list) continue;
    int64_t count = 0;
    for (int32_t j = 0; j < hit_list->list_count; ++j) count += hit_list->lists[j]->hsp_count;
    // With fewer HSPs than the limit, none can have that many better ones over it.
    if (count < cull_limit) continue;

    entries.clear();
    for (int32_t j = 0; j < hit_list->list_count; ++j) {
      Quorl_HSPList* list = hit_list->lists[j];
      for (int32_t k = 0; k < list->hsp_count; ++k) entries.push_back({list, list->hsps[k]});
      // The entries hold the HSPs for now, and those that survive are pushed back into the emptied
      // lists.
      list->hsp_count = 0;
    }
    // Best first, so that each HSP is tested against better ones only, whatever subject they
    // belong to.
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
      if (a.hsp->evalue != b.hsp->evalue) return a.hsp->evalue < b.hsp->evalue;
      return a.hsp->score > b.hsp->score;
    });

    Quorl_IntervalTreeReset(tree);
    for (const Entry& entry : entries) {
      // With a limit of 2, an HSP for which the tree counts 2 is freed. It doesn't enter the tree
      // and so doesn't count against those after it.
      if (QuorlIntervalTreeNumRedundant(tree, entry.hsp, query_info) >= cull_limit) {
        Quorl_HSPFree(entry.hsp);
        continue;
      }
      QuorlIntervalTreeAddHSP(entry.hsp, tree, query_info, QuorlIndexMethod::kQueryOnly);
      // Entries come in order of their e-values, so the first to return has the lowest of its
      // list.
      if (entry.list->hsp_count == 0) entry.list->lowest_evalue = entry.hsp->evalue;
      Quorl_HSPListPushBack(entry.list, entry.hsp);
    }
    for (int32_t j = 0; j < hit_list->list_count; ++j) {
      Quorl_HSPList*& list = hit_list->lists[j];
      if (list->hsp_count == 0) {
        list = Quorl_HSPListFree(list);
      } else {
        // The HSPs came back by e-value, but compare_by_evalue() expects the best score in front.
        Quorl_HSPListSortByScore(list);
      }
    }
    Quorl_HitListPurgeNullHSPLists(hit_list);
  }
  Quorl_IntervalTreeFree(tree);
  return 0;
}

// Gives one set of results per pattern occurrence, each for a single query. HSPs are copied, so
// the source stays whole; the caller owns the array and what it holds. Without hits the array has
// only null entries.
Quorl_HSPResults** PHIQuorl_HSPResultsSplit(const Quorl_HSPResults* results,
                                            const SPHIQueryInfo* pattern_info) {
  if (!pattern_info || pattern_info->count == 0) return nullptr;
  const size_t count = static_cast<size_t>(pattern_info->count);
  auto** split = core_array<Quorl_HSPResults*>(count);
  if (!results || !results->hit_lists[0]) return split;

  const Quorl_HitList* hit_list = results->hit_lists[0];
  std::generate_n(split, count, [] { return Quorl_HSPResultsNew(1); });
  std::vector<Quorl_HSPList*> lists(count);
  for (int32_t i = 0; i < hit_list->list_count; ++i) {
    const Quorl_HSPList* subject = hit_list->lists[i];
    for (int32_t j = 0; j < subject->hsp_count; ++j) {
      const Quorl_HSP* hsp = subject->hsps[j];
      // The occurrence that an HSP goes with selects its list, so the index must be below the
      // count.
      Quorl_HSPList*& list = lists[static_cast<size_t>(hsp->pattern_info->index)];
      if (!list) {
        list = Quorl_HSPListNew(0);
        list->oid = subject->oid;
      }
      Quorl_HSPListPushBack(list, Quorl_HSPDup(hsp));
    }
    for (size_t k = 0; k < count; ++k) {
      // Clears the slot for the next subject. Occurrences that this subject has no HSP for pass
      // null, which is ignored.
      Quorl_HSPResultsInsertHSPList(split[k], std::exchange(lists[k], nullptr),
                                    hit_list->max_lists);
    }
  }
  std::for_each(split, split + count, Quorl_HSPResultsSortByEvalue);
  return split;
}

// ---- Results from a stream

Quorl_HSPResults* Quorl_HSPResultsFromHSPStream(QuorlHSPStream* stream, int32_t query_count,
                                                SQuorlHitsParameters* hits_params) {
  Quorl_HSPResults* results = Quorl_HSPResultsNew(query_count);
  for (Quorl_HSPList* list; QuorlHSPStreamRead(stream, &list) == kQuorlHSPStream_Success;) {
    Quorl_HSPResultsInsertHSPList(results, list, hits_params->prelim_list_size);
  }
  // The parameters are used up here; callers must not touch them afterwards.
  SQuorlHitsParametersFree(hits_params);
  return results;
}

Quorl_HSPResults* Quorl_HSPResultsFromHSPStreamWithLimit(QuorlHSPStream* stream,
                                                         int32_t query_count,
                                                         SQuorlHitsParameters* hits_params,
                                                         int32_t total_hsp_limit, bool* removed) {
  Quorl_HSPResults* results = Quorl_HSPResultsFromHSPStream(stream, query_count, hits_params);
  bool any_removed = false;
  // A limit of 0 or less means no limit.
  for (int32_t i = 0; total_hsp_limit > 0 && i < query_count; ++i) {
    const Quorl_HitList* hit_list = results->hit_lists[i];
    if (!hit_list || hit_list->list_count == 0) continue;
    // Subjects with few HSPs come first, and what they leave goes to the others.
    std::vector<Quorl_HSPList*> lists(hit_list->lists, hit_list->lists + hit_list->list_count);
    // Sorts a copy of the pointers, so the hit list keeps its order.
    std::stable_sort(
        lists.begin(), lists.end(),
        [](const Quorl_HSPList* a, const Quorl_HSPList* b) { return a->hsp_count < b->hsp_count; });
    // With a limit of 10 and subjects of 1, 2 and 9 HSPs the share is 3. The first leaves 2, the
    // second may have 5 and leaves 3, and the third is cut to 6. The share is at least 1, so each
    // subject keeps an HSP even where this exceeds the limit.
    const int64_t share = std::max(1, total_hsp_limit / hit_list->list_count);
    int64_t allowed = 0;
    for (Quorl_HSPList* list : lists) {
      allowed += share;
      while (list->hsp_count > allowed) {
        // Cuts from the end, so what is in front survives.
        Quorl_HSPFree(list->hsps[--list->hsp_count]);
        any_removed = true;
      }
      allowed -= list->hsp_count;
    }
  }
  if (removed) *removed = any_removed;
  return results;
}

}  // namespace quorl

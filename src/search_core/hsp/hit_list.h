// Results: for each query a hit list, which holds the HSP lists of its best subjects.
#pragma once

#include <cstdint>

#include "search_core/hsp/hsp_list.h"

namespace quorl {

struct QuorlHSPStream;
struct QuorlHitSavingOptions;
struct SPHIQueryInfo;

struct Quorl_HitList {
  int32_t list_count;     // HSP lists in use
  int32_t max_lists;      // most HSP lists to keep
  bool is_heap;           // `lists` is a heap whose root is the worst list; only when full
  Quorl_HSPList** lists;  // owned
  int32_t list_capacity;
};

struct Quorl_HSPResults {
  int32_t query_count;
  Quorl_HitList** hit_lists;  // owned; null for a query without hits
  // Of a profile database: the profiles with hits whose scores mean nothing for the letters of a
  // query. Such hits are left out.
  int32_t unscorable_count;
  int32_t* unscorable_profiles;  // owned; ascending
};

Quorl_HitList* Quorl_HitListNew(int32_t max_lists);
Quorl_HitList* Quorl_HitListFree(Quorl_HitList* hit_list);
int16_t Quorl_HitListHSPListsFree(Quorl_HitList* hit_list);  // empties it and keeps the record
// Adds the list, which the hit list then owns. A full hit list keeps its best.
int16_t Quorl_HitListUpdate(Quorl_HitList* hit_list, Quorl_HSPList* hsp_list);
int16_t Quorl_HitListPurgeNullHSPLists(Quorl_HitList* hit_list);
// Joins the hits of two chunks of one query into `*combined` and clears `*old_list`.
int16_t Quorl_HitListMerge(Quorl_HitList** old_list, Quorl_HitList** combined,
                           int32_t query_contexts, const int32_t* chunk_offsets, int32_t overlap);

Quorl_HSPResults* Quorl_HSPResultsNew(int32_t query_count);
Quorl_HSPResults* Quorl_HSPResultsFree(Quorl_HSPResults* results);
int16_t Quorl_HSPResultsSortByEvalue(Quorl_HSPResults* results);  // best subjects first
int16_t Quorl_HSPResultsReverseSort(Quorl_HSPResults* results);   // worst subjects first
int16_t Quorl_HSPResultsReverseOrder(Quorl_HSPResults* results);
// Adds the list to the hit list of its query, which is made on first need.
int16_t Quorl_HSPResultsInsertHSPList(Quorl_HSPResults* results, Quorl_HSPList* hsp_list,
                                      int32_t max_lists);
// Drops the HSPs with an e-value above the limit, and subjects that have no others.
void reap_by_evalue(Quorl_HSPResults* results, const QuorlHitSavingOptions* hit_options);
// Drops HSPs whose query range is covered by `cull_limit` better ones.
int16_t Quorl_HSPResultsPerformCulling(Quorl_HSPResults* results, const QuorlQueryInfo* query_info,
                                       int32_t cull_limit, int32_t query_length);
// Results of a pattern search for each occurrence of the pattern in the query: a new array of
// `pattern_info->count` pointers that the caller frees, null when there are no hits.
Quorl_HSPResults** PHIQuorl_HSPResultsSplit(const Quorl_HSPResults* results,
                                            const SPHIQueryInfo* pattern_info);

// Results from all that a stream holds. The parameters are freed.
Quorl_HSPResults* Quorl_HSPResultsFromHSPStream(QuorlHSPStream* stream, int32_t query_count,
                                                SQuorlHitsParameters* hits_params);
// With at most `total_hsp_limit` HSPs for each query, spread over its subjects; 0 for no limit.
Quorl_HSPResults* Quorl_HSPResultsFromHSPStreamWithLimit(QuorlHSPStream* stream,
                                                         int32_t query_count,
                                                         SQuorlHitsParameters* hits_params,
                                                         int32_t total_hsp_limit, bool* removed);

}  // namespace quorl

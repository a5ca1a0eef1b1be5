// The HSPs of one query against one subject.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/record.h"
#include "search_core/hsp/aligned_area.h"
#include "search_core/hsp/hsp.h"

namespace quorl {

struct SearchStage;

struct Quorl_HSPList {
  int32_t oid;          // ordinal id of the subject
  int32_t query_index;  // query, not context
  Quorl_HSP** hsps;     // owned, with null entries between a deletion and the next purge
  int32_t hsp_count;    // entries in use
  int32_t capacity;
  int32_t max_hsps;      // most HSPs to keep; INT32_MAX for no limit
  bool is_heap;          // `hsps` is a heap whose root is the worst HSP; only in a full list
  double lowest_evalue;  // best e-value of the list
};

Quorl_HSPList* Quorl_HSPListNew(int32_t max_hsps);  // a maximum below 1 means no limit
Quorl_HSPList* Quorl_HSPListFree(Quorl_HSPList* list);
bool Quorl_HSPList_IsEmpty(const Quorl_HSPList* list);  // a list without HSPs; false for null
Quorl_HSPList* QuorlHSPListDup(const Quorl_HSPList* list);
void Quorl_HSPListSwap(Quorl_HSPList* a, Quorl_HSPList* b);
// Adds the HSP, which the list then owns. A full list keeps its best.
int16_t Quorl_HSPListSaveHSP(Quorl_HSPList* list, Quorl_HSP* hsp);
// Adds the HSP at the end. False, and the HSP stays with the caller, when the list is full.
bool Quorl_HSPListPushBack(Quorl_HSPList* list, Quorl_HSP* hsp);

// Orders. Comparisons are negative when the first argument comes first; null comes last.
int ScoreCompareHSPs(const Quorl_HSP* a, const Quorl_HSP* b);
int Quorl_CompareEvalues(double a, double b);  // equal within one part in a million
bool Quorl_HSPListIsSortedByScore(const Quorl_HSPList* list);
void Quorl_HSPListSortByScore(Quorl_HSPList* list);
void Quorl_HSPListSortByEvalue(Quorl_HSPList* list);

// Statistics of every HSP. `scaling_factor` is the factor by which scores are multiplied while the
// Karlin blocks are not.
int16_t Quorl_HSPListGetEvalues(const QuorlQueryInfo* query_info, Quorl_HSPList* list, bool gapped,
                                const QuorlScoreBlk* sbp, double gap_decay_rate,
                                double scaling_factor);
int16_t Quorl_HSPListGetBitScores(Quorl_HSPList* list, bool gapped, const QuorlScoreBlk* sbp);
void Quorl_HSPListPHIGetBitScores(Quorl_HSPList* list, const QuorlScoreBlk* sbp);
void Quorl_HSPListPHIGetEvalues(Quorl_HSPList* list, const QuorlScoreBlk* sbp,
                                const QuorlQueryInfo* query_info,
                                const SPHIPatternSearchBlk* pattern_blk);

// Drops HSPs above the expect value of the options.
int16_t Quorl_HSPListReapByEvalue(Quorl_HSPList* list, const QuorlHitSavingOptions* hit_options);
int16_t Quorl_HSPListPurgeNullHSPs(Quorl_HSPList* list);
// Leaves each query its `max_hsps` best HSPs, however many the queries beside it have.
void Quorl_HSPListKeepBest(const QuorlQueryInfo* query_info, Quorl_HSPList* list, int32_t max_hsps);
// An HSP that gives way to a better one and has more than the letters that it loses.
struct DisplacedHSP {
  Owned<Quorl_HSP, Quorl_HSPFree> hsp;
  AlignedArea taken;
};
// Keeps the best of the HSPs that start or end at the same point; returns how many remain. Others
// can be had in `displaced`.
int32_t Quorl_HSPListPurgeHSPsWithCommonEndpoints(QuorlProgramNumber program, Quorl_HSPList* list,
                                                  std::vector<DisplacedHSP>* displaced = nullptr);
// Scores ungapped HSPs again on the subject with its ambiguity codes. A translated subject has its
// genetic code.
int16_t Quorl_HSPListReevaluateWithAmbiguitiesUngapped(
    const SearchStage& stage, const QuorlInitialWordParameters* word_params,
    QuorlSequenceBlk* subject_blk, const QuorlScoreBlk* sbp, Quorl_HSPList* list);

// Both put `*list` into `*combined`, keep the `max_hsps` best, and clear `*list`. An empty source
// list stays with the caller.
int16_t Quorl_HSPListAppend(Quorl_HSPList** list, Quorl_HSPList** combined, int32_t max_hsps);
// The same for lists from overlapping chunks, where HSPs that continue each other become one. For
// chunks of a subject `query_contexts` is negative and `chunk_offsets` holds one entry.
int16_t Quorl_HSPListsMerge(Quorl_HSPList** list, Quorl_HSPList** combined, int32_t max_hsps,
                            const int32_t* chunk_offsets, int32_t query_contexts, int32_t overlap);

void Quorl_HSPListAdjustOffsets(Quorl_HSPList* list, int32_t offset);
// Some nucleotide statistics hold for even scores only.
void Quorl_HSPListAdjustOddQuorlnScores(Quorl_HSPList* list, bool gapped, const QuorlScoreBlk* sbp);

}  // namespace quorl

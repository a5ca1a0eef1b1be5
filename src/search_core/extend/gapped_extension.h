// Gapped extension: from the initial hits of one subject to its gapped HSPs, and from one HSP's
// start point to its alignment.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "search_core/engine/program_kind.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/pair_scores.h"
#include "search_core/hsp/aligned_area.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct QUORL_GapAlignStruct;
struct QuorlGappedStats;
struct QuorlInitHitList;
struct Quorl_HSPList;

// Scores the initial hits of a subject and saves those that reach the cutoff of their context.
// `*hsp_list` is made on first need; the statistics may be null.
using QuorlGetGappedScoreFunction = int16_t (*)(
    const SearchStage& stage, const QuorlSequenceBlk* subject, QUORL_GapAlignStruct* gap_align,
    const QuorlInitHitList* init_hits, Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats);

int16_t QUORL_GetGappedScore(const SearchStage& stage, const QuorlSequenceBlk* subject,
                             QUORL_GapAlignStruct* gap_align, const QuorlInitHitList* init_hits,
                             Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats);

// Aligns from the start point (q, s) in both directions. The result is in the workspace.
int16_t QUORL_GappedAlignmentWithTraceback(QuorlProgramNumber program, const uint8_t* query,
                                           const uint8_t* subject, QUORL_GapAlignStruct* gap_align,
                                           const QuorlScoringParameters* score_params, int32_t q,
                                           int32_t s, int32_t query_length, int32_t subject_length,
                                           bool* fence_hit);

// The same, or the greedy method, where an alignment may not use all letters.
struct LimitedAlignment {
  const uint8_t *query, *subject;  // from whose first letters all positions count
  StartPoint start;                // in the area
  AlignedArea area;
  bool greedy;
};
void align_within_area(QuorlProgramNumber program, const LimitedAlignment& wanted,
                       QUORL_GapAlignStruct* gap_align, const QuorlScoringParameters* score_params,
                       bool* fence_hit);

// For searches without gaps: the ungapped alignments of the initial hits as HSPs.
int16_t QUORL_GetUngappedHSPList(const QuorlInitHitList* init_hits,
                                 const QuorlQueryInfo* query_info, const QuorlSequenceBlk* subject,
                                 Quorl_HSPList** hsp_list);

// The query offset in an ungapped alignment from which gapped extension starts best.
int32_t QuorlGetStartForGappedAlignment(const uint8_t* query, const uint8_t* subject,
                                        const PairScores& scores, int32_t query_start,
                                        int32_t query_length, int32_t subject_start,
                                        int32_t subject_length);

// Where the rest of an alignment can start in an area: on the diagonal of the first or the last
// pair that it covered, or else, between others, where most letters match.
std::optional<StartPoint> start_of_rest(const AlignedArea& area, const AlignedArea& covered,
                                        const uint8_t* query, const uint8_t* subject,
                                        const PairScores& scores);

// The stretches of a long nucleotide subject that are read when these HSPs are aligned again (in
// frame), from left to right; none for other subjects, which are read whole. Nucleotide alignments
// seldom grow by more than kUsualGrowth; those that may grow further need a longer `growth`, and
// HSPs without gaps, which are only scored again, need 0.
inline constexpr int32_t kUsualGrowth = 500;
std::vector<SSeqRange> bases_to_align(QuorlProgramNumber program, const Quorl_HSPList& hsps,
                                      const QuorlQueryInfo& query_info, int32_t subject_length,
                                      int32_t growth = INT32_MAX);
// Cuts a very long subject to the window that an alignment from the start point can reach.
void AdjustSubjectRange(int32_t* subject_offset, int32_t* subject_length, int32_t query_offset,
                        int32_t query_length, int32_t* start_shift);

}  // namespace quorl

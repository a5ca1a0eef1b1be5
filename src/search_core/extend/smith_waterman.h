// Exhaustive local alignment, in place of word hits and extensions.
#pragma once

#include <cstdint>

#include "search_core/extend/gapped_extension.h"

namespace quorl {

struct Quorl_HSP;

// A QuorlGetGappedScoreFunction: the best score of every query context against the whole subject.
int16_t QUORL_SmithWatermanGetGappedScore(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, const QuorlQueryInfo* query_info,
    const QuorlSequenceBlk* subject, QUORL_GapAlignStruct* gap_align,
    const QuorlScoringParameters* score_params, const QuorlExtensionParameters* ext_params,
    const QuorlHitSavingParameters* hit_params, const QuorlInitHitList* init_hits,
    Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats, bool* fence_hit);

// Saves every local alignment whose score reaches the cutoff, with context and frames as in the
// template.
void SmithWatermanScoreWithTraceback(
    QuorlProgramNumber program, const uint8_t* query, int32_t query_length, const uint8_t* subject,
    int32_t subject_length, const Quorl_HSP* template_hsp, Quorl_HSPList* list,
    const QuorlScoringParameters* score_params, const QuorlHitSavingParameters* hit_params,
    QUORL_GapAlignStruct* gap_align, int32_t start_shift, int32_t cutoff_score);

}  // namespace quorl

// Exhaustive local alignment, in place of word hits and extensions.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/extend/gapped_extension.h"

namespace quorl {

struct Quorl_HSP;

// A QuorlGetGappedScoreFunction: the best score of every query context against the whole subject.
int16_t QUORL_SmithWatermanGetGappedScore(const SearchStage& stage, const QuorlSequenceBlk* subject,
                                          QUORL_GapAlignStruct* gap_align,
                                          const QuorlInitHitList* init_hits,
                                          Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats);

// Saves every local alignment whose score reaches the cutoff, with context and frames as in the
// template.
void SmithWatermanScoreWithTraceback(const SearchStage& stage, std::span<const uint8_t> query,
                                     std::span<const uint8_t> subject,
                                     const Quorl_HSP& template_hsp, int32_t cutoff_score,
                                     QUORL_GapAlignStruct* gap_align, Quorl_HSPList* list);

}  // namespace quorl

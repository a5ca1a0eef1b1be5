// Alignments around an occurrence of the pattern in both sequences.
#pragma once

#include <cstdint>

#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/pattern/region.h"

namespace quorl {

struct SPHIPatternSearchBlk;

// A QuorlGetGappedScoreFunction: extends every pair of a query and a subject occurrence.
int16_t PHIGetGappedScore(const SearchStage& stage, const QuorlSequenceBlk* subject,
                          QUORL_GapAlignStruct* gap_align, const QuorlInitHitList* init_hits,
                          Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats);

// Aligns from two occurrences. The result is in the workspace.
void PHIGappedAlignmentWithTraceback(const PatternOccurrence& query,
                                     const PatternOccurrence& subject,
                                     const SPHIPatternSearchBlk& pattern,
                                     const QuorlScoringParameters& score_params,
                                     QUORL_GapAlignStruct* gap_align);

}  // namespace quorl

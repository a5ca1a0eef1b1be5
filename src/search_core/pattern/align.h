// Alignments around an occurrence of the pattern in both sequences.
#pragma once

#include <cstdint>

#include "search_core/extend/gapped_extension.h"

namespace quorl {

struct SPHIPatternSearchBlk;

// A QuorlGetGappedScoreFunction: extends every pair of a query and a subject occurrence.
int16_t PHIGetGappedScore(QuorlProgramNumber program, const QuorlSequenceBlk* query,
                          const QuorlQueryInfo* query_info, const QuorlSequenceBlk* subject,
                          QUORL_GapAlignStruct* gap_align,
                          const QuorlScoringParameters* score_params,
                          const QuorlExtensionParameters* ext_params,
                          const QuorlHitSavingParameters* hit_params,
                          const QuorlInitHitList* init_hits, Quorl_HSPList** hsp_list,
                          QuorlGappedStats* gapped_stats, bool* fence_hit);

// Aligns from the occurrences at q and s. The result is in the workspace.
int16_t PHIGappedAlignmentWithTraceback(const uint8_t* query, const uint8_t* subject,
                                        QUORL_GapAlignStruct* gap_align,
                                        const QuorlScoringParameters* score_params, int32_t q,
                                        int32_t s, int32_t query_length, int32_t subject_length,
                                        int32_t query_pattern_length,
                                        int32_t subject_pattern_length,
                                        const SPHIPatternSearchBlk* pattern_blk);

}  // namespace quorl

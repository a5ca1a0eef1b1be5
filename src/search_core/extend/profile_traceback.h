// The second stage of searches against a profile database: each profile's matrix is attached before
// its HSPs are aligned.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"
#include "search_core/extend/traceback.h"

namespace quorl {

// Lets the workspace score by the rows of a profile, which stay the caller's, and by its score
// block again.
void RPSPsiMatrixAttach(QUORL_GapAlignStruct* gap_align, ScoreRows rows);
void RPSPsiMatrixDetach(QUORL_GapAlignStruct* gap_align);

int16_t s_RPSComputeTraceback(QuorlProgramNumber program, QuorlHSPStream* stream,
                              const QuorlSeqSrc* seq_src, const QuorlSequenceBlk* query,
                              const QuorlQueryInfo* query_info, QUORL_GapAlignStruct* gap_align,
                              const QuorlScoringParameters* score_params,
                              const QuorlExtensionParameters* ext_params,
                              const QuorlHitSavingParameters* hit_params,
                              const QuorlProfileDbInfo* profile_db, Quorl_HSPResults* results,
                              QuorlInterrupt interrupt, SQuorlProgress* progress,
                              int32_t thread_count = 1);

}  // namespace quorl

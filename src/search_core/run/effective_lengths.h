// The effective search space of every query context, from the size of the database.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct Quorl_Message;
struct QuorlEffectiveLengthsParameters;
struct QuorlHitSavingParameters;
struct QuorlInitialWordParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlScoringOptions;
struct QuorlSeqSrc;

// Letters and sequences of the source, for the statistics; a single subject when it has no totals.
void QUORL_GetSubjectTotals(const QuorlSeqSrc* seq_src, int64_t* total_length, int32_t* count);

// Sets search space and length adjustment of every context.
int16_t QUORL_CalcEffLengths(QuorlProgramNumber program, const QuorlScoringOptions* scoring_options,
                             const QuorlEffectiveLengthsParameters* eff_len_params,
                             const QuorlScoreBlk* sbp, QuorlQueryInfo* query_info,
                             Quorl_Message** message_out);

// Search spaces and cutoffs for a subject that is searched by itself, without a database.
// `word_params` may be null.
int16_t QUORL_OneSubjectUpdateParameters(QuorlProgramNumber program, uint32_t subject_length,
                                         const QuorlScoringOptions* scoring_options,
                                         QuorlQueryInfo* query_info, const QuorlScoreBlk* sbp,
                                         QuorlHitSavingParameters* hit_params,
                                         QuorlInitialWordParameters* word_params,
                                         QuorlEffectiveLengthsParameters* eff_len_params);

}  // namespace quorl

// The traceback stage of protein searches with composition adjustment: every subject that the
// preliminary search kept is aligned and judged again with scores fitted to the pair.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct PSIQuorlOptions;
struct QuorlExtensionParameters;
struct QuorlHitSavingParameters;
struct QuorlHSPStream;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlScoringParameters;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;
struct Quorl_HSPResults;

// Reads the closed stream to its end, or until no later subject can enter a result, and fills
// `results`, which has a slot for every query. The results do not depend on the number of threads.
// `psi_options` may be null. 0, or a failure that leaves the results empty.
int16_t Quorl_RedoAlignmentCore(QuorlProgramNumber program, const QuorlSequenceBlk* query,
                                const QuorlQueryInfo* query_info, QuorlScoreBlk* sbp,
                                QuorlHSPStream* stream, const QuorlSeqSrc* seq_src,
                                int32_t db_genetic_code, const QuorlScoringParameters* score_params,
                                const QuorlExtensionParameters* ext_params,
                                const QuorlHitSavingParameters* hit_params,
                                const PSIQuorlOptions* psi_options, Quorl_HSPResults* results,
                                int32_t thread_count = 1);

}  // namespace quorl

// The traceback stage of protein searches with composition adjustment: every subject that the
// preliminary search kept is aligned and judged again with scores fitted to the pair.
#pragma once

#include <cstdint>

namespace quorl {

struct SearchStage;
struct QuorlHSPStream;
struct QuorlScoreBlk;
struct QuorlSeqSrc;
struct Quorl_HSPResults;
struct SQuorlOptions;

// Reads the closed stream to its end, or until no later subject can enter a result, and fills
// `results`, which has a slot for every query. The results do not depend on the number of threads.
// 0, or a failure that leaves the results empty.
int16_t Quorl_RedoAlignmentCore(const SearchStage& stage, const SQuorlOptions& options,
                                QuorlScoreBlk* sbp, QuorlHSPStream* stream,
                                const QuorlSeqSrc* seq_src, Quorl_HSPResults* results,
                                int32_t thread_count);

}  // namespace quorl

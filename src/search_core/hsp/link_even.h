// Linking where gaps may be as long on one sequence as on the other.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlLinkHSPParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_HSPList;

void s_QuorlEvenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                            const QuorlQueryInfo* query_info, int32_t subject_length,
                            const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                            bool gapped);

}  // namespace quorl

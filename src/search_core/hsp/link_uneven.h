// Linking of translated searches against genomic sequence, where introns make the gaps of one side
// much longer than those of the other.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlLinkHSPParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_HSPList;

// The HSPs have e-values of their own. Sets are joined as long as that makes them more significant.
int16_t s_QuorlUnevenGapLinkHSPs(QuorlProgramNumber program, Quorl_HSPList* list,
                                 const QuorlQueryInfo* query_info, int32_t subject_length,
                                 const QuorlScoreBlk* sbp,
                                 const QuorlLinkHSPParameters* link_params, bool gapped);

}  // namespace quorl

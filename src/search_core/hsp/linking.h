// Sum statistics: HSPs that follow each other on both sequences can together be more significant
// than each alone.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlLinkHSPParameters;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_HSPList;

// Links the HSPs into sets, gives every member the e-value and size of its set, and sorts the list
// by score. `subject_length` is in nucleotides for a translated subject.
int16_t QUORL_LinkHsps(QuorlProgramNumber program, Quorl_HSPList* list,
                       const QuorlQueryInfo* query_info, int32_t subject_length,
                       const QuorlScoreBlk* sbp, const QuorlLinkHSPParameters* link_params,
                       bool gapped);

}  // namespace quorl

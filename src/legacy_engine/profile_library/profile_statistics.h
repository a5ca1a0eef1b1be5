// The statistics with which the scores of a new profile are computed.
#pragma once

#include <cstdint>
#include <span>

namespace quorl {

struct QUORL_ScoreBlk;

// Fills the block with the matrix, the ungapped parameters of the query under it, and the gapped
// ones of the costs. 0, or after messages -2 for an unknown matrix and -3 for costs that it lacks.
int32_t set_up_profile_statistics(std::span<const uint8_t> query, const char* matrix,
                                  int32_t gap_open, int32_t gap_extend, QUORL_ScoreBlk* block);

}  // namespace quorl

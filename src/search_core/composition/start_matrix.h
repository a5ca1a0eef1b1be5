// The matrix from which composition adjustment starts, at the fine resolution of a realignment.
#pragma once

#include <cstdint>

#include "search_core/composition/matrix_adjust.h"

namespace quorl {

struct QuorlScoreBlk;

// Fills `info` from the matrix of the block, or from its position-specific one, whose parameters
// get their final values. `scale` is how much finer the scores are. -1 for a matrix without known
// frequencies, or that has no statistics.
int32_t s_MatrixInfoInit(const uint8_t* query, double scale, QuorlScoreBlk* sbp,
                         Quorl_MatrixInfo* info);

}  // namespace quorl

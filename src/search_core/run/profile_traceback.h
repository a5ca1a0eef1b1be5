// The second stage of searches against a profile database: each profile's matrix is attached before
// its HSPs are aligned.
#pragma once

#include <cstdint>

#include "search_core/run/setup.h"

namespace quorl {

struct Quorl_HSPResults;

int16_t s_RPSComputeTraceback(const CoreSearch& search, const SearchRecords& made,
                              Quorl_HSPResults* results);

}  // namespace quorl

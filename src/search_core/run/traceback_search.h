// The second stage of a search: every HSP that the first stage found is aligned again, with an edit
// script, and gets its final statistics.
#pragma once

#include <cstdint>

#include "search_core/run/setup.h"

namespace quorl {

struct Quorl_HSPResults;

// Reads the stream to its end and makes the results. 103 when the search was interrupted; then
// there are no results. `made` are the records of the calling thread.
int16_t QUORL_ComputeTraceback(const CoreSearch& search, const SearchRecords& made,
                               Quorl_HSPResults** results);

// The same for a search whose first stage ran elsewhere.
int16_t Quorl_RunTracebackSearch(const CoreSearch& search, Quorl_HSPResults** results);

}  // namespace quorl

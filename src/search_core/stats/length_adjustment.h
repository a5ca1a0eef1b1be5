// The expected length of a chance alignment, by which the lengths of query and database are
// shortened before they span the search space.
#pragma once

#include <cstdint>

namespace quorl {

// 0 when the iteration converged, 1 when not; the adjustment is set and usable in both cases.
int32_t QUORL_ComputeLengthAdjustment(double K, double logK, double alpha_d_lambda, double beta,
                                      int32_t query_length, int64_t db_length,
                                      int32_t db_sequence_count, int32_t* length_adjustment);

}  // namespace quorl

#include "search_core/stats/length_adjustment.h"

#include <algorithm>
#include <cmath>

namespace quorl {

int32_t QUORL_ComputeLengthAdjustment(double K, double logK, double alpha_d_lambda, double beta,
                                      int32_t query_length, int64_t db_length,
                                      int32_t db_sequence_count, int32_t* length_adjustment) {
  constexpr int kMaxIterations = 20;
  const double m = query_length;
  const double n = static_cast<double>(db_length);
  const double N = db_sequence_count;

  // The expected length of an alignment in the space that is left when every sequence is shortened
  // by `length`. Sought is the length that this maps to itself.
  auto expected_length = [&](double length) {
    return alpha_d_lambda * (logK + std::log((m - length) * (n - N * length))) + beta;
  };

  // The largest length that leaves a space of at least max(m, n) / K.
  const double c = n * m - std::max(m, n) / K;
  if (c < 0) {
    *length_adjustment = 0;
    return 1;
  }
  const double b = m * N + n;
  double length_max = 2 * c / (b + std::sqrt(b * b - 4 * N * c));

  double length_min = 0;
  double next = 0;
  bool converged = false;
  for (int i = 1; i <= kMaxIterations; ++i) {
    const double length = next;
    const double expected = expected_length(length);
    if (expected >= length) {
      length_min = length;
      converged = expected - length_min <= 1;
      if (converged || length_min == length_max) break;
    } else {
      length_max = length;
    }
    if (length_min <= expected && expected <= length_max) {
      next = expected;
    } else {
      next = i == 1 ? length_max : (length_min + length_max) / 2;
    }
  }

  *length_adjustment = static_cast<int32_t>(length_min);
  if (!converged) return 1;
  const double rounded_up = std::ceil(length_min);
  if (rounded_up <= length_max && expected_length(rounded_up) >= rounded_up) {
    *length_adjustment = static_cast<int32_t>(rounded_up);
  }
  return 0;
}

}  // namespace quorl

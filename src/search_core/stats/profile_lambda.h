// The statistical scale of database profiles for the composition of a query.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/stats/score_table.h"

namespace quorl {

struct ProfileAndQuery {
  ScoreRows profile;
  int32_t profile_length;
  std::span<const uint8_t> query;
};

// The lambda of each profile for letters drawn from its query, searched from `initial_lambda` on.
// -1 when there is none, or a score is out of range. Some at once take little longer than one.
inline constexpr size_t kLambdasAtOnce = 8;
void find_profile_lambdas(std::span<const ProfileAndQuery> pairs, double initial_lambda,
                          double* lambdas);

inline double find_profile_lambda(const ProfileAndQuery& pair, double initial_lambda) {
  double lambda;
  find_profile_lambdas({&pair, 1}, initial_lambda, &lambda);
  return lambda;
}

}  // namespace quorl

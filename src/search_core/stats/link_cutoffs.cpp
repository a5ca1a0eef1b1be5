/*
 * Turns expected counts of chance alignments into the least scores for linking, by inverting count
 * * exp(-Lambda * score). Both lengths first lose the expected length of a chance alignment, but
 * keep at least 1.
 */
#include "search_core/stats/link_cutoffs.h"

#include <algorithm>
#include <cmath>

#include "search_core/engine/numeric.h"
#include "search_core/stats/karlin.h"

namespace quorl {

LinkCutoffs linking_cutoffs(const Quorl_KarlinBlk& block, int32_t query_length,
                            int32_t subject_length, int64_t db_length, int64_t window,
                            double gap_prob, double gap_decay_rate) {
  constexpr double kEpsilon = 1e-9;
  const int32_t expected_length =
      QUORL_Nint(std::log(block.K * subject_length * query_length) / block.H);
  query_length = std::max(query_length - expected_length, 1);
  subject_length = std::max(subject_length - expected_length, 1);

  const double size_ratio =
      db_length > subject_length
          ? static_cast<double>(db_length) / subject_length
          : static_cast<double>(subject_length + expected_length) / subject_length;
  const double y = std::log(size_ratio) * block.K / gap_decay_rate;
  const int64_t search_space = static_cast<int64_t>(query_length) * subject_length;
  const double x = 0.25 * y * static_cast<double>(search_space);
  // The first whole score at which value * exp(-Lambda * score) falls below 1: for Lambda 0.5 and
  // value 100, ln 100 / 0.5 is 9.21, so 10.
  const auto score = [&block](double value) {
    if (value <= 0) return 0;  // sequences of a few letters, for which nothing is expected
    return static_cast<int32_t>(std::floor(std::log(value) / block.Lambda)) + 1;
  };

  // A window of 50 needs more than 8 * 2500 = 20000 cells.
  if (search_space <= 8 * window * window) return {score(x), score(x), false};
  return {score(x / (1 - gap_prob + kEpsilon)),
          score(static_cast<double>(window * window) * y / (gap_prob + kEpsilon)), true};
}

}  // namespace quorl

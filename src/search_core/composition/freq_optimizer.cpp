#include "search_core/composition/freq_optimizer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "search_core/engine/instructions.h"

// The iteration is compiled twice from one source, for every processor and for those with wider
// registers. Both do the same operations in the same order.
#define QUORL_INLINE __attribute__((always_inline)) inline

namespace quorl {
namespace {

constexpr int N = kTrueAminoAcids;
constexpr int kQuads = N / 4;

typedef double Quad __attribute__((vector_size(32)));
typedef uint64_t QuadBits __attribute__((vector_size(32)));

// out = ln(a b), to the last digit or the one before, for positive numbers.
//
// With a b = 2^k m, and m near 1, ln m follows from a series in s = (m - 1) / (m + 1).
QUORL_INLINE void take_log_products(const PairVector& a, const PairVector& b, PairVector* out) {
  constexpr uint64_t kOne = 0x3ff0000000000000;
  constexpr uint64_t kRootOfHalf = 0x3fe6a09e667f3bcd;
  constexpr uint64_t kMantissa = 0x000fffffffffffff;
  constexpr uint64_t kTwoTo52 = 0x4330000000000000;
  for (int i = 0; i < N * N; i += 4) {
    Quad x, y;
    std::memcpy(&x, &a[i], sizeof x);
    std::memcpy(&y, &b[i], sizeof y);
    x *= y;
    QuadBits bits;
    std::memcpy(&bits, &x, sizeof bits);
    bits += kOne - kRootOfHalf;
    const QuadBits exponent_bits = (bits >> 52) | kTwoTo52;
    const QuadBits m_bits = (bits & kMantissa) + kRootOfHalf;
    Quad k, m;
    std::memcpy(&k, &exponent_bits, sizeof k);
    std::memcpy(&m, &m_bits, sizeof m);
    k -= 4503599627370496.0 + 1023;
    const Quad f = m - 1;
    const Quad s = f / (2 + f);
    const Quad z = s * s;
    const Quad w = z * z;
    const Quad even =
        w * (0.3999999999940941908 + w * (0.2222219843214978396 + w * 0.1531383769920937332));
    const Quad odd =
        z * (0.6666666666666735130 +
             w * (0.2857142874366239149 + w * (0.1818357216161805012 + w * 0.1479819860511658591)));
    const Quad half_square = 0.5 * f * f;
    // ln 2 in two parts, the first without error when it is multiplied by k.
    x = s * (half_square + (even + odd)) + k * 1.90821492927058770002e-10 - half_square + f +
        k * 6.93147180369123816490e-01;
    std::memcpy(&(*out)[i], &x, sizeof x);
  }
}

QUORL_INLINE void add_products(const double* a, const double* b, Quad* sum) {
  Quad x, y;
  std::memcpy(&x, a, sizeof x);
  std::memcpy(&y, b, sizeof y);
  *sum += x * y;
}

QUORL_INLINE double dot(const PairVector& a, const PairVector& b) {
  Quad first = {}, second = {}, third = {}, fourth = {};
  for (int k = 0; k < N * N; k += 16) {
    add_products(&a[k], &b[k], &first);
    add_products(&a[k + 4], &b[k + 4], &second);
    add_products(&a[k + 8], &b[k + 8], &third);
    add_products(&a[k + 12], &b[k + 12], &fourth);
  }
  const Quad sum = (first + second) + (third + fourth);
  return (sum[0] + sum[1]) + (sum[2] + sum[3]);
}

// y += factor * A x, where A adds up the columns and the rows 1 to 19.
template <class Constraints>
QUORL_INLINE void add_sums(const PairVector& x, double factor, Constraints* y) {
  Quad columns[kQuads] = {};
  AminoAcidFrequencies rows;
  for (int i = 0; i < N; ++i) {
    Quad row = {};
#pragma GCC unroll 5
    for (int q = 0; q < kQuads; ++q) {
      Quad part;
      std::memcpy(&part, &x[i * N + 4 * q], sizeof part);
      columns[q] += part;
      row += part;
    }
    rows[i] = (row[0] + row[1]) + (row[2] + row[3]);
  }
  for (int j = 0; j < N; ++j) y->columns[j] += factor * columns[j / 4][j % 4];
  for (int i = 1; i < N; ++i) y->rows[i - 1] += factor * rows[i];
}

// y += transposed A times z.
template <class Constraints>
QUORL_INLINE void add_transposed(const Constraints& z, PairVector* y) {
  const AminoAcidFrequencies columns = z.columns;  // a copy cannot overlap with y
  for (int i = 0; i < N; ++i) {
    const double row = i > 0 ? z.rows[i - 1] : 0;
    for (int j = 0; j < N; ++j) (*y)[i * N + j] += columns[j] + row;
  }
}

// Subtracts the products of every row's members with each other from the upper triangle, a block of
// four by four cells at a time.
QUORL_INLINE void subtract_products(const JointProbabilities& rows, JointProbabilities* upper) {
  for (int r = 0; r < N; r += 4) {
    for (int c = r; c < N; c += 4) {
      Quad cells[4];
      for (int i = 0; i < 4; ++i) std::memcpy(&cells[i], &(*upper)[r + i][c], sizeof(Quad));
      for (int j = 0; j < N; ++j) {
        Quad row;
        std::memcpy(&row, &rows[j][c], sizeof row);
        cells[0] -= row * rows[j][r];
        cells[1] -= row * rows[j][r + 1];
        cells[2] -= row * rows[j][r + 2];
        cells[3] -= row * rows[j][r + 3];
      }
      for (int i = 0; i < 4; ++i) std::memcpy(&(*upper)[r + i][c], &cells[i], sizeof(Quad));
    }
  }
}

// Factors M, given as its upper triangle, as transposed(U) D U. That of U takes its place, except
// for the diagonal, which is 1. A negative pivot gives NaN, which ends the iteration.
QUORL_INLINE void factor_upper(JointProbabilities* upper, AminoAcidFrequencies* inverse_d) {
  for (int k = 0; k < N; ++k) {
    const AminoAcidFrequencies pivot = (*upper)[k];
    const double inverse = pivot[k] > 0 ? 1 / pivot[k] : std::numeric_limits<double>::quiet_NaN();
    (*inverse_d)[k] = inverse;
    AminoAcidFrequencies& row = (*upper)[k];
    for (int c = 0; c < N; ++c) row[c] = pivot[c] * inverse;
    for (int r = k + 1; r < N; ++r) {
      for (int c = r & ~3; c < N; c += 4) {
        Quad cells, factors;
        std::memcpy(&cells, &(*upper)[r][c], sizeof cells);
        std::memcpy(&factors, &pivot[c], sizeof factors);
        cells -= factors * row[r];
        std::memcpy(&(*upper)[r][c], &cells, sizeof cells);
      }
    }
  }
}

}  // namespace

QUORL_INLINE void FrequencyOptimizer::start(const Problem& problem) {
  constrained_ = problem.relative_entropy.has_value();
  iterations_ = 0;
  x_ = problem.start.values;
  multipliers_ = {};
  multipliers_.columns.fill(1);  // balances the objective's slope, which is 1 everywhere
  if (!constrained_) return;
  AminoAcidFrequencies column_logs;
  for (int j = 0; j < N; ++j) column_logs[j] = std::log(problem.column_sums[j]);
  for (int i = 0; i < N; ++i) {
    const double row_log = std::log(problem.row_sums[i]);
    for (int j = 0; j < N; ++j) {
      scores_[i * N + j] = problem.start.logs[i * N + j] - row_log - column_logs[j];
    }
  }
}

// Sets the residuals of the optimality conditions at x_ and gives their norm.
QUORL_INLINE double FrequencyOptimizer::evaluate(const Problem& problem) {
  PairVector log_ratios;
  take_log_products(x_, problem.start.inverses, &log_ratios);
  for (int k = 0; k < N * N; ++k) step_[k] = -(log_ratios[k] + 1);
  add_transposed(multipliers_, &step_);

  multiplier_step_.columns = problem.column_sums;
  std::copy(problem.row_sums.begin() + 1, problem.row_sums.end(), multiplier_step_.rows.begin());
  multiplier_step_.entropy() = 0;
  add_sums(x_, -1, &multiplier_step_);

  if (constrained_) {
    const double eta = multipliers_.entropy();
    for (int k = 0; k < N * N; ++k) log_ratios[k] += scores_[k];
    multiplier_step_.entropy() = *problem.relative_entropy - dot(x_, log_ratios);
    for (int k = 0; k < N * N; ++k) {
      entropy_slope_[k] = log_ratios[k] + 1;
      step_[k] += eta * entropy_slope_[k];
    }
  }
  double squares = dot(step_, step_);
  for (double r : multiplier_step_.columns) squares += r * r;
  for (double r : multiplier_step_.rows) squares += r * r;
  return std::sqrt(squares);
}

// Factors A D transposed(A), with D the weights and the entropy's slope as a further row of A.
QUORL_INLINE void FrequencyOptimizer::factor() {
  const double scale = constrained_ ? 1 / (1 - multipliers_.entropy()) : 1;
  for (int k = 0; k < N * N; ++k) weights_[k] = x_[k] * scale;

  Constraints sums{};
  add_sums(weights_, 1, &sums);
  for (int j = 0; j < N; ++j) inverse_diagonal_[j] = 1 / std::sqrt(sums.columns[j]);
  for (int r = 0; r < N - 1; ++r) std::copy_n(&weights_[(r + 1) * N], N, by_row_[r].begin());
  upper_ = {};
  for (int r = 0; r < N - 1; ++r) upper_[r][r] = sums.rows[r];
  if (constrained_) {
    PairVector weighted_slope;
    for (int k = 0; k < N * N; ++k) weighted_slope[k] = weights_[k] * entropy_slope_[k];
    Constraints slopes{};
    add_sums(weighted_slope, 1, &slopes);
    by_row_[N - 1] = slopes.columns;
    for (int r = 0; r < N - 1; ++r) upper_[r][N - 1] = slopes.rows[r];
    upper_[N - 1][N - 1] = dot(entropy_slope_, weighted_slope);
  } else {
    by_row_[N - 1] = {};
  }
  const AminoAcidFrequencies inverses = inverse_diagonal_;  // a copy cannot overlap with by_row_
  for (AminoAcidFrequencies& row : by_row_) {
    for (int j = 0; j < N; ++j) row[j] *= inverses[j];
  }
  for (int j = 0; j < N; ++j) {
    for (int r = 0; r < N; ++r) by_column_[j][r] = by_row_[r][j];
  }
  subtract_products(by_column_, &upper_);
  if (!constrained_) upper_[N - 1][N - 1] = 1;  // so that the entropy's multiplier stays 0
  factor_upper(&upper_, &inverse_pivots_);
}

// Turns the residuals into the Newton step.
QUORL_INLINE void FrequencyOptimizer::solve_step() {
  PairVector weighted;
  for (int k = 0; k < N * N; ++k) weighted[k] = step_[k] * weights_[k];
  Constraints z = multiplier_step_;
  add_sums(weighted, -1, &z);
  if (constrained_) z.entropy() -= dot(entropy_slope_, weighted);

  for (int j = 0; j < N; ++j) {
    const double y = z.columns[j] *= inverse_diagonal_[j];
    for (int r = 0; r < N; ++r) z.rows[r] -= by_column_[j][r] * y;
  }
  for (int k = 0; k < N; ++k) {
    const double y = z.rows[k];
    for (int r = k + 1; r < N; ++r) z.rows[r] -= upper_[k][r] * y;
  }
  for (int k = 0; k < N; ++k) z.rows[k] *= inverse_pivots_[k];
  for (int k = N - 1; k >= 0; --k) {
    const double y = z.rows[k];
    for (int r = 0; r < k; ++r) z.rows[r] -= upper_[r][k] * y;
    for (int j = 0; j < N; ++j) z.columns[j] -= by_row_[k][j] * y;
  }
  for (int j = 0; j < N; ++j) z.columns[j] *= inverse_diagonal_[j];

  if (constrained_) {
    const double eta_step = z.entropy();
    for (int k = 0; k < N * N; ++k) step_[k] += entropy_slope_[k] * eta_step;
  }
  add_transposed(z, &step_);
  for (int k = 0; k < N * N; ++k) step_[k] *= weights_[k];
  multiplier_step_ = z;
}

// The part of the step, up to `bound`, at which the first frequency would reach 0.
QUORL_INLINE double FrequencyOptimizer::step_bound(double bound) const {
  for (int k = 0; k < N * N; k += 4) {
    // Most frequencies are far from 0: a product tells so without a division.
    Quad x, step;
    std::memcpy(&x, &x_[k], sizeof x);
    std::memcpy(&step, &step_[k], sizeof step);
    const auto near = x <= step * (-bound * (1 + 1e-12));
    if ((near[0] | near[1] | near[2] | near[3]) == 0) continue;
    for (int i = k; i < k + 4; ++i) {
      const double length = -x_[i] / step_[i];
      if (length >= 0 && length < bound) bound = length;
    }
  }
  return bound;
}

QUORL_INLINE bool FrequencyOptimizer::iterate(const Problem& problem, double tolerance,
                                              int max_iterations) {
  constexpr double kStepFraction = 0.95;  // of the way to the first frequency of 0
  start(problem);
  double norm = evaluate(problem);
  while (norm > tolerance) {
    if (++iterations_ > max_iterations) break;
    factor();
    solve_step();
    const double length = step_bound(1 / kStepFraction) * kStepFraction;
    for (int k = 0; k < N * N; ++k) x_[k] += length * step_[k];
    for (int k = 0; k < N; ++k) {
      multipliers_.columns[k] += length * multiplier_step_.columns[k];
      multipliers_.rows[k] += length * multiplier_step_.rows[k];
    }
    norm = evaluate(problem);
  }
  return iterations_ <= max_iterations && norm <= tolerance &&
         (!constrained_ || multipliers_.entropy() < 1);
}

#ifdef __x86_64__
__attribute__((target("avx2"))) bool FrequencyOptimizer::iterate_avx2(const Problem& problem,
                                                                      double tolerance,
                                                                      int max_iterations) {
  return iterate(problem, tolerance, max_iterations);
}
bool FrequencyOptimizer::has_avx2() { return usable_instructions >= Instructions::kAvx2; }
#else
bool FrequencyOptimizer::iterate_avx2(const Problem&, double, int) { return false; }
bool FrequencyOptimizer::has_avx2() { return false; }
#endif

bool FrequencyOptimizer::solve(const Problem& problem, double tolerance, int max_iterations) {
  return use_avx2 ? iterate_avx2(problem, tolerance, max_iterations)
                  : iterate(problem, tolerance, max_iterations);
}

}  // namespace quorl

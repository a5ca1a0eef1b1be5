#include "search_core/composition/freq_optimizer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "search_core/engine/instructions.h"

// The iteration is compiled from one source for every processor and for those with wider registers.
// All do the same operations in the same order. Wider registers save searches of proteins (quorlp)
// 9 % of their time.
#define QUORL_INLINE __attribute__((always_inline)) inline

namespace quorl {
namespace {

constexpr int N = kTrueAminoAcids;
constexpr int kQuads = N / 4;

typedef double Quad __attribute__((vector_size(32)));

// As many numbers as a processor works on at once.
template <int kCount>
struct Several {
  typedef double Doubles __attribute__((vector_size(8 * kCount)));
  typedef uint64_t Bits __attribute__((vector_size(8 * kCount)));
};

// out = ln(a b), to the last digit or the one before, for positive numbers.
//
// With a b = 2^k m, and m near 1, ln m follows from a series in s = (m - 1) / (m + 1).
template <int kCount>
QUORL_INLINE void take_log_products(const PairVector& a, const PairVector& b, PairVector* out) {
  using Doubles = typename Several<kCount>::Doubles;
  using Bits = typename Several<kCount>::Bits;
  constexpr uint64_t kOne = 0x3ff0000000000000;
  constexpr uint64_t kRootOfHalf = 0x3fe6a09e667f3bcd;
  constexpr uint64_t kMantissa = 0x000fffffffffffff;
  constexpr uint64_t kTwoTo52 = 0x4330000000000000;
  for (int i = 0; i < N * N; i += kCount) {
    Doubles x, y;
    std::memcpy(&x, &a[i], sizeof x);
    std::memcpy(&y, &b[i], sizeof y);
    x *= y;
    Bits bits;
    std::memcpy(&bits, &x, sizeof bits);
    bits += kOne - kRootOfHalf;
    const Bits exponent_bits = (bits >> 52) | kTwoTo52;
    const Bits m_bits = (bits & kMantissa) + kRootOfHalf;
    Doubles k, m;
    std::memcpy(&k, &exponent_bits, sizeof k);
    std::memcpy(&m, &m_bits, sizeof m);
    k -= 4503599627370496.0 + 1023;
    const Doubles f = m - 1;
    const Doubles s = f / (2 + f);
    const Doubles z = s * s;
    const Doubles w = z * z;
    const Doubles even =
        w * (0.3999999999940941908 + w * (0.2222219843214978396 + w * 0.1531383769920937332));
    const Doubles odd =
        z * (0.6666666666666735130 +
             w * (0.2857142874366239149 + w * (0.1818357216161805012 + w * 0.1479819860511658591)));
    const Doubles half_square = 0.5 * f * f;
    // ln 2 in two parts, the first without error when it is multiplied by k.
    x = s * (half_square + (even + odd)) + k * 1.90821492927058770002e-10 - half_square + f +
        k * 6.93147180369123816490e-01;
    std::memcpy(&(*out)[i], &x, sizeof x);
  }
}

template <class Doubles>
QUORL_INLINE void add_products(const double* a, const double* b, Doubles* sum) {
  Doubles x, y;
  std::memcpy(&x, a, sizeof x);
  std::memcpy(&y, b, sizeof y);
  *sum += x * y;
}

QUORL_INLINE void multiply(const double* a, const AminoAcidFrequencies& b,
                           AminoAcidFrequencies* out) {
  Quad x[kQuads], y[kQuads];
  std::memcpy(x, a, sizeof x);
  std::memcpy(y, &b, sizeof y);
  for (int q = 0; q < kQuads; ++q) x[q] *= y[q];
  std::memcpy(out, x, sizeof x);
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

// Turns four rows into four columns.
QUORL_INLINE void transpose(const Quad* rows, Quad* columns) {
  const Quad even01 = __builtin_shufflevector(rows[0], rows[1], 0, 4, 2, 6);
  const Quad odd01 = __builtin_shufflevector(rows[0], rows[1], 1, 5, 3, 7);
  const Quad even23 = __builtin_shufflevector(rows[2], rows[3], 0, 4, 2, 6);
  const Quad odd23 = __builtin_shufflevector(rows[2], rows[3], 1, 5, 3, 7);
  columns[0] = __builtin_shufflevector(even01, even23, 0, 1, 4, 5);
  columns[1] = __builtin_shufflevector(odd01, odd23, 0, 1, 4, 5);
  columns[2] = __builtin_shufflevector(even01, even23, 2, 3, 6, 7);
  columns[3] = __builtin_shufflevector(odd01, odd23, 2, 3, 6, 7);
}
QUORL_INLINE void transpose(const JointProbabilities& from, JointProbabilities* to) {
  for (int r = 0; r < N; r += 4) {
    for (int c = 0; c < N; c += 4) {
      Quad rows[4], columns[4];
      for (int i = 0; i < 4; ++i) std::memcpy(&rows[i], &from[r + i][c], sizeof(Quad));
      transpose(rows, columns);
      for (int i = 0; i < 4; ++i) std::memcpy(&(*to)[c + i][r], &columns[i], sizeof(Quad));
    }
  }
}

// y += factor * A x, where A adds up the columns and the rows 1 to 19.
template <class Constraints>
QUORL_INLINE void add_sums(const PairVector& x, double factor, Constraints* y) {
  Quad columns[kQuads] = {};
  AminoAcidFrequencies rows;
  for (int i = 0; i < N; i += 4) {
    Quad parts[4] = {}, places[4];
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) {
#pragma GCC unroll 5
      for (int q = 0; q < kQuads; ++q) {
        Quad part;
        std::memcpy(&part, &x[(i + r) * N + 4 * q], sizeof part);
        columns[q] += part;
        parts[r] += part;
      }
    }
    transpose(parts, places);
    const Quad sums = (places[0] + places[1]) + (places[2] + places[3]);
    std::memcpy(&rows[i], &sums, sizeof sums);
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

// Twenty numbers in registers.
struct Vector {
  Quad quads[kQuads];

  explicit Vector(const AminoAcidFrequencies& from) { std::memcpy(quads, &from, sizeof quads); }
  void store(AminoAcidFrequencies* to) const { std::memcpy(to, quads, sizeof quads); }
  double operator[](int i) const { return quads[i / 4][i % 4]; }

  // Subtracts y times what `row` has from one group of four to another.
  QUORL_INLINE void subtract(const AminoAcidFrequencies& row, double y, int first = 0,
                             int last = kQuads - 1) {
#pragma GCC unroll 5
    for (int q = first; q <= last; ++q) {
      Quad factors;
      std::memcpy(&factors, &row[4 * q], sizeof factors);
      quads[q] -= factors * y;
    }
  }
  QUORL_INLINE void multiply(const AminoAcidFrequencies& factors) {
    const Vector by(factors);
#pragma GCC unroll 5
    for (int q = 0; q < kQuads; ++q) quads[q] *= by.quads[q];
  }
};

// Factors M, given as its upper triangle, as transposed(U) D U. What U has right of its diagonal
// takes its place, with zeros elsewhere. A negative pivot gives NaN, which ends the iteration.
QUORL_INLINE void factor_upper(JointProbabilities* upper, AminoAcidFrequencies* inverse_d) {
  JointProbabilities pivots;
#pragma GCC unroll 5
  for (int first = 0; first < kQuads; ++first) {
    for (int k = 4 * first; k < 4 * first + 4; ++k) {
      Vector cells((*upper)[k]);
      for (int i = 0; i < k; ++i) cells.subtract(pivots[i], (*upper)[i][k], first);
      cells.store(&pivots[k]);
      const double pivot = pivots[k][k];
      const double inverse = pivot > 0 ? 1 / pivot : std::numeric_limits<double>::quiet_NaN();
      (*inverse_d)[k] = inverse;
      for (int c = 0; c < N; ++c) (*upper)[k][c] = c > k ? pivots[k][c] * inverse : 0;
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
template <int kCount>
QUORL_INLINE double FrequencyOptimizer::evaluate(const Problem& problem) {
  PairVector log_ratios;
  take_log_products<kCount>(x_, problem.start.inverses, &log_ratios);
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
  for (int r = 0; r < N - 1; ++r) multiply(&weights_[(r + 1) * N], inverse_diagonal_, &by_row_[r]);
  upper_ = {};
  for (int r = 0; r < N - 1; ++r) upper_[r][r] = sums.rows[r];
  if (constrained_) {
    PairVector weighted_slope;
    for (int k = 0; k < N * N; ++k) weighted_slope[k] = weights_[k] * entropy_slope_[k];
    Constraints slopes{};
    add_sums(weighted_slope, 1, &slopes);
    multiply(slopes.columns.data(), inverse_diagonal_, &by_row_[N - 1]);
    for (int r = 0; r < N - 1; ++r) upper_[r][N - 1] = slopes.rows[r];
    upper_[N - 1][N - 1] = dot(entropy_slope_, weighted_slope);
  } else {
    by_row_[N - 1] = {};
  }
  transpose(by_row_, &by_column_);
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

  Vector columns(z.columns), rows(z.rows);
  columns.multiply(inverse_diagonal_);
#pragma GCC unroll 20
  for (int j = 0; j < N; ++j) rows.subtract(by_column_[j], columns[j]);
#pragma GCC unroll 20
  for (int k = 0; k < N; ++k) rows.subtract(upper_[k], rows[k], k / 4);
  rows.multiply(inverse_pivots_);
  JointProbabilities lower;
  transpose(upper_, &lower);
#pragma GCC unroll 20
  for (int k = N - 1; k >= 0; --k) {
    rows.subtract(lower[k], rows[k], 0, k / 4);
    columns.subtract(by_row_[k], rows[k]);
  }
  columns.multiply(inverse_diagonal_);
  columns.store(&z.columns);
  rows.store(&z.rows);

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
  // Most frequencies are far from 0: products tell so without a division.
  for (int row = 0; row < N * N; row += N) {
    const double factor = -bound * (1 + 1e-12);
    decltype(Quad{} <= Quad{}) near = {};
#pragma GCC unroll 5
    for (int k = row; k < row + N; k += 4) {
      Quad x, step;
      std::memcpy(&x, &x_[k], sizeof x);
      std::memcpy(&step, &step_[k], sizeof step);
      near |= x <= step * factor;
    }
    if ((near[0] | near[1] | near[2] | near[3]) == 0) continue;
    for (int k = row; k < row + N; ++k) {
      const double length = -x_[k] / step_[k];
      if (length >= 0 && length < bound) bound = length;
    }
  }
  return bound;
}

template <int kCount>
QUORL_INLINE bool FrequencyOptimizer::iterate(const Problem& problem, double tolerance,
                                              int max_iterations) {
  constexpr double kStepFraction = 0.95;  // of the way to the first frequency of 0
  start(problem);
  double norm = evaluate<kCount>(problem);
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
    norm = evaluate<kCount>(problem);
  }
  return iterations_ <= max_iterations && norm <= tolerance &&
         (!constrained_ || multipliers_.entropy() < 1);
}

#ifdef __x86_64__
__attribute__((target("avx2"))) bool FrequencyOptimizer::iterate_avx2(const Problem& problem,
                                                                      double tolerance,
                                                                      int max_iterations) {
  return iterate<4>(problem, tolerance, max_iterations);
}
QUORL_WIDEST_AVX512 bool FrequencyOptimizer::iterate_avx512(const Problem& problem,
                                                            double tolerance, int max_iterations) {
  return iterate<8>(problem, tolerance, max_iterations);
}
#endif

bool FrequencyOptimizer::solve(const Problem& problem, double tolerance, int max_iterations) {
#ifdef __x86_64__
  if (instructions >= Instructions::kAvx512) {
    return iterate_avx512(problem, tolerance, max_iterations);
  }
  if (instructions >= Instructions::kAvx2) return iterate_avx2(problem, tolerance, max_iterations);
#endif
  return iterate<4>(problem, tolerance, max_iterations);
}

}  // namespace quorl

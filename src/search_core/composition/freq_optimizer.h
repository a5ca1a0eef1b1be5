// Finds the aligned-pair frequencies that are closest to those of a standard matrix and fit the
// compositions of two given sequences (Yu and Altschul 2005).
#pragma once

#include <array>
#include <optional>

#include "search_core/engine/instructions.h"
#include "search_core/stats/frequency_data.h"

namespace quorl {

using PairVector = std::array<double, kTrueAminoAcids * kTrueAminoAcids>;  // [row * 20 + column]

// The frequencies that an optimisation starts from, with what it needs of them again and again.
struct StartFrequencies {
  PairVector values;  // all above 0
  PairVector logs;
  PairVector inverses;
};

// Minimises the relative entropy to the standard frequencies under linear constraints (the sums of
// rows and columns) and, if wanted, one on the relative entropy of the new matrix, by Newton's
// method on the frequencies and the constraints' multipliers. Keeps its memory from one problem to
// the next.
class FrequencyOptimizer {
 public:
  struct Problem {
    const StartFrequencies& start;  // the standard ones
    const AminoAcidFrequencies& row_sums;
    const AminoAcidFrequencies& column_sums;
    std::optional<double> relative_entropy;  // against row_sums x column_sums
  };

  // The result, which is complete only when the answer is true, is in frequencies().
  bool solve(const Problem& problem, double tolerance, int max_iterations);
  const PairVector& frequencies() const { return x_; }
  int iterations() const { return iterations_; }

  Instructions instructions = usable_instructions;  // the results are the same with any

 private:
  // The constraints: a sum for each column, for each row but the first (which they imply), and the
  // relative entropy. The last is absent in an unconstrained problem.
  struct Constraints {
    AminoAcidFrequencies columns;
    AminoAcidFrequencies rows;  // of the rows 1 to 19
    double& entropy() { return rows[kTrueAminoAcids - 1]; }
  };

  bool iterate_avx512(const Problem& problem, double tolerance, int max_iterations);
  bool iterate_avx2(const Problem& problem, double tolerance, int max_iterations);
  template <int kCount>  // of the numbers that are worked on at once
  bool iterate(const Problem& problem, double tolerance, int max_iterations);
  void start(const Problem& problem);
  template <int kCount>
  double evaluate(const Problem& problem);
  void factor();
  void solve_step();
  double step_bound(double bound) const;

  bool constrained_ = false;
  int iterations_ = 0;
  PairVector x_;
  PairVector scores_;  // of the standard frequencies in the new compositions
  PairVector entropy_slope_;
  Constraints multipliers_;
  PairVector step_;              // dual residuals, then the step of x_
  Constraints multiplier_step_;  // primal residuals, then the step of the multipliers
  PairVector weights_;           // inverse of the objective's curvature

  // Factors of the constraints' system. The columns' part is diagonal, because no two columns share
  // a frequency.
  AminoAcidFrequencies inverse_diagonal_;
  JointProbabilities by_column_;         // [column constraint][row constraint]
  JointProbabilities by_row_;            // the same transposed
  JointProbabilities upper_;             // [row constraint][row constraint], upper triangle
  AminoAcidFrequencies inverse_pivots_;  // of the row constraints
};

}  // namespace quorl

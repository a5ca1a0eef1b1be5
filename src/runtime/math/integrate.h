// Romberg integration and safeguarded Newton root finding.
//
// As in special_functions.h, the templates serve both engines and the Qel_ functions post warnings.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "runtime/math/special_functions.h"

namespace quorl {

namespace math {

// The integral of f from `from` to `to`. It is done when `successes` (1 to 3) rounds in a row, of
// at least `rounds` (1 to 19), changed the estimate by no more than `tolerance` times its size.
template <class Failure, class Function>
double romberg_integrate(Function f, double from, double to, double tolerance, int successes,
                         int rounds) {
  constexpr int kMaxRounds = 20;
  rounds = std::clamp(rounds, 1, kMaxRounds - 1);
  successes = std::clamp(successes, 1, 3);

  double step = to - from;
  const double first = f(from);
  if (std::isinf(first)) return first;
  const double last = f(to);
  if (std::isinf(last)) return last;
  double estimate[kMaxRounds];  // the best one first
  estimate[0] = 0.5 * step * (first + last);

  int in_a_row = 0;
  int64_t midpoints = 1;
  for (int round = 1; round < kMaxRounds; ++round, midpoints *= 2, step *= 0.5) {
    double sum = 0.0;
    double x = from + 0.5 * step;
    for (int64_t i = 0; i < midpoints; ++i, x += step) {
      const double value = f(x);
      if (std::isinf(value)) return value;
      sum += value;
    }
    estimate[round] = 0.5 * (estimate[round - 1] + step * sum);

    double factor = 4.0;
    for (int j = round - 1; j >= 0; --j, factor *= 4.0) {
      estimate[j] = (factor * estimate[j + 1] - estimate[j]) / (factor - 1.0);
    }
    if (round <= rounds - successes) continue;
    const bool far = std::fabs(estimate[0] - estimate[1]) > tolerance * std::fabs(estimate[0]);
    in_a_row = far ? 0 : in_a_row + 1;
    if (round >= rounds && in_a_row >= successes) return estimate[0];
  }
  return failure<Failure>("RombergIntegrate: iterations > ROMBERG_ITMAX", 4);
}

}  // namespace math

double Qel_RombergIntegrate(double (*f)(double x, int32_t user), int32_t user, double from,
                            double to, double tolerance, int successes, int rounds);

// The x between p and q with f(x) = y, from a start that may lie outside.
double Qel_NRBis(double y, double (*f)(double), double (*derivative)(double), double p,
                 double start, double q, double tolerance);

}  // namespace quorl

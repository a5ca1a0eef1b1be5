/*
 * Finds where f reaches y by Newton steps that fall back to halving. The root stays between low
 * and high, where f lies on opposite sides of y, and each round moves one of them to x.
 * Integration goes to the shared template, with user carried along in the lambda.
 */
#include "runtime/math/integrate.h"

#include "runtime/math/posting.h"

namespace quorl {

using math::failure;
using math::Posting;

double Qel_RombergIntegrate(double (*f)(double x, int32_t user), int32_t user, double from,
                            double to, double tolerance, int successes, int rounds) {
  return math::romberg_integrate<Posting>([=](double x) { return f(x, user); }, from, to, tolerance,
                                          successes, rounds);
}

double Qel_NRBis(double y, double (*f)(double), double (*derivative)(double), double p,
                 double start, double q, double tolerance) {
  constexpr int kMaxIterations = 100;
  const double at_p = f(p) - y;
  if (at_p == 0.0) return p;
  const double at_q = f(q) - y;
  if (at_q == 0.0) return q;
  if ((at_p > 0.0) == (at_q > 0.0)) return failure<Posting>("NRBis: root not bracketed", 1);

  double low = at_p < 0.0 ? p : q;  // where f is below y
  double high = at_p < 0.0 ? q : p;
  // A start outside p and q is replaced by the middle: for p = 0, q = 4 and start = 6, 6 * 2 > 0
  // gives 2.
  double x = (start - p) * (start - q) > 0.0 ? 0.5 * (p + q) : start;
  double last_step = low - high;
  double step_before = last_step;
  for (int i = 0; i < kMaxIterations; ++i) {
    const double value = f(x) - y;
    if (value == 0.0) return x;
    (value < 0.0 ? low : high) = x;
    const double slope = derivative(x);
    // Negative just when x - value / slope falls between low and high. With slope 0 the product is
    // value squared, so the division below isn't reached.
    const bool stays_inside = ((x - high) * slope - value) * ((x - low) * slope - value) < 0.0;
    double step;
    // The Newton step must also be at most half the step before last, or the interval is halved
    // instead.
    if (stays_inside && std::fabs(slope * step_before) >= 2.0 * std::fabs(value)) {
      step = value / slope;
      x -= step;
      // Done when the root lies between here and a little further on.
      if (std::fabs(step) < tolerance &&
          (f(x - std::copysign(tolerance, step)) - y) * value < 0.0) {
        return x;
      }
    } else {
      step = 0.5 * (low - high);
      x = 0.5 * (low + high);
      if (std::fabs(step) <= tolerance) return x;
    }
    step_before = last_step;
    last_step = step;
  }
  return failure<Posting>("NRBis: iterations > NRBIS_ITMAX", 4);
}

}  // namespace quorl

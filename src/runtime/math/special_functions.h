// Logarithms and exponentials near 0, powers, factorials, and the gamma function with its
// logarithmic derivatives.
//
// The statistics of both search engines stand on these formulas, so every step is fixed. The
// templates in namespace math serve both: they include only the standard library, and what happens
// about a bad argument, before the result is +infinity, is the caller's `Failure`. The Qel_
// functions are the runtime's own form, which posts a warning.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>
#include <utility>

namespace quorl {

namespace math {

struct Silent {
  static void report(const char* /*message*/, int /*subcode*/) {}
};

template <class Failure>
double failure(const char* message, int subcode = 2) {
  Failure::report(message, subcode);
  return std::numeric_limits<double>::infinity();
}

// e^x - 1, accurate for small x.
inline double exp_minus_1(double x) {
  const double size = std::fabs(x);
  if (size >= 0.33) return std::exp(x) - 1.0;
  if (size <= 1e-16) return x;
  double sum = 1.0 / 6227020800.0;  // 1/13!, then the Taylor series by Horner's rule
  for (const double factorial : {479001600.0, 39916800.0, 3628800.0, 362880.0, 40320.0, 5040.0,
                                 720.0, 120.0, 24.0, 6.0, 2.0, 1.0}) {
    sum = sum * x + 1.0 / factorial;
  }
  return sum * x;
}

// ln(1 + x), accurate for small x.
inline double log_1_plus(double x) {
  if (std::fabs(x) >= 0.2) return std::log(x + 1.0);
  constexpr double kSmallest = std::numeric_limits<double>::epsilon();
  double sum = 0.0;
  double power = x;
  for (int i = 0; i < 500;) {  // x - x^2/2 + x^3/3 - ..., two terms a round
    sum += power / ++i;
    if (std::fabs(power) < kSmallest) break;
    power *= x;
    sum -= power / ++i;
    if (power < kSmallest) break;
    power *= x;
  }
  return sum;
}

// Rounds halves away from 0.
inline int32_t nearest_integer(double x) {
  return static_cast<int32_t>(x + std::copysign(0.5, x));  // signs are hard to foresee
}

// Of a >= 0 and any b.
inline int32_t greatest_common_divisor(int32_t a, int32_t b) {
  auto first = static_cast<uint32_t>(a);
  auto second = b < 0 ? 0u - static_cast<uint32_t>(b) : static_cast<uint32_t>(b);
  while (second != 0) first = std::exchange(second, first % second);
  return static_cast<int32_t>(first);
}

// x^n by repeated squaring. std::pow rounds otherwise, and stored numbers would change.
template <class Failure>
double integer_power(double x, int32_t n) {
  if (n == 0) return 1.0;
  if (x == 0.0) return n > 0 ? 0.0 : failure<Failure>("Powi: divide by 0");
  if (n < 0) x = 1.0 / x;
  double result = 1.0;
  for (uint32_t left = n < 0 ? 0u - static_cast<uint32_t>(n) : n; left > 0; left >>= 1) {
    if (left & 1) result *= x;
    x *= x;
  }
  return result;
}

// The derivative of ln u of an order 0 to 4, from u and its derivatives up to that order.
template <class Failure>
double log_derivative(int order, const double* u) {
  if (order < 0 || order > 4) {
    return failure<Failure>("LogDerivative: unsupported derivative order");
  }
  if (order == 0) {
    return u[0] > 0.0 ? std::log(u[0]) : failure<Failure>("LogDerivative: log(x<=0)");
  }
  if (u[0] == 0.0) return failure<Failure>("LogDerivative: divide by 0");
  double y[5];
  for (int i = 1; i <= order; ++i) y[i] = u[i] / u[0];
  switch (order) {
    case 1:
      return y[1];
    case 2:
      return y[2] - y[1] * y[1];
    case 3:
      return y[3] - 3.0 * y[1] * y[2] + 2.0 * y[1] * y[1] * y[1];
    default:
      return y[4] - 4.0 * y[1] * y[3] - 3.0 * y[2] * y[2] + 12.0 * y[1] * y[1] * y[2] -
             6.0 * y[1] * y[1] * y[1] * y[1];
  }
}

inline constexpr std::array<double, 11> kGammaCoefficients = {
    46945.80336184385,  -156060.5207784446,     206504.9568014106,     -138893.4775095388,
    50317.96415085709,  -9601.592329182778,     878.585593089525,      -31.55153906098611,
    0.2908143421162229, -0.0002319827630494973, 1.251639670050933e-10,
};

// The derivative of ln(gamma) of an order 0 to 4 at x >= 1, by a series of partial fractions.
template <class Failure>
double gamma_series(double x, int order, std::span<const double> coefficients) {
  const int terms = static_cast<int>(coefficients.size());
  double series[5] = {};
  double factor = 1.0;  // (-1)^j j!
  for (int j = 0; j <= order; ++j) {
    if (j > 0) factor *= -j;
    double sum = 0.0;
    for (int k = terms - 1; k >= 0; --k) {  // the smallest terms first
      sum += coefficients[k] / (j == 0 ? x + k : integer_power<Failure>(x + k, j + 1));
    }
    series[j] = factor * sum;
  }
  series[0] += 1.0;

  const double n = terms;
  const double t = x - 1.0 + n + 0.5;
  const double logarithm = log_derivative<Failure>(order, series);
  switch (order) {
    case 0:
      return logarithm + (x - 0.5) * std::log(t) - t + 0.9189385332046727;  // ln sqrt(2 pi)
    case 1:
      return logarithm + std::log(t) - n / t;
    case 2:
      return logarithm + (t + n) / (t * t);
    case 3:
      return logarithm - (2.0 * n / t + 1.0) / (t * t);
    default:
      return logarithm + 2.0 * (3.0 * n / t + 1.0) / (t * t * t);
  }
}

// The derivative of ln|gamma| of an order 0 to 4 at any x.
template <class Failure>
double poly_gamma(double x, int order, std::span<const double> coefficients = kGammaCoefficients) {
  if (order < 0 || order > 4) {
    return failure<Failure>("PolyGamma: unsupported derivative order");
  }
  if (x >= 1.0) return gamma_series<Failure>(x, order, coefficients);

  constexpr double kPi = 3.14159265358979323846;
  if (x < 0.0) {  // reflection
    const double reflected = gamma_series<Failure>(1.0 - x, order, coefficients);
    if (order == 0) {
      const double sine = std::fabs(std::sin(kPi * x));
      if (sine == 0.0 || (x < -0.1 && (std::ceil(x) == x || sine < 4.440892e-16))) {
        return failure<Failure>("PolyGamma: log(0)");
      }
      return 1.1447298858494002 - std::log(sine) - reflected;  // ln pi
    }
    double sine[5];  // and its derivatives
    double factor = 1.0;
    for (int j = 0; j <= order; ++j) {
      sine[j] = factor * std::sin(kPi * x + j * kPi / 2.0);
      factor *= kPi;
    }
    return (order % 2 != 0 ? reflected : -reflected) - log_derivative<Failure>(order, sine);
  }

  const double next = gamma_series<Failure>(x + 1.0, order, coefficients);  // recurrence
  if (order == 0) return x == 0.0 ? failure<Failure>("PolyGamma: log(0)") : next - std::log(x);
  constexpr double kSignedFactorial[] = {0.0, -1.0, 1.0, -2.0, 6.0};  // (-1)^m (m - 1)!
  return next + kSignedFactorial[order] * integer_power<Failure>(x, -order);
}

// n! from a table of the first ones, beyond it by the gamma function; 0 for n < 0.
template <class Failure>
double factorial(int32_t n, std::span<const double> table,
                 std::span<const double> coefficients = kGammaCoefficients) {
  if (n < 0) return 0.0;
  if (static_cast<size_t>(n) < table.size()) return table[n];
  return std::exp(poly_gamma<Failure>(n + 1.0, 0, coefficients));
}

}  // namespace math

inline double Qel_Expm1(double x) { return math::exp_minus_1(x); }
inline double Qel_Log1p(double x) { return math::log_1_plus(x); }
inline int32_t Qel_Nint(double x) { return math::nearest_integer(x); }
inline int32_t Qel_Gcd(int32_t a, int32_t b) { return math::greatest_common_divisor(a, b); }

double Qel_Powi(double x, int32_t n);
double Qel_LogDerivative(int order, const double* u);
double Qel_PolyGamma(double x, int order);
double Qel_LnGamma(double x);      // ln|gamma(x)|
double Qel_DiGamma(double x);      // its first derivative
double Qel_TriGamma(double x);     // and its second
double Qel_Gamma(double x);        // |gamma(x)|
double Qel_LnGammaInt(int32_t n);  // 0 for n = 0
double Qel_Factorial(int32_t n);   // 0 for n < 0
double Qel_LnFactorial(double x);  // 0 for x <= 0

// Other coefficients for the gamma series, 3 to 100 of them. They are used in place, and set before
// threads start.
void Qel_GammaCoeffSet(const double* coefficients, int count);

}  // namespace quorl

/*
 * Gives the engine its mathematical functions by passing the work to the runtime library, with a
 * table of exact products for factorials.
 */
#include "search_core/engine/numeric.h"

#include <array>

#include "runtime/math/integrate.h"
#include "runtime/math/special_functions.h"

namespace quorl {
namespace {

using math::Silent;

constexpr std::array<double, 35> kFactorials = [] {  // 0! to 34!, each rounded once
  std::array<double, 35> table{};
  // 34! is about 2.95e38 and still fits below 2^128, about 3.40e38; 35! would overflow, so the
  // table cannot grow with this type.
  unsigned __int128 factorial = 1;
  for (size_t n = 0; n < table.size(); ++n) {
    if (n > 0) factorial *= n;
    table[n] = static_cast<double>(factorial);
  }
  return table;
}();

}  // namespace

double QUORL_Expm1(double x) { return math::exp_minus_1(x); }

double QUORL_Log1p(double x) { return math::log_1_plus(x); }

double QUORL_Factorial(int32_t n) { return math::factorial<Silent>(n, kFactorials); }

double QUORL_LnGammaInt(int32_t n) {
  // For n = 5 this is ln(4!) = ln 24. Other arguments, including 1 and below, go to the general
  // function.
  if (n >= 2 && n < static_cast<int32_t>(kFactorials.size())) return std::log(kFactorials[n - 1]);
  return math::poly_gamma<Silent>(n, 0);
}

double QUORL_LnFactorial(double x) { return x <= 0.0 ? 0.0 : math::poly_gamma<Silent>(x + 1.0, 0); }

double QUORL_Powi(double x, int32_t n) { return math::integer_power<Silent>(x, n); }

int32_t QUORL_Gcd(int32_t a, int32_t b) { return math::greatest_common_divisor(a, b); }

int32_t QUORL_Gdb3(int32_t* a, int32_t* b, int32_t* c) {
  // For 12, 18 and 30 the inner divisor is 6 and the result 6, leaving 2, 3 and 5.
  const int32_t divisor = QUORL_Gcd(*a, *b == 0 ? *c : QUORL_Gcd(*b, *c));
  // The test also prevents a division by zero.
  if (divisor > 1) {
    *a /= divisor;
    *b /= divisor;
    *c /= divisor;
  }
  return divisor;
}

double QUORL_RombergIntegrate(double (*f)(double, void*), void* user, double from, double to,
                              double tolerance, int32_t successes, int32_t min_rounds) {
  return math::romberg_integrate<Silent>([=](double x) { return f(x, user); }, from, to, tolerance,
                                         successes, min_rounds);
}

}  // namespace quorl

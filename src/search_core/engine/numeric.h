// The mathematics of the statistics. Failures give +infinity without a report.
#pragma once

#include <cstdint>

#include "runtime/math/special_functions.h"

namespace quorl {

double QUORL_Expm1(double x);        // e^x - 1, also for small x
double QUORL_Log1p(double x);        // ln(1 + x), also for small x
double QUORL_Factorial(int32_t n);   // 0 for n < 0
double QUORL_LnGammaInt(int32_t n);  // ln((n - 1)!)
double QUORL_LnFactorial(double x);  // ln(Gamma(x + 1)); 0 for x <= 0
double QUORL_Powi(double x, int32_t n);
int32_t QUORL_Gcd(int32_t a, int32_t b);
int32_t QUORL_Gdb3(int32_t* a, int32_t* b, int32_t* c);  // divides them by their common divisor
inline int32_t QUORL_Nint(double x) { return math::nearest_integer(x); }  // halves away from zero

// The integral of f over [from, to], once `successes` rounds in a row (1 to 3) and at least
// `min_rounds` (1 to 19) agree within the relative tolerance.
double QUORL_RombergIntegrate(double (*f)(double, void*), void* user, double from, double to,
                              double tolerance, int32_t successes, int32_t min_rounds);

}  // namespace quorl

/*
 * Binds the templates of namespace math to the Posting policy, so that a bad argument posts a
 * warning before it gives infinity. The gamma family runs through Qel_PolyGamma and shares one
 * replaceable set of coefficients, while small whole arguments are answered from tables.
 */
#include "runtime/math/special_functions.h"

#include "runtime/math/posting.h"

namespace quorl {

namespace {

using math::Posting;

// 0! to 35!, each the rounded product of n and the one before it.
constexpr auto kFactorials = [] {
  std::array<double, 36> table{};
  table[0] = 1.0;
  for (size_t n = 1; n < table.size(); ++n) table[n] = table[n - 1] * static_cast<double>(n);
  return table;
}();

// A view, not a copy: an array given to Qel_GammaCoeffSet must outlive its use here. No lock
// guards it.
std::span<const double> gamma_coefficients = math::kGammaCoefficients;

}  // namespace

double Qel_Powi(double x, int32_t n) { return math::integer_power<Posting>(x, n); }

double Qel_LogDerivative(int order, const double* u) {
  return math::log_derivative<Posting>(order, u);
}

void Qel_GammaCoeffSet(const double* coefficients, int count) {
  // Any other count is ignored without a message, and the former coefficients stay.
  if (count >= 3 && count <= 100) gamma_coefficients = {coefficients, static_cast<size_t>(count)};
}

double Qel_PolyGamma(double x, int order) {
  return math::poly_gamma<Posting>(x, order, gamma_coefficients);
}

double Qel_LnGamma(double x) { return Qel_PolyGamma(x, 0); }
double Qel_DiGamma(double x) { return Qel_PolyGamma(x, 1); }
double Qel_TriGamma(double x) { return Qel_PolyGamma(x, 2); }
double Qel_Gamma(double x) { return std::exp(Qel_LnGamma(x)); }

double Qel_LnGammaInt(int32_t n) {
  static const auto table = [] {
    std::array<double, kFactorials.size()> logarithms{};  // of (n - 1)!
    // Entry 0 keeps its 0. Entry 5 is ln 4! = ln 24, which is ln gamma(5).
    for (size_t i = 1; i < logarithms.size(); ++i) logarithms[i] = std::log(kFactorials[i - 1]);
    return logarithms;
  }();
  return n >= 0 && static_cast<size_t>(n) < table.size() ? table[n] : Qel_LnGamma(n);
}

double Qel_Factorial(int32_t n) {
  return math::factorial<Posting>(n, kFactorials, gamma_coefficients);
}

double Qel_LnFactorial(double x) {
  if (x < 0.0) {
    post_error("CoreLib", SEV_WARNING, 0, 0, "%s",
               "LogFact: Negative Argument to Factorial function!\n");
  }
  // A negative x still gets 0 after its warning. For x = 4 this is ln gamma(5) = ln 24.
  return x <= 0.0 ? 0.0 : Qel_LnGamma(x + 1.0);
}

}  // namespace quorl

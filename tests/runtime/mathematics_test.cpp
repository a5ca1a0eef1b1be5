/*
 * Compares the numeric routines with the standard library, with closed forms and with each other.
 * The fixture installs an error handler that keeps the latest post as text and subcode, so a test
 * can check both the returned value, often infinity, and the message that came with it. Tests
 * clear that text before they expect silence or a new post.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "runtime/errors/error_record.h"
#include "runtime/math/integrate.h"
#include "runtime/math/random.h"
#include "runtime/math/special_functions.h"

namespace quorl {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kPi = 3.14159265358979323846;

class Mathematics : public testing::Test {
 protected:
  Mathematics() {
    last_post().clear();
    Qel_ErrSetHandler([](const ErrorDescription* post) {
      last_post() = post->text + " " + std::to_string(post->subcode);
      return 1;
    });
  }
  ~Mathematics() override { Qel_ErrSetHandler(nullptr); }

  // The handler captures nothing, so its text lives in a static that outlasts each fixture; the
  // constructor empties it.
  static std::string& last_post() {
    static std::string text;
    return text;
  }
};

TEST_F(Mathematics, ExponentialsAndLogarithmsNearZero) {
  for (const double x :
       {0.0, 1e-300, 1e-17, 1e-9, -1e-9, 0.1, -0.19, 0.2, 0.32, -0.32, 0.34, 5.0}) {
    // The tolerance shrinks with the result and is zero at x = 0, where the answer must be exact.
    // For 1e-300 a plain exp(x) - 1 would give 0 and fail. Beyond 0.33 a small absolute error is
    // allowed as well.
    const double allowed = 4e-16 * std::fabs(std::expm1(x));
    EXPECT_NEAR(Qel_Expm1(x), std::expm1(x), allowed + (std::fabs(x) > 0.33 ? 3e-16 : 0)) << x;
    EXPECT_NEAR(Qel_Log1p(x), std::log1p(x), 4e-16 * std::fabs(std::log1p(x))) << x;
  }
}

TEST_F(Mathematics, GammaAndItsLogarithmicDerivatives) {
  // Order 0 is the logarithm of the absolute gamma value, and order n its nth derivative. For
  // order 2 at -0.5 the recurrence adds 1 / 0.25 = 4 to the value at 0.5, which is pi squared / 2.
  const struct {
    int order;
    double x;
    double value;
  } cases[] = {
      {0, 1.0, 0.0},
      {0, 2.0, 0.0},
      {0, 0.5, 0.5 * std::log(kPi)},
      {0, -0.5, std::log(2.0 * std::sqrt(kPi))},
      {0, 100.5, std::lgamma(100.5)},
      {1, 1.0, -0.57721566490153286},
      {1, -0.5, 0.03648997397857652},
      {1, 0.5, -1.9635100260214235},
      {2, 1.0, kPi * kPi / 6.0},
      {2, -0.5, kPi * kPi / 2.0 + 4.0},
      {3, 1.0, -2.4041138063191886},
      {4, 1.0, 6.4939394022668291},
  };
  for (const auto& c : cases) {
    EXPECT_NEAR(Qel_PolyGamma(c.x, c.order), c.value, 1e-10 * std::max(1.0, std::fabs(c.value)))
        << c.order << " at " << c.x;
  }
  EXPECT_TRUE(last_post().empty());
  // Gamma has poles at zero and the negative integers. The Silent variant returns the same
  // infinity without a post.
  for (const double pole : {0.0, -2.0}) {
    last_post().clear();
    EXPECT_EQ(Qel_LnGamma(pole), kInfinity);
    EXPECT_EQ(last_post(), "PolyGamma: log(0) 2");
  }
  last_post().clear();
  EXPECT_EQ(math::poly_gamma<math::Silent>(0.0, 0), kInfinity);
  EXPECT_TRUE(last_post().empty());
}

TEST_F(Mathematics, FactorialsAndPowers) {
  EXPECT_EQ(Qel_Factorial(-1), 0.0);
  EXPECT_EQ(Qel_Factorial(5), 120.0);
  // Up to 35 the result equals the running product exactly; from 36 it is held to a relative
  // error.
  EXPECT_EQ(Qel_Factorial(35), Qel_Factorial(34) * 35.0);
  EXPECT_NEAR(Qel_Factorial(36) / (Qel_Factorial(35) * 36.0), 1.0, 1e-11);
  EXPECT_EQ(Qel_LnGammaInt(0), 0.0);
  EXPECT_EQ(Qel_LnGammaInt(4), std::log(6.0));
  EXPECT_NEAR(Qel_LnGammaInt(36), std::lgamma(36.0), 1e-11);
  EXPECT_EQ(Qel_LnFactorial(-1.0), 0.0);
  EXPECT_EQ(last_post(), "LogFact: Negative Argument to Factorial function!\n 0");

  EXPECT_EQ(Qel_Powi(0.0, 0), 1.0);
  EXPECT_EQ(Qel_Powi(2.0, -3), 0.125);
  // The smallest exponent cannot be negated within 32 bits.
  EXPECT_EQ(Qel_Powi(1.0, std::numeric_limits<int32_t>::min()), 1.0);
  EXPECT_EQ(Qel_Powi(0.0, -1), kInfinity);
  EXPECT_EQ(last_post(), "Powi: divide by 0 2");
  EXPECT_EQ(Qel_Nint(-2.5), -3);
  EXPECT_EQ(Qel_Nint(2.5), 3);
  EXPECT_EQ(Qel_Gcd(12, -18), 6);
  EXPECT_EQ(Qel_Gcd(0, 7), 7);
}

TEST_F(Mathematics, RombergIntegration) {
  int calls = 0;
  const auto constant = [&](double) { return ++calls, 1.0; };
  EXPECT_EQ(math::romberg_integrate<math::Silent>(constant, 0.0, 2.0, 1e-9, 1, 3), 2.0);
  // Two end points, then 1, 2 and 4 new midpoints. A constant converges at once, so it is the last
  // argument, 3, that forces the further halvings.
  EXPECT_EQ(calls, 2 + 1 + 2 + 4);
  const auto power = [](double x, int32_t user) { return std::pow(x, user); };
  EXPECT_NEAR(Qel_RombergIntegrate(power, 5, 0.0, 2.0, 1e-12, 2, 4), 64.0 / 6.0, 1e-10);
  // A sawtooth with thousands of jumps and a tolerance of zero never settles, which reaches the
  // iteration limit.
  const auto steps = [](double x, int32_t) { return std::fmod(x * 12345.678, 1.0); };
  EXPECT_EQ(Qel_RombergIntegrate(steps, 0, 0.0, 1.0, 0.0, 3, 1), kInfinity);
  EXPECT_EQ(last_post(), "RombergIntegrate: iterations > ROMBERG_ITMAX 4");
}

TEST_F(Mathematics, RootsInABracket) {
  const auto cube = [](double x) { return x * x * x; };
  const auto derivative = [](double x) { return 3.0 * x * x; };
  // At 0 the derivative vanishes, so a Newton step is impossible, and 9 lies outside the bracket;
  // the root must be found regardless, with the bracket ends in either order.
  for (const double start : {0.0, 1.0, 9.0}) {
    EXPECT_NEAR(Qel_NRBis(2.0, cube, derivative, -1.0, start, 3.0, 1e-12), std::cbrt(2.0), 1e-11);
    EXPECT_NEAR(Qel_NRBis(2.0, cube, derivative, 3.0, start, -1.0, 1e-12), std::cbrt(2.0), 1e-11);
  }
  EXPECT_EQ(Qel_NRBis(27.0, cube, derivative, -1.0, 1.0, 3.0, 1e-12), 3.0);
  // Between 2 and 3 the cube runs from 8 to 27 and never meets 2.
  EXPECT_EQ(Qel_NRBis(2.0, cube, derivative, 2.0, 2.5, 3.0, 1e-12), kInfinity);
  EXPECT_EQ(last_post(), "NRBis: root not bracketed 1");
}

TEST(Random, SeedsRepeatTheirSequence) {
  const auto draw = [] {
    std::vector<int32_t> numbers(100);
    for (int32_t& number : numbers) number = Qel_RandomNum();
    return numbers;
  };
  Qel_RandomSeed(0);
  const std::vector<int32_t> first = draw();
  // The generator's state carries on between draws, so a second draw differs until the seed is set
  // again.
  EXPECT_NE(draw(), first);
  Qel_RandomSeed(0);
  EXPECT_EQ(draw(), first);
  for (const int32_t number : first) EXPECT_GE(number, 0);
}

}  // namespace
}  // namespace quorl

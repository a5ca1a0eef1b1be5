/*
 * Checks the formatting of dates and times, the measuring of elapsed and processor time, and the
 * choice of a language from the locale. Two of the tests steer the code through the environment
 * variables TZ and LC_ALL, which belong to the whole process, and therefore unset them at their
 * end.
 */
#include "runtime/clock.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <tuple>
#include <utility>

namespace quorl {
namespace {

TEST(Clock, StampsHaveTheirFixedForm) {
  char stamp[32] = "x";
  EXPECT_TRUE(Qel_DayTimeStr(stamp, false, false));
  EXPECT_STREQ(stamp, "");

  // A time zone for each hour of interest.
  const int utc_hour = static_cast<int>(std::time(nullptr) / 3600 % 24);
  for (const auto& [hour, shown, half] :
       {std::tuple{0, 12, "AM"}, {1, 1, "AM"}, {11, 11, "AM"}, {12, 12, "PM"}, {13, 1, "PM"}}) {
    // The number in a TZ value counts hours west of UTC and is subtracted from it. At 15 hours
    // UTC, hour 13 needs "LOC2", while at 3 hours UTC it needs "LOC-10".
    setenv("TZ", ("LOC" + std::to_string(utc_hour - hour)).c_str(), 1);
    tzset();
    std::tm now;
    EXPECT_TRUE(Qel_GetDayTime(&now));
    char expected[64];
    // The width of three pads the hour, which also supplies the space after the year.
    std::snprintf(expected, sizeof expected, "%s %d, %d%3d:%02d %s", x_ZORV_months()[now.tm_mon],
                  now.tm_mday, now.tm_year + 1900, shown, now.tm_min, half);
    EXPECT_TRUE(Qel_DayTimeStr(stamp, true, true));
    EXPECT_STREQ(stamp, expected);
  }
  unsetenv("TZ");
  tzset();
}

TEST(Clock, MeasuresTime) {
  QelStopWatch* watch = Qel_StopWatchNew();
  Qel_StopWatchStop(Qel_StopWatchStart(watch));
  EXPECT_GE(Qel_GetElapsedTime(watch), 0.0);
  EXPECT_LT(Qel_GetElapsedTime(watch), 60.0);  // on the busiest machine
  // Setting the end by hand makes the interval exactly five seconds, whatever the machine did.
  watch->stop = watch->start + 5 * watch->ticks_per_second;
  EXPECT_EQ(Qel_GetElapsedTime(watch), 5.0);
  Qel_StopWatchFree(watch);

  QelCPUTime* before = Qel_CPUTimeMeasure();
  EXPECT_GE(Qel_CPUTimeGetUser(before), 0.0);
  EXPECT_GE(Qel_CPUTimeGetSys(before), 0.0);
  Qel_CPUTimeFree(before);
}

TEST(Clock, LanguageComesFromTheLocaleAndLeavesNumbersAlone) {
  for (const auto& [name, language] : {std::pair{"C", kLanguagePlain},
                                       {"en_US", kLanguageLatin},
                                       {"de_DE.UTF-8", kLanguageLatin},
                                       {"ja_JP.EUC", kLanguageJapanese}}) {
    setenv("LC_ALL", name, 1);
    EXPECT_EQ(CheckLanguage(), language) << name;
    // A German locale would otherwise bring a decimal comma and change how numbers are read and
    // printed.
    EXPECT_STREQ(std::localeconv()->decimal_point, ".");
  }
  unsetenv("LC_ALL");
  std::setlocale(LC_ALL, "C");
  EXPECT_EQ(Qel_LetterByte("a"), 1);
  EXPECT_EQ(Qel_LetterByte(""), 0);
}

}  // namespace
}  // namespace quorl

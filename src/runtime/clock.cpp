/*
 * Wraps the system's clocks and locale calls. Stopwatches and processor times are records that
 * keep raw ticks along with the tick rate, and the getters divide one by the other. The language
 * is worked out from the locale on the first request and then kept for the life of the process.
 */
#include "runtime/clock.h"

#include <sys/times.h>
#include <unistd.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cwchar>

#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr const char* kMonths[12] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Counts from an arbitrary point in the past, so only the difference of two readings means
// anything.
int64_t ticks_now() {
  tms unused;
  return times(&unused);
}

double seconds(int64_t ticks, int64_t ticks_per_second) {
  return static_cast<double>(ticks) / static_cast<double>(ticks_per_second);
}

// The user's choice of a locale that this machine doesn't have.
const char* locale_from_environment() {
  // In the order of precedence that setlocale follows; an empty variable counts as unset.
  for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char* name = std::getenv(variable);
    if (name && *name) return name;
  }
  return "C";
}

}  // namespace

int32_t Qel_GetSecs() { return static_cast<int32_t>(std::time(nullptr)); }

bool Qel_GetDayTime(std::tm* time) {
  const std::time_t now = std::time(nullptr);
  return localtime_r(&now, time) != nullptr;
}

bool Qel_DayTimeStr(char* buffer, bool date, bool time) {
  constexpr size_t kSize = 32;
  *buffer = '\0';
  std::tm now;
  if (!Qel_GetDayTime(&now)) return false;
  int length = 0;
  if (date) {
    length = std::snprintf(buffer, kSize, "%s %d, %d", kMonths[now.tm_mon], now.tm_mday,
                           now.tm_year + 1900);
  }
  if (time) {
    // Hours 0 and 12 both show as 12, and 15 shows as 3.
    const int hour = now.tm_hour % 12 == 0 ? 12 : now.tm_hour % 12;
    // The width of 3 pads the hour with blanks, which also parts it from a date before it.
    std::snprintf(buffer + length, kSize - length, "%3d:%02d %s", hour, now.tm_min,
                  now.tm_hour < 12 ? "AM" : "PM");
  }
  return true;
}

const char* const* x_ZORV_months() { return kMonths; }

QelStopWatch* Qel_StopWatchNew() {
  auto* watch = new_record<QelStopWatch>();
  watch->ticks_per_second = sysconf(_SC_CLK_TCK);
  return watch;
}

QelStopWatch* Qel_StopWatchStart(QelStopWatch* watch) {
  watch->start = ticks_now();
  return watch;
}

QelStopWatch* Qel_StopWatchStop(QelStopWatch* watch) {
  watch->stop = ticks_now();
  return watch;
}

// Needs a start and a stop first: readings of 100 and 350 at 100 ticks per second give 2.5.
double Qel_GetElapsedTime(const QelStopWatch* watch) {
  return seconds(watch->stop - watch->start, watch->ticks_per_second);
}

QelStopWatch* Qel_StopWatchFree(QelStopWatch* watch) {
  Qel_MemFree(watch);
  return nullptr;
}

QelCPUTime* Qel_CPUTimeMeasure() {
  auto* time = new_record<QelCPUTime>();
  tms now;
  times(&now);
  *time = {now.tms_utime, now.tms_stime, now.tms_cutime, now.tms_cstime, sysconf(_SC_CLK_TCK)};
  return time;
}

double Qel_CPUTimeGetUser(const QelCPUTime* time) {
  return seconds(time->user, time->ticks_per_second);
}

double Qel_CPUTimeGetSys(const QelCPUTime* time) {
  return seconds(time->system, time->ticks_per_second);
}

QelCPUTime* Qel_CPUTimeFree(QelCPUTime* time) {
  Qel_MemFree(time);
  return nullptr;
}

int Qel_GetLanguage() {
  static const int language = CheckLanguage();
  return language;
}

int CheckLanguage() {
  // Null means that the locale isn't installed; the names in the environment then still tell the
  // language.
  const char* name = std::setlocale(LC_ALL, "");
  if (!name) name = locale_from_environment();
  const auto is_name = [=](const char* other) { return Qel_StringICmp(name, other) == 0; };
  int language = kLanguageLatin;
  if (is_name("C")) {
    language = kLanguagePlain;
  } else if (is_name("ja") || is_name("ja_JP") || is_name("ja_JP.EUC") || is_name("ja_JP.SJIS") ||
             is_name("japanese")) {
    language = kLanguageJapanese;
  }
  // Has to follow the call for LC_ALL, which sets the numeric category too.
  std::setlocale(LC_NUMERIC, "C");  // reports and files are written with decimal points
  return language;
}

int Qel_LetterByte(const char* text) {
  std::mbstate_t state{};
  const size_t length = std::mbrlen(text, MB_CUR_MAX, &state);
  // mbrlen reports invalid and incomplete characters as (size_t)-1 and (size_t)-2, so this one
  // comparison catches both.
  return length > MB_CUR_MAX ? 1 : static_cast<int>(length);
}

}  // namespace quorl

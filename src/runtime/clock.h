// The time of day, stopwatches, the process's use of the processor, and the user's language.
#pragma once

#include <cstdint>
#include <ctime>

namespace quorl {

int32_t Qel_GetSecs();               // since 1970
bool Qel_GetDayTime(std::tm* time);  // local

// "Mar 5, 2009", "  3:07 PM" or both, into a buffer of at least 32 bytes.
bool Qel_DayTimeStr(char* buffer, bool date, bool time);
const char* const* x_ZORV_months();  // "Jan" to "Dec"

struct QelStopWatch {
  int64_t start, stop;  // in ticks of the system's clock
  int64_t ticks_per_second;
};
QelStopWatch* Qel_StopWatchNew();
QelStopWatch* Qel_StopWatchStart(QelStopWatch* watch);
QelStopWatch* Qel_StopWatchStop(QelStopWatch* watch);
double Qel_GetElapsedTime(const QelStopWatch* watch);  // in seconds
QelStopWatch* Qel_StopWatchFree(QelStopWatch* watch);

struct QelCPUTime {
  int64_t user, system;                    // of this process, in ticks
  int64_t children_user, children_system;  // of its ended children
  int64_t ticks_per_second;
};
QelCPUTime* Qel_CPUTimeMeasure();
double Qel_CPUTimeGetUser(const QelCPUTime* time);  // in seconds
double Qel_CPUTimeGetSys(const QelCPUTime* time);
QelCPUTime* Qel_CPUTimeFree(QelCPUTime* time);

enum : int { kLanguagePlain = 0, kLanguageLatin = 1, kLanguageJapanese = 2 };
int Qel_GetLanguage();  // found once; the first call belongs before the threads
int CheckLanguage();    // sets the process's locale, but leaves numbers as they are in C
// Bytes of the first character in the locale's encoding; 1 for an invalid one, 0 at the end.
int Qel_LetterByte(const char* text);

}  // namespace quorl

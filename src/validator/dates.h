// Faults of dates.
#pragma once

#include "validator/state.h"

namespace quorl {

struct Date;

enum DateFault : uint16_t {
  DATE_FAULT_EMPTY = 1,
  DATE_FAULT_TEXT = 2,
  DATE_FAULT_YEAR = 4,
  DATE_FAULT_MONTH = 8,
  DATE_FAULT_DAY = 16,
  DATE_FAULT_SEASON = 32,
  DATE_FAULT_KIND = 64,
};
uint16_t DateIsBad(const Date* date, bool need_full_date);  // 0 for a good one
// "Create date has error - BAD_MONTH BAD_DAY"
void PrintBadDateError(ValidStruct* state, uint16_t faults, int severity, ErrorKind kind,
                       const char* text);

}  // namespace quorl

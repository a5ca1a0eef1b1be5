/*
 * Tests a date for faults, collects them as bits of one number, and turns such a number into a
 * readable message.
 */
#include "validator/dates.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "objects/general.h"
#include "validator/records.h"

namespace quorl {

// A missing date, a textual one or an unknown kind is settled at once with a single bit. For a
// standard date the bits add up: month 13 and day 0 with need_full_date give 8 + 16 = 24, whereas
// day 0 passes without it.
uint16_t DateIsBad(const Date* date, bool need_full_date) {
  if (!date) return DATE_FAULT_EMPTY;
  if (date->kind == DATE_STR) {
    return !date->str || equal_text(date->str, "?") ? DATE_FAULT_TEXT : 0;
  }
  if (date->kind != DATE_STD) return DATE_FAULT_KIND;
  uint16_t faults = 0;
  if (date->year == 0) faults |= DATE_FAULT_YEAR;
  if (date->month > 12 || (need_full_date && date->month == 0)) faults |= DATE_FAULT_MONTH;
  if (date->day > 31 || (need_full_date && date->day == 0)) faults |= DATE_FAULT_DAY;
  const auto is_fine = [](char c) { return is_letter(c) || c == '-'; };
  if (has_text(date->str) && !std::ranges::all_of(std::string_view(date->str), is_fine)) {
    faults |= DATE_FAULT_SEASON;
  }
  return faults;
}

void PrintBadDateError(ValidStruct* state, uint16_t faults, int severity, ErrorKind kind,
                       const char* text) {
  // The order must follow the bits of DateFault, as bit i selects name i: 24 has bits 3 and 4 set
  // and gives "BAD_MONTH BAD_DAY".
  constexpr const char* kNames[] = {"EMPTY_DATE", "BAD_STR",    "BAD_YEAR", "BAD_MONTH",
                                    "BAD_DAY",    "BAD_SEASON", "BAD_OTHER"};
  std::string names;
  for (size_t i = 0; i < std::size(kNames); ++i) {
    if (faults >> i & 1) names += std::string(names.empty() ? "" : " ") + kNames[i];
  }
  ValidErr(state, severity, kind, "%s - %s", text, names.c_str());
}

}  // namespace quorl

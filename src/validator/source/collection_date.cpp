/*
 * Parses a collection date written as "2004", "Mar-2004" or "05-Mar-2004" and tells whether it is
 * valid and whether it lies after today. Both public functions parse the text anew and share no
 * state, so they can be called in any order.
 */
#include "validator/source/collection_date.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <tuple>

#include "objects/general.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

constexpr std::array<std::string_view, 12> kMonths = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

struct CollectionDate {
  int year = 0, month = 0, day = 0;  // month and day 0 when not given
};

std::optional<int> number_in(std::string_view text) {
  // Four digits at most keep the number far from overflow, and signs or blanks are refused.
  if (text.empty() || text.size() > 4 || !std::ranges::all_of(text, is_digit)) return std::nullopt;
  int number = 0;
  for (const char digit : text) number = 10 * number + digit - '0';
  return number;
}

std::optional<CollectionDate> CollectionDateFromString(const char* text) {
  std::string_view rest(text ? text : "");
  CollectionDate date;
  const size_t first = rest.find('-');
  if (first != std::string_view::npos) {
    // A second hyphen means that a day comes first. It is cut off here, so the month and year
    // below are read alike in both forms.
    const size_t second = rest.find('-', first + 1);
    if (second != std::string_view::npos) {
      const auto day = number_in(rest.substr(0, first));
      if (!day || *day < 1 || *day > 31) return std::nullopt;
      date.day = *day;
      rest.remove_prefix(first + 1);
    }
    const size_t end = rest.find('-');
    const auto month = std::ranges::find(kMonths, rest.substr(0, end));
    if (month == kMonths.end()) return std::nullopt;
    date.month = int(month - kMonths.begin()) + 1;
    rest.remove_prefix(end + 1);
  }
  const auto year = number_in(rest);
  if (!year || *year < 1700 || *year > 2100) return std::nullopt;
  date.year = *year;
  return date;
}

}  // namespace

bool CollectionDateIsValid(const char* text) {
  const auto date = CollectionDateFromString(text);
  if (!date || date->year == 2100) return false;
  // A day needs two digits: "05-Mar-2004" has its hyphen at position 2, while "5-Mar-2004" can be
  // parsed but isn't valid. A null text has already failed for want of a year.
  return date->day == 0 || std::string_view(text).find('-') == 2;
}

bool CollectionDateIsInTheFuture(const char* text) {
  const auto date = CollectionDateFromString(text);
  if (!date) return false;
  const Owned<Date, DateFree> today(DateCurr());
  // Parts not given are 0 and sort first, so in March 2024 "Mar-2024" isn't in the future but
  // "Apr-2024" is.
  return std::tuple(date->year, date->month, date->day) >
         std::tuple(today->year + 1900, int(today->month), int(today->day));
}

}  // namespace quorl

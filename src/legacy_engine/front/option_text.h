// Options of a search as one short text, "-e 0.001 -F 'm S'": of a filter's own search, or from a
// front end that has no command line.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorl {

struct QUORL_OptionsBlk;

// A number within the limits of its type.
template <class Number>
constexpr Number limited(long long value) {
  using Limits = std::numeric_limits<Number>;
  return static_cast<Number>(std::clamp<long long>(value, Limits::min(), Limits::max()));
}

// The number that a text begins with, 0 without one, brought into the range of its type.
template <class Number>
Number number_of(const char* text) {
  if constexpr (std::is_floating_point_v<Number>) {
    const double number = std::strtod(text, nullptr);
    return std::isfinite(number) ? static_cast<Number>(number) : 0;
  } else {
    return limited<Number>(std::strtoll(text, nullptr, 10));
  }
}

// The values by the places of their letters; none for letters that the text doesn't have.
using OptionValues = std::vector<std::optional<std::string>>;

// Splits a text into letters and values, which may stand in single quotes. False for a text that is
// malformed or has another letter: *error, which may be null, says what is wrong.
bool QuorlParseInputString(std::string_view text, std::string_view letters, OptionValues* values,
                           std::string* error);

// What an option text says that is no part of the options record.
struct OptionTextExtras {
  std::string database;       // empty: not given
  int32_t descriptions = -1;  // to print; -1: not given
  int32_t alignments = -1;
};

// Sets what the text has; the rest of the options stays. Null `extras` and `error` are not filled.
bool parse_quorl_options(QUORL_OptionsBlk* options, std::string_view text, std::string* error,
                         OptionTextExtras* extras = nullptr);

}  // namespace quorl

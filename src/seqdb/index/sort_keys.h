// Sorting lines by some of their fields.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace quorl {

// A place in a line: a character of a field, both from 0.
struct SORTPlace {
  int32_t field = -1;  // -1: where the line begins, or ends
  int32_t character = 0;
  bool skip_blanks = false;  // count characters from the first that is no blank
};

struct SORTKey {
  SORTPlace begin = {}, end = {};  // the end is exclusive
  bool numeric = false;
  bool month = false;  // by the names of months, unknown ones first
  bool reverse = false;
  std::optional<std::array<bool, 256>> ignore = {};        // characters that don't count
  std::optional<std::array<uint8_t, 256>> translate = {};  // what characters count as
};

// Below 0, 0 or above, by the first key that differs. Fields are divided by the separator; without
// one, a field is a run of blanks with what follows it.
int compare_by_keys(std::string_view a, std::string_view b, std::span<const SORTKey> keys,
                    char separator);

}  // namespace quorl

// What users type into an alignment editor: numbers, letters with gaps, and where a pattern stands.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorl {

// The number that a text begins with, when it has digits and nothing but digits, blanks and signs;
// 0 when the first sign or blank doesn't lead to it. Nothing for others, and for numbers that are
// too large.
std::optional<int16_t> CCStrToInt(std::string_view text);
std::optional<int32_t> CCStrToLong(std::string_view text);

bool not_empty_string(std::string_view text, size_t count);  // anything among the first `count`?
bool stringhasnocharplus(std::string_view text);             // neither letters nor "-"

// Which characters from..to - 1 are no letters; -1 for `to` is the end of the text.
struct TextGaps {
  enum Kind : uint8_t { kNoGap = 1, kSomeGaps = 2, kNoLetter = 3 } kind = kNoLetter;
  std::vector<bool> is_gap;
};
TextGaps getgapsfromstring(std::string_view text, int32_t from = 0, int32_t to = -1);
bool stringhasnochar(std::string_view text, int32_t from = 0, int32_t to = -1);

// Where a text is most like a pattern. Of equal places the one with more of the pattern wins, then
// the first one.
struct TextMatch {
  int32_t offset = -1;  // -1 for none
  int32_t percent = 0;  // equal characters
};
TextMatch compare_string(std::string_view text, std::string_view pattern);

// Small letters of bases become their partners; others stay.
std::string complement_string(std::string letters);

}  // namespace quorl

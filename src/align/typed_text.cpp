/*
 * Reads numbers and gaps from text, looks for the best place of a pattern and complements bases.
 * Both number conversions share number_of, and both functions with a range share part_of, which
 * clamps it to the text so that they need no checks of their own.
 */
#include "align/typed_text.h"

#include <algorithm>
#include <charconv>

#include "runtime/text/text.h"

namespace quorl {

namespace {

template <class Number>
std::optional<Number> number_of(std::string_view text) {
  const bool has_digit = std::ranges::any_of(text, is_digit);
  if (!has_digit || text.find_first_not_of("0123456789 +-") != text.npos) return std::nullopt;
  // A digit was found above, so there is something behind the blanks.
  text.remove_prefix(text.find_first_not_of(' '));
  // from_chars reads a minus but no plus. The plus goes only in front of a digit, so "+-5" fails
  // to parse and gives 0, while "12 34" gives 12.
  if (text[0] == '+' && text.size() > 1 && is_digit(text[1])) text.remove_prefix(1);
  Number number = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
  if (result.ec == std::errc::result_out_of_range) return std::nullopt;
  return number;
}

std::string_view part_of(std::string_view text, int32_t from, int32_t to) {
  const int32_t length = int32_t(text.size());
  if (to < 0 || to > length) to = length;
  from = std::max(from, 0);
  return from < to ? text.substr(size_t(from), size_t(to - from)) : "";
}

}  // namespace

std::optional<int16_t> CCStrToInt(std::string_view text) { return number_of<int16_t>(text); }
std::optional<int32_t> CCStrToLong(std::string_view text) { return number_of<int32_t>(text); }

bool not_empty_string(std::string_view text, size_t count) {
  return text.substr(0, count).find_first_not_of(' ') != text.npos;
}

bool stringhasnocharplus(std::string_view text) {
  return std::ranges::none_of(text, [](char c) { return is_letter(c) || c == '-'; });
}

TextGaps getgapsfromstring(std::string_view text, int32_t from, int32_t to) {
  TextGaps gaps;
  for (const char c : part_of(text, from, to)) gaps.is_gap.push_back(!is_letter(c));
  const auto letters = std::ranges::count(gaps.is_gap, false);
  // Without letters, as in an empty part, the kind stays kNoLetter.
  if (letters > 0) {
    gaps.kind = size_t(letters) == gaps.is_gap.size() ? TextGaps::kNoGap : TextGaps::kSomeGaps;
  }
  return gaps;
}

bool stringhasnochar(std::string_view text, int32_t from, int32_t to) {
  return std::ranges::none_of(part_of(text, from, to), is_letter);
}

// Near the end of the text only the beginning of the pattern is compared: "acgt" in "ttac" gives
// offset 2 with 100 percent from two characters.
TextMatch compare_string(std::string_view text, std::string_view pattern) {
  TextMatch best;
  size_t most = 0;  // characters compared there
  for (size_t i = 0; i < text.size() && !pattern.empty(); ++i) {
    const size_t count = std::min(text.size() - i, pattern.size());
    int32_t equal = 0;
    for (size_t j = 0; j < count; ++j) equal += text[i + j] == pattern[j];
    const int32_t percent = int32_t(int64_t{equal} * 100 / int64_t(count));
    // The first place is taken even with 0 percent, so the offset is -1 only if the text or the
    // pattern is empty.
    if (best.offset >= 0 && (percent < best.percent || (percent == best.percent && count <= most)))
      continue;
    best = {int32_t(i), percent};
    most = count;
  }
  return best;
}

// The order of the letters stays; this doesn't reverse them.
std::string complement_string(std::string letters) {
  constexpr std::string_view kBases = "acgt", kPartners = "tgca";
  for (char& letter : letters) {
    const size_t base = kBases.find(letter);
    if (base != kBases.npos) letter = kPartners[base];
  }
  return letters;
}

}  // namespace quorl

/*
 * Compares two lines key by key until one key tells them apart. For each key, field_text cuts the
 * same stretch out of both lines, and the key's flags choose whether the stretches are compared as
 * numbers, months or texts. Places are resolved anew for each comparison and nothing is kept
 * between calls. The stretches are views into the lines, so no text is copied.
 */
#include "seqdb/index/sort_keys.h"

#include <algorithm>
#include <cstring>

#include "runtime/text/text.h"

namespace quorl {

namespace {

bool is_blank(char c) { return c == ' ' || c == '\t'; }

void skip_blanks(std::string_view& text) {
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
}

// With a separator, the field goes together with the one separator behind it, so "a,,b" has an
// empty second field. Without one, leading blanks belong to the field and the blanks behind it
// stay for the next.
void skip_field(std::string_view& text, char separator) {
  if (separator) {
    text.remove_prefix(std::min(text.find(separator), text.size()));
    if (!text.empty()) text.remove_prefix(1);
    return;
  }
  skip_blanks(text);
  while (!text.empty() && !is_blank(text.front())) text.remove_prefix(1);
}

// How far into the line a place lies.
size_t offset_of(const SORTPlace& place, std::string_view line, char separator) {
  // For field 1 of "ab  cd" without a separator, the rest is "  cd" and the offset 2, or 4 with
  // skip_blanks. A place behind the end of the line counts as its end.
  std::string_view rest = line;
  for (int32_t i = 0; i < place.field && !rest.empty(); ++i) skip_field(rest, separator);
  if (place.skip_blanks) skip_blanks(rest);
  return std::min(line.size() - rest.size() + size_t(place.character), line.size());
}

std::string_view field_text(const SORTKey& key, std::string_view line, char separator) {
  const size_t begin = key.begin.field < 0 ? 0 : offset_of(key.begin, line, separator);
  const size_t end = key.end.field < 0 ? line.size() : offset_of(key.end, line, separator);
  // An end at or before the beginning gives an empty text, not a failure.
  return begin < end ? line.substr(begin, end - begin) : std::string_view();
}

int sign(int value) { return (value > 0) - (value < 0); }

// A decimal number without leading and trailing zeros.
struct Decimal {
  bool negative = false;
  std::string_view whole, fraction;

  // "-007.50" becomes negative, "7" and "5". Reading stops at the first character that doesn't
  // fit, so a text without digits is zero.
  explicit Decimal(std::string_view text) {
    skip_blanks(text);
    negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    while (text.starts_with('0')) text.remove_prefix(1);
    whole = take_digits(text);
    if (text.starts_with('.')) {
      text.remove_prefix(1);
      fraction = take_digits(text);
      // For a fraction of zeros alone, npos + 1 is 0 and nothing remains.
      fraction = fraction.substr(0, fraction.find_last_not_of('0') + 1);
    }
    // Minus zero equals zero.
    negative &= !whole.empty() || !fraction.empty();
  }

 private:
  static std::string_view take_digits(std::string_view& text) {
    const auto end = std::find_if_not(text.begin(), text.end(), is_digit);
    const std::string_view digits = text.substr(0, end - text.begin());
    text.remove_prefix(digits.size());
    return digits;
  }
};

int compare_numbers(std::string_view a_text, std::string_view b_text) {
  const Decimal a(a_text), b(b_text);
  if (a.negative != b.negative) return a.negative ? -1 : 1;
  // Without leading zeros the longer whole part is the greater, so numbers of any length compare
  // without conversion: 12 comes after 9. Fractions compare as texts: "5" comes after "45", as 0.5
  // is more than 0.45.
  int order = a.whole.size() != b.whole.size() ? (a.whole.size() < b.whole.size() ? -1 : 1)
                                               : sign(a.whole.compare(b.whole));
  if (order == 0) order = sign(a.fraction.compare(b.fraction));
  return a.negative ? -order : order;
}

// 1 to 12, 0 for anything else.
int month_of(std::string_view text) {
  constexpr std::string_view kMonths = "janfebmaraprmayjunjulaugsepoctnovdec";
  if (text.size() < 3) return 0;
  const char name[] = {to_lower(text[0]), to_lower(text[1]), to_lower(text[2])};
  // Steps by whole names, so letters across two names never match. "March" is found at 6 and gives
  // 3.
  for (size_t i = 0; i < kMonths.size(); i += 3) {
    if (kMonths.substr(i, 3) == std::string_view(name, 3)) return int(i / 3) + 1;
  }
  return 0;
}

int compare_texts(std::string_view a, std::string_view b, const SORTKey& key) {
  if (!key.ignore && !key.translate) return sign(a.compare(b));
  // The next character that counts, or -1.
  const auto next = [&key](std::string_view& text) {
    while (!text.empty()) {
      const auto c = uint8_t(text.front());
      text.remove_prefix(1);
      // Whether a character is ignored depends on its own value, not on the translated one.
      if (!key.ignore || !(*key.ignore)[c])
        return key.translate ? int((*key.translate)[c]) : int(c);
    }
    return -1;
  };
  for (;;) {
    const int x = next(a), y = next(b);
    // The end counts as -1, below every character, so a text comes before its continuations. Two
    // ends are equal and finish the loop.
    if (x != y || x < 0) return sign(x - y);
  }
}

}  // namespace

int compare_by_keys(std::string_view a, std::string_view b, std::span<const SORTKey> keys,
                    char separator) {
  for (const SORTKey& key : keys) {
    const std::string_view x = field_text(key, a, separator), y = field_text(key, b, separator);
    // Numeric goes before month; ignore and translate matter only to texts.
    const int order = key.numeric ? compare_numbers(x, y)
                      : key.month ? sign(month_of(x) - month_of(y))
                                  : compare_texts(x, y, key);
    if (order != 0) return key.reverse ? -order : order;
  }
  return 0;
}

}  // namespace quorl

/*
 * Turns scores and other numbers into report text, with the precision chosen by their size. All
 * floating-point output goes through one append function on std::to_chars; padding on the left
 * keeps short numbers in line.
 */
#include "search_api/report/number_format.h"

#include <charconv>
#include <iterator>

namespace quorl {

namespace {

constexpr auto kScientific = std::chars_format::scientific, kFixed = std::chars_format::fixed;

// The same digits as printf's, in a fraction of its time: reports print millions of scores.
void add(std::string& text, double number, std::chars_format format, int decimals) {
  char digits[400];  // enough for every double
  text.append(digits, std::to_chars(digits, std::end(digits), number, format, decimals).ptr);
}

std::string padded(std::string text, size_t width) {
  if (text.size() < width) text.insert(0, width - text.size(), ' ');
  return text;
}

std::string text_of(double number, std::chars_format format, int decimals) {
  std::string text;
  add(text, number, format, decimals);
  return text;
}

std::string format_evalue(double evalue, bool short_exponent) {
  if (evalue < 1e-180) return "0.0";
  if (evalue < 0.0009) {
    const std::string text = text_of(evalue, kScientific, 0);
    // With no decimals the mantissa is a single digit, so dropping one character turns "3e-120"
    // into "e-120".
    return evalue < 1e-99 && short_exponent ? text.substr(1) : text;
  }
  if (evalue < 0.1) return text_of(evalue, kFixed, 3);
  if (evalue < 1) return text_of(evalue, kFixed, 2);
  if (evalue < 10) return text_of(evalue, kFixed, 1);
  return padded(text_of(evalue, kFixed, 0), 5);
}

std::string format_bit_score(double bit_score, bool whole) {
  if (bit_score > 9999) return padded(text_of(bit_score, kScientific, 3), 4);
  // Cut, not rounded: 250.7 gives " 250". Smaller scores are rounded, so 45.26 gives "45.3", or "
  // 45" in whole bits. Those above 9999 are longer than the padding, such as "1.235e+04".
  if (bit_score > 99.9) return padded(std::to_string(int(bit_score)), 4);
  return padded(text_of(bit_score, kFixed, whole ? 0 : 1), 4);
}

}  // namespace

ScoreTexts ScoreAndEvalueToBuffers(double bit_score, double evalue, int flags) {
  return {format_bit_score(bit_score, flags & kWholeBits),
          format_evalue(evalue, flags & kShortExponent)};
}

void add_number(std::string& text, int32_t number) {
  // The longest number, -2147483648, takes 11 characters.
  char digits[12];
  text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

void add_decimals(std::string& text, double number, int decimals) {
  add(text, number, kFixed, decimals);
}

}  // namespace quorl

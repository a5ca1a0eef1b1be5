#include "search_api/report/number_format.h"

#include <cstdio>

namespace quorl {

namespace {

std::string format_evalue(double evalue, bool short_exponent) {
  struct Range {
    double below;
    const char* format;
  };
  constexpr Range kRanges[] = {
      {1e-99, "%2.0e"}, {0.0009, "%3.0e"}, {0.1, "%4.3f"}, {1.0, "%3.2f"}, {10.0, "%2.1f"}};
  if (evalue < 1e-180) return "0.0";
  const char* format = "%5.0f";
  for (const Range& range : kRanges) {
    if (evalue < range.below) {
      format = range.format;
      break;
    }
  }
  char text[64];
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  snprintf(text, sizeof text, format, evalue);
#pragma GCC diagnostic pop
  return evalue < 1e-99 && short_exponent ? text + 1 : text;
}

std::string format_bit_score(double bit_score, bool whole) {
  char text[64];
  if (bit_score > 9999) {
    snprintf(text, sizeof text, "%4.3e", bit_score);
  } else if (bit_score > 99.9) {
    snprintf(text, sizeof text, "%4ld", long(bit_score));
  } else {
    snprintf(text, sizeof text, whole ? "%4.0f" : "%4.1f", bit_score);
  }
  return text;
}

}  // namespace

ScoreTexts ScoreAndEvalueToBuffers(double bit_score, double evalue, int flags) {
  return {format_bit_score(bit_score, flags & kWholeBits),
          format_evalue(evalue, flags & kShortExponent)};
}

}  // namespace quorl

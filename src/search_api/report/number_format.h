// How reports print numbers.
#pragma once

#include <cstdint>
#include <string>

namespace quorl {

enum : int {
  kShortExponent = 1,  // "e-120" for 3e-120
  kWholeBits = 2,      // bit scores below 99.9 without their decimal
};

struct ScoreTexts {
  std::string bit_score, evalue;
};
ScoreTexts ScoreAndEvalueToBuffers(double bit_score, double evalue, int flags);

void add_number(std::string& text, int32_t number);
void add_decimals(std::string& text, double number, int decimals);

}  // namespace quorl

// Statistics of alignments that contain a pattern. Like those of gapped alignments they were
// measured, by matrix and gap costs.
#pragma once

#include <cstdint>
#include <string>

namespace quorl {

struct Quorl_KarlinBlk;

// 0, or -1 for unsupported gap costs and -2 for an unsupported matrix, with a text that says so.
int16_t find_pattern_statistics(const std::string& matrix, int32_t gap_open, int32_t gap_extend,
                                Quorl_KarlinBlk* block, std::string* problem);

}  // namespace quorl

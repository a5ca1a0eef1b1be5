// Hits as records of their ends: a line for each, or a block that lists its stretches without gaps.
#pragma once

#include <string>

namespace quorl {

struct QuorlSearchBlk;

// The records of the subject in hand. The last number of a record is the score, or without gap
// costs the number of differences.
std::string QgreedyPrintEndpoints(const QuorlSearchBlk& search);
std::string QgreedyPrintSegments(const QuorlSearchBlk& search);

}  // namespace quorl

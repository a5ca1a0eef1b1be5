// The program "filter": which stretches of the queries a filter masks.
#pragma once

#include <cstdio>

namespace quorl {

// Lists the first and last positions, from 1, below the name of each nucleotide sequence. 0, or 1
// when an argument is missing.
int QuorlGetMaskingLoc(std::FILE* queries, std::FILE* out, const char* filter);

}  // namespace quorl

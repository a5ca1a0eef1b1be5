// The raw scores that a scan compares with, from what the user asked for in e-values and bits.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSearchBlk;

// Sets the cutoffs and ungapped X-drops of the search's parameters. The X-drops come in bits, the
// subject length is the average one. 1 when the search has no statistics.
int16_t quorl_set_parameters(QuorlSearchBlk* search, double first_xdrop, double second_xdrop,
                             int32_t subject_length, double search_space);

// Sets the cutoffs of linking for a subject of this length, and whether small gaps matter.
void CalculateSecondCutoffScore(QuorlSearchBlk* search, int32_t subject_length);

}  // namespace quorl

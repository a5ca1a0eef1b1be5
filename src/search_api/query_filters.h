// Masks of nucleotide queries that are found before the search: stretches of low complexity, and
// repeats that a search of a repeat database finds.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct SQuorlMessage;
struct SQuorlOptions;

// Masks as QuorlMaskLocToSeqLoc makes them; null when the filter is off. 0 or a status.
int16_t Quorl_FindDustSeqLoc(const SeqLoc* queries, const SQuorlOptions* options,
                             ValNode** masks_out);
int16_t Quorl_FindRepeatFilterSeqLoc(const SeqLoc* queries, const char* filter, ValNode** masks_out,
                                     SQuorlMessage** messages_out);

}  // namespace quorl

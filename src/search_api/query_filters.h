// Masks of nucleotide queries that are found before the search: stretches of low complexity, and
// repeats that a search of a repeat database finds.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct QuorlQueryInfo;
struct QuorlSequenceBlk;
struct SQuorlMessage;
struct SQuorlOptions;

// Masks as QuorlMaskLocToSeqLoc makes them; null when the filter is off. The residues of the
// queries are set up already for the first one; the other gives 0 or a status.
ValNode* Quorl_FindDustSeqLoc(const SeqLoc* queries, const QuorlSequenceBlk* query,
                              const QuorlQueryInfo* info, const SQuorlOptions* options);
int16_t Quorl_FindRepeatFilterSeqLoc(const SeqLoc* queries, const char* filter, ValNode** masks_out,
                                     SQuorlMessage** messages_out);

}  // namespace quorl

// Identical pairs of an alignment, counted on the letters that were searched.
#pragma once

#include <cstdint>

#include "legacy_engine/core/edit_script.h"

namespace quorl {

// Of a run of pairs.
int32_t QgreedyGetNumIdentical(const uint8_t* query, const uint8_t* subject, int32_t length);

struct AlignedPairs {
  int32_t identical = 0;
  int32_t length = 0;  // columns, gaps included
};

// Both sequences begin with the alignment's first letters.
AlignedPairs QuorlHSPGetNumIdentical(const uint8_t* query, const uint8_t* subject,
                                     const GapXEditBlock& alignment);
// Of a protein and the interleaved frames of a strand.
AlignedPairs OOFQuorlHSPGetNumIdentical(const uint8_t* protein, const uint8_t* frames,
                                        const GapXEditBlock& alignment);

}  // namespace quorl

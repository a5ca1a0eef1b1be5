// Writes the part of a record that tells of one of its sequences.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// What is written. When the sequence is in no such set, the next smaller choice is taken.
enum ExcerptLevel : int16_t {
  EXCERPT_RECORD = 0,
  EXCERPT_SEQUENCE = 1,
  EXCERPT_SEGMENTED_SET = 2,
  EXCERPT_NUC_PROT_SET = 3,
  EXCERPT_PUB_SET = 4,
};

// Writes an entry of the record with what applies to it from outside: descriptors of the sets
// around it, features of the sequence that stand elsewhere, and the feature that it is the product
// of. False when the record or the sequence isn't there, or it could not be written.
bool SeqEntryAsnOut(SeqEntry* entry, const SeqId* sequence, int16_t level, AsnIo* out);

}  // namespace quorl

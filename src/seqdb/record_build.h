// The part of a sequence's record that is quick to make.
#pragma once

#include <cstdint>

#include "seqdb/reader.h"

namespace quorl {

// Fills in all but the residues and the stored definition lines. `length` is that of the sequence.
// False after a message when its identifiers and title can't be read.
bool describe_sequence(Bioseq* sequence, const ReadDBFILE* volume, int32_t oid, int32_t length,
                       bool keep_separators);

}  // namespace quorl

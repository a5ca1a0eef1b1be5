// The record of a sequence, and the part of it that is quick to make.
#pragma once

#include <cstdint>

#include "seqdb/reader.h"

namespace quorl {

// Fills in all but the residues and the stored definition lines. `length` is that of the sequence.
// False after a message when its identifiers and title can't be read.
bool describe_sequence(Bioseq* sequence, const ReadDBFILE* volume, int32_t oid, int32_t length,
                       bool keep_separators);
// Fills in everything, as readdb_get_bioseq_ex does. False when the sequence can't be read.
bool build_sequence(Bioseq* sequence, const ReadDBFILE* reader, int32_t oid, bool keep_separators,
                    bool with_residues);

}  // namespace quorl

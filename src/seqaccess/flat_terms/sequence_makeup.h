// What a sequence is put together from, as reports distinguish it.
#pragma once

#include "objects/forward.h"

namespace quorl {

bool DeltaLitOnly(const Bioseq* sequence);  // a delta sequence that holds all its residues
// The set with the parts of a segmented sequence; null when they don't stand beside it.
const BioseqSet* GetSegParts(const Bioseq* sequence);
bool SegHasParts(const Bioseq* sequence);
// Is it made of sequences that stand elsewhere?
bool IsContigRecord(const Bioseq* sequence);

}  // namespace quorl

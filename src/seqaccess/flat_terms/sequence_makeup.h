// What a sequence is put together from, as reports distinguish it.
#pragma once

#include "objects/forward.h"

namespace quorl {

bool DeltaLitOnly(const Bioseq* sequence);  // a delta sequence that holds all its residues
bool SegHasParts(const Bioseq* sequence);   // a segmented sequence whose parts are in its entry
// Is it made of sequences that stand elsewhere?
bool IsContigRecord(const Bioseq* sequence);

}  // namespace quorl

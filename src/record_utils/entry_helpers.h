// Small questions about entries and identifiers that many modules ask.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The identifier that a user wrote: FASTA identifier text, or a bare name, which becomes a local
// one. Null for no text and for text that doesn't parse.
SeqId* MakeSeqID(const char* text);

SeqEntry* GetTopSeqEntryForEntityID(uint16_t entity);
// The outermost entry that belongs with the sequence: its nucleotide-protein or segmented set.
SeqEntry* GetBestTopParentForData(uint16_t entity, Bioseq* sequence);

// Orders list nodes by their integer, for ValNodeSort.
int SortByIntvalue(ValNode* const* a, ValNode* const* b);

}  // namespace quorl

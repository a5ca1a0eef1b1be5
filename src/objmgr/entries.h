// From sequences, entities and pointers to the entries that hold them.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct IndexBlock;

SeqEntry* SeqEntryFind(const SeqId* id);  // the top entry that holds the sequence
SeqEntry* SeqMgrGetSeqEntryForData(const void* data);
SeqEntry* SeqMgrGetSeqEntryForEntityID(uint16_t entity);
SeqEntry* GetTopSeqEntryForEntityID(uint16_t entity);  // of a submission: the first of its entries
std::vector<SeqEntry*> top_entries(uint16_t entity);   // of a submission: all of them
// The entry at the top that holds a sequence or set, be it a later one of a submission.
SeqEntry* top_entry_of(const void* record);
// The set right around a sequence or set; null for none.
BioseqSet* set_around(const IndexBlock& index);
// The outermost entry that belongs with the sequence: its nucleotide-protein or segmented set.
SeqEntry* GetBestTopParentForData(uint16_t entity, Bioseq* sequence);
uint16_t SeqMgrGetEntityIDForSeqEntry(const SeqEntry* entry);
// Wraps a sequence that stands alone in a new entry, and registers both.
SeqEntry* new_entry_of(Bioseq* sequence);
// Records wrappers and parents of a whole tree that was put together by hand.
bool SeqMgrLinkSeqEntry(SeqEntry* entry, uint16_t parent_type, void* parent);

}  // namespace quorl

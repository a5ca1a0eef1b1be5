// Gives a sequence another identifier, wherever a record names it.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Puts a copy in the place of an identifier in a list, which the link leads to.
void SeqIdReplaceID(SeqId** link, const SeqId* id);

// In the identifiers of alignments: the first row of the sequence in each. Gives the list.
SeqAlign* SeqAlignReplaceId(const SeqId* old_id, const SeqId* new_id, SeqAlign* aligns);
// Puts accessions in the place of kx numbers, where these are known.
void SAM_ReplaceGI(SeqAlign* aligns);

// In the location, product, anticodon and code breaks of a feature that name one of the old ones.
void ReplaceSeqIdWithSeqIdInFeat(const SeqId* old_ids, const SeqId* new_id, SeqFeat* feature);
// In the locations of all features of feature tables, whatever they name.
void SeqAnnotReplaceID(SeqAnnot* annotations, const SeqId* new_id);
// In one identifier of a sequence, and in the features and graphs of the entry.
void ReplaceSeqIdWithSeqId(const SeqId* old_id, const SeqId* new_id, SeqEntry* entry);
// In place of all identifiers of a sequence, and in the features of its record. Gives the sequence.
Bioseq* BioseqReplaceID(Bioseq* sequence, const SeqId* new_id);
// Gives the nucleotide sequence that `id` names, if the entry has it, a new local identifier.
SeqEntry* SeqEntryReplaceSeqID(SeqEntry* entry, const SeqId* id);

}  // namespace quorl

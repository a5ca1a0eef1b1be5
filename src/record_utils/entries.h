// Sequences and what stands around them: nucleotides with their proteins, transcripts with their
// genome.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The loaded sequence of a location, unless it belongs to another entity (0: any may be). For a
// location on several: the nucleotide sequence that the first part belongs with, else that part's.
Bioseq* GetBioseqGivenSeqLoc(const SeqLoc* location, uint16_t entity);

// Is it a transcript, held by a set of a genome and its products?
bool IsmRNASequenceInGenProdSet(Bioseq* sequence);
// The features of an entry, but for those that lie on such a transcript.
int32_t VisitGenProdSetFeatures(SeqEntry* entry, void* data, void (*visit)(SeqFeat*, void*));

// The last position of a sequence; -1 when it has none, or its length is unknown.
int32_t last_position(const Bioseq* sequence);

// The first descriptor of a kind (DESCR_...) that applies to the sequence, and its record; null for
// none.
SeqDescr* first_descriptor(Bioseq* sequence, uint8_t kind);
template <class Record>
Record* first_record(Bioseq* sequence, uint8_t kind) {
  const SeqDescr* descriptor = first_descriptor(sequence, kind);
  return descriptor ? record_of<Record>(descriptor) : nullptr;
}

// The first member of a nucleotide-protein or segmented set, which speaks for all; null for others.
Bioseq* GetRepresentativeBioseqFromBioseqSet(BioseqSet* set);

}  // namespace quorl

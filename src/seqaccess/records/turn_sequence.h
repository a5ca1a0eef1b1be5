// Turning stored sequences round, in place: their order, their strand, or both.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// Residue data of an alphabet (SEQCODE_...). False, after a message, for what can't be turned:
// profiles, and complements of amino acids.
bool ReverseSeqData(uint8_t alphabet, int32_t length, ByteStore* data);
bool ComplementSeqData(uint8_t alphabet, int32_t length, ByteStore* data);

// The residues of a sequence that has them all itself, maybe with gaps between. Features and
// alignments are the caller's.
bool BioseqReverse(Bioseq* sequence);
bool BioseqComplement(Bioseq* sequence);
bool BioseqRevComp(Bioseq* sequence);  // a protein is reversed, and then refused

// A sequence that is put together from others: the parts in reverse order, each on its other
// strand. Its history goes, since it told of the old order. False, and nothing is changed, when
// residues stand between the parts.
bool ContigRevComp(Bioseq* sequence);

// A number that equal residues share, however they are stored; 0 when there are none.
uint32_t BioseqHash(Bioseq* sequence);

}  // namespace quorl

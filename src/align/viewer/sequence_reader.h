// Reads stretches of a sequence one after the other, without finding and opening it each time.
#pragma once

#include <cstdint>
#include <vector>

#include "seqaccess/residues/seq_port.h"

namespace quorl {

// Over the whole sequence: the letters of a nucleotide on one strand, or the standard codes of a
// protein. Null after a message.
SeqPort* OVR_OpenBspFullSeqPort(Bioseq* sequence, uint8_t strand);

// Positions from..to (inclusive), as the port's strand reads them; 0 for what has no residue. Empty
// outside of the sequence.
std::vector<uint8_t> OVR_ReadSeqGivenSpp(SeqPort* port, int32_t from, int32_t to);

}  // namespace quorl

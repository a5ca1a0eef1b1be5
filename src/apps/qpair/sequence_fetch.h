// Sequences that the command line names by accession or kx number.
#pragma once

#include "objects/forward.h"

namespace quorl {

// An entry with a copy of the sequence, from the local databases "prot_dbs" and "nucl_dbs" or, what
// these don't have, from the remote service. Null after a message, also when the sequence is of the
// other kind.
SeqEntry* BioseqFromAccession(const char* name, bool is_nucleotide);

}  // namespace quorl

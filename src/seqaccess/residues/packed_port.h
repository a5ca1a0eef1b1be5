// Nucleotides that a port reads, in the two-bit form of databases.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "objects/residue_codes.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"

namespace quorl {

struct SeqPort;

struct SPCompress {
  Owned<ByteStore, Qel_BSFree> buffer;
  uint8_t type = SEQCODE_ZORV2NA;  // SEQCODE_ZORV4NA when it is unpacked
  int32_t residues = 0;            // known when it is unpacked
  Owned<uint32_t> ambiguities;     // null when there are none
};

// What is left to read in a port of four-bit values. Without a buffer for any other port, and when
// the port gives a value that is no residue.
SPCompress SPCompressDNA(SeqPort* port);
// Back to four bits a residue, with the ambiguous ones. False when there is nothing packed.
bool SPRebuildDNA(SPCompress* packed);

}  // namespace quorl

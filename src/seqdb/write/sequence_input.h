// From sequence records and FASTA files into a database.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "seqdb/write/writer.h"

namespace quorl {

// Adds every sequence of an entry that is of the database's kind. Those of length 0 are left out
// with a warning. One whose residues can't be read, or aren't as many as its record states, is a
// failure.
SDMStatus SDMAddSeqEntry(SDMWriter* writer, SeqEntry* entry);

// What SDMAddFasta and FastaToQuorlDB give.
enum SDMInputStatus : int32_t {
  kInputDone = 0,
  kInputNotAdded = 1,  // a sequence could not be added
  kInputNoWriter = 2,  // the database could not be begun
  kInputNotOpened = 3,
  kInputNoSequence = 4,  // something else than sequences
  kInputNotClosed = 9,   // the database could not be completed
};
// Adds the sequences of a FASTA file. One without residues ends the work, unless it may be left
// out.
SDMInputStatus SDMAddFasta(SDMWriter* writer, const char* path, bool skip_empty);
// Makes a database of the FASTA file that the options name, without its empty sequences.
SDMInputStatus FastaToQuorlDB(SDMOptions* options);

}  // namespace quorl

// The two sequences of the command line, read or fetched, and the parts of them that are compared.
#pragma once

#include <cstdint>

#include "objects/entry.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct PairInput {
  // Each entry holds one sequence. That of the second one, when it was read from a file, has its
  // title for an identifier, so that reports show it.
  Owned<SeqEntry, SeqEntryFree> first_entry, second_entry;
  Bioseq *first = nullptr, *second = nullptr;
  Owned<SeqLoc, SeqLocSetFree> lower_case;  // letters of the first sequence; null for none

  Owned<SeqLoc, SeqLocFree> first_part, second_part;
};

// False after a message when one of them can't be had.
bool QPAIR_GetSequences(bool first_is_nucleotide, bool second_is_nucleotide, PairInput* input);
// The parts that -I, -J and the strand select.
bool QPAIR_MakeSeqLoc(uint8_t strand, PairInput* input);

}  // namespace quorl

// Low-complexity filtering by an external program, "seg" in the directory that QUORLFILTER names.
// It gets a FASTA file and writes the sequence with its masked residues changed.
#pragma once

#include <cstdint>
#include <span>

#include "objects/forward.h"

namespace quorl {

// What the program changes of a protein, as a chain of intervals, or null. The options are words
// that the program gets as they are.
SeqLoc* BioseqSegEx(const Bioseq* protein, const char* options);
SeqLoc* SeqLocSegEx(const SeqLoc* location, const char* options);  // of its whole sequence

// Puts the program's residues, as zorvstdaa codes, in the place of those given. False when the
// program failed.
bool FilterWithSeg(std::span<uint8_t> residues, uint8_t code);

}  // namespace quorl

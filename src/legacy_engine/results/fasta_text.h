// Small helps for those who show results beside FASTA texts.
#pragma once

#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// Whether the first sequence of a FASTA text looks like nucleotides, by its first letters.
bool FastaCheckDna(std::string_view text);

// All identifiers of a sequence with its title right behind them, in up to 255 characters. Of those
// that begin with a local one only what follows from a kx number on is there. Empty for a sequence
// without identifiers.
std::string getFastaStyleTitle(const Bioseq* sequence);

}  // namespace quorl

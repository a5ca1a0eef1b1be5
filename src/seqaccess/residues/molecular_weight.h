// The weight of a protein molecule, from its amino acids.
#pragma once

#include <string_view>

#include "objects/forward.h"

namespace quorl {

// In daltons, with the water at the ends. "*" and "-" weigh nothing; -1 when a letter stands for
// more than one amino acid, or for none.
double MolWtForStr(std::string_view letters);
double MolWtForLoc(const SeqLoc* location);
double MolWtForBsp(Bioseq* protein);  // -1 for other molecules

}  // namespace quorl

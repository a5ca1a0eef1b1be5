// Genetic codes, as messages need them.
#pragma once

#include <string>

#include "objects/forward.h"

namespace quorl {

const char* genetic_code_letters(int id);  // amino acids of the 64 codons; null for an unknown code
// The code's first name: "Standard", "Vertebrate Mitochondrial", "Bacterial, etc."; "?" for none.
std::string genetic_code_name(int id);
// The number that a coding region gives, by its name if need be; 0 for none.
int genetic_code_of(const GeneticCode* code);

}  // namespace quorl

// Names of genes and products.
#pragma once

#include "validator/state.h"

namespace quorl {

void check_gene(ValidStruct* state, const SeqFeat* feature);
void check_protein(ValidStruct* state, const SeqFeat* feature);
// Characters that a name shouldn't hold, or end in. `what` begins the message: "Gene locus".
void check_characters(ValidStruct* state, const char* what, const char* name);
// Also of a qualifier. A replaced number is told in the given words.
void check_ec_number(ValidStruct* state, const char* number, const char* replaced);

}  // namespace quorl

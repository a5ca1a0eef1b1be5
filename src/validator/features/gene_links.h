// Features and their genes: does what a feature says of its gene fit the gene that it lies on?
#pragma once

#include "validator/state.h"

namespace quorl {

void check_gene_link(ValidStruct* state, const SeqFeat* feature);

}  // namespace quorl

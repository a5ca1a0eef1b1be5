// Coding regions: their products, genetic code, genes and mRNAs.
#pragma once

#include "validator/state.h"

namespace quorl {

void check_coding_region(ValidStruct* state, const SeqFeat* feature);

// These serve mRNAs, too.
void CheckForBadGeneOverlap(ValidStruct* state, const SeqFeat* feature);
void CheckForCommonMRNAProduct(ValidStruct* state, const SeqFeat* feature);
void check_identifier_qualifiers(ValidStruct* state, const SeqFeat* feature, const char* kind);

}  // namespace quorl

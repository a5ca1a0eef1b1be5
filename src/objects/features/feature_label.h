// Short texts for features, as lists, reports and messages show them.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Kind 0: "Gene"; 1: "abc", or the type without content; 2: "Gene: abc"; others: "abc".
int16_t FeatDefLabel(const SeqFeat*, char* buffer, int16_t length, uint8_t kind);
const char* FeatDefTypeLabel(const SeqFeat*);  // null when the feature has no definition
// "Ala" for the amino acid that a transfer RNA carries; null for none.
const char* amino_acid_symbol(const TrnaExt& trna);

}  // namespace quorl

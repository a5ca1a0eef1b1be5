// The codons that a transfer RNA recognises, as people read them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct TrnaExt;

// "CUN, UUR" for the six codons of leucine: codons that differ in their third letter only are one.
// Writes as many as fit into the buffer, which has at least 25 bytes, and gives the number of
// single codons.
int16_t ComposeCodonsRecognizedString(const TrnaExt* trna, char* buffer, size_t size);

}  // namespace quorl

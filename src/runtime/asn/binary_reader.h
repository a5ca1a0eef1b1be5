// Reads values in binary form (BER): tag, length and content, with a tag of their own around the
// elements of structures. Reached through element_io.h.
#pragma once

#include <vector>

#include "runtime/types.h"

namespace quorl {

AsnType* AsnBinReadId(AsnIo* stream, AsnType* type);
int AsnBinReadVal(AsnIo* stream, AsnType* type, DataValue* value);

// Reads on in a list behind one of its elements, an INTEGER or REAL, as long as others like it lie
// in the buffer. What is left, also all that is wrong, is for the functions above.
void AsnBinReadNumbers(AsnIo* stream, std::vector<double>* numbers);

}  // namespace quorl

// Writes values in binary form (BER): explicit tags around the elements of structures, indefinite
// lengths for all that contains other values, definite ones for the rest. Reached through
// element_io.h.
#pragma once

#include "runtime/types.h"

namespace quorl {

bool AsnBinWrite(AsnIo* stream, AsnType* type, const DataValue* value);

}  // namespace quorl

// Reads values in binary form (BER): tag, length and content, with a tag of their own around the
// elements of structures. Reached through element_io.h.
#pragma once

#include "runtime/types.h"

namespace quorl {

AsnType* AsnBinReadId(AsnIo* stream, AsnType* type);
int AsnBinReadVal(AsnIo* stream, AsnType* type, DataValue* value);

}  // namespace quorl

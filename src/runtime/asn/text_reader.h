// Reads values in value notation, the text form of ASN.1. Reached through element_io.h.
#pragma once

#include "runtime/types.h"

namespace quorl {

AsnType* AsnTxtReadId(AsnIo* stream, AsnModule* modules, AsnType* type);
int AsnTxtReadVal(AsnIo* stream, AsnType* type, DataValue* value);

}  // namespace quorl

// Prints type trees as ASN.1 module text, and as a dump for debugging.
#pragma once

#include <cstdio>
#include <vector>

#include "runtime/types.h"

namespace quorl {

void AsnPrintModule(AsnModule* module, AsnIo* stream);
void AsnPrintType(AsnType* type, AsnIo* stream);  // what stands behind "::="

// Classes of the options that hint at how a type is to be printed (AsnType::annotations).
inline constexpr int16_t kAsnOrderHint = -10;    // int_value: the type's place in the module
inline constexpr int16_t kAsnCommentHint = -12;  // pointer_value: a text for the DTD

// The types of a module that have an order hint, in that order.
std::vector<AsnType*> asn_types_in_hinted_order(AsnModule* module);

// The dump of a module shows just those types.
void AsnPrintTreeModule(AsnModule* module, FILE* file);
void AsnPrintTreeType(int depth, AsnType* type, const char* label, FILE* file);

}  // namespace quorl

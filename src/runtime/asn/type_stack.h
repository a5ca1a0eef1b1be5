// The structures that are open on a stream, and the check that an element may be written now.
#pragma once

#include <string>

#include "runtime/asn/stream_errors.h"
#include "runtime/types.h"

namespace quorl {

// Opens the current element as a level, or closes the innermost level and every CHOICE that ends
// with it. False, with a message, when the nesting is too deep.
bool AsnTypeSetIndent(bool push, AsnIo* stream);

// The path to the current element for messages, such as "Seq-loc.mix.E.<int>".
std::string AsnTypeDumpStack(const AsnIo* stream);

// May `type` be written next? If so it becomes the current element.
bool AsnTypeValidateOut(AsnIo* stream, AsnType* type, const DataValue* value);

// Reports that a type comes down to no built-in type, mostly because an import is open.
AsnFailure asn_report_open_type(AsnIo* stream, const AsnType* type);

// May `element` follow `current` (null: the start) in a SEQUENCE? It must stand behind it, with
// nothing but optional and defaulted elements between. A null `element` is the end. If not, the
// reason is reported.
bool asn_check_order(AsnIo* stream, AsnType* sequence, const AsnType* current,
                     const AsnType* element);

}  // namespace quorl

// Writes values as XML, one element for each, through the lines of text_writer.h.
#pragma once

#include <string_view>

#include "runtime/asn/text_writer.h"
#include "runtime/types.h"

namespace quorl {

// Writes a value that AsnTypeValidateOut has accepted. `is_first` is true for the first one of the
// document.
bool asn_write_xml(AsnIo* stream, AsnType* type, int16_t kind, const DataValue* value,
                   AsnStreamFunc stream_func, bool is_first);

void asn_print_escaped(AsnIo* stream, std::string_view text);

}  // namespace quorl

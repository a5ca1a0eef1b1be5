// Writes values in value notation, the text form of ASN.1, and through the same lines as XML.
// Reached through element_io.h.
#pragma once

#include <cstdint>
#include <string_view>

#include "runtime/types.h"

namespace quorl {

using AsnStreamFunc = bool (*)(void* pointer, AsnIo* stream);

bool AsnTxtWrite(AsnIo* stream, AsnType* type, const DataValue* value);
// With `stream_func` the content of a string is what that function prints.
bool AsnTxtWriteEx(AsnIo* stream, AsnType* type, const DataValue* value, AsnStreamFunc stream_func);

// Prints text into the string value that is being written, escaped, long lines broken between
// words.
bool AsnPrintString(const char* text, AsnIo* stream);

// The pieces of a line. On a stream without output they print nothing.
void AsnPrintChar(char c, AsnIo* stream);
void AsnPrintCharBlock(std::string_view text, AsnIo* stream);  // on a new line if it must
void AsnPrintInteger(int64_t number, AsnIo* stream);
void AsnPrintIndent(bool increase, AsnIo* stream);
void AsnPrintNewLine(AsnIo* stream);  // ends a line, with a comma if more follows at its level

// What both forms have in common.
AsnType* asn_shown_type(AsnType* type);  // the defined type that names a top-level value
const char* asn_value_name(AsnType* type, int32_t number);  // of a named value, or null
bool asn_print_content(AsnIo* stream, int16_t kind, const DataValue* value,
                       AsnStreamFunc stream_func);  // of a string, StringStore or OCTET STRING

}  // namespace quorl

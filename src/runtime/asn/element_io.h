// Reading and writing the elements of a record, whatever the encoding of the stream.
//
// All record readers and writers of the data model stand on these calls. Reading goes in steps of
// two: which element comes next, then its value. A structure has a value at its start and one at
// its end, a CHOICE has one before the chosen alternative:
//
//   AsnReadVal(in, type, nullptr);                            // start
//   while (AsnType* id = AsnReadId(in, modules, type)) {      // null: an error has been reported
//     if (id == type) return AsnReadVal(in, type, nullptr);   // end
//     AsnReadVal(in, id, &value);
//   }
#pragma once

#include <cstdint>

#include "runtime/asn/type_tree.h"
#include "runtime/types.h"

namespace quorl {

// The next element, or the enclosing `type` itself at its end. At the top level `type` is the type
// that is expected; without it any type of `modules` is taken on a text stream. Null at the end of
// the input and after an error.
AsnType* AsnReadId(AsnIo* stream, AsnModule* modules, AsnType* type);

// The value of the element just identified; the caller owns what it points to. Without `value` the
// value is read past. Gives kAsnStart or kAsnEnd for a structure, 1 for other values, 0 or less on
// an error.
int AsnReadVal(AsnIo* stream, AsnType* type, DataValue* value);

// Reads past the whole value of the element just identified, with all that is in it.
bool AsnSkipValue(AsnIo* stream, AsnType* type);

bool AsnWrite(AsnIo* stream, AsnType* type, const DataValue* value);

// Writes a string element whose content `stream_func` produces, from the value's pointer, with
// AsnPrintString (text_writer.h). Text and XML only.
bool AsnWriteEx(AsnIo* stream, AsnType* type, const DataValue* value,
                bool (*stream_func)(void* pointer, AsnIo* stream));

// The start and the end of a SEQUENCE, SET, SEQUENCE OF or SET OF. `record` and `choice` are shown
// to explore callbacks (explore.h).
bool AsnOpenStruct(AsnIo* stream, AsnType* type, const void* record);
bool AsnCloseStruct(AsnIo* stream, AsnType* type, const void* record);
// What precedes the chosen alternative of a CHOICE. `record` may be null.
bool AsnWriteChoice(AsnIo* stream, AsnType* type, int16_t choice, const void* record);

int16_t AsnGetLevel(const AsnIo* stream);  // how many structures are open

// Reports that a writer was given no record. `node` is the type that it was to write, or null.
void AsnNullValueMsg(AsnIo* stream, const AsnType* node);

}  // namespace quorl

// Callbacks on chosen elements while values pass through a stream, to pick pieces out of records
// without a reader of one's own.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/asn/stream_copy.h"
#include "runtime/types.h"

namespace quorl {

// What a callback gets to see.
struct AsnExpOptContext {
  AsnIo* stream;
  AsnType* type;           // of the value that passes
  const DataValue* value;  // null when the value is read past
  int16_t choice;          // the choice number while a CHOICE is written, else kAsnNoChoice
  const void* record;      // the one whose structure is being opened or closed, or that chooses
  void* user_data;
};
inline constexpr int16_t kAsnNoChoice = -32768;

using AsnExpOptCallback = void (*)(AsnExpOptContext* context);

struct AsnExpOpt {
  int16_t path_length;   // 0: every type
  AsnType** path_types;  // owned
  void* user_data;
  AsnExpOptCallback callback;
  AsnExpOpt* next;
};

// Calls back for each element of the path (type_path.h), before it is written or after it is read;
// without a path for every element. Null if there is no such path.
AsnExpOpt* AsnExpOptNew(AsnIo* stream, const char* path, void* user_data,
                        AsnExpOptCallback callback);
// Removes one option, or all for null. Gives null.
AsnExpOpt* AsnExpOptFree(AsnIo* stream, AsnExpOpt* option);

// Calls back for a value that is about to be written. The streams do this themselves.
void AsnCheckExpOpt(AsnIo* stream, AsnType* type, const DataValue* value);

// The two halves of that, between which a value can be read.
std::vector<const AsnExpOpt*> asn_matching_options(const AsnIo* stream, AsnType* type, bool is_end);
void asn_call_options(AsnIo* stream, const std::vector<const AsnExpOpt*>& options, AsnType* type,
                      const DataValue* value);

// The record of the n-th structure (from 1) of that path inside a record, or null.
const void* asn_nth_piece(AsnPass write, const char* path, int n);
template <class T>
const void* AsnFindNthPieceOfObject(AsnWriter<T> writer, const T* record, const char* path, int n) {
  return asn_nth_piece([&](AsnIo* out) { return writer(record, out, nullptr); }, path, n);
}

}  // namespace quorl

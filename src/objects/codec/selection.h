// What SeqEntryAsnGet tells the readers of sequences and sets through options of the stream: that
// only what surrounds one sequence is wanted.
#pragma once

#include "objects/forward.h"
#include "runtime/asn/stream.h"

namespace quorl {

// Options that the records know; the type says which.
inline constexpr int16_t kSetOptions = -3;
inline constexpr int16_t kSequenceOptions = -4;
inline constexpr int16_t kMatrixOptions = -5;
enum : int16_t {
  kFindOne = 1,           // of both classes: SetSelection and SequenceSelection
  kExtraDescriptors = 2,  // list nodes that point to descriptors
  kExtraFeatures = 3,     // list nodes that point to features
  kMoreFeatures = 4,      // the same, for the feature table that is being written
  kPssmNumbers = 5,       // PssmNumbers that take the place of lists
};

struct SequenceSelection {
  SeqId* wanted;
  bool found;
  bool skip_rest;  // other sequences are not needed at all
};

struct SetSelection {
  SeqId* wanted;
  int16_t retcode;  // GET_...
  bool in_set;      // inside a set of the wanted class
  uint8_t state;    // kSearching ...
};
enum : uint8_t { kSearching = 0, kFoundInOtherSet = 1, kSetChosen = 2 };

// The option's value, or null.
template <class T>
T* option_of(const AsnIo* stream, int16_t option_class, int16_t type) {
  const AsnOption* option = AsnIoOptionGet(stream, option_class, type, nullptr);
  return option ? static_cast<T*>(option->data.pointer_value) : nullptr;
}

// The reader of sets that obeys the selection (entry_selection.cpp).
BioseqSet* read_selected_set(AsnIo* in, AsnType* type, SetSelection& selection);

}  // namespace quorl

// Deep copies, comparisons and hashes of any record, by way of its binary form.
//
// The binary form keeps six digits of a real number and leaves out what the record's writer leaves
// out. Copies do the same.
#pragma once

#include <cstdint>

#include "runtime/types.h"

namespace quorl {

// The functions that every record has, such as SeqIntAsnRead and SeqIntAsnWrite.
template <class T>
using AsnReader = T* (*)(AsnIo*, AsnType*);
template <class T>
using AsnWriter = bool (*)(const T*, AsnIo*, AsnType*);

// Refers to a function, mostly a lambda, that reads or writes one record of any type on a stream.
class AsnPass {
 public:
  template <class Function>
  AsnPass(const Function& function)
      : function_(&function), call_([](const void* called, AsnIo* stream) -> bool {
          return (*static_cast<const Function*>(called))(stream);
        }) {}
  bool operator()(AsnIo* stream) const { return call_(function_, stream); }

 private:
  const void* function_;
  bool (*call_)(const void*, AsnIo*);
};

// The untyped halves of the functions below.
bool asn_copy_in_memory(AsnPass write, AsnPass read);
bool asn_copy_in_file(AsnPass write, AsnPass read);
bool asn_same_binary(AsnPass write_a, AsnPass write_b);
uint32_t asn_hash_binary(AsnPass write);

// A new copy of the record, or null.
template <class T>
T* AsnIoMemCopy(const T* object, AsnReader<T> reader, AsnWriter<T> writer) {
  T* copy = nullptr;
  if (object && reader && writer) {
    asn_copy_in_memory([&](AsnIo* out) { return writer(object, out, nullptr); },
                       [&](AsnIo* in) { return (copy = reader(in, nullptr)) != nullptr; });
  }
  return copy;
}

// The same through a temporary file, for records too large to stand in memory a third time.
template <class T>
T* AsnIoCopy(const T* object, AsnReader<T> reader, AsnWriter<T> writer) {
  T* copy = nullptr;
  if (object && reader && writer) {
    asn_copy_in_file([&](AsnIo* out) { return writer(object, out, nullptr); },
                     [&](AsnIo* in) { return (copy = reader(in, nullptr)) != nullptr; });
  }
  return copy;
}

// Do both records have the same binary form? What `a` has beyond the end of `b` does not count.
template <class T>
bool AsnIoMemComp(const T* a, const T* b, AsnWriter<T> writer) {
  return a && b && writer &&
         asn_same_binary([&](AsnIo* out) { return writer(a, out, nullptr); },
                         [&](AsnIo* out) { return writer(b, out, nullptr); });
}

// A hash of the record's binary form; 0 for null.
template <class T>
uint32_t AsnIoHash(const T* object, AsnWriter<T> writer) {
  if (!object || !writer) return 0;
  return asn_hash_binary([&](AsnIo* out) { return writer(object, out, nullptr); });
}

}  // namespace quorl

// How the core engine makes and frees its plain records: the standard allocator, so that whoever
// holds a record may free it. A failed allocation throws std::bad_alloc; the search drivers turn
// that into their out-of-memory status, and no other code tests for it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "runtime/huge_pages.h"

namespace quorl {

// A cleared array of `count` plain elements; null for none.
template <class T>
T* core_array(size_t count) {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);
  if (count == 0) return nullptr;
  void* block = std::calloc(count, sizeof(T));
  if (!block) throw std::bad_alloc();
  return static_cast<T*>(block);
}

// A new record with every field zero.
template <class T>
T* core_new() {
  return core_array<T>(1);
}

// The same array with room for `count` elements; new elements are not cleared.
template <class T>
T* core_resize(T* array, size_t count) {
  static_assert(std::is_trivially_copyable_v<T>);
  void* block = std::realloc(static_cast<void*>(array), count * sizeof(T));
  if (!block) throw std::bad_alloc();
  return static_cast<T*>(block);
}

// A copy of `count` elements; null when there are none.
template <class T>
T* core_copy(const T* from, size_t count) {
  if (!from || count == 0) return nullptr;
  T* copy = core_array<T>(count);
  std::memcpy(static_cast<void*>(copy), from, count * sizeof(T));
  return copy;
}

inline char* core_text(const char* text) {
  return text ? core_copy(text, std::strlen(text) + 1) : nullptr;
}

// Frees what the pointer at `address` holds and clears that pointer.
template <class T>
void __sfree(T** address) {
  std::free(const_cast<std::remove_const_t<T>*>(*address));
  *address = nullptr;
}

// For vectors whose new elements are not cleared, so that the threads that fill them share the
// work.
template <class T>
struct Uncleared : std::allocator<T> {
  template <class Other>
  struct rebind {
    using other = Uncleared<Other>;
  };
  void construct(T* place) { ::new (static_cast<void*>(place)) T; }
  template <class... Values>
  void construct(T* place, Values&&... values) {
    std::construct_at(place, std::forward<Values>(values)...);
  }
};

template <class T>
using UnclearedVector = std::vector<T, Uncleared<T>>;

// `count` elements, cleared by the usual allocator, and room for some more.
template <class T, class Allocator = std::allocator<T>>
std::vector<T, Allocator> large_vector(size_t count, size_t spare = 0) {
  std::vector<T, Allocator> elements;
  elements.reserve(count + spare);
  prefer_huge_pages(elements.data(), elements.capacity() * sizeof(T));
  elements.resize(count);
  return elements;
}
template <class T>
UnclearedVector<T> uncleared_vector(size_t count, size_t spare = 0) {
  return large_vector<T, Uncleared<T>>(count, spare);
}

// Working memory that is kept for the next use; its content is not. Large buffers are in huge
// pages.
class WorkBuffer {
 public:
  WorkBuffer() = default;
  WorkBuffer(const WorkBuffer&) = delete;
  WorkBuffer& operator=(const WorkBuffer&) = delete;
  ~WorkBuffer() { std::free(bytes_); }

  uint8_t* bytes() const { return bytes_; }
  void reserve(size_t size);  // a larger buffer is a new one

 private:
  uint8_t* bytes_ = nullptr;
  size_t size_ = 0;
};

}  // namespace quorl

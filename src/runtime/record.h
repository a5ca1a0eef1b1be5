// Making and owning plain records.
//
// Records are aggregates whose zeroed state means "absent". They are made cleared, linked by raw
// pointers and freed by their named destructor. These templates carry a record safely from its
// making to the place that owns it.
#pragma once

#include <cstdint>
#include <iterator>
#include <memory>
#include <type_traits>
#include <utility>

#include "runtime/memory.h"
#include "runtime/types.h"

namespace quorl {

// A new record with every field zero.
template <class T>
T* new_record() {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_default_constructible_v<T>,
                "a record is a plain aggregate without default member initialisers");
  return static_cast<T*>(Qel_MemNew(sizeof(T)));
}

// A cleared array of `count` plain elements; null for none.
template <class T>
T* new_array(size_t count) {
  static_assert(std::is_trivially_copyable_v<T>);
  const bool fits = count <= SIZE_MAX / sizeof(T);
  return static_cast<T*>(Qel_MemNew(fits ? count * sizeof(T) : SIZE_MAX));
}

template <auto Free>
struct FreedBy {
  void operator()(auto* record) const noexcept { Free(record); }
};

// Owns a record until release(). The destructor's name is part of the type, because many kinds of
// record share the type ValNode: Owned<SeqLoc, SeqLocFree>.
template <class T, auto Free = Qel_MemFree>
using Owned = std::unique_ptr<T, FreedBy<Free>>;

// Builds a linked list in constant time for each element, and frees it when it is abandoned.
template <auto FreeList, class Node = ValNode>
class ListBuilder {
 public:
  ListBuilder() = default;
  ListBuilder(const ListBuilder&) = delete;
  ListBuilder& operator=(const ListBuilder&) = delete;
  ~ListBuilder() {
    if (head_) FreeList(head_);
  }

  // A new node that holds the pointer.
  ValNode* add(uint8_t choice, void* pointer) {
    auto* node = new_record<ValNode>();
    node->choice = choice;
    node->data.pointer_value = pointer;
    return append(node);
  }
  // One node, or a whole chain; null adds nothing.
  Node* append(Node* node) {
    if (!node) return nullptr;
    *tail_ = node;
    for (tail_ = &node->next; *tail_; tail_ = &(*tail_)->next) {
    }
    return node;
  }
  bool empty() const { return !head_; }
  Node* head() const { return head_; }
  Node* release() {
    tail_ = &head_;
    return std::exchange(head_, nullptr);
  }

 private:
  Node* head_ = nullptr;
  Node** tail_ = &head_;
};

// The elements of any chain that is linked through `next`: for (SeqId& id : each(bioseq->id)).
// The link is read before an element is visited, so the loop may free or unlink it.
template <class T>
class EachRange {
 public:
  class iterator {
   public:
    using difference_type = std::ptrdiff_t;
    using value_type = T;
    iterator() = default;
    explicit iterator(T* at) : at_(at), next_(at ? at->next : nullptr) {}
    T& operator*() const { return *at_; }
    iterator& operator++() { return *this = iterator(next_); }
    iterator operator++(int) { return std::exchange(*this, iterator(next_)); }
    bool operator==(const iterator& other) const { return at_ == other.at_; }

   private:
    T* at_ = nullptr;
    T* next_ = nullptr;
  };
  explicit EachRange(T* head) : head_(head) {}
  iterator begin() const { return iterator(head_); }
  iterator end() const { return iterator(); }

 private:
  T* head_;
};

template <class T>
EachRange<T> each(T* head) {
  return EachRange<T>(head);
}

}  // namespace quorl

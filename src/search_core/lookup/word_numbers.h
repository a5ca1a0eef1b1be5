// Numbers the words that occur, in their order, where there are millions of possible words and few
// of them occur.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "search_core/lookup/offset_lists.h"

namespace quorl {

// How many bits are set. std::popcount is a call where the compiler can't count on the processor's
// own instruction.
inline uint32_t count_bits(uint64_t bits) {
  bits -= bits >> 1 & 0x5555555555555555;
  bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
  bits = (bits + (bits >> 4)) & 0x0f0f0f0f0f0f0f0f;
  return static_cast<uint32_t>(bits * 0x0101010101010101 >> 56);
}

class WordNumbers {
 public:
  WordNumbers() = default;
  explicit WordNumbers(size_t possible_words) : blocks_(possible_words / 64 + 1) {}

  void add(size_t word) { blocks_[word / 64].present |= uint64_t{1} << word % 64; }
  // To be called after the last word; returns how many there are.
  size_t finish() {
    uint32_t count = 0;
    for (Block& block : blocks_) {
      block.first = count;
      count += count_bits(block.present);
    }
    return count;
  }

  bool contains(size_t word) const { return blocks_[word / 64].present >> word % 64 & 1; }
  size_t operator[](size_t word) const {
    const Block& block = blocks_[word / 64];
    return block.first + count_bits(block.present & ((uint64_t{1} << word % 64) - 1));
  }
  void prefetch(size_t word) const { __builtin_prefetch(&blocks_[word / 64]); }
  size_t memory() const { return blocks_.size() * sizeof(Block); }

 private:
  struct Block {
    uint64_t present;  // a bit for each of 64 words
    uint32_t first;    // number of the first one
  };
  std::vector<Block> blocks_;
};

// The offsets of such words.
template <class Offset>
struct BasicSparseOffsetLists {
  WordNumbers numbers;
  BasicOffsetLists<Offset> offsets;  // by number

  // Collects what `add_all(add)` adds as add(word, offset). It is run three times.
  template <class AddAll>
  BasicSparseOffsetLists(size_t possible_words, AddAll add_all) : numbers(possible_words) {
    add_all([&](size_t word, const auto&) { numbers.add(word); });
    offsets = make_offset_lists<Offset>(numbers.finish(), [&](auto add) {
      add_all([&](size_t word, const auto& offset) { add(numbers[word], offset); });
    });
  }
  BasicSparseOffsetLists() = default;

  // For a word whose list will be asked for soon. As a call it would be left out: it gives nothing.
  [[gnu::always_inline]] void prefetch(size_t word) const {
    __builtin_prefetch(offsets.ends.data() + numbers[word]);
  }
  // Empty for a word that does not occur.
  std::span<const Offset> operator[](size_t word) const {
    return numbers.contains(word) ? offsets[numbers[word]] : std::span<const Offset>();
  }
};
using SparseOffsetLists = BasicSparseOffsetLists<int32_t>;

}  // namespace quorl

// Which words of two bytes, which are eight bases, occur in a query, and where they begin among the
// bytes of a subject. In a short query hardly any does, so most of a search goes into that.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "search_core/lookup/packed_bases.h"

namespace quorl {

class BytePairs {
 public:
  BytePairs() : occurs_(size_t{1} << 16) {}

  void add(uint8_t first, uint8_t second) {
    const uint8_t bytes[] = {first, second};
    occurs_[load_byte_pair(bytes)] = 1;
  }
  // To be called after the last one.
  void finish();

  // Writes which of so many successive bytes begin such a word, and returns how many do. The byte
  // behind them is read, too. There must be room for all, and kSpare more.
  size_t find(const uint8_t* bytes, size_t count, uint32_t* places) const;
  static constexpr size_t kSpare = 16;

 private:
  // The words are divided into sets. A byte has a bit for each in which some word begins, or ends,
  // with it; two bytes without a common one are no word.
  struct Sets {
    static constexpr size_t kCount = 8;
    std::array<uint8_t, 256> of_first{}, of_second{};
  };

  size_t find_avx512(const uint8_t* bytes, size_t count, uint32_t* places) const;

  std::vector<uint8_t> occurs_;  // 1 for those that do, by load_byte_pair
  std::array<Sets, 2> sets_;
  bool sets_tell_much_ = false;
};

}  // namespace quorl

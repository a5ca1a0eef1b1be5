// The two bits of each base in planes of their own: which bases of two stretches differ is found
// for fifty of them with a few instructions, and can be looked up in tables.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/lookup/packed_bases.h"

namespace quorl {

class BasePlanes {
 public:
  static constexpr int32_t kAtOnce = 57;  // bases of a window that have a meaning
  static constexpr int32_t kBefore = 32;  // how far before the first base a window may start

  // From the first base in the highest bit on. What stands outside the sequence has no meaning.
  struct Window {
    uint64_t high, low;
  };

  BasePlanes() = default;
  explicit BasePlanes(const PackedBases& bases)
      : high_(kBefore / 8 + bases.length / 8 + kMargin), low_(high_.size()) {
    for (int32_t i = 0; i < bases.length; i += PackedBases::kAtOnce) {
      const uint64_t packed = bases.from(i);
      store(&high_, i, packed >> 1);
      store(&low_, i, packed);
    }
  }

  Window from(int32_t i) const {
    const size_t bit = static_cast<size_t>(i + kBefore);
    return {load_bases(&high_[bit / 8]) << bit % 8, load_bases(&low_[bit / 8]) << bit % 8};
  }
  void prefetch(int32_t i) const {
    const size_t byte = static_cast<size_t>(i + kBefore) / 8;
    __builtin_prefetch(&high_[byte]);
    __builtin_prefetch(&low_[byte]);
  }
  size_t memory() const { return high_.size() + low_.size(); }

 private:
  static constexpr size_t kMargin = 24;  // bytes that are read behind the last base

  static void store(std::vector<uint8_t>* plane, int32_t i, uint64_t bits) {
    const uint32_t packed = __builtin_bswap32(lower_bits(bits));
    std::memcpy(&(*plane)[static_cast<size_t>(i + kBefore) / 8], &packed, sizeof packed);
  }

  std::vector<uint8_t> high_, low_;
};

}  // namespace quorl

/*
 * Finds the bytes of a subject that begin a two-byte word of the query. finish() deals the added
 * words out to sixteen sets and decides whether sharing a set says enough about two bytes. If so,
 * and with AVX-512, find() tests the sets first and asks occurs_ only about what passes; otherwise
 * it asks occurs_ about each pair. Either way the places come out in ascending order.
 */
#include "search_core/lookup/byte_pairs.h"

#include <algorithm>
#include <bit>

#include "search_core/engine/instructions.h"

namespace quorl {

void BytePairs::finish() {
  const auto occurs = [&](int first, int second) {
    const uint8_t bytes[] = {static_cast<uint8_t>(first), static_cast<uint8_t>(second)};
    return occurs_[load_byte_pair(bytes)] != 0;
  };
  // Those with the same first byte stay together, and each set gets as many words.
  const auto total = static_cast<size_t>(std::ranges::count(occurs_, 1));
  const size_t set_count = sets_.size() * Sets::kCount;
  size_t before = 0;
  for (int first = 0; first < 256; ++first) {
    // With 32 words, a first byte reached after 5 of them gets set 5 * 16 / 32 = 2. Behind the
    // last word the quotient would be 16, hence the minimum.
    const size_t set = std::min(before * set_count / std::max<size_t>(total, 1), set_count - 1);
    const auto bit = static_cast<uint8_t>(1 << set % Sets::kCount);
    Sets& sets = sets_[set / Sets::kCount];
    for (int second = 0; second < 256; ++second) {
      if (!occurs(first, second)) continue;
      sets.of_first[first] |= bit;
      sets.of_second[second] |= bit;
      ++before;
    }
  }
  size_t passing = 0;
  for (const Sets& sets : sets_) {
    for (size_t i = 0; i < Sets::kCount; ++i) {
      const auto has_bit = [&](uint8_t bits) { return bits >> i & 1; };
      passing += static_cast<size_t>(std::ranges::count_if(sets.of_first, has_bit) *
                                     std::ranges::count_if(sets.of_second, has_bit));
    }
  }
  // A pair that shares several sets is counted for each, so `passing` can only be too high. The
  // limit is a quarter of all 65536 pairs.
  sets_tell_much_ = passing <= occurs_.size() / 4;
}

size_t BytePairs::find(const uint8_t* bytes, size_t count, uint32_t* places) const {
  if (sets_tell_much_ && usable_instructions >= Instructions::kAvx512) {
    return find_avx512(bytes, count, places);
  }
  constexpr size_t kBits = 64;
  size_t found_count = 0;
  for (size_t start = 0; start < count; start += kBits) {
    uint64_t found = 0;  // a bit for each byte, the first one lowest
#pragma GCC unroll 8
    // Backwards, so that the first byte is shifted in last and its bit ends up lowest.
    for (size_t i = std::min(count - start, kBits); i-- > 0;) {
      found = 2 * found + occurs_[load_byte_pair(bytes + start + i)];
    }
    for (; found != 0; found &= found - 1) {
      places[found_count++] = static_cast<uint32_t>(start) + std::countr_zero(found);
    }
  }
  return found_count;
}

#ifndef __x86_64__
size_t BytePairs::find_avx512(const uint8_t*, size_t, uint32_t*) const { return 0; }
#endif

}  // namespace quorl

// Nucleotides at four to a byte, the first one in the highest bits, read 32 at a time.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

namespace quorl {

inline constexpr int32_t kBasesPerByte = 4;

// Eight bytes as one number, the first byte highest.
inline uint64_t load_bases(const uint8_t* bytes) {
  static_assert(std::endian::native == std::endian::little);
  uint64_t value;
  std::memcpy(&value, bytes, sizeof value);
  return __builtin_bswap64(value);
}

// Two bytes as a number for tables, whatever their order in it.
inline uint16_t load_byte_pair(const uint8_t* bytes) {
  uint16_t value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// The lower bit of each base, that of the first one highest.
inline uint32_t lower_bits(uint64_t bases) {
  bases &= 0x5555555555555555;
  bases = (bases | bases >> 1) & 0x3333333333333333;
  bases = (bases | bases >> 2) & 0x0f0f0f0f0f0f0f0f;
  bases = (bases | bases >> 4) & 0x00ff00ff00ff00ff;
  bases = (bases | bases >> 8) & 0x0000ffff0000ffff;
  return static_cast<uint32_t>(bases | bases >> 16);
}

struct PackedBases {
  static constexpr int32_t kAtOnce = 32;

  const uint8_t* bytes;
  int32_t length;  // bases; nothing is read beyond the byte that holds the last one

  int32_t byte_count() const { return (length + kBasesPerByte - 1) / kBasesPerByte; }

  uint8_t operator[](int32_t i) const { return bytes[i / 4] >> (6 - 2 * (i % 4)) & 3; }

  // The bases from i on, the first one in the highest bits. What stands past the end has no
  // meaning.
  uint64_t from(int32_t i) const {
    const int32_t byte = i / kBasesPerByte;
    const int32_t shift = 2 * (i % kBasesPerByte);
    if (byte + 9 <= byte_count()) [[likely]] {
      return load_bases(bytes + byte) << shift |
             static_cast<uint32_t>(bytes[byte + 8] << shift) >> 8;
    }
    uint8_t last[9] = {};
    if (byte < byte_count()) std::memcpy(last, bytes + byte, byte_count() - byte);
    return load_bases(last) << shift | static_cast<uint32_t>(last[8] << shift) >> 8;
  }

  // The bases before i, the last one in the lowest bits. What stands before the start has no
  // meaning.
  uint64_t before(int32_t i) const {
    if (i >= kAtOnce) return from(i - kAtOnce);
    return i == 0 ? 0 : from(0) >> 2 * (kAtOnce - i);
  }
};

// How many neighbouring bases match from (q, s) on, at most `most`. Query bases that are set in
// `unmatchable` match nothing.
inline int32_t matches_after(const PackedBases& query, const PackedBases& unmatchable,
                             const PackedBases& subject, int32_t q, int32_t s, int32_t most) {
  for (int32_t count = 0; count < most; count += PackedBases::kAtOnce) {
    const uint64_t differences =
        (query.from(q + count) ^ subject.from(s + count)) | unmatchable.from(q + count);
    if (differences != 0) return std::min(most, count + std::countl_zero(differences) / 2);
  }
  return std::max(most, 0);
}

// The same for the bases before (q, s).
inline int32_t matches_before(const PackedBases& query, const PackedBases& unmatchable,
                              const PackedBases& subject, int32_t q, int32_t s, int32_t most) {
  for (int32_t count = 0; count < most; count += PackedBases::kAtOnce) {
    const uint64_t differences =
        (query.before(q - count) ^ subject.before(s - count)) | unmatchable.before(q - count);
    if (differences != 0) return std::min(most, count + std::countr_zero(differences) / 2);
  }
  return std::max(most, 0);
}

}  // namespace quorl

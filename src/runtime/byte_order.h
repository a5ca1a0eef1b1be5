// Reversing the bytes of numbers: files and byte stores keep the most significant byte first.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace quorl {

inline uint16_t Qel_SwitchUint2(uint16_t value) { return __builtin_bswap16(value); }
inline uint32_t Qel_SwitchUint4(uint32_t value) { return __builtin_bswap32(value); }
inline int32_t Qel_SwitchLong(int32_t value) {
  return static_cast<int32_t>(__builtin_bswap32(static_cast<uint32_t>(value)));
}

inline void Qel_SwitchUint2Buff(uint16_t* values, int64_t count) {
  for (int64_t i = 0; i < count; ++i) values[i] = Qel_SwitchUint2(values[i]);
}
inline void Qel_SwitchUint4Buff(uint32_t* values, int64_t count) {
  for (int64_t i = 0; i < count; ++i) values[i] = Qel_SwitchUint4(values[i]);
}
inline void Qel_SwitchLongBuff(int32_t* values, int64_t count) {
  for (int64_t i = 0; i < count; ++i) values[i] = Qel_SwitchLong(values[i]);
}

// A number from 2, 4 or 8 bytes at any address, most significant byte first; and back.
template <class Number>
Number load_big_endian(const void* bytes) {
  static_assert(std::endian::native == std::endian::little);
  Number value;
  std::memcpy(&value, bytes, sizeof value);
  if constexpr (sizeof value == 8) return static_cast<Number>(__builtin_bswap64(value));
  if constexpr (sizeof value == 4) return static_cast<Number>(__builtin_bswap32(value));
  if constexpr (sizeof value == 2) return static_cast<Number>(__builtin_bswap16(value));
}
template <class Number>
void store_big_endian(void* bytes, Number value) {
  value = load_big_endian<Number>(&value);
  std::memcpy(bytes, &value, sizeof value);
}

}  // namespace quorl

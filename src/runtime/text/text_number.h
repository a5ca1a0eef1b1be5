// 64-bit numbers as decimal texts and as 8 bytes, and real numbers from text.
#pragma once

#include <charconv>
#include <cstddef>
#include <cstdint>

namespace quorl {

// The number after leading blanks. *end is the place after its digits, or null when there is no
// number that fits; the result is then 0.
uint64_t Qel_StringToUint8(const char* text, const char** end);  // without a sign
int64_t Qel_StringToInt8(const char* text, const char** end);

// Return the buffer, or null when the digits and their NUL don't fit.
char* Qel_Uint8ToString(uint64_t value, char* buffer, size_t size);
char* Qel_Int8ToString(int64_t value, char* buffer, size_t size);

// std::from_chars for real numbers, which libc++ has from version 20 on.
std::from_chars_result real_from_chars(const char* first, const char* last, double& value);

// Least significant byte first; the new block is freed with Qel_MemFree.
uint8_t* Uint8ToBytes(uint64_t value);
uint64_t BytesToUint8(const uint8_t* bytes);

}  // namespace quorl

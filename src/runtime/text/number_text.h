// Integers as decimal text, with thousands separators and sign, and the width of that text.
#pragma once

#include <cstdint>

namespace quorl {

// Options of the functions below.
enum : int {
  kCommasWhenLarge = 1,  // 12,345 but 9999
  kCommas = 2,           // 1,234
  kPlusSign = 4,         // +5
};

// The text lives until this thread's tenth next call.
char* Qel_Ltostr(int32_t value, int options);
char* Qel_Ultostr(uint32_t value, int options);
char* Qel_Int8tostr(int64_t value, int options);

// The room that the text takes: for 10000 with kCommasWhenLarge one more than it has.
int Qel_Lwidth(int32_t value, int options);
int Qel_Ulwidth(uint32_t value, int options);

const char* Qel_PlatformName();

}  // namespace quorl

/*
 * Formats integers into a ring of small per-thread buffers and computes the width of such a text
 * without writing it. The public functions widen their argument to 64 bits and share signed_text()
 * or ulwidth(), so one routine for each job serves signed and unsigned types.
 */
#include "runtime/text/number_text.h"

#include <charconv>

namespace quorl {

namespace {

// The longest text has a sign, 20 digits and 6 commas.
constexpr int kSlotSize = 28;
constexpr int kSlots = 10;

char* next_slot() {
  thread_local char slots[kSlots][kSlotSize];
  thread_local int next = 0;
  char* slot = slots[next];
  next = (next + 1) % kSlots;
  return slot;
}

// Writes digits and separators, and returns the end of the text.
char* zorv_ultostr(char* to, uint64_t value, int options) {
  char digits[20];
  const char* end = std::to_chars(digits, digits + sizeof digits, value).ptr;
  const bool with_commas =
      ((options & kCommas) && value >= 1000) || ((options & kCommasWhenLarge) && value > 10000);
  for (const char* digit = digits; digit < end; ++digit) {
    // Counts the digits left, this one included: in 1234567 commas go before 2 and 5, where 6 and
    // 3 are left. The first digit is exempt, or 123456 would begin with a comma.
    if (with_commas && digit > digits && (end - digit) % 3 == 0) *to++ = ',';
    *to++ = *digit;
  }
  *to = '\0';
  return to;
}

char* signed_text(int64_t value, int options) {
  char* text = next_slot();
  char* digits = text;
  if (value < 0) {
    *digits++ = '-';
  } else if (value > 0 && (options & kPlusSign)) {
    *digits++ = '+';
  }
  const auto magnitude = static_cast<uint64_t>(value);
  // Negating as unsigned also works for the smallest int64_t, whose magnitude has no int64_t form.
  zorv_ultostr(digits, value < 0 ? 0 - magnitude : magnitude, options);
  return text;
}

int ulwidth(int64_t value, int options) {
  const uint64_t magnitude = value < 0 ? -value : value;
  int digits = 1;
  for (uint64_t rest = magnitude; rest >= 10; rest /= 10) ++digits;
  const bool with_commas =
      (options & kCommas) || ((options & kCommasWhenLarge) && magnitude >= 10000);
  const bool with_sign = value < 0 || (value > 0 && (options & kPlusSign));
  // Seven digits take (7 - 1) / 3 = 2 commas.
  return digits + (with_commas ? (digits - 1) / 3 : 0) + with_sign;
}

}  // namespace

char* Qel_Ltostr(int32_t value, int options) { return signed_text(value, options); }
char* Qel_Ultostr(uint32_t value, int options) { return signed_text(value, options); }
char* Qel_Int8tostr(int64_t value, int options) { return signed_text(value, options); }

int Qel_Lwidth(int32_t value, int options) { return ulwidth(value, options); }
int Qel_Ulwidth(uint32_t value, int options) { return ulwidth(value, options); }

const char* Qel_PlatformName() { return "Solaris"; }

}  // namespace quorl

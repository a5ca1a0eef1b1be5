/*
 * Converts 64-bit numbers to and from decimal text and 8-byte blocks, and reads real numbers from
 * text. Both integer readers skip blanks and leave digits and range to parse_digits. The signed
 * functions take the sign off and handle the magnitude as unsigned, so the lowest int64_t needs no
 * case of its own.
 */
#include "runtime/text/text_number.h"

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <string>

#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

const char* skip_blanks(const char* text) { return text + Qel_StringSpn(text, "\t\n\r "); }

// The digits at the text, up to a largest number.
uint64_t parse_digits(const char* text, uint64_t largest, const char** end) {
  uint64_t value = 0;
  // With no digits the range is empty, and from_chars reports an error just as it does for a
  // number beyond 64 bits.
  const auto [after, error] =
      std::from_chars(text, text + Qel_StringSpn(text, "0123456789"), value);
  const bool valid = error == std::errc() && value <= largest;
  if (end) *end = valid ? after : nullptr;
  return valid ? value : 0;
}

}  // namespace

// Signs are not skipped, so "-5" gives 0 and a null *end.
uint64_t Qel_StringToUint8(const char* text, const char** end) {
  return parse_digits(skip_blanks(text), std::numeric_limits<uint64_t>::max(), end);
}

int64_t Qel_StringToInt8(const char* text, const char** end) {
  text = skip_blanks(text);
  const bool negative = text && *text == '-';
  if (negative || (text && *text == '+')) ++text;
  // A minus sign allows one more: 9223372036854775808 instead of 9223372036854775807.
  const uint64_t largest = uint64_t{std::numeric_limits<int64_t>::max()} + negative;
  const uint64_t magnitude = parse_digits(text, largest, end);
  return static_cast<int64_t>(negative ? 0 - magnitude : magnitude);
}

char* Qel_Uint8ToString(uint64_t value, char* buffer, size_t size) {
  // The largest value, 18446744073709551615, has 20 digits, so to_chars cannot run out of room.
  char digits[20];
  const size_t length = std::to_chars(digits, digits + sizeof digits, value).ptr - digits;
  // An equal length is refused too, since the NUL needs a byte: "123" takes a size of 4.
  if (!buffer || length >= size) return nullptr;
  std::memcpy(buffer, digits, length);
  buffer[length] = '\0';
  return buffer;
}

char* Qel_Int8ToString(int64_t value, char* buffer, size_t size) {
  const auto magnitude = static_cast<uint64_t>(value);
  if (value >= 0) return Qel_Uint8ToString(magnitude, buffer, size);
  if (!buffer || size == 0) return nullptr;
  *buffer = '-';
  // Subtracting from 0 in unsigned arithmetic gives the magnitude without overflow, even for the
  // lowest value. If the digits don't fit, the minus sign is already in the buffer, which then
  // holds no usable text.
  return Qel_Uint8ToString(0 - magnitude, buffer + 1, size - 1) ? buffer : nullptr;
}

#if defined(_LIBCPP_VERSION) && _LIBCPP_VERSION < 200000
std::from_chars_result real_from_chars(const char* first, const char* last, double& value) {
  // strtod also takes leading blanks, a plus sign and numbers to the base 16.
  if (first == last || is_space(*first) || *first == '+')
    return {first, std::errc::invalid_argument};
  // strtod_l needs a NUL at the end. Stopping before an "x" makes "0x10" read as 0, with the end
  // at the "x".
  const std::string text(first,
                         std::find_if(first, last, [](char c) { return c == 'x' || c == 'X'; }));
  // Made once and kept, so that the decimal point stays "." whatever locale the program sets.
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  char* end;
  // strtod_l sets errno on a range error but does not clear it on success.
  errno = 0;
  const double number = strtod_l(text.c_str(), &end, plain);
  const char* const after = first + (end - text.c_str());
  if (after == first) return {first, std::errc::invalid_argument};
  // ERANGE may also come with a tiny number that is not 0; that one is kept as a result. On errors
  // `value` stays as it was.
  if (errno == ERANGE && (number == 0 || std::isinf(number))) {
    return {after, std::errc::result_out_of_range};
  }
  value = number;
  return {after, std::errc()};
}
#else
std::from_chars_result real_from_chars(const char* first, const char* last, double& value) {
  return std::from_chars(first, last, value);
}
#endif

uint8_t* Uint8ToBytes(uint64_t value) {
  auto* bytes = static_cast<uint8_t*>(Qel_MemNew(8));
  // Shifts make the order independent of the machine's: 0x0102 gives 2, 1 and then six zeros.
  for (int i = 0; i < 8; ++i) bytes[i] = static_cast<uint8_t>(value >> (8 * i));
  return bytes;
}

uint64_t BytesToUint8(const uint8_t* bytes) {
  uint64_t value = 0;
  for (int i = 7; i >= 0; --i) value = (value << 8) | bytes[i];
  return value;
}

}  // namespace quorl

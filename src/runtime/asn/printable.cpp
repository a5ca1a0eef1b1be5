/*
 * Copies octets from a stream into strings and byte stores of their own, and deals with characters
 * outside 32 to 126 in the copy, never in the input.
 */
#include "runtime/asn/printable.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>

#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/byte_store.h"
#include "runtime/memory.h"

namespace quorl {

size_t asn_find_nonprinting(const char* text, size_t size) {
  // Eight characters at a time: subtracting 32 sets the high bit of a byte below it, adding 1 that
  // of 127, and larger ones have it.
  size_t at = 0;
  for (; at + 8 <= size; at += 8) {
    uint64_t eight;
    std::memcpy(&eight, text + at, 8);
    constexpr uint64_t kOnes = 0x0101010101010101;
    // A borrow or carry reaches a neighbour only from a byte that is caught itself, so a hit
    // always means a bad one among the eight, which the next loop finds.
    if (((eight - 32 * kOnes) | (eight + kOnes) | eight) & (128 * kOnes)) break;
  }
  while (at < size && asn_is_printable(text[at])) ++at;
  return at;
}

void asn_make_printable(AsnIo* stream, char* text, size_t size) {
  if (stream->nonprint_mode == kAsnNonprintKeep) return;
  const size_t first = asn_find_nonprinting(text, size);
  if (first == size) return;
  // Taken before the replacement wipes it out, and unsigned so that 200 is not reported as -56.
  const auto found = static_cast<unsigned char>(text[first]);
  std::replace_if(
      text + first, text + size, [](char c) { return !asn_is_printable(c); }, '#');
  if (stream->nonprint_mode == kAsnNonprintReplace) return;
  constexpr size_t kShown = 200;
  // The message shows the text with "#" already in place, cut to 200 characters.
  AsnIoErrorMsg(stream, kErrNonprinting,
                {found, std::string(text, std::min(size, kShown)).c_str()});
}

char* asn_new_string(AsnIo* stream, std::string_view text) {
  auto* copy = static_cast<char*>(Qel_MemGet(text.size() + 1, kMemPost));
  std::memcpy(copy, text.data(), text.size());
  copy[text.size()] = '\0';
  asn_make_printable(stream, copy, text.size());
  return copy;
}

ByteStore* asn_new_store(std::string_view octets) {
  ByteStore* store = Qel_BSNew(static_cast<int32_t>(octets.size()));
  store->content.assign(octets.begin(), octets.end());
  return store;
}

}  // namespace quorl

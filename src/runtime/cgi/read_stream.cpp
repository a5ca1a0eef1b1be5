/*
 * Reads a stream into one NUL-terminated block from malloc, which the caller frees. The block
 * doubles as data arrives, and the filter runs once over the finished text.
 */
#include "runtime/cgi/read_stream.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/errors/error_log.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

bool is_text(char c) { return (c >= ' ' && c <= '~') || is_space(c); }

}  // namespace

char* WWWReadFileInMemory(std::FILE* stream, size_t length, bool filter) {
  return WWWReadFileInMemoryEx(stream, length, filter, nullptr);
}

char* WWWReadFileInMemoryEx(std::FILE* stream, size_t length, bool filter, size_t* bytes_read) {
  if (!stream) return nullptr;
  // The block grows with what arrives, whatever length was announced.
  size_t capacity = 4028;
  size_t size = 0;
  auto* content = static_cast<char*>(std::malloc(capacity + 1));
  if (!content) {
    Qel_ErrLogPrintf("Error in allocating memory\n");
    return nullptr;
  }
  for (;;) {
    // With a length of 10000 the rounds aim at 4028, 8056 and then 10000 bytes in all; the cap
    // keeps the last read from passing the length.
    const size_t wanted = length > 0 ? std::min(capacity, length) : capacity;
    size += std::fread(content + size, 1, wanted - size, stream);
    // A short read ends the loop, at the end of the stream as on an error.
    if (size < wanted || size == length) break;
    capacity *= 2;
    auto* larger = static_cast<char*>(std::realloc(content, capacity + 1));
    if (!larger) {
      Qel_ErrLogPrintf("Error in reallocating memory\n");
      std::exit(1);
    }
    content = larger;
  }
  content[size] = '\0';
  if (filter)
    std::replace_if(
        content, content + size, [](char c) { return !is_text(c); }, ' ');
  if (bytes_read) *bytes_read = size;
  return content;
}

}  // namespace quorl

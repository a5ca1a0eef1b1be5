// Reading a whole stream into memory.
#pragma once

#include <cstddef>
#include <cstdio>

namespace quorl {

// Up to `length` bytes, or all for 0, in a new text; the filter turns what is not printable into
// blanks. Null for a null stream.
char* WWWReadFileInMemory(std::FILE* stream, size_t length, bool filter);
char* WWWReadFileInMemoryEx(std::FILE* stream, size_t length, bool filter, size_t* bytes_read);

}  // namespace quorl

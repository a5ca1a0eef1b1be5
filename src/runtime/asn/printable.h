// Making the character strings and byte stores that streams deliver.
//
// Character strings hold characters from 32 to 126 only. What happens to others is the stream's
// nonprint_mode.
#pragma once

#include <cstddef>
#include <string_view>

#include "runtime/types.h"

namespace quorl {

inline bool asn_is_printable(char c) { return c >= ' ' && c <= '~'; }

// The first character that is not printable, or `size`.
size_t asn_find_nonprinting(const char* text, size_t size);

// Replaces characters by "#" where the stream wants that, and reports the first if it wants that.
void asn_make_printable(AsnIo* stream, char* text, size_t size);

char* asn_new_string(AsnIo* stream, std::string_view text);
ByteStore* asn_new_store(std::string_view octets);  // positioned at its start

}  // namespace quorl

// Files of kx numbers: text with one number in a line, or binary.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "seqdb/int_list.h"

namespace quorl {

// Reads a list of either form, found as given or in the database directories. Null after an error
// message when it can't be read.
std::shared_ptr<Int4List> Int4ListReadFromFile(const std::string& path);

// Writes the binary form of a list: its positive numbers, sorted. Their count, or -1 after an error
// message.
int32_t readdb_MakeKxFileBinary(const char* path, const char* binary_path);

}  // namespace quorl

// The lists that the validator's user may install: files in the directory that the key "data" in
// section "zorv" of the configuration names.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace quorl {

// The lines that have text; none when there is no such file.
std::optional<std::vector<std::string>> data_file_lines(const char* name);

// Forgets all that was read from such files; it is read again when it is needed.
void ECNumberFSAFreeAll();

}  // namespace quorl

// What the clustering program says while it works.
#pragma once

#include <cstdio>
#include <string>

namespace quorl {

// A line with date and time. Does nothing without a file.
void print_progress(std::FILE* file, const std::string& text);

}  // namespace quorl

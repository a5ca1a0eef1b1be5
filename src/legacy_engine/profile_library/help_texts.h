// What the programs of profile libraries say about themselves.
#pragma once

#include <cstdint>
#include <cstdio>

namespace quorl {

// The help of "mtxbuild", "mtxprep" or "profscan"; nothing for any other name.
bool PROFSCANPrintHelp(bool html, int32_t line_length, const char* program, std::FILE* file);

// The reference of the method.
bool PROFSCANPrintReference(bool html, int32_t line_length, std::FILE* file);

}  // namespace quorl

// Turning SGML text, with Greek letters and other characters as entities, into plain ASCII.
#pragma once

#include <cstddef>

namespace quorl {

// "x &agr; y" becomes "x <alpha> y", tags are left out. Returns the end of the text written.
char* Qel_Sgml2Ascii(const char* sgml, char* buffer, size_t size);
size_t Qel_Sgml2AsciiLen(const char* sgml);  // of the whole result

// The entities come from the data directory or are built in; loaded once, when first needed.
int Qel_SgmlLoadTable();
int Qel_LoadSgmlTableFromLocalArray();

}  // namespace quorl

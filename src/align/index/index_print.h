// Indexed alignments as text: their letters, and what the index lists.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// The rows in blocks of so many columns, at most 200, each below the range of its columns. Empty
// for other lengths and without an index; "?" stands for the letters of a sequence that can't be
// had.
std::string AlnMgr2PrintSeqAlign(const SeqAlign* align, int32_t line_length);

// The segments of each row. Empty for parents.
std::string am_print_sa_index(const SeqAlign* align);

// Writes the alignment as ASN.1 text; a parent behind what its children were merged to, and with
// the alignments that follow it. False without an index, and when that failed.
bool AlnMgr2DumpIndexedAlnToFile(const SeqAlign* align, const char* path);

}  // namespace quorl

// The word finders of nucleotide searches, whose subjects have four bases to a byte.
#pragma once

#include <cstdint>

namespace quorl {

class ByteWordTable;
struct QuorlSearchBlk;

// Both save HSPs in the order in which they find them.
void QuorlNtWordFinder(QuorlSearchBlk* search, const ByteWordTable& table);
void QuorlNtWordFinder_mh(QuorlSearchBlk* search, const ByteWordTable& table);

}  // namespace quorl

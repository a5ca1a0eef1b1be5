// The word finders for sequences that are compared as protein.
#pragma once

#include <cstdint>

namespace quorl {

class ProteinTable;
struct QuorlSearchBlk;

// Both save the HSPs in the order of their words in the subject, then in the query.
void QuorlWordFinder_contig(QuorlSearchBlk* search, const ProteinTable& table);
void QuorlWordFinder_mh_contig(QuorlSearchBlk* search, const ProteinTable& table);

}  // namespace quorl

// The search of one subject: word hits, their extensions and gapped scores, over every frame and
// piece of it.
#pragma once

#include <cstdint>

namespace quorl {

struct QuorlSearchBlk;

// Leaves the HSPs of the subject in the search's hit list, in its own coordinates. The residues
// stand as the database stores them: proteins after a zero byte, nucleotides packed.
void QUORLPerformSearch(QuorlSearchBlk* search, int32_t length, const uint8_t* residues);
// The same for a subject of the search's database. False when it can't be read.
bool QUORLPerformSearchWithReadDb(QuorlSearchBlk* search, int32_t oid);

}  // namespace quorl

// Sum statistics: HSPs of a subject that follow each other on both sequences can together be more
// significant than each alone.
#pragma once

namespace quorl {

struct QuorlSearchBlk;

// Links the HSPs of the subject in hand into sets and gives every member the e-value and size of
// its set. With a longest intron, that of translated searches, sets are joined over introns.
void QuorlLinkHsps(QuorlSearchBlk* search);

}  // namespace quorl

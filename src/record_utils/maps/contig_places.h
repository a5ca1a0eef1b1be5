// Where a stretch of a map lies on the contigs that were assembled there.
#pragma once

#include "objects/forward.h"

namespace quorl {

// New intervals on the other sequences of the alignments, in the order of the stretch. The scales
// of maps and contigs differ, so places are found by proportion. Null for none.
SeqLoc* MapContigPosition(const SeqLoc* location, const SeqAlign* aligns);

// The same for a map that knows its contigs, from its history.
SeqLoc* FindContigList(const SeqLoc* location);

}  // namespace quorl

// A set of alignments as one parent with children of dense segments, which is what indexes are
// built on. All of this changes the alignment itself.
#pragma once

#include "objects/alignment.h"

namespace quorl {

// Makes an alignment that isn't a set the parent of its content and of the alignments behind it.
// Takes the children of sets among the children in their place. False, and nothing changes, for
// null and for sets in deeper levels.
bool flatten(SeqAlign* align);

// Turns diagonals among the alignments into dense segments, one alignment for each, and fills in
// plus strands. Other kinds stay as they are. Gives the list.
SeqAlign* make_dense(SeqAlign* aligns);

}  // namespace quorl

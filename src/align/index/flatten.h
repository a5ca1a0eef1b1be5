// A set of alignments as one parent with children of dense segments, which is what indexes are
// built on. All of this changes the alignment itself.
#pragma once

#include "objects/alignment.h"

namespace quorl {

// Makes an alignment that isn't a set the parent of its content and of the alignments behind it.
// Takes the children of sets among the children in their place. False, and nothing changes, for
// null and for sets in deeper levels.
bool AlnMgr2UnpackSeqAlign(SeqAlign* align);

// Turns the diagonals of an alignment into dense segments. It keeps the first one; each other
// becomes a partial alignment behind it.
void AlnMgr2ConvertDendiagToDensegChain(SeqAlign* align);
// The same for a list, in which dense segments without strands get plus ones. Other kinds stay as
// they are. Gives the list.
SeqAlign* AlnMgr2ConvertAllToDenseSeg(SeqAlign* aligns);

}  // namespace quorl

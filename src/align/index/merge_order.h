// The order in which pairwise alignments join a multiple one: along a maximum spanning tree, whose
// vertices are stretches of sequences and whose edges are the pairs, by their scores.
#pragma once

#include <vector>

#include "align/index/index_records.h"

namespace quorl {

// Pairs that the tree doesn't reach, and whose sequences it doesn't have, are left out. The
// children must be indexed.
std::vector<SeqAlign*> merge_order(const std::vector<SeqAlign*>& pairs);

}  // namespace quorl

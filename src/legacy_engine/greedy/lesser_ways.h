// A greedy search can find an alignment from several matches, each time with other gaps or another
// end. Only the best of those ways is to stay.
#pragma once

namespace quorl {

struct QUORL_HitList;

// Drops HSPs that add nothing to better ones, and leaves the others sorted by query and diagonal.
void drop_lesser_ways(QUORL_HitList* hits);

}  // namespace quorl

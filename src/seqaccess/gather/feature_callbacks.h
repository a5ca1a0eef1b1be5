// Callbacks of GatherEntity for callers who want features of one kind and nothing else. With a
// target they find what lies on it without a feature index.
#pragma once

#include "seqaccess/gather/gather.h"

namespace quorl {

// The first coding region goes to the SeqFeat* that `user_data` points at, and ends the walk.
bool GetFeatCDS(GatherItemContext* item);
// All proteins, or genes, go to the end of a std::vector<SeqFeat*>.
bool GetFeatProt(GatherItemContext* item);
bool GetFeatGenes(GatherItemContext* item);

}  // namespace quorl

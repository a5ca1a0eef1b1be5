// Collects the features of entries, sorted and with their genes.
#pragma once

#include <cstdint>
#include <functional>

#include "flatfile/legacy/entries.h"
#include "seqaccess/features/index.h"

namespace quorl {

void GetSeqFeat(Awp& run);  // for all entries
// The same from the map that a map entry consists of; gives how many features it has.
int32_t GetMapFeats(Awp& run, VQEntry& entry);

// Visits the features that lie on a sequence, in order, and then those that begin on another one.
// Of one that goes on behind the end of a segment the context says that it ends there.
void each_feature_on(Bioseq* sequence,
                     const std::function<void(SeqFeat&, const FeatureIndexContext&)>& visit);

}  // namespace quorl

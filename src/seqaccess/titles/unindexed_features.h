// Finds the features that titles tell of by walking over the record, for records whose features are
// not indexed. Nothing in the record is changed.
#pragma once

#include "objects/forward.h"

namespace quorl {

// The longest protein feature on the sequence, the first of several. It stands with the sequence,
// else with the sets that hold the parts of a segmented one.
const SeqFeat* GetLongestProteinUnindexed(const Bioseq* protein);
// The first coding region of the protein's top entry whose product it is.
const SeqFeat* GatherProtCDS(const Bioseq* protein);
// The gene in the entry that contains the location most closely, the first of several.
const SeqFeat* GetBestGeneUnindexed(const SeqLoc* location, SeqEntry* entry);

// While it lives, the last two remember what they see of an entry, which must not change meanwhile:
// the proteins of a genome would else take a walk over all its features each.
class RememberedFeatures {
 public:
  RememberedFeatures();
  ~RememberedFeatures();
  RememberedFeatures(const RememberedFeatures&) = delete;
  RememberedFeatures& operator=(const RememberedFeatures&) = delete;
};

}  // namespace quorl

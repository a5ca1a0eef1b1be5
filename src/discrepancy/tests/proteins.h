// The proteins of coding regions, for the fixes that need or change them.
#pragma once

#include "objects/forward.h"

namespace quorl {

// The largest protein feature on the product; null for none.
SeqFeat* FindBestProtein(const SeqFeat* coding_region);
// Translates a coding region anew, with its product's features and completeness. One that has no
// product gets it. Nothing happens to pseudogenes, and when there is no translation.
void RetranslateOneCDS(SeqFeat* coding_region, bool include_stop, bool no_stop_at_complete_end);

}  // namespace quorl

// Prints the feature table.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

void PrintSourceFeat(Awp& run, VQEntry& entry);
// The feature at the paragraph's index.
void PrintNAFeatByNumber(Awp& run, VQEntry& entry);
void PrintAAFeatByNumber(Awp& run, VQEntry& entry);  // in protein formats

}  // namespace quorl

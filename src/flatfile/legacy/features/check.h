// Whether a feature can be printed so that other programs read it.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

// Writes the text of the location. Imported features keep the one that they came with, as long as
// it can be read. False when no text can, and the report is a strict one.
bool CheckAndGetNAFeatLoc(const Awp& run, const VQEntry& entry, PrintedFeature& feature);

// Are key, location and qualifiers of a feature on nucleotides legal, or can they be repaired?
bool CheckNAFeat(const Awp& run, const VQEntry& entry, const SeqFeat& feature);

}  // namespace quorl

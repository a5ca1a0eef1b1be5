// Features in the form in which they are printed: checked against the vocabulary of flat files, and
// written.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

// Checks key and qualifiers, and repairs them where the mode asks for it. False when they can't be
// repaired.
bool ValidateNAImpFeat(const Awp& run, const SeqFeat* from, PrintedFeature& feature);

// Writes the paragraph. A feature of the record has a link on its key; null for others, whose notes
// become one.
void PrintImpFeat(const Awp& run, const VQEntry& entry, PrintedFeature feature,
                  const ItemRef* item);

}  // namespace quorl

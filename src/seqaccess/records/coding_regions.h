// The coding regions of an entry.
#pragma once

#include "objects/forward.h"

namespace quorl {

// A copy of the first coding region that has a location; null for none.
SeqFeat* FindCodingRegion(SeqEntry* entry);
// The last base of every exon that another one follows, as an equiv location; with `on_protein` the
// amino acids that they code for. Null when nothing is spliced.
SeqLoc* FindSpliceSites(SeqEntry* entry, bool on_protein);

}  // namespace quorl

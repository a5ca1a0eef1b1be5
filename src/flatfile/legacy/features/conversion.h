// Converts features of any kind to what is printed: a key, a location and the qualifiers that come
// from the feature's own data.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

// Null for kinds that have none.
const char* GetNAFeatKey(const Awp& run, const SeqFeat& feature);

// The sequence that a cross-reference about the whole of this one names, unless it is a record of
// the three databases itself.
const SeqId* CheckXrefFeat(const Bioseq& sequence, const SeqFeat& feature);

enum class Conversion { print, nothing, drop };
Conversion ConvertToNAImpFeat(const Awp& run, const VQEntry& entry, SortStruct& from,
                              PrintedFeature& to);  // for nucleotide formats
Conversion ConvertToAAImpFeat(const Awp& run, const VQEntry& entry, SortStruct& from,
                              PrintedFeature& to);  // for protein formats

}  // namespace quorl

// Choosing among the alignments of a search afterwards. The functions take a chain over, free what
// they don't keep and give the rest.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Keeps the alignments with subjects that the kx numbers name.
SeqAlign* QuorlPruneSeqAlignByKxList(SeqAlign* aligns, std::vector<int32_t> kxs);
// The same for numbers in ascending order.
SeqAlign* QuorlPruneSeqAlignBySortedKxList(SeqAlign* aligns, std::span<const int32_t> kxs);

// Keeps the alignments with e-values from `lowest` to `highest`. When the first of several that
// were dropped for being too good has the subject of the next one kept, that one gets a score
// "warning".
SeqAlign* QuorlPruneSeqAlignByEvalueRange(SeqAlign* aligns, double lowest, double highest);

}  // namespace quorl

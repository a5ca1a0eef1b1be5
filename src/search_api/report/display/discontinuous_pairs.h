// Alignments in which the search declined some pairs: each subject under the query, with what is
// not aligned in lower case.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"

namespace quorl {

enum DiscontinuousView : uint8_t {
  kTextView = 1,     // with a line between the two that tells which letters match
  kBrowserView = 6,  // matches have colors
};

// Prints one alignment after the other, each below its score header; `options` are ReportOption
// bits, the masks are the query's. Nucleotides (`is_na`) have no similar pairs. Ends with false at
// the first one that can't be shown.
bool OVR_DisplayQuorlPairList(const SeqAlign* aligns, const ValNode* masks, std::FILE* file,
                              bool is_na, uint32_t options, uint8_t view);

}  // namespace quorl

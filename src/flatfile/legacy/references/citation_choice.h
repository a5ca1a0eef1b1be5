// Which citation of a publication is printed, and whether it can be.
#pragma once

#include <cstdint>

#include "flatfile/legacy/job.h"
#include "objects/forward.h"

namespace quorl {

// Above 0 for a citation that can be printed, else why not.
enum CitationCheck : int16_t {
  CITATION_SOUND = 1,
  CITATION_UNPRINTABLE = -1,
  CITATION_WITHOUT_AUTHORS = -2,
  CITATION_WITHOUT_TITLE = -3,    // of its journal
  CITATION_WITHOUT_JOURNAL = -4,  // and without a text
  CITATION_WITHOUT_DATE = -5,
};
CitationCheck ValidatePub(const Bioseq* sequence, const Pub& citation);

// Of equivalent citations the one with a date, else the best that there is. With `any`, the first
// one before none.
const Pub* FlatRefBest(const Pub* publication, bool post, bool any);

// A sequence that names patents shows no others. *number receives the sequence's number in its
// patent, and may be null.
bool FlatIgnoreThisPatentPub(const Bioseq* sequence, const Pub& citation, int32_t* number);

}  // namespace quorl

// Marks on an annotation that tell displays which search its alignments come from.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

// The numbers of searches, as annotations carry them.
enum SearchType : uint8_t {
  kSearchQuorln = 1,
  kSearchQuorlp = 2,
  kSearchQuorlx = 3,
  kSearchTquorln = 4,
  kSearchTquorlx = 5,
};

// The label is the search's name unless one is given.
void AddAlignInfoToSeqAnnot(SeqAnnot* annot, uint8_t search_type, const char* label = nullptr);
// 0 for an annotation without a mark.
uint8_t search_type_of(const SeqAnnot* annot);

}  // namespace quorl

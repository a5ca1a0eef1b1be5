// Marks on an annotation that tell displays which search its alignments come from.
#pragma once

#include <cstdint>
#include <string>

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

// What an annotation says of its alignments.
struct AlignmentMark {
  enum Kind : uint8_t { kNone, kSearch, kConsistency, kFluorescence } kind = kNone;
  uint8_t value = 0;  // of a search its SearchType
  std::string label = {};
};
AlignmentMark get_align_annot_qual(const SeqAnnot* annot);

}  // namespace quorl

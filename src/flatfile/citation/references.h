// The references of a page.
#pragma once

#include <cstdint>
#include <string>

#include "flatfile/job.h"
#include "record_utils/publication_facts.h"

namespace quorl {

struct FFRefBlock : FFBlock {
  FFRefBlock() : FFBlock(BLOCK_REFERENCE) {}

  PublicationFacts facts;              // its date belongs to the record
  std::string label;                   // tells the work apart when the databases don't know it
  int32_t serial = 0;                  // as it is printed, 0 until it is numbered
  uint8_t sites = 0;                   // REFTYPE_...
  Owned<SeqLoc, SeqLocFree> location;  // that it is about
  int32_t left = 0, right = 0;         // the same as a range
  std::string authors;
  int32_t feature_position = 0;  // of a publication feature in the index, else 0
  std::string figure, map_location;
  bool poly_a = false;
};

// Does the citation of a feature name this reference?
bool MatchCit(const Pub* citation, const FFRefBlock& reference);
// The serial number's place: from 1, 0 for none.
int32_t MatchRef(const Pub* citation, const std::vector<FFRefBlock*>& references);

}  // namespace quorl

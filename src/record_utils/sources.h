// The organism that a sequence comes from, and how the sequence was made.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct SequenceSource {
  BioSource* source = nullptr;    // null when nothing is said of it
  const char* taxname = nullptr;  // null unless it has text
  uint8_t genetic_code = 0;       // 0 if unknown
  bool mitochondrial = false, plastid = false;
};
// From the first source descriptor, from the sequence outward.
SequenceSource BioseqToGeneticCode(Bioseq* sequence);

const char* lineage_of(const BioSource* source);  // null for none
bool IsTSA(Bioseq* sequence);                     // assembled from transcripts

}  // namespace quorl

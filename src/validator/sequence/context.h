// A sequence together with all that applies to it: its own descriptors and those of the sets around
// it, and the features that lie on it.
#pragma once

#include "validator/state.h"

namespace quorl {

// What the checks of single descriptors and features learn about their sequence. Descriptors come
// from the sequence outward, so the first of a kind is the nearest.
struct BioseqValidState {
  ValidStruct* state;
  Bioseq* bioseq;

  bool isProtein = false, isMrna = false, isPreRna = false;
  bool isArtificial = false;  // made by people, as its source says
  bool isSynthetic = false;   // ... as its organism's name says
  bool gotPub = false;

  // Proteins that cover the whole sequence: all, and by their processing (PROT_...).
  int32_t fullLengthProtRefs = 0, fullLengthProtRefsByKind[5] = {};

  // The first of each kind of value and descriptor; -1 or null for none yet.
  int32_t first_mol = -1;
  int32_t first_modifier[4] = {-1, -1, -1, -1};  // nucleic acid, location, completeness, ends
  int32_t first_biomol = -1, first_tech = -1, first_completeness = -1;
  const SeqDescr* first_block[25] = {};  // of database blocks, by DESCR_...
  const Date *create_date = nullptr, *update_date = nullptr;
  const OrgRef* firstOrg = nullptr;
};

// The nearest descriptor of a kind that applies to the sequence, with or without the feature index.
SeqDescr* nearest_descriptor(const ValidStruct* state, Bioseq* sequence, uint8_t kind);

// The checks of one sequence in its context.
void ValidateBioseqContext(ValidStruct* state, Bioseq* sequence);

}  // namespace quorl

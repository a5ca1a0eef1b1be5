// Citations: of sequences, of features and of submissions.
#pragma once

#include <string>

#include "validator/state.h"

namespace quorl {

void ValidatePubdesc(ValidStruct* state, const Pubdesc* publication);
void ValidateCitSub(ValidStruct* state, const CitSub* citation);
void ValidateAffil(ValidStruct* state, const Affil* affiliation);
void ValidateSfpCit(ValidStruct* state, const SeqFeat* feature);
// Does a descriptor behind this one, or of a set around it, cite the same entry of the literature
// database?
void LookForMultiplePubs(ValidStruct* state, const SeqDescr* descriptor);
// Are two descriptors of the sequence the same publication, by their texts?
void LookForMultipleUnpubPubs(ValidStruct* state, Bioseq* sequence);

// A text that is the same for the same work only, empty for none: that of the first citation of
// a chain that says more than a number in the record.
std::string MakePubLabelString(const Pub* citations);
bool is_only_serial_number(const Pub* citation);

}  // namespace quorl

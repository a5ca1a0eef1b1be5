// The biological source of a sequence: its organism, qualifiers, place and specimens.
#pragma once

#include "validator/state.h"

namespace quorl {

struct BioSource;

// Of the feature or descriptor at hand.
void ValidateBioSource(ValidStruct* state, const BioSource* source);
void ValidateLocationForHIV(ValidStruct* state, const BioSource* source, Bioseq* sequence);
bool IsLocationOrganelle(uint8_t genome);

}  // namespace quorl

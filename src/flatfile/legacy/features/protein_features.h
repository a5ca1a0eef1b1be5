// Features of a protein as they are shown on the nucleotides that code for it.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// The feature as a new import feature, at its place on the nucleotides. Null for a kind that isn't
// shown there, or for one that lies outside of the coding region.
SeqFeat* CreateImpFeatFromProt(const SeqFeat* protein_feature, const SeqFeat* coding_region);

const char* peptide_key(uint8_t processed);  // PROT_...; null for a whole protein
std::string site_note(int32_t site);         // "active site"

}  // namespace quorl

// Titles made from the biological source of a sequence.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// "Zea mays strain X chromosome 3 clone Y"; the suffix comes last.
std::string UseOrgMods(const BioSource* source, const char* suffix, uint8_t technique,
                       bool pooled_clones);
// "Escherichia coli plasmid pX1, complete sequence".
std::string MakeCompleteChromTitle(const BioSource* source, uint8_t completeness);

}  // namespace quorl

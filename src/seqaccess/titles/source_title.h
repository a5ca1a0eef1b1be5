// Titles made from the biological source of a sequence.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

// "Zea mays strain X chromosome 3 clone Y"; the suffix comes last.
std::string UseOrgMods(const BioSource* source, const char* suffix, uint8_t technique,
                       bool pooled_clones, TitleRules rules);
// "Escherichia coli plasmid pX1, complete sequence".
std::string MakeCompleteChromTitle(const BioSource* source, uint8_t completeness, TitleRules rules);
// " clone X", ", 5 clones" or nothing.
std::string clones_text(const BioSource* source, bool pooled);

}  // namespace quorl

// The primers of the reactions that a sample was amplified with, and what counts as no value.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Pairs of primers whose sequences are known have a qualifier; what is known of others stands in
// the note.
enum class PrimerPlace { qualifier, note };

std::vector<std::string> primer_sets(const BioSource& source, PrimerPlace place);  // of subsources
std::vector<std::string> primer_reactions(const BioSource& source, PrimerPlace place);

bool StringIsJustQuotes(std::string_view text);

}  // namespace quorl

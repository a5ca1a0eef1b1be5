// The accessions that a record had before, as its ACCESSION line lists them.
#pragma once

#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Twenty or more are tidied up: texts that are no accessions go, and more than five in a row become
// a range such as "AB000001-AB000009". Those of whole-genome projects come first.
std::vector<std::string> GetSecondaryAccessions(const ValNode* accessions);

}  // namespace quorl

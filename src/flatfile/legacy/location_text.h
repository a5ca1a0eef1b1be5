// Locations as this generator writes them: "complement(join(12..78,AB123456.1:134..>202))".
#pragma once

#include <optional>
#include <string>

#include "objects/forward.h"

namespace quorl {

// As it is seen from a sequence; none when a part can't be written. `post`: tell why.
std::optional<std::string> FlatLoc(Bioseq* sequence, const SeqLoc* location, bool post = false);

}  // namespace quorl

// Free text of a record whose web addresses become links.
#pragma once

#include <string_view>

#include "flatfile/text/flat_text.h"

namespace quorl {

// Tildes become line ends, double quotes apostrophes.
void AddCommentWithURLlinks(FFString& to, std::string_view text);

}  // namespace quorl

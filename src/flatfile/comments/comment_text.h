// Free text of a record whose web addresses become links.
#pragma once

#include <string_view>

#include "flatfile/text/flat_text.h"

namespace quorl {

// Is there script or an embedded object in the text? Such a text gets no links.
bool CommentHasSuspiciousHtml(std::string_view text);

// Tildes become line ends, double quotes apostrophes.
void AddCommentWithURLlinks(FFString& to, std::string_view text);

}  // namespace quorl

// The layouts of reports: which paragraphs each format has, in order.
#pragma once

#include <optional>
#include <vector>

#include "flatfile/legacy/entries.h"

namespace quorl {

// Fills the entries with what the format prints, and lists its paragraphs. None for an unknown
// format.
std::optional<std::vector<Pap>> lay_out_report(Awp& run);

}  // namespace quorl

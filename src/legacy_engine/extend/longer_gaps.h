// Nucleotide hits are extended twice. At first only over short gaps, so that each finds an
// alignment of its own. What longer gaps add comes afterwards and can't make a good hit vanish in a
// better one beside it.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "legacy_engine/core/hsp.h"

namespace quorl {

// Gives an HSP as it is with longer gaps, its alignment included, or nothing when it can't go on.
using LongerHsp = std::function<std::optional<QUORL_HSP>(const QUORL_HSP&)>;

// Lets the HSPs go on, the best ones first. One that would only run into a better one stays as it
// is. Gives those that are now parts of others: the caller drops them.
std::vector<QUORL_HSP**> follow_longer_gaps(std::vector<QUORL_HSP**> slots,
                                            const LongerHsp& longer_hsp);

}  // namespace quorl

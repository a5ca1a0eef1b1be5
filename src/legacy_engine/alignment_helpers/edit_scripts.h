// Alignments between two locations, from runs of pairs and gaps (see core/edit_script.h).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "objects/forward.h"

namespace quorl {

// A stretch without gaps in both sequences; ends are inclusive.
struct AlignedStretch {
  int32_t first_from, first_to;
  int32_t second_from, second_to;
};
// What is left out between two stretches becomes gaps, those of the first sequence before those of
// the second.
std::vector<GapXEditScript> convert_array_to_EditScript(std::span<const AlignedStretch> stretches);

// The runs from an offset in each location on, as dense segments. Gaps at both ends are left out
// unless they are to be kept. Null, with a message, when nothing else is there.
SeqAlign* ConvertEditScript(std::span<const GapXEditScript> script, const SeqLoc* first,
                            const SeqLoc* second, int32_t first_offset, int32_t second_offset,
                            bool keep_end_gaps);
// The same from stretches, with a score.
SeqAlign* make_align(std::span<const AlignedStretch> stretches, double score, const SeqLoc* first,
                     const SeqLoc* second);

}  // namespace quorl

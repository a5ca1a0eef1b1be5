// The places where a pattern search found something, which the editor's user steps through.
#pragma once

#include <cstdint>
#include <vector>

#include "align/editor/selection.h"

namespace quorl {

// A chain with an item for each match that lies on one of the sequences. The list holds locations,
// and stays the caller's.
SelStruct* SetupMatchPatList(const ValNode* matches, const std::vector<EditedSequence>& sequences);

// Selects the match behind the current one, or the first for null, and gives it; behind the last
// one they begin again. From position 1 on, matches that begin before it are passed over. Beeps
// when there is no other match.
const SelStruct* ShowNextPattern(const SelStruct* matches, const SelStruct* current,
                                 int32_t position);
const SelStruct* ShowPrecPattern(const SelStruct* matches, const SelStruct* current);

}  // namespace quorl

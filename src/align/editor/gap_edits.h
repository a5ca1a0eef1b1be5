// Moves the residues of a line against the other rows, while the columns stay aligned or unaligned.
// These give false when they change nothing.
#pragma once

#include <cstdint>

#include "align/editor/row_model.h"

namespace quorl {

// An aligned gap in front of the column. What lies behind it moves up to the next aligned gap at
// the end of a block, or to the end of the row; so nothing does in such a gap.
bool PLAXOR_InsertGap(PLAXOR_Model* model, int32_t line, int32_t column);
// Takes an aligned gap out, so that all behind it moves to the left.
bool PLAXOR_RemoveGap(PLAXOR_Model* model, int32_t line, int32_t column);
// Columns to the right, or to the left for a negative number. Rows grow where that needs room. With
// `clean` no aligned gap stays at the end of a block that the line moved away from.
bool PLAXOR_ShiftRow(PLAXOR_Model* model, int32_t line, int32_t amount, bool clean);

// Moves a line until none of its gaps ends a block, or begins one with `at_ends` false. Gaps that
// no residue can fill stay.
void PLAXOR_RemoveAlignedGapsFromEndOfRow(PLAXOR_Model* model, int32_t line, bool at_ends);

// Unaligned columns at the ends. They can be removed when all rows have gaps there.
void PLAXOR_AddGapToStartOfAllRows(PLAXOR_Model* model);
void PLAXOR_AddGapToEndOfAllRows(PLAXOR_Model* model);
bool PLAXOR_RemoveGapFromStartOfAllRows(PLAXOR_Model* model);
bool PLAXOR_RemoveGapFromEndOfAllRows(PLAXOR_Model* model);
bool PLAXOR_CleanEnds(PLAXOR_Model* model);  // removes all of them

// Do blocks end where a row has a gap? The application property "plaxor_nogaps" says no by a first
// byte other than 0, and so does its absence.
bool keeps_end_gaps();

}  // namespace quorl

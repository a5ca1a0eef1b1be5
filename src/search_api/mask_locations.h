// Masked stretches of the queries, as locations on their sequences and as ranges of their contexts.
#pragma once

#include "objects/forward.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

// A list of masks has a node for each masked query; its data is a packed-int location.
QuorlMaskLoc* QuorlMaskLocFromSeqLoc(const ValNode* masks, const SeqLoc* queries,
                                     QuorlProgramNumber program);
// The choice of a node is the frame of a translated query, from 1 to 6, else 0.
ValNode* QuorlMaskLocToSeqLoc(QuorlProgramNumber program, const QuorlMaskLoc* mask,
                              const SeqLoc* queries);
// Frames 1, 2, 3, -1, -2, -3 as the choices 1 to 6 of a list of masks, and back; 0 for any other.
uint8_t FrameToDefine(int16_t frame);
int16_t DefineToFrame(uint8_t code);
// The frame, -3 to 3, that the whole sequence has where a stretch of it has this one.
int16_t frame_on_sequence(const SeqLoc* stretch, int16_t frame);
ValNode* Quorl_ValNodeMaskListFree(ValNode* masks);

// Do two queries lead to the same record? Reports would take one for the other.
bool QuorlSeqlocsHaveDuplicateIDs(const SeqLoc* queries);

}  // namespace quorl

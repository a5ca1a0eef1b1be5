// The ungapped parameters of every query context, each from its own composition.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct Quorl_Message;

// Sets the ideal block: what the matrix gives for the standard composition on both sides.
int16_t Quorl_ScoreBlkKbpIdealCalc(QuorlScoreBlk* block);

// Sets the ideal block and the standard and position-specific ungapped ones. Contexts without
// statistics become invalid, with a message; 1 when none is left.
int16_t Quorl_ScoreBlkKbpUngappedCalc(QuorlProgramNumber program, QuorlScoreBlk* block,
                                      const uint8_t* query, QuorlQueryInfo* query_info,
                                      Quorl_Message** messages);

}  // namespace quorl

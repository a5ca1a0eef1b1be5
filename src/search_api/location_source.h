// A list of sequence locations as the core engine's source of subjects: each is searched for
// itself, without the statistics of a database.
#pragma once

#include "objects/forward.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlSeqSrc;

// Reads all subjects at once. Their ordinal ids are their places in the list, from 0.
QuorlSeqSrc* MultiSeqQuorlSeqSrcInit(const SeqLoc* subjects, QuorlProgramNumber program);

}  // namespace quorl

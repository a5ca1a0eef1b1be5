// From locations on sequences to the concatenated residues and contexts that the core engine works
// on.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct QuorlQueryInfo;
struct QuorlQuerySetUpOptions;
struct QuorlSequenceBlk;

// All queries of a batch. The lower-case masks (a list with a location of each query) may be null.
int16_t QUORL_SetUpQuery(QuorlProgramNumber program, const SeqLoc* queries,
                         const QuorlQuerySetUpOptions* options, const ValNode* lower_case,
                         QuorlQueryInfo** info_out, QuorlSequenceBlk** query_out);
// One subject that is no database entry.
int16_t QUORL_SetUpSubject(QuorlProgramNumber program, const SeqLoc* subject,
                           QuorlSequenceBlk** subject_out);

}  // namespace quorl

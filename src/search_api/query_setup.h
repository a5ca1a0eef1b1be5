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

// In batches with so many, threads without other work help with what each query needs.
inline constexpr int32_t kManyResidues = 1 << 18;

// All queries of a batch.
int16_t QUORL_SetUpQuery(QuorlProgramNumber program, const SeqLoc* queries,
                         const QuorlQuerySetUpOptions* options, QuorlQueryInfo** info_out,
                         QuorlSequenceBlk** query_out);
// Gives them their masks: a list with locations on each query, or null.
void set_query_masks(QuorlProgramNumber program, const SeqLoc* queries, const ValNode* masks,
                     const QuorlQueryInfo* info, QuorlSequenceBlk* query);
// One subject that is no database entry.
int16_t QUORL_SetUpSubject(QuorlProgramNumber program, const SeqLoc* subject,
                           QuorlSequenceBlk** subject_out);

}  // namespace quorl

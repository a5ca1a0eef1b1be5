// The HSPs of one subject are aligned again, with an edit script, and get their final statistics.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"
#include "search_core/extend/pair_scores.h"

namespace quorl {

struct SearchStage;
struct QUORL_GapAlignStruct;
struct QuorlQueryInfo;
struct QuorlScoringOptions;
struct QuorlSequenceBlk;
struct Quorl_HSP;
struct Quorl_HSPList;

// Aligns the HSPs of one subject. When an alignment runs into the end of a partially fetched
// subject, `*fence_hit` is set and the list is as it came; call again with the flag still set and
// more of the subject. `fence_hit` may be null. `sbp` has the statistics. A translated subject has
// its genetic code.
int16_t Quorl_TracebackFromHSPList(const SearchStage& stage, Quorl_HSPList* list,
                                   QuorlSequenceBlk* subject_blk, QUORL_GapAlignStruct* gap_align,
                                   const QuorlScoreBlk* sbp, bool* fence_hit);

// Counts the identical pairs of all HSPs again, with other letters of the query: those that masks
// have hidden. The blocks are as for the alignment.
void Quorl_HSPListCountIdentities(QuorlProgramNumber program, Quorl_HSPList* list,
                                  const QuorlSequenceBlk* query_blk, QuorlSequenceBlk* subject_blk,
                                  const QuorlQueryInfo* query_info,
                                  const QuorlScoringOptions* score_options);

// Whether the pairs around the HSP's seed score well enough to start an alignment there.
bool QUORL_CheckStartForGappedAlignment(const Quorl_HSP* hsp, const uint8_t* query,
                                        const uint8_t* subject, const PairScores& scores);
// Moves the result of the last alignment into the HSP.
int16_t Quorl_HSPUpdateWithTraceback(QUORL_GapAlignStruct* gap_align, Quorl_HSP* hsp);
// The encoding in which the second stage fetches subjects.
int32_t Quorl_TracebackGetEncoding(QuorlProgramNumber program);

}  // namespace quorl

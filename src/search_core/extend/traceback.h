// The second stage of a search: every HSP that the first stage found is aligned again, with an edit
// script, and gets its final statistics.
#pragma once

#include <cstdint>

#include "search_core/engine/messages.h"
#include "search_core/engine/program_kind.h"
#include "search_core/extend/pair_scores.h"

namespace quorl {

struct PSIQuorlOptions;
struct QUORL_GapAlignStruct;
struct QuorlDatabaseOptions;
struct QuorlEffectiveLengthsOptions;
struct QuorlEffectiveLengthsParameters;
struct QuorlExtensionOptions;
struct QuorlExtensionParameters;
struct QuorlHSPStream;
struct QuorlHitSavingOptions;
struct QuorlHitSavingParameters;
struct QuorlProfileDbInfo;
struct QuorlQueryInfo;
struct QuorlScoringOptions;
struct QuorlScoringParameters;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;
struct Quorl_HSP;
struct Quorl_HSPList;
struct Quorl_HSPResults;
struct SPHIPatternSearchBlk;

// Reads the stream to its end and makes the results. 103 when the search was interrupted; then
// there are no results.
int16_t QUORL_ComputeTraceback(
    QuorlProgramNumber program, QuorlHSPStream* stream, const QuorlSequenceBlk* query,
    QuorlQueryInfo* query_info, const QuorlSeqSrc* seq_src, QUORL_GapAlignStruct* gap_align,
    QuorlScoringParameters* score_params, const QuorlExtensionParameters* ext_params,
    QuorlHitSavingParameters* hit_params, QuorlEffectiveLengthsParameters* eff_len_params,
    const QuorlDatabaseOptions* db_options, const PSIQuorlOptions* psi_options,
    const QuorlProfileDbInfo* profile_db, const SPHIPatternSearchBlk* pattern_blk,
    Quorl_HSPResults** results, QuorlInterrupt interrupt, SQuorlProgress* progress,
    int32_t thread_count = 1);

// The same from options, for a search whose first stage ran elsewhere.
int16_t Quorl_RunTracebackSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const QuorlDatabaseOptions* db_options,
    const PSIQuorlOptions* psi_options, QuorlScoreBlk* sbp, QuorlHSPStream* stream,
    const QuorlProfileDbInfo* profile_db, const SPHIPatternSearchBlk* pattern_blk,
    Quorl_HSPResults** results, int32_t thread_count = 1);

// Aligns the HSPs of one subject. When an alignment runs into the end of a partially fetched
// subject, `*fence_hit` is set and the list is as it came; call again with the flag still set and
// the whole subject. `fence_hit` may be null.
int16_t Quorl_TracebackFromHSPList(QuorlProgramNumber program, Quorl_HSPList* list,
                                   const QuorlSequenceBlk* query_blk, QuorlSequenceBlk* subject_blk,
                                   const QuorlQueryInfo* query_info,
                                   QUORL_GapAlignStruct* gap_align, const QuorlScoreBlk* sbp,
                                   const QuorlScoringParameters* score_params,
                                   const QuorlExtensionOptions* ext_options,
                                   const QuorlHitSavingParameters* hit_params,
                                   const uint8_t* genetic_code, bool* fence_hit);

// Counts the identical pairs of all HSPs again, with other letters of the query: those that masks
// have hidden. The blocks and the genetic code are as for the alignment.
void Quorl_HSPListCountIdentities(QuorlProgramNumber program, Quorl_HSPList* list,
                                  const QuorlSequenceBlk* query_blk, QuorlSequenceBlk* subject_blk,
                                  const QuorlQueryInfo* query_info,
                                  const QuorlScoringOptions* score_options,
                                  const uint8_t* genetic_code);

// Whether the pairs around the HSP's seed score well enough to start an alignment there.
bool QUORL_CheckStartForGappedAlignment(const Quorl_HSP* hsp, const uint8_t* query,
                                        const uint8_t* subject, const PairScores& scores);
// Moves the result of the last alignment into the HSP.
int16_t Quorl_HSPUpdateWithTraceback(QUORL_GapAlignStruct* gap_align, Quorl_HSP* hsp);
// The encoding in which the second stage fetches subjects.
int32_t Quorl_TracebackGetEncoding(QuorlProgramNumber program);

}  // namespace quorl

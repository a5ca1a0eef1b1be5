// The search itself: every subject of a source through the preliminary stage into the HSP stream,
// and the traceback of what the stream kept. All functions return 0 or a failure status.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/run/setup.h"

namespace quorl {

class JointWords;
struct Quorl_HSPResults;

// The whole search in the calling thread.
int16_t Quorl_RunFullSearch(const CoreSearch& search, Quorl_HSPResults** results);

// One thread's part of the preliminary search. The stream and the diagnostics are shared under
// their locks. Threads that have finished help with long subjects. The traceback follows in
// Quorl_RunTracebackSearch (run/traceback_search.h).
int16_t Quorl_RunPreliminarySearch(const CoreSearch& search);

// One thread's part of several preliminary searches that go over a database together, with a source
// of its own. Their options are the same, and `words` has their queries in the same order. Only for
// gapped searches of proteins. Word hits and extensions are all counted for the first search.
int16_t Quorl_RunJointSearch(std::span<const CoreSearch> searches, const JointWords& words,
                             const QuorlSeqSrc* seq_src);

// The same in a profile database, with all threads.
int16_t Quorl_RunJointProfileSearch(std::span<const CoreSearch> searches, int32_t thread_count);

// The same searches for callers that have each record by itself.
int16_t Quorl_RunFullSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QuorlScoreBlk* sbp, const QuorlScoringOptions* score_options,
    LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    const QuorlProfileDbInfo* rps_info, Quorl_Diagnostics* diagnostics,
    Quorl_HSPResults** results_out, QuorlInterrupt interrupt, SQuorlProgress* progress);
int16_t Quorl_RunPreliminarySearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options, QuorlScoreBlk* sbp,
    const LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    Quorl_Diagnostics* diagnostics);
int16_t Quorl_RunTracebackSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const QuorlDatabaseOptions* db_options,
    const PSIQuorlOptions* psi_options, QuorlScoreBlk* sbp, QuorlHSPStream* stream,
    const QuorlProfileDbInfo* profile_db, const SPHIPatternSearchBlk* pattern_blk,
    Quorl_HSPResults** results);

}  // namespace quorl

// The search itself: every subject of a source through the preliminary stage into the HSP stream,
// and the traceback of what the stream kept. All functions return 0 or a failure status.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/engine/messages.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

class JointWords;
struct LookupTableWrap;
struct LookupTableOptions;
struct PSIQuorlOptions;
struct Quorl_HSPResults;
struct QUORL_GapAlignStruct;
struct QuorlDatabaseOptions;
struct QuorlEffectiveLengthsOptions;
struct QuorlEffectiveLengthsParameters;
struct QuorlExtensionOptions;
struct QuorlExtensionParameters;
struct QuorlHitSavingOptions;
struct QuorlHitSavingParameters;
struct QuorlHSPStream;
struct QuorlInitialWordOptions;
struct QuorlProfileDbInfo;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlScoringOptions;
struct QuorlScoringParameters;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;

// The whole search in the calling thread.
int16_t Quorl_RunFullSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QuorlScoreBlk* sbp, const QuorlScoringOptions* score_options,
    LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    const QuorlProfileDbInfo* rps_info, Quorl_Diagnostics* diagnostics,
    Quorl_HSPResults** results_out, QuorlInterrupt interrupt, SQuorlProgress* progress);

// One thread's part of the preliminary search. Each thread has query information and a source of
// its own; the stream and the diagnostics are shared under their locks. `thread_count` threads are
// at work: those that have finished help with long subjects. The traceback follows in
// Quorl_RunTracebackSearch (extend/traceback.h).
int16_t Quorl_RunPreliminarySearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options, QuorlScoreBlk* sbp,
    const LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    Quorl_Diagnostics* diagnostics, int32_t thread_count = 1);

// One of several searches that go over a database together.
struct JointSearch {
  const QuorlSequenceBlk* query;
  const QuorlQueryInfo* query_info;
  QuorlScoreBlk* sbp;
  QuorlHSPStream* hsp_stream;
  Quorl_Diagnostics* diagnostics;  // word hits and extensions are all counted for the first one
};

// One thread's part of their preliminary searches, whose options are the same. `words` has their
// queries in the same order. Only for gapped searches of proteins in a database.
int16_t Quorl_RunJointSearch(QuorlProgramNumber program, std::span<const JointSearch> searches,
                             const JointWords& words, const QuorlSeqSrc* seq_src,
                             const QuorlScoringOptions* score_options,
                             const QuorlInitialWordOptions* word_options,
                             const QuorlExtensionOptions* ext_options,
                             const QuorlHitSavingOptions* hit_options,
                             const QuorlEffectiveLengthsOptions* eff_len_options,
                             const QuorlDatabaseOptions* db_options);

// The same in a profile database, with all threads.
int16_t Quorl_RunJointProfileSearch(QuorlProgramNumber program,
                                    std::span<const JointSearch> searches,
                                    const LookupTableWrap* lookup_wrap, const QuorlSeqSrc* seq_src,
                                    const QuorlScoringOptions* score_options,
                                    const QuorlInitialWordOptions* word_options,
                                    const QuorlExtensionOptions* ext_options,
                                    const QuorlHitSavingOptions* hit_options,
                                    const QuorlEffectiveLengthsOptions* eff_len_options,
                                    const QuorlDatabaseOptions* db_options, int32_t thread_count);

// The preliminary search with parameters that stand already.
int16_t QUORL_PreliminarySearchEngine(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QUORL_GapAlignStruct* gap_align,
    const QuorlScoringParameters* score_params, const LookupTableWrap* lookup_wrap,
    const QuorlInitialWordOptions* word_options, const QuorlExtensionParameters* ext_params,
    QuorlHitSavingParameters* hit_params, QuorlEffectiveLengthsParameters* eff_len_params,
    const PSIQuorlOptions* psi_options, const QuorlDatabaseOptions* db_options,
    QuorlHSPStream* hsp_stream, Quorl_Diagnostics* diagnostics, QuorlInterrupt interrupt,
    SQuorlProgress* progress, int32_t thread_count = 1);

}  // namespace quorl

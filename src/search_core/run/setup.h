// What stands before a search: the masked query, its score block with the statistics of every
// context, the parameters and the workspace of the gapped stage.
#pragma once

#include <cstdint>

#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/program_kind.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct LookupTableWrap;
struct QUORL_GapAlignStruct;
struct QuorlHSPStream;
struct QuorlMaskLoc;
struct QuorlProfileDbInfo;
struct QuorlQueryInfo;
struct QuorlScoreBlk;
struct QuorlSeqLoc;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;
struct SPHIPatternSearchBlk;

// Finds the directory of a matrix file that is not built in: a new text to which the matrix name
// is appended, or null.
using QuorlMatrixPath = char* (*)(const char* matrix_name, bool is_protein);

// Masks the query and makes its score block. Fails with a message when no context has statistics.
// `lookup_segments_out` receives the stretches from which the word table is built, `mask_out` the
// mask in nucleotide coordinates; both may be null.
int16_t QUORL_MainSetUp(QuorlProgramNumber program, const QuorlQuerySetUpOptions* query_options,
                        const QuorlScoringOptions* scoring_options, QuorlSequenceBlk* query,
                        QuorlQueryInfo* query_info, double scale_factor,
                        QuorlSeqLoc** lookup_segments_out, QuorlMaskLoc** mask_out,
                        QuorlScoreBlk** sbp_out, Quorl_Message** message_out,
                        QuorlMatrixPath get_path);

int16_t QuorlSetup_ScoreBlkInit(const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
                                const QuorlScoringOptions* scoring_options,
                                QuorlProgramNumber program, QuorlScoreBlk** sbp_out,
                                double scale_factor, Quorl_Message** message_out,
                                QuorlMatrixPath get_path);
int16_t Quorl_ScoreBlkMatrixInit(QuorlProgramNumber program,
                                 const QuorlScoringOptions* scoring_options, QuorlScoreBlk* sbp,
                                 QuorlMatrixPath get_path);
int16_t Quorl_ScoreBlkKbpGappedCalc(QuorlScoreBlk* sbp, const QuorlScoringOptions* scoring_options,
                                    QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                    Quorl_Message** message_out);
// 0 when some context is valid, else 1.
int16_t QuorlSetup_Validate(const QuorlQueryInfo* query_info, const QuorlScoreBlk* sbp);

// What a search works with. All of it is the caller's.
struct CoreSearch {
  const SQuorlOptions* options;
  const QuorlSequenceBlk* query;
  QuorlQueryInfo* query_info;  // each thread has its own
  const QuorlSeqSrc* seq_src;  // the same
  QuorlScoreBlk* sbp;
  const LookupTableWrap* lookup_wrap;
  QuorlHSPStream* hsp_stream;                      // from the first stage to the second
  Quorl_Diagnostics* diagnostics;                  // may be null
  const QuorlProfileDbInfo* profile_db = nullptr;  // of searches in a profile database
  int32_t thread_count = 1;                        // that are at work, or may be
  QuorlInterrupt interrupt = nullptr;
  SQuorlProgress* progress = nullptr;
};

// The options as scores and the gapped workspace of one search thread, freed together.
struct SearchRecords {
  // The options of hit_params, with a looser limit than the user's. The last extension, linking and
  // the adjustment of scores can still make a hit many times better, so that a strict limit would
  // lose good ones. Who judges by it drops what is above the user's limit in the end.
  QuorlHitSavingOptions provisional;
  QuorlHitSavingOptions provisional_matches;  // those of match_params
  QuorlScoringParameters* score_params = nullptr;
  QuorlExtensionParameters* ext_params = nullptr;
  QuorlHitSavingParameters* hit_params = nullptr;
  // For the cutoffs of matches without gaps, when those have a limit that is looser still.
  QuorlHitSavingParameters* match_params = nullptr;
  QuorlEffectiveLengthsParameters* eff_len_params = nullptr;
  QUORL_GapAlignStruct* gap_align = nullptr;

  SearchRecords() = default;
  SearchRecords(const SearchRecords&) = delete;
  SearchRecords& operator=(const SearchRecords&) = delete;
  ~SearchRecords();

  SearchStage stage(const CoreSearch& search) const {
    return {search.options->program,
            search.query,
            search.query_info,
            score_params,
            ext_params,
            hit_params};
  }
};

// Makes them, once, and sets the search spaces of the query information.
int16_t QUORL_GapAlignSetUp(const CoreSearch& search, SearchRecords* made);

// Finds the pattern's occurrences in the query and stores them in the query information.
int16_t Quorl_SetPHIPatternInfo(QuorlProgramNumber program, const SPHIPatternSearchBlk* pattern,
                                const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
                                QuorlQueryInfo* query_info, Quorl_Message** message_out);

}  // namespace quorl

/*
 * Works out how large a search is in statistical terms: query length times database length, both
 * shortened for chance alignments. QUORL_GetSubjectTotals supplies the size of the database or
 * single subject. QUORL_CalcEffLengths takes sizes from the user's options first and from the
 * parameters otherwise, and writes the results into the contexts of the query.
 * QUORL_OneSubjectUpdateParameters runs the same calculation for one subject, then renews the hit,
 * word and linking parameters.
 */
#include "search_core/run/effective_lengths.h"

#include <algorithm>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/length_adjustment.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// By how much chance alignments shorten a query context and every database sequence.
int32_t length_adjustment(QuorlProgramNumber program, const QuorlScoringOptions* options,
                          const QuorlScoreBlk* sbp, int32_t context, int32_t query_length,
                          int64_t db_length, int32_t db_count) {
  const Quorl_KarlinBlk* ungapped = &sbp->kbp_std[context];
  double alpha = 0;
  double beta = 0;
  if (program == kQuorln) {
    Quorl_GetNuclAlphaBeta(options->reward, options->penalty, options->gap_open,
                           options->gap_extend, ungapped, options->gapped, &alpha, &beta);
  } else {
    QUORL_GetAlphaBeta(sbp->matrix_name.c_str(), &alpha, &beta, options->gapped, options->gap_open,
                       options->gap_extend, ungapped);
  }
  // The gapped and ungapped parameters must not be mixed: alpha and beta above were chosen by the
  // same `gapped` flag.
  const Quorl_KarlinBlk& block = options->gapped ? sbp->kbp_gap_std[context] : sbp->kbp[context];
  int32_t adjustment = 0;
  QUORL_ComputeLengthAdjustment(block.K, block.logK, alpha / block.Lambda, beta, query_length,
                                db_length, db_count, &adjustment);
  return adjustment;
}

// The search space that the user set for a context; 0 for none.
int64_t user_search_space(const QuorlEffectiveLengthsOptions* options, int32_t context,
                          Quorl_Message** messages) {
  if (options->search_space_count == 0) return 0;
  // With more than one entry the list is indexed by context, so it must reach up to the last one.
  if (options->search_space_count > 1) return options->search_spaces[context];
  if (context != 0) {
    Quorl_MessageWrite(messages, kMessageWarning, context,
                       "One search space is being used for multiple sequences");
  }
  return options->search_spaces[0];
}

}  // namespace

void QUORL_GetSubjectTotals(const QuorlSeqSrc* seq_src, int64_t* total_length, int32_t* count) {
  *total_length = -1;
  *count = -1;
  if (!seq_src) return;
  *total_length = QuorlSeqSrcGetTotLenStats(seq_src);
  // Totals meant for the statistics take precedence; the real ones stand in when those are
  // missing.
  if (*total_length <= 0) *total_length = QuorlSeqSrcGetTotLen(seq_src);
  if (*total_length > 0) {
    *count = QuorlSeqSrcGetNumSeqsStats(seq_src);
    if (*count < 1) *count = QuorlSeqSrcGetNumSeqs(seq_src);
    return;
  }
  // Without totals, sequence 0 is taken as the whole database. A negative length means failure and
  // leaves both results at -1.
  int32_t first = 0;
  const int32_t length = QuorlSeqSrcGetSeqLen(seq_src, &first);
  *total_length = length < 0 ? -1 : length;
  *count = length < 0 ? -1 : 1;
}

int16_t QUORL_CalcEffLengths(QuorlProgramNumber program, const QuorlScoringOptions* scoring_options,
                             const QuorlEffectiveLengthsParameters* eff_len_params,
                             const QuorlScoreBlk* sbp, QuorlQueryInfo* query_info,
                             Quorl_Message** message_out) {
  if (!sbp || !query_info) return -1;
  const QuorlEffectiveLengthsOptions* options = eff_len_params->options;
  int64_t db_length =
      options->db_total_length > 0 ? options->db_total_length : eff_len_params->db_total_length;
  // With neither a size nor a search space there is nothing to compute: the contexts stay as they
  // were, and this is no error.
  if (db_length == 0 && !QuorlEffectiveLengthsOptions_IsSearchSpaceSet(options)) return 0;
  // From nucleotides to amino acids, for a length from the user as well: 3000 letters count as
  // 1000.
  if (Quorl_SubjectIsTranslated(program)) db_length /= 3;
  const int32_t db_count = options->db_sequence_count >= 1 ? options->db_sequence_count
                                                           : eff_len_params->db_sequence_count;

  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    QuorlContextInfo& context = query_info->contexts[i];
    if (Quorl_ProgramIsPhiQuorl(program)) {  // the adjustment comes from the pattern
      // Here length_adjustment is an input and must be set beforehand. 1,000,000 letters in 1000
      // sequences with an adjustment of 20 give 980,000; the query length plays no part.
      context.search_space = db_length - static_cast<int64_t>(db_count) * context.length_adjustment;
      continue;
    }
    const int64_t given = user_search_space(options, i, message_out);
    // Stored before the test for validity, so that a skipped context holds the user's value or 0
    // and nothing left from an earlier call.
    context.search_space = given;
    context.length_adjustment = 0;
    if (!context.valid || context.query_length < 1) continue;

    const int32_t adjustment = length_adjustment(program, scoring_options, sbp, i,
                                                 context.query_length, db_length, db_count);
    context.length_adjustment = adjustment;
    // The user's search space stands, but the length adjustment has been computed all the same.
    if (given != 0) continue;
    // A database length that the user gives is meant as the effective one.
    const int64_t effective_db_length =
        options->db_total_length == 0 ? db_length - static_cast<int64_t>(db_count) * adjustment
                                      : db_length;
    // A query of 300 with an adjustment of 50, against 1,000,000 letters in 1000 sequences, gives
    // 950,000 * 250 = 237,500,000. With a database length from the user it would be 1,000,000 *
    // 250.
    if (__builtin_mul_overflow(effective_db_length, context.query_length - adjustment,
                               &context.search_space)) {
      context.search_space = INT64_MAX;  // a length that the user gave, or a damaged database
    }
  }
  return 0;
}

int16_t QUORL_OneSubjectUpdateParameters(QuorlProgramNumber program, uint32_t subject_length,
                                         const QuorlScoringOptions* scoring_options,
                                         QuorlQueryInfo* query_info, const QuorlScoreBlk* sbp,
                                         QuorlHitSavingParameters* hit_params,
                                         QuorlInitialWordParameters* word_params,
                                         QuorlEffectiveLengthsParameters* eff_len_params) {
  // For a translated subject this is the length in nucleotides, as QUORL_CalcEffLengths divides it
  // by 3. The number of sequences isn't set here and must already be right.
  eff_len_params->db_total_length = subject_length;
  const int16_t status =
      QUORL_CalcEffLengths(program, scoring_options, eff_len_params, sbp, query_info, nullptr);
  if (status != 0) return status;
  // The order matters: this call gets the contexts just filled, and the word and linking updates
  // get the hit parameters from here.
  QuorlHitSavingParametersUpdate(program, sbp, query_info, static_cast<int32_t>(subject_length),
                                 hit_params);
  if (word_params) {
    QuorlInitialWordParametersUpdate(program, hit_params, sbp, query_info, subject_length,
                                     word_params);
    QuorlLinkHSPParametersUpdate(word_params, hit_params, scoring_options->gapped);
  }
  return 0;
}

}  // namespace quorl

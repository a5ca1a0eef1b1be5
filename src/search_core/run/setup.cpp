/*
 * Prepares a search before any subject is scanned. QUORL_MainSetUp filters and masks the query,
 * derives the segments for the lookup table and builds the score block with its matrix and
 * Karlin-Altschul statistics. Quorl_SetPHIPatternInfo adds the pattern's places in the query for
 * pattern searches. QUORL_GapAlignSetUp then turns the options, the score block and the subject
 * totals of the source into the parameters and the gap workspace that SearchRecords owns, so it
 * needs a finished score block. The stages share QuorlQueryInfo and QuorlScoreBlk, and a nonzero
 * status means failure.
 */
#include "search_core/run/setup.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <string>

#include "runtime/record.h"
#include "search_core/engine/filter_options.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/mask/mask_locations.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/run/effective_lengths.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/pattern_statistics.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/ungapped_params.h"

namespace quorl {
namespace {

// Pattern searches take their statistics from a lookup by matrix name and gap costs. The block
// found serves for both ungapped and gapped scores and is stored for context 0 alone. If the
// lookup finds nothing, the reason goes out as a warning, but the nonzero status still stops the
// set-up.
int16_t set_pattern_statistics(QuorlScoreBlk* sbp, const QuorlScoringOptions* options,
                               Quorl_Message** messages) {
  int16_t status = Quorl_ScoreBlkKbpIdealCalc(sbp);
  if (status != 0) return status;

  Quorl_KarlinBlk block;
  std::string problem;
  status = find_pattern_statistics(sbp->matrix_name, options->gap_open, options->gap_extend, &block,
                                   &problem);
  if (status != 0) {
    Quorl_MessageWrite(messages, kMessageWarning, -1, problem.c_str());
    return status;
  }
  sbp->kbp_std[0] = block;
  sbp->kbp_gap_std[0] = block;
  sbp->kbp = sbp->kbp_std;
  sbp->kbp_gap = sbp->kbp_gap_std;
  return 0;
}

// The filter options that hold: the record when there is one, else what the text says.
struct FilterChoice {
  // Borrowed: it points either to the caller's record or to parsed, and is not freed here.
  const SQuorlFilterOptions* options = nullptr;
  // Owned, and set only when the filter text had to be parsed, so the destructor releases it on
  // every return path.
  SQuorlFilterOptions* parsed = nullptr;
  ~FilterChoice() { SQuorlFilterOptionsFree(parsed); }
};

}  // namespace

// The order of the steps matters: locations are found on the unmasked query, masking changes the
// query in place, and the score block is computed from the result. What was already stored through
// the out parameters when a later step fails stays there for the caller to release.
int16_t QUORL_MainSetUp(QuorlProgramNumber program, const QuorlQuerySetUpOptions* query_options,
                        const QuorlScoringOptions* scoring_options, QuorlSequenceBlk* query,
                        QuorlQueryInfo* query_info, double scale_factor,
                        QuorlSeqLoc** lookup_segments_out, QuorlMaskLoc** mask_out,
                        QuorlScoreBlk** sbp_out, Quorl_Message** message_out,
                        QuorlMatrixPath get_path) {
  // Cleared first, so that a failure in filtering leaves the caller with null and not with an old
  // pointer.
  if (mask_out) *mask_out = nullptr;
  FilterChoice filter;
  filter.options = query_options->filter_options;
  // The text counts only when there is no record. With neither, the options stay null and are
  // passed on as such.
  if (!filter.options && query_options->filter_text) {
    const int16_t status = QuorlFilteringOptionsFromString(program, query_options->filter_text,
                                                           &filter.parsed, message_out);
    if (status != 0) return status;
    filter.options = filter.parsed;
  }

  QuorlMaskLoc* new_mask = nullptr;
  const int16_t filter_status = QuorlSetUp_GetFilteringLocations(
      query, query_info, program, filter.options, &new_mask, message_out);
  Owned<QuorlMaskLoc, QuorlMaskLocFree> mask(new_mask);
  if (filter_status != 0) return filter_status;

  // With masking at hash the query keeps its letters: the masked ranges are then left out of the
  // lookup segments only, and extensions can still run through them.
  if (!SQuorlFilterOptionsMaskAtHash(filter.options)) {
    QuorlSetUp_MaskQuery(query, query_info, mask.get(), program);
  }
  // The mixed-frame sequence is built from the query as it stands now, so this has to follow the
  // masking; built earlier it would hold the unmasked letters.
  if (program == kQuorlx && scoring_options->out_of_frame) {
    QUORL_CreateMixedFrameDNATranslation(query, query_info);
  }
  // Must come before the conversion below, which changes the same mask list from protein to DNA
  // coordinates in place.
  if (lookup_segments_out) {
    QUORL_ComplementMaskLocations(program, query_info, mask.get(), lookup_segments_out);
  }
  // The list passes to the caller here. Without mask_out it stays with the owner above and is
  // freed on return.
  if (mask_out) {
    if (Quorl_QueryIsTranslated(program)) QuorlMaskLocProteinToDNA(mask.get(), query_info);
    *mask_out = mask.release();
  }

  const int16_t status = QuorlSetup_ScoreBlkInit(query, query_info, scoring_options, program,
                                                 sbp_out, scale_factor, message_out, get_path);
  if (status != 0) return status;
  // ScoreBlkInit has refused a null sbp_out by now, so the dereference holds. The general error is
  // written only if no message is there yet, which keeps a more exact one from an earlier step.
  if (QuorlSetup_Validate(query_info, *sbp_out) != 0) {
    if (message_out && !*message_out) Quorl_Perror(message_out, kStatusNoValidContext, -1);
    return 1;
  }
  return 0;
}

// Fills the score block in the order matrix, ungapped statistics, gapped statistics. Pattern
// programs leave after the matrix with statistics of their own.
int16_t QuorlSetup_ScoreBlkInit(const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
                                const QuorlScoringOptions* scoring_options,
                                QuorlProgramNumber program, QuorlScoreBlk** sbp_out,
                                double scale_factor, Quorl_Message** message_out,
                                QuorlMatrixPath get_path) {
  if (!sbp_out) return 1;
  // There is one slot for each context up to and including last_context, so a last_context of 5
  // gives six. The block is handed over at once, so the caller owns it even when a later step
  // returns an error.
  QuorlScoreBlk* sbp =
      QuorlScoreBlkNew(program == kQuorln ? kQuorlna : kZorvstdaa, query_info->last_context + 1);
  *sbp_out = sbp;
  sbp->scale_factor = scale_factor;

  int16_t status = Quorl_ScoreBlkMatrixInit(program, scoring_options, sbp, get_path);
  if (status != 0) {
    Quorl_MessageWrite(message_out, kMessageError, -1,
                       ("Unable to read matrix " + sbp->matrix_name).c_str());
    return status;
  }
  if (Quorl_ProgramIsPhiQuorl(program)) {
    return set_pattern_statistics(sbp, scoring_options, message_out);
  }
  // The ungapped blocks come first because the gapped calculation for nucleotides reads kbp_std of
  // the same context.
  status = Quorl_ScoreBlkKbpUngappedCalc(program, sbp, query->sequence, query_info, message_out);
  if (scoring_options->gapped) {
    status = Quorl_ScoreBlkKbpGappedCalc(sbp, scoring_options, program, query_info, message_out);
  }
  return status;
}

// Sets the ambiguity letter and the name of the matrix, then lets the fill work from those fields.
// For nucleotides a file is allowed only if a matrix name was given; otherwise the name is made
// from the scores, so reward 1 and penalty -3 give "quorln matrix:1 -3".
int16_t Quorl_ScoreBlkMatrixInit(QuorlProgramNumber program,
                                 const QuorlScoringOptions* scoring_options, QuorlScoreBlk* sbp,
                                 QuorlMatrixPath get_path) {
  if (!scoring_options || !sbp) return 1;
  if (program == kQuorln) {
    QUORL_ScoreSetAmbigRes(sbp, 'N');
    sbp->mismatch_penalty = scoring_options->penalty;
    sbp->match_reward = scoring_options->reward;
    sbp->allow_matrix_file = scoring_options->matrix && *scoring_options->matrix;
    sbp->matrix_name = sbp->allow_matrix_file
                           ? scoring_options->matrix
                           : "quorln matrix:" + std::to_string(sbp->match_reward) + " " +
                                 std::to_string(sbp->mismatch_penalty);
  } else {
    QUORL_ScoreSetAmbigRes(sbp, 'X');
    sbp->allow_matrix_file = true;
    // The upper-case copy belongs to this function and is freed once the name is stored. A null
    // result becomes an empty name.
    char* name = QUORL_StrToUpper(scoring_options->matrix);
    sbp->matrix_name = name ? name : "";
    __sfree(&name);
  }
  return Quorl_ScoreBlkMatrixFill(sbp, get_path);
}

// Fills a gapped block for each valid context and stops at the first failure. Which set kbp_gap
// refers to is decided after the loop, so a failure leaves that choice as it was.
int16_t Quorl_ScoreBlkKbpGappedCalc(QuorlScoreBlk* sbp, const QuorlScoringOptions* scoring_options,
                                    QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                    Quorl_Message** message_out) {
  if (!sbp || !scoring_options) {
    Quorl_PerrorEx(message_out, kStatusInvalidArgument, __FILE__, __LINE__, -1);
    return 1;
  }
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    // Invalid contexts are skipped, so their gapped blocks are not set here and must not be relied
    // on.
    if (!query_info->contexts[i].valid) continue;
    Quorl_KarlinBlk* block = &sbp->kbp_gap_std[i];
    const int16_t status = program == kQuorln
                               ? Quorl_KarlinBlkNuclGappedCalc(
                                     block, scoring_options->gap_open, scoring_options->gap_extend,
                                     scoring_options->reward, scoring_options->penalty,
                                     &sbp->kbp_std[i], &sbp->round_down, message_out)
                               : Quorl_KarlinBlkGappedCalc(block, scoring_options->gap_open,
                                                           scoring_options->gap_extend,
                                                           sbp->matrix_name.c_str(), message_out);
    if (status != 0) return status;
    // Protein searches keep the same values in the profile set too, which is the one chosen below
    // when the query is a PSSM.
    if (program != kQuorln) sbp->kbp_gap_psi[i] = *block;
  }
  sbp->kbp_gap = Quorl_QueryIsPssm(program) ? sbp->kbp_gap_psi : sbp->kbp_gap_std;
  return 0;
}

// One valid context is enough for success. last_context is inclusive, hence the + 1 for the end of
// the range.
int16_t QuorlSetup_Validate(const QuorlQueryInfo* query_info, const QuorlScoreBlk*) {
  const bool some_valid =
      std::any_of(query_info->contexts + query_info->first_context,
                  query_info->contexts + query_info->last_context + 1,
                  [](const QuorlContextInfo& context) { return context.valid; });
  return some_valid ? 0 : 1;
}

namespace {

// The strictest limits before the last stage. With the default one nothing is lost that a default
// search finds. Reads have so many weak hits that to align them takes longer than all the rest, and
// not one good hit in a thousand is there; nor does the last stage double a score. But good
// alignments can be made of weak matches alone, and to tell which of those gain by gaps costs
// little. Without gaps weak hits are linked, so they count.
constexpr double kStrictest = 10;
constexpr double kStrictestOfReads = 0.05;
constexpr double kStrictestOfMatches = 2;

}  // namespace

// The gap workspace was made last, from the scoring and extension parameters, and goes first.
SearchRecords::~SearchRecords() {
  QUORL_GapAlignStructFree(gap_align);
  QuorlScoringParametersFree(score_params);
  QuorlExtensionParametersFree(ext_params);
  QuorlHitSavingParametersFree(hit_params);
  QuorlHitSavingParametersFree(match_params);
  QuorlEffectiveLengthsParametersFree(eff_len_params);
}

// Builds the records one after another and returns at the first failure. What was made until then
// stays in made, whose destructor frees it.
int16_t QUORL_GapAlignSetUp(const CoreSearch& search, SearchRecords* made) {
  const SQuorlOptions& options = *search.options;
  QuorlQueryInfo* const query_info = search.query_info;
  QuorlScoreBlk* const sbp = search.sbp;
  int64_t total_length;
  int32_t count;
  QUORL_GetSubjectTotals(search.seq_src, &total_length, &count);
  QuorlEffectiveLengthsParametersNew(options.eff_len_options, total_length, count,
                                     &made->eff_len_params);
  int16_t status = QUORL_CalcEffLengths(options.program, options.score_options,
                                        made->eff_len_params, sbp, query_info, nullptr);
  if (status != 0) return status;

  status = QuorlScoringParametersNew(options.score_options, sbp, &made->score_params);
  if (status == 0) {
    status = QuorlExtensionParametersNew(options.program, options.ext_options, sbp, query_info,
                                         &made->ext_params);
  }
  if (status != 0) return status;
  // An empty source gives 0 instead of a division by zero. The division drops the remainder: 1000
  // letters in 3 subjects give 333.
  const int32_t average_length = count > 0 ? static_cast<int32_t>(total_length / count) : 0;
  // Works on a copy, so the caller's hit options keep their expect value. The copy lies in
  // SearchRecords and lasts as long as the parameters made from it.
  const auto set_limit = [&](double evalue, QuorlHitSavingOptions* provisional,
                             QuorlHitSavingParameters** params) {
    *provisional = *options.hit_options;
    // The larger value wins, so the provisional limit is never stricter than what the user asked
    // for.
    provisional->expect_value = std::max(provisional->expect_value, evalue);
    return QuorlHitSavingParametersNew(options.program, provisional, sbp, query_info,
                                       average_length, params);
  };
  const double evalue = options.hit_options->expect_value;
  const bool aligns_reads = options.program == kQuorln && options.score_options->gapped;
  // For gapped nucleotide searches the floor is the smaller of 0.05 and the root of the expect
  // value. An expect value of 1e-6 gives 0.001, 0.01 gives 0.05 since its root is 0.1, and 10
  // stays 10. Other searches use at least 10, so 0.001 becomes 10 and 50 stays 50.
  status = set_limit(aligns_reads ? std::min(kStrictestOfReads, std::sqrt(evalue)) : kStrictest,
                     &made->provisional, &made->hit_params);
  // The second, looser limit is made only when the expect value is below 2. From 2 upwards the
  // first limit is already at least as loose, and match_params is left untouched.
  if (status == 0 && aligns_reads && evalue < kStrictestOfMatches) {
    status = set_limit(kStrictestOfMatches, &made->provisional_matches, &made->match_params);
  }
  if (status != 0) return status;
  // The workspace is made for the longest subject of the source, and needs the scoring and
  // extension parameters from above.
  return QUORL_GapAlignStructNew(made->score_params, made->ext_params,
                                 QuorlSeqSrcGetMaxSeqLen(search.seq_src), sbp, &made->gap_align);
}

// Replaces any earlier pattern info of the query. Each failure returns -1, and the new info then
// stays in query_info without probability and pattern.
int16_t Quorl_SetPHIPatternInfo(QuorlProgramNumber program, const SPHIPatternSearchBlk* pattern,
                                const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
                                QuorlQueryInfo* query_info, Quorl_Message** message_out) {
  SPHIQueryInfoFree(query_info->pattern_info);
  // The new record must be in place before the count, because query_info is the only argument
  // through which the places found can be handed back.
  query_info->pattern_info = SPHIQueryInfoNew();
  const int32_t occurrences =
      PHIGetPatternOccurrences(pattern, query, lookup_segments, program == kPhiQuorln, query_info);
  if (occurrences == 0) {
    const std::string text = "The pattern " + pattern->pattern + " was not found in the query.";
    Quorl_MessageWrite(message_out, kMessageWarning, -1, text.c_str());
    return -1;
  }
  // INT32_MAX is a marker for a pattern that covers the whole query, not a count. It is positive,
  // so the test for negative values below would let it through.
  if (occurrences == INT32_MAX) {
    const std::string text =
        "The pattern (" + pattern->pattern + ") may not cover the entire query.";
    Quorl_MessageWrite(message_out, kMessageWarning, -1, text.c_str());
    return -1;
  }
  if (occurrences < 0) return -1;

  query_info->pattern_info->probability = pattern->probability;
  query_info->pattern_info->pattern = core_text(pattern->pattern.c_str());
  // The shortest possible match of the pattern serves as the length adjustment, set for context 0
  // only, like the pattern statistics.
  query_info->contexts[0].length_adjustment = pattern->min_match_length;
  return 0;
}

}  // namespace quorl

/*
 * Turns the arguments of the command line into the options block that the older engine reads.
 * legacy_options() starts from the defaults of a gapped, greedy quorln search, overwrites the
 * scores first and the word search next, because the default cutoff is computed from the match
 * score, and then copies the limits and the kind of output. Several arguments have a value that
 * means "keep the default": zero for the x-drops and the word size, a negative number for the gap
 * costs.
 */
#include "apps/qgreedy/legacy_options.h"

#include <algorithm>

#include "apps/qgreedy/greedy_arguments.h"
#include "legacy_engine/front/option_text.h"
#include "runtime/text/text.h"
#include "search_api/query_range.h"
#include "search_api/search_options.h"

namespace quorl {

namespace {

void set_scores(QUORL_OptionsBlk* options) {
  options->mismatch_score = limited<int16_t>(integer(kArgMismatch));
  options->match_score = limited<int16_t>(integer(kArgMatch));
  // Zero is a real cost here, so only a negative argument keeps the default.
  if (integer(kArgGapOpen) >= 0) options->gap_open_cost = integer(kArgGapOpen);
  if (integer(kArgGapExtend) >= 0) options->gap_extend_cost = integer(kArgGapExtend);
  // These costs are those of a search without gap costs, which is faster.
  const int32_t linear_cost = options->match_score / 2 - options->mismatch_score;
  // With match 2 and mismatch -3 the linear cost is 1 + 3 = 4, so an open cost of 0 and an extend
  // cost of 4 become 0 and 0. An odd match score is left out because its half would be rounded
  // down.
  if (options->gap_open_cost == 0 && options->match_score % 2 == 0 &&
      options->gap_extend_cost == linear_cost) {
    options->gap_extend_cost = 0;
  }
  const bool has_gap_costs = options->gap_open_cost != 0 || options->gap_extend_cost != 0;
  // Computed after the costs may have been zeroed above, so that case never uses dynamic
  // programming.
  options->greedy_dp_extension = has_gap_costs && integer(kArgDynamicProgramming);
}

void set_word_search(QUORL_OptionsBlk* options) {
  if (integer(kArgWordSize) != 0) options->word_length = limited<int16_t>(integer(kArgWordSize));
  // Without a minimum score, one exact word is enough: a word of 28 letters with match 1 gives 28.
  // Both factors must be final by now.
  options->ungapped_cutoff_s = integer(kArgMinScore) != 0
                                   ? integer(kArgMinScore)
                                   : options->word_length * options->match_score;
  options->cull_block = integer(kArgWordPositions);
  options->two_hit_window = std::max(integer(kArgWindow), 0);
  options->template_length = limited<int16_t>(integer(kArgTemplateLength));
  options->template_every_base = options->template_length != 0 && integer(kArgEveryBase);
  options->template_type = integer(kArgTemplateType);
}

}  // namespace

OwnedOptions legacy_options() {
  OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
  set_scores(options.get());
  set_word_search(options.get());
  if (integer(kArgXdrop) != 0) options->gapped_xdrop = integer(kArgXdrop);
  if (integer(kArgXdropUngapped) != 0) options->ungapped_xdrop = integer(kArgXdropUngapped);
  if (integer(kArgXdropFinal) != 0) options->final_xdrop = integer(kArgXdropFinal);
  const char* filter = Qel_StringICmp(text(kArgFilter), "T") == 0 ? "D" : text(kArgFilter);
  options->filter_spec = Qel_StringSave(filter);

  set_reported_evalue(options.get(), real(kArgEvalue));
  options->max_subjects = std::max(integer(kArgDescriptions), integer(kArgAlignments));
  options->max_hsps_per_subject = integer(kArgMaxHsps);
  options->min_identity = float(real(kArgIdentity));
  options->query_gencode = options->subject_gencode = 1;
  options->thread_count = limited<int16_t>(integer(kArgThreads));
  options->strands = uint8_t(integer(kArgStrand));
  options->db_length_override = effective_length(real(kArgDbLength));
  options->search_space_override = real(kArgSearchSpace);
  options->kx_file = Qel_StringSave(text(kArgKxList));

  const int32_t output = integer(kArgOutputKind);
  // Kinds other than these two need the full traceback.
  options->greedy_output_kind = output == kOutputEndpoints ? kGreedyEndpoints
                                : output == kOutputAsnText ? kGreedySegments
                                                           : kGreedyTraceback;
  const bool is_report = output == kOutputReport || output == kOutputAsnText;
  options->greedy_full_ids = integer(kArgFullIds) || (is_report && !integer(kArgBelieveQuery));
  // The parsed positions count from 1 and the engine's from 0: 10 and 20 become 9 and 19. An end
  // of 0 becomes -1, the value that LegacyRun also sets for a search without a range.
  if (text(kArgQueryLocation)) {
    sGetLoc(text(kArgQueryLocation), &options->query_from, &options->query_to);
    options->query_from = std::max(options->query_from - 1, 0);
    options->query_to = std::max(options->query_to - 1, -1);
  }
  return options;
}

}  // namespace quorl

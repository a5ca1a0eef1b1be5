/*
 * Turns the command line of qmain into the options block of the older engine. legacy_options()
 * creates the defaults for the program, gapped or not and greedy or not, and lets one helper after
 * another overwrite them. The scores come before the word search, whose greedy cutoff uses the
 * match score. An argument that holds its neutral value, mostly zero but negative for gap costs,
 * leaves the default in place.
 */
#include "apps/qmain/legacy_options.h"

#include <algorithm>

#include "apps/qmain/search_arguments.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/option_text.h"
#include "runtime/text/text.h"
#include "search_api/search_options.h"

namespace quorl {

namespace {

void set_rescoring(QUORL_OptionsBlk* options, uint8_t program) {
  const bool is_quorlp = program == kLegacyQuorlp;
  const bool is_possible = options->gapped && (is_quorlp || program == kLegacyTquorln);
  // Rescoring applies only to gapped quorlp and gapped tquorln. An empty result leaves the
  // defaults, but -s can't then be honoured and is refused.
  const auto wanted = wanted_rescoring(is_possible, is_quorlp, 1);
  if (!wanted && integer(kArgSmithWaterman)) {
    stop(
        "Invalid option -s: Smith-Waterman alignments are only available for gapped quorlp or "
        "gapped tquorln.");
  }
  if (!wanted) return;
  options->composition_mode = wanted->composition_mode;
  options->unified_pvalues = wanted->unified_p_values;
  options->local_optimal = wanted->smith_waterman;
}

void set_scores(QUORL_OptionsBlk* options, uint8_t program) {
  // Loads the gap costs that belong to the matrix, so it must come before the changes below.
  QUORLOptionSetGapParams(options, text(kArgMatrix), 0, 0);
  if (program == kLegacyQuorln) {
    options->mismatch_score = limited<int16_t>(integer(kArgMismatch));
    options->match_score = limited<int16_t>(integer(kArgMatch));
    // The default costs are scaled along with the match score: 5 and 2 become 10 and 4 for a match
    // score of 2. Costs given on the command line are set afterwards and are taken as they are.
    if (options->match_score > 1) {
      options->gap_open_cost *= options->match_score;
      options->gap_extend_cost *= options->match_score;
    }
  }
  if (integer(kArgGapOpen) >= 0) options->gap_open_cost = integer(kArgGapOpen);
  if (integer(kArgGapExtend) >= 0) options->gap_extend_cost = integer(kArgGapExtend);
  if (integer(kArgFrameShiftPenalty) > 0 && program == kLegacyQuorlx && options->gapped) {
    options->frame_shift_alignment = true;
    options->frame_shift_cost = integer(kArgFrameShiftPenalty);
  }
}

void set_word_search(QUORL_OptionsBlk* options, uint8_t program) {
  if (integer(kArgWindow) != 0) options->two_hit_window = integer(kArgWindow);
  // The threshold is cut to a whole number before the test: 11.9 gives 11, while 0.5 gives 0 and
  // keeps the default.
  if (program != kLegacyQuorln && int32_t(real(kArgThreshold)) != 0) {
    options->word_threshold = int32_t(real(kArgThreshold));
  }
  options->two_passes = false;
  if (integer(kArgSingleHit) == 1) options->two_hit_only = false;
  if (integer(kArgWordSize) != 0) options->word_length = limited<int16_t>(integer(kArgWordSize));
  // One exact word reaches this score: 28 letters with match 1 give 28. It needs the word length
  // set just above.
  if (options->greedy) options->ungapped_cutoff_s = options->word_length * options->match_score;
  if (const double xdrop = real(kArgXdropUngapped); xdrop != 0) {
    options->ungapped_xdrop = xdrop;
    // The first x-drop may be lowered but not raised: if it is 7, a wanted 5 makes it 5, and a
    // wanted 20 leaves it at 7.
    options->ungapped_xdrop_first = std::min(options->ungapped_xdrop_first, xdrop);
  }
  if (integer(kArgXdrop) != 0) options->gapped_xdrop = integer(kArgXdrop);
  if (integer(kArgXdropFinal) != 0) options->final_xdrop = integer(kArgXdropFinal);
}

void set_filter(QUORL_OptionsBlk* options, uint8_t program) {
  const char* filter = text(kArgFilter);
  if (Qel_StringICmp(filter, "T") == 0) filter = program == kLegacyQuorln ? "D" : "S";
  // The defaults may already hold a filter text, which would leak if it were just overwritten.
  Qel_MemFree(options->filter_spec);
  options->filter_spec = Qel_StringSave(filter);
}

}  // namespace

OwnedOptions legacy_options() {
  const uint8_t program = QuorlGetProgramNumber(text(kArgProgram));
  OwnedOptions options(
      QUORLOptionNewEx(text(kArgProgram), integer(kArgGapped), integer(kArgGreedy)));
  set_reported_evalue(options.get(), real(kArgEvalue));
  // The larger number, so that neither the descriptions nor the alignments run short.
  options->max_subjects = std::max(integer(kArgDescriptions), integer(kArgAlignments));
  set_scores(options.get(), program);
  set_word_search(options.get(), program);
  set_filter(options.get(), program);
  set_rescoring(options.get(), program);

  options->query_gencode = integer(kArgQueryGeneticCode);
  options->subject_gencode = integer(kArgDbGeneticCode);
  options->thread_count = limited<int16_t>(integer(kArgThreads));
  options->db_length_override = effective_length(real(kArgDbLength));
  if (real(kArgSearchSpace) != 0) options->search_space_override = real(kArgSearchSpace);
  options->cull_keep = integer(kArgCulling);
  // Culling is on exactly when a number of hits to keep is given.
  options->cull = options->cull_keep != 0;
  options->strands = uint8_t(integer(kArgStrand));
  options->query_count = std::max(integer(kArgConcatenated), 0);
  options->max_intron = integer(kArgLongestIntron);
  options->kx_file = Qel_StringSave(text(kArgKxList));
  if (text(kArgCheckpoint)) {
    options->from_checkpoint = options->checkpoint_flag_b = true;
    // Points to the argument's own string, so myargs must outlive the options.
    options->checkpoint_file = myargs[kArgCheckpoint].strvalue;
  }
  return options;
}

}  // namespace quorl

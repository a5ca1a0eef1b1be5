#include "apps/qmain/legacy_options.h"

#include <algorithm>
#include <cstring>

#include "apps/qmain/search_arguments.h"
#include "legacy_engine/core/program_names.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr double kLargestLength = 9e18;

int32_t integer(SearchArgument argument) { return myargs[argument].intvalue; }
double real(SearchArgument argument) { return myargs[argument].floatvalue; }
const char* text(SearchArgument argument) { return myargs[argument].strvalue; }

int16_t small_integer(SearchArgument argument) {
  return int16_t(std::clamp<int32_t>(integer(argument), INT16_MIN, INT16_MAX));
}

void stop(const char* message) { post_error("qmain", SEV_FATAL, 1, 0, "%s", message); }
void warn(const char* message) { post_error("qmain", SEV_WARNING, 1, 0, "%s", message); }

bool is_one_of(char letter, const char* letters) { return letter && strchr(letters, letter); }

// How scores follow the composition of the sequences; here T stands for mode 1.
void set_composition(QUORL_OptionsBlk* options, uint8_t program) {
  const char* wanted = text(kArgComposition);
  if (is_one_of(wanted[0], "0Ff")) return;
  if (is_one_of(wanted[0], "1DdTt")) {
    options->composition_mode = 1;
  } else if (wanted[0] == '2') {
    options->composition_mode = 2;
    warn("the -C 2 argument is currently experimental\n");
  } else if (wanted[0] == '3') {
    options->composition_mode = 3;
    warn("the -C 3 argument is currently experimental\n");
  } else {
    stop("invalid argument for composition-based statistics; see -C options\n");
  }
  if (!wanted[1]) return;
  if (!is_one_of(wanted[1], "Uu")) {
    warn("unrecognized second characterin value of -t, ignoring it\n");
  } else if (program == kLegacyQuorlp) {
    options->unified_pvalues = true;
    warn("unified p-values are currently experimental\n");
  } else {
    stop("unified p-values are currently only available for quorlp\n");
  }
}

void set_rescoring(QUORL_OptionsBlk* options, uint8_t program) {
  if (options->gapped && (program == kLegacyQuorlp || program == kLegacyTquorln)) {
    set_composition(options, program);
    options->local_optimal = integer(kArgSmithWaterman);
    return;
  }
  if (!is_one_of(text(kArgComposition)[0], "0DFdf")) {
    stop(
        "Invalid option -C: only gapped quorlp or gapped tquorln may use composition based "
        "statistics.");
  }
  if (integer(kArgSmithWaterman)) {
    stop(
        "Invalid option -s: Smith-Waterman alignments are only available for gapped quorlp or "
        "gapped tquorln.");
  }
}

void set_scores(QUORL_OptionsBlk* options, uint8_t program) {
  QUORLOptionSetGapParams(options, text(kArgMatrix), 0, 0);
  if (program == kLegacyQuorln) {
    options->mismatch_score = small_integer(kArgMismatch);
    options->match_score = small_integer(kArgMatch);
    if (options->match_score > 1) {
      options->gap_open_cost *= options->match_score;
      options->gap_extend_cost *= options->match_score;
    }
  }
  if (integer(kArgGapOpen) >= 0) options->gap_open_cost = integer(kArgGapOpen);
  if (integer(kArgGapExtend) >= 0) options->gap_extend_cost = integer(kArgGapExtend);
  if (integer(kArgFrameShiftPenalty) > 0 && program == kLegacyQuorlx) {
    options->frame_shift_alignment = true;
    options->frame_shift_cost = integer(kArgFrameShiftPenalty);
  }
}

void set_word_search(QUORL_OptionsBlk* options, uint8_t program) {
  if (program != kLegacyQuorln) {
    if (int32_t(real(kArgThreshold)) != 0) options->word_threshold = int32_t(real(kArgThreshold));
    options->two_hit_only = true;
  }
  options->two_passes = false;
  if (integer(kArgSingleHit) == 1) options->two_hit_only = false;
  if (integer(kArgWordSize) != 0) options->word_length = small_integer(kArgWordSize);
  if (integer(kArgWindow) != 0) options->two_hit_window = integer(kArgWindow);
  if (options->greedy) options->ungapped_cutoff_s = options->word_length * options->match_score;
  if (const double xdrop = real(kArgXdropUngapped); xdrop != 0) {
    options->ungapped_xdrop = xdrop;
    options->ungapped_xdrop_first = std::min(options->ungapped_xdrop_first, xdrop);
  }
  if (integer(kArgXdrop) != 0) options->gapped_xdrop = integer(kArgXdrop);
  if (integer(kArgXdropFinal) != 0) options->final_xdrop = integer(kArgXdropFinal);
}

void set_filter(QUORL_OptionsBlk* options, uint8_t program) {
  const char* filter = text(kArgFilter);
  if (Qel_StringICmp(filter, "T") == 0) filter = program == kLegacyQuorln ? "D" : "S";
  Qel_MemFree(options->filter_spec);
  options->filter_spec = Qel_StringSave(filter);
}

}  // namespace

OwnedOptions legacy_options() {
  const uint8_t program = QuorlGetProgramNumber(text(kArgProgram));
  OwnedOptions options(
      QUORLOptionNewEx(text(kArgProgram), integer(kArgGapped), integer(kArgGreedy)));
  options->expect_value = options->user_expect_value = real(kArgEvalue);
  options->max_subjects = std::max(integer(kArgDescriptions), integer(kArgAlignments));
  set_scores(options.get(), program);
  set_word_search(options.get(), program);
  set_filter(options.get(), program);
  set_rescoring(options.get(), program);

  options->query_gencode = integer(kArgQueryGeneticCode);
  options->subject_gencode = integer(kArgDbGeneticCode);
  options->thread_count = small_integer(kArgThreads);
  options->db_length_override = int64_t(std::clamp(real(kArgDbLength), 0.0, kLargestLength));
  if (real(kArgSearchSpace) != 0) options->search_space_override = real(kArgSearchSpace);
  options->cull_keep = integer(kArgCulling);
  options->cull = options->cull_keep != 0;
  options->strands = uint8_t(integer(kArgStrand));
  options->query_count = std::max(integer(kArgConcatenated), 0);
  options->max_intron = integer(kArgLongestIntron);
  options->kx_file = Qel_StringSave(text(kArgKxList));
  if (text(kArgCheckpoint)) {
    options->from_checkpoint = options->checkpoint_flag_b = true;
    options->checkpoint_file = myargs[kArgCheckpoint].strvalue;
  }
  return options;
}

}  // namespace quorl

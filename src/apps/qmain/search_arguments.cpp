/*
 * Turns the parsed command line into search options. s_FillOptions drives the rest: it sets the
 * filter, then the scoring, the word search, the hit limits, the effective lengths and the
 * rescoring, with the arguments taken from myargs. The order matters, since set_scoring settles
 * whether the search is gapped and out of frame, and the hit limits and set_rescoring read that
 * back. Values that can't be used go to stop, doubtful ones to warn.
 */
#include "apps/qmain/search_arguments.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "search_api/genetic_codes.h"
#include "search_api/program_start.h"
#include "search_api/search_options.h"
#include "search_core/engine/options.h"

namespace quorl {

namespace {

constexpr int32_t kLongestIntron = 4000;
constexpr int32_t kLargestXdrop = 1000000;   // in bits: no alignment loses that much
constexpr int32_t kLongestWindow = 5000000;  // letters of a subject that are searched at once

// Code 0 comes back without being registered; any other is registered first, and a failure there
// stops with the number in the message.
int32_t genetic_code(SearchArgument argument) {
  const int32_t code = integer(argument);
  if (code != 0 && register_genetic_code(code) != 0) {
    stop("There is no genetic code " + std::to_string(code));
  }
  return code;
}

// strchr also finds the zero that ends a string, so without the first test an empty -C value would
// match each set of letters.
bool has_letter(char letter, const char* letters) { return letter && strchr(letters, letter); }

// Needs the fields that set_scoring writes. With quorlp and -w 1, out_of_frame is true and
// is_possible false: -C D then passes without rescoring, while -C 2 stops.
void set_rescoring(SQuorlOptions* options) {
  // Rescoring aligns within one frame.
  const bool is_possible = (options->program == kQuorlp || options->program == kTquorln) &&
                           options->score_options->gapped && !options->score_options->out_of_frame;
  const auto wanted = wanted_rescoring(is_possible, options->program == kQuorlp, 2);
  // No rescoring differs from a rescoring with mode 0: for gapped quorlp, -C F -s T gives a value
  // with mode 0 and still selects Smith-Waterman below.
  if (!wanted && integer(kArgSmithWaterman)) {
    stop(
        "Invalid option -s: Smith-Waterman alignments are only available for gapped quorlp and "
        "gapped tquorln.");
  }
  if (!wanted) return;
  options->ext_options->composition_mode = wanted->composition_mode;
  options->ext_options->unified_p_values = wanted->unified_p_values;
  if (wanted->smith_waterman) options->ext_options->traceback_method = kExtendSmithWaterman;
}

void set_word_search(SQuorlOptions* options, bool greedy) {
  QUORL_FillLookupTableOptions(options->lookup_options, options->program, greedy,
                               real(kArgThreshold), integer(kArgWordSize));
  const int32_t window = std::min(integer(kArgWindow), kLongestWindow);
  QUORL_FillInitialWordOptions(options->word_options, options->program, window,
                               std::min<double>(real(kArgXdropUngapped), kLargestXdrop));
  // A negative -A means single hits, just as -P 1 does, and is stored as window 0. An -A of 0
  // takes the other branch, because it asks for the default size.
  if (integer(kArgSingleHit) == 1 || window < 0) {
    options->word_options->window = 0;
  } else {
    SQuorlOptionsSetWindowSize(options, window);
  }
  SQuorlOptionsSetThreshold(options, real(kArgThreshold));
  if (options->lookup_options->table_kind != eCompressedProteinTable) return;
  // Tests the settled options instead of the arguments, where 0 only stands for a default.
  if (options->lookup_options->threshold < 16) {
    warn("Threshold is probably too small for protein searches with a compressed alphabet");
  }
  if (options->word_options->window > 0) {
    warn("Multiple hits may not work with compressed alphabets");
  }
}

void set_scoring(SQuorlOptions* options) {
  SQuorlOptionsSetMatrixAndGapCosts(options, text(kArgMatrix), integer(kArgGapOpen),
                                    integer(kArgGapExtend));
  set_nucleotide_scores(options, integer(kArgMatch), integer(kArgMismatch), integer(kArgGapOpen),
                        integer(kArgGapExtend), false);
  // tquorlx stays ungapped whatever -g says.
  options->score_options->gapped = options->program != kTquorlx && integer(kArgGapped);
  if (const int32_t penalty = integer(kArgFrameShiftPenalty)) {
    if (penalty < 0) stop("The frame shift penalty must not be negative");
    options->score_options->frame_shift_penalty = penalty;
    options->score_options->out_of_frame = true;
  }
}

}  // namespace

// Callers such as genetic_code write no return after it, so they count on the fatal post not
// coming back.
int16_t stop(const std::string& message) {
  post_error("qmain", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

void warn(const std::string& message) {
  post_error("qmain", SEV_WARNING, 1, 0, "%s", message.c_str());
}

// The first letter picks the mode, the second the p-values. With a usual mode of 2, D gives 2
// without a warning, 3 gives 3 with one, and 2U adds unified p-values for quorlp but stops for
// tquorln.
std::optional<Rescoring> wanted_rescoring(bool is_possible, bool is_quorlp, uint8_t usual_mode) {
  const char* wanted = text(kArgComposition);
  if (!is_possible) {
    if (!has_letter(wanted[0], "0DFdf")) {
      stop(
          "Invalid option -C: only gapped quorlp or gapped tquorln may use composition based "
          "statistics.");
    }
    return std::nullopt;
  }

  Rescoring rescoring = {.smith_waterman = integer(kArgSmithWaterman) != 0};
  // Returns before the second letter is looked at, so FU is the same as F and gives no warning.
  if (has_letter(wanted[0], "0Ff")) return rescoring;
  if (has_letter(wanted[0], "DdTt")) {
    rescoring.composition_mode = usual_mode;
  } else if (has_letter(wanted[0], "123")) {
    rescoring.composition_mode = static_cast<uint8_t>(wanted[0] - '0');
  } else {
    stop("invalid argument for composition-based statistics; see -C options\n");
  }
  if (rescoring.composition_mode > usual_mode) {
    warn(std::string("the -C ") + wanted[0] + " argument is currently experimental\n");
  }
  if (!wanted[1]) return rescoring;
  if (!has_letter(wanted[1], "Uu")) {
    warn("unrecognized second character in the value of -C, ignoring it\n");
  } else if (is_quorlp) {
    rescoring.unified_p_values = true;
    warn("unified p-values are currently experimental\n");
  } else {
    stop("unified p-values are currently only available for quorlp\n");
  }
  return rescoring;
}

void s_FillOptions(SQuorlOptions* options) {
  const bool greedy = integer(kArgGreedy);
  const QuorlProgramNumber program = options->program;
  if (set_query_filter(options, text(kArgFilter), uint8_t(integer(kArgStrand))) != 0) {
    stop(std::string("Error parsing filter string: ") + text(kArgFilter));
  }
  if (integer(kArgQueryGeneticCode) && Quorl_QueryIsTranslated(program)) {
    options->query_options->genetic_code = genetic_code(kArgQueryGeneticCode);
  }
  QUORL_FillExtensionOptions(options->ext_options, program, greedy, integer(kArgXdrop),
                             integer(kArgXdropFinal));
  set_scoring(options);
  set_word_search(options, greedy);
  QUORL_FillHitSavingOptions(options->hit_options, evalue_limit(myargs[kArgEvalue]),
                             std::max(integer(kArgDescriptions), integer(kArgAlignments)),
                             options->score_options->gapped, integer(kArgCulling), 0);
  if (integer(kArgCulling) > 0) warn("The option -K has no effect without -V T: all hits are kept");
  if (integer(kArgConcatenated) > 0) {
    warn("The option -B has no effect without -V T: all queries are searched");
  }
  // Only the upper end is cut: 10000 becomes 4000, while 0 and negative values pass through with
  // their own meanings, the default and no linking.
  options->hit_options->intron_max = std::min(integer(kArgLongestIntron), kLongestIntron);

  if (real(kArgSearchSpace) < 0 || real(kArgDbLength) < 0) {
    stop("Effective lengths must not be negative");
  }
  set_effective_lengths(options, real(kArgDbLength), real(kArgSearchSpace));
  if (Quorl_SubjectIsTranslated(program)) {
    SQuorlOptionsSetDbGeneticCode(options, genetic_code(kArgDbGeneticCode));
  }
  set_rescoring(options);
  set_thread_count(options, integer(kArgThreads));
}

}  // namespace quorl

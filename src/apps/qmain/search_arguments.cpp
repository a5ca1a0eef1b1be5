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
#include "search_core/lookup/lookup_table.h"

namespace quorl {

Arg myargs[kArgCount] = {
    {"Program Name", nullptr, nullptr, nullptr, false, 'p', kArgString},
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File", "stdin", nullptr, nullptr, false, 'i', kArgFileIn},
    {"Expectation value (E)", "10.0", nullptr, nullptr, false, 'e', kArgReal},
    {"alignment view options:\n"
     "0 = pairwise,\n"
     "1 = query-anchored showing identities,\n"
     "2 = query-anchored no identities,\n"
     "3 = flat query-anchored, show identities,\n"
     "4 = flat query-anchored, no identities,\n"
     "5 = query-anchored no identities and blunt ends,\n"
     "6 = flat query-anchored, no identities and blunt ends,\n"
     "7 = XML Quorl output,\n"
     "8 = tabular, \n"
     "9 tabular with comment lines\n"
     "10 ASN, text\n"
     "11 ASN, binary",
     "0", "0", "11", false, 'm', kArgInteger},
    {"QUORL report Output File", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Filter query sequence (DUST with quorln, SEG with others)", "T", nullptr, nullptr, false, 'F',
     kArgString},
    {"Cost to open a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'G',
     kArgInteger},
    {"Cost to extend a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'E',
     kArgInteger},
    {"X dropoff value for gapped alignment (in bits) (zero invokes default behavior)\n"
     "      quorln 30, qgreedy 20, tquorlx 0, all others 15",
     "0", nullptr, nullptr, false, 'X', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"Penalty for a nucleotide mismatch (quorln only)", "-3", nullptr, nullptr, false, 'q',
     kArgInteger},
    {"Reward for a nucleotide match (quorln only)", "1", nullptr, nullptr, false, 'r', kArgInteger},
    {"Number of database sequences to show one-line descriptions for (V)", "500", nullptr, nullptr,
     false, 'v', kArgInteger},
    {"Number of database sequence to show alignments for (B)", "250", nullptr, nullptr, false, 'b',
     kArgInteger},
    {"Threshold for extending hits, default if zero\n"
     "      quorlp 11, quorln 0, quorlx 12, tquorln 13\n"
     "      tquorlx 13, qgreedy 0",
     "0", nullptr, nullptr, false, 'f', kArgReal},
    {"Perform gapped alignment (not available with tquorlx)", "T", nullptr, nullptr, false, 'g',
     kArgBoolean},
    {"Query Genetic code to use", "1", nullptr, nullptr, false, 'Q', kArgInteger},
    {"DB Genetic code (for tquorl[nx] only)", "1", nullptr, nullptr, false, 'D', kArgInteger},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"SeqAlign file", nullptr, nullptr, nullptr, true, 'O', kArgFileOut},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Word size, default if zero (quorln 11, qgreedy 28, all others 3)", "0", nullptr, nullptr,
     false, 'W', kArgInteger},
    {"Effective length of the database (use zero for the real size)", "0", nullptr, nullptr, false,
     'z', kArgReal},
    {"Number of best hits from a region to keep. Off by default.\n"
     "If used a value of 100 is recommended.  Very high values of -v or -b is also suggested",
     "0", nullptr, nullptr, false, 'K', kArgInteger},
    {"0 for multiple hit, 1 for single hit (does not apply to quorln)", "0", nullptr, nullptr,
     false, 'P', kArgInteger},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"Query strands to search against database (for quorl[nx], and tquorlx)\n"
     "       3 is both, 1 is top, 2 is bottom",
     "3", nullptr, nullptr, false, 'S', kArgInteger},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Restrict search of database to list of KX's", nullptr, nullptr, nullptr, true, 'l',
     kArgString},
    {"Use lower case filtering of FASTA sequence", nullptr, nullptr, nullptr, true, 'U',
     kArgBoolean},
    {"X dropoff value for ungapped extensions in bits (0.0 invokes default behavior)\n"
     "      quorln 20, qgreedy 10, all others 7",
     "0.0", nullptr, nullptr, false, 'y', kArgReal},
    {"X dropoff value for final gapped alignment in bits (0.0 invokes default behavior)\n"
     "      quorln/qgreedy 100, tquorlx 0, all others 25",
     "0", nullptr, nullptr, false, 'Z', kArgInteger},
    {"PSI-TQUORLN checkpoint file", nullptr, nullptr, nullptr, true, 'R', kArgFileIn},
    {"Qgreedy search", "F", nullptr, nullptr, false, 'n', kArgBoolean},
    {"Location on query sequence", nullptr, nullptr, nullptr, true, 'L', kArgString},
    {"Multiple Hits window size, default if zero (quorln/qgreedy 0, all others 40", "0", nullptr,
     nullptr, false, 'A', kArgInteger},
    {"Frame shift penalty (OOF algorithm for quorlx)", "0", nullptr, nullptr, false, 'w',
     kArgInteger},
    {"Length of the largest intron allowed in a translated nucleotide sequence when linking "
     "multiple distinct alignments. (0 invokes default behavior; a negative value disables "
     "linking.)",
     "0", nullptr, nullptr, false, 't', kArgInteger},
    {"Number of concatenated queries, for quorln and tquorln", "0", nullptr, nullptr, true, 'B',
     kArgInteger},
    {"Force use of the legacy QUORL engine", "F", nullptr, nullptr, true, 'V', kArgBoolean},
    {"Use composition-based score adjustments for quorlp or tquorln:\n"
     "      As first character:\n"
     "      D or d: default (equivalent to T)\n"
     "      0 or F or f: no composition-based statistics\n"
     "      2 or T or t: Composition-based score adjustments as in Bioinformatics 21:902-911,\n"
     "      1: Composition-based statistics as in NAR 29:2994-3005, 2001\n"
     "          2005, conditioned on sequence properties\n"
     "      3: Composition-based score adjustment as in Bioinformatics 21:902-911,\n"
     "          2005, unconditionally\n"
     "      For programs other than tquorln, must either be absent or be D, F or 0.\n"
     "           As second character, if first character is equivalent to 1, 2, or 3:\n"
     "      U or u: unified p-value combining alignment p-value and compositional p-value in round "
     "1 only\n",
     "D", nullptr, nullptr, false, 'C', kArgString},
    {"Compute locally optimal Smith-Waterman alignments (This option is only\n"
     "      available for gapped tquorln.)",
     "F", nullptr, nullptr, false, 's', kArgBoolean},
};

namespace {

constexpr int32_t kLongestIntron = 4000;
constexpr int32_t kLargestXdrop = 1000000;   // in bits: no alignment loses that much
constexpr int32_t kLongestWindow = 5000000;  // letters of a subject that are searched at once

int32_t genetic_code(SearchArgument argument) {
  const int32_t code = integer(argument);
  if (code != 0 && register_genetic_code(code) != 0) {
    stop("There is no genetic code " + std::to_string(code));
  }
  return code;
}

bool has_letter(char letter, const char* letters) { return letter && strchr(letters, letter); }

void set_rescoring(SQuorlOptions* options) {
  // Rescoring aligns within one frame.
  const bool is_possible = (options->program == kQuorlp || options->program == kTquorln) &&
                           options->score_options->gapped && !options->score_options->out_of_frame;
  const auto wanted = wanted_rescoring(is_possible, options->program == kQuorlp, 2);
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
  if (integer(kArgSingleHit) == 1 || window < 0) {
    options->word_options->window = 0;
  } else {
    SQuorlOptionsSetWindowSize(options, window);
  }
  SQuorlOptionsSetThreshold(options, real(kArgThreshold));
  if (options->lookup_options->table_kind != eCompressedProteinTable) return;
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
  SQuorlOptionsSetRewardPenaltyAndGapCosts(options, integer(kArgMatch), integer(kArgMismatch),
                                           integer(kArgGapOpen), integer(kArgGapExtend), false);
  options->score_options->gapped = options->program != kTquorlx && integer(kArgGapped);
  if (const int32_t penalty = integer(kArgFrameShiftPenalty)) {
    if (penalty < 0) stop("The frame shift penalty must not be negative");
    options->score_options->frame_shift_penalty = penalty;
    options->score_options->out_of_frame = true;
  }
}

}  // namespace

int16_t stop(const std::string& message) {
  post_error("qmain", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

void warn(const std::string& message) {
  post_error("qmain", SEV_WARNING, 1, 0, "%s", message.c_str());
}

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
    warn("unrecognized second characterin value of -t, ignoring it\n");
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

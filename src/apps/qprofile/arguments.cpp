/*
 * Checks the command line of qprofile and turns it into engine options. check_arguments refuses
 * combinations that can't work and warns of those that would do less than the user expects;
 * MarvuReadQuorlOptions fills in an options block, where later lines deliberately override earlier
 * ones. Both go by the program name, as a pattern search has an extra input file and its own
 * settings. The small query functions between them answer questions about identifiers and the
 * query region.
 */
#include "apps/qprofile/arguments.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <string_view>

#include "legacy_engine/front/option_text.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/program_start.h"
#include "search_api/report/report_view.h"
#include "search_api/search_options.h"

namespace quorl {

namespace {

// Goes with decline_enabled = false wherever the option for declining is off.
constexpr int32_t kNeverDecline = 32767;
constexpr int32_t kCullingBlock = 20;

// Each program name other than "qprofile" counts as a pattern search.
bool searches_pattern() { return Qel_StringCmp(text(kArgProgram), "qprofile") != 0; }

// Gives false so that a check can refuse and return in one statement. The text goes through "%s",
// so percent signs in it are harmless.
bool refuse(const std::string& text) {
  post_error("qprofile", SEV_FATAL, 1, 0, "%s", text.c_str());
  return false;
}

void warn(const char* text) { post_error("qprofile", SEV_WARNING, 0, 0, "%s", text); }

// Each kind of checkpoint has a file name extension of its own.
void check_extension(const char* name) {
  struct Kind {
    const char *name, *extension;
  };
  constexpr Kind kinds[] = {
      {"standard", ".chk"}, {"ascii ASN.1", ".asnt"}, {"binary ASN.1", ".asn"}};
  // The option is used as an index, so check_arguments has to test its range before it calls this
  // function.
  const Kind& kind = kinds[integer(kArgScorematOutput)];
  // From the last dot on, so "run.old.chk" gives ".chk". A name without a dot is compared as ""
  // and gets the warning.
  const char* extension = std::strrchr(name, '.');
  if (Qel_StringICmp(extension ? extension : "", kind.extension) == 0) return;
  post_error("qprofile", SEV_WARNING, 0, 0, "a %s checkpoint file should have extension \"%s\".\n",
             kind.name, kind.extension);
}

// Without a second round there is no profile to write, unless the search begins with one.
void warn_of_missing_profile() {
  if (integer(kArgRounds) != 1) return;
  // A restart from a checkpoint takes precedence, so an alignment counts only without one. It
  // lifts both warnings, while a checkpoint restart lifts just the one about the matrix.
  const bool aligned = text(kArgAlignmentRestart) && !text(kArgRestart);
  if (text(kArgCheckpoint) && !aligned) {
    warn("-C writes no checkpoint with a single round (-j 1), which makes no profile");
  }
  if (text(kArgMatrixOutput) && !aligned && !text(kArgRestart)) {
    warn("-Q writes no matrix with a single round (-j 1), which makes no profile");
  }
}

// "-t": a digit or letter for the method, and U for p-values that count compositions too.
bool set_composition(QUORL_OptionsBlk* options) {
  // The position in the array is the mode: "T" is found in the third entry and gives 2. An empty
  // argument matches no entry and is refused, so reading wanted[1] further down stays inside the
  // string.
  constexpr std::array<std::string_view, 4> kModeLetters = {"0Ff", "1", "2Tt", "3"};
  const char* wanted = text(kArgComposition);
  const auto mode = std::ranges::find_if(kModeLetters, [wanted](std::string_view letters) {
    return letters.find(*wanted) != letters.npos;
  });
  if (mode == kModeLetters.end()) {
    return refuse("invalid argument for composition-based statistics; see -t options\n");
  }
  options->composition_mode = static_cast<uint8_t>(mode - kModeLetters.begin());
  if (options->composition_mode == 3) warn("the -t 3 argument is currently experimental\n");
  // The second letter counts only for modes above 0: "2U" turns unified p-values on, "0U" does
  // nothing more than "0".
  if (options->composition_mode > 0 && wanted[1]) {
    options->unified_pvalues = wanted[1] == 'U' || wanted[1] == 'u';
    warn(options->unified_pvalues ? "unified p-values are currently experimental\n"
                                  : "unrecognized second characterin value of -t, ignoring it\n");
  }
  const bool restarts = text(kArgRestart) || text(kArgAlignmentRestart);
  // Done last, so that it lowers the mode the user asked for: -t 2 with a restart ends up as 1.
  if (options->composition_mode > 1 && restarts) {
    warn("-t larger than 1 not supported when restarting from a checkpoint; setting -t to 1\n");
    options->composition_mode = 1;
  }
  return true;
}

}  // namespace

// A scoremat as input implies trust in the query's identifiers, even without -J.
bool believes_query() { return integer(kArgBelieveQuery) || integer(kArgScorematInput) != 0; }
bool hides_query_ids() { return !believes_query() && integer(kArgView) == kViewPairwise; }

// True when the region begins after its end or after the query's. With 100 letters, a start of 120
// and no end gives 120 > 100; a start of 50 and an end of 30 gives 50 > 30. An end past the query
// is cut to its length. Pattern searches and empty queries never count as a miss.
bool misses_region(int32_t query_length) {
  if (query_length < 1 || searches_pattern()) return false;
  const int32_t end = integer(kArgQueryEnd);
  return integer(kArgQueryStart) > (end > 0 ? std::min(end, query_length) : query_length);
}

bool check_arguments() {
  const int32_t input = integer(kArgScorematInput);
  const int32_t output = integer(kArgScorematOutput);
  const bool believe_query = integer(kArgBelieveQuery);
  if (input < 0 || input > kCheckpointAsnBinary)
    return refuse("Invalid choice for scoremat input\n");
  if (output < 0 || output > kCheckpointAsnBinary) {
    return refuse("Invalid choice for scoremat output\n");
  }
  if (text(kArgCheckpoint)) check_extension(text(kArgCheckpoint));
  warn_of_missing_profile();
  // Tests the -J option itself, not believes_query(), so a scoremat as input isn't enough here.
  if (output != 0 && !believe_query) return refuse("-J option must be TRUE for scoremat output");
  if (!believe_query && (text(kArgAsnOutput) || integer(kArgView) >= 10)) {
    return refuse("-J option must be TRUE for ASN.1 output");
  }
  // Outputs are listed first, then inputs, then the database. The pattern file is named only when
  // the search will read it.
  return keeps_files(
      {text(kArgOutput), text(kArgAsnOutput), text(kArgCheckpoint), text(kArgMatrixOutput)},
      {text(kArgQuery), text(kArgRestart), text(kArgAlignmentRestart), text(kArgKxList),
       searches_pattern() ? text(kArgPatternFile) : nullptr},
      text(kArgDatabase));
}

// Null when the composition option is refused, so callers have to test the result.
OwnedOptions MarvuReadQuorlOptions() {
  OwnedOptions options(QUORLOptionNew("quorlp", true));
  QUORLOptionSetGapParams(options.get(), text(kArgMatrix), 0, 0);
  // From 1-based to 0-based, with -1 for an end that wasn't set: a start of 5 becomes 4, and 0 or
  // less becomes -1. The end on the next line works alike, 10 becoming 9 and 0 becoming -1.
  options->query_from = std::max(integer(kArgQueryStart), 0) - 1;
  options->query_to = integer(kArgQueryEnd) < 0 ? -1 : integer(kArgQueryEnd) - 1;
  options->two_hit_window = integer(kArgWindow);
  if (integer(kArgThreshold) != 0) options->word_threshold = integer(kArgThreshold);
  options->ungapped_xdrop = real(kArgXdropUngapped);
  set_reported_evalue(options.get(), real(kArgEvalue));
  // The larger of the two, so that neither the descriptions nor the alignments run short of
  // subjects.
  options->max_subjects = std::max(integer(kArgDescriptions), integer(kArgAlignments));
  options->two_passes = false;
  options->two_hit_only = integer(kArgSingleHit) != 1;
  options->gap_open_cost = integer(kArgGapOpen);
  options->gap_extend_cost = integer(kArgGapExtend);
  options->decline_enabled = integer(kArgDeclineCost) != 0;
  options->decline_cost = options->decline_enabled ? integer(kArgDeclineCost) : kNeverDecline;
  options->gapped_xdrop = integer(kArgXdrop);
  options->final_xdrop = integer(kArgXdropFinal);
  options->gap_trigger_bits = real(kArgGapTrigger);
  const char* filter = text(kArgFilter);
  Qel_MemFree(options->filter_spec);
  // A plain "T", in either case, becomes the filter "S"; other texts are taken as they are.
  options->filter_spec = Qel_StringSave(Qel_StringICmp(filter, "T") == 0 ? "S" : filter);
  options->thread_count = limited<int16_t>(std::max(integer(kArgThreads), 1));
  options->max_rounds = integer(kArgRounds);
  // With a single round there is no next profile to include hits in, so the threshold is 0.
  options->inclusion_evalue = options->max_rounds == 1 ? 0 : real(kArgInclusion);
  options->pseudocount = integer(kArgPseudocount);
  if (integer(kArgWordSize) != 0) options->word_length = limited<int16_t>(integer(kArgWordSize));
  options->db_length_override = effective_length(real(kArgDbLength));
  options->cull = integer(kArgCulling) != 0;
  options->cull_keep = integer(kArgCulling);
  options->cull_block = kCullingBlock;
  if (real(kArgSearchSpace) != 0) options->search_space_override = real(kArgSearchSpace);
  // Has to follow the lines that set the decline cost, since a pattern search switches it off
  // whatever the user gave.
  if (searches_pattern()) {
    options->pattern_search = true;
    options->decline_cost = kNeverDecline;
    options->decline_enabled = false;
  }
  if (!set_composition(options.get())) return nullptr;
  options->local_optimal = integer(kArgSmithWaterman);
  options->kx_file = Qel_StringSave(text(kArgKxList));
  // release() gives the block up to QUORLOptionValidate, and what that returns gets a new owner.
  // Settings added later belong above this line to be validated too.
  return OwnedOptions(QUORLOptionValidate(options.release(), "quorlp"));
}

}  // namespace quorl

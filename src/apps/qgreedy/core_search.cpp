/*
 * Turns the arguments of qgreedy into a nucleotide search and hands it to run_program. Main_new
 * makes a handle with the defaults of "quorln", and QUORL_FillOptions overwrites them and
 * validates the result. Then a ProgramRun gathers files, batches, report settings and the stream
 * that -D selects. The order within the filling matters: the scores must be set before the
 * X-drops, whose conversion to bits depends on them.
 */
#include "apps/qgreedy/core_search.h"

#include <algorithm>
#include <cstdlib>
#include <numbers>
#include <string>

#include "apps/qgreedy/greedy_arguments.h"
#include "runtime/record.h"
#include "search_api/genetic_codes.h"
#include "search_api/program_run.h"
#include "search_api/program_start.h"
#include "search_api/query_range.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/run/options_check.h"
#include "search_core/run/setup.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/ungapped_params.h"

namespace quorl {

namespace {

constexpr int32_t kLongestWindow = 5000000;  // letters of a subject that are searched at once
constexpr int32_t kTemplateWindow = 40;      // between two hits of discontiguous words
constexpr int32_t kLargestXdrop = 1000000;   // no alignment loses that much
// Passed to the hit saving options as their last argument, where qdomain passes 0.
constexpr int32_t kDiagonalSeparation = 6;
// Keeps an X-drop from falling below the score that it was given as, when the engine converts it
// back from bits.
constexpr double kLambdaMargin = 1.02;
constexpr double kXdropUnit = 2;  // bits, at least

// The ideal lambda of nucleotide scores, or 0 when they have none.
double GetLambdaFast(const QuorlScoringOptions* scoring) {
  const Owned<QuorlScoreBlk, QuorlScoreBlkFree> block(QuorlScoreBlkNew(kQuorlna, 1));
  // The second call needs the matrix that the first one sets up, and is skipped when that fails.
  // The block is freed on every return.
  if (Quorl_ScoreBlkMatrixInit(kQuorln, scoring, block.get(), nullptr) != 0 ||
      Quorl_ScoreBlkKbpIdealCalc(block.get()) != 0) {
    return 0;
  }
  // A negative Lambda counts as none, like a failed calculation; the caller then falls back to
  // kXdropUnit.
  return std::max(block->kbp_ideal->Lambda, 0.0);
}

// Without a template, -A 0 stays 0. With one, -A 0 gives 40, -A 60 gives 60, and -A -1 gives 0,
// which is how a user gets single hits with a template. Values above kLongestWindow are cut to it.
int32_t window_size() {
  const int32_t window = std::clamp(integer(kArgWindow), 0, kLongestWindow);
  const bool usual = integer(kArgTemplateLength) != 0 && integer(kArgWindow) == 0;
  return usual ? kTemplateWindow : window;
}

// Fills a handle that has the defaults of "quorln". 0, or a status with messages in the summary.
int16_t QUORL_FillOptions(SQuorlOptions* options, Quorl_SummaryReturn* summary) {
  // The same choice has to reach the scores and the extension options, so it is made once.
  const bool greedy = !integer(kArgDynamicProgramming);
  set_thread_count(options, integer(kArgThreads));
  set_nucleotide_scores(options, integer(kArgMatch), integer(kArgMismatch), integer(kArgGapOpen),
                        integer(kArgGapExtend), greedy);
  options->score_options->gapped = true;
  // X-drops are given as points of score. Those of a match that counts 1 are worth some two bits;
  // smaller ones would stop at gaps of a few letters.
  const double point = kLambdaMargin * GetLambdaFast(options->score_options) / std::numbers::ln2;
  // With a lambda of 1.374 a point is 1.02 * 1.374 / 0.693 = 2.02 bits, and an X-drop of 20
  // becomes 40.4. With a lambda of 0 the unit is 2 and the result 40. The cap applies to the
  // points, before they are multiplied.
  auto bits = [unit = std::max(point, kXdropUnit)](GreedyArgument xdrop) {
    return std::min(integer(xdrop), kLargestXdrop) * unit;
  };

  QUORL_FillLookupTableOptions(options->lookup_options, kQuorln, true, 0, integer(kArgWordSize));
  options->lookup_options->template_length = integer(kArgTemplateLength);
  options->lookup_options->template_type = integer(kArgTemplateType);
  if (set_query_filter(options, text(kArgFilter), uint8_t(integer(kArgStrand))) != 0) {
    stop(std::string("Error parsing filter string: ") + text(kArgFilter));
  }
  QUORL_FillInitialWordOptions(options->word_options, kQuorln, window_size(),
                               bits(kArgXdropUngapped));
  // Written directly as well, so that the field has this value, 0 included, whatever the call
  // above does with a 0.
  options->word_options->window = window_size();
  QUORL_FillExtensionOptions(options->ext_options, kQuorln, greedy, bits(kArgXdrop),
                             bits(kArgXdropFinal));

  QuorlHitSavingOptions* saving = options->hit_options;
  QUORL_FillHitSavingOptions(saving, evalue_limit(myargs[kArgEvalue]),
                             std::max(integer(kArgDescriptions), integer(kArgAlignments)), true, 0,
                             kDiagonalSeparation);
  saving->hsps_per_subject = integer(kArgMaxHsps);
  // 0 keeps the cutoff that the handle has already.
  if (integer(kArgMinScore)) saving->score_cutoff = integer(kArgMinScore);
  saving->identity_percent = real(kArgIdentity);

  // Zero is allowed and stands for the real size.
  if (real(kArgSearchSpace) < 0 || real(kArgDbLength) < 0) {
    stop("Effective lengths must not be negative");
  }
  set_effective_lengths(options, real(kArgDbLength), real(kArgSearchSpace));
  Quorl_Message* message = nullptr;
  // Comes last because it looks at the option blocks together, so each of them must be complete.
  const int16_t status =
      QUORL_ValidateOptions(kQuorln, options->ext_options, options->score_options,
                            options->lookup_options, options->word_options, saving, &message);
  // The message is converted before it is freed; the summary keeps the converted one.
  summary->error = Quorl_MessageToSQuorlMessage(message, nullptr, nullptr, false);
  Quorl_MessageFree(message);
  return status;
}

// How hits are written while they are found; nothing for a report.
HitStream hit_stream() {
  HitStream stream{.show_accession = !integer(kArgFullIds),
                   .ids_in_header = integer(kArgBelieveQuery) != 0};
  switch (integer(kArgOutputKind)) {
    case kOutputTabular:
      // The variable only has to exist; its value, even an empty one, does not matter.
      stream.kind = getenv("PRINT_SEQUENCES") ? kTabularWithSequences : kTabularLines;
      break;
    case kOutputAsnText:
    case kOutputAsnBinary:
      stream.kind = kTabularAlignments;
      stream.binary = integer(kArgOutputKind) == kOutputAsnBinary;
      break;
    // Kinds 0, 1 and 2 write nothing while searching, so kind keeps its initial value.
    default:
      break;
  }
  return stream;
}

}  // namespace

int16_t Main_new() {
  const GeneticCodes codes;
  const OwnedSearchOptions options = new_search_options("quorln");
  if (!options) return -1;
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> messages(Quorl_SummaryReturnNew());
  const int16_t status = QUORL_FillOptions(options.get(), messages.get());
  // Posted before the status is tested, so that the user learns why options were rejected and also
  // sees messages that came with a status of 0.
  SQuorlMessageErrPost(messages->error);
  if (status != 0) return -1;
  const bool believe_query = integer(kArgBelieveQuery);
  SQuorlOptionsSetBelieveQuery(options.get(), believe_query);

  ProgramRun run{.program = "qgreedy",
                 .search_name = "quorln",
                 .options = options.get(),
                 .database = text(kArgDatabase),
                 .queries = text(kArgQuery),
                 .output = text(kArgOutput),
                 .asn_output = text(kArgAsnOutput),
                 .filter = text(kArgFilter),
                 .batches = {.nucleotide = true,
                             .strand = uint8_t(integer(kArgStrand)),
                             .letters = integer(kArgBatchLetters),
                             .believe_query = believe_query},
                 .mask_lower_case = integer(kArgLowerCase) != 0,
                 .view = integer(kArgView),
                 .stream = hit_stream(),
                 .log_queries = integer(kArgLog) != 0};
  // Writes into the batches directly, so the run must exist by now.
  sGetLoc(text(kArgQueryLocation), &run.batches.start, &run.batches.end);
  run.report = {.descriptions = integer(kArgDescriptions),
                .alignments = integer(kArgAlignments),
                .html = integer(kArgHtml) != 0,
                .greedy = true,
                .show_kx = integer(kArgShowKx) || integer(kArgFullIds),
                .believe_query = believe_query};
  // For hits written as they are found, -f no longer switches this on. With -f T and -I F a report
  // has show_kx set, but -D 3 has it cleared.
  if (run.stream.kind) run.report.show_kx = integer(kArgShowKx);

  // Three ways lead to ASN.1 records: an -O file, a view from kViewAsnText on, and -D 4 or 5. The
  // test stands before run_program, so a refused run searches nothing.
  const bool writes_records =
      run.asn_output || run.view >= kViewAsnText || run.stream.kind == kTabularAlignments;
  if (writes_records && !believe_query) return stop(kNeedsBelief);
  return run_program(run);
}

}  // namespace quorl

/*
 * Runs a search of the command line on the newer core. Main_new() creates and fills the options,
 * derives from them how queries are batched, finds the profile if the program needs one, and
 * describes the whole run in a ProgramRun that run_program() carries out. The options must be
 * filled before the rest is derived, since the batch size and the warnings read them. The run only
 * points to the options and the profile, so both stay alive until it has ended.
 */
#include "apps/qmain/core_search.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "apps/qmain/search_arguments.h"
#include "runtime/text/text.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/genetic_codes.h"
#include "search_api/program_run.h"
#include "search_api/query_range.h"
#include "search_api/search_options.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/options.h"

namespace quorl {

namespace {

// The most letters of queries that one pass over the database takes.
int32_t batch_letters(const SQuorlOptions* options) {
  // Kept for programs that have no case of their own, and for quorlp without the compressed table.
  int32_t letters = 10000;
  switch (options->program) {
    case kQuorlp:
      if (options->lookup_options->table_kind == eCompressedProteinTable) letters = 20000;
      break;
    case kQuorln:
      letters = integer(kArgGreedy) ? 5000000 : 40000;
      break;
    case kTquorln:
    case kPsiTquorln:
      letters = 20000;
      break;
    default:
      break;
  }
  // The environment overrides the size for whichever program runs. Text that doesn't begin with a
  // number is ignored. The value is clamped before it is narrowed: -5 becomes 0, and 5000000000
  // becomes INT32_MAX.
  if (const char* wanted = getenv("QUORL_MAXQUERY_SIZE")) {
    char* end;
    const long value = strtol(wanted, &end, 10);
    if (end != wanted) letters = int32_t(std::clamp<long>(value, 0, INT32_MAX));
  }
  return letters;
}

// The profile of a search that starts from one; null for any other search.
Quorl_PsiCheckpointLoc* checkpoint_location(QuorlProgramNumber program) {
  const char* name = text(kArgCheckpoint);
  // For another program the argument is only warned about, and the search goes on without it.
  if (program != kPsiTquorln) {
    if (name) warn("The option -R has no effect without -p psitquorln");
    return nullptr;
  }
  if (!name) {
    stop("PSI-TQUORLN requires that a checkpoint file be specified (use the -R option).");
    return nullptr;
  }
  const char* ending = strrchr(name, '.');
  // The format follows the text from the last dot on, so "a.b.asnt" is read as text. An unknown
  // ending brings a warning and keeps this default.
  int32_t format = kCheckpointFile;
  if (Qel_StringICmp(ending, ".asn") == 0) {
    format = kCheckpointAsnBinary;
  } else if (Qel_StringICmp(ending, ".asnt") == 0) {
    format = kCheckpointAsnText;
  } else if (Qel_StringICmp(ending, ".chk") != 0) {
    warn(
        "The name of the PSI-QUORL checkpoint file does not end with .chk, .asn, or .asnt.  "
        "Trying to read the file using standard PSI-QUORL format.");
  }
  return Quorl_PsiCheckpointLocNew(format, name);
}

}  // namespace

int16_t Main_new() {
  // Lives until the function returns, so through the whole search.
  const GeneticCodes codes;
  const OwnedSearchOptions options = new_search_options(text(kArgProgram));
  if (!options) return -1;
  s_FillOptions(options.get());

  // Lines are printed early only for a greedy search in the tabular view. Such a search believes
  // the identifiers of the queries whatever -J says, and the batches and the report get that same
  // value.
  const bool streaming = integer(kArgView) == kViewTabular && integer(kArgGreedy);
  const bool believe_query = integer(kArgBelieveQuery) || streaming;
  SQuorlOptionsSetBelieveQuery(options.get(), believe_query);
  const QuorlExtensionOptions& extension = *options->ext_options;
  if (streaming &&
      (extension.composition_mode || extension.traceback_method == kExtendSmithWaterman)) {
    warn("The options -C and -s have no effect on lines that are printed early (-n T with -m 8)");
  }
  Quorl_PsiCheckpointLoc* checkpoint = checkpoint_location(options->program);
  ProgramRun run{.program = "qmain",
                 .search_name = text(kArgProgram),
                 .options = options.get(),
                 .database = text(kArgDatabase),
                 .queries = text(kArgQuery),
                 .output = text(kArgOutput),
                 .asn_output = text(kArgAsnOutput),
                 .filter = text(kArgFilter),
                 .checkpoint = checkpoint,
                 .batches = {.nucleotide = Quorl_QueryIsNucleotide(options->program),
                             .strand = uint8_t(integer(kArgStrand)),
                             .letters = batch_letters(options.get()),
                             .believe_query = believe_query,
                             .genetic_code = integer(kArgQueryGeneticCode)},
                 .mask_lower_case = integer(kArgLowerCase) != 0,
                 .view = integer(kArgView)};
  sGetLoc(text(kArgQueryLocation), &run.batches.start, &run.batches.end);
  run.report = {.descriptions = integer(kArgDescriptions),
                .alignments = integer(kArgAlignments),
                .html = integer(kArgHtml) != 0,
                .show_kx = integer(kArgShowKx) != 0,
                .believe_query = believe_query,
                .header_for_each_query = true};
  // Without streaming, run.stream keeps its defaults.
  if (streaming) run.stream = {.kind = kTabularLines, .show_accession = true};
  const int16_t status = run_program(run);
  // Freed only now, because the run holds the pointer.
  Quorl_PsiCheckpointLocFree(&checkpoint);
  return status;
}

}  // namespace quorl

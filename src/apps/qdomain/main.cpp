// qdomain: searches a profile database with the queries of a FASTA file, to find the domains that
// they have.
#include <algorithm>
#include <string>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "runtime/text/text.h"
#include "search_api/genetic_codes.h"
#include "search_api/program_run.h"
#include "search_api/program_start.h"
#include "search_api/query_range.h"
#include "search_api/report/report_view.h"
#include "search_api/search_options.h"
#include "search_core/engine/options.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // Case matters: p and P, y and Y, z and Z, i and I, o and O, l and L are different options. Each
  // value must be the letter of an entry in kOptions, because the accessors look arguments up by
  // it.
  kArgQuery = 'i',
  kArgDatabase = 'd',
  kArgProtein = 'p',
  kArgEvalue = 'e',
  kArgView = 'm',
  kArgOutput = 'o',
  kArgXdropUngapped = 'y',
  kArgSingleHit = 'P',
  kArgFilter = 'F',
  kArgXdrop = 'X',
  kArgGapTrigger = 'N',
  kArgThreads = 'a',
  kArgShowKx = 'I',
  kArgBelieveQuery = 'J',
  kArgXdropFinal = 'Z',
  kArgAsnOutput = 'O',
  kArgDescriptions = 'v',
  kArgAlignments = 'b',
  kArgDbLength = 'z',
  kArgSearchSpace = 'Y',
  kArgHtml = 'T',
  kArgLogFile = 'l',
  kArgLowerCase = 'U',
  kArgQueryLocation = 'L',
};

// An entry holds the prompt, the default, two limits, whether it may be left out, its letter and
// its kind. The limits are null throughout, even for -m, which is why Qel_Main tests the range of
// the view itself.
constexpr Arg kOptions[] = {
    {"Input query sequence (this parameter must be set)", "stdin", nullptr, nullptr, false, 'i',
     kArgFileIn},
    {"RPS QUORL Database", nullptr, nullptr, nullptr, false, 'd', kArgFileIn},
    {"Query sequence is protein ", "T", nullptr, nullptr, true, 'p', kArgBoolean},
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
     "8 = tabular output, \n"
     "9 = tabular output with comments",
     "0", nullptr, nullptr, false, 'm', kArgInteger},
    {"Output File for Alignment", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Dropoff (X) for quorl extensions in bits (default if zero)", "7.0", nullptr, nullptr, false,
     'y', kArgReal},
    {"0 for multiple hit, 1 for single hit", "0", nullptr, nullptr, false, 'P', kArgInteger},
    {"Filter query sequence with SEG", "F", nullptr, nullptr, false, 'F', kArgString},
    {"X dropoff value for gapped alignment (in bits)", "15", nullptr, nullptr, false, 'X',
     kArgInteger},
    {"Number of bits to trigger gapping", "22.0", nullptr, nullptr, false, 'N', kArgReal},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"X dropoff value for final gapped alignment (in bits)", "25", nullptr, nullptr, false, 'Z',
     kArgInteger},
    {"SeqAlign file ('Believe the query defline' must be TRUE)", nullptr, nullptr, nullptr, true,
     'O', kArgFileOut},
    {"Number of database sequences to show one-line descriptions for (V)", "500", nullptr, nullptr,
     false, 'v', kArgInteger},
    {"Number of database sequence to show alignments for (B)", "250", nullptr, nullptr, false, 'b',
     kArgInteger},
    {"Effective length of the database (use zero for the real size)", "0", nullptr, nullptr, false,
     'z', kArgReal},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Logfile name ", "stderr", nullptr, nullptr, true, 'l', kArgFileOut},
    {"Use lower case filtering of FASTA sequence", "F", nullptr, nullptr, true, 'U', kArgBoolean},
    {"Range restriction on query sequence (Format: start,stop) quorlp only\n"
     "      0 in 'start' refers to the beginning of the sequence\n"
     "      0 in 'stop' refers to the end of the sequence",
     "0,0", nullptr, nullptr, true, 'L', kArgString},
};
// Qel_GetArgs fills this table through data(), so the three accessors below may be used only after
// that call has succeeded.
ArgTable<kOptions> myargs;
using DomainArgument = decltype(myargs)::Letter;

// Goes into the batches as their letters, a figure that is fixed here and not an option.
constexpr int32_t kBatchLetters = 10000;

// Serves the T/F options as well, whose value is tested as zero or not.
int32_t integer(DomainArgument argument) { return myargs[argument].intvalue; }
double real(DomainArgument argument) { return myargs[argument].floatvalue; }
const char* text(DomainArgument argument) { return myargs[argument].strvalue; }

// The "%s" keeps percent signs in the message, which may quote user input, from being read as a
// format. The result lets a caller write "return stop(...)"; s_FillOptions drops it and relies on
// the fatal message to end the program.
int16_t stop(const std::string& message) {
  post_error("qdomain", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

// Fills a handle that has the program's defaults. Costs and matrix are those of the database.
void s_FillOptions(SQuorlOptions* options) {
  // The handle already knows its program, so the fill calls below agree with the name that
  // new_search_options was given.
  const QuorlProgramNumber program = options->program;
  if (SQuorlOptionsSetFilterString(options, text(kArgFilter)) != 0) {
    stop(std::string("Error parsing filter string: ") + text(kArgFilter));
  }
  QUORL_FillInitialWordOptions(options->word_options, program, 0, real(kArgXdropUngapped));
  // The call above gets 0 whatever -P says, so single hits come from this assignment alone, and it
  // has to follow the call. Any value but 1 leaves the window as the call left it.
  if (integer(kArgSingleHit) == 1) options->word_options->window = 0;
  QUORL_FillExtensionOptions(options->ext_options, program, false, integer(kArgXdrop),
                             integer(kArgXdropFinal));
  options->score_options->gapped = true;
  // Enough hits are kept for the longer of the two lists: the defaults 500 and 250 give 500.
  QUORL_FillHitSavingOptions(options->hit_options, evalue_limit(myargs[kArgEvalue]),
                             std::max(integer(kArgDescriptions), integer(kArgAlignments)), true, 0,
                             0);
  set_effective_lengths(options, real(kArgDbLength), real(kArgSearchSpace));
  set_thread_count(options, integer(kArgThreads));
  // search() reads believe_query back from the options, so this must be done before it runs.
  SQuorlOptionsSetBelieveQuery(options, integer(kArgBelieveQuery));
}

// Positions from 1; 0 stands for the first or the last one. False when they are in the wrong order.
bool s_ParseIntervalLocationArgument(const char* text, int32_t* from, int32_t* to) {
  sGetLoc(text, from, to);
  *from = std::max(*from, 0);
  *to = std::max(*to, 0);
  // Negative numbers have become 0 by now. "0,0" and "50,0" pass, since an end of 0 means the last
  // position; "10,50" passes and "50,10" does not.
  return *to == 0 || *from <= *to;
}

// Collects the command line into a ProgramRun and starts it. The options must be filled already
// and must outlive the call, as the run holds a pointer to them.
int16_t search(const SQuorlOptions& options, const char* program) {
  const bool proteins = integer(kArgProtein);
  // The query range and the report settings are not set here but below, once the range has been
  // checked.
  ProgramRun run{.program = "qdomain",
                 .search_name = program,
                 .options = &options,
                 .database = text(kArgDatabase),
                 .queries = text(kArgQuery),
                 .output = text(kArgOutput),
                 .asn_output = text(kArgAsnOutput),
                 .asn_alignments = integer(kArgDescriptions),
                 .batches = {.nucleotide = !proteins,
                             .letters = kBatchLetters,
                             .believe_query = options.believe_query},
                 .mask_lower_case = integer(kArgLowerCase) != 0,
                 .view = integer(kArgView)};
  // The positions go straight into the batches, where 0,0 stands for the whole query.
  if (!s_ParseIntervalLocationArgument(text(kArgQueryLocation), &run.batches.start,
                                       &run.batches.end)) {
    return stop("Invalid subject sequence location\n");
  }
  // Must follow the parsing, which sets both ends. The default "0,0" passes for nucleotide
  // queries; a range with either end set is refused.
  if (!proteins && (run.batches.start || run.batches.end)) {
    return stop("No query range allowed for nucleotide query");
  }
  run.report = {.descriptions = integer(kArgDescriptions),
                .alignments = integer(kArgAlignments),
                .html = integer(kArgHtml) != 0,
                .show_kx = integer(kArgShowKx) != 0,
                .believe_query = options.believe_query};
  return run_program(run);
}

}  // namespace

// Reads the arguments, settles files and logging, checks view and database, and only then builds
// the options and searches. A failure before the search returns a status other than 0.
int16_t Qel_Main() {
  if (!Qel_GetArgs(with_version("qdomain").c_str(), myargs.size(), myargs.data())) return 1;
  // Compares the outputs, the first list, with the query and the database, and has to come before
  // the log file is opened for writing.
  if (!keeps_files({text(kArgOutput), text(kArgAsnOutput), text(kArgLogFile)}, {text(kArgQuery)},
                   text(kArgDatabase))) {
    return 1;
  }
  // The default name "stderr" is not taken for a file: no log file is set up for it.
  if (Qel_StringCmp(text(kArgLogFile), "stderr") != 0 &&
      !Qel_ErrSetLogfile(text(kArgLogFile), kLogAppend | kLogBanner)) {
    ErrSetMessageLevel(SEV_INFO);  // that of files that can't be opened
    Qel_ErrShow();
    return 1;
  }
  // Takes effect for all that follows, once the log file is in place.
  ErrSetMessageLevel(SEV_WARNING);
  // Both ends of the range are allowed views. The test stands before the database is opened, so a
  // bad -m costs no work.
  if (const int32_t view = integer(kArgView); view < kViewPairwise || view > kViewAsnBinary) {
    return stop("Unknown alignment view: -m " + std::to_string(view));
  }
  // The search gets the name of the database and not this handle, which shows early whether it can
  // be opened and stays open until the function returns.
  const OwnedReadDB database = open_searched(text(kArgDatabase), true);
  if (!database) return stop(std::string("Unable to open ") + text(kArgDatabase));

  // Held by its scope: constructed before the options and destroyed after the search has returned.
  const GeneticCodes codes;
  // The name decides which defaults the new handle has and is passed on as the search name, so
  // both must come from the same choice.
  const char* const program = integer(kArgProtein) ? "qdomain" : "rpstquorln";
  const OwnedSearchOptions options = new_search_options(program);
  if (!options) return -1;
  // The handle is changed here for the last time; search() takes it as const.
  s_FillOptions(options.get());
  return search(*options, program);
}

}  // namespace quorl

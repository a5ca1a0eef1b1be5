// seqdbfetch: prints sequences, identifier lists, organisms or facts from a sequence database.
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "runtime/text/text.h"
#include "search_api/program_start.h"
#include "seqdb/retrieval.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // Each value must be the letter of a row in kOptions, as Qel_Main() looks up the arguments by
  // these.
  kDatabase = 'd',
  kMolecule = 'p',
  kIds = 's',
  kIdFile = 'i',
  kDuplicates = 'a',
  kLineLength = 'l',
  kTargetOnly = 't',
  kOutput = 'o',
  kCtrlA = 'c',
  kDump = 'D',
  kRange = 'L',
  kStrand = 'S',
  kTaxonomy = 'T',
  kInfoOnly = 'I',
  kPig = 'P',
};

constexpr Arg kOptions[] = {
    {"Database", "nr", nullptr, nullptr, true, 'd', kArgString},
    {"Type of file\n"
     "         G - guess mode (look for protein, then nucleotide)\n"
     "         T - protein   \n"
     "         F - nucleotide",
     "G", nullptr, nullptr, true, 'p', kArgString},
    {"Comma-delimited search string(s).\n"
     "      KXs, accessions, loci, or fullSeq-id strings may be used,\n"
     "      e.g. 555, AC147927, 'gnl|dbname|tag'",
     nullptr, nullptr, nullptr, true, 's', kArgString},
    {"Input file with KXs/accessions/loci for batch\n      retrieval", nullptr, nullptr, nullptr,
     true, 'i', kArgString},
    {"Retrieve duplicate accessions", "F", nullptr, nullptr, true, 'a', kArgBoolean},
    {"Line length for sequence", "80", nullptr, nullptr, true, 'l', kArgInteger},
    {"Definition line should contain target kx only", "F", nullptr, nullptr, true, 't',
     kArgBoolean},
    {"Output file", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Use Ctrl-A's as non-redundant defline separator", "F", nullptr, nullptr, true, 'c',
     kArgBoolean},
    {"Dump the entire database as (default is not to dump anything):\n"
     "      1 FASTA\n"
     "      2 Kx list\n"
     "      3 Accession.version list\n",
     "0", "0", "3", true, 'D', kArgInteger},
    {"Range of sequence to extract (Format: start,stop)\n"
     "      0 in 'start' refers to the beginning of the sequence\n"
     "      0 in 'stop' refers to the end of the sequence",
     "0,0", nullptr, nullptr, true, 'L', kArgString},
    {"Strand on subsequence (nucleotide only): 1 is top, 2 is bottom", "1", nullptr, nullptr, false,
     'S', kArgInteger},
    {"Print taxonomic information for requested sequence(s)", "F", nullptr, nullptr, false, 'T',
     kArgBoolean},
    {"Print database information only (overrides all other options)", "F", nullptr, nullptr, false,
     'I', kArgBoolean},
    {"Retrieve sequences with this PIG", nullptr, nullptr, nullptr, true, 'P', kArgInteger},
};
ArgTable<kOptions> options;

// Letters match in either case. Whatever is neither T nor F, not just G, means that both types are
// tried, so no letter is refused.
int molecule_of(const char* letter) {
  if (Qel_StringICmp(letter, "T") == 0) return kProteinDb;
  return Qel_StringICmp(letter, "F") == 0 ? kNucleotideDb : kAnyDb;
}

// Which of the wishes are not met, as others go before them; null when all are.
const char* idle_wish(const SeqdbfetchRequest& request) {
  // Both the facts about the database and a PIG go before all else, so names or a dump beside them
  // bring no message. A pig of -1 stands for none.
  if (request.info_only || request.pig != -1) return nullptr;
  const bool has_names = request.ids || request.id_file;
  // The dump is looked at before the names, since it wins over them: "-D 1 -s 555" is told that -s
  // has no effect, while "-s 555 -i list" is told so about -i.
  if (request.dump != kNoDump) {
    return has_names ? "-D takes the whole database: -s and -i have no effect" : nullptr;
  }
  if (!has_names) return "No sequences are named with -s or -i, nor all taken with -D";
  return request.ids && request.id_file ? "-s names the sequences: -i has no effect" : nullptr;
}

}  // namespace

int16_t Qel_Main() {
  if (!Qel_GetArgs(with_version("seqdbfetch").c_str(), options.size(), options.data())) return 1;
  if (!Qel_ErrSetLogfile("stderr", kLogAppend)) return 1;

  SeqdbfetchRequest request;
  request.databases = options[kDatabase].strvalue;
  request.molecule = molecule_of(options[kMolecule].strvalue);
  request.ids = options[kIds].strvalue;
  request.id_file = options[kIdFile].strvalue;
  request.all_accessions = options[kDuplicates].intvalue;
  request.line_length = options[kLineLength].intvalue;
  request.target_only = options[kTargetOnly].intvalue;
  request.keep_separators = options[kCtrlA].intvalue;
  request.dump = options[kDump].intvalue;
  request.range = options[kRange].strvalue;
  request.strand = uint8_t(options[kStrand].intvalue);
  request.taxonomy = options[kTaxonomy].intvalue;
  request.info_only = options[kInfoOnly].intvalue;
  // The table gives 0 when -P is absent, and then the request keeps its initial value. A PIG of 0
  // can therefore not be asked for.
  if (options[kPig].intvalue) request.pig = options[kPig].intvalue;

  if (const char* message = idle_wish(request)) {
    // Lets the warning through whatever level is set, and puts the former level back afterwards.
    // The message stops nothing: the request runs as it is.
    const int16_t shown = ErrSetMessageLevel(SEV_WARNING);
    post_error("seqdbfetch", SEV_WARNING, 0, 0, "%s", message);
    ErrSetMessageLevel(shown);
  }
  // Has to come before the output is opened, since mode "w" empties an existing file at once, even
  // one that is to be read as the list of ids or as the database.
  if (!keeps_files({options[kOutput].strvalue}, {request.id_file}, request.databases)) return 1;
  std::FILE* out = Qel_FileOpen(options[kOutput].strvalue, "w");
  if (!out) {
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "Could not open %s", options[kOutput].strvalue);
    return 1;
  }
  constexpr size_t kOutputBuffer = 1 << 18;
  static char buffer[kOutputBuffer];  // which standard output has to the end
  // The buffer of 262144 bytes must be set before anything is written to the stream. It is static
  // because the stream may still use it when this function has returned.
  std::setvbuf(out, buffer, _IOFBF, sizeof buffer);
  const int status = Seqdbfetch_Search_ex(request, out);
  if (status == kFetchNoDatabase) {
    // Makes sure that the explanation is shown. The level is not put back, as only closing the
    // output follows.
    ErrSetMessageLevel(SEV_WARNING);
    explain_missing_database(request.databases, request.molecule);
  }
  // Output that could not be written out gives 1 even when the search went well; otherwise the
  // status of the search becomes the exit code.
  return Qel_FileClose(out) ? int16_t(status) : 1;
}

}  // namespace quorl

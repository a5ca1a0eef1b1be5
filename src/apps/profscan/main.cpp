// profscan: searches a matrix library for the profiles that a protein fits.
#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "apps/profscan/library_scan.h"
#include "apps/profscan/scan_statistics.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_filter.h"
#include "legacy_engine/front/query_record.h"
#include "legacy_engine/profile_library/help_texts.h"
#include "legacy_engine/profile_library/matrix_library.h"
#include "legacy_engine/report/legacy_report.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/lists/value_node.h"
#include "runtime/process_main.h"
#include "runtime/record.h"
#include "runtime/settings/arguments.h"
#include "runtime/text/text.h"
#include "search_api/program_start.h"
#include "search_api/query_reader.h"
#include "search_api/report/report_text.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/profile_rescale.h"
#include "search_core/stats/score_table.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // Each value equals the letter in one row of kOptions, so a new option needs both a constant
  // here and a row there.
  kArgDatabase = 'd',
  kArgQuery = 'i',
  kArgEvalue = 'e',
  kArgView = 'm',
  kArgOutput = 'o',
  kArgFilter = 'F',
  kArgGapOpen = 'G',
  kArgGapExtend = 'E',
  kArgXdrop = 'y',
  kArgThreads = 'a',
  kArgShowKx = 'I',
  kArgInclusion = 'h',
  kArgPseudocount = 'c',
  kArgPasses = 'j',
  kArgBelieveQuery = 'J',
  kArgAsnOutput = 'O',
  kArgMatrix = 'M',
  kArgLibrary = 'P',
  kArgDbLength = 'z',
  kArgHelp = 'H',
  kArgDescriptions = 'v',
  kArgAlignments = 'b',
};

// The -O row has no default text, which is why Qel_Main tests that option for null before it asks
// for -J.
constexpr Arg kOptions[] = {
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File", "stdin", nullptr, nullptr, false, 'i', kArgFileIn},
    {"Expectation value (E)", "10.0", nullptr, nullptr, false, 'e', kArgReal},
    {"alignment view options: 0 = pairwise, 1 = master-slave showing identities, 2 = master-slave "
     "no identities, 3 = flat master-slave, show identities, 4 = flat master-slave, no identities, "
     "5 = master-slave no identities and blunt ends, 6 = flat master-slave, no identities and "
     "blunt ends",
     "0", nullptr, nullptr, false, 'm', kArgInteger},
    {"Output File for Alignment", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Filter query sequence with SEG", "F", nullptr, nullptr, false, 'F', kArgString},
    {"Cost to open a gap", "11", nullptr, nullptr, false, 'G', kArgInteger},
    {"Cost to extend a gap", "1", nullptr, nullptr, false, 'E', kArgInteger},
    {"Dropoff (X) for attempted computation of alignments from endpoints", "7.0", nullptr, nullptr,
     false, 'y', kArgReal},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"e-value threshold for inclusion in multipass model", "0.001", nullptr, nullptr, false, 'h',
     kArgReal},
    {"Constant in pseudocounts for multipass version", "10", nullptr, nullptr, false, 'c',
     kArgInteger},
    {"Maximum number of passes to use in  multipass version", "1", nullptr, nullptr, false, 'j',
     kArgInteger},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"SeqAlign file ('Believe the query defline' must be TRUE)", nullptr, nullptr, nullptr, true,
     'O', kArgFileOut},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Database name for matrix profiles", "stdin", nullptr, nullptr, false, 'P', kArgFileIn},
    {"Effective length of the database (default is 0 for actual size, use -1 for size computed in "
     "mtxbuild)",
     "0", nullptr, nullptr, false, 'z', kArgInteger},
    {"Print help; overrides all other arguments", "F", nullptr, nullptr, false, 'H', kArgBoolean},
    {"Number of one-line descriptions to print", "250", nullptr, nullptr, false, 'v', kArgInteger},
    {"Number of alignments to show ", "250", nullptr, nullptr, false, 'b', kArgInteger},
};
// Qel_Main hands this table to start_program before it reads any option. The accessors and helpers
// below all depend on it, so none of them should run earlier.
ArgTable<kOptions> myargs;
using ScanArgument = decltype(myargs)::Letter;

// Yes/no options such as -J and -H are read through this accessor too, as zero or nonzero.
int32_t integer(ScanArgument argument) { return myargs[argument].intvalue; }
double real(ScanArgument argument) { return myargs[argument].floatvalue; }
const char* text(ScanArgument argument) { return myargs[argument].strvalue; }

// Returns false without printing when there is no file; scan ignores the result.
bool PrintVersionInfo(std::FILE* file) {
  if (!file) return false;
  std::fprintf(file, "PROFSCAN version %s [%s]\n", "1.1", "20-December-1999");
  return true;
}

// A plain "T" in either case becomes "S", while other text, including the default "F", passes
// through unchanged. The options, the masking of the residues and the mask for the report all take
// the filter from here, so they agree. The result is a literal or the argument's own text, so
// callers must not free it.
const char* filter() { return Qel_StringICmp(text(kArgFilter), "T") == 0 ? "S" : text(kArgFilter); }

// Of these options the scan reads the e-value, the gap costs and the final X-drop.
OwnedOptions make_options() {
  OwnedOptions options(QUORLOptionNew("quorlp", true));
  // This has to come before the assignments below, so that the gap costs given by -G and -E have
  // the last word.
  QUORLOptionSetGapParams(options.get(), text(kArgMatrix), 0, 0);
  options->expect_value = real(kArgEvalue);
  options->max_subjects = 250;
  options->gap_open_cost = integer(kArgGapOpen);
  options->gap_extend_cost = integer(kArgGapExtend);
  options->gapped_xdrop = real(kArgXdrop);
  // The options own this string, so the old one is freed before a fresh copy replaces it. Storing
  // the result of filter() directly would leave them owning a literal or the argument's text.
  Qel_MemFree(options->filter_spec);
  options->filter_spec = Qel_StringSave(filter());
  // The count is clamped before the cast because the field has 16 bits: 0 or -3 becomes 1, and
  // 100000 becomes 32767 instead of wrapping around.
  options->thread_count = static_cast<int16_t>(std::clamp(integer(kArgThreads), 1, INT16_MAX));
  options->max_rounds = integer(kArgPasses);
  // With a single pass, which is the default, the threshold is 0 whatever -h says.
  options->inclusion_evalue = options->max_rounds == 1 ? 0 : real(kArgInclusion);
  options->pseudocount = integer(kArgPseudocount);
  // Zero leaves the field as it was, but -1 is stored like any other value. The statistics don't
  // depend on this field: scan passes the argument itself to computeL.
  if (integer(kArgDbLength) != 0) options->db_length_override = integer(kArgDbLength);
  options->cull_keep = 0;
  // Ownership goes through the validation: release gives the pointer up, and the returned pointer
  // is owned anew. Qel_Main takes a null result as failure and ends with status 1.
  return OwnedOptions(QUORLOptionValidate(options.release(), "quorlp"));
}

// The residues of the query, with X where the filter masks them.
std::vector<uint8_t> masked_residues(const Bioseq* protein) {
  std::vector<uint8_t> residues;
  for (const char letter : QuorlGetSequenceFromBioseq(protein)) {
    // One code is stored per letter, so an index into the residues is also an offset in the
    // sequence. The mask locations are applied by such offsets, so no letter may be skipped here.
    residues.push_back(protein_code(letter));
  }
  const Owned<SeqLoc, SeqLocSetFree> masks(QuorlBioseqFilter(protein, filter()));
  // The masked residues are overwritten, not removed, so the length stays that of the query.
  // computeL later leaves every X out of its count of known letters.
  QuorlMaskTheResidues(residues, kResidueX, masks.get(), 0, false);
  return residues;
}

// What the filter masks of a sequence, as the reports want it: packed intervals, or null.
Owned<SeqLoc, SeqLocFree> masked_intervals(const SeqId* id) {
  // The filter runs over the whole sequence named by the identifier. This is a separate run from
  // the one in masked_residues, because the report needs locations under the reported identifier
  // rather than changed residues.
  const Owned<SeqLoc, SeqLocSetFree> location(whole_location(id));
  bool words_only = false;
  const Owned<SeqLoc, SeqLocSetFree> found(
      QuorlSeqLocFilterEx(location.get(), filter(), &words_only));
  // If the filter asks to be applied to words alone, the report gets no mask, just as when nothing
  // was found.
  if (!found || words_only) return nullptr;
  ListBuilder<SeqLocSetFree, SeqLoc> intervals;
  for (const SeqLoc& part : parts_of(found.get())) {
    // Each part is rebuilt as a plain interval from its start to its stop, on the plus strand and
    // under the given identifier, whatever kind of location it was.
    intervals.append(SeqLocIntNew(SeqLocStart(&part), SeqLocStop(&part), STRAND_PLUS, id));
  }
  Owned<SeqLoc, SeqLocFree> packed(new_record<SeqLoc>());
  packed->choice = SEQLOC_PACKED_INT;
  // The list passes from the builder to the packed location here, so it has one owner from then on
  // and is freed along with the location.
  packed->data.pointer_value = intervals.release();
  return packed;
}

// The query under the identifier that its alignments have.
class ReportedQuery {
 public:
  explicit ReportedQuery(Bioseq* protein)
      : protein_(protein),
        substitute_(integer(kArgBelieveQuery) ? nullptr : QuorlMakeFakeBioseq(protein, nullptr)) {}
  ~ReportedQuery() { QuorlDeleteFakeBioseq(substitute_); }
  // Copying is ruled out because two copies would both delete the same substitute.
  ReportedQuery(const ReportedQuery&) = delete;
  ReportedQuery& operator=(const ReportedQuery&) = delete;

  Bioseq* get() const { return substitute_ ? substitute_ : protein_; }

 private:
  // Borrowed: the destructor deletes the substitute alone, so the protein must outlive this
  // object.
  Bioseq* protein_;
  Bioseq* substitute_;
};

// Searches the library and reports what fits the query.
void scan(Bioseq* protein, const QUORL_OptionsBlk& options, const MatrixLibraryNames& names,
          LegacyReport* report) {
  // The parameters come first because the checks below, the statistics and the search all rest on
  // them, and a bad library should stop the program before anything is written to the report.
  const ProfileParameters library = read_profile_parameters(names.aux);
  // A lambda of 0 marks a matrix name that isn't known, for which no statistics could be worked
  // out.
  if (RPSfindUngappedLambda(library.matrix.c_str()) == 0) {
    stop_with("Cannot identify matrix " + library.matrix);
  }
  // The condition is written as a negated range so that a NaN is refused too: both comparisons are
  // false for it. Zero and negative factors fail the first comparison.
  if (!(library.scale_factor > 0 && library.scale_factor <= kScoreMax)) {
    stop_with("profiles: Auxiliary file " + names.aux + " is damaged\n");
  }
  // A difference is no reason to stop. With a library made for 11 and 1, a search with -G 9 gets
  // this warning and still runs with 9.
  if (library.gap_open != options.gap_open_cost || library.gap_extend != options.gap_extend_cost) {
    post_error("profscan", SEV_WARNING, 1, 0,
               "E values are those of the library's gap costs: search it with -M %s -G %d -E %d",
               library.matrix.c_str(), library.gap_open, library.gap_extend);
  }
  const std::vector<uint8_t> residues = masked_residues(protein);
  const ReportedQuery query(protein);
  std::FILE* const file = report->file();
  PrintVersionInfo(file);
  std::fputs("\n", file);
  PROFSCANPrintReference(false, 90, file);
  std::fputs("\n", file);
  AcknowledgeQuorlQuery(protein, 70, file, integer(kArgBelieveQuery), false);

  ScanDemographics demographics;
  demographics.matrix_name = library.matrix;
  demographics.initial_xdrop = options.final_xdrop;
  // This must run before the search, which reads the search space from the demographics and adds
  // its own counts to them.
  computeL(library, residues, integer(kArgDbLength), &demographics);
  // The designated fields are evaluated in order, so begin_search runs as the last of them, just
  // before the search starts. The chain is owned here and must live until the report has taken it
  // in.
  const Owned<SeqAlign, SeqAlignSetFree> aligns(
      findMatchingProfiles({.names = names,
                            .library = library,
                            .query = residues,
                            .query_id = SeqIdFindBest(query.get()->id, SEQID_KX),
                            .gap_open = options.gap_open_cost,
                            .gap_extend = options.gap_extend_cost,
                            .initial_xdrop = static_cast<int32_t>(options.final_xdrop),
                            .expect_value = options.expect_value,
                            .threads = options.thread_count,
                            .tick = report->begin_search()},
                           &demographics));
  report->end_search();

  QuorlOtherReturns returns;
  // This block serves the display alone and is filled from the matrix named by -M; the statistics
  // use the library's matrix. If the matrix can't be filled, the returns go to the report without
  // one.
  QUORL_ScoreBlk display_scores(kZorvstdaa, 1);
  display_scores.matrix_from_file = true;
  if (QuorlScoreBlkMatFill(&display_scores, text(kArgMatrix)) == 0) {
    returns.matrix = QUORL_MatrixFill(display_scores);
  }
  const Owned<SeqLoc, SeqLocFree> mask = masked_intervals(query.get()->id);
  // A node on the stack that points to the mask without owning it. Both have to stay alive through
  // the call of add below.
  ValNode masks{};
  masks.data.pointer_value = mask.get();
  if (aligns) std::fputs("\nResults from profile search\n", file);
  // The report gets the query even when nothing was found; then the alignments are null and the
  // heading above is left out.
  report->add({.query = query.get(),
               .aligns = aligns.get(),
               .masks = mask ? &masks : nullptr,
               .returns = &returns});
  // Printed last, since the search has by now filled in its counts.
  printDemographics(demographics, file, options.expect_value);
}

// Gathers the five files named by the library and every file that its two lists mention, so that
// Qel_Main can compare them with the output names.
std::vector<std::string> files_of_library(const MatrixLibraryNames& names) {
  std::vector<std::string> files = {names.aux, names.mat, names.sn, names.mn, names.pn};
  for (const std::string& list : {names.sn, names.mn}) {
    for (const std::string& name :
         read_name_list(list, "profiles: Unable to open file with all matrices ")) {
      // The directory and the name are simply joined, so the directory must bring its own
      // separator: "lib/" and "a.mtx" give "lib/a.mtx".
      files.push_back(names.directory + name);
    }
  }
  return files;
}

}  // namespace

// The order matters here: file names are checked before any output is opened, and the query is
// read and its file closed before the search begins.
int16_t Qel_Main() {
  if (!start_program("profscan", myargs)) return 1;
  // Help ends the program before any file is touched, and with status 1, so callers can't take it
  // for a finished search.
  if (integer(kArgHelp)) {
    PROFSCANPrintHelp(false, 90, "profscan", stdout);
    return 1;
  }

  // The output names are compared with the query's before the report opens them for writing.
  if (!keeps_files({text(kArgOutput), text(kArgAsnOutput)}, {text(kArgQuery)})) return 1;
  std::FILE* query_file =
      open_or_stop(text(kArgQuery), "r", "profiles: Unable to open input file ");
  const MatrixLibraryNames names = profscanMakeFileNames(text(kArgLibrary));
  // These two files are opened and closed at once, just to end early with a message that names the
  // one at fault. It has to happen before files_of_library reads the list of sequences.
  Qel_FileClose(open_or_stop(names.aux, "r", "profiles: Unable to open auxiliary file "));
  Qel_FileClose(open_or_stop(names.sn, "r", "profiles: Unable to open file with all sequences "));
  for (const std::string& file : files_of_library(names)) {
    if (!keeps_files({text(kArgOutput), text(kArgAsnOutput)}, {file.c_str()})) return 1;
  }
  if (text(kArgAsnOutput) && !integer(kArgBelieveQuery)) {
    stop_with("-J option must be TRUE to use this option");
  }
  char* removed = nullptr;
  const Owned<SeqEntry, SeqEntryFree> entry(
      FastaToSeqEntryEx(query_file, false, &removed, integer(kArgBelieveQuery)));
  // The reader hands over the removed letters through a plain pointer; owning it here frees it at
  // the end, after the warning below has used it.
  const Owned<char> removed_letters(removed);
  warn_of_removed_letters(1, removed);
  if (entry) {
    warn_of_nucleotides(record_of<Bioseq>(entry.get()), text(kArgQuery));
    warn_of_further_queries(query_file, text(kArgQuery), 1);
  } else if (!feof(query_file)) {
    // Reaching the end of the file without an entry means an empty query, which gets a warning
    // further down. Text that is left over means the input wasn't FASTA, and that is fatal.
    stop_with(std::string(text(kArgQuery)) + " is not in FASTA format\n");
  }
  Qel_FileClose(query_file);

  const OwnedOptions options = make_options();
  if (!options) return 1;
  const int32_t view = integer(kArgView);
  // A view outside the text views falls back to the anchored one instead of being refused.
  const bool is_text_view = view >= kViewPairwise && view <= kViewFlatBlunt;
  LegacyReport report({.program = "quorlp",
                       .options = options.get(),
                       .database = text(kArgDatabase),
                       .view = is_text_view ? view : int32_t{kViewAnchored},
                       .descriptions = integer(kArgDescriptions),
                       .alignments = integer(kArgAlignments),
                       .show_kx = integer(kArgShowKx) != 0,
                       .believe_query = integer(kArgBelieveQuery) != 0});
  if (!report.open(text(kArgOutput), text(kArgAsnOutput))) return 1;
  if (entry) {
    Bioseq* protein = nullptr;
    FindProt(entry.get(), &protein, 0, 0);
    // An entry without a protein leaves the pointer null, and scan relies on having one.
    if (!protein) stop_with("Unable to obtain bioseq\n");
    scan(protein, *options, names, &report);
  } else {
    post_error("profscan", SEV_WARNING, 1, 0, "No query in %s", text(kArgQuery));
  }
  // An empty query also ends with 0, provided that the report closes well; a failure to close it
  // gives 1.
  return report.close() ? 0 : 1;
}

}  // namespace quorl

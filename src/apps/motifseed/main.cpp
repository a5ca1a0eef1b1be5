// motifseed: finds patterns in a query, and the sequences of a database that have them too and are
// like the query around them.
#include <cmath>
#include <memory>
#include <string>

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/pattern_search/output.h"
#include "legacy_engine/scan/id_restriction.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "search_api/program_start.h"
#include "search_api/query_reader.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/parameters.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // Letters as in the rows of kOptions, by which `options` is asked; the two have to change
  // together.
  kDatabase = 'd',
  kQuery = 'i',
  kPatterns = 'k',
  kOutput = 'o',
  kGapOpen = 'G',
  kGapExtend = 'E',
  kDecline = 'D',
  kXDropoff = 'X',
  kCutoff = 'S',
  kScoreOnly = 'C',  // without effect, like the next one
  kShowKxs = 'I',
  kExpect = 'e',
  kParseIds = 'J',
  kAlignments = 'O',  // without effect
  kMatrix = 'M',
  kProgram = 'p',
  kMatch = 'r',
  kMismatch = 'q',
  kFilter = 'F',
  kForce = 'f',
  kBufferFactor = 'K',
};

// -o and -O are the options that may be left out. The costs and cutoffs are plain integers, while
// the expectation value is a real number.
constexpr Arg kOptions[] = {
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File", "stdin", nullptr, nullptr, false, 'i', kArgFileIn},
    {"Hit File", "hit_file", nullptr, nullptr, false, 'k', kArgFileIn},
    {"Output File for Alignment", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Cost to open a gap", "11", nullptr, nullptr, false, 'G', kArgInteger},
    {"Cost to extend a gap", "1", nullptr, nullptr, false, 'E', kArgInteger},
    {"Cost decline to align", "99999", nullptr, nullptr, false, 'D', kArgInteger},
    {"X dropoff value for gapped alignment (in bits)", "15", nullptr, nullptr, false, 'X',
     kArgInteger},
    {"Cutoff cost", "30", nullptr, nullptr, false, 'S', kArgInteger},
    {"Score only or not", "1", nullptr, nullptr, false, 'C', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"Expectation value(E)", "10.0", nullptr, nullptr, false, 'e', kArgReal},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"SeqAlign file ('Believe the query defline' must be TRUE)", nullptr, nullptr, nullptr, true,
     'O', kArgFileOut},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Program Name", "patmatchp", nullptr, nullptr, false, 'p', kArgString},
    {"Cost for a match", "10", nullptr, nullptr, false, 'r', kArgInteger},
    {"Cost for a mismatch", "-10", nullptr, nullptr, false, 'q', kArgInteger},
    {"Filter query sequence with SEG", "F", nullptr, nullptr, false, 'F', kArgBoolean},
    {"Force searching for patterns even if they are too likely", "F", nullptr, nullptr, false, 'f',
     kArgBoolean},
    {"internal hit buffer size multiplier (default: 2 /query_length/ )", "2", nullptr, nullptr,
     false, 'K', kArgInteger},
};
// Filled by start_program, and read directly by the functions below, so nothing here may run
// before that call.
ArgTable<kOptions> options;
using Option = decltype(options)::Letter;

// Returns 1, the exit status of a failed run, so that callers can post and leave in one statement.
// Those that return a bool ignore it.
int16_t refuse(const std::string& text) {
  post_error("motifseed", SEV_FATAL, 1, 0, "%s\n", text.c_str());
  return 1;
}

using OwnedScoreBlock = Owned<QUORL_ScoreBlk, QUORL_ScoreBlkDestruct>;

// None when the matrix can't be loaded, for bases too, though their scores come from -r and -q.
OwnedScoreBlock read_matrix(bool is_nucleotide) {
  OwnedScoreBlock block(QUORL_ScoreBlkNew(kZorvstdaa, 1));
  // Set before the fill, which is to take the matrix from a file.
  block->matrix_from_file = true;
  if (QuorlScoreBlkMatFill(block.get(), options[kMatrix].strvalue) != 0) return nullptr;
  if (is_nucleotide) {
    // Bases have the codes 0 to 3; what is none of them is X.
    constexpr uint8_t kCodes[] = {0, 1, 2, 3, kResidueX};
    for (const uint8_t a : kCodes) {
      for (const uint8_t b : kCodes) {
        // X against X is no match: with the defaults it scores -10, while a base against itself
        // scores 10.
        const bool is_match = a == b && a != kResidueX;
        block->matrix[a][b] = (is_match ? options[kMatch] : options[kMismatch]).intvalue;
      }
    }
  }
  return block;
}

// A run of the program: what it has to say is printed as it goes on.
class MotifSearch {
 public:
  explicit MotifSearch(std::FILE* output) : output_(output) {
    // The search keeps pointers to errors_ and text_ of this object, and whatever it reports
    // gathers there until print. A copy would still point into the first object, hence the deleted
    // copy operations.
    search_.reports = {&errors_, &text_, true};
  }
  MotifSearch(const MotifSearch&) = delete;
  MotifSearch& operator=(const MotifSearch&) = delete;

  int16_t run(SeedProgram program, std::FILE* query_file, std::FILE* pattern_file);

 private:
  bool open_database();
  bool read_query(std::FILE* file);
  // Where the patterns stand in the query, and what the database has for each place.
  int16_t search_patterns(std::span<const SeedPattern> patterns, SeedMode mode);
  // Non-zero ends the whole run with that status.
  int16_t search_place(const SeedQueryPattern& pattern, int32_t place, SeedMode mode);
  void print();

  // Not owned: Qel_Main opens and closes it.
  std::FILE* output_;
  std::string text_;
  QuorlErrorList errors_;
  SeedQuery query_;
  // search_ holds a plain pointer to this reader and to the list below, so both must live as long
  // as searches go on.
  OwnedReadDB database_;
  std::shared_ptr<const OIDList> allowed_;
  OwnedScoreBlock scores_;
  GapAlignBlk align_;
  SeedSearch search_;
};

int16_t MotifSearch::run(SeedProgram program, std::FILE* query_file, std::FILE* pattern_file) {
  SeedSearchParams& params = search_.params;
  // Comes first because its Lambda is needed for the dropoff below.
  params.statistics = fillCandLambda(options[kMatrix].strvalue, options[kGapOpen].intvalue,
                                     options[kGapExtend].intvalue);
  params.cutoff_score = options[kCutoff].intvalue;  // proteins have one by the e-value
  search_.expect_value = options[kExpect].floatvalue;
  if (search_.expect_value > 1000) return refuse("E-value threshold is too high");
  if (!program.is_nucleotide) initProbs(&params);
  // Needed before the database or the query is opened, as both ask params whether the search is
  // for bases.
  init_order(program.is_nucleotide, &params);

  align_.gap_open = options[kGapOpen].intvalue;
  align_.gap_extend = options[kGapExtend].intvalue;
  align_.decline_align = options[kDecline].intvalue;
  // The option is in bits; Lambda turns it into units of the raw score.
  align_.x_dropoff = gapped_xdrop_score(options[kXDropoff].intvalue, params.statistics.Lambda);
  // A pointer, so the scores put into align_ further down reach the search too.
  search_.align = &align_;

  const std::vector<SeedPattern> patterns = read_patterns(pattern_file, program.mode);
  // Malformed patterns don't stop the run. The others are searched, and the status is 1 at the
  // end.
  const int16_t done = are_malformed(patterns, params) ? 1 : 0;
  // This mode lists patterns in the database alone, so it ends before a matrix or a query is read.
  if (program.mode == SeedMode::kListDatabase) {
    if (!open_database()) return 1;
    search_pat(search_, patterns);
    print();
    return done;
  }
  // Listing places in the query scores nothing, so it needs neither a matrix here nor a database
  // below.
  if (program.mode != SeedMode::kListQuery) {
    scores_ = read_matrix(program.is_nucleotide);
    if (!scores_) return refuse(std::string("Unable to read matrix ") + options[kMatrix].strvalue);
    align_.scores = PairScores(scores_.get());
  }
  if (!read_query(query_file)) return 2;
  if (program.mode != SeedMode::kListQuery && !open_database()) return 1;
  const int16_t status = search_patterns(patterns, program.mode);
  // A failure of the search goes before the status of malformed patterns.
  return status ? status : done;
}

bool MotifSearch::open_database() {
  database_ = open_searched(options[kDatabase].strvalue, !search_.params.is_nucleotide);
  if (!database_) {
    refuse(std::string("seed: Unable to find or open database ") + options[kDatabase].strvalue);
    return false;
  }
  const std::optional<VirtualOIDList> limits = QuorlCreateVirtualOIDList(database_.get());
  if (!limits) return false;
  // `limits` ends with this function; the shared pointer keeps the list alive for the plain
  // pointer stored below.
  allowed_ = limits->allowed_oids;
  search_.database.reader = database_.get();
  search_.database.allowed = allowed_.get();
  return true;
}

bool MotifSearch::read_query(std::FILE* file) {
  const bool is_nucleotide = search_.params.is_nucleotide;
  char* removed = nullptr;
  const Owned<SeqEntry, SeqEntryFree> entry(
      FastaToSeqEntryEx(file, is_nucleotide, &removed, options[kParseIds].intvalue));
  // Takes ownership after the reader has set `removed`; made any earlier, it would hold null.
  const Owned<char> removed_letters(removed);
  const char* name = options[kQuery].strvalue;
  // One warning is enough: the removed letters are reported when there is no entry, or when the
  // query was not already reported as a protein.
  if (!entry || !warn_of_protein(record_of<Bioseq>(entry.get()), removed, name)) {
    warn_of_removed_letters(1, removed);
  }
  if (entry) {
    Bioseq* sequence = nullptr;
    // The visitor leaves the sequence it finds in `sequence`, which stays null if the entry has
    // none of the wanted kind.
    SeqEntryList(entry.get(), &sequence, is_nucleotide ? FindNuc : FindProt, 0, 0);
    if (!sequence) {
      refuse("Unable to obtain bioseq");
      return false;
    }
    warn_of_nucleotides(sequence, name);
    query_ = read_seed_query(sequence, options[kFilter].intvalue ? "T" : "F", search_.params);
    // One query is searched; others behind it in the file get a warning.
    warn_of_further_queries(file, name, 1);
  } else if (!feof(file)) {
    // No entry before the end of the file means text that can't be read as FASTA. At the end of
    // the file there was just no query, which is a warning, and the run goes on with an empty one.
    refuse(std::string(name) + " is not in FASTA format");
    return false;
  } else {
    post_error("motifseed", SEV_WARNING, 0, 0, "No query in %s", name);
  }
  return true;
}

int16_t MotifSearch::search_patterns(std::span<const SeedPattern> patterns, SeedMode mode) {
  // Widened before the product. A query of 350 letters with the default factor 2 gives 700.
  const int64_t capacity = int64_t{query_.residues.length()} * options[kBufferFactor].intvalue;
  // get_a_pat moves the span forward as it takes patterns, so each turn goes on where the last one
  // stopped. The caller's list stays as it is.
  while (const std::optional<SeedQueryPattern> pattern =
             get_a_pat(&patterns, mode, query_, search_.params, capacity, search_.reports)) {
    print();
    // With -f the test is not made at all; without it, a pattern that is too likely is passed over
    // and the next one is tried.
    if (!options[kForce].intvalue && !is_informative(search_, *pattern)) continue;
    for (const int32_t place : pattern->source.places) {
      if (const int16_t status = search_place(*pattern, place, mode)) return status;
    }
  }
  // The call that ended the loop may have reported something as well.
  print();
  return 0;
}

int16_t MotifSearch::search_place(const SeedQueryPattern& pattern, int32_t place, SeedMode mode) {
  text_ += "Name  " + pattern.source.name + "Pattern " + pattern.source.text + " At position " +
           std::to_string(place) + " of query sequence\n";
  // Printed at once, so that the heading stands before whatever the search reports.
  print();
  const std::optional<PatternOccurrence> occurrence =
      occurrence_at(query_, place, pattern.compiled, search_.reports);
  if (!occurrence) {
    // What occurrence_at reported goes out before the fatal message.
    print();
    return refuse("pattern does not match the query at the place");
  }
  if (mode != SeedMode::kListQuery) {
    // The search is the argument and so runs first; output_hits then gets its result.
    output_hits(search_, do_the_seed_search(&search_, pattern, *occurrence));
  }
  print();
  return 0;
}

void MotifSearch::print() {
  // Text goes out before the errors gathered with it. Both are emptied afterwards, or the next
  // call would repeat them.
  Qel_FilePuts(text_.c_str(), output_);
  text_.clear();
  QuorlErrorPrint(errors_);
  errors_.clear();
}

}  // namespace

int16_t Qel_Main() {
  if (!start_program("motifseed", options)) return 1;

  // Gives null after a message and leaves the decision to the caller.
  const auto open = [](Option option, const char* mode, const char* what) {
    const char* name = options[option].strvalue;
    std::FILE* file = Qel_FileOpen(name, mode);
    if (!file) refuse(std::string("seed: Unable to open ") + what + " file " + name);
    return file;
  };
  // Has to come before the output is opened, since mode "w" empties an existing file at once.
  if (!keeps_files({options[kOutput].strvalue},
                   {options[kQuery].strvalue, options[kPatterns].strvalue},
                   options[kDatabase].strvalue)) {
    return 1;
  }
  const OwnedFile query_file(open(kQuery, "r", "input"));
  const OwnedFile pattern_file(open(kPatterns, "r", "pattern"));
  std::FILE* output = open(kOutput, "w", "output");
  // Tested after all three attempts, so one run names every file that can't be opened.
  if (!query_file || !pattern_file || !output) return 1;

  const SeedProgram program = convertProgramToFlag(options[kProgram].strvalue);
  // The temporary MotifSearch is gone at the end of this statement, before the output it writes to
  // is closed.
  const int16_t status = MotifSearch(output).run(program, query_file.get(), pattern_file.get());
  // Buffered output may fail to be written as late as the close, so a failed close gives 1
  // whatever the search returned.
  return Qel_FileClose(output) ? status : 1;
}

}  // namespace quorl

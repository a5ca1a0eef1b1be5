// qcluster: puts the sequences of a database into groups of those that are alike.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "apps/qcluster/neighbour_search.h"
#include "apps/qcluster/progress.h"
#include "apps/qcluster/recluster.h"
#include "apps/qcluster/temporary_database.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/front/option_text.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "runtime/text/text.h"
#include "search_api/program_start.h"
#include "seqdb/file_places.h"
#include "seqdb/mapped_file.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  kInput = 'i',
  kThreads = 'a',
  kOutput = 'o',
  kCoverage = 'L',
  kScore = 'S',
  kBothSides = 'b',
  kSave = 's',
  kRestore = 'r',
  kDatabase = 'd',
  kProgress = 'v',
  kComplete = 'C',
  kIdList = 'l',
  kProteins = 'p',
  kParseIds = 'e',
  kConfiguration = 'c',
  kWordSize = 'W',
};

// The letters must be those of the enumeration above, by which the values are looked up. Where the
// default is null, an option that isn't given has a null strvalue, and the code below tests for
// that.
constexpr Arg kOptions[] = {
    {"FASTA input file (program will format the database and remove files in the end)", "stdin",
     nullptr, nullptr, false, 'i', kArgFileIn},
    {"Number of CPU's to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"Output file for list of clusters", "stdout", nullptr, nullptr, false, 'o', kArgFileOut},
    {"Length coverage threshold", "0.9", nullptr, nullptr, false, 'L', kArgReal},
    {"Score coverage threshold (bit score / length if < 3.0, percentage of identities otherwise)",
     "1.75", nullptr, nullptr, false, 'S', kArgReal},
    {"Require coverage on both neighbours?", "TRUE", nullptr, nullptr, false, 'b', kArgBoolean},
    {"File to save all neighbours", nullptr, nullptr, nullptr, true, 's', kArgFileOut},
    {"File to restore neighbors for reclustering", nullptr, nullptr, nullptr, true, 'r',
     kArgFileIn},
    {"Input as a database", nullptr, nullptr, nullptr, true, 'd', kArgFileIn},
    {"Print progress messages (verbose mode)", "stdout", nullptr, nullptr, false, 'v', kArgFileOut},
    {"Complete unfinished clustering", "FALSE", nullptr, nullptr, false, 'C', kArgBoolean},
    {"Restrict reclustering to id list", nullptr, nullptr, nullptr, true, 'l', kArgFileIn},
    {"Is input proteins?", "TRUE", nullptr, nullptr, false, 'p', kArgBoolean},
    {"Enable id parsing in database formatting?", "TRUE", nullptr, nullptr, false, 'e',
     kArgBoolean},
    {"Configuration file with advanced options", nullptr, nullptr, nullptr, true, 'c', kArgFileIn},
    {"Word size to use (0 for default: proteins 3, nucleotides 32)", "0", nullptr, nullptr, false,
     'W', kArgInteger},
};
ArgTable<kOptions> options;
using Option = decltype(options)::Letter;

// Gives 1, so that a caller can return it at once as the status of the program.
int16_t refuse(const std::string& text) {
  post_error("qcluster", SEV_FATAL, 1, 0, "%s\n", text.c_str());
  return 1;
}

void warn_of_idle_options() {
  const auto warn = [](const char* text) {
    post_error("qcluster", SEV_WARNING, 0, 0, "The option %s", text);
  };
  if (options[kCoverage].floatvalue > 1)
    warn("-L is a part of 1, such as 0.9: nothing reaches more");
  // With -r the id list is used and nothing is searched, so the warnings below concern new
  // searches only.
  if (options[kRestore].strvalue) return;
  if (options[kIdList].strvalue) warn("-l has no effect without -r");
  if (options[kComplete].intvalue && !options[kProteins].intvalue) {
    warn("-C has no effect with -p F: all sequences are searched again");
  }
}

// Null after a message, where `what` stands before the name and `purpose` behind it.
OwnedFile open_file(Option option, const char* mode, const char* what, const char* purpose = "") {
  const char* name = options[option].strvalue;
  OwnedFile file(Qel_FileOpen(name, mode));
  if (!file) refuse(std::string(what) + ' ' + name + purpose);
  return file;
}

// Reads block by block until nothing more comes, so the size needn't be known beforehand and a
// pipe will do as well.
std::string read_text(std::FILE* file) {
  std::string text;
  char buffer[4096];
  while (const size_t size = std::fread(buffer, 1, sizeof buffer, file)) text.append(buffer, size);
  return text;
}

// The options of the configuration file as one text; lines that begin with "#" are comments.
std::string configuration() {
  if (!options[kConfiguration].strvalue) return "";
  const OwnedFile file =
      open_file(kConfiguration, "r", "Cannot open advanced options configuration file");
  std::istringstream lines(read_text(file.get()));
  std::string text;
  for (std::string line; std::getline(lines, line);) {
    // The blank keeps the last option of a line apart from the first of the next. Only a "#" in
    // the very first place makes a comment: a line that begins with a blank is taken as options.
    if (!line.starts_with('#')) text += line + ' ';
  }
  return text;
}

// Null after a message.
OwnedOptions search_options(bool is_protein) {
  constexpr double kUsualSearchSpace = 300.0 * 20'000'000;
  constexpr int32_t kMostThreads = 1024;
  const char* program = is_protein ? "quorlp" : "quorln";
  OwnedOptions search(QUORLOptionNew(program, true));
  search->expect_value = 1e-6;
  // With a fixed search space of 6,000,000,000 the expect value of a pair doesn't depend on how
  // large the database is.
  search->search_space_override = kUsualSearchSpace;
  search->cull = false;
  search->use_sum_statistics = false;
  search->skip_reevaluation = true;
  search->keep_db_size = true;
  search->sort_restriction = false;
  // Clamped before the cast, as the field has only 16 bits: 0 and negative numbers become 1, and
  // 100000 becomes 1024.
  search->thread_count =
      static_cast<int16_t>(std::clamp(options[kThreads].intvalue, 1, kMostThreads));
  if (!is_protein) {
    search->greedy = true;
    search->gap_open_cost = search->gap_extend_cost = 0;
    search->word_length = 32;
    search->cull_block = 0;
    search->two_hit_window = 0;
  }
  // Comes after the defaults for nucleotides, so that -W replaces their 32. With 0 the default of
  // the program stays.
  if (options[kWordSize].intvalue != 0) {
    search->word_length = static_cast<int16_t>(options[kWordSize].intvalue);
  }
  // Read after the settings above, so the configuration file can change them. Text that can't be
  // parsed brings a warning, and the run goes on.
  std::string error;
  if (!parse_quorl_options(search.get(), configuration(), &error)) {
    post_error("qcluster", SEV_WARNING, 0, 0, "qcluster: parse_quorl_options: %s\n", error.c_str());
  }
  // Neighbours of nucleotides are judged by what lies between long gaps.
  if (!is_protein) search->final_xdrop = search->gapped_xdrop;
  // The block is given away here and owned again through what the check returns, so `search` must
  // not be used after this line.
  return OwnedOptions(QUORLOptionValidate(search.release(), program));
}

// One place for the thresholds, so that new pairs, those of a resumed run and those of a
// reclustering are all judged alike.
ClusterParameters wanted_links() {
  return {.both_sides = options[kBothSides].intvalue != 0,
          .length_threshold = options[kCoverage].floatvalue,
          .score_threshold = options[kScore].floatvalue};
}

int16_t damaged(const std::string& name) {
  return refuse("qcluster: " + name + " is damaged or no neighbors file");
}

// Makes clusters from saved pairs without a search. The order of the reads matters: read_sequences
// leaves the file at the first pair, and ReclusterFromFile goes on from there.
int16_t recluster(std::FILE* output) {
  const std::string name = options[kRestore].strvalue, unfinished = unfinished_neighbours(name);
  // Looked at before the file is opened, because a missing "pairs" beside a "pairs.unfinished"
  // deserves a better message than that it can't be opened.
  if (!path_exists(name) && path_exists(unfinished)) {
    return refuse("qcluster: " + unfinished +
                  " is that of an interrupted run. Complete it with -C T");
  }
  const OwnedFile file =
      open_file(kRestore, "rb", "qcluster: Unable to open neighbors file", " for reading");
  const std::optional<SequenceList> sequences = read_sequences(file.get());
  if (!sequences) return damaged(name);
  // One mark for each sequence, in the order of the file. Without -l all stay marked; with it the
  // marks are made anew from the list. A list that names none of them brings only a warning.
  std::vector<bool> marks(sequences->lengths.size(), true);
  if (options[kIdList].strvalue) {
    const OwnedFile list =
        open_file(kIdList, "r", "qcluster: Unable to open id file", " for reading");
    marks = mark_listed(*sequences, without_utf8_mark(read_text(list.get())));
    if (!std::ranges::count(marks, true)) {
      post_error("qcluster", SEV_WARNING, 0, 0, "%s names no sequence of %s",
                 options[kIdList].strvalue, name.c_str());
    }
  }
  Clusters clusters(sequences->count());
  const std::optional<StoredPairs> pairs =
      ReclusterFromFile(file.get(), *sequences, marks, wanted_links(), &clusters);
  if (!pairs) return damaged(name);
  // `end` lies behind the last whole pair, while the file stands where reading stopped. A pair has
  // 32 bytes: if 100 follow the list, three pairs end at 96 and the file stands at 100, so the
  // fourth is incomplete.
  if (pairs->end != std::ftell(file.get())) {
    return refuse("qcluster: " + name + " ends within a pair of neighbors. Complete it with -C T");
  }
  QuorlClusterNeighbours(clusters, *sequences, marks, output);
  return 0;
}

// Without -d the sequences of -i are first formatted into a temporary database, which is then
// opened like one that was given.
OwnedReadDB open_database(bool is_protein) {
  const char* given = options[kDatabase].strvalue;
  const std::string name = given ? given
                                 : make_temporary_database(options[kInput].strvalue, is_protein,
                                                           options[kParseIds].intvalue != 0);
  OwnedReadDB database = open_searched(name.c_str(), is_protein);
  if (!database) refuse("qcluster: Unable to open database " + name);
  for (const ReadDBFILE& volume : each<const ReadDBFILE>(database.get())) {
    if (volume.oid_mask || volume.kx_list) {
      refuse("qcluster: " + name +
             " is a part of a larger database. Write its sequences to a "
             "file with seqdbfetch and give that with -i");
    }
  }
  return database;
}

// Takes what an unfinished run has written behind its list of sequences. Another status than 0
// after a message.
int16_t restore(const NeighbourOutput& neighbours, SequenceList listed, SequenceList* sequences,
                Clusters* clusters, StoredPairs* stored) {
  // Pairs name their sequences by place in the database, so the lengths must agree in number and
  // order. Names aren't compared; the list of the file replaces the new one below.
  if (listed.lengths != sequences->lengths) {
    return refuse("qcluster: " + neighbours.name() + " belongs to other sequences");
  }
  // Reads the pairs that follow the list. What lies behind the last whole one is then cut off, and
  // the file is set to its end: new pairs belong there, and C asks for a change of position
  // between reading and writing.
  std::FILE* const file = neighbours.file();
  // No id list applies to a search, so every sequence is marked.
  const std::vector<bool> all(listed.lengths.size(), true);
  std::optional<StoredPairs> pairs = ReclusterFromFile(file, listed, all, wanted_links(), clusters);
  if (!pairs) return damaged(neighbours.name());
  *sequences = std::move(listed);
  *stored = std::move(*pairs);
  // The last pair may have been cut off.
  if (ftruncate(fileno(file), stored->end) != 0 || std::fseek(file, 0, SEEK_END) != 0) {
    return refuse("qcluster: Unable to write to " + neighbours.name());
  }
  return 0;
}

// Opens the file that pairs are saved in, and takes what an unfinished run has written there. None
// after a message.
std::optional<NeighbourOutput> open_neighbours(bool resumes, SequenceList* sequences,
                                               Clusters* clusters, StoredPairs* stored) {
  const std::string place = options[kSave].strvalue;
  NeighbourOutput neighbours(place, resumes);
  std::FILE* const file = neighbours.file();
  // The constructor leaves the reason in errno. No call that might change it may come between that
  // and the message.
  if (!file) {
    const std::string reason =
        errno == EWOULDBLOCK ? "another run is writing it" : std::strerror(errno);
    refuse("quorl: Unable to open log file " + place + " for " +
           (resumes ? "appending: " : "writing: ") + reason);
    return std::nullopt;
  }
  std::setvbuf(file, nullptr, _IONBF, 0);  // what is written outlives the program
  std::optional<SequenceList> listed;
  if (resumes) listed = read_sequences(file);
  // Reached with no readable list in two cases. If the file has its final name and content, it is
  // refused, because begin would empty it. If it is only an unfinished one, it holds nothing to go
  // on with and is started anew.
  if (resumes && !listed && neighbours.is_finished()) {
    damaged(place);
    return std::nullopt;
  }
  if (listed && restore(neighbours, *listed, sequences, clusters, stored) != 0) return std::nullopt;
  // A run that was interrupted at its start hasn't even left its list.
  if (!neighbours.begin(!listed)) {
    refuse("qcluster: Unable to write to " + place);
    return std::nullopt;
  }
  // The list must stand before the first pair, as read_sequences expects it at the start. A
  // resumed file has it already.
  if (!listed) write_sequences(*sequences, file);
  return neighbours;
}

// Searches a database and prints its clusters. Options are checked before the database is opened,
// so that a wrong one costs no formatting. The pairs of an unfinished run are linked before the
// search starts, which then adds to the same clusters.
int16_t search(std::FILE* progress, std::FILE* output) {
  const bool is_protein = options[kProteins].intvalue != 0;
  // Only a protein search can be resumed; one of nucleotides starts anew even with -C, and its
  // file is opened for that.
  const bool resumes = is_protein && options[kComplete].intvalue != 0;
  const char* saved = options[kSave].strvalue;
  if (resumes && !saved) {
    return refuse("qcluster: -C needs the neighbors file of the unfinished run: name it with -s");
  }
  const OwnedOptions search_with = search_options(is_protein);
  if (!search_with) return 1;
  const OwnedReadDB database = open_database(is_protein);
  // Needed before the file of neighbours is opened: a resumed file is compared with this list, and
  // a new one begins with it.
  SequenceList sequences = list_sequences(database.get());
  remove_temporary_database();  // nothing else of it will be opened

  std::optional<NeighbourOutput> neighbours;
  Clusters clusters(sequences.count());
  StoredPairs stored;
  if (saved) {
    neighbours = open_neighbours(resumes, &sequences, &clusters, &stored);
    if (!neighbours) return 1;
  }

  const std::string count = std::to_string(sequences.count()) + " queries";
  print_progress(progress, resumes ? "Finish clustering of " + count + ", starting from query " +
                                         std::to_string(stored.next_query)
                                   : "Start clustering of " + count);
  // Holds references to the options, the sequences and the clusters, and bare pointers to the
  // database and the files. All of them must live until the search has ended.
  const NeighbourSearch search = {.database = database.get(),
                                  .options = *search_with,
                                  .sequences = sequences,
                                  .wanted = wanted_links(),
                                  .clusters = clusters,
                                  .neighbour_file = neighbours ? neighbours->file() : nullptr,
                                  .progress = progress};
  // Returns before finish is called, so a search that failed doesn't give its file of neighbours
  // the final name.
  if (!(is_protein ? search_proteins(search, stored) : search_nucleotides(search))) return 1;
  const std::vector<bool> all(sequences.lengths.size(), true);
  QuorlClusterNeighbours(clusters, sequences, all, output);
  // Comes last, when all pairs are written. It closes the file, so nothing may be written to
  // `neighbours` after it.
  if (neighbours && !neighbours->finish()) {
    return refuse(std::string("qcluster: Unable to write to ") + saved);
  }
  return 0;
}

}  // namespace

int16_t Qel_Main() {
  if (!start_program(with_version("qcluster"), options)) return 1;
  const auto name = [](Option option) { return options[option].strvalue; };
  // "-v F" means silence and not a file called F: no progress file is opened, and the search gets
  // null for it.
  const bool is_silent = Qel_StringCmp(name(kProgress), "F") == 0;
  // Must come before the files are opened below, since mode "w" empties a file at once, even if it
  // were also an input.
  if (!keeps_files({name(kOutput), is_silent ? nullptr : name(kProgress), name(kSave)},
                   {name(kInput), name(kRestore), name(kIdList), name(kConfiguration)},
                   name(kDatabase))) {
    return 1;
  }
  warn_of_idle_options();

  OwnedFile progress;
  if (!is_silent) progress = open_file(kProgress, "w", "qcluster: Unable to open progress file");
  // Opened before the work starts, so that a place that can't be written to is noticed before a
  // long search and not after it.
  OwnedFile output = open_file(kOutput, "w", "qcluster: Unable to open output file");
  const int16_t status =
      options[kRestore].strvalue ? recluster(output.get()) : search(progress.get(), output.get());
  // Text still in the buffer is written only when the file is closed. If that fails the clusters
  // are incomplete, and the status is 1 whatever the run gave.
  return Qel_FileClose(output.release()) ? status : 1;
}

}  // namespace quorl

// How fast the core engine searches the sequence files that it is given, all in memory.
//
//   search_core_bench [-a THREADS] [-c COMPOSITION_MODE] [-P PROGRAM] [-p] QUERIES.fa DATABASE.fa
//
// The program is quorlp or quorln, as the database's letters say, unless one is named; -p prints
// the hits. Protein comparisons are measured in cells a second (letters of the query times letters
// of the database), nucleotide searches in bases of the database a second. Queries are searched one
// by one and then all at once, as the programs search a file of them.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "bench/measure.h"
#include "tests/search_core/memory_search.h"

namespace {

using namespace quorl;
using namespace quorl::testing;

struct Settings {
  int32_t threads = 1;
  int32_t composition_mode = 0;
  QuorlProgramNumber program = kProgramUndefined;
  bool print_hits = false;
};

struct Measure {
  double seconds;
  std::string hits;
};

Measure timed_search(const std::vector<std::string>& queries, MemoryDatabase& database,
                     const Settings& settings) {
  SearchOptions options(settings.program);
  options.threads = settings.threads;
  options.ext->composition_mode = settings.composition_mode;
  const Stopwatch watch;
  const SearchOutcome outcome = search(queries, database, options);
  const double seconds = watch.seconds();
  if (outcome.status != 0) {
    std::fprintf(stderr, "search failed with status %d: %s\n", outcome.status,
                 outcome.message.c_str());
    std::exit(1);
  }
  return {seconds, outcome.describe()};
}

void report(const char* what, double letters, const MemoryDatabase& database, double seconds,
            const Settings& settings) {
  const bool is_protein = settings.program != kQuorln;
  const double bases = static_cast<double>(database.total_length());
  const double work = is_protein ? letters * bases : bases;
  std::printf("%-12s %10.3f s  %8.2f %s\n", what, seconds,
              work / seconds / (is_protein ? 1e9 : 1e6),
              is_protein ? "billion cells/s" : "million bases/s");
}

}  // namespace

int main(int argc, char** argv) {
  Settings settings;
  std::vector<const char*> files;
  for (int i = 1; i < argc; ++i) {
    if (std::strcmp(argv[i], "-a") == 0 && i + 1 < argc) {
      settings.threads = std::max(std::atoi(argv[++i]), 1);
    } else if (std::strcmp(argv[i], "-c") == 0 && i + 1 < argc) {
      settings.composition_mode = std::atoi(argv[++i]);
    } else if (std::strcmp(argv[i], "-P") == 0 && i + 1 < argc) {
      QuorlProgram2Number(argv[++i], &settings.program);
    } else if (std::strcmp(argv[i], "-p") == 0) {
      settings.print_hits = true;
    } else {
      files.push_back(argv[i]);
    }
  }
  if (files.size() != 2) {
    std::fprintf(
        stderr,
        "usage: search_core_bench [-a THREADS] [-c MODE] [-P PROGRAM] [-p] QUERIES DATABASE\n");
    return 1;
  }
  const std::vector<std::string> queries = read_sequences(files[0]);
  const std::vector<std::string> subjects = read_sequences(files[1]);
  const bool is_protein = subjects[0].find_first_not_of("ACGTRYMKWSBDHVN") != std::string::npos;
  if (settings.program == kProgramUndefined) settings.program = is_protein ? kQuorlp : kQuorln;
  MemoryDatabase database(subjects, is_protein);
  std::printf("%zu queries, %d %s with %lld letters, %d thread(s)\n", queries.size(),
              database.count(), is_protein ? "proteins" : "nucleotide sequences",
              static_cast<long long>(database.total_length()), settings.threads);

  double seconds = 0;
  double letters = 0;
  std::string hits;
  for (const std::string& query : queries) {
    const Measure one = timed_search({query}, database, settings);
    seconds += one.seconds;
    letters += static_cast<double>(query.size());
    hits += one.hits;
  }
  const double count = static_cast<double>(queries.size());
  report("one by one", letters / count, database, seconds / count, settings);
  const Measure all = timed_search(queries, database, settings);
  report("all at once", letters, database, all.seconds, settings);
  if (settings.print_hits) std::printf("%s%s", hits.c_str(), all.hits.c_str());
}

// How fast the word stage is by itself: scan, diagonals and ungapped extension, without anything
// that comes after them.
//
//   words_bench [-w WORD_SIZE] [-t TEMPLATE_LENGTH] [-r ROUNDS] protein|nucleotide QUERIES.fa
//               DATABASE.fa
//
// Searches with a few single queries of different lengths, then with all of them together.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "bench/measure.h"
#include "tests/search_core/word_search.h"

namespace {

using namespace quorl;
using namespace quorl::testing;

struct Options {
  int32_t word_size = 0;
  int32_t template_length = 0;
  int32_t rounds = 10;
};

std::vector<Letters> read_letters(const char* path, bool is_protein) {
  std::vector<Letters> sequences;
  for (const std::string& text : read_sequences(path)) {
    sequences.push_back(encode_letters(text, is_protein));
  }
  return sequences;
}

// The sequences as a search reads them: proteins between sentinels, nucleotides packed.
struct Database {
  Letters letters = {0};
  std::vector<size_t> starts;
  std::vector<int32_t> lengths;
  double total = 0;

  Database(const std::vector<Letters>& sequences, bool is_protein) {
    for (const Letters& sequence : sequences) {
      starts.push_back(letters.size());
      lengths.push_back(static_cast<int32_t>(sequence.size()));
      const Letters stored = is_protein ? sequence : WordSearch::pack(sequence);
      letters.insert(letters.end(), stored.begin(), stored.end());
      letters.push_back(0);
      total += lengths.back();
    }
  }
};

double thread_seconds() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Best of several rounds, so that other work on the machine matters less.
void measure(const std::string& name, bool is_protein, const std::vector<Letters>& queries,
             const Database& database, const Options& options) {
  WordSearch search(is_protein, queries);
  if (options.word_size != 0) search.lookup.word_size = options.word_size;
  search.lookup.template_length = options.template_length;
  const double start = thread_seconds();
  search.build();
  search.use_diagonal_hash(!is_protein && search.query().length > 8000);  // as whole searches do
  const double set_up = thread_seconds() - start;
  double best = 1e9;
  QuorlUngappedStats stats = {};
  for (int32_t round = 0; round < options.rounds; ++round) {
    stats = {};
    const double start = thread_seconds();
    for (size_t i = 0; i < database.starts.size(); ++i) {
      search.find(&database.letters[database.starts[i]], database.lengths[i], &stats);
    }
    best = std::min(best, thread_seconds() - start);
  }
  double query_letters = 0;
  for (const Letters& query : queries) query_letters += static_cast<double>(query.size());
  const double rate =
      is_protein ? query_letters * database.total / best / 1e9 : database.total / best / 1e6;
  std::printf(
      "%-6s set-up %6.2f ms  search %8.2f ms  %6.2f ns a letter  %8.1f %s  "
      "hits %lld, extended %lld, kept %d\n",
      name.c_str(), set_up * 1e3, best * 1e3, best * 1e9 / database.total, rate,
      is_protein ? "billion cells/s" : "million bases/s", static_cast<long long>(stats.lookup_hits),
      static_cast<long long>(stats.extensions), stats.good_extensions);
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  int option;
  while ((option = getopt(argc, argv, "w:t:r:")) != -1) {
    if (option == 'w') options.word_size = std::atoi(optarg);
    if (option == 't') options.template_length = std::atoi(optarg);
    if (option == 'r') options.rounds = std::atoi(optarg);
    if (option == '?') return 1;
  }
  if (argc - optind != 3) {
    std::fprintf(stderr,
                 "usage: words_bench [-w WORD_SIZE] [-t TEMPLATE_LENGTH] [-r ROUNDS] "
                 "protein|nucleotide QUERIES.fa DATABASE.fa\n");
    return 1;
  }
  const bool is_protein = std::strcmp(argv[optind], "protein") == 0;
  std::vector<Letters> queries = read_letters(argv[optind + 1], is_protein);
  const Database database(read_letters(argv[optind + 2], is_protein), is_protein);

  std::stable_sort(queries.begin(), queries.end(),
                   [](const Letters& a, const Letters& b) { return a.size() < b.size(); });
  const size_t last = queries.size() - 1;
  for (const size_t i : {last / 10, last / 2, last * 9 / 10, last}) {
    measure(std::to_string(queries[i].size()), is_protein, {queries[i]}, database, options);
  }
  measure("all", is_protein, queries, database, options);
}

// Nucleotides are searched greedily, many at once: one scan of the database serves them all.
#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "apps/qcluster/neighbour_search.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/scan/database_scan.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int32_t kMostQueries = 16383;
constexpr int64_t kMostLetters = 5'000'000;

// The sequences from `begin` on that are searched together.
int32_t end_of_batch(const std::vector<int32_t>& lengths, int32_t begin) {
  const int32_t last = std::min(begin + kMostQueries, static_cast<int32_t>(lengths.size()));
  int32_t end = begin;
  for (int64_t letters = 0; end < last; ++end) {
    letters += lengths[end];
    if (letters > kMostLetters && end > begin) break;
  }
  return end;
}

struct QueryHsp {
  int32_t query;
  const QUORL_HSP* hsp;
};
int hsp_info_id_score_compare(const QueryHsp& a, const QueryHsp& b) {
  return a.query != b.query ? a.query - b.query : b.hsp->score - a.hsp->score;
}

double percent_identity(const QUORL_HSP& hsp) {
  int32_t columns = 0;
  for (const GapXEditScript& run : hsp.gap_info->script) columns += run.count;
  return columns > 0 ? 100.0 * hsp.num_ident / columns : 0;
}

// Takes the HSPs of a subject. The best one of each query before it makes a pair of neighbours.
std::vector<Neighbours> PrintNeighbors(const QuorlSearchBlk& search, int32_t first_query) {
  constexpr int32_t kStrands = 2;  // contexts of a query
  std::vector<Neighbours> pairs;
  if (!search.hit_list) return pairs;
  std::vector<QueryHsp> hsps;
  for (const QUORL_HSP* hsp : search.hit_list->hsp_array) {
    hsps.push_back({first_query + hsp->context / kStrands, hsp});
  }
  heap_sort(hsps, hsp_info_id_score_compare);
  for (const auto& [query, hsp] : hsps) {
    if (query >= search.subject_oid) break;
    if (!pairs.empty() && pairs.back().query == query) continue;
    pairs.push_back(neighbours_of(search, *hsp, query));
    pairs.back().identity = percent_identity(*hsp);
  }
  return pairs;
}

// Searches the sequences from `begin` to `end`. False when that isn't possible.
bool search_batch(const NeighbourSearch& search, int32_t begin, int32_t end) {
  std::vector<Owned<Bioseq, BioseqFree>> queries;
  ListBuilder<SeqLocSetFree, SeqLoc> locations;
  for (int32_t i = begin; i < end; ++i) {
    Bioseq* query = queries.emplace_back(readdb_get_bioseq(search.database, i)).get();
    if (!query) return false;
    SeqMgrAddToBioseqIndex(query);  // for all threads
    locations.append(SeqLocIntNew(0, query->length - 1, STRAND_BOTH, query->id));
  }
  const OwnedOptions options(QUORLOptionCopy(search.options));
  options->oid_from = begin + 1;
  EngineQuery what;
  what.query = locations.head();
  what.program = options->program;
  what.database = readdb_get_filename(search.database);
  what.reader = search.database;
  const auto batch = QUORLSetUpSearchByLocWithReadDbEx(what, options.get());

  std::mutex lock;
  std::vector<Neighbours> pairs;
  batch->results_callback = [&](QuorlSearchBlk* found) {
    const std::vector<Neighbours> more = PrintNeighbors(*found, begin);
    const std::lock_guard hold(lock);
    for (const Neighbours& pair : more) search.add(pair, &pairs);
    return 0;
  };
  if (!batch->query_invalid) do_the_quorl_run(batch.get());
  QuorlErrorPrint(batch->error_list);
  if (batch->query_invalid) return false;
  std::ranges::sort(pairs, {},
                    [](const Neighbours& pair) { return std::pair(pair.subject, pair.query); });
  if (search.neighbour_file) write_neighbours(pairs, search.neighbour_file);
  return true;
}

}  // namespace

bool search_nucleotides(const NeighbourSearch& search) {
  const std::vector<int32_t>& lengths = search.sequences.lengths;
  const auto has_word = [&](int32_t length) { return length >= search.options.word_length; };
  for (int32_t begin = 0, end; begin < search.sequences.count(); begin = end) {
    end = end_of_batch(lengths, begin);
    if (std::none_of(&lengths[begin], lengths.data() + end, has_word)) continue;
    if (!search_batch(search, begin, end)) {
      post_error("qcluster", SEV_ERROR, 0, 0, "Failed to process queries from number %ld on",
                 static_cast<long>(begin));
      return false;
    }
  }
  return true;
}

}  // namespace quorl

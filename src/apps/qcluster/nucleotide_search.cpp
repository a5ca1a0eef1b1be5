// Nucleotides are searched greedily, many at once: one scan of the database serves them all.
#include <algorithm>
#include <deque>
#include <mutex>
#include <span>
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
#include "runtime/errors/held_posts.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int32_t kMostQueries = 16383;
constexpr int64_t kMostLetters = 5'000'000;

// The sequences from `begin` on that are searched together.
int32_t end_of_batch(const std::vector<int32_t>& lengths, int32_t begin) {
  // A batch ends at the most queries or the most letters, whichever comes first. Lengths of
  // 3,000,000, 1,500,000 and 1,000,000 give a batch of two, as the third would make 5,500,000. One
  // longer sequence still gets a batch to itself, so each batch holds at least one.
  const int32_t last = std::min(begin + kMostQueries, static_cast<int32_t>(lengths.size()));
  int32_t end = begin;
  for (int64_t letters = 0; end < last; ++end) {
    letters += lengths[end];
    if (letters > kMostLetters && end > begin) break;
  }
  return end;
}

// Points into the hit list of the subject in hand, so it is of use only until that subject is
// done.
struct QueryHsp {
  int32_t query;
  const QUORL_HSP* hsp;
};
// By query, and the highest score first within each, so that the first HSP of a query is its best.
int hsp_info_id_score_compare(const QueryHsp& a, const QueryHsp& b) {
  return a.query != b.query ? a.query - b.query : b.hsp->score - a.hsp->score;
}

double percent_identity(const QUORL_HSP& hsp) {
  // Gaps count as columns: 95 identical letters in 100 columns give 95 percent. An empty script
  // gives 0 and no division by zero.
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
    // Contexts count from the start of the batch, two for each query: context 5 is query 2 of the
    // batch, on its second strand.
    hsps.push_back({first_query + hsp->context / kStrands, hsp});
  }
  heap_sort(hsps, hsp_info_id_score_compare);
  for (const auto& [query, hsp] : hsps) {
    // Leaves out the sequence itself and those behind it, which find this pair when they are the
    // subject. As the queries are sorted, none that follows can count either.
    if (query >= search.subject_oid) break;
    if (!pairs.empty() && pairs.back().query == query) continue;
    pairs.push_back(neighbours_of(search, *hsp, query));
    pairs.back().identity = percent_identity(*hsp);
  }
  return pairs;
}

// One batch of queries. A thread calls run, which keeps pairs and messages back; report then gives
// them out in the order of the batches.
class BatchSearch {
 public:
  BatchSearch(const NeighbourSearch& search, int32_t begin, int32_t end)
      : search_(search), begin_(begin), end_(end) {}

  void run() {
    HeldPosts posts;
    is_complete_ = search();
    // Subjects may be finished in any order by several threads. Sorting makes the file independent
    // of that.
    std::ranges::sort(pairs_, {},
                      [](const Neighbours& pair) { return std::pair(pair.subject, pair.query); });
    posts_ = posts.take();
  }

  // False when the batch could not be searched.
  bool report() {
    for (const ErrorDescription& post : posts_) post_again(post);
    if (!is_complete_) {
      post_error("qcluster", SEV_ERROR, 0, 0, "Failed to process queries from number %ld on",
                 static_cast<long>(begin_));
      return false;
    }
    // Moved out, so that the memory is freed after writing: the batch itself lives until the whole
    // search has ended.
    const std::vector<Neighbours> pairs = std::exchange(pairs_, {});
    if (search_.neighbour_file) write_neighbours(pairs, search_.neighbour_file);
    return true;
  }

 private:
  bool search() {
    const auto has_word = [this](int32_t length) { return length >= search_.options.word_length; };
    const auto lengths = std::span(search_.sequences.lengths).subspan(begin_, end_ - begin_);
    // Without a sequence as long as a word nothing can be found. The batch counts as complete and
    // not as failed.
    if (std::ranges::none_of(lengths, has_word)) return true;

    std::vector<Owned<Bioseq, BioseqFree>> queries;
    ListBuilder<SeqLocSetFree, SeqLoc> locations;
    for (int32_t i = begin_; i < end_; ++i) {
      Bioseq* query = queries.emplace_back(readdb_get_bioseq(search_.database, i)).get();
      if (!query) return false;
      SeqMgrAddToBioseqIndex(query);  // for all threads
      locations.append(SeqLocIntNew(0, query->length - 1, STRAND_BOTH, query->id));
    }
    const OwnedOptions options(QUORLOptionCopy(search_.options));
    // A query is paired only with subjects behind it, so those before the batch needn't be
    // scanned.
    options->oid_from = begin_ + 1;
    EngineQuery what;
    what.query = locations.head();
    what.program = options->program;
    what.database = readdb_get_filename(search_.database);
    what.reader = search_.database;
    const auto batch = QUORLSetUpSearchByLocWithReadDbEx(what, options.get());
    batch->results_callback = [this](QuorlSearchBlk* found) {
      const std::vector<Neighbours> pairs = PrintNeighbors(*found, begin_);
      // Pairs are picked out before the lock is taken; it guards only the list that the threads of
      // this batch share.
      const std::lock_guard hold(lock_);
      for (const Neighbours& pair : pairs) search_.add(pair, &pairs_);
      return 0;
    };
    if (!batch->query_invalid) do_the_quorl_run(batch.get());
    QuorlErrorPrint(batch->error_list);
    return !batch->query_invalid;
  }

  const NeighbourSearch& search_;
  int32_t begin_, end_;
  std::mutex lock_;
  std::vector<Neighbours> pairs_;
  std::vector<ErrorDescription> posts_;
  bool is_complete_ = false;
};

}  // namespace

bool search_nucleotides(const NeighbourSearch& search) {
  const std::vector<int32_t>& lengths = search.sequences.lengths;
  // A batch holds a mutex and can't be moved. A deque leaves its elements in place as it grows.
  std::deque<BatchSearch> batches;
  for (int32_t begin = 0, end; begin < search.sequences.count(); begin = end) {
    end = end_of_batch(lengths, begin);
    batches.emplace_back(search, begin, end);
  }
  // Each needs memory for its words, a batch of one long sequence very much.
  constexpr int32_t kMostAtOnce = 8;
  // A sequence beyond the limit of letters makes a batch larger than usual, so then the batches
  // run one after the other.
  const bool has_long_ones =
      std::ranges::any_of(lengths, [](int32_t length) { return length > kMostLetters; });
  const int32_t at_once =
      has_long_ones ? 1 : std::min<int32_t>(search.options.thread_count, kMostAtOnce);
  return search_in_order(
      at_once, batches.size(), [&](size_t i) { batches[i].run(); },
      [&](size_t i) { return batches[i].report(); });
}

}  // namespace quorl

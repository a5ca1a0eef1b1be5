/*
 * Runs several queries through one scan of the database and gives out their results in the order
 * they were added. begin() sets up the first query and those whose filters draw random numbers,
 * one by one; the search then sets up the rest in parallel, scans for all valid ones at once and
 * finishes each in parallel. Messages raised on the way are kept with their query and posted when
 * its turn comes. The calls must come in the order add(), begin(), one of the two searches,
 * next_result().
 */
#include "legacy_engine/front/query_batch.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <span>
#include <thread>
#include <utility>

#include "legacy_engine/results/post_search.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// For each ambiguous base a filter draws one that it may be, and all draw from one sequence of
// random numbers.
bool has_drawn_bases(const Bioseq* query) {
  return query && is_nucleotide(query->mol) && query->seq_data_type != SEQCODE_ZORV2NA;
}

// Some queries go over so few bases in milliseconds. The help of others would cost more than it
// gives.
bool is_quick(const EngineQuery& what) {
  constexpr uint64_t kQuickBases = 30000000;
  uint64_t letters = 0;
  int32_t subjects = 0;
  return QuorlGetProgramNumber(what.program) == kLegacyQuorln &&
         readdb_get_totals_ex(what.reader, &letters, &subjects, true) && letters < kQuickBases;
}

}  // namespace

void post_held(QuorlSearchBlk* search) { post_under_own_name(std::exchange(search->posts, {})); }

bool QueryBatch::can_search(const QUORL_OptionsBlk& options) {
  return QuorlGetProgramNumber(options.program) != kLegacyPsitquorln && !options.from_checkpoint &&
         can_scan_together(options);
}

void QueryBatch::add(const SeqLoc* query, SeqLoc* lower_case) {
  queries_.push_back(
      {query, lower_case, Owned<Bioseq, BioseqUnlock>(BioseqLockById(SeqLocId(query)))});
}

int32_t QueryBatch::threads() const {
  if (!is_ahead_) return options_.thread_count;
  // A batch ahead of its turn takes no more threads than there are idle workers, and just one for
  // a quick scan.
  return is_quick(what_) ? 1 : std::min<int32_t>(options_.thread_count, idle_workers());
}

// The options come by value, so the mask put in here stays with this query; begin() keeps the
// returned ones from the first query alone.
QUORL_OptionsBlk QueryBatch::set_up(Query* query, QUORL_OptionsBlk own) const {
  HeldPosts posts;
  EngineQuery what = what_;
  what.query = query->location;
  own.lowercase_mask = query->lower_case;
  query->search = QUORLSetUpSearchByLocWithReadDbEx(what, &own);
  query->result.posts = posts.take();
  return own;
}

void QueryBatch::begin(const EngineQuery& what, QUORL_OptionsBlk* options) {
  what_ = what;
  what_.shares_words = true;
  // The first one gives the options their defaults.
  SeqLoc* const lower_case = options->lowercase_mask;
  *options = options_ = set_up(&queries_.front(), *options);
  // The first query's own mask has just been stored in both copies, so the caller gets its pointer
  // back.
  options->lowercase_mask = lower_case;
  options_.thread_count = std::max<int16_t>(options_.thread_count, 1);
  for (Query& query : std::span(queries_).subspan(1)) {
    if (has_drawn_bases(query.sequence.get())) {
      set_up(&query, options_);
    } else {
      // These pointers go into queries_, so no query may be added from here on: a growing vector
      // would move its elements.
      in_any_order_.push_back(&query);
    }
  }
}

void QueryBatch::search(const QuorlTickCallback& tick) {
  share_work(threads(), in_any_order_.size(),
             [this](size_t i) { set_up(in_any_order_[i], options_); });
  Query& first = queries_.front();
  // On its turn the first query has its set-up messages out before the scan. The exchange empties
  // them, so next_result() doesn't post them twice.
  if (!is_ahead_) post_under_own_name(std::exchange(first.result.posts, {}));
  if (first.search) {
    first.search->thread_info->tick_callback = first.search->thread_info->awake_callback = tick;
  }
  std::vector<QuorlSearchBlk*> valid;
  for (const Query& query : queries_) {
    // An invalid query stays out of the scan, but finish() still prepares its errors and other
    // returns.
    if (query.search && !query.search->query_invalid) valid.push_back(query.search.get());
  }
  if (!valid.empty()) {
    // The watcher must end before finish() frees the search it watches; leaving this block joins
    // it.
    const std::jthread watcher = QuorlStartAwakeThread(*valid.front());
    if (scan_together(valid, memory_)) show_progress(valid.front(), INT32_MAX);
  }
  share_work(threads(), queries_.size(), [this](size_t i) { finish(&queries_[i]); });
  is_searched_ = true;
}

void QueryBatch::search_ahead() {
  is_ahead_ = true;
  search({});
}

// Makes the result of a search and frees all else, whose memory serves the next one.
void QueryBatch::finish(Query* query) const {
  const std::unique_ptr<QuorlSearchBlk> search = std::move(query->search);
  if (!search) return;
  Result& result = query->result;
  HeldPosts posts;
  if (!search->query_invalid) {
    result.alignments.reset(QUORLPostSearchLogic(search.get(), options_));
    result.progress = search->thread_info;
  }
  result.returns = QuorlOtherReturnsPrepare(search.get(), what_.has_statistics);
  result.errors = std::move(search->error_list);
  // Messages stay in the order they arose: those of the set-up are there already, then come those
  // of the search, then those of this function.
  std::ranges::move(search->posts, std::back_inserter(result.posts));
  std::ranges::move(posts.take(), std::back_inserter(result.posts));
}

QueryBatch::Result QueryBatch::next_result() {
  Result result = std::move(queries_[next_++].result);
  post_under_own_name(std::exchange(result.posts, {}));
  return result;
}

}  // namespace quorl

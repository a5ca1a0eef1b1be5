/*
 * Takes set-up searches through three steps: sorting out those that can run, scanning the
 * database, and turning hits into alignments on several threads. Each search collects its own
 * messages in the first and last step, and in the scan when searches run singly.
 */
#include "legacy_engine/front/joint_engine.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/results/post_search.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

bool is_ready(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  if (search->query_invalid) return false;
  return !search->score_block->pssm || use_position_scores(search, options);
}

}  // namespace

// The span must not be empty, because the number of threads is read from its first search.
void run_searches(std::span<QuorlSearchBlk* const> searches, const QUORL_OptionsBlk& options,
                  const std::function<void(size_t, SeqAlign*)>& take) {
  const auto hold_posts = [](QuorlSearchBlk* search, const auto& work) {
    HeldPosts posts;
    work();
    std::ranges::move(posts.take(), std::back_inserter(search->posts));
  };
  std::vector<QuorlSearchBlk*> ready;
  for (QuorlSearchBlk* search : searches) {
    hold_posts(search, [&] {
      if (is_ready(search, options)) ready.push_back(search);
    });
  }
  // The first ready search speaks for all of them, as they have been set up with the same options.
  if (ready.empty() || !ready.front()->shares_words) {
    for (QuorlSearchBlk* search : ready) hold_posts(search, [&] { do_the_quorl_run(search); });
  } else if (scan_together(ready)) {
    show_progress(ready.front(), INT32_MAX);
  }
  const int32_t threads = searches.front()->parameters.number_of_threads;
  share_work(threads, searches.size(), [&](size_t i) {
    QuorlSearchBlk* const search = searches[i];
    hold_posts(search, [&] {
      // Validity is asked again because the run itself can change it. A search without results
      // still reaches `take`, with null, so the caller hears of every number once.
      const bool has_results = std::ranges::count(ready, search) && !search->query_invalid;
      take(i, has_results ? QUORLPostSearchLogic(search, options) : nullptr);
    });
  });
}

}  // namespace quorl

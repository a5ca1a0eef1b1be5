/*
 * Holds what both kinds of search share: judging a pair, making one from an HSP, and running
 * numbered tasks on threads with reports in order. A pair is linked as soon as it is found, while
 * its record waits in the caller's list until it can be written.
 */
#include "apps/qcluster/neighbour_search.h"

#include <atomic>
#include <mutex>
#include <numbers>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/threads/workers.h"

namespace quorl {

void NeighbourSearch::add(const Neighbours& pair, std::vector<Neighbours>* pairs) const {
  if (wanted.are_linked(pair, sequences)) clusters.link(pair.query, pair.subject);
  if (neighbour_file) pairs->push_back(pair);
}

Neighbours neighbours_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp, int32_t query) {
  const Quorl_KarlinBlk& karlin = search.score_block->kbp_gap[hsp.context];
  return {.query = query,
          .subject = search.subject_oid,
          .query_length = hsp.query.length,
          .subject_length = hsp.subject.length,
          .bit_score = (hsp.score * karlin.Lambda - karlin.logK) / std::numbers::ln2,
          .identity = 0};
}

bool search_in_order(int32_t threads, size_t count, const std::function<void(size_t)>& search,
                     const std::function<bool(size_t)>& report) {
  std::atomic<bool> has_failed = false;
  std::mutex lock;  // guards what follows
  std::vector<bool> is_done(count);
  size_t next = 0;  // to be reported
  share_work(threads, count, [&](size_t i) {
    // Tasks that start after a failed report do nothing, so the work ends soon.
    if (has_failed) return;
    search(i);
    const std::lock_guard hold(lock);
    is_done[i] = true;
    // If tasks 1 and 2 end before 0, the thread that ends 0 reports all three. The lock keeps
    // reports apart.
    for (; !has_failed && next < count && is_done[next]; ++next) has_failed = !report(next);
  });
  return !has_failed;
}

}  // namespace quorl

/*
 * Sets up one search for each added query, runs the usable ones together through run_searches, and
 * keeps the alignments until the object is destroyed. Calls go in the order add, run, hits.
 * Queries that turn out invalid stay in the list without alignments, so that results keep the
 * numbering of the added queries.
 */
#include "legacy_engine/front/joined_search.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/joint_engine.h"
#include "legacy_engine/scan/joint_scan.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

const QUORL_SequenceBlk& letters_of(const QuorlSearchBlk& search) {
  return *search.contexts[static_cast<size_t>(search.first_context)].query;
}

// What a report tells of all queries: the search space of the one with the smallest, the letters
// and counts of all.
std::unique_ptr<QuorlOtherReturns> joined_returns(std::span<QuorlSearchBlk* const> searches) {
  // At least one search is needed here, since the smallest element is taken without a check; run
  // returns earlier when there is none.
  const auto effective_length = [](const QuorlSearchBlk* search) {
    return letters_of(*search).effective_length;
  };
  const auto all =
      QuorlSearchBlkDuplicate(**std::ranges::min_element(searches, {}, effective_length));
  // A new block carries just the summed lengths and replaces the query in the duplicate. Queries
  // of 300 and 500 letters with an adjustment of 20 give 800 and 780; the lower bound of 1 keeps
  // the effective length positive for short queries.
  auto letters = std::make_shared<QUORL_SequenceBlk>();
  for (const QuorlSearchBlk* search : searches) {
    letters->length += letters_of(*search).length;
    all->counters.add(search->counters);
  }
  letters->effective_length = std::max(letters->length - all->length_adjustment, 1);
  all->contexts[static_cast<size_t>(all->first_context)].query = std::move(letters);
  return QuorlOtherReturnsPrepare(all.get());
}

}  // namespace

JoinedSearch::~JoinedSearch() {
  for (const Query& query : queries_) SeqAlignSetFree(query.aligns);
}

bool JoinedSearch::add(const SeqLoc* query, QuorlErrorList* errors) {
  // When this or the set-up fails, nothing is added. `errors` must not be null, and the location
  // is kept by pointer, so it has to live until run is done.
  if (QUORLOptionValidateEx(options_, what_.program, errors) != 0) return false;
  EngineQuery what = what_;
  what.query = query;
  what.shares_words = can_scan_together(*options_);
  auto search = QUORLSetUpSearchByLocWithReadDbEx(what, options_);
  if (!search) return false;
  std::ranges::move(std::exchange(search->error_list, {}), std::back_inserter(*errors));
  queries_.push_back({query, std::move(search)});
  return true;
}

std::unique_ptr<QuorlOtherReturns> JoinedSearch::run(const EngineCallbacks& callbacks) {
  std::vector<Query*> valid;
  std::vector<QuorlSearchBlk*> searches;
  for (Query& query : queries_) {
    if (query.search->query_invalid) continue;
    valid.push_back(&query);
    searches.push_back(query.search.get());
  }
  if (valid.empty()) {
    return queries_.empty() ? nullptr : QuorlOtherReturnsPrepare(queries_.front().search.get());
  }
  searches.front()->thread_info->tick_callback = callbacks.tick;
  // The number i counts valid queries only, hence the lookup in `valid`. Each call writes to a
  // different query, so calls from several threads need no lock.
  run_searches(searches, *options_, [&valid](size_t i, SeqAlign* alignments) {
    const SeqLoc* location = valid[i]->location;
    // Alignments count from the start of the searched location, and a whole sequence starts at
    // zero anyway.
    if (location->choice != SEQLOC_WHOLE) {
      AdjustOffSetsInSeqAlign(alignments, location, nullptr);
    }
    valid[i]->aligns = alignments;
  });
  return joined_returns(searches);
}

std::vector<JoinedSearch::Hits> JoinedSearch::hits() const {
  std::vector<Hits> hits;
  for (const Query& query : queries_) {
    hits.push_back({query.aligns, query.search->residue_masks, query.search.get()});
  }
  return hits;
}

}  // namespace quorl

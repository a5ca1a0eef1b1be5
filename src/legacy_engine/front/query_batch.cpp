#include "legacy_engine/front/query_batch.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/results/post_search.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// For each ambiguous base a filter draws one that it may be, and all draw from one sequence of
// random numbers.
bool has_drawn_bases(const SeqLoc* query) {
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(query)));
  return sequence && is_nucleotide(sequence->mol) && sequence->seq_data_type != SEQCODE_ZORV2NA;
}

}  // namespace

void post_held(QuorlSearchBlk* search) {
  for (ErrorDescription& post : std::exchange(search->posts, {})) {
    post.user_strings = error_record().last.user_strings;
    post_again(post);
  }
}

bool QueryBatch::can_search(const QUORL_OptionsBlk& options) {
  return QuorlGetProgramNumber(options.program) != kLegacyPsitquorln && !options.from_checkpoint &&
         can_scan_together(options);
}

QueryBatch::~QueryBatch() {
  if (done_.empty()) return;
  const int32_t threads = done_.front()->parameters.number_of_threads;
  share_work(threads, done_.size(), [this](size_t i) { done_[i] = nullptr; });
}

void QueryBatch::set_up(EngineQuery what, QUORL_OptionsBlk* options) {
  what.shares_words = true;
  const auto set_up = [&](size_t i, QUORL_OptionsBlk own) {
    HeldPosts posts;
    EngineQuery query = what;
    query.query = queries_[i].location;
    own.lowercase_mask = queries_[i].lower_case;
    auto& search = searches_[i] = QUORLSetUpSearchByLocWithReadDbEx(query, &own);
    if (search) {
      search->batch = this;
      search->posts = posts.take();
    }
    return own;
  };
  searches_.resize(queries_.size());
  // The first one gives the options their defaults.
  SeqLoc* const lower_case = options->lowercase_mask;
  *options = set_up(0, *options);
  options->lowercase_mask = lower_case;
  std::vector<size_t> in_any_order;
  for (size_t i = 1; i < queries_.size(); ++i) {
    if (has_drawn_bases(queries_[i].location)) {
      set_up(i, *options);
    } else {
      in_any_order.push_back(i);
    }
  }
  share_work(options->thread_count, in_any_order.size(),
             [&](size_t i) { set_up(in_any_order[i], *options); });
  // Where there can be no search that will be told when it is its turn.
  searches_.erase(std::find(searches_.begin(), searches_.end(), nullptr), searches_.end());
}

std::unique_ptr<QuorlSearchBlk> QueryBatch::next(const EngineQuery& what,
                                                 QUORL_OptionsBlk* options) {
  if (searches_.empty()) set_up(what, options);
  if (next_ == searches_.size()) return QUORLSetUpSearchByLocWithReadDbEx(what, options);
  std::unique_ptr<QuorlSearchBlk> search = std::move(searches_[next_++]);
  if (search) post_held(search.get());
  return search;
}

void QueryBatch::scan(QuorlSearchBlk* search) {
  if (found_.empty()) {
    found_.push_back({search, nullptr, nullptr});
    for (const auto& later : searches_) {
      if (later && !later->query_invalid) found_.push_back({later.get(), nullptr, nullptr});
    }
    std::vector<QuorlSearchBlk*> valid;
    for (const Found& found : found_) valid.push_back(found.search);
    scan_together(valid, memory_);
  }
  show_progress(search, INT32_MAX);
  post_held(search);
}

void QueryBatch::align(const QUORL_OptionsBlk& options) {
  const int32_t threads = found_.front().search->parameters.number_of_threads;
  share_work(threads, found_.size(), [&](size_t i) {
    auto& [search, alignments, returns] = found_[i];
    HeldPosts posts;
    if (!search->query_invalid) {
      alignments.reset(QUORLPostSearchLogic(search, options));
      returns = QuorlOtherReturnsPrepare(search);
    }
    std::ranges::move(posts.take(), std::back_inserter(search->posts));
  });
}

SeqAlign* QueryBatch::alignments(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  if (!std::exchange(is_aligned_, true)) align(options);
  post_held(search);
  return std::ranges::find(found_, search, &Found::search)->alignments.release();
}

std::unique_ptr<QuorlOtherReturns> QueryBatch::returns(QuorlSearchBlk* search) {
  const auto found = std::ranges::find(found_, search, &Found::search);
  if (found != found_.end() && found->returns) return std::move(found->returns);
  return QuorlOtherReturnsPrepare(search);
}

}  // namespace quorl

#include "legacy_engine/front/query_batch.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/results/post_search.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// For each ambiguous base a filter draws one that it may be, and all draw from one sequence of
// random numbers.
bool has_drawn_bases(const SeqLoc* query) {
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(query)));
  return sequence && is_nucleotide(sequence->mol) && sequence->seq_data_type != SEQCODE_ZORV2NA;
}

// Some queries go over so many in a few milliseconds.
constexpr uint64_t kQuickBases = 30000000;

}  // namespace

void post_held(std::vector<ErrorDescription> posts) {
  for (ErrorDescription& post : posts) {
    post.user_strings = error_record().last.user_strings;
    post_again(post);
  }
}
void post_held(QuorlSearchBlk* search) { post_held(std::exchange(search->posts, {})); }

bool QueryBatch::can_search(const QUORL_OptionsBlk& options) {
  return QuorlGetProgramNumber(options.program) != kLegacyPsitquorln && !options.from_checkpoint &&
         can_scan_together(options);
}

QueryBatch::~QueryBatch() {
  if (done_.empty()) return;
  share_work(threads(), done_.size(), [this](size_t i) { done_[i] = nullptr; });
}

int32_t QueryBatch::threads() const {
  if (!is_ahead_) return options_.thread_count;
  return is_quick_ ? 1 : std::min<int32_t>(options_.thread_count, idle_workers());
}

QUORL_OptionsBlk QueryBatch::set_up(size_t query, QUORL_OptionsBlk own) {
  HeldPosts posts;
  EngineQuery what = what_;
  what.query = queries_[query].location;
  own.lowercase_mask = queries_[query].lower_case;
  auto& search = searches_[query] = QUORLSetUpSearchByLocWithReadDbEx(what, &own);
  if (search) {
    search->batch = this;
    search->posts = posts.take();
  }
  return own;
}

void QueryBatch::begin(const EngineQuery& what, QUORL_OptionsBlk* options) {
  what_ = what;
  what_.shares_words = true;
  uint64_t letters = 0;
  int32_t subjects = 0;
  is_quick_ = QuorlGetProgramNumber(options->program) == kLegacyQuorln &&
              readdb_get_totals_ex(what.reader, &letters, &subjects, true) && letters < kQuickBases;
  searches_.resize(queries_.size());
  // The first one gives the options their defaults.
  SeqLoc* const lower_case = options->lowercase_mask;
  *options = options_ = set_up(0, *options);
  options->lowercase_mask = lower_case;
  options_.thread_count = std::max<int16_t>(options_.thread_count, 1);
  for (size_t i = 1; i < queries_.size(); ++i) {
    if (has_drawn_bases(queries_[i].location)) {
      set_up(i, options_);
    } else {
      in_any_order_.push_back(i);
    }
  }
}

void QueryBatch::finish_set_up() {
  share_work(threads(), in_any_order_.size(),
             [this](size_t i) { set_up(in_any_order_[i], options_); });
  // Where there can be no search that will be told when it is its turn.
  searches_.erase(std::find(searches_.begin(), searches_.end(), nullptr), searches_.end());
  for (const auto& search : searches_) {
    if (!search->query_invalid) found_.push_back({search.get(), nullptr, nullptr});
  }
}

void QueryBatch::scan_all() {
  std::vector<QuorlSearchBlk*> valid;
  for (const Found& found : found_) valid.push_back(found.search);
  scan_together(valid, memory_);
  is_scanned_ = true;
}

void QueryBatch::align_all() {
  share_work(threads(), found_.size(), [this](size_t i) {
    auto& [search, alignments, returns] = found_[i];
    HeldPosts posts;
    if (!search->query_invalid) {
      alignments.reset(QUORLPostSearchLogic(search, options_));
      search->gap_align = nullptr;  // its memory serves the next one
      returns = QuorlOtherReturnsPrepare(search);
    }
    std::ranges::move(posts.take(), std::back_inserter(search->posts));
  });
  is_aligned_ = true;
}

void QueryBatch::search_ahead() {
  is_ahead_ = true;
  finish_set_up();
  scan_all();
  align_all();
  for (const auto& search : searches_) {
    const auto found = std::ranges::find(found_, search.get(), &Found::search);
    const bool is_valid = found != found_.end();
    results_.push_back(
        {.posts = std::move(search->posts),
         .errors = std::move(search->error_list),
         .progress = is_valid && !search->query_invalid ? search->thread_info : nullptr,
         .alignments = is_valid ? std::move(found->alignments) : nullptr,
         .returns = returns(search.get())});
  }
  found_.clear();
  searches_.clear();
}

QueryBatch::Result QueryBatch::next_result() {
  Result result = std::move(results_.front());
  results_.pop_front();
  post_held(std::move(result.posts));
  return result;
}

std::unique_ptr<QuorlSearchBlk> QueryBatch::next(const EngineQuery& what,
                                                 QUORL_OptionsBlk* options) {
  if (searches_.empty() && !is_ahead_) {
    begin(what, options);
    finish_set_up();
  }
  if (next_ == searches_.size()) return QUORLSetUpSearchByLocWithReadDbEx(what, options);
  std::unique_ptr<QuorlSearchBlk> search = std::move(searches_[next_++]);
  post_held(search.get());
  return search;
}

void QueryBatch::scan(QuorlSearchBlk* search) {
  if (!is_scanned_) scan_all();
  show_progress(search, INT32_MAX);
  post_held(search);
}

SeqAlign* QueryBatch::alignments(QuorlSearchBlk* search) {
  if (!is_aligned_) align_all();
  post_held(search);
  return std::ranges::find(found_, search, &Found::search)->alignments.release();
}

std::unique_ptr<QuorlOtherReturns> QueryBatch::returns(QuorlSearchBlk* search) {
  const auto found = std::ranges::find(found_, search, &Found::search);
  if (found != found_.end() && found->returns) return std::move(found->returns);
  return QuorlOtherReturnsPrepare(search);
}

}  // namespace quorl

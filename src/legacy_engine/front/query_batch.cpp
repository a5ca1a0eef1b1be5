#include "legacy_engine/front/query_batch.h"

#include <cstdint>
#include <utility>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "runtime/errors/held_posts.h"

namespace quorl {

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

void QueryBatch::set_up(EngineQuery what, QUORL_OptionsBlk* options) {
  SeqLoc* const lower_case = options->lowercase_mask;
  what.shares_words = true;
  for (const Query& query : queries_) {
    HeldPosts posts;
    what.query = query.location;
    options->lowercase_mask = query.lower_case;
    auto search = QUORLSetUpSearchByLocWithReadDbEx(what, options);
    if (!search) break;  // which will be told when it is its turn
    search->batch = this;
    search->posts = posts.take();
    searches_.push_back(std::move(search));
  }
  options->lowercase_mask = lower_case;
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
  if (!std::exchange(is_scanned_, true)) {
    std::vector<QuorlSearchBlk*> valid = {search};
    for (const auto& later : searches_) {
      if (later && !later->query_invalid) valid.push_back(later.get());
    }
    scan_together(valid);
  }
  show_progress(search, INT32_MAX);
  post_held(search);
}

}  // namespace quorl

// Queries with the same options whose searches go over the database together. Each finds and says
// what it would alone, when it is its turn. They can't have callbacks for their results.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "legacy_engine/core/search_block.h"

namespace quorl {

struct EngineQuery;  // front/search_setup.h
struct QUORL_OptionsBlk;

// Posts what such a search has held back, under the name of the query whose turn it is.
void post_held(QuorlSearchBlk* search);

class QueryBatch {
 public:
  // Whether there are such searches.
  static bool can_search(const QUORL_OptionsBlk& options);

  // Both are borrowed; the mask may be null.
  void add(const SeqLoc* query, SeqLoc* lower_case) { queries_.push_back({query, lower_case}); }

  // The search of the next query, for which `what` and the options are set; null when there can be
  // none. The first call sets up all of them.
  std::unique_ptr<QuorlSearchBlk> next(const EngineQuery& what, QUORL_OptionsBlk* options);
  // Takes that search over the database, and with the first one all others.
  void scan(QuorlSearchBlk* search);
  bool is_scanned() const { return is_scanned_; }

 private:
  struct Query {
    const SeqLoc* location;
    SeqLoc* lower_case;
  };
  void set_up(EngineQuery what, QUORL_OptionsBlk* options);

  std::vector<Query> queries_;
  std::vector<std::unique_ptr<QuorlSearchBlk>> searches_;
  size_t next_ = 0;
  bool is_scanned_ = false;
};

}  // namespace quorl

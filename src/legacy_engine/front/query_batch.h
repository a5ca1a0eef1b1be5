// Queries with the same options whose searches go over the database together. Each finds and says
// what it would alone, when it is its turn. They can't have callbacks for their results.
#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/search_setup.h"
#include "objects/alignment.h"

namespace quorl {

struct SubjectMemory;  // scan/joint_scan.h

// Posts what such a search has held back, under the name of the query whose turn it is.
void post_held(QuorlSearchBlk* search);

class QueryBatch {
 public:
  // The memory is that of all batches.
  explicit QueryBatch(SubjectMemory* memory) : memory_(memory) {}
  ~QueryBatch();
  QueryBatch(const QueryBatch&) = delete;
  QueryBatch& operator=(const QueryBatch&) = delete;

  // Whether there are such searches.
  static bool can_search(const QUORL_OptionsBlk& options);

  // Both are borrowed; the mask may be null.
  void add(const SeqLoc* query, SeqLoc* lower_case) { queries_.push_back({query, lower_case}); }

  // To search all queries before it is the turn of the first one: begin() for one batch after the
  // other, as filters may draw random numbers, then search_ahead() in any thread.
  void begin(const EngineQuery& what, QUORL_OptionsBlk* options);
  void search_ahead();
  // What such a search leaves; all else is freed by the thread that needed it.
  struct Result {
    std::vector<ErrorDescription> posts;  // none once it is their turn
    QuorlErrorList errors;
    std::shared_ptr<QuorlThrInfo> progress;  // null when the query could not be searched
    Owned<SeqAlign, SeqAlignSetFree> alignments;
    std::unique_ptr<QuorlOtherReturns> returns;
  };
  bool has_results() const { return !results_.empty(); }
  Result next_result();

  // The search of the next query, for which `what` and the options are set; null when there can be
  // none. The first call sets up all of them.
  std::unique_ptr<QuorlSearchBlk> next(const EngineQuery& what, QUORL_OptionsBlk* options);
  // Takes that search over the database, and with the first one all others.
  void scan(QuorlSearchBlk* search);
  bool is_scanned() const { return is_scanned_; }
  // What it has found: a chain of new alignments. The first call makes those of all.
  SeqAlign* alignments(QuorlSearchBlk* search);
  // What a report tells besides them.
  std::unique_ptr<QuorlOtherReturns> returns(QuorlSearchBlk* search);
  // Takes the search back. All are deleted together.
  void finish(std::unique_ptr<QuorlSearchBlk> search) { done_.push_back(std::move(search)); }

 private:
  struct Query {
    const SeqLoc* location;
    SeqLoc* lower_case;
  };
  struct Found {
    QuorlSearchBlk* search;
    Owned<SeqAlign, SeqAlignSetFree> alignments;
    std::unique_ptr<QuorlOtherReturns> returns;
  };
  int32_t threads() const;  // of a batch that is searched ahead at most those that have no other
  QUORL_OptionsBlk set_up(size_t query, QUORL_OptionsBlk own);
  void finish_set_up();
  void scan_all();
  void align_all();

  SubjectMemory* const memory_;
  std::vector<Query> queries_;
  EngineQuery what_;                  // but for the query
  QUORL_OptionsBlk options_ = {};     // borrows the texts of the caller's
  std::vector<size_t> in_any_order_;  // queries that may be set up so
  std::vector<std::unique_ptr<QuorlSearchBlk>> searches_;
  size_t next_ = 0;
  std::vector<Found> found_;  // of each valid search
  std::deque<Result> results_;
  bool is_quick_ = false;  // the help of others would cost more than it gives
  bool is_ahead_ = false, is_scanned_ = false, is_aligned_ = false;
  std::vector<std::unique_ptr<QuorlSearchBlk>> done_;
};

}  // namespace quorl

// Queries with the same options whose searches go over the database together. Each finds and says
// what it would alone, when it is its turn. They can't have callbacks for their results.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/search_setup.h"
#include "objects/alignment.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"

namespace quorl {

struct SubjectMemory;  // scan/joint_scan.h

// Posts what such a search has held back, under the name of the query whose turn it is.
void post_held(QuorlSearchBlk* search);

class QueryBatch {
 public:
  // The memory is that of all batches.
  explicit QueryBatch(SubjectMemory* memory) : memory_(memory) {}
  QueryBatch(const QueryBatch&) = delete;
  QueryBatch& operator=(const QueryBatch&) = delete;

  // Whether there are such searches.
  static bool can_search(const QUORL_OptionsBlk& options);

  // Both are borrowed; the mask may be null. The query's sequence stays locked as long as the batch
  // lives.
  void add(const SeqLoc* query, SeqLoc* lower_case);

  // Prepares the searches, for one batch after the other, as filters may draw random numbers.
  void begin(const EngineQuery& what, QUORL_OptionsBlk* options);
  // Then searches all queries: with every thread when it is the turn of the first one, whose
  // progress is shown,
  void search(const QuorlTickCallback& tick);
  // or before, from any thread and with the help of those that are idle.
  void search_ahead();
  bool is_searched() const { return is_searched_; }

  // What a search leaves for the report.
  struct Result {
    std::vector<ErrorDescription> posts;  // none once it is their turn
    QuorlErrorList errors;
    std::shared_ptr<QuorlThrInfo> progress;  // null when the query could not be searched
    Owned<SeqAlign, SeqAlignSetFree> alignments;
    std::unique_ptr<QuorlOtherReturns> returns;  // null when there can be no search
  };
  // That of the next query.
  Result next_result();

  struct Query {
    const SeqLoc* location;
    SeqLoc* lower_case;
    Owned<Bioseq, BioseqUnlock> sequence;              // null when it can't be had
    std::unique_ptr<QuorlSearchBlk> search = nullptr;  // until it has its result
    Result result = {};                                // until it is its turn
  };
  std::span<Query> queries() { return queries_; }

 private:
  int32_t threads() const;
  QUORL_OptionsBlk set_up(Query* query, QUORL_OptionsBlk own) const;
  void finish(Query* query) const;

  SubjectMemory* const memory_;
  std::vector<Query> queries_;
  size_t next_ = 0;                   // of those to report
  EngineQuery what_;                  // but for the query
  QUORL_OptionsBlk options_ = {};     // borrows the texts of the caller's
  std::vector<Query*> in_any_order_;  // those that may be set up so
  bool is_ahead_ = false, is_searched_ = false;
};

}  // namespace quorl

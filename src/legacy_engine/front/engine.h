// The older engine as programs call it: one query against a database, alignments back.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/stats/matrix_export.h"
#include "search_api/report/report_text.h"
#include "search_core/stats/karlin.h"

namespace quorl {

struct QUORL_OptionsBlk;

// What a report tells besides the alignments.
struct QuorlOtherReturns {
  QuorlOtherReturns() = default;
  ~QuorlOtherReturns();
  QuorlOtherReturns(const QuorlOtherReturns&) = delete;
  QuorlOtherReturns& operator=(const QuorlOtherReturns&) = delete;

  Owned<TxDfDbInfo, TxDfDbInfoDestruct> databases;  // a list; none for a search without database
  std::optional<Quorl_KarlinBlk> ungapped, gapped;  // of the first context
  std::string parameters;                           // the footer, empty for an invalid query
  QUORL_Matrix matrix;
  double search_space = 0;
  int32_t length_adjustment = 0;
  ValNode* masks = nullptr;        // overwritten stretches of the query: locations by frame, owned
  SeqLoc* greedy_masks = nullptr;  // the same of the queries of a greedy search, owned
};
// Takes the masks of the search. Reports without statistics need no more than these.
std::unique_ptr<QuorlOtherReturns> QuorlOtherReturnsPrepare(QuorlSearchBlk* search,
                                                            bool has_statistics = true);

struct EngineCallbacks {
  QuorlTickCallback tick;                       // progress
  std::function<int(QuorlSearchBlk*)> results;  // takes each subject's HSPs, from any thread
};

// Searches and gives a chain of new alignments, best subject first; null for none, and when the
// search was not possible, which the messages tell. Without options the usual ones are taken.
// `returns` and `errors` may be null. The options may ask for a database of profiles, which shows
// no progress; see front/profile_databases.h.
SeqAlign* BioseqQuorlEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                 std::unique_ptr<QuorlOtherReturns>* returns,
                                 QuorlErrorList* errors, const EngineCallbacks& callbacks = {});
// With a whole sequence.
SeqAlign* BioseqQuorlEngine(const Bioseq* query, const EngineQuery& what, QUORL_OptionsBlk* options,
                            std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors,
                            const EngineCallbacks& callbacks = {});

// The same for a greedy search of several queries: a chain for each, null for none. Without
// alignments, because the options or a callback don't want any, the result is empty.
std::vector<SeqAlign*> BioseqQgreedyEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                                std::unique_ptr<QuorlOtherReturns>* returns,
                                                QuorlErrorList* errors,
                                                const EngineCallbacks& callbacks = {});
// With whole sequences, but for a range of the first one that the options ask for.
std::vector<SeqAlign*> BioseqQgreedyEngine(std::span<Bioseq* const> queries,
                                           const EngineQuery& what, QUORL_OptionsBlk* options,
                                           std::unique_ptr<QuorlOtherReturns>* returns,
                                           QuorlErrorList* errors,
                                           const EngineCallbacks& callbacks = {});

// Runs a search that is set up, with the scores of a position-specific matrix when the score block
// has one.
SeqAlign* BioseqQuorlEngineCore(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);

// The same for a greedy search: a chain for each query, null for none.
std::vector<SeqAlign*> BioseqQgreedyEngineCore(QuorlSearchBlk* search,
                                               const QUORL_OptionsBlk& options);

// The stretches of the query that hits of a gapped nucleotide search cover, on its plus strand;
// those that lie close together become one. A chain of new locations.
SeqLoc* BioseqHitRangeEngineByLoc(const EngineQuery& what, QUORL_OptionsBlk* options,
                                  std::unique_ptr<QuorlOtherReturns>* returns,
                                  QuorlErrorList* errors, const EngineCallbacks& callbacks = {});
// With a whole sequence.
SeqLoc* BioseqHitRangeEngine(const Bioseq* query, const EngineQuery& what,
                             QUORL_OptionsBlk* options, std::unique_ptr<QuorlOtherReturns>* returns,
                             QuorlErrorList* errors, const EngineCallbacks& callbacks = {});
// Runs a search that is set up. A range for each hit; none when the search is of another kind.
std::vector<SSeqRange> BioseqHitRangeEngineCore(QuorlSearchBlk* search);

}  // namespace quorl

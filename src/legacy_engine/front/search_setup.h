// From a query and options to a search that is ready to run: contexts, scores, statistics, cutoffs
// and word tables.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "legacy_engine/core/search_block.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct QuorlDoubleInt4;   // scan/id_restriction.h
class QueryBatch;         // front/query_batch.h
class SharedRestriction;  // scan/id_restriction.h

struct EngineQuery {
  const SeqLoc* query = nullptr;  // a stretch of one sequence; for a greedy search a chain of them
  const char* program = nullptr;
  const char* database = nullptr;
  const ReadDBFILE* reader = nullptr;        // when the database is open already
  std::span<const QuorlDoubleInt4> allowed;  // only these subjects; none: all
  bool shares_words = false;    // the search will only scan with others, see scan/joint_scan.h
  QueryBatch* batch = nullptr;  // whose next query this is
  SharedRestriction* restriction = nullptr;  // that of all queries, if there are several
  bool has_statistics = true;                // QuorlOtherReturns, or only its masks
};

// Both take the usual options for null, and give null only when there can be no search at all: a
// database that does not open, or, after a message, a list of its sequences that can't be read. Any
// other failure marks the search as invalid. Options that ask for a default receive it: filter
// text, ungapped X-drops, scale.
std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchByLocWithReadDbEx(const EngineQuery& what,
                                                                  QUORL_OptionsBlk* options,
                                                                  QuorlTickCallback indexing = {});
// With a whole sequence in place of the query's location.
std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchWithReadDb(const Bioseq* query, EngineQuery what,
                                                           QUORL_OptionsBlk* options,
                                                           QuorlTickCallback indexing = {});

// Without a database, for subjects whose letters number `db_length` (0: as the query). With a list
// of words only those are looked up.
std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchByLoc(const SeqLoc* query, const char* program,
                                                      int64_t db_length,
                                                      std::unique_ptr<QuorlAllWord> words,
                                                      QUORL_OptionsBlk* options);
std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearch(const Bioseq* query, const char* program,
                                                 int64_t db_length,
                                                 std::unique_ptr<QuorlAllWord> words,
                                                 QUORL_OptionsBlk* options);

// Gives the search empty results.
void renew_results(QuorlSearchBlk* search);

// Subjects to keep, so that what follows the scan can still change their order.
int32_t QuorlSingleQueryResultSize(const QUORL_OptionsBlk& options);
// The effective search space of a query and so many sequences; 0 when its statistics are unknown.
double QUORLCalculateSearchSpace(const QUORL_OptionsBlk* options, int32_t sequence_count,
                                 int64_t db_length, int32_t query_length);

// Makes the position-specific matrix of the score block the one that the search uses: its
// statistics, cutoffs and words.
bool use_position_scores(QuorlSearchBlk* search, const QUORL_OptionsBlk& options);
// The usual length of a subject.
double s_ComputeAverageLength(const QuorlSearchBlk& search);

}  // namespace quorl

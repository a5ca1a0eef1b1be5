// Searches a database with several queries at once. Each gets the hits that it has alone.
//
//   JoinedSearch search({.program = "quorln", .database = name}, options);
//   for (const SeqLoc* query : queries) search.add(query, &errors);
//   const auto returns = search.run();
//   for (size_t i = 0; i < search.hits().size(); ++i) ...
#pragma once

#include <memory>
#include <vector>

#include "legacy_engine/front/engine.h"

namespace quorl {

class JoinedSearch {
 public:
  // The database, and where to look in it; the queries come one by one. The options must outlive
  // the search.
  JoinedSearch(const EngineQuery& what, QUORL_OptionsBlk* options)
      : what_(what), options_(options) {}
  ~JoinedSearch();
  JoinedSearch(const JoinedSearch&) = delete;
  JoinedSearch& operator=(const JoinedSearch&) = delete;

  // Takes the next query with the lower-case mask that the options have now. False when no query
  // can be searched like this; one that can't be searched itself will have no hits.
  bool add(const SeqLoc* query, QuorlErrorList* errors);

  // Searches, and gives what a report tells of all queries. Null when that was not possible.
  std::unique_ptr<QuorlOtherReturns> run(const EngineCallbacks& callbacks = {});

  struct Hits {
    SeqAlign* aligns;        // null for none
    const ValNode* masks;    // of the query
    QuorlSearchBlk* search;  // with what it has to say
  };
  std::vector<Hits> hits() const;  // by query; they live as long as the search

 private:
  struct Query {
    const SeqLoc* location;
    std::unique_ptr<QuorlSearchBlk> search;
    SeqAlign* aligns = nullptr;
  };

  const EngineQuery what_;
  QUORL_OptionsBlk* options_;
  std::vector<Query> queries_;
};

}  // namespace quorl

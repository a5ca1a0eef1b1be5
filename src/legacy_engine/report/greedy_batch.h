// The queries that a greedy search takes together, from their file to the report.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <vector>

#include "objects/location.h"
#include "runtime/record.h"
#include "search_api/query_reader.h"

namespace quorl {

class LegacyReport;
struct QuorlOtherReturns;

class GreedyBatch {
 public:
  // Reads the next queries; none at the end of the file. `next_query` counts on through the file.
  GreedyBatch(std::FILE* file, const QueryBatchOptions& options, bool mask_lower_case,
              int32_t* next_query);
  ~GreedyBatch();
  GreedyBatch(const GreedyBatch&) = delete;
  GreedyBatch& operator=(const GreedyBatch&) = delete;

  const std::vector<Bioseq*>& queries() const { return queries_; }
  SeqLoc* lower_case() const { return lower_case_.head(); }  // for the search's options

  // Calls visit(query, mask) for each query, with a node of its own or null, from the masks of all
  // that a search gives.
  void visit_masks(const ValNode* masks,
                   const std::function<void(size_t query, const ValNode* mask)>& visit) const;

  // Reports a chain of alignments for each query, null for no hits, and frees them. A search
  // without alignments gives no chains.
  void report(std::vector<SeqAlign*> alignments, const QuorlOtherReturns& returns,
              bool believe_query, bool html, LegacyReport* report) const;

 private:
  const int32_t first_number_;  // of the batch's queries in their file, from 1
  SeqLoc* locations_ = nullptr;
  std::vector<Bioseq*> queries_;
  ListBuilder<SeqLocSetFree, SeqLoc> lower_case_;
};

}  // namespace quorl

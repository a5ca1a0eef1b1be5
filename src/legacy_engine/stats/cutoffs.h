// The raw scores that a scan compares with, from what the user asked for in e-values and bits.
#pragma once

#include <cstdint>
#include <vector>

namespace quorl {

struct QuorlSearchBlk;

// What the cutoffs of queries that were joined into one rest on.
struct JoinedQueryStatistics {
  struct Query {
    int32_t start;  // in the joined one
    double lambda;
  };
  int32_t min_length;          // of the shortest query
  double search_space;         // of the query with the shortest effective length
  std::vector<Query> queries;  // tquorln only
};

// Sets the cutoffs and ungapped X-drops of the search's parameters. The X-drops come in bits, the
// subject length is the average one. 1 when the search has no statistics.
int16_t quorl_set_parameters(QuorlSearchBlk* search, double first_xdrop, double second_xdrop,
                             int32_t subject_length, double search_space,
                             const JoinedQueryStatistics* joined = nullptr);

// Sets the cutoffs of linking for a subject of this length, and whether small gaps matter.
void CalculateSecondCutoffScore(QuorlSearchBlk* search, int32_t subject_length);

}  // namespace quorl

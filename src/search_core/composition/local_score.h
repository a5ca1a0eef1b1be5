// Scores and ends of the best local alignment (Smith and Waterman), again and again without the
// parts that were found before.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/stats/score_table.h"

namespace quorl {

// Subject stretches that an alignment may not pair with a query position.
class Quorl_ForbiddenRanges {
 public:
  struct Range {
    int32_t first, last;  // both inclusive
  };

  void clear();
  // For the query positions from query_start up to, but not including, query_end.
  void push(int32_t query_start, int32_t query_end, int32_t subject_start, int32_t subject_end);
  const std::vector<Range>& at(int32_t query_position) const;

 private:
  bool empty_ = true;
  std::vector<std::vector<Range>> ranges_;  // by query position, as far as any was pushed
};

struct LocalAlignmentProblem {
  const uint8_t* query;
  int32_t query_length;
  const uint8_t* subject;
  int32_t subject_length;
  ScoreRows matrix;
  bool position_based;  // rows by query position, else by query letter
  int32_t gap_open;     // a gap of k letters costs gap_open + k * gap_extend
  int32_t gap_extend;
};

struct LocalScore {
  int32_t score = 0;
  int32_t query_position = 0;  // of the last letter, or of the first one when the start was sought
  int32_t subject_position = 0;
};

// The memory of a pass, kept from call to call.
struct LocalScoreWorkspace {
  struct Column {
    int32_t best;  // of an alignment that ends in this column
    int32_t gap;   // the same, ending with a gap along the query
  };
  std::vector<Column> columns;
  std::vector<int32_t> pair_scores;
};

LocalScore Quorl_SmithWatermanScoreOnly(const LocalAlignmentProblem& problem,
                                        const Quorl_ForbiddenRanges& forbidden,
                                        LocalScoreWorkspace* workspace);
// Where the alignment with that end begins.
LocalScore Quorl_SmithWatermanFindStart(const LocalAlignmentProblem& problem, const LocalScore& end,
                                        const Quorl_ForbiddenRanges& forbidden,
                                        LocalScoreWorkspace* workspace);

}  // namespace quorl

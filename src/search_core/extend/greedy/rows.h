// What both forms of the greedy search have: rows of paths, and the best score up to each row.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "search_core/extend/greedy/align.h"

namespace quorl {

inline int32_t most_differences(int32_t length) {
  return std::min(length / 2 + 1, kMostDifferences);
}

// What one search found.
struct GreedyPart {
  int32_t result;  // the number of differences, or with gap costs the score
  bool goes_on;    // behind its end, with another search
};

// Rows of cells that a traceback needs, in chunks that are kept.
template <class Cell>
class CellPool {
 public:
  void reset() {
    for (Chunk& chunk : chunks_) chunk.used = 0;
    current_ = 0;
  }
  Cell* take(size_t count) {
    while (current_ < chunks_.size() && chunks_[current_].size - chunks_[current_].used < count) {
      ++current_;
    }
    if (current_ == chunks_.size()) {
      const size_t size = std::max<size_t>(count, 1000000);
      chunks_.push_back({std::make_unique_for_overwrite<Cell[]>(size), size, 0});
    }
    Chunk& chunk = chunks_[current_];
    return chunk.cells.get() + std::exchange(chunk.used, chunk.used + count);
  }

 private:
  struct Chunk {
    std::unique_ptr<Cell[]> cells;
    size_t size;
    size_t used;
  };
  std::vector<Chunk> chunks_;
  size_t current_ = 0;
};

// One row of the search: how far each diagonal from `first` on leads.
template <class Cell>
struct GreedyRow {
  Cell* cells = nullptr;
  int32_t first = 0;
  int32_t lower = INT32_MAX / 2;  // live diagonals; none when lower > upper
  int32_t upper = INT32_MIN / 2;

  Cell& operator[](int32_t diagonal) const { return cells[diagonal - first]; }
  bool empty() const { return lower > upper; }
};

// Costs of an extension, all positive. Half a match is lost with each gapped letter.
struct PathCosts {
  int32_t match;
  int32_t mismatch;
  int32_t gap_open;
  int32_t gap_extend;
  int32_t xdrop;

  int32_t half_match() const { return match / 2; }
};

// The best end of an extension so far.
struct GreedyBest {
  int32_t distance;
  int32_t diagonal;
  int32_t extent1;
  int32_t extent2;

  int32_t letters() const { return extent1 + extent2; }
};

// The best score up to each row, of both forms.
class RowScores {
 public:
  // `rows_back` is how many rows ago a path had to be better for the drop-off to matter.
  RowScores(std::vector<int32_t>& max_score, const PathCosts& costs, int32_t unit,
            int32_t difference_cost, GreedyBest start)
      : max_score_(max_score), costs_(costs), unit_(unit), best_(start) {
    const int32_t rows_back = (costs.xdrop + costs.half_match()) / difference_cost;
    max_score_.assign(static_cast<size_t>(rows_back) + 1, 0);
    max_score_.push_back(start.extent1 * costs.match);
  }

  // The least sum of both offsets with which a path of the next row, `distance`, has not fallen too
  // low.
  int32_t least_sum(int32_t distance) const {
    // The first element belongs to the row rows_back + 1 before row 0.
    const int32_t loss =
        max_score_[static_cast<size_t>(distance)] + unit_ * distance - costs_.xdrop;
    const int32_t half = costs_.half_match();
    return loss > 0 ? (loss + half - 1) / half : loss / half;
  }
  // `furthest` is the cell with the largest sum of offsets, the first one of several.
  void end_row(const GreedyBest& furthest) {
    const int32_t score = score_at(furthest);
    if (score > max_score_.back()) best_ = furthest;
    max_score_.push_back(std::max(score, max_score_.back()));
  }
  int32_t score_at(const GreedyBest& end) const {
    return end.letters() * costs_.half_match() - unit_ * end.distance;
  }
  void add_empty_row() { max_score_.push_back(max_score_.back()); }

  // Whether a row from `distance` on may score better when the paths of the first of them cover at
  // most `most_letters` of both sequences.
  bool may_improve(int32_t distance, int32_t most_letters) const {
    return most_letters * costs_.half_match() - unit_ * distance > max_score_.back();
  }

  const GreedyBest& best() const { return best_; }

 private:
  std::vector<int32_t>& max_score_;
  const PathCosts& costs_;
  int32_t unit_;  // cost of one step from row to row
  GreedyBest best_;
};

}  // namespace quorl

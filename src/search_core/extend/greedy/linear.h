// The greedy search without gap costs of its own: a mismatch and a gapped letter cost the same.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <tuple>
#include <utility>
#include <vector>

#include "search_core/engine/instructions.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/extend/greedy/rows.h"
#include "search_core/extend/greedy/runs.h"

namespace quorl {

// Lives as long as the workspace. A score-only search goes round in two rows.
struct GreedyLinearMemory {
  CellPool<int32_t> offsets;
  std::vector<GreedyRow<int32_t>> rows;
  std::vector<int32_t> max_score;
  ReachedBases bases1, bases2;
};

// The plain form of follow_row_avx512.
template <class Pair>
GreedyFront follow_row(const GreedyStep& step, const Pair& pair) {
  GreedyFront front = {step.count, -1, false, 0, 0, 0, 0, 0, 0, 0};
  for (int32_t i = 0; i < step.count; ++i) {
    int32_t offset2 =
        std::max(step.previous[i - 1], std::max(step.previous[i], step.previous[i + 1]) + 1);
    int32_t offset1 = offset2 + step.diagonal + i;
    if (offset2 < 0 || offset1 + offset2 < step.least_sum) {
      step.offsets[i] = kUnreachable;
      continue;
    }
    const int32_t run = pair.exact_run(offset1, offset2);
    if (run > front.run) std::tie(front.run, front.run_at) = std::pair(run, i);
    offset1 += run;
    offset2 += run;
    step.offsets[i] = offset2;
    if (front.last < 0) front.first = i;
    front.last = i;
    front.has_end |= offset1 == pair.len1 || offset2 == pair.len2;
    front.most1 = std::max(front.most1, offset1);
    front.most2 = std::max(front.most2, offset2);
    front.longest_rest =
        std::max(front.longest_rest, std::min(pair.len1 - offset1, pair.len2 - offset2));
    if (offset1 + offset2 > front.sum) {
      std::tie(front.sum, front.sum_at) = std::pair(offset1 + offset2, i);
    }
  }
  return front;
}

// Follows the paths of one row after the other, side by side while there are no letters but the
// four bases.
template <class Pair>
class LinearPaths {
 public:
  LinearPaths(const Pair& pair, int32_t first_run, GreedyLinearMemory* memory)
      : pair_(pair),
        memory_(*memory),
        most1_(first_run),
        most2_(first_run),
        in_vectors_(usable_instructions >= Instructions::kAvx512) {
    memory_.bases1.clear();
    memory_.bases2.clear();
  }

  GreedyFront follow(const GreedyRow<int32_t>& previous, const GreedyRow<int32_t>& row,
                     int32_t origin, int32_t least_sum) {
    const GreedyStep step = {&previous[row.lower], &row[row.lower], row.upper - row.lower + 1,
                             row.lower - origin,   least_sum,       pair_.len1,
                             pair_.len2,           &pair_,          exact_run};
    const GreedyFront front = follow(step);
    most1_ = std::max(most1_, front.most1);
    most2_ = std::max(most2_, front.most2);
    return front;
  }

 private:
  GreedyFront follow(const GreedyStep& step) {
#ifdef __x86_64__
    if (can_use_vectors()) {
      return follow_row_avx512(step, memory_.bases1.bytes(), memory_.bases2.bytes());
    }
#endif
    return follow_row(step, pair_);
  }
  static int32_t exact_run(const void* pair, int32_t offset1, int32_t offset2) {
    return static_cast<const Pair*>(pair)->exact_run(offset1, offset2);
  }
  // A row's offsets are at most one larger than those before.
  bool can_use_vectors() {
    in_vectors_ = in_vectors_ &&
                  memory_.bases1.reach(most1_ + 1 + kMostAtOnce, pair_.len1,
                                       [this](int32_t i) { return pair_.eight_of_first(i); }) &&
                  memory_.bases2.reach(most2_ + 1 + kMostAtOnce, pair_.len2,
                                       [this](int32_t j) { return pair_.eight_of_second(j); });
    return in_vectors_;
  }

  const Pair& pair_;
  GreedyLinearMemory& memory_;
  int32_t most1_, most2_;  // the furthest offsets of all paths
  bool in_vectors_;
};

template <class Pair>
GreedyPart align_linear(const Pair& pair, const PathCosts& costs, int32_t first_run,
                        int32_t* extent1, int32_t* extent2, GreedyLinearMemory* memory,
                        GapPrelimEditBlock* edit_block, GreedySeed* seed) {
  const int32_t max_dist = most_differences(pair.len2);
  const int32_t origin = max_dist + 2;
  const int32_t difference_cost = costs.match + costs.mismatch;
  RowScores scores(memory->max_score, costs, difference_cost, difference_cost,
                   {0, origin, first_run, first_run});

  // A row has room for the two diagonals on either side that the next one marks. Without a
  // traceback two rows take turns.
  memory->offsets.reset();
  std::vector<GreedyRow<int32_t>>& rows = memory->rows;
  rows.clear();
  const auto add_row = [&](int32_t lower, int32_t upper) -> GreedyRow<int32_t>& {
    GreedyRow<int32_t> row{nullptr, lower - 2, lower, upper};
    if (edit_block) {
      row.cells = memory->offsets.take(static_cast<size_t>(upper - lower + 5));
    } else {
      row.cells = rows.size() < 2 ? memory->offsets.take(static_cast<size_t>(2 * max_dist + 8))
                                  : rows[rows.size() - 2].cells;
    }
    return rows.emplace_back(row);
  };
  add_row(origin, origin)[origin] = first_run;

  int32_t lower = origin - 1;
  int32_t upper = origin + 1;
  bool end1_reached = false;
  bool end2_reached = false;
  LinearPaths paths(pair, first_run, memory);
  int32_t d = 1;
  for (; d <= max_dist && !pair.is_cut_off(); ++d) {
    const GreedyRow<int32_t> row = add_row(lower, upper);
    const GreedyRow<int32_t>& previous = rows[static_cast<size_t>(d) - 1];
    for (const int32_t k : {lower - 1, lower, upper, upper + 1}) previous[k] = kUnreachable;
    const GreedyFront front = paths.follow(previous, row, origin, scores.least_sum(d));
    const auto end_of = [&](int32_t k) { return GreedyBest{d, k, row[k] + k - origin, row[k]}; };
    scores.end_row(front.sum > 0 ? end_of(row.lower + front.sum_at) : GreedyBest{d, 0, 0, 0});
    if (front.run > seed->length) {
      const GreedyBest end = end_of(row.lower + front.run_at);
      *seed = {end.extent1 - front.run, end.extent2 - front.run, front.run};
    }
    if (front.last >= 0) upper = row.lower + front.last;
    lower = row.lower + front.first;
    for (int32_t k = lower; front.has_end && k <= row.lower + front.last; ++k) {
      if (row[k] == kUnreachable) {
        lower += k == lower;
        continue;
      }
      upper = k;
      if (row[k] == pair.len2) {
        lower = k + 1;
        end2_reached = true;
      }
      if (row[k] + k - origin == pair.len1) {
        upper = k - 1;
        end1_reached = true;
      }
    }
    if (upper < lower) break;
    if (!end2_reached) --lower;
    if (!end1_reached) ++upper;
    const int32_t most_letters =
        std::min(2 * pair.len1 - (lower - origin), 2 * pair.len2 + (upper - origin));
    if (!scores.may_improve(d + 1, most_letters) &&
        (edit_block || front.longest_rest <= seed->length)) {
      break;
    }
  }
  const GreedyBest& best = scores.best();
  *extent1 = best.extent1;
  *extent2 = best.extent2;
  if (!edit_block || pair.is_cut_off()) return {best.distance, false};

  const bool goes_on = d > kMostDifferences && best.distance > kMostDifferences / 2;
  const int32_t end = best.distance - (goes_on ? kSearchedAgain : 0);
  int32_t k = best.diagonal;
  int32_t offset = best.extent2;
  for (d = best.distance; d > 0; --d) {
    if (goes_on && d == end) {
      GapPrelimEditBlockReset(edit_block);
      *extent1 = offset + k - origin;
      *extent2 = offset;
    }
    const GreedyRow<int32_t>& previous = rows[static_cast<size_t>(d) - 1];
    const int32_t before = previous[k - 1];
    const int32_t same = previous[k];
    const int32_t after = previous[k + 1];
    if (before > std::max(same, after)) {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - before);
      GapPrelimEditBlockAdd(edit_block, OpIns, 1);
      offset = before;
      --k;
    } else if (after >= same) {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - after - 1);
      GapPrelimEditBlockAdd(edit_block, OpDel, 1);
      offset = after;
      ++k;
    } else {
      GapPrelimEditBlockAdd(edit_block, OpSub, offset - same);
      offset = same;
    }
  }
  GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
  return {end, goes_on};
}

}  // namespace quorl

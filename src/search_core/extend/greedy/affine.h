// The greedy search with gap costs.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <numeric>
#include <vector>

#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/extend/greedy/rows.h"
#include "search_core/extend/greedy/runs.h"

namespace quorl {

// How far a path with gap costs leads on one diagonal, as offsets in the second sequence.
struct GreedyOffsetCell {
  int32_t ins;    // ending with a letter of the first sequence against a gap
  int32_t match;  // ending with a pair
  int32_t del;    // ending with a letter of the second sequence against a gap
};
constexpr GreedyOffsetCell kUnreachableCell{kUnreachable, kUnreachable, kUnreachable};

// The same for all diagonals that can be reached, and some beside them: unreachable ones need no
// test.
struct WideRow {
  // Four diagonals at a time.
  using Lanes [[gnu::vector_size(16)]] = int32_t;
  static constexpr int32_t kLanes = 4;
  static constexpr Lanes kNone = {kUnreachable, kUnreachable, kUnreachable, kUnreachable};
  static Lanes most(Lanes a, Lanes b) { return a > b ? a : b; }

  static constexpr int32_t kMiddle = kMostDifferences + 2 * kLanes;

  struct Offsets {  // by diagonal
    std::array<int32_t, 2 * kMiddle> of;

    Lanes from(int32_t diagonal) const {
      Lanes lanes;
      std::memcpy(&lanes, &of[diagonal], sizeof lanes);
      return lanes;
    }
    void set(int32_t diagonal, Lanes lanes) { std::memcpy(&of[diagonal], &lanes, sizeof lanes); }
  };
  Offsets ins, match, del;

  WideRow() { clear(0, 2 * kMiddle - kLanes); }
  // Also clears the next diagonals up to a multiple of kLanes.
  void clear(int32_t first, int32_t last) {
    for (int32_t k = first; k <= last; k += kLanes) {
      ins.set(k, kNone);
      match.set(k, kNone);
      del.set(k, kNone);
    }
  }
  GreedyOffsetCell cell(int32_t diagonal) const {
    return {ins.of[diagonal], match.of[diagonal], del.of[diagonal]};
  }
};

// Lives as long as the workspace. A score-only search goes round in a few rows.
struct GreedyAffineMemory {
  CellPool<GreedyOffsetCell> offsets;
  std::vector<GreedyRow<GreedyOffsetCell>> rows;
  // The last ones, in turn, made when they are needed; all cleared between two searches.
  std::vector<std::unique_ptr<WideRow>> wide_rows;
  WideRow empty_row;
  std::vector<int32_t> max_score;
};

template <class Pair>
int32_t follow_run(const Pair& pair, int32_t offset1, int32_t offset2, GreedySeed* seed) {
  const int32_t run = pair.exact_run(offset1, offset2);
  if (run > seed->length) *seed = {offset1, offset2, run};
  return run;
}

// Rows count cost, in units of the greatest common divisor of all costs.
template <class Pair>
class AffineGreedyAligner {
 public:
  AffineGreedyAligner(const Pair& pair, const PathCosts& costs, GreedyAffineMemory* memory)
      : pair_(pair), costs_(costs), memory_(*memory), rows_(memory->rows) {
    mismatch_ = costs.match + costs.mismatch;
    gap_open_ = costs.gap_open;
    gap_extend_ = costs.half_match() + costs.gap_extend;
    unit_ = std::gcd(mismatch_, std::gcd(gap_open_, gap_extend_));
    mismatch_ /= unit_;
    gap_open_ /= unit_;
    gap_extend_ /= unit_;
    gap_first_ = gap_open_ + gap_extend_;
    max_penalty_ = std::max(mismatch_, gap_first_);
    last_distance_ = gap_extend_ * most_differences(pair.len2);
  }

  GreedyPart run(int32_t first_run, int32_t* extent1, int32_t* extent2,
                 GapPrelimEditBlock* edit_block, GreedySeed* seed) {
    RowScores scores(memory_.max_score, costs_, unit_, unit_, {0, kStart, first_run, first_run});
    memory_.offsets.reset();
    const size_t wide_rows =
        std::bit_ceil(static_cast<size_t>(std::min(max_penalty_, last_distance_)) + 1);
    if (memory_.wide_rows.size() < wide_rows) memory_.wide_rows.resize(wide_rows);
    rows_.assign(static_cast<size_t>(max_penalty_), {});  // rows before the first are empty
    rows_.push_back({nullptr, kStart, kStart, kStart});
    wide_row(0).match.of[kStart] = first_run;
    if (edit_block) keep(0);

    int32_t lowest = INT32_MIN;  // where the sequences end, for all later rows
    int32_t highest = INT32_MAX;
    int32_t last_filled = 0;
    int32_t last_open = 0;      // with a path that a longer run than the seed may follow
    int32_t leftmost = kStart;  // of all diagonals
    int32_t rightmost = kStart;
    for (int32_t d = 1;
         d <= last_distance_ && d - last_filled <= max_penalty_ && !pair_.is_cut_off(); ++d) {
      const Row& opened = row_at(d - gap_first_);
      const Row& extended = row_at(d - gap_extend_);
      const Row& substituted = row_at(d - mismatch_);
      const int32_t first =
          std::max(lowest, std::min(std::min(opened.lower, extended.lower) - 1, substituted.lower));
      const int32_t last = std::min(
          highest, std::max(std::max(opened.upper, extended.upper) + 1, substituted.upper));
      forget(d - static_cast<int32_t>(memory_.wide_rows.size()));
      if (first > last) {
        rows_.push_back({});
        scores.add_empty_row();
        continue;
      }
      WideRow& row = wide_row(d);
      step(d, first, last, scores.least_sum(d), &row);

      Row range = {nullptr, first, first, first - 1};
      GreedyBest furthest = {d, 0, 0, 0};
      for (int32_t k = first; k <= last; ++k) {
        int32_t offset2 = row.match.of[k];
        if (offset2 == kUnreachable) {
          range.lower += k == range.lower;
          continue;
        }
        int32_t offset1 = offset2 + k - kStart;
        const int32_t run = follow_run(pair_, offset1, offset2, seed);
        offset1 += run;
        offset2 += run;
        row.match.of[k] = offset2;
        if (offset1 + offset2 > furthest.letters()) furthest = {d, k, offset1, offset2};
        if (std::min(pair_.len1 - offset1, pair_.len2 - offset2) > seed->length) last_open = d;
        range.upper = k;
        if (offset1 == pair_.len1) highest = k - 1;
        if (offset2 == pair_.len2) {
          range.lower = k;
          lowest = k + 1;
        }
      }
      scores.end_row(furthest);
      if (range.empty()) {
        row.clear(first, last);
        rows_.push_back({});
      } else {
        const int32_t dropped = (range.lower - first + kLanes - 1) / kLanes * kLanes;
        row.clear(range.lower - dropped, range.lower - 1);
        row.clear(range.upper + 1, last + kLanes - 1);
        rows_.push_back(range);
        last_filled = d;
        if (edit_block) keep(d);
        leftmost = std::min(leftmost, range.lower);
        rightmost = std::max(rightmost, range.upper);
      }

      // Each gapped letter costs more than the half match that the next diagonal may give.
      const int32_t most_letters = std::min(2 * pair_.len1 - (leftmost - 1 - kStart),
                                            2 * pair_.len2 + (rightmost + 1 - kStart));
      if (!scores.may_improve(d + 1, most_letters) &&
          (edit_block || d - last_open >= max_penalty_)) {
        break;
      }
    }
    const auto count = static_cast<int32_t>(rows_.size()) - max_penalty_;
    for (int32_t d = count - static_cast<int32_t>(memory_.wide_rows.size()); d < count; ++d) {
      forget(d);
    }

    GreedyBest end = scores.best();
    const bool goes_on = edit_block && last_distance_ == gap_extend_ * kMostDifferences &&
                         count > last_distance_ && end.distance > last_distance_ / 2;
    if (edit_block) {
      end = trace_back(end, goes_on ? gap_extend_ * kSearchedAgain : 0, edit_block);
      GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
    }
    *extent1 = end.extent1;
    *extent2 = end.extent2;
    return {scores.score_at(end), goes_on};
  }

 private:
  using Lanes = WideRow::Lanes;
  static constexpr int32_t kLanes = WideRow::kLanes;
  static constexpr int32_t kStart = WideRow::kMiddle;  // the diagonal of the start point
  using Row = GreedyRow<GreedyOffsetCell>;

  Row& row_at(int32_t d) { return rows_[static_cast<size_t>(d + max_penalty_)]; }
  bool has(int32_t d, int32_t k) { return row_at(d).lower <= k && k <= row_at(d).upper; }
  GreedyOffsetCell at(int32_t d, int32_t k) { return has(d, k) ? row_at(d)[k] : kUnreachableCell; }

  WideRow& wide_row(int32_t d) {
    auto& row = memory_.wide_rows[static_cast<size_t>(d) & (memory_.wide_rows.size() - 1)];
    if (!row) row = std::make_unique<WideRow>();
    return *row;
  }
  const WideRow& source(int32_t d) { return row_at(d).empty() ? memory_.empty_row : wide_row(d); }
  void forget(int32_t d) {
    if (d >= 0 && !row_at(d).empty()) wide_row(d).clear(row_at(d).lower, row_at(d).upper);
  }
  // For the traceback.
  void keep(int32_t d) {
    Row& row = row_at(d);
    const WideRow& wide = wide_row(d);
    row.cells = memory_.offsets.take(static_cast<size_t>(row.upper - row.lower + 1));
    row.first = row.lower;
    for (int32_t k = row.lower; k <= row.upper; ++k) row[k] = wide.cell(k);
  }

  // Where the paths of a row begin, before the runs that follow. Those that have fallen too low
  // count as unreachable, but gaps may go on there.
  void step(int32_t d, int32_t first, int32_t last, int32_t least_sum, WideRow* row) {
    const WideRow& opened = source(d - gap_first_);
    const WideRow& extended = source(d - gap_extend_);
    const WideRow& substituted = source(d - mismatch_);
    for (int32_t k = first; k <= last; k += kLanes) {
      const Lanes ins = WideRow::most(opened.match.from(k - 1), extended.ins.from(k - 1));
      Lanes del = WideRow::most(opened.match.from(k + 1), extended.del.from(k + 1));
      del -= del != WideRow::kNone;  // true is -1
      const Lanes offset2 = WideRow::most(WideRow::most(del, ins), substituted.match.from(k) + 1);
      const Lanes sum = 2 * offset2 + (Lanes{0, 1, 2, 3} + (k - kStart));
      row->ins.set(k, ins);
      row->del.set(k, del);
      row->match.set(k, ((offset2 >= 0) & (sum >= least_sum)) ? offset2 : WideRow::kNone);
    }
  }

  // Leaves out the last rows, up to the next one with a pair of letters: no gap may go on behind
  // the end. Gives that end.
  GreedyBest trace_back(const GreedyBest& best, int32_t left_out, GapPrelimEditBlock* edit_block) {
    GreedyBest end = best;
    int32_t d = best.distance;
    int32_t k = best.diagonal;
    int32_t offset = best.extent2;
    int32_t state = OpSub;
    while (d > 0) {
      if (state == OpSub) {
        const int32_t row = d;
        const GreedyOffsetCell cell = at(d, k);
        int32_t before;
        if (has(d - mismatch_, k) && at(d - mismatch_, k).match >= std::max(cell.ins, cell.del)) {
          d -= mismatch_;
          before = at(d, k).match;
        } else if (cell.del < cell.ins) {
          state = OpIns;
          before = cell.ins;
        } else {
          state = OpDel;
          before = cell.del;
        }
        if (left_out > 0 && row <= best.distance - left_out && before < offset) {
          left_out = 0;
          GapPrelimEditBlockReset(edit_block);
          end = {row, k, offset + k - kStart, offset};
        }
        GapPrelimEditBlockAdd(edit_block, OpSub, offset - before);
        offset = before;
        continue;
      }
      GapPrelimEditBlockAdd(edit_block, state, 1);
      k += state == OpIns ? -1 : 1;
      if (state == OpDel) --offset;
      const GreedyOffsetCell extended = at(d - gap_extend_, k);
      const int32_t gap = state == OpIns ? extended.ins : extended.del;
      if (!has(d - gap_first_, k) || gap >= at(d - gap_first_, k).match) {
        d -= gap_extend_;
      } else {
        d -= gap_first_;
        state = OpSub;
      }
    }
    return end;
  }

  const Pair& pair_;
  const PathCosts& costs_;
  GreedyAffineMemory& memory_;
  std::vector<GreedyRow<GreedyOffsetCell>>& rows_;
  int32_t mismatch_, gap_open_, gap_extend_, gap_first_;  // in units
  int32_t unit_;
  int32_t max_penalty_;
  int32_t last_distance_;
};

}  // namespace quorl

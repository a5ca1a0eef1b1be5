#include "search_core/composition/local_score.h"

#include <algorithm>
#include <cstring>

namespace quorl {
namespace {

// A pass over the rectangle between a corner and the far ends of both sequences. Backward, the
// corner is the end of an alignment whose start is sought, and the pass ends when `wanted` is
// reached. Of cells with equal scores the one that is met first counts, row by row.
struct Pass {
  const LocalAlignmentProblem& problem;
  bool backward;
  LocalScore corner;
  int32_t wanted;

  int32_t row_count() const { return backward ? corner.query_position + 1 : problem.query_length; }
  int32_t column_count() const {
    return backward ? corner.subject_position + 1 : problem.subject_length;
  }
  int32_t query_position(int32_t row) const { return backward ? corner.query_position - row : row; }
  int32_t subject_position(int32_t column) const {
    return backward ? corner.subject_position - column : column;
  }
  const int32_t* scores(int32_t row) const {
    const int32_t position = query_position(row);
    return problem.matrix[problem.position_based ? position : problem.query[position]];
  }
};

bool is_forbidden(const std::vector<Quorl_ForbiddenRanges::Range>& ranges, int32_t position) {
  return std::ranges::any_of(
      ranges, [&](const auto& r) { return r.first <= position && position <= r.last; });
}

LocalScore scan_with_forbidden(const Pass& pass, const Quorl_ForbiddenRanges& forbidden,
                               LocalScoreWorkspace* workspace) {
  const int32_t gap_open = pass.problem.gap_open;
  const int32_t gap_extend = pass.problem.gap_extend;
  const int32_t gap_first = gap_open + gap_extend;
  const int32_t column_count = pass.column_count();
  workspace->columns.assign(column_count, {0, -gap_open});
  LocalScore best;
  for (int32_t row = 0; row < pass.row_count(); ++row) {
    const int32_t* scores = pass.scores(row);
    const int32_t query_position = pass.query_position(row);
    const auto& ranges = forbidden.at(query_position);
    int32_t diagonal = 0;
    int32_t gap = -gap_open;
    int32_t previous = 0;
    for (int32_t j = 0; j < column_count; ++j) {
      LocalScoreWorkspace::Column& column = workspace->columns[j];
      const int32_t subject_position = pass.subject_position(j);
      gap = std::max(gap - gap_extend, previous - gap_first);
      column.gap = std::max(column.gap - gap_extend, column.best - gap_first);
      const int32_t paired = is_forbidden(ranges, subject_position)
                                 ? kScoreMin
                                 : diagonal + scores[pass.problem.subject[subject_position]];
      const int32_t score = std::max({0, paired, gap, column.gap});
      diagonal = column.best;
      column.best = previous = score;
      if (score > best.score) {
        best = {score, query_position, subject_position};
        if (pass.backward && score >= pass.wanted) return best;
      }
    }
  }
  return best;
}

constexpr int32_t kLanes = 8;
typedef int32_t Lanes __attribute__((vector_size(4 * kLanes)));

// The same without forbidden cells, eight rows at a time: each lane follows one column behind the
// lane of the row above, so that all it needs was computed one and two steps ago.
__attribute__((always_inline)) inline LocalScore scan_strips(const Pass& pass,
                                                             LocalScoreWorkspace* workspace) {
  constexpr int32_t kOutside = -(1 << 29);  // no pair: only gaps, which never set a new best score
  const int32_t gap_extend = pass.problem.gap_extend;
  const int32_t gap_first = pass.problem.gap_open + gap_extend;
  const int32_t column_count = pass.column_count();
  const int32_t steps = column_count + kLanes - 1;
  const Lanes zero = {};

  workspace->columns.assign(steps, {0, -pass.problem.gap_open});
  workspace->pair_scores.assign(steps * kLanes, kOutside);
  LocalScoreWorkspace::Column* columns = workspace->columns.data();
  int32_t* pair_scores = workspace->pair_scores.data();

  LocalScore best;
  for (int32_t first_row = 0; first_row < pass.row_count(); first_row += kLanes) {
    for (int32_t lane = 0; lane < kLanes; ++lane) {
      const bool is_row = first_row + lane < pass.row_count();
      const int32_t* scores = is_row ? pass.scores(first_row + lane) : nullptr;
      int32_t* to = pair_scores + lane * kLanes + lane;
      for (int32_t j = 0; j < column_count; ++j, to += kLanes) {
        *to = is_row ? scores[pass.problem.subject[pass.subject_position(j)]] : kOutside;
      }
    }

    Lanes score = zero;
    Lanes gap = zero - pass.problem.gap_open;  // along the subject
    Lanes column_gap = gap;                    // along the query
    Lanes diagonal = zero;
    Lanes lane_best = zero + best.score;
    Lanes lane_step = zero;
    for (int32_t step = 0; step < steps; ++step) {
      const Lanes above_last = zero + columns[step].best;
      const Lanes above_last_gap = zero + columns[step].gap;
      const Lanes above = __builtin_shufflevector(above_last, score, 0, 8, 9, 10, 11, 12, 13, 14);
      column_gap =
          __builtin_shufflevector(above_last_gap, column_gap, 0, 8, 9, 10, 11, 12, 13, 14) -
          gap_extend;
      const Lanes column_gap_opened = above - gap_first;
      column_gap = column_gap > column_gap_opened ? column_gap : column_gap_opened;
      const Lanes gap_opened = score - gap_first;
      gap -= gap_extend;
      gap = gap > gap_opened ? gap : gap_opened;

      Lanes paired;
      std::memcpy(&paired, pair_scores + step * kLanes, sizeof paired);
      paired += diagonal;
      diagonal = above;
      score = paired > zero ? paired : zero;
      score = score > gap ? score : gap;
      score = score > column_gap ? score : column_gap;
      const Lanes is_better = score > lane_best;
      lane_best = is_better ? score : lane_best;
      lane_step = is_better ? zero + step : lane_step;
      if (step >= kLanes - 1) {
        columns[step - kLanes + 1] = {score[kLanes - 1], column_gap[kLanes - 1]};
      }
    }
    for (int32_t lane = 0; lane < kLanes; ++lane) {
      if (lane_best[lane] <= best.score) continue;
      best = {lane_best[lane], pass.query_position(first_row + lane),
              pass.subject_position(lane_step[lane] - lane)};
      if (pass.backward && best.score >= pass.wanted) return best;
    }
  }
  return best;
}

#ifdef __x86_64__
__attribute__((target("avx2"))) LocalScore scan_strips_avx2(const Pass& pass,
                                                            LocalScoreWorkspace* workspace) {
  return scan_strips(pass, workspace);
}
#endif

LocalScore scan(const Pass& pass, const Quorl_ForbiddenRanges& forbidden,
                LocalScoreWorkspace* workspace) {
  if (!forbidden.empty()) return scan_with_forbidden(pass, forbidden, workspace);
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx2")) return scan_strips_avx2(pass, workspace);
#endif
  return scan_strips(pass, workspace);
}

}  // namespace

void Quorl_ForbiddenRanges::clear() {
  if (!empty_) {
    for (auto& ranges : ranges_) ranges.clear();
  }
  empty_ = true;
}

void Quorl_ForbiddenRanges::push(int32_t query_start, int32_t query_end, int32_t subject_start,
                                 int32_t subject_end) {
  empty_ = false;
  if (std::ssize(ranges_) < query_end) ranges_.resize(query_end);
  for (int32_t i = query_start; i < query_end; ++i) {
    ranges_[i].push_back({subject_start, subject_end});
  }
}

const std::vector<Quorl_ForbiddenRanges::Range>& Quorl_ForbiddenRanges::at(
    int32_t query_position) const {
  static const std::vector<Range> none;
  return query_position < std::ssize(ranges_) ? ranges_[query_position] : none;
}

LocalScore Quorl_SmithWatermanScoreOnly(const LocalAlignmentProblem& problem,
                                        const Quorl_ForbiddenRanges& forbidden,
                                        LocalScoreWorkspace* workspace) {
  return scan({problem, false, {}, 0}, forbidden, workspace);
}

LocalScore Quorl_SmithWatermanFindStart(const LocalAlignmentProblem& problem, const LocalScore& end,
                                        const Quorl_ForbiddenRanges& forbidden,
                                        LocalScoreWorkspace* workspace) {
  return scan({problem, true, end, end.score}, forbidden, workspace);
}

}  // namespace quorl

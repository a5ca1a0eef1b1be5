#include "search_core/composition/local_score.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {
namespace {

// A pass over the rectangle between a corner and the far ends of both sequences. Backward, the
// corner is the end of an alignment whose start is sought, and the pass ends when `wanted` is
// reached. Of cells with equal scores the one that is met first counts, row by row.
struct Pass {
  const LocalAlignmentProblem& problem;
  const Quorl_ForbiddenRanges& forbidden;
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
  int32_t column(int32_t subject_position) const {
    return backward ? corner.subject_position - subject_position : subject_position;
  }
  const int32_t* scores(int32_t row) const {
    const int32_t position = query_position(row);
    return problem.matrix[problem.position_based ? position : problem.query[position]];
  }
};

using EightLanes = int32_t __attribute__((vector_size(32)));
using SixteenLanes = int32_t __attribute__((vector_size(64)));
template <class Lanes>
constexpr int32_t kLanesOf = sizeof(Lanes) / sizeof(int32_t);

// Each lane becomes that of the row above; the first one takes that of `last`.
template <class Lanes, int32_t... kLane>
[[gnu::always_inline]] inline void move_down(const Lanes& last, Lanes* lanes,
                                             std::integer_sequence<int32_t, kLane...>) {
  constexpr int32_t kLanes = kLanesOf<Lanes>;
  *lanes = __builtin_shufflevector(last, *lanes, (kLane == 0 ? 0 : kLanes + kLane - 1)...);
}
// Holds the lanes whose numbers have the bit kSteps back by so many steps.
template <int32_t kSteps, class Lanes, int32_t... kLane>
[[gnu::always_inline]] inline void hold_back(int32_t step, Lanes* lanes, Lanes* earlier,
                                             std::integer_sequence<int32_t, kLane...>) {
  constexpr int32_t kLanes = kLanesOf<Lanes>;
  Lanes& before = earlier[kSteps - 1 + step % kSteps];
  const Lanes now = *lanes;
  *lanes = __builtin_shufflevector(now, before, (kLane & kSteps ? kLanes + kLane : kLane)...);
  before = now;
}

constexpr int32_t kOutside = -(1 << 29);  // no pair: only gaps, which never set a new best score

// The scores of pairing a row for each lane with the columns. A step holds one for each lane, which
// is as many columns behind as its number.
template <class Lanes>
__attribute__((always_inline)) inline void fill_pair_scores(const Pass& pass, int32_t first_row,
                                                            int32_t* pair_scores) {
  constexpr int32_t kLanes = kLanesOf<Lanes>;
  alignas(64) int32_t of_letter[kAminoAcidCodes][kLanes];
  // Profiles of older databases don't know all letters.
  const int letters =
      static_cast<int>(std::min<size_t>(pass.problem.matrix.stride, kAminoAcidCodes));
  const int32_t row_count = std::min(kLanes, pass.row_count() - first_row);
  for (int32_t lane = 0; lane < kLanes; ++lane) {
    const int32_t* scores = lane < row_count ? pass.scores(first_row + lane) : nullptr;
    for (int letter = 0; letter < letters; ++letter) {
      of_letter[letter][lane] = scores ? scores[letter] : kOutside;
    }
    for (int letter = letters; letter < kAminoAcidCodes; ++letter) {
      of_letter[letter][lane] = kOutside;
    }
  }

  // Lanes are held back by one, two, four and eight steps, as the bits of their numbers say.
  constexpr auto kNumbers = std::make_integer_sequence<int32_t, kLanes>();
  const int32_t column_count = pass.column_count();
  const Lanes outside = Lanes{} + kOutside;
  Lanes earlier[kLanes - 1];  // 1 + 2 + 4 + 8
  std::ranges::fill(earlier, outside);
  for (int32_t step = 0; step < column_count + kLanes - 1; ++step) {
    Lanes scores = outside;
    if (step < column_count) {
      std::memcpy(&scores, of_letter[pass.problem.subject[pass.subject_position(step)]],
                  sizeof scores);
    }
    hold_back<1>(step, &scores, earlier, kNumbers);
    hold_back<2>(step, &scores, earlier, kNumbers);
    hold_back<4>(step, &scores, earlier, kNumbers);
    if constexpr (kLanes > 8) hold_back<8>(step, &scores, earlier, kNumbers);
    std::memcpy(pair_scores + step * kLanes, &scores, sizeof scores);
  }

  for (int32_t lane = 0; lane < row_count; ++lane) {
    for (const auto& range : pass.forbidden.at(pass.query_position(first_row + lane))) {
      const auto [from, to] = std::minmax({pass.column(range.first), pass.column(range.last)});
      for (int32_t j = std::max(from, 0); j <= std::min(to, column_count - 1); ++j) {
        pair_scores[(j + lane) * kLanes + lane] = kOutside;
      }
    }
  }
}

// A row for each lane at a time. A lane follows one column behind that of the row above, so that
// all it needs was computed one and two steps ago.
template <class Lanes>
__attribute__((always_inline)) inline LocalScore scan_strips(const Pass& pass,
                                                             LocalScoreWorkspace* workspace) {
  constexpr int32_t kLanes = kLanesOf<Lanes>;
  constexpr auto kNumbers = std::make_integer_sequence<int32_t, kLanes>();
  const int32_t gap_extend = pass.problem.gap_extend;
  const int32_t gap_first = pass.problem.gap_open + gap_extend;
  const int32_t column_count = pass.column_count();
  const int32_t steps = column_count + kLanes - 1;
  const Lanes zero = {};

  workspace->columns.assign(steps, {0, -pass.problem.gap_open});
  workspace->pair_scores.resize(steps * kLanes);
  LocalScoreWorkspace::Column* columns = workspace->columns.data();
  int32_t* pair_scores = workspace->pair_scores.data();

  LocalScore best;
  for (int32_t first_row = 0; first_row < pass.row_count(); first_row += kLanes) {
    fill_pair_scores<Lanes>(pass, first_row, pair_scores);

    Lanes score = zero;
    Lanes gap = zero - pass.problem.gap_open;  // along the subject
    Lanes column_gap = gap;                    // along the query
    Lanes diagonal = zero;
    Lanes lane_best = zero + best.score;
    Lanes lane_step = zero;
    for (int32_t step = 0; step < steps; ++step) {
      const Lanes above_last = zero + columns[step].best;
      const Lanes above_last_gap = zero + columns[step].gap;
      Lanes above = score;
      move_down(above_last, &above, kNumbers);
      move_down(above_last_gap, &column_gap, kNumbers);
      column_gap -= gap_extend;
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
  return scan_strips<EightLanes>(pass, workspace);
}
__attribute__((target("avx512f,avx512bw,avx512vl"))) LocalScore scan_strips_avx512(
    const Pass& pass, LocalScoreWorkspace* workspace) {
  return scan_strips<SixteenLanes>(pass, workspace);
}
#endif

LocalScore scan(const Pass& pass, LocalScoreWorkspace* workspace) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) return scan_strips_avx512(pass, workspace);
  if (usable_instructions >= Instructions::kAvx2) return scan_strips_avx2(pass, workspace);
#endif
  return scan_strips<EightLanes>(pass, workspace);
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
  return scan({problem, forbidden, false, {}, 0}, workspace);
}

LocalScore Quorl_SmithWatermanFindStart(const LocalAlignmentProblem& problem, const LocalScore& end,
                                        const Quorl_ForbiddenRanges& forbidden,
                                        LocalScoreWorkspace* workspace) {
  return scan({problem, forbidden, true, end, end.score}, workspace);
}

}  // namespace quorl

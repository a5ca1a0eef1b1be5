// Letters of both sequences that an alignment has or may use. Where two alignments want the same
// ones the better one gets them, and the other one may have more before or behind them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace quorl {

// The pair that an alignment grows from.
struct StartPoint {
  int32_t query, subject;
};

// Ends are exclusive.
struct AlignedArea {
  int32_t query_begin, query_end;
  int32_t subject_begin, subject_end;

  bool contains(const StartPoint& at) const {
    return query_begin <= at.query && at.query < query_end && subject_begin <= at.subject &&
           at.subject < subject_end;
  }
  AlignedArea common_with(const AlignedArea& other) const {
    return {std::max(query_begin, other.query_begin), std::min(query_end, other.query_end),
            std::max(subject_begin, other.subject_begin), std::min(subject_end, other.subject_end)};
  }
  int32_t shorter_side() const {
    return std::min(query_end - query_begin, subject_end - subject_begin);
  }
};

// Two areas without the taken letters of the query or of the subject. No alignment in either of
// them meets one that has these letters.
using AreaChoice = std::array<AlignedArea, 2>;

// What an alignment that covered some letters of `all` leaves beside those that are taken: nothing,
// or what lies before them, behind them, or both.
inline std::vector<AreaChoice> areas_left(const AlignedArea& covered, const AlignedArea& all,
                                          const AlignedArea& taken) {
  constexpr int32_t kShortest = 5;  // that is worth another alignment
  // What lies before them in one sequence can't lie behind them in the other.
  AlignedArea up_to_end = all, from_begin = all;
  up_to_end.query_end = std::min(all.query_end, taken.query_end);
  up_to_end.subject_end = std::min(all.subject_end, taken.subject_end);
  from_begin.query_begin = std::max(all.query_begin, taken.query_begin);
  from_begin.subject_begin = std::max(all.subject_begin, taken.subject_begin);
  AreaChoice before = {up_to_end, up_to_end}, behind = {from_begin, from_begin};
  before[0].query_end = std::min(all.query_end, taken.query_begin);
  before[1].subject_end = std::min(all.subject_end, taken.subject_begin);
  behind[0].query_begin = std::max(all.query_begin, taken.query_end);
  behind[1].subject_begin = std::max(all.subject_begin, taken.subject_end);
  std::vector<AreaChoice> left;
  for (const AreaChoice& choice : {before, behind}) {
    const auto has_rest = [&](const AlignedArea& area) {
      return area.common_with(covered).shorter_side() >= kShortest;
    };
    if (std::ranges::any_of(choice, has_rest)) left.push_back(choice);
  }
  return left;
}

}  // namespace quorl

// Greedy alignment of nearly identical nucleotide sequences: for every number of differences, how
// far each diagonal can be followed. Work grows with the differences, not with the lengths.
#pragma once

#include <algorithm>
#include <cstdint>

namespace quorl {

struct GapPrelimEditBlock;
struct QUORL_GapAlignStruct;
struct QuorlGreedyAlignMem;
struct QuorlScoringParameters;

QuorlGreedyAlignMem* s_QuorlGreedyAlignMemAlloc();
QuorlGreedyAlignMem* s_QuorlGreedyAlignsFree(QuorlGreedyAlignMem* memory);
// Whether the last alignment with a traceback had more differences than one search goes through.
bool is_joined(const QuorlGreedyAlignMem& memory);

// A gap cost that no path can afford may be any number: gives a small one for it. What it has less
// is a multiple of `difference_cost`, a match and a mismatch, so that all costs keep their common
// divisor.
constexpr int32_t affordable_gap_cost(int64_t cost, int64_t difference_cost, int64_t xdrop) {
  constexpr int64_t kMostLost = 500000;  // whatever the drop: a thousand times as much is a number
  const int64_t limit = std::min(xdrop, kMostLost) + 2 * difference_cost;
  return static_cast<int32_t>(cost <= limit ? cost : limit + (cost - limit) % difference_cost);
}

// The most of one search. Where an alignment is to be shown whole, another search goes on from its
// end, which lies kSearchedAgain differences before the best one: there it doesn't matter yet which
// of the last paths wins.
inline constexpr int32_t kMostDifferences = 1000;
inline constexpr int32_t kSearchedAgain = 100;

// The longest exact run that an extension met, in letters away from its start point.
struct GreedySeed {
  int32_t start1, start2;
  int32_t length;
};

// `remainder` of a second sequence that has one base a byte. A packed one gives the base of its
// first byte that it starts with, 0 to 3.
inline constexpr int32_t kGreedyUnpacked = 4;

// An alignment in one direction from the start of both sequences, or backward from their ends.
struct GreedyProblem {
  const uint8_t* seq1;
  int32_t len1;
  const uint8_t* seq2;
  int32_t len2;
  bool reverse;
  int32_t remainder;
  int32_t xdrop;
  int32_t match_cost, mismatch_cost;  // positive, like all costs
  int32_t gap_open, gap_extend;
};

struct GreedyHalf {
  int32_t result;
  int32_t extent1, extent2;  // how many letters are aligned
  GreedySeed seed;
};

// The first form, without gap costs of their own, gives the number of differences as its result;
// the second the best score, or with both gap costs 0 what the first gives. The edit block may be
// null.
GreedyHalf QUORL_GreedyAlign(GreedyProblem problem, QuorlGreedyAlignMem* memory,
                             GapPrelimEditBlock* edit_block, bool* fence_hit);
GreedyHalf QUORL_AffineGreedyAlign(const GreedyProblem& problem, QuorlGreedyAlignMem* memory,
                                   GapPrelimEditBlock* edit_block, bool* fence_hit);

// Both directions from (q, s). The result is in the workspace.
int16_t QUORL_GreedyGappedAlignment(const uint8_t* query, const uint8_t* subject,
                                    int32_t query_length, int32_t subject_length,
                                    QUORL_GapAlignStruct* gap_align,
                                    const QuorlScoringParameters* score_params, int32_t q,
                                    int32_t s, bool subject_packed, bool with_traceback,
                                    bool* fence_hit);

}  // namespace quorl

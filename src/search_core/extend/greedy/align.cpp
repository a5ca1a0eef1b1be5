#include "search_core/extend/greedy/align.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/greedy/affine.h"
#include "search_core/extend/greedy/linear.h"
#include "search_core/extend/greedy/pair.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct QuorlGreedyAlignMem {
  GreedyLinearMemory linear;
  GreedyAffineMemory affine;
  bool is_joined = false;  // the last alignment, of several searches
};

QuorlGreedyAlignMem* s_QuorlGreedyAlignMemAlloc() { return new QuorlGreedyAlignMem; }

QuorlGreedyAlignMem* s_QuorlGreedyAlignsFree(QuorlGreedyAlignMem* memory) {
  delete memory;
  return nullptr;
}

bool is_joined(const QuorlGreedyAlignMem& memory) { return memory.is_joined; }

namespace {

template <class Pair>
GreedyPart search(const Pair& pair, const PathCosts& costs, bool affine, int32_t* extent1,
                  int32_t* extent2, QuorlGreedyAlignMem* memory, GapPrelimEditBlock* edit_block,
                  GreedySeed* seed) {
  const int32_t first_run = pair.exact_run(0, 0);
  *seed = {0, 0, first_run};
  *extent1 = *extent2 = first_run;
  if (first_run == pair.len1 || first_run == pair.len2) {
    if (edit_block) GapPrelimEditBlockAdd(edit_block, OpSub, first_run);
    return {affine ? first_run * costs.match : 0, false};
  }
  if (!affine) {
    return align_linear(pair, costs, first_run, extent1, extent2, &memory->linear, edit_block,
                        seed);
  }
  return AffineGreedyAligner(pair, costs, &memory->affine)
      .run(first_run, extent1, extent2, edit_block, seed);
}

// Only with an edit block an alignment may have more differences than one search.
template <class Pair>
GreedyHalf align(const Pair& pair, const PathCosts& costs, bool affine, QuorlGreedyAlignMem* memory,
                 GapPrelimEditBlock* edit_block) {
  GreedyHalf whole;
  GreedyPart part =
      search(pair, costs, affine, &whole.extent1, &whole.extent2, memory, edit_block, &whole.seed);
  whole.result = part.result;
  std::vector<GapPrelimEditBlock> before;  // the runs of the last part come first
  while (part.goes_on && !pair.is_cut_off()) {
    before.push_back(std::exchange(*edit_block, {}));
    int32_t further1, further2;
    GreedySeed later;
    part = search(pair.from(whole.extent1, whole.extent2), costs, affine, &further1, &further2,
                  memory, edit_block, &later);
    if (later.length > whole.seed.length) {
      whole.seed = {whole.extent1 + later.start1, whole.extent2 + later.start2, later.length};
    }
    whole.result += part.result;
    whole.extent1 += further1;
    whole.extent2 += further2;
  }
  memory->is_joined |= !before.empty();
  for (; !before.empty(); before.pop_back()) GapPrelimEditBlockAppend(edit_block, &before.back());
  return whole;
}

}  // namespace

GreedyHalf QUORL_AffineGreedyAlign(const GreedyProblem& problem, QuorlGreedyAlignMem* memory,
                                   GapPrelimEditBlock* edit_block, bool* fence_hit) {
  const bool affine = problem.gap_open != 0 || problem.gap_extend != 0;
  const int32_t match = problem.match_cost, mismatch = problem.mismatch_cost;
  const int32_t factor = match % 2 == 1 ? 2 : 1;  // so that half a match is a whole number
  const auto gap_cost = [&](int32_t cost) {
    return factor * affordable_gap_cost(cost, match + mismatch, problem.xdrop);
  };
  const PathCosts costs{factor * match, factor * mismatch, gap_cost(problem.gap_open),
                        gap_cost(problem.gap_extend), factor * problem.xdrop};
  const auto run = [&]<bool kReverse, bool kPacked>() {
    const SequencePair<kReverse, kPacked> pair{problem.seq1, problem.len1,      problem.seq2,
                                               problem.len2, problem.remainder, fence_hit};
    return align(pair, costs, affine, memory, edit_block);
  };
  const bool packed = problem.remainder != kGreedyUnpacked;
  if (problem.reverse) {
    return packed ? run.template operator()<true, true>() : run.template operator()<true, false>();
  }
  return packed ? run.template operator()<false, true>() : run.template operator()<false, false>();
}

GreedyHalf QUORL_GreedyAlign(GreedyProblem problem, QuorlGreedyAlignMem* memory,
                             GapPrelimEditBlock* edit_block, bool* fence_hit) {
  problem.gap_open = problem.gap_extend = 0;
  return QUORL_AffineGreedyAlign(problem, memory, edit_block, fence_hit);
}

int16_t QUORL_GreedyGappedAlignment(const uint8_t* query, const uint8_t* subject,
                                    int32_t query_length, int32_t subject_length,
                                    QUORL_GapAlignStruct* gap_align,
                                    const QuorlScoringParameters* score_params, int32_t q,
                                    int32_t s, bool subject_packed, bool with_traceback,
                                    bool* fence_hit) {
  GapPrelimEditBlock* right_block = nullptr;
  GapPrelimEditBlock* left_block = nullptr;
  if (with_traceback) {
    right_block = gap_align->fwd_prelim;
    left_block = gap_align->rev_prelim;
    GapPrelimEditBlockReset(right_block);
    GapPrelimEditBlockReset(left_block);
    gap_align->greedy_mem->is_joined = false;
  }
  const int32_t reward = score_params->reward;
  const int32_t penalty = score_params->penalty;
  GreedyProblem problem{.seq1 = query + q,
                        .len1 = query_length - q,
                        .seq2 = subject + (subject_packed ? s / 4 : s),
                        .len2 = subject_length - s,
                        .reverse = false,
                        .remainder = subject_packed ? s % 4 : kGreedyUnpacked,
                        .xdrop = gap_align->gap_x_dropoff,
                        .match_cost = reward,
                        .mismatch_cost = -penalty,
                        .gap_open = score_params->gap_open,
                        .gap_extend = score_params->gap_extend};
  const GreedyHalf right =
      QUORL_AffineGreedyAlign(problem, gap_align->greedy_mem, right_block, fence_hit);
  problem.seq1 = query;
  problem.len1 = q;
  problem.seq2 = subject;
  problem.len2 = s;
  problem.reverse = true;
  problem.remainder = subject_packed ? 0 : kGreedyUnpacked;
  const GreedyHalf left =
      QUORL_AffineGreedyAlign(problem, gap_align->greedy_mem, left_block, fence_hit);

  int32_t score = left.result + right.result;
  if (score_params->gap_open == 0 && score_params->gap_extend == 0) {
    const int32_t letters = left.extent1 + left.extent2 + right.extent1 + right.extent2;
    score = reward * letters / 2 - (reward - penalty) * score;
  } else if (reward % 2 == 1) {
    score /= 2;
  }
  gap_align->score = score;
  gap_align->query_start = q - left.extent1;
  gap_align->subject_start = s - left.extent2;
  gap_align->query_stop = q + right.extent1;
  gap_align->subject_stop = s + right.extent2;
  gap_align->greedy_query_seed = q;
  gap_align->greedy_subject_seed = s;
  if (with_traceback) {
    GapEditScriptDelete(gap_align->edit_script);
    gap_align->edit_script = Quorl_PrelimEditBlockToGapEditScript(left_block, right_block);
    return 0;
  }

  // The next stage starts on the same diagonal, half the longest exact run further on.
  int32_t right_shift = 0;
  int32_t left_shift = 0;
  const int32_t q_right = q + right.seed.start1;
  const int32_t s_right = s + right.seed.start2;
  if (q_right < gap_align->query_stop && s_right < gap_align->subject_stop) {
    right_shift = std::min({right.seed.length, gap_align->query_stop - q_right,
                            gap_align->subject_stop - s_right}) /
                  2;
  }
  const int32_t q_left = q - left.seed.start1;
  const int32_t s_left = s - left.seed.start2;
  if (q_left > gap_align->query_start && s_left > gap_align->subject_start) {
    left_shift = std::min({left.seed.length, q_left - gap_align->query_start,
                           s_left - gap_align->subject_start}) /
                 2;
  }
  const int32_t shift = right_shift > left_shift ? right_shift : -left_shift;
  gap_align->greedy_query_seed += shift;
  gap_align->greedy_subject_seed += shift;
  return 0;
}

}  // namespace quorl

#include "search_core/extend/greedy/align.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "search_core/engine/parameters.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/greedy/affine.h"
#include "search_core/extend/greedy/linear.h"
#include "search_core/extend/greedy/pair.h"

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
GreedyPart search(const Pair& pair, const GreedyCosts& costs, bool affine, int32_t* extent1,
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
int32_t align(const Pair& pair, const GreedyCosts& costs, bool affine, int32_t* extent1,
              int32_t* extent2, QuorlGreedyAlignMem* memory, GapPrelimEditBlock* edit_block,
              GreedySeed* seed) {
  GreedyPart part = search(pair, costs, affine, extent1, extent2, memory, edit_block, seed);
  int32_t result = part.result;
  std::vector<GapPrelimEditBlock> before;  // the runs of the last part come first
  while (part.goes_on && !pair.is_cut_off()) {
    before.push_back(std::exchange(*edit_block, {}));
    int32_t further1, further2;
    GreedySeed later;
    part = search(pair.from(*extent1, *extent2), costs, affine, &further1, &further2, memory,
                  edit_block, &later);
    if (later.length > seed->length) {
      *seed = {*extent1 + later.start1, *extent2 + later.start2, later.length};
    }
    result += part.result;
    *extent1 += further1;
    *extent2 += further2;
  }
  memory->is_joined |= !before.empty();
  for (; !before.empty(); before.pop_back()) GapPrelimEditBlockAppend(edit_block, &before.back());
  return result;
}

}  // namespace

int32_t QUORL_AffineGreedyAlign(const uint8_t* seq1, int32_t len1, const uint8_t* seq2,
                                int32_t len2, bool reverse, int32_t xdrop, int32_t match_cost,
                                int32_t mismatch_cost, int32_t gap_open, int32_t gap_extend,
                                int32_t* extent1, int32_t* extent2, QuorlGreedyAlignMem* memory,
                                GapPrelimEditBlock* edit_block, int32_t remainder, bool* fence_hit,
                                GreedySeed* seed) {
  const bool affine = gap_open != 0 || gap_extend != 0;
  const int32_t factor = match_cost % 2 == 1 ? 2 : 1;  // so that half a match is a whole number
  const auto gap_cost = [&](int32_t cost) {
    return factor * affordable_gap_cost(cost, match_cost + mismatch_cost, xdrop);
  };
  const GreedyCosts costs{factor * match_cost, factor * mismatch_cost, gap_cost(gap_open),
                          gap_cost(gap_extend), factor * xdrop};
  const auto run = [&]<bool kReverse, bool kPacked>() {
    const SequencePair<kReverse, kPacked> pair{seq1, len1, seq2, len2, remainder, fence_hit};
    return align(pair, costs, affine, extent1, extent2, memory, edit_block, seed);
  };
  const bool packed = remainder != kGreedyUnpacked;
  if (reverse) {
    return packed ? run.template operator()<true, true>() : run.template operator()<true, false>();
  }
  return packed ? run.template operator()<false, true>() : run.template operator()<false, false>();
}

int32_t QUORL_GreedyAlign(const uint8_t* seq1, int32_t len1, const uint8_t* seq2, int32_t len2,
                          bool reverse, int32_t xdrop, int32_t match_cost, int32_t mismatch_cost,
                          int32_t* extent1, int32_t* extent2, QuorlGreedyAlignMem* memory,
                          GapPrelimEditBlock* edit_block, int32_t remainder, bool* fence_hit,
                          GreedySeed* seed) {
  return QUORL_AffineGreedyAlign(seq1, len1, seq2, len2, reverse, xdrop, match_cost, mismatch_cost,
                                 0, 0, extent1, extent2, memory, edit_block, remainder, fence_hit,
                                 seed);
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
  struct Half {
    int32_t result;
    int32_t query_extent;
    int32_t subject_extent;
    GreedySeed seed;
  };
  const auto extend = [&](const uint8_t* from, int32_t from_length, const uint8_t* to,
                          int32_t to_length, bool reverse, int32_t remainder,
                          GapPrelimEditBlock* edit_block) {
    Half half;
    half.result = QUORL_AffineGreedyAlign(
        from, from_length, to, to_length, reverse, gap_align->gap_x_dropoff, reward, -penalty,
        score_params->gap_open, score_params->gap_extend, &half.query_extent, &half.subject_extent,
        gap_align->greedy_mem, edit_block, remainder, fence_hit, &half.seed);
    return half;
  };
  const Half right =
      extend(query + q, query_length - q, subject + (subject_packed ? s / 4 : s),
             subject_length - s, false, subject_packed ? s % 4 : kGreedyUnpacked, right_block);
  const Half left =
      extend(query, q, subject, s, true, subject_packed ? 0 : kGreedyUnpacked, left_block);

  int32_t score = left.result + right.result;
  if (score_params->gap_open == 0 && score_params->gap_extend == 0) {
    const int32_t letters =
        left.query_extent + left.subject_extent + right.query_extent + right.subject_extent;
    score = reward * letters / 2 - (reward - penalty) * score;
  } else if (reward % 2 == 1) {
    score /= 2;
  }
  gap_align->score = score;
  gap_align->query_start = q - left.query_extent;
  gap_align->subject_start = s - left.subject_extent;
  gap_align->query_stop = q + right.query_extent;
  gap_align->subject_stop = s + right.subject_extent;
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

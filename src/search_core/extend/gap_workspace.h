// The working memory of the gapped aligners, one for each thread, which also carries the result of
// the last alignment.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "runtime/record.h"
#include "search_core/extend/pair_scores.h"
#include "search_core/extend/xdrop_core.h"
#include "search_core/hsp/edit_script.h"

namespace quorl {

struct QuorlExtensionParameters;
struct QuorlGreedyAlignMem;
struct QuorlScoringParameters;
struct Quorl_IntervalTree;
class StretchRows;

struct QUORL_GapAlignStruct {
  QuorlScoreBlk* score_block;       // not owned
  PairScores scores;                // of the next alignments: the score block's, or a profile's
  StretchRows* profiles = nullptr;  // that a stretch of a profile database has, in its first stage
  int32_t gap_x_dropoff;            // how far a path may fall below the best score
  int32_t thread_count = 1;         // that may share the hits of one subject

  // The result of the last alignment. Positions are 0-based, stops exclusive.
  int32_t score;
  int32_t query_start, query_stop;
  int32_t subject_start, subject_stop;
  int32_t greedy_query_seed, greedy_subject_seed;  // where the greedy method would start again
  GapEditScript* edit_script;                      // owned until an HSP takes it

  // Working memory, which grows and is kept.
  GapPrelimEditBlock* fwd_prelim;   // operations right of the start point, owned
  GapPrelimEditBlock* rev_prelim;   // operations left of it, owned
  QuorlGreedyAlignMem* greedy_mem;  // owned; only for searches that use the greedy method
  Quorl_IntervalTree* hsp_tree;     // HSPs of the current subject, owned
  GapDPMemory dp;
  std::vector<bool> hopeless;  // which hits of the current subject can't reach their cutoffs
};

int16_t QUORL_GapAlignStructNew(const QuorlScoringParameters* score_params,
                                const QuorlExtensionParameters* ext_params,
                                int32_t max_subject_length, QuorlScoreBlk* sbp,
                                QUORL_GapAlignStruct** gap_align);
QUORL_GapAlignStruct* QUORL_GapAlignStructFree(QUORL_GapAlignStruct* gap_align);

// Makes others for the same alignments, which threads need to help with them. Ask for it before
// they start: the owner's own changes while it aligns.
using OwnedWorkspace = Owned<QUORL_GapAlignStruct, QUORL_GapAlignStructFree>;
using WorkspaceMaker = std::function<OwnedWorkspace()>;
WorkspaceMaker workspaces_like(const QUORL_GapAlignStruct& gap_align);

}  // namespace quorl

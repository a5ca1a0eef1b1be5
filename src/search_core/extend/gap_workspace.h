// The working memory of the gapped aligners, one for each thread, which also carries the result of
// the last alignment.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/extend/pair_scores.h"
#include "search_core/hsp/edit_script.h"

namespace quorl {

struct QuorlExtensionParameters;
struct QuorlGreedyAlignMem;
struct QuorlScoringParameters;
struct Quorl_IntervalTree;

// Low enough to lose every comparison, high enough that adding a score cannot wrap around.
inline constexpr int32_t kGapMinusInfinity = -1073741824;

// One column of the row that was computed last.
struct GapDPCell {
  int32_t best;      // best score of an alignment that ends here
  int32_t best_gap;  // the same, ending with a letter of the first sequence against a gap
};

// Some columns of that row in the vector form, with their letters: 32 cells of a byte or 16 of two.
// Scores are relative to a base that follows the best score, so that they fit.
struct alignas(32) GapDPBlock {
  uint8_t best[32];
  uint8_t best_gap[32];
  uint8_t letters[32];
};

// The traceback bytes of one row, from `first_column` on.
struct GapTraceRow {
  const uint8_t* bytes;
  int32_t first_column;
};

struct QUORL_GapAlignStruct {
  QuorlScoreBlk* score_block;  // not owned
  PairScores scores;           // of the next alignments: the score block's, or a profile's
  int32_t gap_x_dropoff;       // how far a path may fall below the best score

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
  std::vector<GapDPCell> dp_cells;
  std::vector<GapDPBlock> dp_blocks;
  std::vector<GapTraceRow> trace_rows;
  GapStateList state_list;  // traceback bytes
};

int16_t QUORL_GapAlignStructNew(const QuorlScoringParameters* score_params,
                                const QuorlExtensionParameters* ext_params,
                                int32_t max_subject_length, QuorlScoreBlk* sbp,
                                QUORL_GapAlignStruct** gap_align);
QUORL_GapAlignStruct* QUORL_GapAlignStructFree(QUORL_GapAlignStruct* gap_align);

}  // namespace quorl

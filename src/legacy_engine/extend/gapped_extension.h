// Gapped extension of the older engine from a seed: leftwards, over a run of pairs, rightwards. The
// record carries sequences, costs and the result.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "search_core/extend/xdrop_core.h"

namespace quorl {

struct GapAlignBlk {
  const uint8_t *query = nullptr, *subject = nullptr;  // packed subjects for nucleotides
  int32_t query_length = 0, subject_length = 0;
  int32_t q_start = 0, s_start = 0;  // the seed: one aligned pair
  int32_t seed_run = 0;              // letters behind it that stay without gaps

  int32_t gap_open = 0, gap_extend = 0, decline_align = 0;
  int32_t x_dropoff = 0;
  int32_t shift_penalty = 0;
  ScoreRows matrix;             // by query letter
  ScoreRows pssm;               // by query position
  bool position_based = false;  // scores come from `pssm`
  bool out_of_frame = false;
  bool discontinuous = false;
  bool translate1 = false, translate2 = false;
  int16_t query_frame = 0, subject_frame = 0;

  // The result; both ends are inclusive.
  int32_t score = 0;
  int32_t query_start = 0, query_stop = 0;
  int32_t subject_start = 0, subject_stop = 0;
  std::unique_ptr<GapXEditBlock> edit_block;  // only with traceback

  // Working memory, which is kept.
  GapDPMemory dp;
  GapStateList states;
  std::vector<int32_t> operations;
};

// The score and the extent.
bool PerformGappedAlignment(GapAlignBlk* align);
// The edit block too.
bool PerformGappedAlignmentWithTraceback(GapAlignBlk* align);
// The score and the extent with a packed nucleotide subject, whose seed is the last base of a byte.
bool PerformNtGappedAlignment(GapAlignBlk* align);

}  // namespace quorl

// Gapped extension of the older engine from a seed: leftwards, over a run of pairs, rightwards. The
// record carries sequences, costs and the result.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "search_core/extend/pair_scores.h"
#include "search_core/extend/xdrop_core.h"
#include "search_core/hsp/aligned_area.h"

namespace quorl {

struct QUORL_HSP;

// What an extension has found. Both ends are inclusive.
struct GappedExtent {
  int32_t score = 0;
  int32_t query_start = 0, query_stop = 0;
  int32_t subject_start = 0, subject_stop = 0;
};

struct GapAlignBlk : GappedExtent {
  const uint8_t *query = nullptr, *subject = nullptr;  // packed subjects for nucleotides
  int32_t query_length = 0, subject_length = 0;
  int32_t query_begin = 0;           // packed subjects: letters before it are of another strand
  int32_t q_start = 0, s_start = 0;  // the seed: one aligned pair
  int32_t seed_run = 0;              // letters behind it that stay without gaps

  int32_t gap_open = 0, gap_extend = 0;
  int32_t decline_align = 32767;  // by default no pair is declined
  int32_t x_dropoff = 0;
  int32_t shift_penalty = 0;
  PairScores scores;  // by the first sequence's letters or positions
  bool out_of_frame = false;
  bool discontinuous = false;
  bool translate1 = false, translate2 = false;
  int16_t query_frame = 0, subject_frame = 0;

  std::unique_ptr<GapXEditBlock> edit_block;  // of the last extension with traceback

  // Working memory, which is kept.
  GapDPMemory dp;
  GapPrelimEditBlock runs;
  std::vector<int32_t> operations;
  // What the preliminary test of a subject has found for its HSPs.
  std::vector<std::pair<const QUORL_HSP*, GappedExtent>> tried;
};

// The score and the extent.
bool PerformGappedAlignment(GapAlignBlk* align);
// The edit block too.
bool PerformGappedAlignmentWithTraceback(GapAlignBlk* align);
// The same with the letters of an area, in which the seed lies.
void align_within(const AlignedArea& area, GapAlignBlk* align);
// The score and the extent with a packed nucleotide subject, whose seed is the last base of a byte.
bool PerformNtGappedAlignment(GapAlignBlk* align);
// The most that it can score, or GappedLimits::kUnknown.
int32_t limit_of_nt_alignment(const GapAlignBlk& align);

}  // namespace quorl

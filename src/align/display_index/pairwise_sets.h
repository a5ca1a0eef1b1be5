// Sets of alignments of the same two sequences: the best of them, and those that go together.
#pragma once

#include <cstdint>
#include <vector>

#include "align/display_index/records.h"

namespace quorl {

// What a selection sets aside, in the order in which it does.
struct RejectedPairs {
  std::vector<SeqAlign*> on_other_strand;
  std::vector<SeqAlign*> over_master;  // overlap a better one on the first sequence
  std::vector<SeqAlign*> over_other;   // overlap or cross it on the other one
  void free();
};

// Keeps the best child, and by score those on its strand that lie in the same order on both
// sequences and overlap no better one by more than `fuzz`. They follow each other along the master.
// The others are the caller's then. False for more than two sequences.
bool AlnMgrMakeMultipleByScore(SeqAlign* parent, int32_t fuzz, RejectedPairs* rejected);

// Copies of the best `count` children, at least one; all for a number below 0.
SeqAlign* AlnMgrDupTopNByScore(SeqAlign* parent, int32_t count);

}  // namespace quorl

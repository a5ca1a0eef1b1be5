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

// Both keep the best child, and by score those on its strand that lie in the same order on both
// sequences and overlap no better one by more than `fuzz`. The others are the caller's then. False
// for more than two sequences.

// The parent's master decides. The children follow each other along it, and each sequence has a
// row.
bool AlnMgrMakeMultipleByScore(SeqAlign* parent, int32_t fuzz, RejectedPairs* rejected);
// The first sequence decides, and the parent is arranged anew. A child that is no longer than
// `fuzz` on the second sequence may lie inside another one there.
bool AlnMgrRemoveInconsistentFromPairwiseSet(SeqAlign* parent, int32_t fuzz,
                                             RejectedPairs* rejected);

// Copies of the best `count` children, at least one; all for a number below 0.
SeqAlign* AlnMgrDupTopNByScore(SeqAlign* parent, int32_t count);

}  // namespace quorl

// The least scores that are worth linking: an alignment that chance gives often anyway only slows
// the search for chains down.
#pragma once

#include <cstdint>

namespace quorl {

struct Quorl_KarlinBlk;

struct LinkCutoffs {
  int32_t big_gap;    // for alignments that lie anywhere
  int32_t small_gap;  // for those within the window; meaningless without small gaps
  bool small_gaps;    // the pair is large enough for neighbours to mean anything
};

// For one pair of sequences in a search of `db_length` letters. `window` is how far neighbours may
// lie apart, `gap_prob` the chance that a chain is one of neighbours.
LinkCutoffs linking_cutoffs(const Quorl_KarlinBlk& block, int32_t query_length,
                            int32_t subject_length, int64_t db_length, int64_t window,
                            double gap_prob, double gap_decay_rate);

}  // namespace quorl

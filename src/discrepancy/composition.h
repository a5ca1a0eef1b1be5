// What the residues of a nucleotide sequence are.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct IntervalPair {
  int32_t start, stop;
};
struct BaseCounts {
  int64_t a = 0, c = 0, g = 0, t = 0, n = 0, others = 0;
  std::vector<IntervalPair> n_runs;  // of 20 and more
};
// Gaps count for nothing, but end a run.
BaseCounts count_bases(Bioseq* sequence);

float PercentNInBioseq(Bioseq* sequence);
// Does it refer to residues of other sequences?
bool IsDeltaSeqWithFarpointers(const Bioseq* sequence);
int32_t CountPolymorphismsInBioseq(Bioseq* sequence);  // letters for several bases, but N

}  // namespace quorl

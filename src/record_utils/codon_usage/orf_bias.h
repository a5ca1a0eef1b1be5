// Reading frames that use codons as a core set of frames does.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"
#include "record_utils/codon_usage/codon_table.h"

namespace quorl {

struct BiasLimits {
  double multiplier = 0.5;     // how many deviations above the best score a frame may lie
  int32_t fewest_refined = 2;  // frames that must be close to the core set to look for more
  int32_t fewest_similar = 4;  // frames of a group that is reported
};

// Reading frames are chains of locations on the entry's first nucleotide. Group by group, finds the
// candidates whose codon usage is close to that of the core frames; what was found close no longer
// counts for the core. Gives a new chain, or null. Limits of 0 are the usual ones.
SeqLoc* FindSimilarBiasOrfs(SeqEntry* entry, const BiasLimits& limits, const SeqLoc* core,
                            const SeqLoc* candidates);

// How far the codon usage in a window is from the reference, for each place of the window in steps
// of a codon, the first at `offset`. None for a protein or a sequence shorter than that.
std::vector<double> BiasScoreBioseq(Bioseq* sequence, const CodonTable& reference, int32_t window,
                                    int32_t offset, uint8_t strand);

// Chains of locations. The last four free the chain that they are given.
bool SeqLocMatch(const SeqLoc* chain, const SeqLoc* location);  // one has the same ends
SeqLoc* UniqueOrfs(SeqLoc* chain);          // the first of those with equal ends
SeqLoc* SortByLocOrfs(SeqLoc* chain);       // by their start
SeqLoc* RemoveInternalOrfs(SeqLoc* chain);  // without those that lie within another, ends too
SeqLoc* CullGlobalOrfs(SeqLoc* chain, const SeqLoc* removed);  // without those with the same ends

// A list with a chain in each node: takes out, and frees, the chains whose first location is marked
// by the choice 0.
ValNode* ClearNonMetOrfs(ValNode* list);

}  // namespace quorl

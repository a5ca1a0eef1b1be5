// Several maps of one chromosome, which make up one set of equivalent sequences.
#pragma once

#include <cstdint>
#include <vector>

#include "objects/forward.h"

namespace quorl {

inline constexpr int32_t kLastPriority = 10000;  // of a map that the order of search doesn't name

struct EquivalentMap {
  Bioseq* sequence;
  int32_t priority;  // the lowest is searched first
  bool is_index;     // only tells where sequences lie
};
// The maps of a set, or the first sequence of another entry.
std::vector<EquivalentMap> make_Bioseq_list(SeqEntry* entry);
bool is_EQUIV(const SeqEntry* entry);
std::vector<int32_t> get_priority_order(const SeqEntry* entry);  // by the order in the set

// The annotations that align the maps with each other.
std::vector<SeqAnnot*> get_equiv_align(const SeqEntry* entry);

// Does the location lie on a map, or nowhere, rather than on a sequence with residues?
bool is_map_segment(const SeqLoc* location);
// The map that most of the locations lie on; null when they lie on sequences. Borrowed from them.
const SeqId* figure_map_seqid(const SeqLoc* locations);

}  // namespace quorl

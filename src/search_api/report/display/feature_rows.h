// The features of aligned sequences, which displays mark below the letters.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "objects/forward.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

// Which features are shown, by subtype (FEATDEF_...). The coding region of a protein shows as the
// bases of its codons. Features further right come first; where they have the same place, those of
// one group come by rank.
struct FeatureOrder {
  std::array<uint8_t, 256> rank = {};  // 0 hides a subtype
  std::array<uint8_t, 256> group = {};
};
// Under a protein nearly all, under a nucleotide query the coding regions, and repeats when it has
// been searched for its relatives before.
FeatureOrder usual_features(const Bioseq* query);
bool alignment_are_quorl_hits(const Bioseq* sequence);  // does it have some of an earlier search?
// Those whose parts begin, or else end, further right come first.
void SortFeatNode(std::vector<FeatNode>& features, const FeatureOrder& order);

// Reads the features of one sequence, and keeps them until it is asked for another.
class FeaturesOfSequence {
 public:
  // Those that overlap from..to; none for null.
  std::vector<FeatNode> CollectFeatureForAlignNode(Bioseq* sequence, int32_t from, int32_t to,
                                                   const FeatureOrder& order);

 private:
  Owned<Bioseq, BioseqUnlock> sequence_;
  std::vector<FeatNode> features_;
};

}  // namespace quorl

// Features for the gaps of sequences that are put together from pieces. Records don't hold them;
// reports show them all the same.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "objects/features/feature.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"

namespace quorl {

struct GapFeature {
  Owned<SeqFeat, SeqFeatFree> feature;
  Bioseq* sequence;
  std::array<int32_t, 2> ends;

  // As the index would tell of it, but without a number.
  FeatureIndexContext context() const;
  // Does a feature of the record tell of the same gap?
  bool is_told_by(const FeatureIndexContext& other) const;
  // In the order of the index, or in that from the right end?
  bool stands_before(const FeatureIndexContext& other, bool backwards) const;
};

// Those of a delta sequence that touch a stretch, or all for null, from left to right. `joints`:
// also for places where residues are not consecutive.
std::vector<GapFeature> MakeGapFeatsBase(Bioseq* sequence, const SeqLoc* stretch, bool joints);

}  // namespace quorl

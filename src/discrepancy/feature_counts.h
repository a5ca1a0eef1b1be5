// Counts of features by kind and sequence, in one record or over many files.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "discrepancy/test_table.h"

namespace quorl {

// The features of one sequence, by FEATDEF_...; whole proteins are none.
struct SequenceCounts {
  DiscrepancyObject sequence;
  bool is_protein;
  std::map<uint8_t, int32_t> counts;
};
std::vector<SequenceCounts> count_features(Entries entries);

struct FeatureCount {
  DiscrepancyObject sequence;
  int32_t num;  // 0 for a sequence that could have such features, but has none
};
using FeatureCounts = std::map<uint8_t, std::vector<FeatureCount>>;
FeatureCounts counts_by_type(const std::vector<SequenceCounts>& sequences);

// "CDS: 8 present (inconsistent)", with an item for each number of them on a sequence.
ClickableItem AddFeatureTypeSummary(uint8_t subtype, const std::vector<FeatureCount>& counts);

}  // namespace quorl

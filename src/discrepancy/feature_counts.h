// Counts of features by kind, in one record or over many files.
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

// "CDS: 8 present (inconsistent)". `runs` has an item for each number of them on a sequence, if
// that is known: several make them inconsistent.
ClickableItem AddFeatureTypeSummary(uint8_t subtype, ItemList runs, int64_t total);

}  // namespace quorl

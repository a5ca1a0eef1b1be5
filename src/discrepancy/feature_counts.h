// Counts of features by kind, in one record or over many files.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/test_table.h"

namespace quorl {

// The features of one sequence, by FEATDEF_...; whole proteins are none.
struct SequenceCounts {
  DiscrepancyObject sequence;
  bool is_protein;
  std::map<uint8_t, int32_t> counts;
};
using FeatureCountList = std::vector<SequenceCounts>;
FeatureCountList count_features(Entries entries);
// Gives sequences a 0 for each kind of feature that others have and they could have, too.
void InsertMissingFeatureCountsWithSeqIdTxt(FeatureCountList* sequences);

// For counts over many files: turns sequences into text, so that their records may go.
void SaveFeatureCountSequenceIds(FeatureCountList* sequences, std::string_view file_name);
std::vector<std::string> GetSequenceIdListFromFeatureCountList(const FeatureCountList& sequences);

// "CDS: 8 present (inconsistent)". `runs` has an item for each number of them on a sequence, if
// that is known: several make them inconsistent.
ClickableItem AddFeatureTypeSummary(uint8_t subtype, ItemList runs, int64_t total);

}  // namespace quorl

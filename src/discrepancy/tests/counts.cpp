// How many features of each kind there are, and on which sequences.
#include "discrepancy/feature_counts.h"

#include <algorithm>
#include <map>

#include "discrepancy/item_text.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"

namespace quorl {

std::vector<SequenceCounts> count_features(Entries entries) {
  std::vector<SequenceCounts> sequences;
  each_sequence(entries, [&](Bioseq* sequence) {
    SequenceCounts& one =
        sequences.emplace_back(SequenceCounts{object_of(sequence), sequence->mol == MOL_AA, {}});
    for (const FeatureIndexContext& at : features_on(sequence)) {
      if (at.subtype != FEATDEF_PROT) ++one.counts[at.subtype];
    }
  });
  return sequences;
}

namespace {

struct FeatureCount {
  DiscrepancyObject sequence;
  int32_t num;  // 0 for a sequence that could have such features, but has none
};
using FeatureCounts = std::map<uint8_t, std::vector<FeatureCount>>;

FeatureCounts counts_by_type(const std::vector<SequenceCounts>& sequences) {
  FeatureCounts by_type;
  for (const SequenceCounts& one : sequences) {
    for (const auto& [subtype, count] : one.counts) by_type[subtype];
  }
  for (auto& [subtype, counts] : by_type) {
    const bool is_of_proteins = FindFeatFromFeatDefType(subtype) == SEQFEAT_PROT;
    for (const SequenceCounts& one : sequences) {
      const auto count = one.counts.find(subtype);
      if (count != one.counts.end()) {
        counts.push_back({one.sequence, count->second});
      } else if (is_of_proteins == one.is_protein) {
        counts.push_back({one.sequence, 0});
      }
    }
  }
  return by_type;
}

// The sequences that have the same number of a kind of feature.
void AddFeatureCountReport(ItemList* items, uint8_t subtype, int32_t number, ObjectList sequences) {
  sort_by_item_text(&sequences);
  add_item(items, DISC_FEATURE_COUNT, "%d bioseqs have %s %s features", std::move(sequences),
           {std::to_string(number), GetFeatureNameFromFeatureType(subtype)});
}

}  // namespace

ClickableItem AddFeatureTypeSummary(uint8_t subtype, ItemList runs, int64_t total) {
  const bool is_inconsistent = runs.size() > 1;
  if (is_inconsistent) sort_descending(&runs);
  return heading_item(
      DISC_FEATURE_COUNT,
      described("%s: %d present%s", total,
                {GetFeatureNameFromFeatureType(subtype), is_inconsistent ? " (inconsistent)" : ""}),
      std::move(runs));
}

void CountFeaturesOnSequences(ItemList* items, Entries entries) {
  const FeatureCounts counts = counts_by_type(count_features(entries));
  if (counts.empty()) return;
  ItemList inconsistent, consistent;
  for (const auto& [subtype, on_sequences] : counts) {
    std::map<int32_t, ObjectList> by_number;
    int64_t total = 0;
    for (const FeatureCount& one : on_sequences) {
      by_number[one.num].push_back(one.sequence);
      total += one.num;
    }
    ItemList runs;
    for (auto& [number, sequences] : by_number) {
      AddFeatureCountReport(&runs, subtype, number, std::move(sequences));
    }
    ItemList& kind = runs.size() > 1 ? inconsistent : consistent;
    kind.push_back(AddFeatureTypeSummary(subtype, std::move(runs), total));
  }
  append(&inconsistent, std::move(consistent));
  items->push_back(heading_item(DISC_FEATURE_COUNT, "Feature Counts", std::move(inconsistent)));
  items->back().expanded = true;
}

void GetFeatureList(ItemList* items, Entries entries) {
  std::vector<std::pair<uint8_t, ObjectList>> groups;  // in the order of their first feature
  each_feature(entries, [&](SeqFeat* feature) {
    const uint8_t subtype = FindFeatDefType(feature);
    if (subtype == FEATDEF_GAP || subtype == FEATDEF_PROT) return;
    auto group = std::find_if(groups.begin(), groups.end(),
                              [&](const auto& one) { return one.first == subtype; });
    if (group == groups.end()) group = groups.insert(groups.end(), {subtype, {}});
    group->second.push_back(object_of(feature));
  });
  if (groups.empty()) return;
  ItemList parts;
  for (auto& [subtype, features] : groups) {
    const FeatDef* definition = feature_definition(subtype);
    add_item(&parts, DISC_FEATURE_LIST, "%d %s features", std::move(features),
             {definition && definition->typelabel ? definition->typelabel : "unknown"});
  }
  items->push_back(heading_item(DISC_FEATURE_LIST, "Feature List", std::move(parts)));
}

}  // namespace quorl

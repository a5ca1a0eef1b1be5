// How many features of each kind there are, and on which sequences.
#include "discrepancy/feature_counts.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "discrepancy/item_text.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"

namespace quorl {

FeatureCountList count_features(Entries entries) {
  FeatureCountList sequences;
  each_sequence(entries, [&](Bioseq* sequence) {
    // Every sequence gets an entry, even one without features, so that a missing kind can later be
    // counted as zero.
    SequenceCounts& one =
        sequences.emplace_back(SequenceCounts{object_of(sequence), sequence->mol == MOL_AA, {}});
    for (const FeatureIndexContext& at : features_on(sequence)) {
      if (at.subtype != FEATDEF_PROT) ++one.counts[at.subtype];
    }
  });
  return sequences;
}

// Collects the subtypes found anywhere, then adds a zero where a sequence lacks one. If one
// nucleotide sequence has 3 genes and another has none, the second gets 0 for genes, which shows
// up as an inconsistency. Protein subtypes are filled in only on proteins and the others only on
// nucleotides; try_emplace leaves real counts as they are.
void InsertMissingFeatureCountsWithSeqIdTxt(FeatureCountList* sequences) {
  std::set<uint8_t> subtypes;
  for (const SequenceCounts& one : *sequences) {
    for (const auto& [subtype, count] : one.counts) subtypes.insert(subtype);
  }
  for (const uint8_t subtype : subtypes) {
    const bool is_of_proteins = FindFeatFromFeatDefType(subtype) == SEQFEAT_PROT;
    for (SequenceCounts& one : *sequences) {
      if (one.is_protein == is_of_proteins) one.counts.try_emplace(subtype, 0);
    }
  }
}

void SaveFeatureCountSequenceIds(FeatureCountList* sequences, std::string_view file_name) {
  for (SequenceCounts& one : *sequences) {
    // Type 0 marks an entry that already holds text, so a second call changes nothing. After the
    // replacement the entry no longer points to its sequence.
    if (one.sequence.type == 0) continue;
    one.sequence = {0, nullptr, GetDiscrepancyItemText(one.sequence, file_name)};
  }
}

std::vector<std::string> GetSequenceIdListFromFeatureCountList(const FeatureCountList& sequences) {
  std::vector<std::string> texts;
  for (const SequenceCounts& one : sequences) {
    // Entries without text are passed over, so positions in the result need not match those in the
    // list.
    if (!one.sequence.text.empty()) texts.push_back(one.sequence.text);
  }
  return texts;
}

namespace {

// The sequences that have the same number of a kind of feature.
void AddFeatureCountReport(ItemList* items, uint8_t subtype, int32_t number, ObjectList sequences) {
  sort_by_item_text(&sequences);
  add_item(items, DISC_FEATURE_COUNT, "%d bioseqs have %s %s features", std::move(sequences),
           {std::to_string(number), GetFeatureNameFromFeatureType(subtype)});
}

}  // namespace

// Each run stands for one distinct number per sequence, so more than one run means that the
// sequences disagree. The total is passed in because the runs hold sequences, not features.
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
  FeatureCountList counts = count_features(entries);
  InsertMissingFeatureCountsWithSeqIdTxt(&counts);
  // With gene counts of 3, 3 and 0, the inner map holds one sequence under 0 and two under 3. That
  // gives two runs, a total of 6 and the mark "(inconsistent)".
  std::map<uint8_t, std::map<int32_t, ObjectList>> by_type;  // and by the number of them
  for (const SequenceCounts& one : counts) {
    for (const auto& [subtype, number] : one.counts) {
      by_type[subtype][number].push_back(one.sequence);
    }
  }
  if (by_type.empty()) return;
  ItemList inconsistent, consistent;
  for (auto& [subtype, by_number] : by_type) {
    int64_t total = 0;
    ItemList runs;
    for (auto& [number, sequences] : by_number) {
      // Widened before multiplying, so that a large product can't overflow 32 bits. The size must
      // be read before the sequences are moved on the next line.
      total += int64_t{number} * std::ssize(sequences);
      AddFeatureCountReport(&runs, subtype, number, std::move(sequences));
    }
    // The list is chosen while runs still has its items, as the next line moves them out.
    ItemList& kind = runs.size() > 1 ? inconsistent : consistent;
    kind.push_back(AddFeatureTypeSummary(subtype, std::move(runs), total));
  }
  // Puts the kinds on which sequences disagree ahead of the consistent ones.
  append(&inconsistent, std::move(consistent));
  items->push_back(heading_item(DISC_FEATURE_COUNT, "Feature Counts", std::move(inconsistent)));
  items->back().expanded = true;
}

void GetFeatureList(ItemList* items, Entries entries) {
  std::vector<std::pair<uint8_t, ObjectList>> groups;  // in the order of their first feature
  each_feature(entries, [&](SeqFeat* feature) {
    const uint8_t subtype = FindFeatDefType(feature);
    if (subtype == FEATDEF_GAP || subtype == FEATDEF_PROT) return;
    // A linear search over a vector keeps the order of first appearance, which a map sorted by
    // subtype would lose.
    auto group = std::find_if(groups.begin(), groups.end(),
                              [&](const auto& one) { return one.first == subtype; });
    // The insertion may move the whole vector, so the iterator it gives back replaces the old one.
    if (group == groups.end()) group = groups.insert(groups.end(), {subtype, {}});
    group->second.push_back(object_of(feature));
  });
  if (groups.empty()) return;
  ItemList parts;
  for (auto& [subtype, features] : groups) {
    const FeatDef* definition = feature_definition(subtype);
    // Both the definition and its label may be null, in which case the group is called "unknown".
    add_item(&parts, DISC_FEATURE_LIST, "%d %s features", std::move(features),
             {definition && definition->typelabel ? definition->typelabel : "unknown"});
  }
  items->push_back(heading_item(DISC_FEATURE_LIST, "Feature List", std::move(parts)));
}

}  // namespace quorl

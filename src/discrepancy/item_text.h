// One line for each object of a report, and orders in which numbers within texts count as numbers.
#pragma once

#include <string>
#include <string_view>

#include "discrepancy/items.h"

namespace quorl {

std::string GetBioseqLabel(const Bioseq* sequence);  // empty for none, as all texts here
std::string GetBioseqSetLabel(BioseqSet* set);
std::string best_id_text(const Bioseq* sequence);  // the same as its label, but never cut
// A gene's own systematic name, or that of the feature's gene; null for none.
const char* GetLocusTagForFeature(const SeqFeat* feature);
// The sequence that speaks for the record that holds a descriptor; null for none.
Bioseq* sequence_of_descriptor(const SeqDescr* descriptor);

// Ends with a line feed. For a feature: type, name, place and locus tag, with tabs between.
std::string GetDiscrepancyItemText(const DiscrepancyObject& object,
                                   std::string_view file_name = {});
// The label of the sequence or set that the object belongs to.
std::string GetParentLabelForDiscrepancyItem(const DiscrepancyObject& object);

// Below 0, 0 or above: "a9" before "a10".
int StringCompareWithNumbers(std::string_view a, std::string_view b);
int SortVnpByDiscrepancyDescription(const ClickableItem& a, const ClickableItem& b);
int SortVnpByDiscrepancyType(const ClickableItem& a, const ClickableItem& b);
void sort_by_item_text(ObjectList* objects);
void sort_by_object(ObjectList* objects);  // by type, then by plain text
void sort_descending(ItemList* items);     // by description

}  // namespace quorl

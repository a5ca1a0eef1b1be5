// Runs the tests of the discrepancy report over records, and the fixes of what the user chose.
#pragma once

#include <functional>

#include "discrepancy/test_table.h"

namespace quorl {

// Finds sources whose organism the taxonomy doesn't know, or knows otherwise: what the system can't
// tell itself.
using TaxonomyLookup = std::function<void(ItemList* items, Entries entries)>;

// Without switches every test runs. Features are indexed if they are not.
ItemList CollectDiscrepancies(const TestSwitches* switches, Entries entries,
                              const TaxonomyLookup& taxonomy_lookup = nullptr);
void RemoveUnwantedDiscrepancyItems(ItemList* items, const TestSwitches* switches);
void SetDiscrepancyLevels(ItemList* items, int32_t level);

// Fixes the chosen items with all below them, or everything. Collect anew afterwards: what was
// found may no longer be there.
void AutofixDiscrepancies(const ItemList& items, bool fix_all, FixLog* log);
void ChooseFixableDiscrepancies(ItemList* items);

}  // namespace quorl

/*
 * Runs the tests of a table over records, gathers what they find as a tree of items, and applies
 * the fixes of chosen items. CollectDiscrepancies indexes features, runs the tests in table order,
 * drops items nobody asked for and numbers the levels. AutofixDiscrepancies first flattens the
 * tree into a list of items to fix, then has fix_item work through it. That list points into the
 * tree, so the items must not be moved or removed until the fixes are done.
 */
#include "discrepancy/collect.h"

#include <algorithm>
#include <set>
#include <vector>

#include "discrepancy/walks.h"
#include "objmgr/registry.h"
#include "objmgr/user_data.h"
#include "record_utils/fields/field_values.h"

namespace quorl {
namespace {

// Fixes look at overlapping features, and the next one must see what this one changed.
void fix_item(const ClickableItem& item, FixLog* log) {
  std::set<uint16_t> entities;
  for (const DiscrepancyObject& one : item.item_list) {
    entities.insert(GetEntityIdFromObject(one.type, one.object));
  }
  // 0 stands for no entity, so there is nothing to index or to notify.
  entities.erase(0);
  // Indexing comes right before the fix and anew for each item. The set makes sure that an entity
  // with many objects is indexed once per item.
  for (const uint16_t entity : entities) index_features_of(entity);
  discrepancy_info_list[item.item_type].autofixFunction(item.item_list, log);
  for (const uint16_t entity : entities) {
    ObjMgrSetDirtyFlag(entity, true);
    ObjMgrSendMsg(OMMSG_UPDATE, entity, 0, 0);
  }
}

using ChosenItems = std::vector<const ClickableItem*>;

void add_chosen(const ItemList& items, bool fix_all, const ClickableItem* above,
                ChosenItems* chosen) {
  for (const ClickableItem& item : items) {
    // The subcategories of the same test have the objects of the item above.
    if (above && above->item_type == item.item_type) continue;
    const bool fix = fix_all || item.chosen;
    const bool is_fixable =
        fix && !item.item_list.empty() && discrepancy_info_list[item.item_type].autofixFunction;
    if (is_fixable) chosen->push_back(&item);
    // The choice passes down to all subcategories. If this item has no fix or no objects, null is
    // passed, and a subcategory of the same type can be taken in its place.
    add_chosen(item.subcategories, fix, is_fixable ? &item : nullptr, chosen);
  }
}

// The item that gathers all errors of product sets goes by the first of them, but belongs to each.
bool is_wanted(const ClickableItem& item, const TestSwitches& switches) {
  // An item that gathers others has no objects of its own. It stays if at least one subcategory is
  // wanted, though its own type is switched off.
  if (switches[item.item_type]) return true;
  return item.item_type >= MISSING_GENPRODSET_PROTEIN &&
         item.item_type <= DISC_DUP_GENPRODSET_TRANSCRIPT_ID && item.item_list.empty() &&
         std::any_of(item.subcategories.begin(), item.subcategories.end(),
                     [&](const ClickableItem& one) { return is_wanted(one, switches); });
}

}  // namespace

ItemList CollectDiscrepancies(const TestSwitches* switches, Entries entries,
                              const TaxonomyLookup& taxonomy_lookup) {
  for (SeqEntry* entry : entries) {
    if (entry) index_features_once(entry->data.pointer_value);
  }
  ItemList items;
  DiscrepancyTest last = nullptr;
  bool looked_up = false;
  for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
    if (switches && !(*switches)[i]) continue;
    // Two rows share one lookup, which runs at most once, even when both are switched on.
    if (i == TAX_LOOKUP_MISSING || i == TAX_LOOKUP_MISMATCH) {
      if (taxonomy_lookup && !looked_up) taxonomy_lookup(&items, entries);
      looked_up = true;
      continue;
    }
    const DiscrepancyTest test = discrepancy_info_list[i].testFunction;
    // Neighbouring rows can share a function that reports for all of them. Only the last function
    // run is remembered, so such rows must stay next to each other in the table.
    if (!test || test == last) continue;
    test(&items, entries);
    last = test;
  }
  // A shared function may also report types that are switched off.
  RemoveUnwantedDiscrepancyItems(&items, switches);
  SetDiscrepancyLevels(&items, 0);
  return items;
}

void RemoveUnwantedDiscrepancyItems(ItemList* items, const TestSwitches* switches) {
  if (!switches) return;
  std::erase_if(*items, [&](const ClickableItem& item) { return !is_wanted(item, *switches); });
}

void SetDiscrepancyLevels(ItemList* items, int32_t level) {
  for (ClickableItem& item : *items) {
    item.level = level;
    SetDiscrepancyLevels(&item.subcategories, level + 1);
  }
}

void AutofixDiscrepancies(const ItemList& items, bool fix_all, FixLog* log) {
  ChosenItems chosen;
  add_chosen(items, fix_all, nullptr, &chosen);
  // Last, since sets that go take along, or copy, what other items have found in them.
  std::ranges::stable_partition(chosen, [](const ClickableItem* item) {
    return item->item_type != DISC_NONWGS_SETS_PRESENT;
  });
  for (const ClickableItem* item : chosen) fix_item(*item, log);
}

void ChooseFixableDiscrepancies(ItemList* items) {
  for (ClickableItem& item : *items) {
    if (item.chosen) continue;
    // Stops at the first item with a fix on each branch, since add_chosen carries the choice down
    // to what is below.
    if (discrepancy_info_list[item.item_type].autofixFunction) {
      item.chosen = true;
    } else {
      ChooseFixableDiscrepancies(&item.subcategories);
    }
  }
}

}  // namespace quorl

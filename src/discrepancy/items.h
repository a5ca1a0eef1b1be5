// What the discrepancy report finds: items, each with a line such as "3 genes have no locus tags."
// and the objects that it is about.
//
// Objects belong to the records that were tested, which must outlive the items unless the objects
// were turned into text (report.h).
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/test_list.h"
#include "objects/forward.h"
#include "record_utils/fields/field_types.h"

namespace quorl {

enum DiscrepancyType : uint8_t {
#define X(name, ...) name,
  DISCREPANCY_TESTS(X)
#undef X
      kDiscrepancyTestCount,
  UNKNOWN_DISCREPANCY = kDiscrepancyTestCount
};

struct DiscrepancyObject {
  uint16_t type = 0;  // OBJ_..., 0 for one of which only the text is left
  void* object = nullptr;
  std::string text = {};
  std::span<const FieldType> fields = {};  // shown behind the object's own text; a constant table

  bool operator==(const DiscrepancyObject& other) const {
    return type == other.type && object == other.object && text == other.text;
  }
};
using ObjectList = std::vector<DiscrepancyObject>;

struct ClickableItem {
  DiscrepancyType item_type = MISSING_GENES;
  std::string description;
  ObjectList item_list;
  std::vector<ClickableItem> subcategories;
  bool chosen = false;    // by the user, to be fixed
  bool expanded = false;  // its subcategories are shown
  int32_t level = 0;      // 0 at the top
  // For programs that show items: what a click on this one does. It holds what it needs.
  std::function<void(const ClickableItem&)> callback = {};
};
using ItemList = std::vector<ClickableItem>;

// The constant format with the number for "%d" and the texts, in order, for each "%s". What is put
// in is never read as a format.
std::string described(std::string_view format, int64_t count,
                      std::initializer_list<std::string_view> texts = {});
// An item that counts its objects.
ClickableItem NewClickableItem(DiscrepancyType type, std::string_view format, ObjectList objects,
                               std::initializer_list<std::string_view> texts = {});
// The same, appended unless there are no objects.
void add_item(ItemList* items, DiscrepancyType type, std::string_view format, ObjectList objects,
              std::initializer_list<std::string_view> texts = {});
// An item that has its subcategories' objects and counts them.
ClickableItem parent_item(DiscrepancyType type, std::string_view format, ItemList subcategories);
// An item whose objects are pairs, which it counts.
ClickableItem DiscrepancyForPairs(DiscrepancyType type, std::string_view format,
                                  ObjectList objects);
// An item that only holds others.
ClickableItem heading_item(DiscrepancyType type, std::string_view title, ItemList subcategories);

ObjectList ItemListFromSubcategories(const ItemList& items);
void MakeObjectListWithFields(ObjectList* objects, std::span<const FieldType> fields);
void RemoveDuplicateItems(ObjectList* objects);  // the first of each stays
void append(ObjectList* objects, const ObjectList& more);
void append(ItemList* items, ItemList more);

// Is one chosen that the user can see?
bool AnyDiscrepanciesChosen(const ItemList& items);
void ChooseAllDiscrepancies(ItemList* items);  // not their subcategories
void ExpandClickableItemList(ItemList* items);
void ContractClickableItemList(ItemList* items);

// Comparisons for heap_sort: below 0, 0 or above.
int compare_any_case(const std::string& a, const std::string& b);
int SortVnpByClickableItemDescription(const ClickableItem& a, const ClickableItem& b);
int SortVnpByClickableItemChosen(const ClickableItem& a, const ClickableItem& b);

}  // namespace quorl

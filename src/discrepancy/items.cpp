/*
 * Builds the items of a report, puts the counts into their lines, and joins, chooses, opens and
 * compares them. NewClickableItem does the basic work, and the functions that add an item, sum up
 * subcategories or count pairs go through it, while a heading is put together by hand and has no
 * objects of its own. Lists that are handed over are moved into the new item, so counts must be
 * taken first. No state is kept between calls.
 */
#include "discrepancy/items.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "runtime/text/text.h"

namespace quorl {
namespace {

// Goes down the whole tree, so levels under a closed item change as well.
void set_expanded(ItemList* items, bool expanded) {
  for (ClickableItem& item : *items) {
    item.expanded = expanded;
    set_expanded(&item.subcategories, expanded);
  }
}

}  // namespace

std::string described(std::string_view format, int64_t count,
                      std::initializer_list<std::string_view> texts) {
  std::string description;
  const std::string_view* text = texts.begin();
  for (size_t at = 0; at < format.size(); ++at) {
    // A "%" that ends the format has no letter behind it and stays as it is.
    if (format[at] != '%' || at + 1 == format.size()) {
      description += format[at];
    } else if (format[++at] == 'd') {
      description += std::to_string(count);
    } else if (format[at] == 's') {
      // With too few texts a "%s" leaves nothing; texts left over are ignored.
      if (text != texts.end()) description += *text++;
    } else {
      // The "%" itself is dropped here, so "%%" gives one "%".
      description += format[at];
    }
  }
  return description;
}

ClickableItem NewClickableItem(DiscrepancyType type, std::string_view format, ObjectList objects,
                               std::initializer_list<std::string_view> texts) {
  ClickableItem item;
  item.item_type = type;
  // Counts before the next line moves the objects away.
  item.description = described(format, int64_t(objects.size()), texts);
  item.item_list = std::move(objects);
  return item;
}

void add_item(ItemList* items, DiscrepancyType type, std::string_view format, ObjectList objects,
              std::initializer_list<std::string_view> texts) {
  if (objects.empty()) return;
  items->push_back(NewClickableItem(type, format, std::move(objects), texts));
}

ClickableItem parent_item(DiscrepancyType type, std::string_view format, ItemList subcategories) {
  // Copies the objects while the subcategories still hold them. An object found in two of them is
  // counted twice.
  ClickableItem item = NewClickableItem(type, format, ItemListFromSubcategories(subcategories));
  item.subcategories = std::move(subcategories);
  return item;
}

ClickableItem DiscrepancyForPairs(DiscrepancyType type, std::string_view format,
                                  ObjectList objects) {
  const auto pairs = int64_t(objects.size() / 2);
  // The empty format avoids a line with the full count: 6 objects must read as 3 pairs.
  ClickableItem item = NewClickableItem(type, "", std::move(objects));
  item.description = described(format, pairs);
  return item;
}

ClickableItem heading_item(DiscrepancyType type, std::string_view title, ItemList subcategories) {
  ClickableItem item;
  item.item_type = type;
  item.description = title;
  item.subcategories = std::move(subcategories);
  return item;
}

ObjectList ItemListFromSubcategories(const ItemList& items) {
  ObjectList objects;
  // Takes one level only; deeper objects are included only if the item's own list has them.
  for (const ClickableItem& item : items) append(&objects, item.item_list);
  return objects;
}

void MakeObjectListWithFields(ObjectList* objects, std::span<const FieldType> fields) {
  for (DiscrepancyObject& object : *objects) object.fields = fields;
}

void RemoveDuplicateItems(ObjectList* objects) {
  std::set<std::tuple<uint16_t, void*, std::string>> known;
  std::erase_if(*objects, [&](const DiscrepancyObject& one) {
    // emplace fails for a known key, which marks the later copy for removal. Fields are not
    // compared.
    return !known.emplace(one.type, one.object, one.text).second;
  });
}

void append(ObjectList* objects, const ObjectList& more) {
  objects->insert(objects->end(), more.begin(), more.end());
}

void append(ItemList* items, ItemList more) {
  for (ClickableItem& item : more) items->push_back(std::move(item));
}

bool AnyDiscrepanciesChosen(const ItemList& items) {
  return std::any_of(items.begin(), items.end(), [](const ClickableItem& item) {
    // What is chosen below a closed item does not count.
    return item.chosen || (item.expanded && AnyDiscrepanciesChosen(item.subcategories));
  });
}

void ChooseAllDiscrepancies(ItemList* items) {
  for (ClickableItem& item : *items) item.chosen = true;
}

void ExpandClickableItemList(ItemList* items) { set_expanded(items, true); }
void ContractClickableItemList(ItemList* items) { set_expanded(items, false); }

int compare_any_case(const std::string& a, const std::string& b) {
  return Qel_StrICmp(a.c_str(), b.c_str());
}

int SortVnpByClickableItemDescription(const ClickableItem& a, const ClickableItem& b) {
  return compare_any_case(a.description, b.description);
}

int SortVnpByClickableItemChosen(const ClickableItem& a, const ClickableItem& b) {
  // Puts chosen items first: a chosen one against one that is not gives 0 - 1 = -1.
  return int(b.chosen) - int(a.chosen);
}

}  // namespace quorl

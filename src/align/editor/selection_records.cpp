/*
 * Makes, chains, copies and compares single selection records that live outside of the object
 * manager's list. Each record owns its region, so both are freed together and a copy gets a region
 * of its own. SelStructDup goes through SelStructCpy, and is_samepos builds on the two simpler
 * tests.
 */
#include "align/editor/selection_records.h"

#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

SelStruct* SelStructNew(uint16_t entity, uint32_t item_id, uint16_t item_type, SeqLoc* region) {
  auto* item = new_record<SelStruct>();
  item->entityID = entity;
  item->itemID = item_id;
  item->itemtype = item_type;
  item->region = region;
  item->regiontype = region ? REGION_LOCATION : REGION_NONE;
  return item;
}

SelStruct* SelStructAdd(SelStruct* chain, SelStruct* item) {
  if (!chain) return item;
  SelStruct* last = chain;
  while (last->next) last = last->next;
  last->next = item;
  item->prev = last;
  return chain;
}

SelStruct* SelStructDel(SelStruct* item) {
  if (item) SeqLocFree(item->region);
  Qel_MemFree(item);
  return nullptr;
}

SelStruct* SelStructDelList(SelStruct* chain) {
  // The body frees the element that the loop stands on, so each() must have read its next pointer
  // before.
  for (SelStruct& item : each(chain)) SelStructDel(&item);
  return nullptr;
}

SelStruct* SelStructCpy(const SelStruct& item, SelStruct* copy) {
  const bool has_region = checkssp_for_editor(item);
  if (item.regiontype == REGION_LOCATION && !has_region) {
    post_error("editor", SEV_WARNING, 0, 0, "Fail in SelStructCpy [1]");
    return nullptr;
  }
  SeqLoc* region = has_region ? SeqLocCopy(item.region) : nullptr;
  // The new region was made before the old one goes, so a record can even be copied onto itself.
  SeqLocFree(copy->region);
  *copy = item;
  copy->region = region;
  copy->prev = copy->next = nullptr;
  return copy;
}

SelStruct* SelStructDup(const SelStruct& item) {
  Owned<SelStruct, SelStructDel> copy(new_record<SelStruct>());
  return SelStructCpy(item, copy.get()) ? copy.release() : nullptr;
}

bool is_sameId(const ItemNumbers& item, const ItemNumbers& wanted) {
  // Only the question can hold the wildcard: entity 7, item 255, type 4 finds item 12 of entity 7
  // with type 4, but not with type 5.
  const auto is_it = [](uint32_t own, uint32_t asked) {
    return asked == kAnyNumber || own == asked;
  };
  return is_it(item.entity, wanted.entity) && is_it(item.item_id, wanted.item_id) &&
         is_it(item.item_type, wanted.item_type);
}

bool checkssp_for_editor(const SelStruct& item) {
  return item.regiontype == REGION_LOCATION && item.region;
}

bool is_samessp(const SelStruct& a, const SelStruct& b) {
  return a.entityID == b.entityID && a.itemID == b.itemID && a.itemtype == b.itemtype;
}

// Both regions must exist before their ends are read. Only start and stop count, not the pieces in
// between.
bool is_samepos(const SelStruct& a, const SelStruct& b) {
  return checkssp_for_editor(a) && checkssp_for_editor(b) && is_samessp(a, b) &&
         SeqLocStart(a.region) == SeqLocStart(b.region) &&
         SeqLocStop(a.region) == SeqLocStop(b.region);
}

}  // namespace quorl

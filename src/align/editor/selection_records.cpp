#include "align/editor/selection_records.h"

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

SelStruct* SelStructDup(const SelStruct& item) {
  return SelStructNew(item.entityID, item.itemID, item.itemtype,
                      checkssp_for_editor(item) ? SeqLocCopy(item.region) : nullptr);
}

SelStruct* SelStructAdd(SelStruct* chain, SelStruct* item) {
  if (!chain) return item;
  SelStruct* last = chain;
  while (last->next) last = last->next;
  last->next = item;
  item->prev = last;
  return chain;
}

SelStruct* SelStructDelList(SelStruct* chain) {
  for (SelStruct& item : each(chain)) {
    SeqLocFree(item.region);
    Qel_MemFree(&item);
  }
  return nullptr;
}

bool checkssp_for_editor(const SelStruct& item) {
  return item.regiontype == REGION_LOCATION && item.region;
}

bool is_samessp(const SelStruct& a, const SelStruct& b) {
  return a.entityID == b.entityID && a.itemID == b.itemID && a.itemtype == b.itemtype;
}

bool is_samepos(const SelStruct& a, const SelStruct& b) {
  return checkssp_for_editor(a) && checkssp_for_editor(b) && is_samessp(a, b) &&
         SeqLocStart(a.region) == SeqLocStart(b.region) &&
         SeqLocStop(a.region) == SeqLocStop(b.region);
}

}  // namespace quorl

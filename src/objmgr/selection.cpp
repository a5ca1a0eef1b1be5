#include "objmgr/selection.h"

#include <utility>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/outside.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"

namespace quorl {

namespace {

using OwnedRegion = Owned<SeqLoc, SeqLocFree>;

SeqInt* interval_of(const SeqLoc* region) {
  return region && region->choice == SEQLOC_INT ? static_cast<SeqInt*>(region->data.pointer_value)
                                                : nullptr;
}
SeqInt* interval_of(const SelStruct& item) {
  return item.regiontype == REGION_LOCATION ? interval_of(item.region) : nullptr;
}

// What there is to tell. The listeners hear it when the list is as it will be, so that they may
// change it again; the regions are copies for the same reason.
class Notices {
 public:
  void add(uint16_t message, const SelStruct& item, const SeqLoc* region) {
    notices_.push_back({{.message = message,
                         .entityID = item.entityID,
                         .itemID = item.itemID,
                         .itemtype = item.itemtype,
                         .regiontype = region ? REGION_LOCATION : REGION_NONE},
                        OwnedRegion(region ? SeqLocCopy(region) : nullptr)});
  }
  // A stretch of the item's region.
  void add(uint16_t message, const SelStruct& item, int32_t from, int32_t to) {
    add(message, item, item.region);
    SeqInt* stretch = interval_of(notices_.back().region.get());
    stretch->from = from;
    stretch->to = to;
  }
  void send() {
    for (Notice& notice : notices_) {
      notice.message.region = notice.region.get();
      ObjMgrSendStructMsgFunc(notice.message);
    }
  }

 private:
  struct Notice {
    ObjMgrMessage message;
    OwnedRegion region;
  };
  std::vector<Notice> notices_;
};

void ObjMgrAddSelStruct(ObjMgr& manager, const SelStruct& item) {
  auto* entry = new_record<SelStruct>();
  *entry = item;
  entry->prev = entry->next = nullptr;
  SelStruct** link = &manager.selection;
  while (*link) {
    entry->prev = *link;
    link = &(*link)->next;
  }
  *link = entry;
}

void remove(ObjMgr& manager, SelStruct* entry) {
  (entry->prev ? entry->prev->next : manager.selection) = entry->next;
  if (entry->next) entry->next->prev = entry->prev;
  SeqLocFree(entry->region);
  Qel_MemFree(entry);
}

void ObjMgrDeSelectStructFunc(ObjMgr& manager, SelStruct* entry, Notices& notices) {
  notices.add(OMMSG_DESELECT, *entry, entry->region);
  remove(manager, entry);
}

bool is_item(const SelStruct& entry, const SelStruct& wanted) {
  return entry.entityID == wanted.entityID &&
         (wanted.itemID == 0 || entry.itemID == wanted.itemID) &&
         (wanted.itemtype == 0 || entry.itemtype == wanted.itemtype);
}

bool ObjMgrRegionMatch(const SelStruct& a, const SelStruct& b) {
  const SeqInt *one = interval_of(a), *other = interval_of(b);
  return one && other && one->from == other->from && one->to == other->to;
}

// How a new region changes a selected one.
enum class Change { kUnrelated, kNone, kNewEnd, kNewStart, kBothEnds };
struct Relation {
  Change change;
  bool cuts;  // the new region lies inside: what it doesn't have is no longer selected
};

Relation ObjMgrRegionComp(const SeqLoc* selected, const SeqLoc* added, bool forwards) {
  constexpr int16_t kAddedCovers = 1, kAddedInside = 2, kEqual = 3, kOverlap = 4;
  const SeqInt *old = interval_of(selected), *next = interval_of(added);
  if (!old || !next) return {Change::kUnrelated, false};
  switch (SeqLocCompare(selected, added)) {
    case kEqual:
      return {Change::kNone, false};
    case kAddedCovers:
      return {Change::kBothEnds, false};
    case kOverlap:
      return {old->from < next->from ? Change::kNewEnd : Change::kNewStart, false};
    case kAddedInside: {
      const bool keeps_start = old->from == next->from || (old->to != next->to && forwards);
      return {keeps_start ? Change::kNewEnd : Change::kNewStart, true};
    }
    default:
      break;
  }
  if (SeqIdMatch(old->id, next->id)) {
    if (next->from == int64_t{old->to} + 1) return {Change::kNewEnd, false};
    if (old->from == int64_t{next->to} + 1) return {Change::kNewStart, false};
  }
  return {Change::kUnrelated, false};
}

void apply(Change change, SeqInt* region, const SeqInt* added) {
  if (change == Change::kNewStart || change == Change::kBothEnds) region->from = added->from;
  if (change == Change::kNewEnd || change == Change::kBothEnds) region->to = added->to;
}

// Joins a new region with a selected one; false when there is none that it could be joined with.
bool ObjMgrSelectFunc2(ObjMgr& manager, const SelStruct& item, Notices& notices) {
  const SeqInt* added = interval_of(item);
  if (!added) return false;
  const bool forwards = added->strand != STRAND_MINUS;
  for (SelStruct& entry : each(manager.selection)) {
    SeqInt* region = is_item(entry, item) ? interval_of(entry) : nullptr;
    if (!region) continue;
    const auto [change, cuts] = ObjMgrRegionComp(entry.region, item.region, forwards);
    if (change == Change::kUnrelated) continue;
    if (cuts && change == Change::kNewEnd) {
      notices.add(OMMSG_DESELECT, entry, added->to + 1, region->to);
    } else if (cuts) {
      notices.add(OMMSG_DESELECT, entry, region->from, added->from - 1);
    }
    apply(change, region, added);
    if (!cuts && change != Change::kNone) notices.add(OMMSG_SELECT, entry, entry.region);
    return true;
  }
  return false;
}

// Joins two selected regions of one item, so that all of both stays selected; false when there are
// none left to be joined.
bool CheckRedondantSelect(ObjMgr& manager, Notices& notices) {
  for (SelStruct& entry : each(manager.selection)) {
    if (!interval_of(entry)) continue;
    for (SelStruct& later : each(entry.next)) {
      const bool same_item = later.entityID == entry.entityID && later.itemID == entry.itemID &&
                             later.itemtype == entry.itemtype;
      if (!same_item || !interval_of(later)) continue;
      const auto [change, is_inside] = ObjMgrRegionComp(entry.region, later.region, true);
      if (change == Change::kUnrelated) continue;
      if (!is_inside) apply(change, interval_of(entry), interval_of(later));
      remove(manager, &later);
      notices.add(OMMSG_SELECT, entry, nullptr);
      return true;
    }
  }
  return false;
}

// Takes a region out of a selected one that holds it.
bool cut_out(ObjMgr& manager, SelStruct& entry, const SelStruct& wanted, Notices& notices) {
  SeqInt *region = interval_of(entry), *cut = interval_of(wanted);
  const auto [change, cuts] = ObjMgrRegionComp(entry.region, wanted.region, true);
  if (change == Change::kUnrelated || !cuts) return false;
  notices.add(OMMSG_DESELECT, entry, wanted.region);
  if (region->from == cut->from) {
    region->from = cut->to + 1;
    return true;
  }
  if (region->to != cut->to) {
    SelStruct rest = entry;
    rest.region = SeqLocCopy(entry.region);
    interval_of(rest)->from = cut->to + 1;
    ObjMgrAddSelStruct(manager, rest);
  }
  region->to = cut->from - 1;
  return true;
}

SelStruct item_of(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                  const SeqLoc* region) {
  return {.entityID = entity,
          .itemtype = item_type,
          .itemID = item_id,
          .region = const_cast<SeqLoc*>(region),
          .regiontype = region_type,
          .prev = nullptr,
          .next = nullptr};
}

}  // namespace

void deselect_entity(ObjMgr& manager, uint16_t entity) {
  if (manager.selection) ObjMgrDeSelect(entity, 0, 0, REGION_NONE, nullptr);
}

SelStruct* ObjMgrGetSelected() {
  const Hold manager;
  return manager->selection;
}

bool ObjMgrSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                  SeqLoc* region) {
  OwnedRegion owned(region);
  if (entity == 0) return ObjMgrDeSelectAll();
  const Hold manager;
  if (!ObjMgrFindByEntityID(manager, entity)) return false;
  const SelStruct item = item_of(entity, item_id, item_type, region_type, region);
  Notices notices;
  bool was_selected = false;
  for (SelStruct& entry : each(manager->selection)) {
    if (is_item(entry, item) && (region_type == REGION_NONE || ObjMgrRegionMatch(entry, item))) {
      was_selected = true;
    } else {
      ObjMgrDeSelectStructFunc(manager, &entry, notices);
    }
  }
  if (!was_selected) {
    notices.add(OMMSG_SELECT, item, region);
    ObjMgrAddSelStruct(manager, item);
    owned.release();
  }
  notices.send();
  return true;
}

bool ObjMgrAlsoSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                      SeqLoc* region) {
  OwnedRegion owned(region);
  if (entity == 0) {
    ObjMgrDeSelectAll();
    return false;
  }
  const Hold manager;
  if (!ObjMgrFindByEntityID(manager, entity)) return false;
  const SelStruct item = item_of(entity, item_id, item_type, region_type, region);
  Notices notices;
  if (ObjMgrSelectFunc2(manager, item, notices)) {
    while (CheckRedondantSelect(manager, notices)) {
    }
  } else {
    if (SeqInt* interval = interval_of(item); interval && interval->strand == STRAND_MINUS) {
      interval->strand = STRAND_PLUS;
    }
    notices.add(OMMSG_SELECT, item, region);
    ObjMgrAddSelStruct(manager, item);
    owned.release();
  }
  notices.send();
  return false;
}

bool ObjMgrDeSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                    const SeqLoc* region) {
  if (entity == 0) return ObjMgrDeSelectAll();
  const Hold manager;
  // The caller may have found the region in the entry that goes.
  const OwnedRegion copy(region ? SeqLocCopy(region) : nullptr);
  const SelStruct wanted = item_of(entity, item_id, item_type, region_type, copy.get());
  Notices notices;
  bool found = false;
  for (SelStruct& entry : each(manager->selection)) {
    if (!is_item(entry, wanted)) continue;
    if (region_type == REGION_NONE || ObjMgrRegionMatch(entry, wanted)) {
      ObjMgrDeSelectStructFunc(manager, &entry, notices);
      found = true;
    } else {
      found |= cut_out(manager, entry, wanted, notices);
    }
  }
  notices.send();
  return found;
}

bool ObjMgrDeSelectAll() {
  const Hold manager;
  Notices notices;
  SelStruct* last = manager->selection;
  while (last && last->next) last = last->next;
  while (last) ObjMgrDeSelectStructFunc(manager, std::exchange(last, last->prev), notices);
  notices.send();
  return true;
}

bool ObjMgrSetColor(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                    const SeqLoc* region, const uint8_t* rgb) {
  if (!rgb) return false;
  return ObjMgrSendStructMsgFunc({.message = OMMSG_SETCOLOR,
                                  .entityID = entity,
                                  .itemID = item_id,
                                  .itemtype = item_type,
                                  .region = region,
                                  .regiontype = region_type,
                                  .rgb = {rgb[0], rgb[1], rgb[2]}});
}

bool ObjMgrAddToClipBoard(uint16_t entity, void* data) {
  const Hold manager;
  auto* record = static_cast<Registered*>(entity ? ObjMgrFindByEntityID(manager, entity)
                                                 : ObjMgrFindByData(manager, data));
  if (!record) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "AddToClipBoard: data not found");
    return false;
  }
  if (record->parentptr) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "AddToClipBoard: ParentPtr != NULL");
    return false;
  }
  if (record->clipboard) return true;
  const RecordRef kept = record;
  if (!ObjMgrFreeClipBoard()) return false;
  record = ObjMgrLookup(manager, kept);  // it may have gone with the old content
  if (!record || number_entity(manager, record) == 0) return false;
  record->clipboard = true;
  manager->clipboard = record;
  ObjMgrSendMsgFunc(manager, record, OMMSG_TO_CLIPBOARD);
  return true;
}

bool ObjMgrFreeClipBoard() {
  const Hold manager;
  const Registered* record = manager->clipboard;
  if (!record) return true;
  const uint16_t type = record->choice ? record->choicetype : record->datatype;
  const ObjMgrType* known = ObjMgrTypeFind(manager, type, nullptr, nullptr);
  if (!known || !known->freefunc) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrFreeClipBoard: cant find type [%d]", type);
    return false;
  }
  const RecordRef freed = record;
  ObjMgrFree(type, record->choice ? record->choice : record->dataptr);
  if (record = ObjMgrLookup(manager, freed); record) ObjMgrDelete(type, record->dataptr);
  return true;
}

ObjMgrData* ObjMgrGetClipBoard() {
  const Hold manager;
  return manager->clipboard;
}

}  // namespace quorl

#include "objmgr/user_data.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "objmgr/entity_ids.h"
#include "objmgr/indexed_records.h"
#include "objmgr/manager.h"
#include "objmgr/selection.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"

namespace quorl {

namespace {

// The list of an entity, or the manager's for 0; null when there is no such entity.
ObjMgrUserData** list_of(ObjMgr& manager, uint16_t entity) {
  if (entity == 0) return &manager.userdata;
  ObjMgrData* record = ObjMgrFindByEntityID(&manager, entity);
  return record ? &record->userdata : nullptr;
}

struct Keys {
  uint16_t procid, proctype, userkey;
  bool match(const ObjMgrUserData& data) const {
    return (procid == 0 || procid == data.procid) && (proctype == 0 || proctype == data.proctype) &&
           (userkey == 0 || userkey == data.userkey);
  }
};

// Moves the wanted records to a list of their own.
template <class Wanted>
ObjMgrUserData* extract(ObjMgrUserData** list, Wanted wanted) {
  ObjMgrUserData* extracted = nullptr;
  for (ObjMgrUserData** tail = &extracted; *list;) {
    if (!wanted(**list)) {
      list = &(*list)->next;
      continue;
    }
    *tail = std::exchange(*list, (*list)->next);
    tail = &(*tail)->next;
    *tail = nullptr;
  }
  return extracted;
}

// Calls each listener without the lock. An earlier one may have removed a later one, or the entity.
void deliver(ObjMgr& manager, Registered* record, ObjMgrMessage message) {
  std::vector<std::pair<uint16_t, ObjMgrUserData*>> listeners;
  auto collect = [&](uint16_t entity, ObjMgrUserData* list) {
    for (ObjMgrUserData& data : each(list)) {
      const bool meant = message.toprocid == 0 || message.toprocid == data.procid;
      if (data.messagefunc && meant) listeners.emplace_back(entity, &data);
    }
  };
  collect(0, manager.userdata);
  if (record) collect(record->EntityID, record->userdata);

  for (const auto& [entity, listener] : listeners) {
    auto is_it = [listener](const ObjMgrUserData& data) { return &data == listener; };
    auto still_listed = [&] {
      ObjMgrUserData** list = list_of(manager, entity);
      return list && std::ranges::any_of(each(*list), is_it) ? list : nullptr;
    };
    if (!still_listed()) continue;
    message.listener = listener;
    int16_t answer;
    {
      const Pause pause(manager);
      answer = listener->messagefunc(&message);
      if (answer == OMRET_ERROR) Qel_ErrShow();
    }
    if (answer != OMRET_DELETE) continue;
    if (ObjMgrUserData** list = still_listed()) free_user_data(manager, extract(list, is_it));
  }
}

}  // namespace

bool ObjMgrSendStructMsgFunc(const ObjMgrMessage& message) {
  const Hold manager;
  ObjMgrData* record = ObjMgrFindByEntityID(manager, message.entityID);
  if (record) deliver(manager, static_cast<Registered*>(record), message);
  return record != nullptr;
}

void ObjMgrSendMsgFunc(ObjMgr& manager, Registered* record, uint16_t message) {
  deliver(manager, record, {.message = message, .entityID = record->EntityID});
}

void free_user_data(ObjMgr& manager, ObjMgrUserData* list) {
  if (!list) return;
  const Pause pause(manager);
  for (ObjMgrUserData& data : each(list)) {
    if (data.freefunc) data.freefunc(data.data.pointer_value);
    Qel_MemFree(&data);
  }
}

ObjMgrUserData* ObjMgrAddUserData(uint16_t entity, uint16_t procid, uint16_t proctype,
                                  uint16_t userkey) {
  const Hold manager;
  ObjMgrUserData** link = list_of(manager, entity);
  if (!link) return nullptr;
  while (*link) link = &(*link)->next;
  *link = new_record<ObjMgrUserData>();
  (*link)->procid = procid;
  (*link)->proctype = proctype;
  (*link)->userkey = userkey;
  return *link;
}

ObjMgrUserData* ObjMgrGetUserData(uint16_t entity, uint16_t procid, uint16_t proctype,
                                  uint16_t userkey) {
  const Hold manager;
  ObjMgrUserData** list = list_of(manager, entity);
  const Keys keys{procid, proctype, userkey};
  for (ObjMgrUserData& data : each(list ? *list : nullptr)) {
    if (keys.match(data)) return &data;
  }
  return nullptr;
}

bool ObjMgrFreeUserData(uint16_t entity, uint16_t procid, uint16_t proctype, uint16_t userkey) {
  const Hold manager;
  ObjMgrUserData** list = list_of(manager, entity);
  if (!list) return false;
  const Keys keys{procid, proctype, userkey};
  ObjMgrUserData* removed =
      extract(list, [&](const ObjMgrUserData& data) { return keys.match(data); });
  if (!removed) return false;
  free_user_data(manager, removed);

  const ObjMgrData* record = entity ? ObjMgrFindByEntityID(manager, entity) : nullptr;
  const bool goes_with_listeners =
      record && (record->options & OMOPT_FREE_IF_NO_LISTENER) && !record->being_freed;
  if (goes_with_listeners && std::ranges::none_of(each(record->userdata), [](const auto& data) {
        return data.messagefunc;
      })) {
    ObjMgrFreeByEntityID(entity);
  }
  return true;
}

void DeleteRemainingViews(uint16_t entity) {
  const Hold manager;
  const uint16_t desktop = ObjMgrGetProcID(manager, "ZORV DeskTop", OMPROC_EDIT);
  const ObjMgrData* record = entity ? ObjMgrFindByEntityID(manager, entity) : nullptr;
  if (!record || record->being_freed) return;
  const auto views = each(record->userdata);
  const bool only_desktop = std::ranges::all_of(
      views, [=](const ObjMgrUserData& data) { return data.procid == desktop; });
  if (only_desktop) ObjMgrFreeUserData(entity, 0, 0, 0);
}

uint16_t OMGetNextUserKey() {
  const Hold manager;
  if (++manager->last_user_key == 0) ++manager->last_user_key;
  return manager->last_user_key;
}

bool ObjMgrSendMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type) {
  if (message == OMMSG_UPDATE || message == OMMSG_DELETE) {
    SeqMgrClearFeatureIndexes(entity, nullptr);
  }
  if (message == OMMSG_DELETE && entity != 0) {
    ObjMgrDeSelect(entity, item_id, item_type, REGION_NONE, nullptr);
  }
  return ObjMgrSendStructMsgFunc(
      {.message = message, .entityID = entity, .itemID = item_id, .itemtype = item_type});
}

bool ObjMgrSendProcMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type,
                       uint16_t fromprocid, uint16_t toprocid, void* procmsgdata) {
  return ObjMgrSendStructMsgFunc({.message = message,
                                  .entityID = entity,
                                  .itemID = item_id,
                                  .itemtype = item_type,
                                  .fromprocid = fromprocid,
                                  .toprocid = toprocid,
                                  .procmsgdata = procmsgdata});
}

bool ObjMgrSendRowMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type,
                      uint16_t row) {
  return ObjMgrSendStructMsgFunc({.message = message,
                                  .entityID = entity,
                                  .itemID = item_id,
                                  .itemtype = item_type,
                                  .rowID = row});
}

}  // namespace quorl

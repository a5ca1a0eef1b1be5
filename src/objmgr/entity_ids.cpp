#include "objmgr/entity_ids.h"

#include <limits>

#include "objmgr/manager.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"

namespace quorl {

uint16_t ObjMgrNextAvailEntityID(ObjMgr*) {
  const Hold manager;
  if (!manager->free_entities.empty()) {
    return manager->free_entities.extract(manager->free_entities.begin()).value();
  }
  const size_t next = manager->entities.size();
  if (next > std::numeric_limits<uint16_t>::max()) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrNextAvailEntityID failed with idx %d",
               int(next / 32));
    return 0;
  }
  manager->entities.push_back(nullptr);
  return uint16_t(next);
}

void ObjMgrRecycleEntityID(uint16_t entity, ObjMgr*) {
  const Hold manager;
  if (entity == 0 || entity >= manager->entities.size()) return;
  manager->entities[entity] = nullptr;
  manager->free_entities.insert(entity);
}

void ObjMgrRemoveEntityIDFromRecycle(uint16_t entity, ObjMgr*) {
  const Hold manager;
  while (manager->entities.size() <= entity) {
    manager->free_entities.insert(uint16_t(manager->entities.size()));
    manager->entities.push_back(nullptr);
  }
  manager->free_entities.erase(entity);
}

int32_t ObjMgrCountAssignedEntityIDs() {
  const Hold manager;
  return int32_t(manager->entities.size() - manager->free_entities.size());
}

uint16_t ObjMgrAddEntityID(ObjMgr*, ObjMgrData* data) {
  if (!data) return 0;
  const Hold manager;
  if (data->EntityID != 0) return data->EntityID;
  auto* record = static_cast<Registered*>(data);
  const uint16_t entity = number_entity(manager, record);
  if (entity != 0) ObjMgrSendMsgFunc(manager, record, OMMSG_CREATE);
  return entity;
}

uint16_t number_entity(ObjMgr& manager, Registered* record) {
  if (record->EntityID != 0) return record->EntityID;
  const uint16_t entity = ObjMgrNextAvailEntityID(&manager);
  if (entity == 0) return 0;
  record->EntityID = entity;
  manager.entities[entity] = record;
  return entity;
}

void release_entity(ObjMgr& manager, Registered* record) {
  ObjMgrRecycleEntityID(record->EntityID, &manager);
  record->EntityID = 0;
}

ObjMgrData* ObjMgrFindByEntityID(ObjMgr*, uint16_t entity) {
  const Hold manager;
  return entity < manager->entities.size() ? manager->entities[entity] : nullptr;
}

ObjMgrData* ObjMgrGetData(uint16_t entity) { return ObjMgrFindByEntityID(nullptr, entity); }

}  // namespace quorl

// The numbers of entities: 1 to 65,535, the lowest free one next, 0 for none.
#pragma once

#include <cstdint>

#include "objmgr/registry.h"

namespace quorl {

uint16_t ObjMgrAddEntityID(ObjMgr*, ObjMgrData* record);  // its number; a new one if it has none
uint16_t ObjMgrNextAvailEntityID(ObjMgr*);                // reserves a number; 0 when all are used
void ObjMgrRecycleEntityID(uint16_t entity, ObjMgr*);
void ObjMgrRemoveEntityIDFromRecycle(uint16_t entity, ObjMgr*);  // nobody gets this number any more
int32_t ObjMgrCountAssignedEntityIDs();                          // with 0, which is no entity's

ObjMgrData* ObjMgrFindByEntityID(ObjMgr*, uint16_t entity);
ObjMgrData* ObjMgrGetData(uint16_t entity);

}  // namespace quorl

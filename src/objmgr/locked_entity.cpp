#include "objmgr/locked_entity.h"

#include "objmgr/entity_ids.h"
#include "objmgr/load_cache.h"
#include "objmgr/manager.h"
#include "runtime/errors/error_post.h"

namespace quorl {

LockedEntity::LockedEntity(uint16_t entity, bool reload) {
  const Hold manager;
  auto* top = static_cast<Registered*>(ObjMgrFindByEntityID(manager, entity));
  if (!top) return;
  temp_load = top->tempload;
  on_hold = ObjMgrCheckHold() != 0;
  if (top->tempload == TL_CACHED && reload) {
    record = BioseqReload(top, true);
    if (!record) {
      post_error("Gather", SEV_ERROR, 0, 0, "IGCCBuild: Couldn't reload data from cache.");
    }
    return;
  }
  count_lock(manager, top);
  record = top;
}

LockedEntity::~LockedEntity() {
  if (record) ObjMgrLock(record->datatype, record->dataptr, false);
}

}  // namespace quorl

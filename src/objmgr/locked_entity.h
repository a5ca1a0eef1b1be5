// An entity that stays in memory, whole, for the length of a block.
#pragma once

#include "objmgr/registry.h"

namespace quorl {

class LockedEntity {
 public:
  LockedEntity(uint16_t entity, bool reload);  // `reload`: also when its contents were ditched
  ~LockedEntity();
  LockedEntity(const LockedEntity&) = delete;
  LockedEntity& operator=(const LockedEntity&) = delete;

  const ObjMgrData* record = nullptr;  // null when it can't be had
  uint8_t temp_load = TL_NOT_TEMP;     // as it was before
  bool on_hold = false;                // the cache of loaded records was held
};

}  // namespace quorl

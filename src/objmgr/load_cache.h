// The cache of records that fetch procedures have loaded.
//
// As long as such a record is locked it stays whole. Of the unlocked ones the five used last stay,
// too; the others lose their contents and are loaded again when somebody asks for them.
#pragma once

#include <cstdint>

#include "objmgr/registry.h"

namespace quorl {

bool ObjMgrSetTempLoad(ObjMgr*, const void* data);  // the record tree that holds the pointer
bool ObjMgrIsTemp(const void* data);
bool ObjMgrReap(ObjMgr*);  // ditches what is too much; false while the cache is held
// Ditches the unlocked one that was used longest ago; false when there is none, or while the cache
// is held.
bool ObjMgrReapOne(ObjMgr*);

// While the cache is held, nothing in it is ditched or freed. Each gives the new count.
int32_t ObjMgrSetHold();
int32_t ObjMgrClearHold();
int32_t ObjMgrCheckHold();

// What ObjMgrFreeCache frees, beside the types (which stand for ditched records of that type).
inline constexpr uint16_t kAllLoaded = 0;          // everything that was loaded, even when locked
inline constexpr uint16_t kAllUnlocked = OBJ_MAX;  // everything that was loaded and is not locked
bool ObjMgrFreeCache(uint16_t type);

}  // namespace quorl

// Data that other folders attach to an entity, or to the manager (entity 0), and messages about
// what happens to it. A record with a message function is a listener.
#pragma once

#include <cstdint>

#include "objmgr/registry.h"

namespace quorl {

enum : uint16_t {
  OMMSG_DELETE = 1,
  OMMSG_CREATE = 2,  // the entity got its number
  OMMSG_UPDATE = 3,
  OMMSG_SELECT = 4,
  OMMSG_DESELECT = 5,
  OMMSG_CACHED = 6,  // its contents are about to be freed
  OMMSG_TO_CLIPBOARD = 8,
  OMMSG_CONNECT = 9,  // it becomes a part of another record
  OMMSG_SETCOLOR = 10,
};

struct ObjMgrMessage {
  uint16_t message;  // OMMSG_...
  uint16_t entityID;
  uint32_t itemID = 0;
  uint16_t itemtype = 0, rowID = 0;
  uint16_t fromprocid = 0, toprocid = 0;  // 0 for all
  void* procmsgdata = nullptr;            // the sender's own
  const SeqLoc* region = nullptr;         // part of the item, while the listener runs
  uint8_t regiontype = 0;                 // REGION_... (selection.h)
  uint8_t rgb[3] = {0, 0, 0};             // of OMMSG_SETCOLOR
  ObjMgrUserData* listener = nullptr;     // the record that is being called
};

struct ObjMgrUserData {
  uint16_t procid, proctype, userkey;            // 0 matches any in searches
  DataValue data;                                // the owner's own
  RecordFree freefunc;                           // gets data.pointer_value; may be null
  int16_t (*messagefunc)(const ObjMgrMessage*);  // gives OMRET_...; may be null
  ObjMgrUserData* next;
};

// A new record, to be filled by the caller; null when the entity does not exist.
ObjMgrUserData* ObjMgrAddUserData(uint16_t entity, uint16_t procid, uint16_t proctype,
                                  uint16_t userkey);
ObjMgrUserData* ObjMgrGetUserData(uint16_t entity, uint16_t procid, uint16_t proctype,
                                  uint16_t userkey);
// Removes all matching records; true when there was one. An entity with the option
// OMOPT_FREE_IF_NO_LISTENER goes with its last listener.
bool ObjMgrFreeUserData(uint16_t entity, uint16_t procid, uint16_t proctype, uint16_t userkey);
uint16_t OMGetNextUserKey();
// Removes all user data of an entity when no procedure but the desktop's has any left.
void DeleteRemainingViews(uint16_t entity);

// Tell the listeners of an entity, and the manager's. An update or a deletion also clears the
// entity's feature index, and a deletion deselects the item. False when there is no such entity.
bool ObjMgrSendMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type);
bool ObjMgrSendProcMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type,
                       uint16_t fromprocid, uint16_t toprocid, void* procmsgdata);
bool ObjMgrSendRowMsg(uint16_t message, uint16_t entity, uint32_t item_id, uint16_t item_type,
                      uint16_t row);

}  // namespace quorl

// What the user has selected: items of entities, or stretches of them. And the clipboard, which
// holds one entity. The listeners of an entity (user_data.h) hear of each change.
#pragma once

#include <cstdint>

#include "objmgr/registry.h"

namespace quorl {

enum : uint8_t {
  REGION_NONE = 0,  // the whole item
  REGION_LOCATION = 1,
};

struct SelStruct {
  uint16_t entityID, itemtype;
  uint32_t itemID;
  SeqLoc* region;  // owned: one interval, or null
  uint8_t regiontype;
  SelStruct *prev, *next;
};

// The first selected item. Use the list while the manager's lock is held, or while no other thread
// selects anything.
SelStruct* ObjMgrGetSelected();

// Selecting takes over the region. Entity 0 stands for everything: all is deselected.
// Selects this and nothing else. False when there is no such entity.
bool ObjMgrSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                  SeqLoc* region);
// Extends a selected region that the new one overlaps, touches or covers, and cuts back one that it
// lies in. Otherwise the item is added to the list. Always false.
bool ObjMgrAlsoSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                      SeqLoc* region);
// Deselects the items that match, where number and type 0 match any; or a region of them, also one
// inside a selected region. False when nothing was deselected.
bool ObjMgrDeSelect(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                    const SeqLoc* region);
bool ObjMgrDeSelectAll();

// Tells the listeners to give an item a colour: red, green and blue.
bool ObjMgrSetColor(uint16_t entity, uint32_t item_id, uint16_t item_type, uint8_t region_type,
                    const SeqLoc* region, const uint8_t* rgb);

// Puts an entity on the clipboard, given by number or, for entity 0, by its top record. What was
// there before is freed.
bool ObjMgrAddToClipBoard(uint16_t entity, void* data);
bool ObjMgrFreeClipBoard();
ObjMgrData* ObjMgrGetClipBoard();  // null when it is empty

}  // namespace quorl

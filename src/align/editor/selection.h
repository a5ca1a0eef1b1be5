// What the alignment editor knows of the items that it shows, and of those that its user has
// selected.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "objects/location.h"
#include "objmgr/selection.h"
#include "runtime/record.h"

namespace quorl {

// A piece of a feature or a sequence.
struct SelEdStruct {
  uint16_t entity_id = 0, item_type = 0;  // OBJ_...
  uint32_t item_id = 0;
  Owned<SeqLoc, SeqLocFree> region;  // in columns; null for none
  std::string label;
  std::shared_ptr<void> data;  // the editor's own
  bool visible = true;
};
struct EditedItem {
  uint8_t kind;                     // SEQFEAT_... of a feature
  std::vector<SelEdStruct> pieces;  // in the order of its location
};
using EditedItems = std::vector<EditedItem>;

// The region of all pieces on the sequence: an interval or a mix, its start uncertain if asked for.
// Null when a piece has none.
SeqLoc* sesp_to_slp(const std::vector<SelEdStruct>& pieces, const SeqAlign* aligns,
                    const SeqLoc* locations, bool fuzzy);
// The item, and there the piece that holds the position (below 0: any). Kind 255 stands for any.
const SelEdStruct* get_feat_fromid(const EditedItems& items, uint8_t kind, uint16_t entity,
                                   uint32_t item_id, int32_t position);
// Removes the first item of this kind that is the piece's own and covers it. False for none.
bool del_ssp_fromid(EditedItems* items, uint8_t kind, const SelEdStruct& piece);

// ---- The selection that all tools share. Items without a region don't count.

int32_t GetNumberObjMgrSelect(uint16_t item_type = 0);          // 0: of any type
const SelStruct* getOMselect_for_itemtype(uint16_t item_type);  // the first, or null
const SelStruct* is_selectedbyID(uint16_t entity, uint32_t item_id, uint16_t item_type);
int32_t getminpos_fromOMselect(uint16_t item_type);  // where the first region begins, -1 for none
// The first selected coding region among the editor's features.
const SelEdStruct* getCDSselect(const EditedItems& features);

// Makes one region of those of an item that overlap or touch. True when that changed anything.
bool AfterAlsoSelect();

}  // namespace quorl

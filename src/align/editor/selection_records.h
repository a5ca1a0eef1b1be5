// The object manager's selection records outside of its own list: made, copied and compared.
#pragma once

#include <cstdint>

#include "objmgr/selection.h"

namespace quorl {

// Takes the region over, which may be null.
SelStruct* SelStructNew(uint16_t entity, uint32_t item_id, uint16_t item_type, SeqLoc* region);
SelStruct* SelStructAdd(SelStruct* chain, SelStruct* item);  // appends it; gives the chain
SelStruct* SelStructDel(SelStruct* item);                    // frees one, the next all; always null
SelStruct* SelStructDelList(SelStruct* chain);
// Copies outside of any chain: into a record, whose region goes, or into a new one. Null after a
// message for an item that should have a region, but hasn't.
SelStruct* SelStructCpy(const SelStruct& item, SelStruct* copy);
SelStruct* SelStructDup(const SelStruct& item);

// An item by its numbers. In a question 255 stands for any.
struct ItemNumbers {
  uint16_t entity;
  uint32_t item_id;
  uint16_t item_type;
  bool operator==(const ItemNumbers&) const = default;
};
inline constexpr uint8_t kAnyNumber = 255;
bool is_sameId(const ItemNumbers& item, const ItemNumbers& wanted);

bool checkssp_for_editor(const SelStruct& item);          // does it have a region?
bool is_samessp(const SelStruct& a, const SelStruct& b);  // the same item
bool is_samepos(const SelStruct& a, const SelStruct& b);  // and the same region of it

}  // namespace quorl

// The object manager's selection records outside of its own list: made, copied and compared.
#pragma once

#include <cstdint>

#include "objmgr/selection.h"

namespace quorl {

// Takes the region over, which may be null.
SelStruct* SelStructNew(uint16_t entity, uint32_t item_id, uint16_t item_type, SeqLoc* region);
SelStruct* SelStructDup(const SelStruct& item);              // outside of any chain
SelStruct* SelStructAdd(SelStruct* chain, SelStruct* item);  // appends it; gives the chain
SelStruct* SelStructDelList(SelStruct* chain);               // frees all; always null

bool checkssp_for_editor(const SelStruct& item);          // does it have a region?
bool is_samessp(const SelStruct& a, const SelStruct& b);  // the same item
bool is_samepos(const SelStruct& a, const SelStruct& b);  // and the same region of it

}  // namespace quorl

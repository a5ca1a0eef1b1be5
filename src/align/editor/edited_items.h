// The features and sequences that the alignment editor shows, in pieces.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "objects/location.h"
#include "objmgr/selection.h"
#include "runtime/record.h"

namespace quorl {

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
  std::vector<SelEdStruct> pieces;  // by their columns, whatever the strand
};
using EditedItems = std::vector<EditedItem>;

// Are they pieces of one item?
bool is_sameses(const SelEdStruct& a, const SelEdStruct& b);
bool is_samess_ses(const SelStruct& selected, const SelEdStruct& piece);

// Copies the item and its region over another piece, which keeps its label, or into a new one. The
// data stays with its owner.
void SelEdStructCpy(const SelEdStruct& piece, SelEdStruct* copy);
SelEdStruct SelEdStructDup(const SelEdStruct& piece);

// A selected item as a piece, its region on the kx number of the sequence where that has one.
SelEdStruct ss_to_ses(const SelStruct& selected);
SelStruct* ses_to_ss(const SelEdStruct& piece);  // new, the caller's

// The region of all pieces on the sequence: an interval or a mix, its start uncertain if asked for.
// Null when a piece has none.
SeqLoc* sesp_to_slp(const std::vector<SelEdStruct>& pieces, const SeqAlign* aligns,
                    const SeqLoc* locations, bool fuzzy);
// The item, and there the piece that holds the position (below 0: any). Kind 255 stands for any.
const SelEdStruct* get_feat_fromid(const EditedItems& items, uint8_t kind, uint16_t entity,
                                   uint32_t item_id, int32_t position);
// Removes the first item of this kind that is the piece's own and covers it. False for none.
bool del_ssp_fromid(EditedItems* items, uint8_t kind, const SelEdStruct& piece);
void SeqfeatlistFree_fromID(EditedItems* items, uint16_t entity);  // all items of a record

// Shows or hides all pieces of an item.
void set_seqvisible(std::vector<SelEdStruct>* pieces, uint16_t entity, uint32_t item_id,
                    bool visible);
bool is_seqvisible(const std::vector<SelEdStruct>& pieces, uint16_t entity, uint32_t item_id);

}  // namespace quorl

// What the alignment editor does with the selection that all tools share. Items without a region
// don't count in its questions.
#pragma once

#include <cstdint>
#include <vector>

#include "align/editor/edited_items.h"
#include "align/editor/selection_records.h"

namespace quorl {

int32_t GetNumberObjMgrSelect();
int32_t checkOMss_for_itemtype(uint16_t item_type);             // how many are of that type
const SelStruct* getOMselect_for_itemtype(uint16_t item_type);  // the first, or null
// The first one that is_sameId() finds.
const SelStruct* is_selectedbyID(uint16_t entity, uint32_t item_id, uint16_t item_type);
int32_t getminpos_fromOMselect(uint16_t item_type);  // where the first region begins, -1 for none

// Features that only the editor knows are of this type.
inline constexpr uint16_t kOwnFeature = 254;

// The selected coding regions, among the features of the records and the editor's own: the first or
// null, and how many have data, or have none.
const SelEdStruct* getCDSselect(const EditedItems& features, const EditedItems& own_features);
int32_t checkCDSselect_forprotein(const EditedItems& features, const EditedItems& own_features,
                                  bool with_data);

// Everything from a feature's first piece to its last, as a new interval; null for none.
SeqLoc* checkseqlocfeature_for_editor(uint16_t entity, uint32_t item_id,
                                      const EditedItems& features);
// Gives that as their region to selected features that have none.
void checkselecttarvixfeature_for_editor(const EditedItems& features);

// A sequence of the edited alignment, as the object manager knows it.
struct EditedSequence {
  const SeqId* id;  // the alignment's own
  uint16_t entity_id;
  uint32_t item_id;
};
std::vector<EditedSequence> edited_sequences(const SeqAlign* align);  // those that can be had
// Selects all of them, from their first position to `stop`, as items of that type.
void SelectType(const std::vector<EditedSequence>& sequences, uint16_t item_type, int32_t stop);

// Makes one region of those of an item that overlap or touch. True when that changed anything.
bool AfterAlsoSelect();

void ObjMgrSelectPrint();  // for debugging: appends to the file "LogFile"

}  // namespace quorl

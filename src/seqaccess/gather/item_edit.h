// What editing tools do with items of a record that they name by number: find them, take them out,
// put others there, copy and replace them, and hand them to registered procedures.
//
// The item is the input of the control block (types_procs.h), or with `selected` the first that the
// user has selected. Item 0 or 1 of the top record's type, or of none, is the whole entity.
//
// All give false after a message when it can't be done. A change marks the entity as dirty and
// drops its feature index.
#pragma once

#include <cstdint>

#include "objmgr/types_procs.h"

namespace quorl {

// Finds the item: fills input_data, and for a sequence or set its entry in input_choice.
bool GatherDataForProc(ObjMgrProcControl* control, bool selected);
// The same, and takes the item out of its record; it then belongs to the caller. A whole entity
// stays as it is.
bool DetachDataForProc(ObjMgrProcControl* control, bool selected);
// Puts output_data (of output_itemtype), which the record takes over, into the item or before it.
bool AttachDataForProc(ObjMgrProcControl* control, bool selected);
// A copy for the caller in output_data, for a sequence or set with its entry in output_choice.
bool CopyDataForProc(ObjMgrProcControl* control, bool selected);
// Gives the item the contents of output_data, which must be of the same type and is freed with the
// old ones. Pointers to the item stay good.
bool ReplaceDataForProc(ObjMgrProcControl* control, bool selected);

// Exchanges the contents of two records of a type. Each keeps its place in its list.
bool GatherOverWrite(void* record, void* other, uint16_t type);

// Runs the procedures of a type for an item, in the order of priority, until one is done. Those for
// the item's subtype come first, then those for any. A type or subtype of 0 is the item's own.
// Gives the last answer (OMRET_...), 4 when there was no procedure, 0 without the item.
inline constexpr int16_t kNoProcedure = 4;
int16_t GatherProcLaunch(uint16_t proctype, bool selected, uint16_t entity, uint32_t item_id,
                         uint16_t item_type, uint16_t inputtype, uint16_t subinputtype,
                         uint16_t outputtype);
// One procedure, by its number, else by name and type.
int16_t GatherSpecificProcLaunch(uint16_t procid, const char* procname, uint16_t proctype,
                                 bool selected, uint16_t entity, uint32_t item_id,
                                 uint16_t item_type);

}  // namespace quorl

/*
 * Edits single items of an entity and runs registered procedures on them. The five calls ending in
 * DataForProc differ only in the Operation that they give to run, which takes the item's numbers
 * from the control block or the selection, lets find_entity recognise a whole entity, and has
 * GatherItem call the operation on the item found. Input and result both travel in the one
 * ObjMgrProcControl. Replacing goes through GatherOverWrite, which exchanges contents and leaves
 * the records where they are. The launchers gather the item into a fresh control block first and
 * then hand that block to the procedures.
 */
#include "seqaccess/gather/item_edit.h"

#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/graph.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/selection.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/item_attach.h"
#include "seqaccess/gather/item_links.h"

namespace quorl {

namespace {

// Posts the message and gives false, so that a caller can refuse in a single return statement.
template <class... Values>
bool fail(const char* format, Values... values) {
  post_error("Gather", SEV_ERROR, 0, 0, format, values...);
  return false;
}

bool is_sequence_or_set(uint16_t type) { return type == OBJ_BIOSEQ || type == OBJ_BIOSEQSET; }

// ---- What is done with the item that was found

void give_item(ObjMgrProcControl* control, const GatherItemContext& found) {
  // Other items get no more than this. A sequence or set with an entry also gets that entry as its
  // choice; without one, both choice fields stay as they were.
  control->input_data = found.this_item;
  if (!is_sequence_or_set(found.this_type) || !found.entry) return;
  control->input_choice = found.entry;
  control->input_choicetype = OBJ_SEQENTRY;
}

bool gather_item(ObjMgrProcControl* control, const GatherItemContext& found) {
  give_item(control, found);
  return true;
}

// Takes the item out through the link that points to it. Without such a link it gives false before
// anything has changed.
bool detach_item(ObjMgrProcControl* control, const GatherItemContext& found) {
  if (!found.previous_link) return false;
  give_item(control, found);
  // For a sequence or set this node is the entry, not this_item. With A, B and C in a list and B
  // found, the link in A becomes C and B's own next becomes null, so the caller doesn't get C
  // along with B. Where next_link gives null the item stands alone, and its field is simply
  // emptied.
  void* const node = *found.previous_link;
  void** const next = next_link(found.this_type, node);
  *found.previous_link = next ? std::exchange(*next, nullptr) : nullptr;
  ObjMgrDetach(found.this_type, found.this_item);
  return true;
}

// A missing record and one that doesn't fit are refused with the same message. On success
// output_data still points to the record, though it now belongs to the target.
bool attach_output(ObjMgrProcControl* control, const GatherItemContext& found) {
  const uint16_t type = control->output_itemtype;
  void* const record = control->output_data;
  const Hold manager;
  if (!record || !attach_item(found, type, record)) {
    return fail("AttachDataProc: [%d] into [%d]", type, found.this_type);
  }
  // The record is now part of the target and no longer one of its own, which is how copy_item
  // registers a copy of such a type.
  if (!is_sequence_or_set(type) && type != OBJ_SEQENTRY) ObjMgrDelete(type, record);
  return true;
}

// A sequence or set is copied together with its entry where it has one, so the copy is made as
// OBJ_SEQENTRY while output_itemtype still names the sequence or set. output_data then points to
// the record inside the copied entry, and output_choice to the entry.
bool copy_item(ObjMgrProcControl* control, const GatherItemContext& found) {
  const bool with_entry = is_sequence_or_set(found.this_type) && found.entry;
  const uint16_t type = with_entry ? uint16_t{OBJ_SEQENTRY} : found.this_type;
  if (!ObjMgrTypeFind(nullptr, type, nullptr, nullptr)) {
    return fail("CopyDataProc: can't find type [%d]", type);
  }
  void* const copy = ObjMgrMemCopy(type, with_entry ? found.entry : found.this_item);
  if (!copy) return false;
  control->output_data = copy;
  control->output_itemtype = found.this_type;
  if (with_entry) {
    control->output_choice = copy;
    control->output_choicetype = OBJ_SEQENTRY;
    control->output_data = static_cast<SeqEntry*>(copy)->data.pointer_value;
  } else if (!is_sequence_or_set(type) && type != OBJ_SEQSUB) {
    // Bare sequences and sets, entries and submissions are not added here.
    ObjMgrAdd(type, copy);
  }
  return true;
}

// The new contents move into the record at this_item and the old ones into the caller's record,
// which is then freed. When the exchange is refused, output_data stays with the caller.
bool replace_item(ObjMgrProcControl* control, const GatherItemContext& found) {
  const uint16_t type = found.this_type;
  if (!ObjMgrTypeFind(nullptr, type, nullptr, nullptr)) {
    return fail("ReplaceDataProc: can't find type [%d]", type);
  }
  void* const record = control->output_data;
  if (!GatherOverWrite(found.this_item, record, type)) return false;
  // What it holds now is the old contents.
  SeqEntry* const entry = is_sequence_or_set(type) ? SeqMgrGetSeqEntryForData(record) : nullptr;
  // Cleared so that the caller isn't left with a pointer to the record that is freed next.
  control->output_data = nullptr;
  if (entry) {
    SeqEntryFree(entry);
  } else {
    ObjMgrFree(type, record);
  }
  return true;
}

// ---- Finding the item

struct Operation {
  const char* name;
  bool (*act)(ObjMgrProcControl*, const GatherItemContext&);
  // run marks the entity dirty and drops its feature indexes just for these.
  bool changes_record;
};
constexpr Operation kGather{"GatherDataForProc", gather_item, false};
constexpr Operation kDetach{"DetachDataForProc", detach_item, true};
constexpr Operation kAttach{"AttachDataForProc", attach_output, true};
constexpr Operation kCopy{"CopyDataForProc", copy_item, false};
constexpr Operation kReplace{"ReplaceDataForProc", replace_item, true};

// The numbers are copied out while the manager is held. Without a selection the control block
// stays as it was.
bool use_selected(ObjMgrProcControl* control) {
  const Hold manager;
  const SelStruct* selected = ObjMgrGetSelected();
  if (!selected) return false;
  control->input_entityID = selected->entityID;
  control->input_itemID = selected->itemID;
  control->input_itemtype = selected->itemtype;
  return true;
}

// Looks whether the entity is there, and whether all of it is meant.
bool find_entity(ObjMgrProcControl* control, const char* name) {
  const Hold manager;
  const ObjMgrData* top = ObjMgrFindByEntityID(manager, control->input_entityID);
  if (!top) return fail("%s: can't match entityID", name);
  const uint16_t type = control->input_itemtype;
  // Item 0 of type 0 passes this test and means the whole entity, as does item 1 of the top's
  // type. Item 1 of another type, or item 2 of any, is left for GatherItem to look up.
  if (control->input_itemID > 1 || (type != 0 && type != top->datatype)) return true;
  control->whole = true;
  control->input_itemID = 1;
  control->input_itemtype = top->datatype;
  control->input_data = top->dataptr;
  control->input_choice = top->choice;
  control->input_choicetype = top->choicetype;
  return true;
}

bool run(const Operation& operation, ObjMgrProcControl* control, bool selected) {
  if (selected && !use_selected(control)) return false;
  const uint16_t entity = control->input_entityID;
  // This uses the numbers as they were given, so it has to come before find_entity, which may turn
  // item 0 into 1 and type 0 into the top's type.
  if (operation.act == detach_item) {
    ObjMgrDeSelect(entity, control->input_itemID, control->input_itemtype, REGION_NONE, nullptr);
  }
  if (!find_entity(control, operation.name)) return false;
  // find_entity has already filled in the input. A whole entity isn't unlinked from anything, so
  // it isn't marked as changed either.
  if (control->whole && (operation.act == gather_item || operation.act == detach_item)) return true;
  // Tested after find_entity, which may have filled in a type of 0. GatherOverWrite casts both
  // records to one type, so unequal types must stop here.
  if (operation.act == replace_item) {
    if (control->input_itemtype != control->output_itemtype) {
      return fail("%s: input type %d != output type %d", operation.name, control->input_itemtype,
                  control->output_itemtype);
    }
    if (!control->output_data) return fail("%s: no output_data", operation.name);
  }

  // The callback captures nothing and finds all it needs through user_data. It returns false in
  // any case, so success is told through done.
  struct Request {
    const Operation& operation;
    ObjMgrProcControl* control;
    bool done;
  } request{operation, control, false};
  GatherParams params{};
  params.no_reload = control->no_reload;
  const auto act = [](GatherItemContext* found) {
    auto& request = *static_cast<Request*>(found->user_data);
    request.done = request.operation.act(request.control, *found);
    return false;
  };
  if (!GatherItem(entity, control->input_itemID, control->input_itemtype, &request, act, &params)) {
    return fail("%s: can't do the gather", operation.name);
  }
  // An operation that refused leaves done false, and the entity is then not marked.
  if (request.done && operation.changes_record) {
    ObjMgrSetDirtyFlag(entity, true);
    SeqMgrClearFeatureIndexes(entity, nullptr);
  }
  return request.done;
}

// ---- Exchanging contents

// Exchanges two records but for the members that tie each to its place.
template <class T, class... Members>
bool exchange(void* record, void* other, Members T::*... kept) {
  // Everything is swapped first, then the kept members are swapped back. If a has next X and data
  // P, and b has next Y and data Q, a ends with next X and data Q. Without kept members the whole
  // records change places.
  auto &a = *static_cast<T*>(record), &b = *static_cast<T*>(other);
  std::swap(a, b);
  (std::swap(a.*kept, b.*kept), ...);
  return true;
}

// Sets know their members, and members their set.
void link_members(BioseqSet* set) {
  // Needed for both sets after an exchange: the member entries have moved, but are still linked to
  // the set they came from.
  for (SeqEntry& member : each(set->seq_set)) SeqMgrLinkSeqEntry(&member, OBJ_BIOSEQSET, set);
}

// ---- Launching

int16_t ask(ObjMgrProc* proc, ObjMgrProcControl* control) {
  control->proc = proc;
  const int16_t answer = proc->func(control);
  if (answer == OMRET_ERROR) Qel_ErrShow();
  return answer;
}

// False when there should be an item and there is none.
bool prepare(ObjMgrProcControl* control, bool selected, uint16_t entity, uint32_t item_id,
             uint16_t item_type) {
  control->input_entityID = entity;
  control->input_itemID = item_id;
  control->input_itemtype = item_type;
  // With neither a selection nor an entity the launch goes on without an item, and the procedure
  // sees null input data.
  const bool wants_item = selected || entity != 0;
  return !wants_item || GatherDataForProc(control, selected);
}

}  // namespace

bool GatherDataForProc(ObjMgrProcControl* control, bool selected) {
  return run(kGather, control, selected);
}
bool DetachDataForProc(ObjMgrProcControl* control, bool selected) {
  return run(kDetach, control, selected);
}
bool AttachDataForProc(ObjMgrProcControl* control, bool selected) {
  return run(kAttach, control, selected);
}
bool CopyDataForProc(ObjMgrProcControl* control, bool selected) {
  return run(kCopy, control, selected);
}
bool ReplaceDataForProc(ObjMgrProcControl* control, bool selected) {
  return run(kReplace, control, selected);
}

// Null records are refused without a message. The casts aren't checked, so both records must
// really be of the given type.
bool GatherOverWrite(void* record, void* other, uint16_t type) {
  if (!record || !other) return false;
  switch (type) {
    case OBJ_BIOSEQ:
      // All but these three members moves, so both sequences have to be entered anew in the index.
      // The result is that of the second call.
      exchange(record, other, &Bioseq::index, &Bioseq::entry, &Bioseq::data_record);
      SeqMgrReplaceInBioseqIndex(static_cast<Bioseq*>(record));
      return SeqMgrReplaceInBioseqIndex(static_cast<Bioseq*>(other));
    case OBJ_BIOSEQSET:
      exchange(record, other, &BioseqSet::index, &BioseqSet::entry);
      link_members(static_cast<BioseqSet*>(record));
      link_members(static_cast<BioseqSet*>(other));
      return true;
    case OBJ_SEQANNOT:
      return exchange(record, other, &SeqAnnot::index, &SeqAnnot::next);
    case OBJ_SEQFEAT:
    case OBJ_BIOSEQ_MAPFEAT:
      return exchange(record, other, &SeqFeat::index, &SeqFeat::next);
    case OBJ_SEQGRAPH:
      return exchange(record, other, &SeqGraph::index, &SeqGraph::next);
    case OBJ_SEQALIGN:
    case OBJ_SEQHIST_ALIGN:
      return exchange(record, other, &SeqAlign::index, &SeqAlign::next);
    case OBJ_SEQSUB:
      return exchange(record, other, &SeqSubmit::index);
    case OBJ_SUBMIT_BLOCK:
      return exchange<SubmitBlock>(record, other);
    case OBJ_SEQSUB_CONTACT:
      return exchange<ContactInfo>(record, other);
    case OBJ_SEQHIST:
      return exchange<SeqHist>(record, other);
    case OBJ_SEQSUB_CIT:
      return exchange<CitSub>(record, other);
    case OBJ_SEQDESC:
    case OBJ_ANNOTDESC:
    case OBJ_BIOSEQ_SEG:
    case OBJ_PUB:
    case OBJ_SEQFEAT_CIT:
    case OBJ_PUB_SET:
    case OBJ_SEQLOC:
    case OBJ_SEQID: {
      // The next links aren't touched, so both nodes stay in their own lists.
      auto &a = *static_cast<ValNode*>(record), &b = *static_cast<ValNode*>(other);
      std::swap(a.choice, b.choice);
      std::swap(a.data, b.data);
      return true;
    }
    default:
      return fail("ObjMgrOverWrite: unsupported type %d", type);
  }
}

int16_t GatherProcLaunch(uint16_t proctype, bool selected, uint16_t entity, uint32_t item_id,
                         uint16_t item_type, uint16_t inputtype, uint16_t subinputtype,
                         uint16_t outputtype) {
  ObjMgrProcControl control{};
  if (!prepare(&control, selected, entity, item_id, item_type)) return 0;
  if (inputtype == 0) inputtype = control.input_itemtype;
  // The subtype can be worked out just when the procedures are sought for the item's own type and
  // its data is at hand.
  if (subinputtype == 0 && inputtype == control.input_itemtype && control.input_data) {
    const ObjMgrType* type = ObjMgrTypeFind(nullptr, inputtype, nullptr, nullptr);
    if (type) subinputtype = uint16_t(type->subtypefunc(control.input_data));
  }
  int16_t answer = kNoProcedure;
  // With a subtype of 5 the first round asks the procedures for 5 and the second those for 0. With
  // 0 one round covers both, hence the break below; a second would ask the same procedures again.
  for (const uint16_t subtype : {subinputtype, uint16_t{0}}) {
    ObjMgrProc* proc = nullptr;
    while ((proc = ObjMgrProcFindNext(nullptr, proctype, inputtype, outputtype, proc))) {
      if (proc->subinputtype != subtype) continue;
      // Each procedure gets the same control block, so what one changes in it the next one sees.
      answer = ask(proc, &control);
      if (answer == OMRET_DONE) return answer;
    }
    if (subinputtype == 0) break;
  }
  return answer;
}

int16_t GatherSpecificProcLaunch(uint16_t procid, const char* procname, uint16_t proctype,
                                 bool selected, uint16_t entity, uint32_t item_id,
                                 uint16_t item_type) {
  ObjMgrProcControl control{};
  if (!prepare(&control, selected, entity, item_id, item_type)) return 0;
  ObjMgrProc* proc = ObjMgrProcFind(nullptr, procid, procname, proctype);
  // An unknown procedure gives 0, just as a missing item does, and not kNoProcedure.
  return proc ? ask(proc, &control) : int16_t{0};
}

}  // namespace quorl

#include "objmgr/bioseq_lock.h"

#include <utility>

#include "objects/general.h"
#include "objects/location.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/load_cache.h"
#include "objmgr/manager.h"
#include "objmgr/user_data.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Literals of delta sequences have identifiers that stand for no record.
bool is_literal(const SeqId* id) {
  if (id->choice != SEQID_GENERAL) return false;
  const Dbtag* tag = record_of<Dbtag>(id);
  return tag && Qel_StringCmp(tag->db, "SeqLit") == 0;
}

// Asks a fetch procedure. For a record that it has loaded before, `entity` leads it to its notes.
Registered* ask(ObjMgr& manager, const ObjMgrProc* proc, const SeqId* id, uint16_t entity) {
  ObjMgrProcControl control{};
  control.input_data = const_cast<SeqId*>(id);
  control.input_entityID = entity;
  control.proc = proc;
  return run_procedure(manager, &control) == OMRET_DONE ? ObjMgrLookup(manager, control.output_data)
                                                        : nullptr;
}

Registered* keep(ObjMgr& manager, Registered* fresh) {
  Registered* top = manager.top_of(fresh);
  if (top && top->tempload == TL_NOT_TEMP) enter_cache(manager, top);
  return fresh;
}

Registered* fetch(ObjMgr& manager, const SeqId* id) {
  const BioseqFetchFunc fetch_top = manager.fetch;
  if (!fetch_top) return nullptr;
  // What the usual function puts into the cache could be ditched again before it is locked. Another
  // one may give a record that never was loaded: that one must stay whole.
  const bool is_usual = fetch_top == BSFetchFunc;
  Bioseq* fresh;
  {
    const Pause pause(manager);
    fresh = fetch_top(id, !is_usual);
  }
  Registered* sequence = fresh ? ObjMgrLookup(manager, fresh) : nullptr;
  return sequence && is_usual ? keep(manager, sequence) : sequence;
}

// Loads a record once more, by the procedure that has loaded it before if that can be told.
Registered* fetch_again(ObjMgr& manager, const Registered* top, const SeqId* id) {
  for (const ObjMgrUserData& notes : each(top->userdata)) {
    if (notes.proctype != OMPROC_FETCH) continue;
    const ObjMgrProc* proc = ObjMgrProcFind(&manager, notes.procid, nullptr, 0);
    if (!proc) continue;
    if (proc->outputtype != OBJ_BIOSEQ) return nullptr;
    if (Registered* fresh = ask(manager, proc, id, top->EntityID)) return keep(manager, fresh);
    break;
  }
  return fetch(manager, id);
}

// Decides between a record in memory and a newly loaded copy. The older one stays, because others
// may point at it, and takes over the contents if it had lost its own. Only when the source holds
// something else by now does the new one replace it.
Registered* settle(ObjMgr& manager, Registered* older, Registered* fresh) {
  Registered *older_top = manager.top_of(older), *fresh_top = manager.top_of(fresh);
  const bool are_two = older_top && fresh_top && older_top != fresh_top;
  if (!are_two || fresh_top->lockcnt > 0) return fresh;
  const bool is_copy = fresh_top->tempload != TL_NOT_TEMP;
  if (older_top->tempload == TL_CACHED &&
      !(is_copy && restore_contents(manager, older_top, fresh_top))) {
    SeqMgrDeleteIndexesInRecord(manager, older_top);
    return fresh;
  }
  if (!is_copy) return fresh;
  SeqMgrDeleteIndexesInRecord(manager, fresh_top);
  leave_cache(fresh_top);
  // Nobody may have locked the older one yet, but it must outlive the pause in which the other
  // goes.
  const RecordRef kept(older), kept_top(older_top);
  count_lock(manager, older_top);
  free_tree(manager, fresh_top);
  if (Registered* top = ObjMgrLookup(manager, kept_top)) {
    ++manager.hold;  // there is no other pause before the caller locks it
    release_lock(manager, top);
    --manager.hold;
  }
  return ObjMgrLookup(manager, kept);
}

// Null when the contents cannot be had. The record is locked, so it stays in any case.
Registered* BioseqReloadFunc(ObjMgr& manager, Registered* sequence, const SeqId* id) {
  const Registered* top = manager.top_of(sequence);
  if (Registered* fresh = fetch_again(manager, top, id)) return settle(manager, sequence, fresh);
  return top->tempload == TL_LOADED ? sequence : nullptr;  // another thread had more luck
}

Registered* fetch_new(ObjMgr& manager, const SeqId* id) {
  Registered* fresh = fetch(manager, id);
  if (!fresh) return nullptr;
  // Another thread may have fetched the same one meanwhile, and be first in the index.
  Registered* older = find_anywhere(manager, id, false);
  return older ? settle(manager, older, fresh) : fresh;
}

}  // namespace

Bioseq* lock_sequence(ObjMgr& manager, Registered* sequence, const SeqId* id) {
  while (sequence) {
    Registered* top = manager.top_of(sequence);
    if (!top) return nullptr;
    count_lock(manager, top);
    if (top->tempload != TL_CACHED) return static_cast<Bioseq*>(sequence->dataptr);
    Registered* loaded = BioseqReloadFunc(manager, sequence, id);
    if (loaded == sequence) return static_cast<Bioseq*>(sequence->dataptr);
    release_lock(manager, top);
    sequence = loaded;
  }
  return nullptr;
}

ObjMgrData* BioseqReload(ObjMgrData* record, bool lock) {
  if (!record || (record->datatype != OBJ_BIOSEQ && record->datatype != OBJ_BIOSEQSET)) {
    return nullptr;
  }
  const Hold manager;
  Registered* top = manager->top_of(static_cast<Registered*>(record));
  if (!top) return nullptr;
  if (top->tempload != TL_CACHED) {
    if (lock) count_lock(manager, top);
    return top;
  }
  // It can be found again by any of its sequences.
  SeqEntry tree = tree_of(top);
  Bioseq* any = nullptr;
  walk_entry(
      &tree, [](BioseqSet&) {}, [&](Bioseq& sequence) { any = &sequence; });
  Bioseq* loaded = any ? lock_sequence(manager, ObjMgrLookup(manager, any), any->id) : nullptr;
  if (!loaded) return nullptr;
  top = manager->top_of(ObjMgrLookup(manager, loaded));
  if (!lock) release_lock(manager, top);
  return top;
}

Bioseq* BioseqLockById(const SeqId* id) {
  if (!id || is_literal(id)) return nullptr;
  const Hold manager;
  Registered* sequence = find_sequence(manager, id);
  if (!sequence && manager->fetch_on_lock) {
    sequence = find_anywhere(manager, id);  // outside of the thread's scope
    if (!sequence) sequence = fetch_new(manager, id);
  }
  return lock_sequence(manager, sequence, id);
}

Bioseq* BioseqLock(Bioseq* sequence) {
  if (sequence) ObjMgrLock(OBJ_BIOSEQ, sequence, true);
  return sequence;
}

bool BioseqUnlock(Bioseq* sequence) {
  return sequence && ObjMgrLock(OBJ_BIOSEQ, sequence, false) >= 0;
}

bool BioseqUnlockById(const SeqId* id) {
  const Hold manager;
  Bioseq* sequence = BioseqFindCore(id);
  if (sequence) BioseqUnlock(sequence);
  return sequence != nullptr;
}

Bioseq* BioseqFetch(const SeqId* id, bool temporary) {
  if (Bioseq* loaded = BioseqFind(id)) return loaded;
  const BioseqFetchFunc fetch_top = SeqMgrGetFetchTop();
  return id && fetch_top ? fetch_top(id, temporary) : nullptr;
}

Bioseq* BSFetchFunc(const SeqId* id, bool temporary) {
  const Hold manager;
  const ObjMgrProc* proc = nullptr;
  while ((proc = ObjMgrProcFindNext(manager, OMPROC_FETCH, OBJ_SEQID, OBJ_BIOSEQ, proc))) {
    const Registered* fresh = ask(manager, proc, id, 0);
    if (!fresh) continue;
    if (temporary) ObjMgrSetTempLoad(manager, fresh->dataptr);
    return static_cast<Bioseq*>(fresh->dataptr);
  }
  return nullptr;
}

BioseqFetchFunc SeqMgrGetFetchTop() {
  const Hold manager;
  return manager->fetch;
}
BioseqFetchFunc SeqMgrSetBSFetchTop(BioseqFetchFunc fetch_top) {
  const Hold manager;
  return std::exchange(manager->fetch, fetch_top);
}
bool SeqMgrSetFetchOnLock(bool fetch_on_lock) {
  const Hold manager;
  return std::exchange(manager->fetch_on_lock, fetch_on_lock);
}

bool SeqMgrFreeCache() { return ObjMgrFreeCache(OBJ_SEQENTRY); }

}  // namespace quorl

#include "objmgr/load_cache.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/manager.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

void move_to(RecordList& list, Registered* top) {
  if (top->cached_in) {
    list.splice(list.end(), *top->cached_in, top->cache_place);
  } else {
    top->cache_place = list.insert(list.end(), top);
  }
  top->cached_in = &list;
}

// What a record loses when it is ditched. Identifiers and length stay with it, so that it can still
// be found, and read by others without a lock.
void swap_contents(Bioseq& a, Bioseq& b) {
  std::swap(a.descr, b.descr);
  std::swap(a.fuzz, b.fuzz);
  std::swap(a.seq_data_type, b.seq_data_type);
  std::swap(a.seq_data, b.seq_data);
  std::swap(a.seq_ext_type, b.seq_ext_type);
  std::swap(a.seq_ext, b.seq_ext);
  std::swap(a.annot, b.annot);
  std::swap(a.hist, b.hist);
  a.index.entity_id = 0;  // its items are no longer numbered
}
void swap_contents(BioseqSet& a, BioseqSet& b) {
  std::swap(a.id, b.id);
  std::swap(a.coll, b.coll);
  std::swap(a.release, b.release);
  std::swap(a.date, b.date);
  std::swap(a.descr, b.descr);
  std::swap(a.annot, b.annot);
  a.index.entity_id = 0;
}

struct Members {
  std::vector<Bioseq*> sequences;
  std::vector<BioseqSet*> sets;

  explicit Members(SeqEntry tree) {
    walk_entry(
        &tree, [this](BioseqSet& set) { sets.push_back(&set); },
        [this](Bioseq& sequence) { sequences.push_back(&sequence); });
  }
};

// The contents of a ditched record, until they are freed.
class DitchedContents {
 public:
  explicit DitchedContents(const Members& members)
      : sequences_(members.sequences.size()), sets_(members.sets.size()) {
    for (size_t i = 0; i < sequences_.size(); ++i) {
      swap_contents(*members.sequences[i], sequences_[i]);
    }
    for (size_t i = 0; i < sets_.size(); ++i) swap_contents(*members.sets[i], sets_[i]);
  }
  void free() {
    for (Bioseq& sequence : sequences_) BioseqFreeComponents(&sequence);
    for (BioseqSet& set : sets_) BioseqSetFreeComponents(&set, true);
  }

 private:
  std::vector<Bioseq> sequences_;
  std::vector<BioseqSet> sets_;
};

// The feature index lets go of what it has from the contents.
void reap_index(ObjMgr& manager, Registered* top, const Members& members) {
  const auto reap = [](Registered* record) {
    if (record && record->extradata && record->reapextra) record->reapextra(record);
  };
  for (const Bioseq* sequence : members.sequences) reap(ObjMgrLookup(manager, sequence));
  reap(top);
}

void ditch(ObjMgr& manager, Registered* top) {
  top->tempload = TL_CACHED;
  move_to(manager.ditched, top);
  const SeqEntry tree = tree_of(top);
  if (!tree.data.pointer_value) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrReap: ditching unknown type");
    return;
  }
  const Members members(tree);
  if (top->indextime != 0) reap_index(manager, top, members);
  DitchedContents contents(members);
  ++manager.reaping;
  {
    const Pause pause(manager);
    contents.free();
  }
  --manager.reaping;
}

bool can_be_freed(const Registered* top) {
  if (top->choice ? top->choicetype == OBJ_SEQENTRY
                  : top->datatype == OBJ_BIOSEQ || top->datatype == OBJ_BIOSEQSET) {
    return true;
  }
  if (top->choice) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrFreeCache: unsupported choicetype[%d]",
               top->choicetype);
  } else {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrFreeCache: usupported datatype [%d]",
               top->datatype);
  }
  return false;
}

}  // namespace

SeqEntry tree_of(const Registered* top) {
  SeqEntry tree{};
  if (top->datatype == OBJ_BIOSEQ || top->datatype == OBJ_BIOSEQSET) {
    tree.choice = top->datatype == OBJ_BIOSEQ ? ENTRY_SEQ : ENTRY_SET;
    tree.data.pointer_value = top->dataptr;
  }
  return tree;
}

void count_lock(ObjMgr& manager, Registered* top) {
  ++top->lockcnt;
  if (top->tempload == TL_LOADED) move_to(manager.busy, top);
}

void release_lock(ObjMgr& manager, Registered* top) {
  if (--top->lockcnt > 0 || top->tempload != TL_LOADED) return;
  move_to(manager.idle, top);
  ObjMgrReap(&manager);
}

void enter_cache(ObjMgr& manager, Registered* top) {
  top->tempload = TL_LOADED;
  move_to(top->lockcnt > 0 ? manager.busy : manager.idle, top);
}

void leave_cache(Registered* top) {
  if (RecordList* list = std::exchange(top->cached_in, nullptr)) list->erase(top->cache_place);
  top->tempload = TL_NOT_TEMP;
}

bool restore_contents(ObjMgr& manager, Registered* ditched, Registered* fresh) {
  const Members old(tree_of(ditched)), loaded(tree_of(fresh));
  const bool same_tree =
      !old.sequences.empty() && old.sets.size() == loaded.sets.size() &&
      std::ranges::equal(old.sequences, loaded.sequences, [](const Bioseq* a, const Bioseq* b) {
        return SeqIdIn(b->id, a->id) && a->length == b->length;
      });
  if (!same_tree) return false;
  for (size_t i = 0; i < old.sequences.size(); ++i) {
    swap_contents(*old.sequences[i], *loaded.sequences[i]);
  }
  for (size_t i = 0; i < old.sets.size(); ++i) swap_contents(*old.sets[i], *loaded.sets[i]);
  enter_cache(manager, ditched);
  return true;
}

void free_tree(ObjMgr& manager, Registered* top) {
  void* data = top->dataptr;
  auto* wrapper = static_cast<SeqEntry*>(top->choice);
  const bool is_set = top->datatype == OBJ_BIOSEQSET;
  const Pause pause(manager);
  if (wrapper) {
    SeqEntryFree(wrapper);
  } else if (is_set) {
    BioseqSetFree(static_cast<BioseqSet*>(data));
  } else {
    BioseqFree(static_cast<Bioseq*>(data));
  }
}

bool ObjMgrSetTempLoad(ObjMgr*, const void* data) {
  const Hold manager;
  Registered* top = manager->top_of(ObjMgrLookup(manager, data));
  if (!top) return false;
  if (top->tempload != TL_CACHED) {
    enter_cache(manager, top);
    ObjMgrReap(manager);
  }
  return true;
}

bool ObjMgrIsTemp(const void* data) {
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, data);
  if (!record) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrIsTemp: pointer [%ld] not found",
               static_cast<long>(reinterpret_cast<intptr_t>(data)));
    return false;
  }
  const Registered* top = manager->top_of(record);
  return top && top->tempload != TL_NOT_TEMP;
}

bool ObjMgrReap(ObjMgr*) {
  const Hold manager;
  if (manager->hold > 0) return false;
  while (manager->idle.size() > kKeptUnlocked && ObjMgrReapOne(manager)) {
  }
  return true;
}

bool ObjMgrReapOne(ObjMgr*) {
  const Hold manager;
  if (manager->hold > 0 || manager->idle.empty()) return false;
  Registered* oldest = manager->idle.front();
  const RecordRef ref(oldest);
  ObjMgrSendMsgFunc(manager, oldest, OMMSG_CACHED);
  // A listener may have locked it or freed it.
  const bool still_idle =
      ObjMgrLookup(manager, ref) == oldest && oldest->cached_in == &manager->idle;
  if (still_idle) ditch(manager, oldest);
  return true;
}

int32_t ObjMgrSetHold() {
  const Hold manager;
  return ++manager->hold;
}

int32_t ObjMgrClearHold() {
  const Hold manager;
  if (manager->hold == 0) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrClearHold: hold = 0");
    return 0;
  }
  const int32_t left = --manager->hold;
  ObjMgrReap(manager);
  return left;
}

int32_t ObjMgrCheckHold() {
  const Hold manager;
  return manager->hold;
}

bool ObjMgrFreeCache(uint16_t type) {
  const Hold manager;
  if (manager->hold > 0) return true;
  std::vector<Registered*> unwanted;
  auto collect = [&](const RecordList& list, auto wanted) {
    for (Registered* top : list) {
      if (wanted(top) && can_be_freed(top)) unwanted.push_back(top);
    }
  };
  auto all = [](const Registered*) { return true; };
  auto unlocked = [](const Registered* top) { return top->lockcnt == 0; };
  if (type == kAllLoaded) {
    collect(manager->ditched, all);
    collect(manager->idle, all);
    collect(manager->busy, all);
  } else if (type == kAllUnlocked) {
    collect(manager->ditched, unlocked);
    collect(manager->idle, all);
  } else {
    collect(manager->ditched, [&](const Registered* top) {
      return unlocked(top) &&
             (ObjMgrMatch(type, top->datatype) || ObjMgrMatch(type, top->choicetype));
    });
  }
  // First nobody finds them any more, then they go.
  for (Registered* top : unwanted) {
    SeqMgrDeleteIndexesInRecord(manager, top);
    leave_cache(top);
  }
  for (Registered* top : unwanted) free_tree(manager, top);
  return true;
}

}  // namespace quorl

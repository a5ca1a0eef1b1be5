#include "objmgr/registry.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <utility>

#include "objects/entry.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "objmgr/selection.h"
#include "objmgr/user_data.h"
#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

// Tells without a lock that a pointer is not registered, as is true of nearly all that are freed.
// It counts the registered pointers by the middle part of their address. Records that are freed
// together lie close together, and so do their counters.
class AddressFilter {
 public:
  bool may_have(const void* data) const { return count(data).load(std::memory_order_relaxed) > 0; }
  void add(const void* data) { change(data, 1); }
  void remove(const void* data) { change(data, -1); }

 private:
  static constexpr size_t kCounters = size_t{1} << 20;
  static constexpr uint8_t kMany = 255;  // a counter that was there once never comes down
  static size_t place(const void* data) {
    return reinterpret_cast<uintptr_t>(data) / alignof(std::max_align_t) % kCounters;
  }
  const std::atomic<uint8_t>& count(const void* data) const { return counters_[place(data)]; }
  void change(const void* data, int by) {
    std::atomic<uint8_t>& counter = counters_[place(data)];
    const uint8_t now = counter.load(std::memory_order_relaxed);
    if (now != kMany) counter.store(uint8_t(now + by), std::memory_order_relaxed);
  }

  std::array<std::atomic<uint8_t>, kCounters> counters_{};
};
constinit AddressFilter registered_addresses;

// Addresses are reported as numbers.
long number_of(const void* pointer) {
  return static_cast<long>(reinterpret_cast<intptr_t>(pointer));
}

Registered* ObjMgrAddFunc(ObjMgr& manager, uint16_t type, void* data) {
  auto [place, is_new] = manager.records.try_emplace(data);
  Registered* record = &place->second;
  if (!is_new) return record;
  record->datatype = type;
  record->dataptr = data;
  record->options = manager.options;
  record->number = ++manager.last_number;
  registered_addresses.add(data);
  return record;
}

void set_wrapper(ObjMgr& manager, Registered* record, uint16_t type, SeqEntry* wrapper) {
  const auto old = manager.wrapped.find(record->choice);
  if (old != manager.wrapped.end() && old->second == record) manager.wrapped.erase(old);
  record->choicetype = type;
  record->choice = wrapper;
  if (wrapper) manager.wrapped[wrapper] = record;
}

// Sequences and sets know their entry and what they stand in, too: who walks up from them needs no
// numbered items.
void note_place(const Registered* record) {
  const auto note = [record](auto* own) {
    own->entry = static_cast<SeqEntry*>(record->choice);
    own->index.parent_type = record->parenttype;
    own->index.parent = record->parentptr;
  };
  if (record->datatype == OBJ_BIOSEQ) note(static_cast<Bioseq*>(record->dataptr));
  if (record->datatype == OBJ_BIOSEQSET) note(static_cast<BioseqSet*>(record->dataptr));
}

// An entity that ceases to be one: by deletion, or because it becomes a part of another.
void give_up_entity(ObjMgr& manager, Registered* record, uint16_t message) {
  ObjMgrSendMsgFunc(manager, record, message);
  deselect_entity(manager, record->EntityID);
  if (!std::exchange(record->being_freed, true)) {
    free_user_data(manager, std::exchange(record->userdata, nullptr));
  }
  release_entity(manager, record);
  record->being_freed = false;
}

void forget(ObjMgr& manager, Registered* record) {
  if (record->EntityID != 0) give_up_entity(manager, record, OMMSG_DELETE);
  if (record->lockcnt != 0) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrDelete: deleting locked element");
  }
  leave_cache(record);
  if (record == manager.clipboard) manager.clipboard = nullptr;
  if (record->extradata && record->freeextra) record->freeextra(record);
  set_wrapper(manager, record, 0, nullptr);
  registered_addresses.remove(record->dataptr);
  manager.records.erase(record->dataptr);
}

// Options and flags live in the manager for entity 0, else in the entity.
uint16_t* options_of(ObjMgr& manager, uint16_t entity) {
  if (entity == 0) return &manager.options;
  ObjMgrData* record = ObjMgrFindByEntityID(&manager, entity);
  return record ? &record->options : nullptr;
}

}  // namespace

Registered* ObjMgrLookup(ObjMgr& manager, const void* data) {
  const auto found = manager.records.find(data);
  return found == manager.records.end() ? nullptr : &found->second;
}

Registered* ObjMgrLookup(ObjMgr& manager, const RecordRef& ref) {
  Registered* record = ObjMgrLookup(manager, ref.data);
  return record && record->number == ref.number ? record : nullptr;
}

Registered* ObjMgr::top_of(Registered* record) {
  while (record && record->parentptr) {
    Registered* parent = ObjMgrLookup(*this, record->parentptr);
    if (!parent) {
      post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrFindTop: parentptr [%ld] not found",
                 number_of(record->parentptr));
    }
    record = parent;
  }
  return record;
}

Pause::Pause(const ObjMgr& manager) : levels_(manager.levels) {
  for (int32_t i = 0; i < levels_; ++i) ObjMgrUnlock();
}
Pause::~Pause() {
  for (int32_t i = 0; i < levels_; ++i) ObjMgrWriteLock();
}

// Never freed: records may still be freed while the program ends.
ObjMgr* ObjMgrGet() {
  static auto* const manager = new ObjMgr;
  return manager;
}

ObjMgr* ObjMgrWriteLock() {
  ObjMgr* manager = ObjMgrGet();
  QelMutexLockEx(&manager->mutex);
  ++manager->levels;
  return manager;
}
ObjMgr* ObjMgrReadLock() { return ObjMgrWriteLock(); }

bool ObjMgrUnlock() {
  ObjMgr* manager = ObjMgrGet();
  --manager->levels;
  return QelMutexUnlock(manager->mutex) == 0;
}

void ObjMgrResetAll() {
  const Hold manager;
  ObjMgrDeSelectAll();
  SeqMgrClearBioseqIndex();
  std::vector<ObjMgrUserData*> user_data{std::exchange(manager->userdata, nullptr)};
  for (auto& [data, record] : manager->records) {
    if (record.extradata && record.freeextra) record.freeextra(&record);
    user_data.push_back(record.userdata);
    registered_addresses.remove(data);
  }
  for (RecordList* list : {&manager->idle, &manager->busy, &manager->ditched}) list->clear();
  manager->records.clear();
  manager->wrapped.clear();
  manager->entities = {nullptr};
  manager->free_entities.clear();
  manager->clipboard = nullptr;
  manager->hold = 0;
  manager->options = 0;
  for (ObjMgrUserData* list : user_data) free_user_data(manager, list);
}

bool ObjMgrAdd(uint16_t type, void* data) {
  if (!data) return false;
  const Hold manager;
  ObjMgrAddFunc(manager, type, data);
  return true;
}

bool ObjMgrDelete(uint16_t, void* data) {
  if (!registered_addresses.may_have(data)) return false;
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, data);
  if (record) forget(manager, record);
  return record != nullptr;
}

uint16_t ObjMgrRegister(uint16_t type, void* data) {
  if (!data) return 0;
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, data);
  if (!record) {
    if (!ObjMgrTypeFind(manager, type, nullptr, nullptr)) {
      post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrRegister: invalid data type [%d]", type);
      return 0;
    }
    record = ObjMgrAddFunc(manager, type, data);
  }
  if (record->EntityID == 0 && record->parentptr) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrRegister: parent != NULL");
  }
  return ObjMgrAddEntityID(manager, record);
}

ObjMgrData* ObjMgrFindByData(ObjMgr*, const void* data) {
  if (!data) return nullptr;
  const Hold manager;
  if (Registered* record = ObjMgrLookup(manager, data)) return record;
  const auto wrapped = manager->wrapped.find(data);
  return wrapped == manager->wrapped.end() ? nullptr : wrapped->second;
}

ObjMgrData* ObjMgrFindTop(ObjMgr*, ObjMgrData* record) {
  const Hold manager;
  return manager->top_of(static_cast<Registered*>(record));
}

bool ObjMgrIsChild(const void* parent, const void* child) {
  if (!child) return false;
  if (parent == child) return true;
  const Hold manager;
  const Registered* record = ObjMgrLookup(manager, child);
  if (!record) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrIsChild: pointer [%ld] not found",
               number_of(child));
    return false;
  }
  if (!parent) return !record->parentptr;
  while (record && record->parentptr) {
    if (record->parentptr == parent) return true;
    record = ObjMgrLookup(manager, record->parentptr);
  }
  return false;
}

uint16_t ObjMgrGetEntityIDForPointer(const void* data) {
  const Hold manager;
  ObjMgrData* record = ObjMgrFindByData(manager, data);
  return record ? ObjMgrAddEntityID(manager, ObjMgrFindTop(manager, record)) : 0;
}

uint16_t ObjMgrGetEntityIDForChoice(const SeqEntry* entry) {
  return entry ? ObjMgrGetEntityIDForPointer(entry->data.pointer_value) : 0;
}

SeqEntry* ObjMgrGetChoiceForData(const void* data) {
  if (!data) return nullptr;
  const Hold manager;
  const ObjMgrData* record = ObjMgrFindByData(manager, data);
  if (record) return static_cast<SeqEntry*>(record->choice);
  post_error("ObjMgr", SEV_ERROR, 0, 0, "ChoiceGetChoiceForData: data not in ObjMgr");
  return nullptr;
}

SeqEntry* ObjMgrGetChoiceForEntityID(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* record = ObjMgrFindByEntityID(manager, entity);
  return record ? static_cast<SeqEntry*>(record->choice) : nullptr;
}

bool ObjMgrWholeEntity(const ObjMgrData* record, uint32_t item_id, uint16_t item_type) {
  if (!record || item_id > 1) return false;
  return item_type == (item_id == 0 ? uint16_t{OBJ_ALL} : record->datatype);
}

bool ObjMgrConnect(uint16_t type, void* data, uint16_t parent_type, void* parent) {
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, data);
  if (!record) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrConnect: pointer [%ld] type [%d] not found",
               number_of(data), type);
    return false;
  }
  if (parent) {
    if (record->EntityID != 0) give_up_entity(manager, record, OMMSG_CONNECT);
    leave_cache(record);  // from now on it comes and goes with the whole
  }
  record->parenttype = parent_type;
  record->parentptr = parent;
  note_place(record);
  if (!parent || ObjMgrLookup(manager, parent)) return true;
  post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrConnect: parent pointer [%ld] type [%d] not found",
             number_of(parent), parent_type);
  return false;
}

bool ObjMgrDetach(uint16_t type, void* data) {
  if (!data) return false;
  const Hold manager;
  Registered* record = ObjMgrAddFunc(manager, type, data);
  record->parenttype = 0;
  record->parentptr = nullptr;
  note_place(record);
  return true;
}

bool ObjMgrPassOn(const void* from, const void* to) {
  const Hold manager;
  Registered *old = ObjMgrLookup(manager, from), *heir = ObjMgrLookup(manager, to);
  if (!old || !heir || old->EntityID == 0 || heir->EntityID != 0) return false;
  leave_cache(old);
  heir->EntityID = std::exchange(old->EntityID, 0);
  manager->entities[heir->EntityID] = heir;
  heir->lockcnt = std::exchange(old->lockcnt, 0);
  heir->options = old->options;
  heir->clipboard = std::exchange(old->clipboard, false);
  if (heir->clipboard) manager->clipboard = heir;
  heir->dirty = old->dirty;
  heir->userdata = std::exchange(old->userdata, nullptr);
  return true;
}

bool ObjMgrSetChoice(uint16_t choice_type, SeqEntry* choice, void* data) {
  const Hold manager;
  if (Registered* record = ObjMgrLookup(manager, data)) {
    set_wrapper(manager, record, choice_type, choice);
    note_place(record);
    return true;
  }
  post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrChoice: pointer [%ld] type [%d] not found",
             number_of(data), choice_type);
  return false;
}

int32_t ObjMgrLock(uint16_t type, const void* data, bool lock) {
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, data);
  if (!record) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrLock: pointer [%ld] type [%d] not found",
               number_of(data), type);
    return -1;
  }
  Registered* top = manager->top_of(record);
  if (!top) return -1;
  if (lock) {
    count_lock(manager, top);
    return top->lockcnt;
  }
  if (top->lockcnt == 0) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrLock: unlocking 0 lockcnt");
    return -1;
  }
  const int32_t left = top->lockcnt - 1;
  release_lock(manager, top);
  return left;
}

uint16_t ObjMgrSetOptions(uint16_t options, uint16_t entity) {
  const Hold manager;
  uint16_t* bits = options_of(manager, entity);
  return bits ? *bits |= options : 0;
}
uint16_t ObjMgrClearOptions(uint16_t options, uint16_t entity) {
  const Hold manager;
  uint16_t* bits = options_of(manager, entity);
  return bits ? *bits &= uint16_t(~options) : 0;
}
uint16_t ObjMgrGetOptions(uint16_t entity) {
  const Hold manager;
  const uint16_t* bits = options_of(manager, entity);
  return bits ? *bits : 0;
}
bool ObjMgrTestOptions(uint16_t options, uint16_t entity) {
  return ObjMgrGetOptions(entity) & options;
}

bool ObjMgrSetDirtyFlag(uint16_t entity, bool dirty) {
  const Hold manager;
  ObjMgrData* record = ObjMgrFindByEntityID(manager, entity);
  if (record) record->dirty = dirty;
  return record != nullptr;
}
bool ObjMgrGetDirtyFlag(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* record = ObjMgrFindByEntityID(manager, entity);
  return record && record->dirty;
}

}  // namespace quorl

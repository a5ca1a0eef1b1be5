// The registry of the records in memory: what type a pointer has, which record holds it, how often
// it is locked, and the number (entity) by which the rest of the system names a whole record tree.
//
// One lock guards the registry and the index of sequences by identifier. Every function takes it
// itself, and a thread that holds it may take it again. Functions of other folders (destructors,
// listeners, fetch procedures) are always called without it.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "objects/registry_hooks.h"

namespace quorl {

struct ObjMgr;  // the manager; its insides are nobody else's
struct ObjMgrUserData;
struct Registered;

enum : uint8_t {
  TL_NOT_TEMP = 0,
  TL_LOADED = 1,  // by a fetch procedure, and complete
  TL_CACHED = 2,  // its contents were freed to save memory; what is left serves to load them again
};
inline constexpr uint16_t OMOPT_FREE_IF_NO_LISTENER = 1;

// What is known of one registered pointer. It stays in place until the pointer is deleted.
struct ObjMgrData {
  uint16_t datatype;    // OBJ_...
  void* dataptr;        // the registered pointer
  uint16_t parenttype;  // OBJ_...
  void* parentptr;      // null for a top-level record
  uint16_t choicetype;  // OBJ_SEQENTRY when there is a wrapper
  void* choice;         // the wrapper: the entry node that holds this sequence or set

  // Of top-level records only.
  int32_t lockcnt;
  uint8_t tempload;   // TL_...
  uint16_t EntityID;  // 0 for none
  bool clipboard, dirty, being_freed;
  uint16_t options;  // OMOPT_...
  ObjMgrUserData* userdata;

  // Kept by the feature index.
  int32_t descbase;   // descriptors of the entity that come before this record's own
  int32_t indextime;  // when the entity's features were indexed, 0 when they are not
  void* extradata;
  void (*reapextra)(ObjMgrData*);  // the contents are about to go, the record stays
  void (*freeextra)(ObjMgrData*);
};

// Names a record across a time in which it may be deleted.
struct RecordRef {
  RecordRef() = default;
  RecordRef(const Registered* record);
  bool operator==(const RecordRef&) const = default;
  const void* data = nullptr;
  uint64_t number = 0;
};

// Take the lock for more than one call. The caller unlocks as often. Readers exclude each other,
// too.
ObjMgr* ObjMgrGet();
ObjMgr* ObjMgrReadLock();
ObjMgr* ObjMgrWriteLock();
bool ObjMgrUnlock();

// Holds the manager's lock for the length of a block.
class Hold {
 public:
  Hold() : manager_(ObjMgrWriteLock()) {}
  ~Hold() { ObjMgrUnlock(); }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;
  ObjMgr* operator->() const { return manager_; }
  operator ObjMgr&() const { return *manager_; }
  operator ObjMgr*() const { return manager_; }

 private:
  ObjMgr* const manager_;
};

// Forgets all records, with their user data and the selection; none of them is freed. Types and
// procedures stay, as they are registered once in a process.
void ObjMgrResetAll();

// Registers a top-level record, once, and gives it an entity number; 0 on error.
uint16_t ObjMgrRegister(uint16_t type, void* data);
// The record of a pointer, or of the wrapper of a pointer; null when it is not registered. Use the
// result while the lock is held, or while nobody can free the pointer.
ObjMgrData* ObjMgrFindByData(ObjMgr*, const void* data);
ObjMgrData* ObjMgrFindTop(ObjMgr*, ObjMgrData* record);
bool ObjMgrIsChild(const void* parent, const void* child);  // true for the same pointer, too

// The entity that holds a pointer; it gets a number when it has none. 0 when not registered.
uint16_t ObjMgrGetEntityIDForPointer(const void* data);
uint16_t ObjMgrGetEntityIDForChoice(const SeqEntry* entry);
SeqEntry* ObjMgrGetChoiceForData(const void* data);
SeqEntry* ObjMgrGetChoiceForEntityID(uint16_t entity);
bool ObjMgrWholeEntity(const ObjMgrData* record, uint32_t item_id, uint16_t item_type);

bool ObjMgrDetach(uint16_t type, void* data);  // makes it a top-level record again
// `to` becomes the entity that `from` is, with its number, locks, options and user data, so that
// `from` can become a part of it. An entity that is edited is not loaded again.
bool ObjMgrPassOn(const void* from, const void* to);
bool ObjMgrSetChoice(uint16_t choice_type, SeqEntry* choice, void* data);
// Adds or removes a lock on the record tree that holds the pointer. The new count, -1 on error.
int32_t ObjMgrLock(uint16_t type, const void* data, bool lock);

// Options and flags of an entity; entity 0 means the manager's options, which new records inherit.
uint16_t ObjMgrSetOptions(uint16_t options, uint16_t entity);
uint16_t ObjMgrClearOptions(uint16_t options, uint16_t entity);
uint16_t ObjMgrGetOptions(uint16_t entity);
bool ObjMgrTestOptions(uint16_t options, uint16_t entity);
bool ObjMgrSetDirtyFlag(uint16_t entity, bool dirty);
bool ObjMgrGetDirtyFlag(uint16_t entity);

}  // namespace quorl

// The insides of the object manager, shared by its modules and included by nobody else.
#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <set>
#include <string>
#include <thread>
#include <unordered_map>
#include <vector>

#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "runtime/threads/locks.h"

namespace quorl {

struct ObjMgrMessage;
struct Registered;
struct SelStruct;
using RecordList = std::list<Registered*>;

struct Registered : ObjMgrData {
  uint64_t number = 0;  // of this registration; no other ever gets it
  // The list of the load cache that a loaded record is in.
  RecordList* cached_in = nullptr;
  RecordList::iterator cache_place;
  // Of a sequence: where the index has it, or its place among those that wait.
  struct IndexPlace {
    const std::string* key;
    RecordList::iterator holder;
  };
  std::vector<IndexPlace> keys;
  bool waits_for_index = false;
  RecordList::iterator waiting_place;
  std::thread::id builder;  // only this thread may look at it yet; none when it is finished
};

inline RecordRef::RecordRef(const Registered* record)
    : data(record->dataptr), number(record->number) {}

struct ObjMgr {
  QelMutex mutex = nullptr;
  int32_t levels = 0;  // how often the owner of the mutex holds it

  // registry.cpp
  std::unordered_map<const void*, Registered> records;
  std::unordered_map<const void*, Registered*> wrapped;  // by wrapper
  uint64_t last_number = 0;
  uint16_t options = 0;

  // entity_ids.cpp
  std::vector<Registered*> entities{nullptr};  // by number
  std::set<uint16_t> free_entities;            // numbers that were given back

  // types_procs.cpp
  std::list<ObjMgrType> types;  // by code
  std::deque<ObjMgrProc> procedures;

  // load_cache.cpp: records that were loaded ...
  RecordList idle;     // and are not locked, the one used longest ago first
  RecordList busy;     // and are locked
  RecordList ditched;  // and have lost their contents
  int32_t hold = 0;
  int32_t reaping = 0;  // records that are losing their contents now

  // user_data.cpp
  ObjMgrUserData* userdata = nullptr;
  uint16_t last_user_key = 0;

  // selection.cpp
  SelStruct* selection = nullptr;
  Registered* clipboard = nullptr;

  // bioseq_index.cpp
  struct Answer {
    Registered* sequence = nullptr;
    SearchLimits limits;
  };
  std::unordered_map<std::string, RecordList> index;        // the first to be found first
  std::unordered_map<std::thread::id, RecordList> waiting;  // not yet in the index, by builder
  Answer recent[3];
  int32_t indexing_held = 0;

  // bioseq_lock.cpp
  BioseqFetchFunc fetch = BSFetchFunc;
  bool fetch_on_lock = true;

  Registered* top_of(Registered* record);  // null when a parent is missing
};

// Lets go of the lock, however often the thread holds it, while a function of another folder runs.
// Afterwards records may have changed or gone.
class Pause {
 public:
  explicit Pause(const ObjMgr& manager);
  ~Pause();
  Pause(const Pause&) = delete;
  Pause& operator=(const Pause&) = delete;

 private:
  const int32_t levels_;
};

// All of these expect the lock to be held.

// registry.cpp
Registered* ObjMgrLookup(ObjMgr&, const void* data);  // the pointer itself, not a wrapper
Registered* ObjMgrLookup(ObjMgr&, const RecordRef& ref);

// types_procs.cpp
int16_t run_procedure(ObjMgr&, ObjMgrProcControl*);  // its answer; shows the error that it posted

// load_cache.cpp
inline constexpr size_t kKeptUnlocked = 5;    // loaded records that stay whole
void count_lock(ObjMgr&, Registered* top);    // one more
void release_lock(ObjMgr&, Registered* top);  // one less; may ditch records
void enter_cache(ObjMgr&, Registered* top);   // whole, and used last
void leave_cache(Registered* top);
void free_tree(ObjMgr&, Registered* top);  // the record with its wrapper
// Gives a ditched record the contents of a fresh copy; false when they don't fit together.
bool restore_contents(ObjMgr&, Registered* ditched, Registered* fresh);
SeqEntry tree_of(const Registered* top);  // a node that wraps the record, by value

// bioseq_index.cpp
// Within the thread's scope, or anywhere. Without the recent answers it is always the same one.
Registered* find_sequence(ObjMgr&, const SeqId* id, bool use_recent = true);
Registered* find_anywhere(ObjMgr&, const SeqId* id, bool use_recent = true);
void leave_index(ObjMgr&, Registered* sequence);
void SeqMgrDeleteIndexesInRecord(ObjMgr&, const Registered* top);

// bioseq_lock.cpp
// Locks a found sequence, and loads its contents when they were ditched. Null when they can't be.
Bioseq* lock_sequence(ObjMgr&, Registered* sequence, const SeqId* id);

// entity_ids.cpp
uint16_t number_entity(ObjMgr&, Registered* record);  // its number; a new one if it has none
void release_entity(ObjMgr&, Registered* record);

// user_data.cpp
void ObjMgrSendMsgFunc(ObjMgr&, Registered* record, uint16_t message);
bool ObjMgrSendStructMsgFunc(const ObjMgrMessage&);  // to the listeners of its entity
void free_user_data(ObjMgr&, ObjMgrUserData* list);

// selection.cpp
void deselect_entity(ObjMgr&, uint16_t entity);

}  // namespace quorl

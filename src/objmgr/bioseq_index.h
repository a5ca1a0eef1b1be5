// Finding the loaded sequence that an identifier names.
//
// A sequence can be found by its own thread as soon as it has identifiers, and by other threads
// once it is finished: wrapped in its entry (SeqMgrSeqEntry) and no part of a record that is still
// being read, added here, or found by its thread.
//
// The functions that only find a sequence don't keep it. Its identifiers, length and type can be
// read until its record is freed; whoever needs more while other threads use the cache locks it
// (bioseq_lock.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "objects/forward.h"
#include "objmgr/registry.h"

namespace quorl {

// The loaded sequence that has the identifier, or null. BioseqFind also reloads a record that was
// ditched to save memory.
Bioseq* BioseqFind(const SeqId* id);
Bioseq* BioseqFindCore(const SeqId* id);
Bioseq* BioseqFindSpecial(const SeqId* id);  // without the small cache of recent answers
void ClearBioseqFindCache();

// Makes a sequence findable, or no longer findable, by its identifiers.
bool SeqMgrAddToBioseqIndex(Bioseq* sequence);
bool SeqMgrDeleteFromBioseqIndex(Bioseq* sequence);
bool SeqMgrReplaceInBioseqIndex(Bioseq* sequence);  // after its identifiers have changed
bool SeqMgrClearBioseqIndex();                      // none can be found
// How often identifiers have changed, for those who remember what a record has.
uint64_t count_identifier_changes();
// While held, new sequences wait and are indexed together.
bool SeqMgrHoldIndexing(bool hold);
bool SeqMgrProcessNonIndexedBioseq(bool force);  // indexes them now, even held ones with `force`

// The entry that the calling thread's searches are limited to; null for none. Gives the previous
// one.
SeqEntry* SeqEntrySetScope(SeqEntry* entry);
SeqEntry* SeqEntryGetScope();

struct SearchLimits {
  RecordRef record;           // none: sequences are found everywhere
  bool whole_entity = false;  // all that the record belongs with, not only what it holds
  bool operator==(const SearchLimits&) const = default;
};

// Limits the thread's searches for sequences to an entry, or to none, while it lives.
class SearchScope {
 public:
  explicit SearchScope(SeqEntry* entry);
  ~SearchScope();
  SearchScope(const SearchScope&) = delete;
  SearchScope& operator=(const SearchScope&) = delete;

 protected:
  SearchScope();  // only restores what the caller had

 private:
  const SearchLimits before_;
};

// Lets names mean the sequences of one entity while it lives, because others in memory may use the
// same names, as submissions do. Whoever answers for a record, or for an item of one, begins with
// this. Without an entity the caller's limits stay.
class EntityScope : public SearchScope {
 public:
  explicit EntityScope(const ObjMgrData* top);
  explicit EntityScope(uint16_t entity);
  explicit EntityScope(const SeqEntry* entry);  // the one that holds it
  explicit EntityScope(const Bioseq* sequence);
  explicit EntityScope(const SeqFeat* feature);  // once items are numbered
};

// The key of an identifier: its short FASTA text without name and in capitals, read backwards. Two
// identifiers with the same key name the same sequence. The text is cut to `length` bytes.
bool MakeReversedSeqIdString(const SeqId* id, char* buffer, size_t length);
std::string reversed_id_key(const SeqId* id);  // uncut
char* RevStringUpper(char* text);              // in place

ObjMgrData* SeqMgrGetOmdpForBioseq(Bioseq* sequence);
ObjMgrData* SeqMgrGetOmdpForPointer(const void* data);

}  // namespace quorl

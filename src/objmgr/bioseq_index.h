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

namespace quorl {

struct ObjMgrData;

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
// While held, new sequences wait and are indexed together.
bool SeqMgrHoldIndexing(bool hold);
bool SeqMgrProcessNonIndexedBioseq(bool force);  // indexes them now, even held ones with `force`

// The entry that the calling thread's searches are limited to; null for none. Gives the previous
// one.
SeqEntry* SeqEntrySetScope(SeqEntry* entry);
SeqEntry* SeqEntryGetScope();

// Limits the thread's searches for sequences to an entry, or to none, while it lives.
class SearchScope {
 public:
  explicit SearchScope(SeqEntry* entry) : before_(SeqEntrySetScope(entry)) {}
  ~SearchScope() { SeqEntrySetScope(before_); }
  SearchScope(const SearchScope&) = delete;
  SearchScope& operator=(const SearchScope&) = delete;

 private:
  SeqEntry* const before_;
};

// The key of an identifier: its short FASTA text without name and in capitals, read backwards. Two
// identifiers with the same key name the same sequence. The text is cut to `length` bytes.
bool MakeReversedSeqIdString(const SeqId* id, char* buffer, size_t length);
std::string reversed_id_key(const SeqId* id);  // uncut
char* RevStringUpper(char* text);              // in place

ObjMgrData* SeqMgrGetOmdpForBioseq(Bioseq* sequence);
ObjMgrData* SeqMgrGetOmdpForPointer(const void* data);

}  // namespace quorl

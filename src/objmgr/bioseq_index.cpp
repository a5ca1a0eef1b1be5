/*
 * Finds registered sequences by their identifiers. Each identifier becomes one or more text keys;
 * the manager's index maps a key to the sequences that have it, and each sequence remembers its
 * places there so that it can be taken out again. A new sequence first waits in a list of the
 * thread that builds it, and enters the index when it is complete or when a search needs it. A
 * search tries the recent answers, then the index, within the limits of the calling thread. The
 * index, waiting lists and recent answers are shared and used under a Hold; limits and reading
 * state belong to each thread.
 */
#include "objmgr/bioseq_index.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Kept for each thread, so narrowing a search in one does not change what others find. Without a
// record there is no limit.
thread_local SearchLimits thread_limits;
// Atomic because it is raised and read without a Hold. Two equal readings mean that no replacement
// was announced in between.
std::atomic<uint64_t> identifier_changes;

// The record that the thread is reading.
thread_local int32_t levels_being_read = 0;
thread_local std::vector<RecordRef> sequences_read;  // those of its sequences that are finished

// Works in place: "ab|12.3" becomes "3.21|BA".
void reverse_upper(char* begin, char* end) {
  std::reverse(begin, end);
  std::transform(begin, end, begin, to_upper);
}

// The key of an identifier as it stands.
std::string key_of(const SeqId* id) {
  // This kind keeps a number instead of a text, and its key is just the digits reversed: 1234
  // gives "4321".
  std::string key = id->choice == SEQID_KX ? std::to_string(id->data.int_value)
                                           : seqid_text(id, SEQID_TEXT_FASTA_SHORT);
  reverse_upper(key.data(), key.data() + key.size());
  return key;
}

// A text identifier without some of its fields. The three collaborating databases share their
// accessions, so they share one form, too.
class PartOfId {
 public:
  // Both structs are copied, so clearing fields leaves the caller's identifier untouched. The
  // strings still belong to the original, which must outlive this object.
  explicit PartOfId(const SeqId* id) : text_(*record_of<TextSeqId>(id)), id_(*id) {
    if (id_.choice == SEQID_EMBL || id_.choice == SEQID_DDBJ) id_.choice = SEQID_MARDECK;
    id_.next = nullptr;
  }
  const SeqId* only_name() {
    text_.accession = nullptr;
    return id();
  }
  const SeqId* without_name() {
    // The name goes only if an accession remains to identify the sequence; otherwise it is all
    // there is to search by.
    if (text_.accession) text_.name = nullptr;
    return id();
  }
  const SeqId* without_version() {
    text_.version = 0;
    return without_name();
  }

 private:
  // The result points into this object and is valid only as long as it lives. Cleared fields stay
  // cleared, so each form starts from a new PartOfId.
  const SeqId* id() {
    id_.data.pointer_value = &text_;
    return &id_;
  }
  TextSeqId text_;
  SeqId id_;
};

bool has_fields_to_choose(const SeqId* id) {
  return is_known_by_accession(id->choice) && id->data.pointer_value;
}

// Takes a callable instead of returning the form, because the form lives in a local object. What
// use returns must not point into it.
template <class Use>
auto with_search_form(const SeqId* id, Use use) {
  if (!has_fields_to_choose(id)) return use(id);
  PartOfId part(id);
  return use(part.without_name());
}

void SeqMgrAddIndexElement(ObjMgr& manager, Registered* sequence, const SeqId* id) {
  auto& [key, holders] = *manager.index.try_emplace(key_of(id)).first;
  const auto is_key = [&key](const auto& place) { return place.key == &key; };
  // Two identifiers of a sequence can give the same key. Without this test the sequence would be
  // listed twice under it.
  if (std::ranges::any_of(sequence->keys, is_key)) return;
  // Added at the end, so among sequences with the same key the one indexed first is found first.
  // The stored place lets leave_index erase it without a search.
  sequence->keys.push_back({&key, holders.insert(holders.end(), sequence)});
}

void add_keys(ObjMgr& manager, Registered* sequence) {
  // Once one identifier has a version, the later ones can be found without theirs, too.
  bool also_without_version = false;
  for (const SeqId& id : each(static_cast<Bioseq*>(sequence->dataptr)->id)) {
    if (!has_fields_to_choose(&id)) {
      SeqMgrAddIndexElement(manager, sequence, &id);
      continue;
    }
    const TextSeqId* text = record_of<TextSeqId>(&id);
    // These three kinds do not switch on the shorter key themselves, but they get it too when an
    // identifier before them did.
    const bool versioned =
        id.choice != SEQID_PIR && id.choice != SEQID_SWISSPROT && id.choice != SEQID_PRF;
    if (versioned && text->version > 0 && !text->release) also_without_version = true;
    // An identifier with name N, accession A1 and version 2 gets three keys: the name without the
    // accession, A1 with its version, and A1 without it.
    if (text->name) SeqMgrAddIndexElement(manager, sequence, PartOfId(&id).only_name());
    if (!text->accession) continue;
    SeqMgrAddIndexElement(manager, sequence, PartOfId(&id).without_name());
    if (also_without_version) {
      SeqMgrAddIndexElement(manager, sequence, PartOfId(&id).without_version());
    }
  }
}

// The sequence must not be waiting already, or its earlier place would be lost and could no longer
// be erased.
void wait_for_index(ObjMgr& manager, Registered* sequence, std::thread::id builder) {
  RecordList& list = manager.waiting[builder];
  sequence->waiting_place = list.insert(list.end(), sequence);
  sequence->waits_for_index = true;
  sequence->builder = builder;
}

void stop_waiting(ObjMgr& manager, Registered* sequence) {
  if (std::exchange(sequence->waits_for_index, false)) {
    manager.waiting[sequence->builder].erase(sequence->waiting_place);
  }
}

// Puts new sequences into the index. One that is still being built is left to its own thread, and
// one without identifiers waits on.
void index_waiting(ObjMgr& manager) {
  // The empty thread id stands for sequences that are finished but were held back; any thread may
  // index those.
  for (const std::thread::id builder : {std::thread::id(), std::this_thread::get_id()}) {
    RecordList& list = manager.waiting[builder];
    for (auto place = list.begin(); place != list.end();) {
      // Moves on before stop_waiting erases the current node.
      Registered* sequence = *place++;
      if (!static_cast<Bioseq*>(sequence->dataptr)->id) continue;
      stop_waiting(manager, sequence);
      add_keys(manager, sequence);
    }
  }
}

// Indexes a finished sequence now, or together with others when indexing is held.
void finish(ObjMgr& manager, Registered* sequence) {
  // Takes out old keys and recent answers first, so a sequence whose identifiers changed is no
  // longer found by the former ones.
  leave_index(manager, sequence);
  if (manager.indexing_held > 0) {
    wait_for_index(manager, sequence, {});
  } else {
    add_keys(manager, sequence);
  }
}

void finish_new(ObjMgr& manager, Registered* record) {
  // The flag is tested before the cast: only sequences wait for the index, while the record may be
  // a set.
  const bool complete = record->waits_for_index && static_cast<Bioseq*>(record->dataptr)->id;
  if (complete) finish(manager, record);
}

bool is_inside(ObjMgr& manager, const Registered* record, const SearchLimits& limits) {
  // A record counts as inside itself. If the holder is gone, the climb ends at null and nothing is
  // inside.
  Registered* holder = ObjMgrLookup(manager, limits.record);
  if (limits.whole_entity) holder = manager.top_of(holder);
  // Another thread may be freeing the record, so that its parents are gone.
  while (record && record != holder) {
    record = record->parentptr ? ObjMgrLookup(manager, record->parentptr) : nullptr;
  }
  return record != nullptr;
}

void remember(ObjMgr& manager, Registered* sequence, const SearchLimits& limits) {
  std::shift_right(std::begin(manager.recent), std::end(manager.recent), 1);
  manager.recent[0] = {sequence, limits};
}

// The recent answers come first, and not only for their speed: they take an identifier with a
// version for a sequence that has the same one without, which the index does not.
Registered* find_recent(ObjMgr& manager, const SeqId* id, const SearchLimits& limits) {
  for (ObjMgr::Answer& answer : manager.recent) {
    // Filled slots stand together at the front, so the first empty one ends the search.
    if (!answer.sequence) return nullptr;
    // A search without limits may take any recent answer; a limited one takes only what was found
    // under the same limits.
    const bool fits = !limits.record.data || limits == answer.limits;
    if (!fits || !SeqIdIn(id, static_cast<Bioseq*>(answer.sequence->dataptr)->id)) continue;
    std::rotate(manager.recent, &answer, &answer + 1);
    // The answer now stands for this search. After one without limits, a limited search for it
    // must go through the index again.
    manager.recent[0].limits = limits;
    return manager.recent[0].sequence;
  }
  return nullptr;
}

Registered* find_in(ObjMgr& manager, const SeqId* id, const SearchLimits& limits, bool use_recent) {
  if (use_recent) {
    if (Registered* sequence = find_recent(manager, id, limits)) return sequence;
  }
  // Sequences held back or built by this thread must be found as well, so they are indexed now
  // even while indexing is held.
  index_waiting(manager);
  const auto found = manager.index.find(reversed_id_key(id));
  if (found == manager.index.end()) return nullptr;
  for (Registered* sequence : found->second) {
    if (limits.record.data && !is_inside(manager, sequence, limits)) continue;
    remember(manager, sequence, limits);
    return sequence;
  }
  return nullptr;
}

// The calling thread's; none when the record has been freed.
const SearchLimits& current_limits(ObjMgr& manager) {
  if (thread_limits.record.data && !ObjMgrLookup(manager, thread_limits.record)) thread_limits = {};
  return thread_limits;
}

void limit_to_entity(const ObjMgrData* top) {
  // A null top leaves the present limits in force. The flag makes is_inside look up the top anew,
  // so the limit still covers the whole entity after this record is put into a larger one.
  if (top) thread_limits = {static_cast<const Registered*>(top), true};
}
void limit_to_entity_of(const void* data) {
  const Hold manager;
  limit_to_entity(manager->top_of(ObjMgrLookup(manager, data)));
}

Bioseq* find_loaded(const SeqId* id, bool use_recent) {
  if (!id) return nullptr;
  const Hold manager;
  const Registered* sequence = find_sequence(manager, id, use_recent);
  return sequence ? static_cast<Bioseq*>(sequence->dataptr) : nullptr;
}

}  // namespace

Registered* find_sequence(ObjMgr& manager, const SeqId* id, bool use_recent) {
  return find_in(manager, id, current_limits(manager), use_recent);
}

Registered* find_anywhere(ObjMgr& manager, const SeqId* id, bool use_recent) {
  return find_in(manager, id, {}, use_recent);
}

void leave_index(ObjMgr& manager, Registered* sequence) {
  stop_waiting(manager, sequence);
  // The same sequence can stand here several times, found under different limits. Removing closes
  // the gaps, which find_recent relies on.
  const auto rest = std::remove_if(std::begin(manager.recent), std::end(manager.recent),
                                   [=](const auto& answer) { return answer.sequence == sequence; });
  std::fill(rest, std::end(manager.recent), ObjMgr::Answer{});
  for (const auto& [key, holder] : std::exchange(sequence->keys, {})) {
    const auto entry = manager.index.find(*key);
    entry->second.erase(holder);
    // A key without holders is dropped, so a key in the index has at least one sequence.
    if (entry->second.empty()) manager.index.erase(entry);
  }
}

void SeqMgrDeleteIndexesInRecord(ObjMgr& manager, const Registered* top) {
  // Wraps the record in a temporary entry, so that one walk serves a set and a single sequence.
  SeqEntry tree = tree_of(top);
  walk_entry(
      &tree, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        if (Registered* record = ObjMgrLookup(manager, &sequence)) leave_index(manager, record);
      });
}

Bioseq* BioseqFind(const SeqId* id) {
  if (!id) return nullptr;
  const Hold manager;
  Registered* sequence = find_sequence(manager, id);
  if (!sequence) return nullptr;
  const Registered* top = manager->top_of(sequence);
  if (!top) return nullptr;
  // A cached record is brought back by locking it, and the sequence returned is the one that
  // lock_sequence gives. The lock is released at once, so the caller holds none.
  if (top->tempload != TL_CACHED) return static_cast<Bioseq*>(sequence->dataptr);
  Bioseq* reloaded = lock_sequence(manager, sequence, id);
  if (reloaded) {
    BioseqUnlock(reloaded);
  } else {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "BioseqFindFunc: couldn't uncache");
  }
  return reloaded;
}
// Neither of these two checks for a cached record, so they do not bring one back as BioseqFind
// does.
Bioseq* BioseqFindCore(const SeqId* id) { return find_loaded(id, true); }
Bioseq* BioseqFindSpecial(const SeqId* id) { return find_loaded(id, false); }

void ClearBioseqFindCache() {
  const Hold manager;
  std::ranges::fill(manager->recent, ObjMgr::Answer{});
}

bool SeqMgrAdd(uint16_t type, void* data) {
  if (!data) return false;
  const Hold manager;
  SeqMgrDelete(type, data);  // what a record left behind that was not freed by its destructor
  ObjMgrAdd(type, data);
  if (type == OBJ_BIOSEQ) {
    // Waits under this thread's id, so that searches by other threads do not index a sequence that
    // is still being built.
    wait_for_index(manager, ObjMgrLookup(manager, data), std::this_thread::get_id());
  }
  return true;
}

bool SeqMgrDelete(uint16_t type, void* data) {
  const Hold manager;
  const Registered* record = ObjMgrLookup(manager, data);
  // Comes before ObjMgrDelete, because the index and the recent answers point to the registered
  // records.
  if (record) SeqMgrDeleteIndexesInRecord(manager, record);
  return ObjMgrDelete(type, data);
}

bool SeqMgrSeqEntry(uint16_t, void* data, SeqEntry* entry) {
  const Hold manager;
  if (!ObjMgrSetChoice(OBJ_SEQENTRY, entry, data)) return false;
  Registered* record = ObjMgrLookup(manager, data);
  // Outside of reading, being linked to its entry completes a sequence. During reading it is noted
  // and indexed when the outermost record ends.
  if (levels_being_read == 0) {
    finish_new(manager, record);
  } else if (record->waits_for_index) {
    sequences_read.emplace_back(record);
  }
  return true;
}

ReadingRecord::ReadingRecord() { ++levels_being_read; }
ReadingRecord::~ReadingRecord() {
  // Only the outermost reader goes on: with one record inside another the level falls from 2 to 1
  // first, and nothing is indexed yet.
  if (--levels_being_read > 0 || sequences_read.empty()) return;
  const Hold manager;
  for (const RecordRef& sequence : std::exchange(sequences_read, {})) {
    // A sequence may have been freed since it was noted; its reference then finds no record and is
    // skipped.
    if (Registered* record = ObjMgrLookup(manager, sequence)) finish_new(manager, record);
  }
}

bool SeqMgrAddToBioseqIndex(Bioseq* sequence) {
  if (!sequence) return false;
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, sequence);
  if (record) finish(manager, record);
  // Tells whether the sequence is registered, not whether it is in the index: while indexing is
  // held it only waits.
  return record != nullptr;
}

bool SeqMgrDeleteFromBioseqIndex(Bioseq* sequence) {
  if (!sequence) return false;
  const Hold manager;
  Registered* record = ObjMgrLookup(manager, sequence);
  if (record) leave_index(manager, record);
  return record != nullptr;
}

bool SeqMgrClearBioseqIndex() {
  const Hold manager;
  // Waiting sequences are dropped as well, so a later search does not index them. They have to be
  // added again to be found.
  for (auto& [builder, list] : manager->waiting) {
    while (!list.empty()) stop_waiting(manager, list.front());
  }
  // The places kept by the sequences point into the index and must go before it is cleared.
  for (const auto& [key, holders] : manager->index) {
    for (Registered* sequence : holders) sequence->keys.clear();
  }
  manager->index.clear();
  ClearBioseqFindCache();
  return true;
}

bool SeqMgrReplaceInBioseqIndex(Bioseq* sequence) {
  ++identifier_changes;
  return SeqMgrAddToBioseqIndex(sequence);
}

uint64_t count_identifier_changes() { return identifier_changes; }

bool SeqMgrHoldIndexing(bool hold) {
  const Hold manager;
  // A counter, so holds can nest and each needs its release: after two holds and one release
  // indexing is still held. The last release indexes what has waited.
  manager->indexing_held += hold ? 1 : -1;
  return SeqMgrProcessNonIndexedBioseq(false);
}

bool SeqMgrProcessNonIndexedBioseq(bool force) {
  const Hold manager;
  if (force || manager->indexing_held == 0) index_waiting(manager);
  return true;
}

SeqEntry* SeqEntrySetScope(SeqEntry* entry) {
  const Hold manager;
  SeqEntry* previous = SeqEntryGetScope();
  // A null entry, or one whose record is not registered, lifts the limit.
  const Registered* record = entry ? ObjMgrLookup(manager, entry->data.pointer_value) : nullptr;
  thread_limits = {record ? RecordRef(record) : RecordRef()};
  return previous;
}

// The constructor with an entry runs this one first, so the earlier limits are saved before they
// change. Scopes must end in reverse order and on the thread that opened them.
SearchScope::SearchScope() : before_(thread_limits) {}
SearchScope::SearchScope(SeqEntry* entry) : SearchScope() { SeqEntrySetScope(entry); }
SearchScope::~SearchScope() { thread_limits = before_; }

EntityScope::EntityScope(const ObjMgrData* top) { limit_to_entity(top); }
EntityScope::EntityScope(uint16_t entity) {
  const Hold manager;
  limit_to_entity(ObjMgrFindByEntityID(manager, entity));
}
EntityScope::EntityScope(const SeqEntry* entry) {
  if (entry) limit_to_entity_of(entry->data.pointer_value);
}
EntityScope::EntityScope(const Bioseq* sequence) { limit_to_entity_of(sequence); }
EntityScope::EntityScope(const SeqFeat* feature) {
  const Hold manager;  // another thread may be numbering the items
  limit_to_entity(ObjMgrFindByEntityID(manager, feature->index.entity_id));
}

SeqEntry* SeqEntryGetScope() {
  // Without a limit there is no need to take hold of the manager.
  if (!thread_limits.record.data) return nullptr;
  const Hold manager;
  const Registered* record = ObjMgrLookup(manager, current_limits(manager).record);
  return record ? static_cast<SeqEntry*>(record->choice) : nullptr;
}

bool MakeReversedSeqIdString(const SeqId* id, char* buffer, size_t length) {
  if (!id || !buffer || length == 0) return false;
  if (id->choice == SEQID_KX) {
    Qel_StringNCpy_0(buffer, std::to_string(id->data.int_value).c_str(), length);
  } else {
    // Uses the same form as reversed_id_key, so a buffer that is long enough receives the key used
    // in the index.
    with_search_form(id, [=](const SeqId* form) {
      return SeqIdWrite(form, buffer, SEQID_TEXT_FASTA_SHORT, length);
    });
  }
  RevStringUpper(buffer);
  return true;
}

// Leaves out the name when there is an accession but keeps the version, so a search with a version
// does not find another version through the index.
std::string reversed_id_key(const SeqId* id) { return with_search_form(id, key_of); }

char* RevStringUpper(char* text) {
  if (text) reverse_upper(text, text + Qel_StringLen(text));
  return text;
}

ObjMgrData* SeqMgrGetOmdpForBioseq(Bioseq* sequence) { return SeqMgrGetOmdpForPointer(sequence); }
ObjMgrData* SeqMgrGetOmdpForPointer(const void* data) {
  const Hold manager;
  return ObjMgrLookup(manager, data);
}

}  // namespace quorl

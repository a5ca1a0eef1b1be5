// An open database as a whole: its volumes, its sizes, and copies of the reader.
#include <algorithm>

#include "runtime/record.h"
#include "seqdb/db_search_path.h"
#include "seqdb/reader.h"

namespace quorl {

QelMutex ReaddbMutex = nullptr;

namespace {

using VolumeRange = EachRange<const ReadDBFILE>;

// Const view of the volume list for range loops; a null reader gives no turns, so the callers that
// only sum need no null test.
VolumeRange volumes_of(const ReadDBFILE* reader) { return VolumeRange(reader); }

// A volume's share of the totals by mask. The mask holds for the OIDs of the whole database.
void add_members(const ReadDBFILE* reader, const OIDList& mask, bool approximate, uint64_t* length,
                 int32_t* count) {
  // Each step asks for the next set OID from the one after the last hit; a negative answer ends
  // the walk.
  for (int32_t oid = mask.next(0); oid >= 0; oid = mask.next(oid + 1)) {
    *length += approximate ? readdb_get_sequence_length_approx(reader, oid)
                           : readdb_get_sequence_length(reader, oid);
    ++*count;
  }
}

}  // namespace

// Copies the volume list in its order; the result belongs to the caller, who frees it with
// readdb_destruct. A null reader gives null.
ReadDBFILE* readdb_attach(const ReadDBFILE* reader) {
  ReadDBFILE* head = nullptr;
  ReadDBFILE** tail = &head;
  // Copying a volume also copies its `next`, which still points into the source list. It is
  // cleared in each turn, so the new list ends at its own last volume and destroying it can't
  // reach the original's.
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    *tail = new ReadDBFILE(volume);
    tail = &(*tail)->next;
    *tail = nullptr;
  }
  return head;
}

ReadDBFILE* readdb_destruct(ReadDBFILE* reader) {
  // Deleting in the body requires that each() has read `next` before it hands the volume out.
  for (ReadDBFILE& volume : each(reader)) delete &volume;
  // Null, so that the caller can assign the result to the pointer that has just become invalid.
  return nullptr;
}

// 0 when all volumes are of one kind, -1 without a reader, -2 when proteins and nucleotides are
// mixed.
int readdb_validate(const ReadDBFILE* reader) {
  if (!reader) return -1;
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    if (volume.is_protein != reader->is_protein) return -2;
  }
  return 0;
}

bool readdb_get_totals(const ReadDBFILE* reader, uint64_t* length, int32_t* count) {
  return readdb_get_totals_ex(reader, length, count, false);
}
bool readdb_get_totals_ex(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                          bool use_alias) {
  return readdb_get_totals_ex2(reader, length, count, use_alias, false);
}
bool readdb_get_totals_ex2(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                           bool use_alias, bool by_mask) {
  return readdb_get_totals_ex3(reader, length, count, use_alias, by_mask, false);
}
// The shorter forms above end here with the missing switches off. Both results are zeroed before
// the first test, so they are defined even when false is returned.
bool readdb_get_totals_ex3(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                           bool use_alias, bool by_mask, bool approximate) {
  *length = 0;
  *count = 0;
  // Sizes from the alias and sizes by mask exclude each other.
  if (!reader || (use_alias && by_mask)) return false;
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    // Unmasked volumes before this one have been added in full. The mask covers OIDs beyond its
    // own volume, so the loop stops here: going on would count sequences twice.
    if (by_mask && volume.oid_mask) {
      add_members(reader, *volume.oid_mask, approximate, length, count);
      break;
    }
    // The sizes of an alias count only where a mask or a kx list really narrows the volume; a
    // negative alias length adds nothing.
    if (use_alias && volume.has_alias_size && (volume.oid_mask || volume.kx_list)) {
      *length += std::max<int64_t>(volume.alias_length, 0);
      *count += volume.alias_num_seqs;
    } else {
      *length += volume.total_length;
      *count += volume.num_seqs;
    }
  }
  return true;
}

bool readdb_get_stats_numbers(const ReadDBFILE* reader, int32_t* count, int64_t* length) {
  *count = 0;
  *length = 0;
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    *count += volume.stats_num_seqs;
    *length += volume.stats_length;
  }
  return reader;
}

int32_t readdb_get_num_entries_total(const ReadDBFILE* reader) {
  int32_t count = 0;
  for (const ReadDBFILE& volume : volumes_of(reader)) count += volume.num_seqs;
  return count;
}

// Counts only the volumes ahead of the first masked one. With volumes of 10, 20 and 30 entries and
// a mask on the third this gives 30, where readdb_get_num_entries_total gives 60.
int32_t readdb_get_num_entries_total_real(const ReadDBFILE* reader) {
  int32_t count = 0;
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    if (volume.oid_mask) break;
    count += volume.num_seqs;
  }
  return count;
}

// These getters look at the one volume they are given, not at those linked behind it.
uint64_t readdb_get_dblen(const ReadDBFILE* volume) { return volume ? volume->total_length : 0; }
int32_t readdb_get_num_entries(const ReadDBFILE* volume) { return volume ? volume->num_seqs : 0; }
int32_t readdb_get_maxlen(const ReadDBFILE* volume) { return volume ? volume->max_length : 0; }
const char* readdb_get_title(const ReadDBFILE* volume) {
  return volume && !volume->title.empty() ? volume->title.c_str() : nullptr;
}
const char* readdb_get_date(const ReadDBFILE* volume) {
  return volume ? volume->date.c_str() : nullptr;
}
bool readdb_is_prot(const ReadDBFILE* volume) { return volume && volume->is_protein; }

// Both choices are members of the volume, so no temporary string arises and the pointer holds as
// long as the volume lives unchanged.
const char* readdb_get_filename(const ReadDBFILE* volume) {
  if (!volume) return nullptr;
  return (volume->alias_name.empty() ? volume->name : volume->alias_name).c_str();
}

// An alias name has no directory of its own here: "/db/nt.00" with the alias "nt" gives "/db/nt".
std::string readdb_get_full_filename(const ReadDBFILE* volume) {
  if (!volume) return "";
  return volume->alias_name.empty() ? volume->name
                                    : directory_prefix(volume->name) + volume->alias_name;
}

// Finds the volume that holds an OID: first the head, then the volume found last, then a walk
// through the list. Null when none holds it.
const ReadDBFILE* readdb_get_link(const ReadDBFILE* reader, int32_t oid) {
  if (!reader || reader->holds(oid)) return reader;
  // Threads that share the reader may overwrite each other's choice: any volume will do.
  std::atomic<const ReadDBFILE*>& recent = reader->recent.volume;
  // Relaxed order is enough, since the remembered volume is tested again with holds(); an outdated
  // one only costs the walk.
  const ReadDBFILE* last = recent.load(std::memory_order_relaxed);
  if (last && last->holds(oid)) return last;
  for (const ReadDBFILE& volume : volumes_of(reader)) {
    if (!volume.holds(oid)) continue;
    recent.store(&volume, std::memory_order_relaxed);
    return &volume;
  }
  return nullptr;
}

bool readdb_check_oid(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  return volume && (!volume->oid_mask || volume->oid_mask->contains(oid - volume->start_oid));
}

// SDXReadDeflineAsn puts the line with this kx first; 0 ends the preference.
void readdb_prefer_kx(ReadDBFILE* reader, int32_t kx) {
  for (ReadDBFILE& volume : each(reader)) volume.preferred_kx = kx;
}
// readdb_get_descriptor then keeps only the line with this kx, unless a listed alias decides
// instead.
void readdb_target_kx(ReadDBFILE* reader, int32_t kx) {
  for (ReadDBFILE& volume : each(reader)) volume.target_kx = kx;
}

}  // namespace quorl

/*
 * Presents a sequence database, opened by name or attached to an open one, to the search engine as
 * a QuorlSeqSrc. install fills in the functions, and a DbSource behind DataStructure holds the
 * state; each copy of the source has its own reader, window and stretch. next_oid hands out OIDs
 * from the iterator's chunk and fetches a new chunk when that is used up, get_sequence loads the
 * residues of one OID, and release_sequence empties the block again. The cursor and the map of
 * unfinished stretches are used under ReaddbMutex, which lets ordered_up_to tell how far the
 * search has come.
 */
#include "search_api/db_source.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "runtime/huge_pages.h"
#include "runtime/threads/locks.h"
#include "search_api/search_messages.h"
#include "search_api/search_summary.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "seqdb/reader.h"
#include "seqdb/residue_window.h"

namespace quorl {

namespace {

// Threads take work in pieces of this part of the database, so that none is left with a large rest,
// and of no more than so many letters.
constexpr int64_t kChunkPart = 200;
constexpr int64_t kChunkLetters = 4000000;

// Owns its reader. The totals are read once, in the constructor, and answered from here
// afterwards.
struct DbSource {
  OwnedReadDB reader;
  std::string name;
  // The stretches that threads are searching now, from their first OIDs to behind their last ones.
  // All copies of a source share them, under ReaddbMutex.
  std::shared_ptr<std::map<int32_t, int32_t>> unfinished =
      std::make_shared<std::map<int32_t, int32_t>>();
  // With these values no OID lies in the stretch, so get_sequence passes the window by until a
  // chunk is taken.
  int32_t own_stretch = -1, own_end = 0;  // the copy's own
  ResidueWindow window;                   // of the sequences there
  int32_t num_seqs = 0, num_seqs_stats = 0, max_length = 0;
  int64_t total_length = 0, total_length_stats = 0;

  explicit DbSource(ReadDBFILE* opened) : reader(opened), name(readdb_get_full_filename(opened)) {
    uint64_t length = 0;
    readdb_get_totals_ex(opened, &length, &num_seqs, true);
    total_length = int64_t(length);
    readdb_get_stats_numbers(opened, &num_seqs_stats, &total_length_stats);
    // The longest sequence is sought volume by volume along the chain.
    for (const ReadDBFILE* volume = opened; volume; volume = volume->next) {
      max_length = std::max(max_length, readdb_get_maxlen(volume));
    }
  }
};

DbSource* source_of(void* data) { return static_cast<DbSource*>(data); }

int32_t average_length(void* data, void*) {
  const DbSource* source = source_of(data);
  // The divisor is at least 1, so that an empty database gives 0 and no division by zero.
  return int32_t(source->total_length / std::max(source->num_seqs, 1));
}

int32_t sequence_length_of(void* data, void* oid) {
  if (!data || !oid) return kSeqSrcError;
  return readdb_get_sequence_length(source_of(data)->reader.get(), *static_cast<int32_t*>(oid));
}

std::vector<ResidueRange> wanted_stretches(const QuorlSeqSrcGetSeqArg& arg) {
  std::vector<ResidueRange> stretches;
  for (uint32_t i = 0; i < arg.wanted_count; ++i) {
    stretches.push_back({arg.wanted[i].left, arg.wanted[i].right});
  }
  return stretches;
}

// Gives the block the wanted stretches alone: what it would take to hold a chromosome of which a
// few genes are aligned costs more than to align them. Fences show aligners where the stretches
// end; so many that these may also read a little ahead.
int16_t get_parts(const ReadDBFILE* reader, QuorlSeqSrcGetSeqArg* arg) {
  constexpr int32_t kFences = 128;
  const bool for_engine = arg->encoding == kEncodingQuorlna;
  uint8_t* buffer = nullptr;
  const std::vector<ResidueRange> stretches = wanted_stretches(*arg);
  const int32_t length =
      readdb_get_stretches(reader, arg->oid, stretches, for_engine, {kFences, kFenceCode}, &buffer);
  // The stretches come back in one buffer, each with kFences fence codes before it.
  if (length <= 0) return kSeqSrcError;
  QuorlSetUp_SeqBlkNew(buffer, length, &arg->seq, true);
  // There is no whole sequence to point at; whoever reads this block must go by its parts.
  arg->seq->sequence = nullptr;
  arg->seq->parts = core_array<PresentPart>(arg->wanted_count);
  arg->seq->part_count = arg->wanted_count;
  for (uint32_t i = 0; i < arg->wanted_count; ++i) {
    const SSeqRange& range = arg->wanted[i];
    // Shifts the pointer so that a part is indexed by positions in the whole sequence. For a first
    // range of 1000 to 1099 it is buffer + 128 - 1000, so position 1000 reads buffer[128]. The
    // buffer then moves on by 100 + 128 to the fences of the next part.
    arg->seq->parts[i] = {range, buffer + kFences - range.left};
    buffer += range.right - range.left + 1 + kFences;
  }
  arg->seq->ordinal_id = arg->oid;
  return kSeqSrcSuccess;
}

int16_t get_sequence(void* data, QuorlSeqSrcGetSeqArg* arg) {
  if (!data || !arg) return kSeqSrcError;
  const ReadDBFILE* reader = source_of(data)->reader.get();
  // The same block may serve one sequence after another; what it held from the last one goes
  // first.
  if (arg->seq) QuorlSequenceBlkClean(arg->seq);
  if (arg->oid >= readdb_get_num_entries_total(reader)) return kSeqSrcEnd;

  // These two encodings are unpacked into a buffer of the block's own. For the others the block
  // points at residues that lie in the file or in the window.
  if (arg->encoding == kEncodingQuorlna || arg->encoding == kEncodingZorv4na) {
    if (arg->wanted_count > 0 && !arg->whole_sequence) return get_parts(reader, arg);
    uint8_t* buffer = nullptr;
    int32_t size = 0;
    const bool sentinels = arg->encoding == kEncodingQuorlna;
    const int32_t length = readdb_get_sequence_ex(reader, arg->oid, &buffer, &size, sentinels);
    if (length <= 0) {
      // The reader may have set the buffer although it failed; free accepts null as well.
      free(buffer);
      return kSeqSrcError;
    }
    QuorlSetUp_SeqBlkNew(buffer, length, &arg->seq, true);
    // Without sentinels the first residue lies at the very start of the buffer.
    if (!sentinels) arg->seq->sequence = arg->seq->buffer_start;
  } else {
    const uint8_t* residues = nullptr;
    DbSource* const source = source_of(data);
    // The window serves only the stretch that this copy has taken. Other OIDs are read directly
    // and leave it undisturbed.
    const bool is_next = arg->oid >= source->own_stretch && arg->oid < source->own_end;
    const int32_t length = is_next
                               ? source->window.get(reader, arg->oid, source->own_end, &residues)
                               : readdb_get_sequence(reader, arg->oid, &residues);
    if (length <= 0) return kSeqSrcError;
    // The residues belong to the reader or the window, hence false here where the unpacked buffers
    // pass true.
    QuorlSetUp_SeqBlkNew(const_cast<uint8_t*>(residues), length, &arg->seq, false);
    const ReadDBFILE* volume = readdb_get_link(reader, arg->oid);
    // An offset into the file makes sense only for residues that lie in it, not for those in the
    // window.
    if (!volume->is_protein && !source->window.holds(residues)) {
      arg->seq->file = volume->sequence_file.parts.get();
      arg->seq->file_offset = residues - volume->sequence_file.bytes.data();
    }
  }
  arg->seq->ordinal_id = arg->oid;
  return kSeqSrcSuccess;
}

// Empties the block but leaves it in place for the next get_sequence.
void release_sequence(void*, QuorlSeqSrcGetSeqArg* arg) { QuorlSequenceBlkClean(arg->seq); }

// Turns the limits on letters into a number of sequences. With 1000000000 letters in 2000000
// sequences, a 200th part would be 5000000, the cap makes it 4000000, and at 500 letters each that
// is 8000 sequences, if the iterator's chunk_size allows so many. The result is at least 1, as a
// chunk of none would never move the cursor.
uint32_t chunk_size(const DbSource* source, const QuorlSeqSrcIterator* iterator) {
  const int64_t letters = std::min(source->total_length / kChunkPart, kChunkLetters);
  const int64_t average =
      std::max<int64_t>(source->total_length / std::max(source->num_seqs, 1), 1);
  return uint32_t(std::clamp<int64_t>(letters / average, 1, iterator->chunk_size));
}

// The next stretch of OIDs, or of the members of a mask, that no thread has taken yet.
int32_t take_chunk(DbSource* source, QuorlSeqSrcIterator* iterator) {
  const uint32_t wanted = chunk_size(source, iterator);
  // A reference: what is assigned below moves the reader's cursor itself. The caller must hold
  // ReaddbMutex.
  int32_t& cursor = source->reader->cursor->next_oid;
  for (const ReadDBFILE* volume = source->reader.get(); volume; volume = volume->next) {
    // Skips OIDs before the part of the volume that is to be searched, also after reset_chunks has
    // set the cursor to 0.
    cursor = std::max(cursor, volume->first_oid);
    if (cursor > volume->last_oid) continue;
    if (!volume->oid_mask) {
      // Added in 64 bits, since the sum could overflow near the largest OID. The end is exclusive
      // and stays within the volume: from 90 with 50 wanted and a last OID of 99, the range is 90
      // to 100.
      const int32_t end =
          int32_t(std::min<int64_t>(int64_t(cursor) + wanted, volume->last_oid + 1));
      iterator->kind = kOidRange;
      iterator->range_start = cursor;
      iterator->range_end = end;
      iterator->position = uint32_t(cursor);
      cursor = end;
      return kSeqSrcSuccess;
    }
    uint32_t taken = 0;
    // A mask counts from the start of its volume, while the cursor and the list hold OIDs of the
    // whole database.
    int32_t member = volume->oid_mask->next(cursor - volume->start_oid);
    while (member >= 0 && member + volume->start_oid <= volume->last_oid && taken < wanted) {
      iterator->oid_list[taken++] = member + volume->start_oid;
      member = volume->oid_mask->next(member + 1);
    }
    cursor = taken < wanted ? volume->last_oid + 1 : member + volume->start_oid;
    // A full chunk may have taken the mask's last member, and then the line above has computed
    // from -1. With a volume from 1000 to 1999 the cursor would fall back to 999 and members be
    // searched twice; this sets it to 2000.
    if (member < 0) cursor = volume->last_oid + 1;
    // No members were left in this volume, so the next one is tried.
    if (taken == 0) continue;
    iterator->kind = kOidList;
    iterator->range_end = int32_t(taken);
    iterator->position = 0;
    return kSeqSrcSuccess;
  }
  return kSeqSrcEnd;
}

// A thread that comes for more has finished what it took before.
int32_t next_chunk(DbSource* source, QuorlSeqSrcIterator* iterator) {
  // Held from giving up the old stretch until the new one is entered, so that ordered_up_to never
  // sees a stretch that is taken but not listed.
  MutexGuard hold(ReaddbMutex);
  source->unfinished->erase(source->own_stretch);
  // Cleared before a chunk is sought: if none is left, the copy must not seem to own its old
  // stretch.
  source->own_end = 0;
  source->window.clear();
  const int32_t status = take_chunk(source, iterator);
  if (status != kSeqSrcSuccess) return status;
  int32_t begin = iterator->range_start, end = iterator->range_end;
  // For a list, range_end is the number of members. The stretch runs from the first member to
  // behind the last, gaps included: members 5, 9 and 12 give 5 to 13.
  if (iterator->kind == kOidList) {
    begin = iterator->oid_list[0];
    end = iterator->oid_list[end - 1] + 1;
  }
  source->own_stretch = begin;
  source->own_end = end;
  source->unfinished->emplace(begin, end);
  return status;
}

// Returns an OID or, when nothing is left, the status of next_chunk.
int32_t next_oid(void* data, QuorlSeqSrcIterator* iterator) {
  if (!data || !iterator) return kSeqSrcError;
  if (iterator->position == kFetchNewChunk) {
    const int32_t status = next_chunk(source_of(data), iterator);
    if (status != kSeqSrcSuccess) return status;
  }
  const uint32_t position = iterator->position++;
  // In a range the position is the OID itself; in a list it is an index.
  const int32_t oid = iterator->kind == kOidList ? iterator->oid_list[position] : int32_t(position);
  // Only marks the chunk as used up. The stretch stays unfinished until the next call, because the
  // last OID has yet to be searched.
  if (iterator->position >= uint32_t(iterator->range_end)) iterator->position = kFetchNewChunk;
  return oid;
}

// Sets back the cursor alone; the unfinished stretches stay listed.
void reset_chunks(void* data) {
  MutexGuard hold(ReaddbMutex);
  source_of(data)->reader->cursor->next_oid = 0;
}

// Deletes the state behind the source, not the source itself; the null it returns says that
// nothing is left to use.
QuorlSeqSrc* free_source(QuorlSeqSrc* source) {
  delete source_of(source->DataStructure);
  return nullptr;
}

// On entry `source` still points at the state of the original, which stays with its owner; only
// the pointer here is replaced.
QuorlSeqSrc* copy_source(QuorlSeqSrc* source) {
  const DbSource* original = source_of(source->DataStructure);
  auto* copy = new DbSource(readdb_attach(original->reader.get()));
  // Replaces the empty map that the constructor made, so that all copies list their stretches in
  // one place.
  copy->unfinished = original->unfinished;
  source->DataStructure = copy;
  return source;
}

// Makes one getter for each field at compile time. Its return type is that of the field, so it
// fits function pointers for 32-bit and 64-bit numbers.
template <auto Member>
auto member(void* data, void*) {
  return source_of(data)->*Member;
}

// A search reads all of a nucleotide file in place. What the system brings into memory for that in
// large pages is mapped sooner, by later searches, too.
void prepare_files(const ReadDBFILE* reader) {
  for (const ReadDBFILE* volume = reader; volume; volume = volume->next) {
    const std::span<const uint8_t> bytes = volume->sequence_file.bytes;
    if (!volume->is_protein) prefer_huge_pages(bytes.data(), bytes.size());
  }
}

void install(QuorlSeqSrc* source, ReadDBFILE* reader) {
  prepare_files(reader);
  source->DeleteFnPtr = free_source;
  source->CopyFnPtr = copy_source;
  source->GetNumSeqs = member<&DbSource::num_seqs>;
  source->GetNumSeqsStats = member<&DbSource::num_seqs_stats>;
  source->GetMaxSeqLen = member<&DbSource::max_length>;
  source->GetAvgSeqLen = average_length;
  source->GetTotLen = member<&DbSource::total_length>;
  source->GetTotLenStats = member<&DbSource::total_length_stats>;
  source->GetName = [](void* data, void*) { return source_of(data)->name.c_str(); };
  source->GetIsProt = [](void* data, void*) { return source_of(data)->reader->is_protein; };
  source->GetSequence = get_sequence;
  source->GetSeqLen = sequence_length_of;
  source->ReleaseSequence = release_sequence;
  source->IterNext = next_oid;
  source->ResetChunkIterator = reset_chunks;
  // The state takes over the reader. Without a reader it stays null, and such a source is good
  // only for its error text and for being freed.
  source->DataStructure = reader ? new DbSource(reader) : nullptr;
}

struct OpenArguments {
  const char* name;
  bool is_protein;
  int32_t first_oid, last_oid;
};

QuorlSeqSrc* open_source(QuorlSeqSrc* source, void* arguments) {
  const auto* wanted = static_cast<const OpenArguments*>(arguments);
  ReadDBFILE* reader = wanted->name ? readdb_new(wanted->name, wanted->is_protein) : nullptr;
  if (!wanted->name) {
    source->InitErrorStr =
        core_text("Cannot initialize readdb QuorlSeqSrc with NULL database name");
  } else if (!reader) {
    const std::string text = std::string("s_ReaddbSeqSrcNew: could not open ") + wanted->name +
                             (wanted->is_protein ? " protein" : " nucleotide") + " database\n";
    source->InitErrorStr = core_text(text.c_str());
  }
  // Narrows each volume to the OIDs asked for. last_oid is exclusive, and below 1 it sets no
  // limit. For 100 to 200, a volume of 0 to 149 becomes 100 to 149 and one of 150 to 399 becomes
  // 150 to 199. A volume outside ends up with its first OID behind its last, and take_chunk skips
  // it.
  for (ReadDBFILE* volume = reader; volume; volume = volume->next) {
    volume->first_oid = std::max(volume->first_oid, wanted->first_oid);
    if (wanted->last_oid >= 1) volume->last_oid = std::min(volume->last_oid, wanted->last_oid - 1);
  }
  install(source, reader);
  return source;
}

// The source owns the reader that it gets from readdb_attach; the caller keeps its own.
QuorlSeqSrc* attach_source(QuorlSeqSrc* source, void* database) {
  ReadDBFILE* reader = readdb_attach(static_cast<const ReadDBFILE*>(database));
  if (!reader) {
    source->InitErrorStr = core_text("Cannot attach QuorlSeqSrc to a NULL ReadDBFILE structure");
  }
  install(source, reader);
  return source;
}

}  // namespace

QuorlSeqSrc* ReaddbQuorlSeqSrcInit(const char* name, bool is_protein, int32_t first_oid,
                                   int32_t last_oid) {
  OpenArguments arguments{name, is_protein, first_oid, last_oid};
  const QuorlSeqSrcConstructorInfo info{open_source, &arguments};
  return QuorlSeqSrcNew(&info);
}

QuorlSeqSrc* ReaddbQuorlSeqSrcAttach(const ReadDBFILE* database) {
  // The const is cast away only because the argument travels as a plain pointer; attach_source
  // puts it back.
  const QuorlSeqSrcConstructorInfo info{attach_source, const_cast<ReadDBFILE*>(database)};
  return QuorlSeqSrcNew(&info);
}

const ReadDBFILE* source_database(const QuorlSeqSrc* source) {
  // The function pointer shows that the source was made here. Only then may DataStructure be taken
  // for a DbSource.
  const bool is_database = source && source->GetSequence == get_sequence && source->DataStructure;
  return is_database ? source_of(source->DataStructure)->reader.get() : nullptr;
}

// Returns the end of the lowest stretch still being searched: with 100 to 200 and 300 to 400
// unfinished it is 200. When none is unfinished, it is the place of the cursor. The source must be
// one of this kind, with its database open.
int32_t ordered_up_to(const QuorlSeqSrc* source) {
  const DbSource* database = source_of(source->DataStructure);
  MutexGuard hold(ReaddbMutex);
  const std::map<int32_t, int32_t>& unfinished = *database->unfinished;
  return unfinished.empty() ? database->reader->cursor->next_oid : unfinished.begin()->second;
}

bool usable_source(const QuorlSeqSrc* source, int32_t severity, bool believe_query,
                   Quorl_SummaryReturn* summary) {
  char* error = QuorlSeqSrcGetInitError(source);
  // The order matters: the number of sequences is asked for last, as a source that failed to open
  // has no state to read it from.
  const char* problem = !source ? "Initialization of subject sequences source failed"
                        : error ? error
                        : QuorlSeqSrcGetNumSeqs(source) == 0 ? "Database is empty"
                                                             : nullptr;
  if (problem) SQuorlMessageWrite(&summary->error, severity, problem, nullptr, believe_query);
  // Freed only after the message is written, since `problem` may point to this text.
  free(error);
  return !problem;
}

}  // namespace quorl

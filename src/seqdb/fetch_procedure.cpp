/*
 * Serves sequences from the databases that the calling thread has enabled. Enabling registers
 * `fetch` with the object manager and counts a user in the thread's own source; `fetch` then opens
 * the databases if need be, builds the record and passes it on as a new entry. ReadDBBioseqRead
 * builds records the same way but registers nothing, and single stretches of letters are read
 * straight from the volumes. The last user to leave closes the databases. Helper threads get their
 * source from an EnabledDatabases object that was made beforehand.
 */
#include "seqdb/fetch_procedure.h"

#include <algorithm>
#include <string>
#include <vector>

#include "objects/descriptor.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/record.h"
#include "seqdb/reader.h"
#include "seqdb/record_build.h"

namespace quorl {

namespace {

// What to look for: a kx number if the sequence has one that is known.
const SeqId* best_id(const SeqId* wanted) {
  // If the wanted identifiers include no kx, a record already known to the object manager may
  // supply one. Failing that, the best of the wanted ones is used.
  const SeqId* best = SeqIdFindBest(wanted, SEQID_KX);
  if (best && best->choice == SEQID_KX) return best;
  const Bioseq* known = BioseqFindCore(wanted);
  const SeqId* other = known ? SeqIdFindBest(known->id, SEQID_KX) : nullptr;
  return other && other->choice == SEQID_KX ? other : best;
}

}  // namespace

// The databases of one thread.
struct FetchSource {
  std::string names;
  bool is_protein = false;
  int genetic_code = 0;
  int32_t users = 0;
  bool leaves_long_out = false;
  OwnedReadDB reader;  // null until a sequence is wanted
  // The last sequence whose letters were read: reports read many stretches of one in a row.
  Owned<SeqId, SeqIdFree> last_read;
  // Means something only while `last_read` is set; a negative value records that the sequence was
  // not found.
  int32_t last_read_oid = -1;

  // A failed opening leaves the reader null, so the next call tries again.
  bool open() {
    if (!reader) {
      reader.reset(readdb_new_ex2(names.c_str(), is_protein, kReadDbTaxNames, nullptr, nullptr));
    }
    return reader != nullptr;
  }
  // The remembered OID belongs to the closed databases and must go with them.
  void close() {
    reader.reset();
    last_read.reset();
  }
  // The same for one more thread, which doesn't use them yet.
  FetchSource shared() const {
    return {.names = names,
            .is_protein = is_protein,
            .genetic_code = genetic_code,
            .leaves_long_out = leaves_long_out,
            .reader = OwnedReadDB(readdb_attach(reader.get())),
            .last_read = nullptr};
  }
  // Remembers the identifier as it was asked for, not the best one, so that a repeated request
  // skips both searches. The reader must be open.
  int32_t oid_to_read(const SeqId* id) {
    if (!last_read || !has_same_spelling(last_read.get(), id)) {
      last_read_oid = SeqId2OrdinalId(reader.get(), best_id(id));
      last_read.reset(SeqIdDup(id));
    }
    return last_read_oid;
  }
};

namespace {

constexpr char kProcedureName[] = "ReadDBBioseqFetch";
constexpr int32_t kLongNucleotide = 100000;

thread_local FetchSource source;

void add_genetic_code(Bioseq* sequence, int code) {
  BioSource* origin = BioSourceNew();
  origin->org = OrgRefNew();
  origin->org->orgname = OrgNameNew();
  origin->org->orgname->gcode = uint8_t(code);
  SeqDescrAddPointer(&sequence->descr, DESCR_SOURCE, origin);
}

// The source must be open before this is called. False leaves the record to the caller.
bool read_sequence(const SeqId* id, Bioseq* sequence) {
  ReadDBFILE* reader = source.reader.get();
  const int32_t oid = SeqId2OrdinalId(reader, id);
  if (oid < 0) return false;
  // Puts the line of the wanted kx first among the definition lines while the record is built. The
  // preference is reset below before the result is tested, so a failure can't carry it over to the
  // next sequence.
  if (id->choice == SEQID_KX) readdb_prefer_kx(reader, id->data.int_value);
  // 99999 bases still come with residues, 100000 may not; proteins always do.
  const bool is_long = readdb_get_sequence_length(reader, oid) >= kLongNucleotide;
  const bool with_residues = source.is_protein || !is_long || !source.leaves_long_out;
  const bool built = build_sequence(sequence, reader, oid, false, with_residues);
  readdb_prefer_kx(reader, 0);
  if (!built) return false;
  if (id->choice == SEQID_GENERAL && !SeqIdIn(id, sequence->id)) {
    // Asked for by its place, since its name leads to another sequence, which must stay so.
    SeqIdSetFree(sequence->id);
    sequence->id = SeqIdDup(id);
  }
  if (source.genetic_code > 1) add_genetic_code(sequence, source.genetic_code);
  return true;
}

int16_t fetch(ObjMgrProcControl* request) {
  const SeqId* id = best_id(static_cast<const SeqId*>(request->input_data));
  // The procedure stays registered after the last user has gone, and threads that enabled nothing
  // can reach it too, so the count of users is what switches it off.
  if (!id || source.users == 0 || !source.open()) return OMRET_OK;
  Owned<Bioseq, BioseqFree> fresh(BioseqNew());
  if (!read_sequence(id, fresh.get())) return OMRET_OK;
  // Until here `fresh` frees the record on failure; from now on it belongs to the entry.
  Bioseq* sequence = fresh.release();
  request->output_data = sequence;
  request->output_entityID = ObjMgrGetEntityIDForChoice(new_entry_of(sequence));
  // Tells that the record may be dropped to save memory: it can be fetched again.
  if (request->output_entityID) {
    ObjMgrAddUserData(request->output_entityID, request->proc->procid, OMPROC_FETCH, 0);
  }
  return OMRET_DONE;
}

}  // namespace

bool ReadDBBioseqFetchEnable(const char*, const char* names, bool is_nucleotide, bool now) {
  // Registered once; later calls find it there.
  ObjMgrProcLoad(OMPROC_FETCH, kProcedureName, kProcedureName, OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr,
                 fetch, 0);
  if (!names) names = "";
  // The two flags have opposite senses, so equal values mean that the kind has changed. The count
  // of users survives the replacement.
  if (source.names != names || source.is_protein == is_nucleotide) {
    source.close();
    source.names = names;
    source.is_protein = !is_nucleotide;
  }
  // Counted even if the opening below fails, so a call to ReadDBBioseqFetchDisable is still due.
  ++source.users;
  return !now || source.open();
}

int32_t ReadDBBioseqFetchDisable() {
  // A call too many leaves the count at 0.
  if (source.users > 0 && --source.users == 0) {
    source.close();
    source.leaves_long_out = false;
  }
  return source.users;
}

// Reads the source of the thread that runs the constructor, so it must be made there and not in
// the helper.
EnabledDatabases::EnabledDatabases() : source_(std::make_unique<FetchSource>(source.shared())) {}

EnabledDatabases::EnabledDatabases(const ReadDBFILE* reader)
    : source_(new FetchSource{.names = reader->name,
                              .is_protein = reader->is_protein,
                              .reader = OwnedReadDB(readdb_attach(reader)),
                              .last_read = nullptr}) {}

EnabledDatabases::~EnabledDatabases() = default;

void EnabledDatabases::enable() const {
  // Only the first use replaces the thread's source; nested ones just count. A fresh copy is made
  // each time, so one object can serve many threads.
  if (source.users == 0) source = source_->shared();
  ++source.users;
}

// Unlike `fetch`, this looks the identifier up as given, without first seeking a better one.
bool ReadDBBioseqRead(const SeqId* id, Bioseq* sequence) {
  return id && source.users > 0 && source.open() && read_sequence(id, sequence);
}

int ReadDBBioseqSetDbGeneticCode(int code) {
  if (source.users == 0) return 1;
  source.genetic_code = code;
  return 0;
}

// Has no effect while nothing is enabled.
void ReadDBBioseqLeaveLongOut() { source.leaves_long_out = source.users > 0; }

std::string ReadDBFetchedLetters(const SeqId* id, int32_t from, int32_t to, uint8_t strand) {
  constexpr char kLetters[] = "NACMGRSVTWYHKDBN";  // of sets of bases
  constexpr char kComplements[] = "NTGKCYSBAWRDMHVN";
  if (!id || !source.open()) return "";
  const int32_t oid = source.oid_to_read(id);
  if (oid < 0 || from < 0 || to < from) return "";
  std::vector<uint8_t> bases;
  if (!readdb_get_bases(source.reader.get(), oid, {from, to}, &bases)) return "";
  const bool backwards = strand == STRAND_MINUS;
  // Reversed here and complemented below: the sets 1, 2, 3 read "ACM" on the plus strand and "KGT"
  // on the minus strand.
  if (backwards) std::reverse(bases.begin(), bases.end());
  std::string letters(bases.size(), ' ');
  std::ranges::transform(bases, letters.begin(), [&](uint8_t base) {
    return (backwards ? kComplements : kLetters)[base & 15];
  });
  return letters;
}

}  // namespace quorl

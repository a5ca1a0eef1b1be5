// Reading sequence databases: opening them by name, and getting sequences, titles, records and
// identifiers out of them.
//
// A database is a chain of volumes. Its sequences are numbered through all of them from 0: the OID
// that every function here takes. Sequences are read in place from the mapped files, by any number
// of threads at once and without locks.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "objects/definition_line.h"
#include "objects/forward.h"
#include "runtime/record.h"
#include "runtime/threads/locks.h"
#include "seqdb/int_list.h"
#include "seqdb/mapped_file.h"
#include "seqdb/oid_mask.h"
#include "seqdb/volume_format.h"

namespace quorl {

class SubjectIndexes;  // search_core/lookup/subject_index.h
struct CommonIndex;    // seqdb/common_index.h
struct ISAMObject;     // seqdb/index/sorted_index.h
class OpenFiles;       // seqdb/db_open.cpp
struct RDBTaxInfo;     // seqdb/tax_names.h

// What a reader and its clones share: the next OID to hand out when threads divide a search between
// them. ReaddbMutex guards it.
struct ReadDBCursor {
  int32_t next_oid = 0;
};
extern QelMutex ReaddbMutex;

// The volume of the last OID asked for. A copied reader begins without one.
struct RecentVolume {
  std::atomic<const struct ReadDBFILE*> volume{nullptr};
  RecentVolume() = default;
  RecentVolume(const RecentVolume&) {}
};

struct VolumeFiles {
  MFILE index_file, header_file, sequence_file;
  std::shared_ptr<ISAMObject> numeric_index, string_index, pig_index;  // null when not built
};

// What a database of profiles has besides its sequences; without content where there is no file.
struct ProfileFiles {
  MFILE words, rows, parameters;
};

// One open volume. The first of the chain stands for the whole database.
struct ReadDBFILE : VolumeFiles {
  ReadDBFILE* next = nullptr;

  std::string name;        // as it was opened
  std::string alias_name;  // base name of the alias file that begins with this volume, or empty
  std::string full_path;   // of the files, without extension
  std::string title;       // empty when the title of an alias file's first volume covers it
  std::string date;
  bool is_protein = false;
  int32_t version = 0;  // kTextHeaders or kRecordHeaders
  int32_t num_seqs = 0;
  uint64_t total_length = 0;  // letters
  int32_t max_length = 0;

  int32_t start_oid = 0;  // the OID of the volume's first sequence; masks count from it
  // The OIDs to search, both inclusive: all of the volume's, unless somebody narrows the range.
  int32_t first_oid = 0, last_oid = -1;

  // Restrictions and sizes from alias files. A missing list or mask restricts nothing, an empty one
  // allows nothing.
  std::shared_ptr<OIDList> oid_mask;
  std::shared_ptr<Int4List> kx_list;
  int32_t membership_bit = 0;   // from 1: definition lines without it are not shown; 0 for none
  bool has_alias_size = false;  // in place of the volume's own size while it is restricted
  int64_t alias_length = 0;
  int32_t alias_num_seqs = 0;
  int64_t stats_length = 0;
  int32_t stats_num_seqs = 0;

  // Which definition line of an entry counts. They hold for the volume that has the entry, so set
  // them with readdb_prefer_kx and readdb_target_kx.
  int32_t preferred_kx = 0;  // comes first
  int32_t target_kx = 0;     // is the only one

  std::shared_ptr<ReadDBCursor> cursor;
  std::shared_ptr<SubjectIndexes> subject_indexes;  // of the whole database, for its searches
  std::shared_ptr<const ProfileFiles> profiles;     // of a whole database of proteins

  std::shared_ptr<OpenFiles> open_files;  // of all readers
  // Table entries and file contents are checked against each other as they are used.
  NumberTable header_offsets, sequence_offsets, ambiguity_offsets;  // by OID less start_oid
  std::shared_ptr<const RDBTaxInfo> tax_names;                      // null unless asked for
  std::shared_ptr<const CommonIndex> common_index;                  // null when not in use
  int16_t volume_bit = 0, alias_bit = 0;  // of the volume and its alias in the common index

  mutable RecentVolume recent;

  bool holds(int32_t oid) const { return uint32_t(oid - start_oid) < uint32_t(num_seqs); }
  // What the files store for a sequence that the volume holds; empty where they are damaged.
  std::span<const uint8_t> stored_lines(int32_t oid) const {
    const int32_t i = oid - start_oid;
    return header_file.part(header_offsets[i], header_offsets[i + 1]);
  }
  std::span<const uint8_t> stored_residues(int32_t oid) const {  // of a protein with a zero behind
    const int32_t i = oid - start_oid;
    return sequence_file.part(sequence_offsets[i],
                              is_protein ? sequence_offsets[i + 1] : ambiguity_offsets[i]);
  }
  std::span<const uint8_t> stored_ambiguities(int32_t oid) const {  // nucleotides only
    const int32_t i = oid - start_oid;
    return sequence_file.part(ambiguity_offsets[i], sequence_offsets[i + 1]);
  }
};

// Opening (db_open.cpp)

// Which kind of database a name stands for.
enum DbMolecule : int { kNucleotideDb = 0, kProteinDb = 1, kAnyDb = 2 };  // any: protein first

enum : int {
  kReadDbHeadersOnly = 2,  // names, titles, dates and sizes: no sequences, no identifiers
  kReadDbTaxNames = 16,    // with the names of organisms
};

// Open the databases of a list of names. Null when none is found, and, after a message, when some
// aren't or a file is damaged or missing.
ReadDBFILE* readdb_new(const char* names, bool is_protein);
// With the paths of OID masks, in the order of the names, and a file of kx numbers for all.
ReadDBFILE* readdb_new_ex2(const char* names, int molecule, int options, const char* mask_names,
                           const char* kx_file);
// Another reader of the same open files, with settings of its own. Null for null.
ReadDBFILE* readdb_attach(const ReadDBFILE* reader);
ReadDBFILE* readdb_destruct(ReadDBFILE* reader);  // null

using OwnedReadDB = Owned<ReadDBFILE, readdb_destruct>;

// Volumes by their numbers, from 0: null for none; and the number of the volume that reads the same
// sequences, -1 for none.
const ReadDBFILE* ReadDBGetDb(const ReadDBFILE* reader, int32_t number);
int32_t ReadDBGetDbId(const ReadDBFILE* reader, const ReadDBFILE* volume);

// As long as there are readers, databases that they have read stay the same for later ones, even
// when their files are replaced. Call this after a change that later ones have to see.
void readdb_forget();

// Would writing to this path destroy a file of the databases of a list of names?
bool is_database_file(const char* path, const char* names);

// Facts (db_reader.cpp)

// 0, -1 without a reader, -2 for volumes of both kinds of molecule.
int readdb_validate(const ReadDBFILE* reader);

// Sizes of the whole database. With `use_alias`, restricted volumes count with the sizes of their
// alias files. With `by_mask`, a masked volume counts with its members, whose lengths may be
// approximate: then the first mask is taken to hold for the OIDs of the whole database. False
// without a reader, and for both at once.
bool readdb_get_totals(const ReadDBFILE* reader, uint64_t* length, int32_t* count);
bool readdb_get_totals_ex(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                          bool use_alias);
bool readdb_get_totals_ex2(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                           bool use_alias, bool by_mask);
bool readdb_get_totals_ex3(const ReadDBFILE* reader, uint64_t* length, int32_t* count,
                           bool use_alias, bool by_mask, bool approximate);
// Sizes that alias files state for statistics; 0 when they don't.
bool readdb_get_stats_numbers(const ReadDBFILE* reader, int32_t* count, int64_t* length);
int32_t readdb_get_num_entries_total(const ReadDBFILE* reader);
int32_t readdb_get_num_entries_total_real(const ReadDBFILE* reader);  // up to the first mask

// Of one volume; 0 or null for null.
uint64_t readdb_get_dblen(const ReadDBFILE* volume);
int32_t readdb_get_num_entries(const ReadDBFILE* volume);
int32_t readdb_get_maxlen(const ReadDBFILE* volume);
const char* readdb_get_title(const ReadDBFILE* volume);  // null when another title covers it
const char* readdb_get_date(const ReadDBFILE* volume);
bool readdb_is_prot(const ReadDBFILE* volume);
const char* readdb_get_filename(const ReadDBFILE* volume);  // the alias file's, else the volume's
std::string readdb_get_full_filename(const ReadDBFILE* volume);  // the same with its directory

// The volume that holds an OID, or null.
const ReadDBFILE* readdb_get_link(const ReadDBFILE* reader, int32_t oid);
// Is the OID in the database and in its mask?
bool readdb_check_oid(const ReadDBFILE* reader, int32_t oid);

void readdb_prefer_kx(ReadDBFILE* reader, int32_t kx);  // 0: none
void readdb_target_kx(ReadDBFILE* reader, int32_t kx);

// Sequences (sequence_read.cpp)

// Points at the stored residues and gives their number; 0 when there is no such sequence, or a
// damaged one, to whose residues nothing points. A protein has one byte for each residue, with a
// zero byte before the first and behind the last. Nucleotides lie four to a byte, the first in the
// highest bits.
int32_t readdb_get_sequence(const ReadDBFILE* reader, int32_t oid, const uint8_t** residues);
int32_t readdb_get_sequence_length(const ReadDBFILE* reader, int32_t oid);
// Without a look at the sequence file: 1 to 4 nucleotides too many.
int32_t readdb_get_sequence_length_approx(const ReadDBFILE* reader, int32_t oid);

// Copies a sequence with its ambiguities into a buffer, one residue a byte, and gives its length,
// or -1. The buffer comes from malloc or is null, and grows to length + 2 when it is smaller.
// Nucleotides are four-bit codes from the buffer's first byte on. With `sentinels` they are codes
// of the core engine's alphabet from the second byte on, between two sentinel bytes.
int32_t readdb_get_sequence_ex(const ReadDBFILE* reader, int32_t oid, uint8_t** buffer,
                               int32_t* size, bool sentinels);
// The same for some stretches of a long nucleotide, one behind the other in a new buffer, with
// fences before, between and behind them where the sequence goes on.
struct ResidueRange {
  int32_t from, to;  // both inclusive
};
struct ResidueFences {
  int32_t count;
  uint8_t value;
};
int32_t readdb_get_stretches(const ReadDBFILE* reader, int32_t oid,
                             std::span<const ResidueRange> stretches, bool for_engine,
                             ResidueFences fences, uint8_t** buffer);
// One stretch of a nucleotide alone, as four-bit codes. False when it can't be read.
bool readdb_get_bases(const ReadDBFILE* reader, int32_t oid, ResidueRange stretch,
                      std::vector<uint8_t>* bases);

// The sequence that has a letter, when all letters of the database are counted from 0. `guess` is
// an OID that does not lie behind it. -1 beyond the end.
int32_t readdb_get_sequence_number(const ReadDBFILE* reader, int32_t guess, int64_t letter);

bool readdb_ambchar_present(const ReadDBFILE* reader, int32_t oid);
// The ambiguity words of a nucleotide, with their count in front; empty when there are none. False
// when they are damaged.
bool readdb_get_ambchar(const ReadDBFILE* reader, int32_t oid, std::vector<uint32_t>* words);

// Titles and identifiers (defline_read.cpp). Records and texts belong to the caller.

// The definition lines of a sequence, for volumes of either version: those that the database's
// subset has, the preferred kx first. Null when there are none.
QuorlDefLine* SDXReadDeflineAsn(const ReadDBFILE* reader, int32_t oid);
// The same one line a call: begin with a new position. False behind the last line; the position
// then begins anew. Outputs may be null.
struct HeaderPosition {
  bool begun = false;
  Owned<QuorlDefLine, QuorlDefLineSetFree> left;
};
bool readdb_get_header(const ReadDBFILE* reader, int32_t oid, HeaderPosition* position, SeqId** ids,
                       char** title);
bool readdb_get_header_ex(const ReadDBFILE* reader, int32_t oid, HeaderPosition* position,
                          SeqId** ids, char** title, int32_t* taxid, ValNode** memberships,
                          ValNode** links);
// One title for all lines that belong to the volume's subset: each but the first comes after a
// Ctrl-A with its identifiers. Null when there is no text.
char* SDXBuildOldStyleDefline(const ReadDBFILE* volume, const QuorlDefLine* lines);
// The identifiers and title that a sequence is shown with; either may be null. False when it has
// none that can be read.
bool readdb_get_descriptor(const ReadDBFILE* reader, int32_t oid, SeqId** ids, char** title);
// Identifiers that stand for an OID are stored with its place in the volume; this makes it the OID.
void readdb_adjust_local_id(const ReadDBFILE* volume, SeqId* id);
int32_t readdb_get_pig(const ReadDBFILE* reader, int32_t oid);  // protein identity group, or -1

// Records (record_build.cpp)

// The sequence as a record with identifiers, title, residues and stored definition lines. Null when
// it can't be read.
Bioseq* readdb_get_bioseq(const ReadDBFILE* reader, int32_t oid);
// With `keep_separators` the title keeps its Ctrl-A characters, which else become " >".
Bioseq* readdb_get_bioseq_ex(const ReadDBFILE* reader, int32_t oid, bool keep_separators,
                             bool with_residues = true);

// From identifiers to sequences (id_lookup.cpp)

// These give an OID, or -1 when the database doesn't have the identifier, or another negative
// number when an index can't be read. `start_oid` receives that of the volume.
int32_t readdb_kx2seq(const ReadDBFILE* reader, int32_t kx, int32_t* start_oid = nullptr);
int32_t readdb_seqid2fasta(const ReadDBFILE* reader, const SeqId* id);
int32_t readdb_acc2fasta(const ReadDBFILE* reader, const char* text);
int32_t readdb_pig2oid(const ReadDBFILE* reader, int32_t pig, int32_t* start_oid = nullptr);
int32_t SeqId2OrdinalId(const ReadDBFILE* reader, const SeqId* id);  // also of an OID identifier
// All sequences that have the accession, from the first volume that has any.
int32_t readdb_acc2fastaEx(const ReadDBFILE* reader, const char* text, std::vector<int32_t>* oids);

}  // namespace quorl

/*
 * Gathers the keys by which a volume's sequences are looked up and turns them into ISAM indexes.
 * While definition lines are taken in, UpdateLookupInfo puts a kx number into a vector in memory,
 * and SeqIdE2Index writes the other identifiers through KeyWriter as lines of a temporary key
 * file. For a finished volume, that file is sorted into the data of the string index, while
 * make_numeric_index sorts and writes the vectors of kx numbers and PIGs. The key file must be
 * closed before SeqdbmakeCreateStringIndex sorts it by name.
 */
#include "seqdb/write/id_keys.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string_view>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqdb/index/line_sort.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

constexpr size_t kSortBuffer = 64 << 20;

// Writes lines of a key in lower case, the mark and the OID.
class KeyWriter {
 public:
  // The tail is the same for all keys of a sequence, so it is made once: OID 42 gives the mark,
  // "42" and a newline, 4 bytes. An int32_t takes at most 11 characters, so 16 bytes hold the
  // longest tail.
  KeyWriter(OutputFile& file, int32_t oid) : file_(file) {
    tail_[0] = kIsamDataMark;
    char* end = std::to_chars(tail_ + 1, std::end(tail_) - 1, oid).ptr;
    *end++ = '\n';
    tail_size_ = size_t(end - tail_);
  }

  // The pieces make one key.
  void add(std::initializer_list<std::string_view> pieces) {
    size_t size = tail_size_;
    for (const std::string_view piece : pieces) size += piece.size();
    // A key that doesn't fit the room together with its tail is left out whole and without a
    // message; a cut one would stand for another text.
    if (size > OutputFile::kRoom) return;
    uint8_t* out = file_.room();
    for (const std::string_view piece : pieces) {
      for (const char c : piece) *out++ = uint8_t(to_lower(c));
    }
    std::memcpy(out, tail_, tail_size_);
    file_.advance(size);
  }
  void add_text(const char* text) {
    if (text) add({text});
  }
  void add_fasta_form(const SeqId* id) {
    char text[256];  // what parses is shorter
    const char* end = SeqIdWrite(id, text, SEQID_TEXT_FASTA_SHORT, sizeof text);
    add({{text, size_t(end - text)}});
  }

 private:
  OutputFile& file_;
  char tail_[16];
  size_t tail_size_;
};

void add_text_id(KeyWriter& keys, const TextSeqId* id, uint8_t kind) {
  if (!id) return;
  keys.add_text(id->name);
  keys.add_text(id->accession);
  // Accession "AB0001" with version 2 gives "ab0001" and "ab0001.2". PIR, PRF and versions of 0 or
  // less get no versioned key, nor does an identifier with a release, unless it is of kind
  // SEQID_SWISSPROT.
  if (kind == SEQID_PIR || kind == SEQID_PRF || !id->accession || id->version <= 0) return;
  if (id->release && kind != SEQID_SWISSPROT) return;
  keys.add({id->accession, ".", std::to_string(id->version)});
}

// Molecule "1ABC" with chain A gives "1abc", "1abc|a" and "1abc a", so that the chain is found in
// both ways of writing it. Without a chain the first key is all.
void add_pdb(KeyWriter& keys, const PDBSeqId* id) {
  if (!id || !id->mol) return;
  keys.add({id->mol});
  if (!id->chain) return;
  const char chain = char(id->chain);
  keys.add({id->mol, "|", {&chain, 1}});
  keys.add({id->mol, " ", {&chain, 1}});
}

struct IndexFiles {
  std::string data, index;
};

struct IndexMessages {
  const char *repeated, *failed;
};

bool make_numeric_index(const IndexFiles& files, NumberKeys& keys, const IndexMessages& messages) {
  // The order is by number, then by OID, which puts equal pairs side by side for std::unique. Of
  // (7, 1), (7, 1) and (7, 4) it leaves (7, 1) and (7, 4). The caller's vector stays changed.
  std::sort(keys.begin(), keys.end());
  // Several lines of one entry may have the same number.
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  OutputFile data;
  if (!data.create(files.data)) return false;
  for (const auto& [key, oid] : keys) {
    data.write_number(key);
    data.write_number(oid);
  }
  if (!data.close()) return false;
  const std::unique_ptr<ISAMObject> index(
      ISAMObjectNew(kNumericIsam, files.data.c_str(), files.index.c_str()));
  const int32_t status = ISAMMakeIndex(index.get(), 0, 0);
  // The numbers are in ascending order by now, so this status points to one that stands there with
  // two OIDs.
  if (status == kIsamUnsorted) {
    post_error("seqdb", SEV_ERROR, 0, 0, "%s", messages.repeated);
  } else if (status != kIsamFound) {
    post_error("seqdb", SEV_ERROR, 0, 0, "%s: ISAMErrorCode %d.\n", messages.failed, status);
  }
  return status == kIsamFound;
}

}  // namespace

void SeqIdE2Index(const SeqId* id, int32_t oid, OutputFile& key_file) {
  KeyWriter keys(key_file, oid);
  // Text identifiers are finished in this switch. Those that reach the default get their FASTA
  // form and then, in the second switch, further keys for their kind. A kx number gets no line, as
  // UpdateLookupInfo keeps it apart.
  switch (id->choice) {
    case SEQID_KX:
    case SEQID_KXIM:
      return;
    case SEQID_MARDECK:
    case SEQID_EMBL:
    case SEQID_PIR:
    case SEQID_SWISSPROT:
    case SEQID_OTHER:
    case SEQID_DDBJ:
    case SEQID_PRF:
    case SEQID_TPV:
    case SEQID_TPE:
    case SEQID_TPD:
    case SEQID_HARNIX:
      add_text_id(keys, record_of<TextSeqId>(id), id->choice);
      return;
    default:
      keys.add_fasta_form(id);
  }
  switch (id->choice) {
    case SEQID_LOCAL:
      if (const auto* local = record_of<ObjectId>(id)) keys.add_text(local->str);
      break;
    case SEQID_KXBBSQ:
      keys.add({std::to_string(id->data.int_value)});
      break;
    case SEQID_GENERAL:
      if (const auto* general = record_of<Dbtag>(id); general && general->tag) {
        keys.add_text(general->tag->str);
      }
      break;
    case SEQID_PDB:
      add_pdb(keys, record_of<PDBSeqId>(id));
      break;
  }
}

void UpdateLookupInfo(const SeqId* ids, int32_t oid, NumberKeys* kx_numbers, OutputFile& key_file) {
  bool has_kx = false;
  for (const SeqId& id : each(ids)) {
    // The first kx number other than 0 counts for the whole chain: one with 0, 5 and 9 adds 5
    // alone.
    if (id.choice == SEQID_KX && id.data.int_value != 0 && !has_kx) {
      kx_numbers->emplace_back(id.data.int_value, oid);
      has_kx = true;
    }
    SeqIdE2Index(&id, oid, key_file);
  }
}

bool SeqdbmakeCreateStringIndex(const std::string& base, bool is_protein, bool sparse,
                                bool check_non_unique) {
  const auto name = [&](const char* ending) { return volume_file_name(base, is_protein, ending); };
  const std::string key_file = name(kKeyFileEnding);
  OutputFile data;
  if (!data.create(name(volume_file::kStringData))) return false;
  int64_t num_lines;
  // Equal lines have the same key and OID, as when a name repeats the accession, and one of them
  // is enough. Lines that differ in the OID are not equal.
  const int32_t sorted =
      SORTFiles({&key_file, 1}, data, {.buffer_size = kSortBuffer, .unique = true}, &num_lines);
  // close() stands first so that it is called after a failed sort, too. The key file is removed
  // only once both have succeeded.
  if (!data.close() || sorted != kSortDone) {
    post_error("seqdb", SEV_ERROR, 0, 0,
               "SORTFiles failed, change TMPDIR to a partition with more free space or use -s "
               "option");
    return false;
  }
  Qel_FileRemove(key_file.c_str());

  const std::unique_ptr<ISAMObject> index(ISAMObjectNew(kStringIsam,
                                                        name(volume_file::kStringData).c_str(),
                                                        name(volume_file::kStringIndex).c_str()));
  // Sorted data are not looked through, so equal keys would go unseen.
  if (!check_non_unique) ISAMSetDataSorted(index.get());
  ISAMSetCheckForNonUnique(index.get(), check_non_unique);
  const int32_t status = ISAMMakeIndex(index.get(), 0, sparse);
  if (status != kIsamFound) {
    post_error("seqdb", SEV_ERROR, 0, 0, "Creating of index failed with error code %d\n", status);
  }
  return status == kIsamFound;
}

bool make_kx_index(const std::string& base, bool is_protein, NumberKeys& kx_numbers) {
  return make_numeric_index(
      {volume_file_name(base, is_protein, volume_file::kNumericData),
       volume_file_name(base, is_protein, volume_file::kNumericIndex)},
      kx_numbers,
      {.repeated = "Failed to create index.  Possibly a kx included more than once in the "
                   "database.\n",
       .failed = "Failed to create index"});
}

bool make_pig_index(const std::string& base, NumberKeys& pigs) {
  return make_numeric_index(
      {volume_file_name(base, true, volume_file::kPigData),
       volume_file_name(base, true, volume_file::kPigIndex)},
      pigs,
      {.repeated = "Failed to create PIG ISAM index.  Possibly a PIG included more than once in "
                   "the database.\n",
       .failed = "Failed to create PIG ISAM index"});
}

}  // namespace quorl

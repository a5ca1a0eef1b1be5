// From identifiers to OIDs, through the sorted indexes of each volume.
#include <algorithm>
#include <cstdlib>
#include <set>
#include <string>

#include "objects/definition_line.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqdb/common_index.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr int32_t kNotFound = -1;

// Does the volume's subset have the entry, and in it the kx? Any kx will do for 0.
bool is_in_subset(const ReadDBFILE& volume, int32_t place, int32_t kx) {
  if (volume.version != kRecordHeaders || !volume.oid_mask) return true;
  if (!volume.oid_mask->contains(place)) return false;
  if (kx == 0) return true;
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(
      SDXReadDeflineAsn(&volume, volume.start_oid + place));
  for (const QuorlDefLine& line : each(lines.get())) {
    if (kx_number(line.seqid) == kx) return true;
  }
  return false;
}

// The OID of an index entry, which must lie in its volume.
int32_t global_oid(const ReadDBFILE& volume, int64_t place) {
  return place >= 0 && place < volume.num_seqs ? volume.start_oid + int32_t(place) : kNotFound;
}

// One look-up for all volumes, when one common index lists every one of them.
bool has_common_index(const ReadDBFILE* reader) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.volume_bit || volume.common_index != reader->common_index) return false;
  }
  return true;
}

int32_t find_in_common_index(const ReadDBFILE* reader, int32_t kx, int32_t* start_oid) {
  uint32_t databases = 0, aliases = 0;
  for (const ReadDBFILE& volume : each(reader)) {
    databases |= 1u << volume.volume_bit;
    if (volume.alias_bit) aliases |= 1u << volume.alias_bit;
  }
  int bit, alias_bit;
  const int32_t place =
      KX2OID(*reader->common_index, kx, databases, aliases, &bit, &alias_bit, reader);
  if (place < 0) return kNotFound;
  for (const ReadDBFILE& volume : each(reader)) {
    const bool found =
        (aliases ? volume.alias_bit == alias_bit : volume.volume_bit == bit) ||
        (volume.version == kRecordHeaders && volume.oid_mask && is_in_subset(volume, place, kx));
    if (!found) continue;
    if (start_oid) *start_oid = volume.start_oid;
    return global_oid(volume, place);
  }
  return kNotFound;
}

// Does an identifier of the sequence have the text in this very spelling?
bool has_spelling(const ReadDBFILE* reader, int32_t oid, const std::string& text) {
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(reader, oid));
  for (const QuorlDefLine& line : each(lines.get())) {
    const std::string ids = seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG);
    for (size_t at = ids.find(text); at != ids.npos; at = ids.find(text, at + 1)) {
      const char behind = ids[at + text.size()];  // a version may follow
      const bool ends = behind == '\0' || behind == '|' || behind == '.';
      if (ends && (at == 0 || ids[at - 1] == '|')) return true;
    }
  }
  return false;
}

// Indexes don't tell "gene1" from "GENE1". Whoever asks for one of them gets it if the database has
// it, and else what was found.
int32_t prefer_spelling(const ReadDBFILE* reader, int32_t found, const std::string& text) {
  if (found < 0 || has_spelling(reader, found, text)) return found;
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.string_index) continue;
    std::vector<int32_t> places;
    SISAMFindAllData(volume.string_index.get(), text.c_str(), &places);
    for (const int32_t place : places) {
      const int32_t oid = global_oid(volume, place);
      if (oid >= 0 && is_in_subset(volume, place, 0) && has_spelling(&volume, oid, text)) {
        return oid;
      }
    }
  }
  return found;
}

// The name under which a sparse index has an identifier that is no kx.
std::string sparse_key(const SeqId* ids) {
  std::string key;
  const TextSeqId* text = nullptr;
  for (const SeqId& id : each(ids)) {
    const char* name = nullptr;
    if (id.choice == SEQID_LOCAL) {
      name = record_of<ObjectId>(&id)->str;
    } else if (id.choice == SEQID_KXBBSQ) {
      key = std::to_string(id.data.int_value);
    } else if (id.choice == SEQID_GENERAL) {
      const Dbtag* tag = record_of<Dbtag>(&id);
      name = tag->tag ? tag->tag->str : nullptr;
    } else if (id.choice == SEQID_PDB) {
      name = record_of<PDBSeqId>(&id)->mol;
    } else if (is_known_by_accession(id.choice)) {
      text = record_of<TextSeqId>(&id);
    }
    if (name) key = name;
  }
  if (text && (text->accession || text->name)) key = text->accession ? text->accession : text->name;
  return key;
}

std::string full_key(const SeqId* id) {
  if (!is_known_by_accession(id->choice)) return seqid_text(id, SEQID_TEXT_FASTA_SHORT);
  int32_t number;
  char* text = nullptr;
  GetAccessionVersionFromSeqId(id, &number, &text, true);
  const Owned<char> owned(text);
  return text ? text : "";
}

// The place in the volume of an entry with this key, kNotFound, or an error code. Where several
// sequences have one name, that is the first in the volume's subset, else the first of all.
int32_t search_string_index(const ReadDBFILE& volume, const std::string& key) {
  std::string place;
  const int32_t status = SISAMSearch(volume.string_index.get(), key.c_str(), &place);
  if (status < 0) {
    post_error("readdb", SEV_WARNING, 0, 0, "Failed to search string index ISAM Error code is %d\n",
               status);
    return status;
  }
  if (status != 0 || place.empty()) return kNotFound;
  const int32_t first = std::atoi(place.c_str());
  if (is_in_subset(volume, first, 0)) return first;
  std::vector<int32_t> places;
  SISAMFindAllData(volume.string_index.get(), key.c_str(), &places);
  const auto member = std::ranges::find_if(
      places, [&volume](int32_t other) { return is_in_subset(volume, other, 0); });
  return member == places.end() ? first : *member;
}

// False after a message when the index can't be read.
bool read_sparse_flag(const ReadDBFILE& volume, bool* is_sparse) {
  uint32_t option = 0;
  const int32_t status = ISAMGetIdxOption(volume.string_index.get(), &option);
  *is_sparse = option != 0;
  if (status == 0) return true;
  post_error("readdb", SEV_WARNING, 0, 0, "Failed to access string index ISAM Error code is %d\n",
             status);
  return false;
}

// The first sequence with the best of some identifiers, which is no kx. One that no subset has is
// found, too.
int32_t find_best_id(const ReadDBFILE* reader, const SeqId* ids, const std::string& key) {
  int32_t outside = kNotFound;
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.string_index) continue;
    bool is_sparse;
    if (!read_sparse_flag(volume, &is_sparse)) return kNotFound;
    // A sparse index may have the full key, too. That alone tells versions and chains apart.
    int32_t place = search_string_index(volume, key);
    if (place == kNotFound && is_sparse) place = search_string_index(volume, sparse_key(ids));
    if (place == kNotFound) continue;
    if (place < 0) return place;
    if (is_in_subset(volume, place, 0)) return global_oid(volume, place);
    if (outside < 0) outside = global_oid(volume, place);
  }
  return outside;
}

// The first sequence with an accession or another name.
int32_t find_name(const ReadDBFILE* reader, const std::string& text) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.string_index) continue;
    bool is_sparse;
    if (!read_sparse_flag(volume, &is_sparse)) return kNotFound;
    if (is_sparse) {
      std::vector<int32_t> oids;
      return readdb_acc2fastaEx(&volume, text.c_str(), &oids) > 0 ? oids.front() : kNotFound;
    }
    // As a Mardeck accession, as a Mardeck name, and as it stands.
    for (const std::string& key : {"vq|" + text + "|", "vq||" + text, text}) {
      const int32_t place = search_string_index(volume, key);
      if (place == kNotFound) continue;
      if (place < 0) return place;
      if (is_in_subset(volume, place, 0)) return global_oid(volume, place);
    }
  }
  return kNotFound;
}

}  // namespace

int32_t readdb_kx2seq(const ReadDBFILE* reader, int32_t kx, int32_t* start_oid) {
  if (start_oid) *start_oid = 0;
  if (!reader) return kNotFound;
  if (reader->common_index && has_common_index(reader)) {
    return find_in_common_index(reader, kx, start_oid);
  }
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.numeric_index) continue;
    uint32_t place;
    const int32_t status = NISAMSearch(volume.numeric_index.get(), uint32_t(kx), &place, nullptr);
    if (status < 0) {
      post_error("readdb", SEV_WARNING, 0, 0,
                 "Failed to initialize search. ISAM Error code is %d\n", status);
      return status;
    }
    // Another subset of the same volume may have what this one leaves out.
    if (status != 0 || !is_in_subset(volume, int32_t(place), kx)) continue;
    if (start_oid) *start_oid = volume.start_oid;
    return global_oid(volume, place);
  }
  return kNotFound;
}

int32_t readdb_seqid2fasta(const ReadDBFILE* reader, const SeqId* id) {
  const SeqId* best = SeqIdFindBest(id, SEQID_KX);
  if (!best) return kNotFound;
  if (best->choice == SEQID_KX) return readdb_kx2seq(reader, best->data.int_value);
  const std::string key = full_key(best);
  return prefer_spelling(reader, find_best_id(reader, id, key), key);
}

int32_t readdb_acc2fasta(const ReadDBFILE* reader, const char* text) {
  if (!text) return kNotFound;
  if (std::strchr(text, '|')) {
    const Owned<SeqId, SeqIdSetFree> ids(SeqIdParse(text));
    return readdb_seqid2fasta(reader, ids.get());
  }
  return prefer_spelling(reader, find_name(reader, text), text);
}

int32_t readdb_acc2fastaEx(const ReadDBFILE* reader, const char* text, std::vector<int32_t>* oids) {
  oids->clear();
  if (!text) return kNotFound;
  if (std::strchr(text, '|')) {
    const Owned<SeqId, SeqIdSetFree> ids(SeqIdParse(text));
    if (ids) {
      const int32_t oid = readdb_seqid2fasta(reader, ids.get());
      if (oid < 0) return kNotFound;
      oids->push_back(oid);
      return 1;
    }
  }
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.string_index) continue;
    std::vector<int32_t> places;
    SISAMFindAllData(volume.string_index.get(), text, &places);
    std::set<int32_t> seen;  // "1abc" is also found as "1abc  ", where a chain has no letter
    for (const int32_t place : places) {
      const int32_t oid = global_oid(volume, place);
      if (oid < 0 || !is_in_subset(volume, place, 0)) continue;
      if (seen.insert(oid).second) oids->push_back(oid);
    }
    if (oids->empty()) continue;
    if (oids->size() > 1) {
      std::ranges::stable_partition(*oids,
                                    [&](int32_t oid) { return has_spelling(&volume, oid, text); });
    }
    return 1;
  }
  return kNotFound;
}

int32_t readdb_pig2oid(const ReadDBFILE* reader, int32_t pig, int32_t* start_oid) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.pig_index) continue;
    uint32_t place;
    const int32_t status = NISAMSearch(volume.pig_index.get(), uint32_t(pig), &place, nullptr);
    if (status < 0) {
      post_error("readdb", SEV_WARNING, 0, 0,
                 "Failed to initialize PIG searchon %s\nISAM Error code is %d\n",
                 volume.name.c_str(), status);
    }
    if (status != 0) continue;
    if (start_oid) *start_oid = volume.start_oid;
    return global_oid(volume, place);
  }
  return kNotFound;
}

int32_t SeqId2OrdinalId(const ReadDBFILE* reader, const SeqId* id) {
  if (!reader || !id) return -2;
  if (id->choice == SEQID_GENERAL) {
    const Dbtag* tag = record_of<Dbtag>(id);
    if (tag && tag->tag && Qel_StringCmp(tag->db, kOrdinalIdDatabase) == 0) return tag->tag->id;
  }
  return readdb_seqid2fasta(reader, id);
}

}  // namespace quorl

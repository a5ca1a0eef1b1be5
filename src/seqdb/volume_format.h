// The files of a database volume as they lie on disk: their names, and the header and tables of the
// index file. The numbers in them have their most significant byte first.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "runtime/byte_order.h"

namespace quorl {

// The extension of a file is the molecule letter and one of these endings.
namespace volume_file {
inline constexpr char kIndex[] = "in";
inline constexpr char kSequences[] = "sq";
inline constexpr char kHeaders[] = "hr";
inline constexpr char kNumericData[] = "nd", kNumericIndex[] = "ni";  // kx number to OID
inline constexpr char kStringData[] = "sd", kStringIndex[] = "si";    // identifier text to OID
inline constexpr char kPigData[] = "pd", kPigIndex[] = "pi";          // identity group to OID
inline constexpr char kAlias[] = "al";
inline constexpr char kDumpInfo[] = "di";
}  // namespace volume_file

// "db" and "in" make "db.pin" or "db.nin".
inline std::string volume_file_name(const std::string& base, bool is_protein, const char* ending) {
  return base + (is_protein ? ".p" : ".n") + ending;
}
// The name of one volume of a divided database: "db.00".
std::string volume_name(const std::string& base, int number);
bool has_volume_number(const std::string& name);

// The database of the general identifiers that stand for an OID of their volume.
inline constexpr char kOrdinalIdDatabase[] = "QZ_ORD_ID";

// Divides the items of a title and of a version 3 header.
inline constexpr char kItemSeparator = '\x01';

// A table of 32-bit numbers inside a file. It may begin at any byte.
class NumberTable {
 public:
  NumberTable() = default;
  explicit NumberTable(const uint8_t* bytes) : bytes_(bytes) {}
  uint32_t operator[](int64_t i) const { return load_big_endian<uint32_t>(bytes_ + 4 * i); }

 private:
  const uint8_t* bytes_ = nullptr;
};

inline constexpr int32_t kTextHeaders = 3;    // version: text headers, 32-bit total length
inline constexpr int32_t kRecordHeaders = 4;  // version: definition-line records

// The index file up to its tables.
struct VolumeHeader {
  int32_t version = kRecordHeaders;
  bool is_protein = false;
  std::string title, date;
  int32_t num_seqs = 0;
  uint64_t total_length = 0;  // letters
  int32_t max_length = 0;
};

// The bytes of the header, after which the tables follow.
std::string encode_volume_header(const VolumeHeader& header);

// The tables have num_seqs + 1 entries, whose last one is the length of the file they refer to.
struct VolumeIndex {
  VolumeHeader header;
  NumberTable headers;      // where each sequence's definition lines begin
  NumberTable sequences;    // where its residues begin
  NumberTable ambiguities;  // nucleotides: where its ambiguity words begin, behind the residues
};

// The version of an index file, whether it can be read or not; 0 for a file without one.
uint32_t volume_version(std::span<const uint8_t> index_file);
// None when the version is not known or the file ends too early.
std::optional<VolumeIndex> read_volume_index(std::span<const uint8_t> index_file);

// Scores are looked up by residue, so others must neither be stored nor get through when read.
bool are_amino_acids(const uint8_t* residues, size_t count);

// A 32-bit hash of stored residues, or of any text.
uint32_t readdb_sequence_hash(const void* bytes, int64_t count);

}  // namespace quorl

/*
 * Encodes and decodes the head of a volume's index file, and holds small helpers for volume names
 * and stored residues. `encode_volume_header` writes the fields in the order in which
 * `read_volume_index` takes them, so the two must change together. Numbers are four bytes, highest
 * first, except the eight-byte total length. The offset tables that follow the header aren't
 * copied: they point into the bytes given, which must outlive the index.
 */
#include "seqdb/volume_format.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "runtime/text/text.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

namespace {

constexpr size_t kWord = 4;

void append_number(std::string& out, uint32_t number) {
  char bytes[kWord];
  store_big_endian(bytes, number);
  out.append(bytes, sizeof bytes);
}

// Takes an index file apart, one field after the other. A field beyond the end reads as zero.
class FieldReader {
 public:
  explicit FieldReader(std::span<const uint8_t> file) : rest_(file) {}

  uint32_t number() {
    const auto bytes = take(kWord);
    return bytes.empty() ? 0 : load_big_endian<uint32_t>(bytes.data());
  }
  // The only field with its least significant byte first.
  uint64_t long_length() {
    const auto bytes = take(8);
    return bytes.empty() ? 0 : __builtin_bswap64(load_big_endian<uint64_t>(bytes.data()));
  }
  std::string text() {
    const auto bytes = take(number());
    return std::string(bytes.begin(), bytes.end());
  }
  NumberTable table(int64_t entries) { return NumberTable(take(kWord * entries).data()); }
  bool complete() const { return complete_; }

 private:
  // Once a field doesn't fit, the rest is dropped, so later fields come out empty too. The reader
  // can therefore take everything and ask `complete` once at the end.
  std::span<const uint8_t> take(size_t size) {
    if (size > rest_.size()) {
      complete_ = false;
      rest_ = {};
      return {};
    }
    const auto bytes = rest_.first(size);
    rest_ = rest_.subspan(size);
    return bytes;
  }

  std::span<const uint8_t> rest_;
  bool complete_ = true;
};

}  // namespace

std::string volume_name(const std::string& base, int number) {
  char ending[16];
  std::snprintf(ending, sizeof ending, ".%02d", number);
  return base + ending;
}

bool has_volume_number(const std::string& name) {
  const size_t size = name.size();
  // "nr.03" passes; ".03" alone doesn't, as something must stand before the dot.
  return size > 3 && name[size - 3] == '.' && is_digit(name[size - 2]) && is_digit(name[size - 1]);
}

std::string encode_volume_header(const VolumeHeader& header) {
  std::string out;
  append_number(out, header.version);
  append_number(out, header.is_protein);
  append_number(out, header.title.size());
  out += header.title;
  // Zeros behind the date let the tables begin at a multiple of 4.
  std::string date = header.date;
  // A title of 5 and a date of 10 make 15, so one zero is added. The stored length includes the
  // zeros, and `read_volume_index` strips them again.
  date.resize(date.size() + (8 - (header.title.size() + date.size()) % 8) % 8);
  append_number(out, date.size());
  out += date;
  append_number(out, header.num_seqs);
  // This version has four bytes for the total; the other has eight, lowest first.
  if (header.version == kTextHeaders) {
    append_number(out, static_cast<uint32_t>(header.total_length));
  } else {
    for (int shift = 0; shift < 64; shift += 8) {
      out += static_cast<char>(header.total_length >> shift);
    }
  }
  append_number(out, header.max_length);
  return out;
}

uint32_t volume_version(std::span<const uint8_t> index_file) {
  return FieldReader(index_file).number();
}

std::optional<VolumeIndex> read_volume_index(std::span<const uint8_t> index_file) {
  FieldReader in(index_file);
  VolumeIndex index;
  VolumeHeader& header = index.header;
  header.version = in.number();
  if (header.version != kTextHeaders && header.version != kRecordHeaders) return std::nullopt;
  const uint32_t molecule = in.number();
  header.is_protein = molecule == 1;
  header.title = in.text();
  header.date = in.text();
  // For a date of nothing but zeros the search gives npos, and npos + 1 is 0, which leaves an
  // empty string.
  header.date.resize(header.date.find_last_not_of('\0') + 1);
  header.num_seqs = in.number();
  header.total_length = header.version == kTextHeaders ? in.number() : in.long_length();
  header.max_length = in.number();
  // A count too large for a signed number has turned negative by now and is refused before it
  // sizes the tables.
  if (molecule > 1 || header.num_seqs < 0 || header.max_length < 0) return std::nullopt;

  // One more than the sequences, as the last needs an end too. It is 64 bits wide because adding
  // one to the largest count would overflow 32.
  const int64_t entries = int64_t{header.num_seqs} + 1;
  index.headers = in.table(entries);
  index.sequences = in.table(entries);
  if (!header.is_protein) index.ambiguities = in.table(entries);
  if (!in.complete()) return std::nullopt;
  return index;
}

// Looks for the highest code, 16 bytes at a time, and compares just once at the end. 35 residues
// are two blocks and three single bytes. An empty sequence passes.
bool are_amino_acids(const uint8_t* residues, size_t count) {
  using Block = uint8_t __attribute__((vector_size(16)));
  Block highest = {};
  size_t i = 0;
  for (; i + sizeof(Block) <= count; i += sizeof(Block)) {
    Block block;
    // Copied, because a sequence can begin at any address in the file.
    std::memcpy(&block, residues + i, sizeof block);
    highest = block > highest ? block : highest;
  }
  uint8_t all = 0;
  for (size_t j = 0; j < sizeof highest; ++j) all = std::max<uint8_t>(all, highest[j]);
  for (; i < count; ++i) all = std::max(all, residues[i]);
  return all < kAminoAcidCodes;
}

uint32_t readdb_sequence_hash(const void* bytes, int64_t count) {
  // Bytes are signed: 0xFF adds -1, modulo 2^32. Unsigned bytes would change the hash of any data
  // with values above 127. No bytes give 0, and a single byte 1 gives 12346.
  const auto* next = static_cast<const int8_t*>(bytes);
  uint32_t hash = 0;
  for (; count > 0; --count) hash = hash * 1103515245u + *next++ + 12345u;
  return hash;
}

}  // namespace quorl

/*
 * Looks kx numbers up in a table that holds two words for each, a mask of databases and one OID,
 * and turns mask bits into names through the directory's dblist.txt. CommonIndexInit loads both,
 * and the look-ups only read the index they are given. KXs2OIDs takes the stored OID for the
 * lowest database of the mask and searches the numeric indexes of the reader's volumes for the
 * others, matched by volume_bit. KX2OID narrows its results to one. Bit 0 doubles as DBShift's
 * answer for an unlisted database, so it is never resolved to a name.
 */
#include "seqdb/common_index.h"

#include <bit>
#include <fstream>
#include <sstream>

#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqdb/db_search_path.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

// Any other word, even "yes", makes the database a nucleotide one.
bool is_true(const std::string& word) {
  for (const char* yes : {"true", "True", "TRUE", "t", "T", "1", "y", "Y"}) {
    if (word == yes) return true;
  }
  return false;
}

// The number of databases, then a line with name, bit and molecule for each.
std::vector<CommonIndexDatabase> read_database_list(const std::string& path) {
  std::vector<CommonIndexDatabase> databases;
  std::ifstream in(path);
  // Negative until the line with the count is read; lines after the stated number are ignored.
  int expected = -1;
  for (std::string line; expected != 0 && std::getline(in, line);) {
    if (line.empty() || line[0] == '#') continue;
    std::istringstream words(line);
    if (expected < 0) {
      if (!(words >> expected)) break;
      continue;
    }
    // Counted before parsing, so a malformed line still uses up one of the stated places.
    --expected;
    CommonIndexDatabase database;
    std::string molecule;
    if (!(words >> database.name >> database.bit >> molecule)) continue;
    database.is_protein = is_true(molecule);
    if (database.bit >= 0 && database.bit < 32) databases.push_back(database);
  }
  return databases;
}

const CommonIndexDatabase* database_of_bit(const CommonIndex& index, int bit) {
  if (bit == 0) {
    post_error("readdb", SEV_ERROR, 0, 0, "Specified bit shift is zero\n");
    return nullptr;
  }
  for (const CommonIndexDatabase& database : index.databases) {
    if (database.bit == bit) return &database;
  }
  post_error("readdb", SEV_ERROR, 0, 0, "Specified bit shift %d is not known\n", bit);
  return nullptr;
}

// The databases that have a kx, one bit each.
uint32_t databases_of(const CommonIndex& index, int32_t kx) {
  // A kx outside the table is in no database. The index is widened first, as doubling a kx above
  // 1073741823 would overflow 32 bits.
  return kx >= 0 && kx < index.count ? index.words[2 * int64_t{kx}] : 0;
}

const ReadDBFILE* volume_of_bit(const ReadDBFILE* reader, int bit) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (volume.volume_bit == bit) return &volume;
  }
  return nullptr;
}

}  // namespace

std::shared_ptr<const CommonIndex> CommonIndexInit(const std::string& path) {
  auto index = std::make_shared<CommonIndex>();
  index->file = QelOpenMFILE(path);
  if (!index->file) {
    post_error("readdb", SEV_ERROR, 0, 0,
               "Could not open Common Index file.  Probably wrong path specified\n");
    return nullptr;
  }
  constexpr size_t kEntry = 8;
  // An incomplete entry at the end is dropped: 20 bytes give 2 kx numbers.
  index->count = int32_t(std::min<size_t>(index->file.bytes.size() / kEntry, INT32_MAX));
  index->words = NumberTable(index->file.bytes.data());
  index->databases = read_database_list(directory_prefix(path) + "dblist.txt");
  if (index->databases.empty()) return nullptr;
  return index;
}

// A protein and a nucleotide database may share a name, so both name and molecule must match.
int DBShift(const CommonIndex& index, const std::string& name, bool is_protein) {
  for (const CommonIndexDatabase& database : index.databases) {
    if (database.name == name && database.is_protein == is_protein) return database.bit;
  }
  return 0;
}

// The text belongs to the index and is valid only as long as that lives.
const char* DBName(const CommonIndex& index, int bit) {
  const CommonIndexDatabase* database = database_of_bit(index, bit);
  return database ? database->name.c_str() : nullptr;
}

const char* FindDBbyKX(const CommonIndex& index, int32_t kx, bool* is_protein) {
  const uint32_t databases = databases_of(index, kx);
  const CommonIndexDatabase* database =
      databases ? database_of_bit(index, std::countr_zero(databases)) : nullptr;
  *is_protein = database && database->is_protein;
  return database ? database->name.c_str() : nullptr;
}

std::vector<int> bit_engine_arr(uint32_t word) {
  std::vector<int> bits;
  // Each step clears the lowest set bit: 10100 gives 2, leaves 10000, gives 4 and ends at 0.
  for (; word; word &= word - 1) bits.push_back(std::countr_zero(word));
  return bits;
}

std::vector<CommonIndexResult> KXs2OIDs(const CommonIndex& index, const std::vector<int32_t>& kxs,
                                        uint32_t mask, const ReadDBFILE* reader) {
  std::vector<CommonIndexResult> results;
  for (const int32_t kx : kxs) {
    const uint32_t databases = databases_of(index, kx);
    // Taken before the mask is applied: with databases 0110 and mask 0100 the stored OID is of bit
    // 1, so bit 2 must be searched for in its volume.
    const int stored_bit = std::countr_zero(databases);  // the database that the stored OID is of
    for (const int bit : bit_engine_arr(mask ? databases & mask : databases)) {
      if (bit == stored_bit) {
        results.push_back({kx, int32_t(index.words[2 * int64_t{kx} + 1]), bit});
        continue;
      }
      const ReadDBFILE* volume = volume_of_bit(reader, bit);
      // Without such a volume or index the database is left out silently.
      if (!volume || !volume->numeric_index) continue;
      uint32_t oid;
      const int status = NISAMSearch(volume->numeric_index.get(), uint32_t(kx), &oid, nullptr);
      if (status < 0) {
        post_error("readdb", SEV_ERROR, 0, 0, "Failed to initialize ISAM search");
        return {};
      }
      if (status == 0) {
        results.push_back({kx, int32_t(oid), bit});
      } else {
        post_error("readdb", SEV_ERROR, 0, 0,
                   "Internal error inside KXs2OIDs(), we expected to find this KX into the "
                   "database\n");
      }
    }
  }
  return results;
}

int32_t KX2OID(const CommonIndex& index, int32_t kx, uint32_t database_mask, uint32_t alias_mask,
               int* bit, int* alias_bit, const ReadDBFILE* reader) {
  const uint32_t aliases = databases_of(index, kx) & alias_mask;
  *alias_bit = aliases ? std::countr_zero(aliases) : 0;
  for (const auto& result : KXs2OIDs(index, {kx}, database_mask | alias_mask, reader)) {
    // Results ascend by bit, so the first to pass is the lowest wanted database; those found only
    // through the alias mask are skipped.
    if (!(database_mask >> result.bit & 1) || result.oid < 0) continue;
    *bit = result.bit;
    return result.oid;
  }
  // Here `bit` has not been set; only `alias_bit` has.
  return -1;
}

}  // namespace quorl

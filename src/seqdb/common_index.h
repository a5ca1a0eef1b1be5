// The common index of a database directory: for every kx number, which of the directory's databases
// have it and its OID in one of them. One look-up so finds a kx in many databases.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "seqdb/mapped_file.h"
#include "seqdb/volume_format.h"

namespace quorl {

struct ReadDBFILE;

struct CommonIndexDatabase {
  std::string name;  // without directory
  int bit;           // 0 to 31
  bool is_protein;
};

struct CommonIndex {
  MFILE file;
  int32_t count = 0;  // kx numbers from 0
  NumberTable words;  // for each kx: a mask of databases, and its OID in the lowest of them
  std::vector<CommonIndexDatabase> databases;
};

// Null after an error message, or when the directory's dblist.txt names no databases.
std::shared_ptr<const CommonIndex> CommonIndexInit(const std::string& path);

// The bit of a database, 0 when it isn't listed; and the name of a bit, null after an error
// message.
int DBShift(const CommonIndex& index, const std::string& name, bool is_protein);
const char* DBName(const CommonIndex& index, int bit);
// The name of a database that has the kx, or null.
const char* FindDBbyKX(const CommonIndex& index, int32_t kx, bool* is_protein);

std::vector<int> bit_engine_arr(uint32_t word);  // the numbers of its set bits, ascending

struct CommonIndexResult {
  int32_t kx, oid;  // the OID counts from the start of the database's volume
  int bit;
};

// Where the databases of a mask (0 for all) have these kx numbers. The volumes of the reader supply
// the OIDs that the common index lacks. Empty after an error message when one of them fails.
std::vector<CommonIndexResult> KXs2OIDs(const CommonIndex& index, const std::vector<int32_t>& kxs,
                                        uint32_t mask, const ReadDBFILE* reader);

// The same for one kx: the OID in the first database of `database_mask` that has it, or -1. The
// bits receive that database and the lowest alias of `alias_mask` that has it.
int32_t KX2OID(const CommonIndex& index, int32_t kx, uint32_t database_mask, uint32_t alias_mask,
               int* bit, int* alias_bit, const ReadDBFILE* reader);

}  // namespace quorl

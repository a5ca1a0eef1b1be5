// Alias files: a database name that stands for a list of databases, which may be restricted to some
// of their sequences and be given a title and sizes of their own.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace quorl {

// Numbers are 0 and texts empty where the file says nothing.
struct ReadDBAlias {
  std::string title;
  std::string db_list;   // names as readdb_parse_db_names takes them, found from any directory
  std::string kx_list;   // path of a file of kx numbers
  std::string oid_list;  // paths of masks, in the order of the databases
  int64_t length = 0;    // letters
  int32_t num_seqs = 0;
  int64_t stats_length = 0;  // sizes for statistics only
  int32_t stats_num_seqs = 0;
  int32_t first_oid = 0, last_oid = 0;  // range of the first database, from 1, both inclusive
  int32_t membership_bit = 0;           // from 1
  int32_t max_length = 0;
};

// None when the file is missing or empty, and after an error message when it is no alias file.
std::optional<ReadDBAlias> readdb_read_alias_file(const std::string& path);

// When seqdbmake makes one database of several files, each file's name becomes an alias for its
// part. The file's name, if this is such an alias; empty when somebody wrote it.
std::string input_of_alias(const std::string& base, const ReadDBAlias& alias);

// The alias files that are being followed, outermost first, by the names they were opened with. A
// list that names one of them would never end: true, after a warning.
bool CheckForRecursion(std::span<const std::string> open_aliases, const std::string& db_list);

// What an alias file is written from. Names of databases and lists are given as seen from the
// current directory; they are written so that readers find them wherever they are started.
struct AliasContent {
  std::string title;        // empty: the base name
  int volumes = 0;          // lists the volumes base.00, base.01 ...
  std::string db_list;      // without volumes: these databases
  bool has_places = false;  // those are paths where they will lie, not names to search for
  int32_t first_oid = 0;    // from 1, 0 for no range
  int32_t last_oid = 0;     // inclusive
  int64_t length = 0;       // letters
  int32_t num_seqs = 0;
  std::string oid_list;
  std::string kx_list;
};

// Writes base.pal or base.nal; false when that fails. With `new_base` it has that name for now.
bool SDX_CreateAliasFileEx(const std::string& base, bool is_protein, const AliasContent& content,
                           const std::string& new_base = "");
// "base.00 base.01 ", for AliasContent::db_list.
std::string SDX_ConstructMultivolumeDBList(const std::string& base, int volumes);

}  // namespace quorl

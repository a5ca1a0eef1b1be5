// Where the files of a database lie while a new one takes the place of another.
//
// A new database is written in a directory of its own, under the names that its files will have.
// Complete, the directory gets the name "db.pnew" or "db.nnew": that moment its files become those
// of the database, and the old ones that it marks are gone. They are moved beside it afterwards,
// one by one. Whoever reads the database meanwhile, or after a kill, finds each where it is. When
// some of them belong to another name, "other.pnew" is a link to where they lie.
#pragma once

#include <cstdint>
#include <string>

namespace quorl {

// Of the new files, once they are the database's.
std::string new_files_directory(const std::string& database, bool is_protein);
// Behind the name of an old file, in that directory: the new database has none of that name.
inline constexpr char kGone[] = ".gone";

// Where the file that belongs at a path is now; empty when there is no longer one.
std::string place_of(const std::string& path);

// Reads a file at its place, again when it was moved before it could be opened.
template <class Read>
auto read_at_place(const std::string& path, Read read) {
  for (;;) {
    const std::string place = place_of(path);
    auto result = read(place);
    if (result || place == place_of(path)) return result;
  }
}

int64_t database_file_length(const std::string& path);  // 0 when there is none

bool path_exists(const std::string& path);  // at the path itself

// One spelling for all paths to a place. What lies there may be a link.
std::string canonical_place(const std::string& path);

}  // namespace quorl

// Where the files of a database lie while a new one takes the place of another.
//
// A new database is written in a directory of its own, under the names that its files will have.
// Complete, the directory gets the name "db.pnew" or "db.nnew": that moment its files become those
// of the database, and the old ones that it marks are gone. They are moved beside it afterwards,
// one by one. Whoever reads the database meanwhile, or after a kill, finds each where it is. When
// some of them belong to another name, "other.pnew" is a link to where they lie.
//
// Some know only the files beside it: a copy, or readers through a network that remembers for a
// while what was there. So the leading files, with which readers begin, are emptied before anything
// is moved, and come last: there is a whole database or none.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>

namespace quorl {

// Of the new files, once they are the database's.
std::string new_files_directory(const std::string& database, bool is_protein);
// Behind the name of an old file, in that directory: the new database has none of that name.
inline constexpr char kGone[] = ".gone";

// An index or alias file, or the profiles of a database of domains.
bool is_leading_file(const std::string& path);
// Has somebody put leading files of that name in their place since the new ones became the
// database's, such as copies of old ones? Or has another user some there, in a directory such as
// /tmp? Then those hold, and what is left of the new ones doesn't.
bool is_overwritten(const std::string& name, const std::string& new_files);

// The file that belongs at a path.
struct PlacedFile {
  std::string path;         // where it belongs: links have been followed
  std::string place;        // where it is now; empty when there is no longer one
  struct stat status = {};  // zero when there is none
};
PlacedFile find_file(const std::string& path);
// Has it been moved since?
bool has_moved(const PlacedFile& file);

// Reads a file at its place, again when it was moved before it could be opened.
template <class Read>
auto read_at_place(const std::string& path, Read read) {
  for (;;) {
    const PlacedFile file = find_file(path);
    auto result = read(file);
    if (result || !has_moved(file)) return result;
  }
}

int64_t database_file_length(const std::string& path);  // 0 when there is none

bool path_exists(const std::string& path);  // at the path itself

// May a user who can write beside it put something in the place of what lies at a path? In a
// directory such as /tmp nobody replaces another's files.
bool may_take_place(uid_t user, const std::string& path);

// One spelling for all paths to a place. What lies there may be a link.
std::string canonical_place(const std::string& path);

}  // namespace quorl

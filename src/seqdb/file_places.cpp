#include "seqdb/file_places.h"

#include <unistd.h>

#include <filesystem>

#include "runtime/files/files.h"
#include "runtime/text/text.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// "db.01" is a volume of "db".
bool has_volume_number(const std::string& name) {
  const size_t size = name.size();
  return size > 3 && name[size - 3] == '.' && is_digit(name[size - 2]) && is_digit(name[size - 1]);
}

}  // namespace

std::string new_files_directory(const std::string& database, bool is_protein) {
  return volume_file_name(database, is_protein, "new");
}

std::string place_of(const std::string& path) {
  const size_t dot = path.rfind('.');
  const char* const file = Qel_FileNameFind(path.c_str());
  if (dot == path.npos || path.c_str() + dot < file) return path;
  const bool is_protein = path[dot + 1] != 'n';  // as are the files of profiles
  std::string database = path.substr(0, dot);
  for (;;) {
    const std::string directory = new_files_directory(database, is_protein);
    if (path_exists(directory)) {
      const std::string there = directory + '/' + file;
      if (path_exists(there)) return there;
      if (path_exists(there + kGone)) return "";
    }
    if (!has_volume_number(database)) return path;
    database.resize(database.size() - 3);
  }
}

int64_t database_file_length(const std::string& path) {
  return read_at_place(path,
                       [](const std::string& place) { return Qel_FileLength(place.c_str()); });
}

bool path_exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

std::string canonical_place(const std::string& path) {
  const std::filesystem::path given = path;
  std::error_code ignored;
  return std::filesystem::weakly_canonical(given.parent_path() / ".", ignored) / given.filename();
}

}  // namespace quorl

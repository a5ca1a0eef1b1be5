#include "seqdb/file_places.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <utility>

#include "runtime/files/files.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

constexpr const char* kLeadingFiles[] = {".pin", ".nin", ".pal", ".nal", ".rps"};

bool is_pipe_of_another(const struct stat& status) {
  return S_ISFIFO(status.st_mode) && status.st_uid != 0 && status.st_uid != ::geteuid();
}

// Who has made a directory of new files, or a link to one. None when there is none: a run that is
// killed can leave a link, and where that leads others may have put something since.
std::optional<uid_t> maker_of(const std::string& new_files) {
  struct stat link, directory;
  if (::lstat(new_files.c_str(), &link) != 0 || ::stat(new_files.c_str(), &directory) != 0 ||
      (S_ISLNK(link.st_mode) &&
       (link.st_uid != directory.st_uid || directory.st_mode & (S_IWGRP | S_IWOTH)))) {
    return std::nullopt;
  }
  return directory.st_uid;
}

// In a directory such as /tmp nobody hides another's database behind an alias file.
bool hides_another(const std::string& path, const std::string& name, bool is_protein) {
  struct stat alias;
  return path == volume_file_name(name, is_protein, volume_file::kAlias) &&
         ::lstat(path.c_str(), &alias) == 0 &&
         !may_take_place(alias.st_uid, volume_file_name(name, is_protein, volume_file::kIndex));
}

// Where the file is that belongs at a path, if that is no link.
std::string place_of(const std::string& path) {
  const size_t dot = path.rfind('.');
  const char* const file = Qel_FileNameFind(path.c_str());
  if (dot == path.npos || path.c_str() + dot < file) return path;
  const std::string base = path.substr(0, dot);
  const bool is_protein = path[dot + 1] != 'n';  // as are the files of profiles
  for (std::string database = base;; database.resize(database.size() - 3)) {
    const std::string directory = new_files_directory(database, is_protein);
    if (const std::optional<uid_t> maker = maker_of(directory)) {
      const std::string there = directory + '/' + file;
      const bool is_new = path_exists(there);
      const bool holds = (is_new || path_exists(there + kGone)) && may_take_place(*maker, path) &&
                         !is_overwritten(base, directory);
      if (holds) return is_new ? there : "";
    }
    if (!has_volume_number(database)) break;
  }
  return hides_another(path, base, is_protein) ? "" : path;
}

}  // namespace

std::string new_files_directory(const std::string& database, bool is_protein) {
  return volume_file_name(database, is_protein, "new");
}

bool is_leading_file(const std::string& path) {
  return std::ranges::any_of(kLeadingFiles, [&](auto ending) { return path.ends_with(ending); });
}

bool is_overwritten(const std::string& name, const std::string& new_files) {
  // The time of the last change can't be set, unlike that of the content, which copies may keep.
  const auto time = [](const struct stat& status) {
    return std::pair(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
  };
  return std::ranges::any_of(kLeadingFiles, [&](const char* ending) {
    const std::string path = name + ending;
    struct stat file, directory;
    // First: it may just have been moved.
    const bool is_there = ::stat(path.c_str(), &file) == 0;
    if (!is_there || ::stat(new_files.c_str(), &directory) != 0) return false;
    const bool holds = (file.st_size > 0 && time(file) > time(directory)) ||
                       !may_take_place(directory.st_uid, path);
    const std::string there = new_files + '/' + Qel_FileNameFind(path.c_str());
    return holds && (path_exists(there) || path_exists(there + kGone));
  });
}

PlacedFile find_file(const std::string& path) {
  constexpr int kMostLinks = 40;
  PlacedFile file{path, place_of(path)};
  for (int i = 0; i < kMostLinks && ::lstat(file.place.c_str(), &file.status) == 0; ++i) {
    if (is_pipe_of_another(file.status)) break;  // he may never write into it
    if (!S_ISLNK(file.status.st_mode)) return file;
    // Where a link leads, even to nothing, a new database may be taking the place of the old one.
    std::error_code ignored;
    const std::filesystem::path link = file.place;
    const std::string target = link.parent_path() / std::filesystem::read_symlink(link, ignored);
    const std::string place = place_of(target);
    // The system's own links, such as /dev/stdin, can lead to what has no path.
    if (!place.empty() && !path_exists(place) && ::stat(link.c_str(), &file.status) == 0) {
      return file;
    }
    file.path = target;
    file.place = place;
  }
  file.status = {};
  return file;
}

bool has_moved(const PlacedFile& file) { return file.place != place_of(file.path); }

int64_t database_file_length(const std::string& path) {
  return read_at_place(path, [](const PlacedFile& file) { return int64_t{file.status.st_size}; });
}

bool may_take_place(uid_t user, const std::string& path) {
  const std::string directory = std::filesystem::path(path).parent_path() / ".";
  struct stat above, old;
  return user == 0 || ::stat(directory.c_str(), &above) != 0 || !(above.st_mode & S_ISVTX) ||
         user == above.st_uid || ::lstat(path.c_str(), &old) != 0 || user == old.st_uid;
}

bool path_exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

std::string canonical_place(const std::string& path) {
  const std::filesystem::path given = path;
  std::error_code ignored;
  return std::filesystem::weakly_canonical(given.parent_path() / ".", ignored) / given.filename();
}

}  // namespace quorl

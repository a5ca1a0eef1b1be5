#include "seqdb/write/unfinished_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <map>
#include <random>
#include <ranges>

#include "runtime/errors/error_post.h"
#include "seqdb/file_places.h"
#include "seqdb/index/output_file.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

// What ".." is among the new files, which keep the directories that they will lie in.
constexpr char kAbove[] = "..above";

bool is_a_directory(const fs::path& path) {
  std::error_code ignored;
  return fs::is_directory(path, ignored);
}

bool report(const std::string& path, int error) {
  post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", path.c_str(),
             std::strerror(error));
  return false;
}

// Calls `visit` with each new file and its place until that returns false, and with a directory
// after all that is in it. Portions of an alias file ("db.00.pal") come before itself.
template <class Visit>
bool each_file(const fs::path& directory, const fs::path& places, const Visit& visit) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator next(directory, error), end; !error && next != end;
       next.increment(error)) {
    files.push_back(next->path());
  }
  std::ranges::sort(files);
  return std::ranges::all_of(files, [&](const fs::path& file) {
    const fs::path place = places / (file.filename() == kAbove ? ".." : file.filename());
    return (!is_a_directory(file) || each_file(file, place, visit)) && visit(file, place);
  });
}

// Whoever may write beside it may write there, too: a run that is killed holds no other user up.
bool make_directory(const fs::path& directory) {
  if (::mkdir(directory.c_str(), 0777) != 0) return errno == EEXIST || report(directory, errno);
  struct stat above;
  if (::stat((directory / "..").c_str(), &above) != 0) return true;
  mode_t mode = above.st_mode & 07777;
  // Another group than that directory's has the rights of all.
  const bool has_group = ::chown(directory.c_str(), -1, above.st_gid) == 0;
  if (!has_group) mode = (mode & ~S_IRWXG) | (mode & S_IRWXO) << 3;
  ::chmod(directory.c_str(), mode | S_IRWXU);
  return true;
}

bool remove_file(const std::string& path) {
  return ::unlink(path.c_str()) == 0 || errno == ENOENT || report(path, errno);
}

bool move_file(const fs::path& file, const fs::path& place) {
  std::error_code error;
  fs::rename(file, place, error);
  if (error == std::errc::cross_device_link) {
    if (!remove_file(place)) return false;  // somebody may read the old one
    if (fs::copy_file(file, place, error)) return remove_file(file);
    ::unlink(place.c_str());  // the beginning of it, when the disk is full
  }
  return !error || report(place, error.value());
}

// Calls a function that brings a file or the list of a directory to the disk. Some file systems
// have none for directories.
template <class Write>
bool write_out(const fs::path& path, const Write& write) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const bool is_written = file >= 0 && (write(file) == 0 || errno == EINVAL);
  const int error = errno;
  if (file >= 0) ::close(file);
  return is_written || report(path, error);
}

}  // namespace

bool may_replace(const std::string& path) {
  if (is_a_directory(path)) {
    errno = EISDIR;
    return false;
  }
  const std::string directory = fs::path(path).parent_path() / ".";
  if (::access(directory.c_str(), W_OK | X_OK) != 0) return false;
  // In a directory such as /tmp only a file's owner may.
  struct stat above, old;
  const uid_t user = ::geteuid();
  const bool may = user == 0 || ::stat(directory.c_str(), &above) != 0 ||
                   !(above.st_mode & S_ISVTX) || ::lstat(path.c_str(), &old) != 0 ||
                   user == above.st_uid || user == old.st_uid;
  if (!may) errno = EPERM;
  return may;
}

UnfinishedFiles::UnfinishedFiles(const std::string& name, bool is_protein)
    : is_protein_(is_protein),
      alias_(volume_file_name(name, is_protein, volume_file::kAlias)),
      complete_(new_files_directory(name, is_protein)),
      places_(fs::path(complete_).parent_path()),
      runs_(complete_ + kUnfinished) {}

std::unique_ptr<UnfinishedFiles> UnfinishedFiles::of(const std::string& name, bool is_protein,
                                                     const std::vector<std::string>& other_names) {
  // Each once, however it is spelt, and in one order: so no two runs wait for each other.
  std::map<std::string, std::string> by_place = {{canonical_place(name), name}};
  for (const std::string& other : other_names) {
    if (may_replace(volume_file_name(other, is_protein, volume_file::kAlias))) {
      by_place.emplace(canonical_place(other), other);
    }
  }
  const auto sorted = std::views::values(by_place);
  Names locked = lock({sorted.begin(), sorted.end()}, is_protein);
  if (locked.empty()) return nullptr;
  const auto own = locked.begin() + std::distance(sorted.begin(), std::ranges::find(sorted, name));
  std::unique_ptr<UnfinishedFiles> files = std::move(*own);
  locked.erase(own);
  if (!make_directory(files->runs_)) return nullptr;
  const std::string directory = files->runs_ + '/' + std::to_string(std::random_device()());
  if (!make_directory(directory)) return nullptr;
  files->directory_ = directory;
  files->other_names_ = std::move(locked);
  return files;
}

// Gets all these names at once, each cleared up. None after a message.
UnfinishedFiles::Names UnfinishedFiles::lock(const std::vector<std::string>& names,
                                             bool is_protein) {
  for (;;) {
    Names locked;
    std::string other;
    for (size_t i = 0; i < names.size() && other.empty(); ++i) {
      locked.emplace_back(new UnfinishedFiles(names[i], is_protein));
      locked[i]->lock_ = NameLock::get(names[i], is_protein);
      if (!locked[i]->lock_) return {};
      other = locked[i]->other_database();
    }
    if (other.empty()) {
      const bool is_clear = std::ranges::all_of(locked, &UnfinishedFiles::clear_up);
      return is_clear ? std::move(locked) : Names();
    }
    locked.clear();  // a run that makes the other one may wait for these names
    if (lock({other}, is_protein).empty()) return {};
  }
}

// The one that has files of this name with its own, if its run was killed.
std::string UnfinishedFiles::other_database() const {
  std::error_code ignored;
  fs::path whole = fs::read_symlink(complete_, ignored);
  while (whole.has_relative_path() && whole.extension() != fs::path(complete_).extension()) {
    whole = whole.parent_path();
  }
  return path_exists(whole) ? whole.replace_extension() : "";
}

bool UnfinishedFiles::clear_up() const {
  std::error_code ignored;
  if (fs::is_symlink(complete_, ignored)) ::unlink(complete_.c_str());
  if (path_exists(complete_) && !move_out(kDrop)) return false;
  // Renamed first: should a run go on there, because somebody has removed its lock, it fails.
  const std::string left = runs_ + kGone;
  fs::remove_all(left, ignored);
  fs::rename(runs_, left, ignored);
  fs::remove_all(left, ignored);
  return true;
}

// Moves the files of a complete database to their places. After a kill the next run goes on with
// it.
bool UnfinishedFiles::move_out(Stuck stuck) const {
  const auto move = [&](const fs::path& file, const fs::path& place) {
    if (is_a_directory(file)) return ::rmdir(file.c_str()) == 0 || report(file, errno);
    const bool is_gone = file.extension() == kGone;
    const fs::path path = is_gone ? fs::path(place).replace_extension() : place;
    // Another directory may be gone or full since: that holds no later run up.
    const bool may_drop = stuck == kDrop && place.parent_path() != places_;
    const bool is_done = is_gone ? remove_file(path) && remove_file(file)
                                 : move_file(file, place) || (may_drop && remove_file(file));
    if (!is_done) return false;
    // The link of another name is no longer needed. That of the database is this directory.
    const std::string base = fs::path(path).replace_extension();
    if (path == volume_file_name(base, is_protein_, volume_file::kAlias)) {
      ::unlink(new_files_directory(base, is_protein_).c_str());
    }
    return true;
  };
  return each_file(complete_, places_, move) &&
         (::rmdir(complete_.c_str()) == 0 || report(complete_, errno));
}

UnfinishedFiles::~UnfinishedFiles() {
  std::error_code ignored;
  if (!directory_.empty()) fs::remove_all(directory_, ignored);
  ::rmdir(runs_.c_str());
}

std::string UnfinishedFiles::path_of(const std::string& path) const {
  fs::path directory = directory_;
  const fs::path place = fs::path(path).parent_path();
  if (place != places_) {
    std::error_code ignored;
    for (const fs::path& part : fs::relative(place / ".", places_ / ".", ignored)) {
      if (part == ".") continue;
      directory /= part == ".." ? kAbove : part;
      make_directory(directory);
    }
  }
  return directory / fs::path(path).filename();
}

// Links that lead nowhere until the directory is complete.
void UnfinishedFiles::link_other_names() const {
  for (const auto& other : other_names_) {
    const std::string alias = path_of(other->alias_);
    if (!path_exists(alias) && !path_exists(alias + kGone)) continue;
    const fs::path inside = fs::path(alias).parent_path().lexically_relative(directory_);
    std::error_code ignored;
    fs::create_directory_symlink(fs::absolute(complete_) / inside, other->complete_, ignored);
  }
}

// Should the power fail, the old files may only be gone if the new ones are there. The data of all
// go to the disk together, and what the file system notes of them follows with the list of the
// directory: to sync each file would take several times as long.
bool UnfinishedFiles::write_out_files() const {
  constexpr unsigned kStart = SYNC_FILE_RANGE_WRITE;
  constexpr unsigned kFinish = SYNC_FILE_RANGE_WAIT_BEFORE | kStart | SYNC_FILE_RANGE_WAIT_AFTER;
  return std::ranges::all_of(std::array{kStart, kFinish}, [&](unsigned step) {
    return each_file(directory_, places_, [&](const fs::path& path, const fs::path&) {
      return is_a_directory(path) ||
             write_out(path, [&](int file) { return ::sync_file_range(file, 0, 0, step); });
    });
  });
}

bool UnfinishedFiles::replace() {
  bool has_old = false;
  for (const std::string& old_file : old_files_) {
    if (!path_exists(old_file)) continue;
    has_old = true;
    if (!may_replace(old_file)) return report(old_file, errno);
    if (path_exists(path_of(old_file))) continue;
    OutputFile mark;
    if (!mark.create(path_of(old_file) + kGone) || !mark.close()) return false;
  }
  const auto can_replace = [&](const fs::path& file, const fs::path& place) {
    if (is_a_directory(file)) return true;
    has_old |= path_exists(place);
    return may_replace(place) || report(place, errno);
  };
  if (!each_file(directory_, places_, can_replace)) return false;
  if (has_old && !write_out_files()) return false;
  link_other_names();
  if (::rename(directory_.c_str(), complete_.c_str()) != 0) return report(complete_, errno);
  directory_.clear();
  readdb_forget();
  if ((has_old && !write_out(places_ / ".", ::fsync)) || !move_out(kKeep)) {
    post_error("seqdb", SEV_WARNING, 0, 0, "The new database is complete, but lies in %s",
               complete_.c_str());
  }
  return true;
}

}  // namespace quorl

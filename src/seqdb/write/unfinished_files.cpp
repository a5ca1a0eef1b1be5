#include "seqdb/write/unfinished_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <map>
#include <random>
#include <ranges>

#include "runtime/errors/error_post.h"
#include "runtime/files/replacing_file.h"
#include "seqdb/file_places.h"
#include "seqdb/index/output_file.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

// What ".." is among the new files, which keep the directories that they will lie in.
constexpr char kAbove[] = "..above";

// Of the directory of a run. Only its user can give it that bit, so that no other directory of his
// passes for one when somebody renames it.
constexpr mode_t kDirectoryMode = S_ISVTX | 0755;

// Has a run of this user left it?
bool is_left(const struct stat& status) {
  return S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX) &&
         !(status.st_mode & (S_IWGRP | S_IWOTH)) && status.st_uid == ::geteuid();
}

bool is_own_link(const fs::path& path) {
  struct stat status;
  return ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode) &&
         status.st_uid == ::geteuid();
}

bool is_a_directory(const fs::path& path) {
  std::error_code ignored;
  return fs::is_directory(path, ignored);
}

bool report(const std::string& path, int error) {
  post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", path.c_str(),
             std::strerror(error));
  return false;
}

std::vector<fs::path> files_in(const fs::path& directory) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator next(directory, error), end; !error && next != end;
       next.increment(error)) {
    files.push_back(next->path());
  }
  std::ranges::sort(files);
  return files;
}

// What the directory of a run has: a new file, the mark of an old one, or a directory of them.
struct NewFile {
  fs::path path;
  fs::path place;    // where it belongs; of a mark, the old file
  std::string name;  // of that place, for messages
  bool is_beside;    // does it go to the directory that the run's own lies in?
  bool is_directory, is_mark;

  bool is_leading() const { return !is_directory && is_leading_file(place); }
};

// Calls `visit` with each until that returns false, and with a directory after all that is in it.
// Portions of an alias file ("db.00.pal") come before itself.
template <class Visit>
bool each_file(const fs::path& directory, const OpenDirectory& places, const Visit& visit,
               bool is_beside = true) {
  return std::ranges::all_of(files_in(directory), [&](const fs::path& path) {
    const bool is_directory = is_a_directory(path);
    const bool is_mark = !is_directory && path.extension() == kGone;
    const fs::path name = path.filename() == kAbove ? ".."
                          : is_mark                 ? path.stem()
                                                    : path.filename();
    return (!is_directory || each_file(path, OpenDirectory(places, name), visit, false)) &&
           visit(NewFile{path, places.path() / name, places.name() / name, is_beside, is_directory,
                         is_mark});
  });
}

bool remove_file(const fs::path& path, const std::string& name) {
  return ::unlink(path.c_str()) == 0 || errno == ENOENT || report(name, errno);
}

bool remove_directory(const fs::path& path, const std::string& name) {
  return ::rmdir(path.c_str()) == 0 || report(name, errno);
}

bool move_file(const NewFile& file) {
  std::error_code error;
  fs::rename(file.path, file.place, error);
  if (error == std::errc::cross_device_link) {
    const std::string copy = file.place.string() + kUnfinished;
    ::unlink(copy.c_str());
    if (fs::copy_file(file.path, copy, error)) fs::rename(copy, file.place, error);
    if (!error) return remove_file(file.path, file.name);
    ::unlink(copy.c_str());  // the beginning of it, when the disk is full
  }
  return !error || report(file.name, error.value());
}

// Whoever knows only the places finds no database from here on. Where there will be a new file, an
// empty one keeps the name from other users.
bool take_old_away(const NewFile& file) {
  if (file.is_mark) return remove_file(file.place, file.name);
  if (!path_exists(file.place)) return true;
  const std::string empty = file.path.string() + kGone;
  const int made = ::open(empty.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
  if (made >= 0) ::close(made);
  if (::rename(empty.c_str(), file.place.c_str()) == 0) return true;
  ::unlink(empty.c_str());
  return remove_file(file.place, file.name);
}

bool put_in_place(const NewFile& file) {
  if (!file.is_mark) return move_file(file);
  return remove_file(file.place, file.name) && remove_file(file.path, file.name);
}

void remove_with_files(const OpenDirectory& directory, const fs::path& path) {
  std::error_code ignored;
  for (const fs::path& file : files_in(directory.path())) fs::remove_all(file, ignored);
  ::rmdir(path.c_str());
}

// Why a new directory can't be used; 0 when it can. Somebody may have put one of his own in its
// place, or another one of this user. The owner is that of a file which is made there: on a network
// that needn't be who makes it.
int problem_of(const OpenDirectory& directory) {
  std::error_code ignored;
  if (!fs::is_empty(directory.path(), ignored)) return EPERM;
  const std::string path = directory.path() / "owner";
  const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file < 0) return errno;
  struct stat status;
  const bool is_own = ::fstat(file, &status) == 0 && status.st_uid == directory.status().st_uid;
  ::close(file);
  ::unlink(path.c_str());
  return is_own ? 0 : EPERM;
}

// Calls a function that brings a file or the list of a directory to the disk. Some file systems
// have none for directories.
template <class Write>
bool write_out(const fs::path& path, const Write& write) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const bool is_written = file >= 0 && (write(file) == 0 || errno == EINVAL);
  const int error = errno;
  if (file >= 0) ::close(file);
  return is_written || report(readable_path(path), error);
}

}  // namespace

bool may_replace(const std::string& path) {
  if (is_a_directory(path)) {
    errno = EISDIR;
    return false;
  }
  const std::string directory = fs::path(path).parent_path() / ".";
  if (::access(directory.c_str(), W_OK | X_OK) != 0) return false;
  const bool may = may_take_place(::geteuid(), path);
  if (!may) errno = EPERM;
  return may;
}

UnfinishedFiles::UnfinishedFiles(const std::string& name, bool is_protein)
    : name_(name), is_protein_(is_protein), complete_(new_files_directory(name, is_protein)) {}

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
  if (!files->make_directory()) return nullptr;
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
  if (!is_own_link(complete_)) return "";
  std::error_code ignored;
  fs::path whole = fs::read_symlink(complete_, ignored);
  while (whole.has_relative_path() && whole.extension() != complete_.extension()) {
    whole = whole.parent_path();
  }
  struct stat status;
  const bool is_there = ::lstat(whole.c_str(), &status) == 0 && is_left(status);
  return is_there ? whole.replace_extension() : "";
}

// What another user has left stays as it is, until a new database takes its place.
bool UnfinishedFiles::clear_up() const {
  const OpenDirectory places(complete_.parent_path());
  const std::string complete = places.path() / complete_.filename();
  const auto remove_left = [&](const std::string& path) {
    const OpenDirectory left(places, fs::path(path).filename());
    if (left && is_left(left.status())) remove_with_files(left, path);
    if (path_exists(path)) lock_->leave();
  };
  if (lock_->was_there()) {
    for (const fs::path& path : files_in(places.path())) {
      if (path.string().starts_with(complete + '.')) remove_left(path);
    }
  }
  if (is_own_link(complete)) ::unlink(complete.c_str());
  const OpenDirectory left(places, complete_.filename());
  if (left && is_left(left.status())) {
    if (!is_overwritten(places.path() / complete_.stem(), complete)) {
      return move_out(left, places, true);
    }
    // Under another name first: nobody must find a part of it.
    if (::rename(complete.c_str(), (complete + kGone).c_str()) == 0) remove_left(complete + kGone);
  }
  return !path_exists(complete) || may_take_place(::geteuid(), complete) ||
         report(complete_, EPERM);
}

// The files of a complete database go to their places, the leading ones last. After a kill the next
// run goes on with it, and drops those that can't get to another directory, which may be gone or
// full since.
bool UnfinishedFiles::move_out(const OpenDirectory& new_files, const OpenDirectory& places,
                               bool may_drop) const {
  const auto drop = [may_drop](const NewFile& file) {
    return may_drop && !file.is_beside && remove_file(file.path, file.name);
  };
  const auto move = [&](const NewFile& file) {
    if (!put_in_place(file) && !drop(file)) return false;
    // The link of another name is no longer needed. That of the database is this directory.
    const std::string base = fs::path(file.place).replace_extension();
    if (file.place == volume_file_name(base, is_protein_, volume_file::kAlias)) {
      ::unlink(new_files_directory(base, is_protein_).c_str());
    }
    return true;
  };
  const auto make_room = [&](const NewFile& file) {
    return !(file.is_leading() || file.is_mark) || take_old_away(file) || drop(file);
  };
  const auto move_others = [&](const NewFile& file) {
    return file.is_directory || file.is_leading() || move(file);
  };
  const auto move_leading = [&](const NewFile& file) {
    return file.is_directory ? remove_directory(file.path, file.name) : move(file);
  };
  return each_file(new_files.path(), places, make_room) &&
         each_file(new_files.path(), places, move_others) &&
         each_file(new_files.path(), places, move_leading) &&
         remove_directory(places.path() / complete_.filename(), complete_);
}

bool UnfinishedFiles::make_directory() {
  const std::string name =
      complete_.filename().string() + '.' + std::to_string(std::random_device()());
  places_ = OpenDirectory(complete_.parent_path());
  const fs::path place = places_.path() / name;
  if (::mkdir(place.c_str(), kDirectoryMode) != 0) return report(places_.name() / name, errno);
  new_files_ = OpenDirectory(places_, name);
  if (const int error = problem_of(new_files_)) {
    ::rmdir(place.c_str());
    return report(places_.name() / name, error);
  }
  run_place_ = place;
  return true;
}

UnfinishedFiles::~UnfinishedFiles() {
  if (run_place_.empty()) return;
  for (const auto& other : other_names_) {
    if (is_own_link(other->complete_)) ::unlink(other->complete_.c_str());
  }
  readdb_forget();  // who has read the new files: those of the next run may have the same path
  remove_with_files(new_files_, run_place_);
}

std::string UnfinishedFiles::path_of(const std::string& path) const {
  fs::path directory = new_files_.path();
  const fs::path place = fs::path(path).parent_path();
  if (place != places_.name()) {
    std::error_code ignored;
    for (const fs::path& part : fs::relative(place / ".", places_.name() / ".", ignored)) {
      if (part == ".") continue;
      directory /= part == ".." ? kAbove : part;
      ::mkdir(directory.c_str(), 0755);
    }
  }
  return directory / fs::path(path).filename();
}

// Links that lead nowhere until the directory is complete.
void UnfinishedFiles::link_other_names() const {
  for (const auto& other : other_names_) {
    const std::string alias =
        path_of(volume_file_name(other->name_, is_protein_, volume_file::kAlias));
    if (!path_exists(alias) && !path_exists(alias + kGone)) continue;
    const fs::path inside = fs::path(alias).parent_path().lexically_relative(new_files_.path());
    std::error_code ignored;
    ::unlink(other->complete_.c_str());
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
    return each_file(new_files_.path(), places_, [&](const NewFile& file) {
      return file.is_directory || write_out(file.path, [&](int number) {
               return ::sync_file_range(number, 0, 0, step);
             });
    });
  });
}

// Gives the directory of the run its final name. What others have there goes out of the way.
bool UnfinishedFiles::become_database() {
  const std::string from = run_place_, aside = from + kGone;
  const std::string to = places_.path() / complete_.filename();
  const auto rename = [](const std::string& path, const std::string& new_path, unsigned flags = 0) {
    return ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, new_path.c_str(), flags) == 0;
  };
  if (!rename(from, to) && !rename(from, to, RENAME_EXCHANGE)) {
    // Not every file system can exchange them.
    if (errno != EINVAL || !rename(to, aside)) return report(complete_, errno);
    if (!rename(from, to)) {
      const int error = errno;
      rename(aside, to);
      return report(complete_, error);
    }
  }
  for (const std::string& path : {from, aside}) {
    if (path_exists(path) && ::unlink(path.c_str()) != 0) lock_->leave();
  }
  OpenDirectory there(places_, complete_.filename());
  if (!new_files_.lies_at(there.path() / ".")) return report(complete_, EPERM);
  new_files_ = std::move(there);
  return true;
}

bool UnfinishedFiles::replace() {
  bool has_old = path_exists(complete_);
  for (const std::string& old_file : old_files_) {
    if (!path_exists(old_file)) continue;
    has_old = true;
    if (!may_replace(old_file)) return report(old_file, errno);
    if (path_exists(path_of(old_file))) continue;
    OutputFile mark;
    if (!mark.create(path_of(old_file) + kGone) || !mark.close()) return false;
  }
  const auto may_replace_all = [&] {
    return each_file(new_files_.path(), places_, [&](const NewFile& file) {
      if (file.is_directory) return true;
      has_old |= path_exists(file.place);
      return may_replace(file.place) || report(file.name, errno);
    });
  };
  if (!may_replace_all()) return false;
  if (has_old && !write_out_files()) return false;
  if (lock_->is_taken()) {
    post_error("seqdb", SEV_ERROR, 0, 0, "Another run has begun to make %s", name_.c_str());
    return false;
  }
  link_other_names();
  if (!become_database()) return false;
  // Another user may have made one of that name just before. From here on his run would fail.
  if (!may_replace_all()) {
    ::rename((places_.path() / complete_.filename()).c_str(), run_place_.c_str());
    return false;
  }
  run_place_.clear();
  readdb_forget();
  if ((has_old && !write_out(places_.path() / ".", ::fsync)) ||
      !move_out(new_files_, places_, false)) {
    if (!may_replace_all()) return false;  // somebody puts files there by hand
    post_error("seqdb", SEV_WARNING, 0, 0, "The new database is complete, but lies in %s",
               complete_.c_str());
  }
  return true;
}

}  // namespace quorl

#include "seqdb/write/unfinished_files.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <random>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "seqdb/file_places.h"
#include "seqdb/index/output_file.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

bool report(const std::string& path, int error) {
  post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", path.c_str(),
             std::strerror(error));
  return false;
}

std::vector<fs::path> files_in(const std::string& directory) {
  std::vector<fs::path> files;
  std::error_code error;
  for (fs::directory_iterator next(directory, error), end; !error && next != end;
       next.increment(error)) {
    files.push_back(next->path());
  }
  return files;
}

bool remove_file(const std::string& path) {
  return ::unlink(path.c_str()) == 0 || errno == ENOENT || report(path, errno);
}

// Moves the files of a complete database to their places. After a kill the next run goes on with
// it.
bool move_out(const std::string& complete) {
  const fs::path places = fs::path(complete).parent_path();
  for (const fs::path& file : files_in(complete)) {
    const bool moved = file.extension() == kGone
                           ? remove_file(places / file.stem()) && remove_file(file)
                           : move_file(file, places / file.filename());
    if (!moved) return false;
  }
  return ::rmdir(complete.c_str()) == 0 || report(complete, errno);
}

}  // namespace

bool move_file(const std::string& file, const std::string& place) {
  // Were the old file replaced by renaming, the file system would write the new one out at once,
  // which can take longer than to make it.
  if (!remove_file(place)) return false;
  std::error_code error;
  fs::rename(file, place, error);
  if (error == std::errc::cross_device_link) fs::copy_file(file, place, error);
  return !error || report(place, error.value());
}

UnfinishedFiles::UnfinishedFiles(const std::string& name, bool is_protein)
    : complete_(new_files_directory(name, is_protein)), runs_(complete_ + kUnfinished) {}

std::unique_ptr<UnfinishedFiles> UnfinishedFiles::of(const std::string& name, bool is_protein) {
  std::unique_ptr<UnfinishedFiles> files(new UnfinishedFiles(name, is_protein));
  files->lock_ = NameLock::get(name, is_protein);
  return files->lock_ && files->clear_up() && files->make_directory() ? std::move(files) : nullptr;
}

bool UnfinishedFiles::clear_up() const {
  if (exists(complete_) && !move_out(complete_)) return false;
  // Renamed first: should a run go on there, because somebody has removed its lock, it fails.
  std::error_code ignored;
  const std::string left = runs_ + kGone;
  fs::remove_all(left, ignored);
  fs::rename(runs_, left, ignored);
  fs::remove_all(left, ignored);
  return true;
}

bool UnfinishedFiles::make_directory() {
  std::error_code error;
  const std::string directory = runs_ + '/' + std::to_string(std::random_device()());
  if (!fs::create_directories(directory, error)) return report(directory, error.value());
  directory_ = directory;
  return true;
}

UnfinishedFiles::~UnfinishedFiles() {
  std::error_code ignored;
  if (!directory_.empty()) fs::remove_all(directory_, ignored);
  ::rmdir(runs_.c_str());
}

std::string UnfinishedFiles::path_of(const std::string& path) const {
  return directory_ + '/' + Qel_FileNameFind(path.c_str());
}

bool UnfinishedFiles::replace(std::span<const std::string> old_files) {
  for (const fs::path& file : files_in(directory_)) {
    const fs::path place = fs::path(complete_).parent_path() / file.filename();
    std::error_code ignored;
    if (fs::is_directory(place, ignored)) return report(place, EISDIR);
  }
  for (const std::string& old_file : old_files) {
    if (!exists(old_file) || exists(path_of(old_file))) continue;
    OutputFile mark;
    if (!mark.create(path_of(old_file) + kGone) || !mark.close()) return false;
  }
  if (::rename(directory_.c_str(), complete_.c_str()) != 0) return report(complete_, errno);
  directory_.clear();
  readdb_forget();
  if (!move_out(complete_)) {
    post_error("seqdb", SEV_WARNING, 0, 0, "The new database is complete, but lies in %s",
               complete_.c_str());
  }
  return true;
}

}  // namespace quorl

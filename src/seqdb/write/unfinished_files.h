// The files of a database, or of something else of one name, while they are written.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "seqdb/write/name_lock.h"

namespace quorl {

// They lie in a directory of this run until all of them take the places of earlier ones at once
// (file_places.h). What doesn't is removed.
class UnfinishedFiles {
 public:
  // Waits until no other run makes anything of that name, and clears up after those that were
  // killed. Null after a message.
  static std::unique_ptr<UnfinishedFiles> of(const std::string& name, bool is_protein);
  ~UnfinishedFiles();
  UnfinishedFiles(const UnfinishedFiles&) = delete;
  UnfinishedFiles& operator=(const UnfinishedFiles&) = delete;

  // Where the file is written that will lie at a path beside the directory.
  std::string path_of(const std::string& path) const;
  // Other runs wait as long as anybody has it.
  std::shared_ptr<const NameLock> lock() const { return lock_; }

  // All files of the directory become those of the database, and what it has of `old_files` goes.
  // False after a message: then nothing has changed.
  bool replace(std::span<const std::string> old_files);

 private:
  UnfinishedFiles(const std::string& name, bool is_protein);
  bool clear_up() const;
  bool make_directory();

  const std::string complete_;  // the directory's name once the files are the database's
  const std::string runs_;      // where the directories of runs lie
  std::string directory_;       // of this one; empty once it is complete
  std::shared_ptr<const NameLock> lock_;
};

// Puts a file in the place of an old one. False after a message.
bool move_file(const std::string& file, const std::string& place);

}  // namespace quorl

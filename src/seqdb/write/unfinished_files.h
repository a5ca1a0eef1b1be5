// The files of a database, or of something else of one name, while they are written.
//
//   db.plock        keeps other runs away (name_lock.h)
//   db.pnew.NUMBER/ the new files of a run
//   db.pnew/        the same directory, renamed when they are complete: from here on they are the
//                   database (file_places.h), and move to their places
//
// Others may write beside them, so that any name may be another's by now. A run writes and moves
// only what is in the directory that it has made, to which nobody else can write, and clears up
// only after its own user.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "runtime/files/open_directory.h"
#include "seqdb/write/name_lock.h"

namespace quorl {

// The new files of a run take the places of earlier ones all at once, or are removed.
class UnfinishedFiles {
 public:
  // Waits until no other run makes anything of that name, and clears up after those that were
  // killed. Some of the files may be those of other names: waits for these, too, and whoever opens
  // one finds its new files in the same moment. Null after a message.
  static std::unique_ptr<UnfinishedFiles> of(const std::string& name, bool is_protein,
                                             const std::vector<std::string>& other_names = {});
  ~UnfinishedFiles();
  UnfinishedFiles(const UnfinishedFiles&) = delete;
  UnfinishedFiles& operator=(const UnfinishedFiles&) = delete;

  // Where this process writes the file that will lie at a path, in whatever directory.
  std::string path_of(const std::string& path) const;

  // Of an earlier database: it goes with it, should it be there and no new file have its name.
  void add_old_file(const std::string& path) { old_files_.push_back(path); }

  // All files of the directory become those of the database. False after a message: then nothing
  // has changed.
  bool replace();

 private:
  UnfinishedFiles(const std::string& name, bool is_protein);
  using Names = std::vector<std::unique_ptr<UnfinishedFiles>>;
  static Names lock(const std::vector<std::string>& names, bool is_protein);
  std::string other_database() const;
  bool clear_up() const;
  bool make_directory();
  bool write_out_files() const;
  void link_other_names() const;
  bool become_database();
  bool move_out(const OpenDirectory& new_files, const OpenDirectory& places, bool may_drop) const;

  const std::string name_;
  const bool is_protein_;
  const std::filesystem::path complete_;  // the directory's name once the files are the database's
  // Of this run; others have none.
  OpenDirectory places_;             // where the directory lies
  OpenDirectory new_files_;          // the directory
  std::filesystem::path run_place_;  // its path until it is complete
  std::vector<std::string> old_files_;
  Names other_names_;
  std::unique_ptr<NameLock> lock_;
};

// Whether this user may put a file at a path, where a directory or a file of another user may be.
// Sets errno.
bool may_replace(const std::string& path);

}  // namespace quorl

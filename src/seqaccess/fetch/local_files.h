// What the sources of local sequences have in common. Each of them is a fetch procedure of the
// object manager (types_procs.h) that reads sequences from files when somebody wants them by
// identifier.
#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "objects/forward.h"
#include "objmgr/types_procs.h"
#include "runtime/files/files.h"
#include "runtime/record.h"

namespace quorl {

using OwnedFile = std::unique_ptr<std::FILE, FreedBy<Qel_FileClose>>;

// Tries to open a file that needn't be there: no message.
OwnedFile open_if_there(const std::string& path, const char* mode = "r");

// The text by which files know a sequence: accession, name, tag or number. Empty when it has none.
std::string seqid_to_string(const SeqId* id, bool use_locus);

// Identifiers come from anywhere: none may lead out of the directory that holds the files.
bool is_plain_file_name(std::string_view name);

// Without blanks around it, and with a "/" at its end unless it is empty.
std::string directory_path(std::string_view directory);

// Hands an entry over as the answer to a request. When it has no sequence with the wanted
// identifier, its longest one is meant if any will do; otherwise its entity is freed, and the
// request goes to the next procedure.
int16_t answer_with(ObjMgrProcControl* request, SeqEntry* entry, bool any_sequence);

// Notes on a loaded entity what its procedure needs to load it again.
void keep_note(const ObjMgrProcControl* request, const std::string& text);
// The note, when the request is to load an entity again; else empty.
std::string kept_note(const ObjMgrProcControl* request);

// The files that a procedure reads from. They may be exchanged while threads fetch; a procedure
// stays registered without any.
template <class Files>
class LocalSource {
 public:
  constexpr LocalSource(const char* name, ObjMgrProcFunc fetch) : name_(name), fetch_(fetch) {}

  void enable(std::shared_ptr<Files> files) {
    exchange(std::move(files));
    ObjMgrProcLoad(OMPROC_FETCH, name_, name_, OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr, fetch_, 0);
  }
  void disable() { exchange(nullptr); }
  std::shared_ptr<Files> files() {
    const std::lock_guard lock(mutex_);
    return files_;
  }

 private:
  void exchange(std::shared_ptr<Files> files) {
    const std::lock_guard lock(mutex_);
    files_.swap(files);
  }

  const char* const name_;
  const ObjMgrProcFunc fetch_;
  std::mutex mutex_;
  std::shared_ptr<Files> files_;
};

}  // namespace quorl

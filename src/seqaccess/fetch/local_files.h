// What the sources of local sequences have in common. Each of them is a fetch procedure of the
// object manager (types_procs.h) that reads sequences from files when somebody wants them by
// identifier.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "objects/forward.h"
#include "objmgr/types_procs.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/record.h"

namespace quorl {

// Tries to open a file that needn't be there: no message.
OwnedFile open_if_there(const std::string& path, const char* mode = "r");

// The text by which files know a sequence: accession, name, tag or number. Empty when it has none.
std::string seqid_to_string(const SeqId* id, bool use_locus);

// Identifiers come from anywhere: none may lead out of the directory that holds the files.
bool is_plain_file_name(std::string_view name);

// Without blanks around it, and with a "/" at its end unless it is empty.
std::string directory_path(std::string_view directory);

// The entry that begins at a place of an ASN.1 file, or null.
SeqEntry* read_asn_entry(std::FILE* file, bool is_binary, int64_t offset);

// Hands an entry over as the answer to a request. When it has no sequence with the wanted
// identifier, its longest one is meant if any will do; otherwise its entity is freed, and the
// request goes to the next procedure.
int16_t answer_with(ObjMgrProcControl* request, SeqEntry* entry, bool any_sequence);

// Notes on a loaded entity what its procedure needs to load it again.
void keep_note(const ObjMgrProcControl* request, const std::string& text);
// The note, when the request is to load an entity again; else empty.
std::string kept_note(const ObjMgrProcControl* request);

// A fetch procedure and the files that it reads from. They may be exchanged while threads fetch;
// the procedure stays registered without any, and is called only when there are some.
template <class Files>
class LocalSource {
 public:
  using Fetch = int16_t (*)(Files& files, const SeqId* id, ObjMgrProcControl* request);
  constexpr LocalSource(const char* name, Fetch fetch) : name_(name), fetch_(fetch) {}

  void enable(std::shared_ptr<Files> files) {
    exchange(std::move(files));
    ObjMgrProcLoad(OMPROC_FETCH, name_, name_, OBJ_SEQID, 0, OBJ_BIOSEQ, 0, this, answer, 0);
  }
  void disable() { exchange(nullptr); }

 private:
  static int16_t answer(ObjMgrProcControl* request) {
    const auto* id = static_cast<const SeqId*>(request->input_data);
    if (!id) return OMRET_ERROR;
    auto* source = static_cast<LocalSource*>(request->proc->procdata);
    const std::shared_ptr<Files> files = source->files();
    return files ? source->fetch_(*files, id, request) : int16_t{OMRET_OK};
  }
  std::shared_ptr<Files> files() {
    const std::lock_guard lock(mutex_);
    return files_;
  }
  void exchange(std::shared_ptr<Files> files) {
    const std::lock_guard lock(mutex_);
    files_.swap(files);
  }

  const char* const name_;
  const Fetch fetch_;
  std::mutex mutex_;
  std::shared_ptr<Files> files_;
};

}  // namespace quorl

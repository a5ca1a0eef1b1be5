/*
 * Finds a sequence in a file whose path is made of a directory, the identifier's text and an
 * extension. Enabling brings the places into one form and shares them through `source`; a fetch
 * tries them in order until a file yields an entry, and notes its path for loading it again.
 */
#include "seqaccess/fetch/sequence_files.h"

#include <algorithm>

#include "runtime/errors/error_post.h"
#include "seqaccess/fetch/fasta_library.h"
#include "seqaccess/fetch/local_files.h"

namespace quorl {

namespace {

using Places = std::vector<SequenceFiles>;

SeqEntry* read(const std::string& path, SequenceFileKind kind, const SeqId* id) {
  const bool is_binary = kind == SequenceFileKind::binary_asn;
  const OwnedFile file = open_if_there(path, is_binary ? "rb" : "r");
  if (!file) return nullptr;
  // The empty text takes the first record whatever its definition line says, since the file's name
  // has already identified it.
  return kind == SequenceFileKind::fasta ? read_library_record(file.get(), "", id)
                                         : read_asn_entry(file.get(), is_binary, 0);
}

int16_t FileBioseqFetchFunc(const Places& places, const SeqId* id, ObjMgrProcControl* request) {
  const std::string known = kept_note(request), name = seqid_to_string(id, false);
  // Only a name from the identifier is tested. A kept path contains "/" by rights, and was built
  // from a name that passed.
  if (known.empty() && !is_plain_file_name(name)) return OMRET_OK;
  for (const SequenceFiles& place : places) {
    // A kept path is used as it stands, without directory or extension added.
    const std::string path = known.empty() ? place.directory + name + place.extension : known;
    SeqEntry* entry = read(path, place.kind, id);
    if (!entry) continue;
    const int16_t answer = answer_with(request, entry, true);
    keep_note(request, path);
    return answer;
  }
  return OMRET_OK;
}

LocalSource<const Places> source("FileBioseqFetch", FileBioseqFetchFunc);

}  // namespace

bool FileBioseqFetchEnable(const std::vector<SequenceFiles>& places) {
  if (places.empty()) return false;
  auto used = std::make_shared<Places>();
  // A copy, because the lines below change it.
  for (SequenceFiles place : places) {
    if (place.directory.empty()) continue;
    if (place.directory.back() != '/') place.directory += '/';
    if (!place.extension.empty() && place.extension[0] != '.') place.extension.insert(0, 1, '.');
    // Compared only in its final form: "data" with "seq" and "data/" with ".seq" are one place.
    // The first one keeps its rank.
    if (std::ranges::find(*used, place) == used->end()) used->push_back(std::move(place));
  }
  ErrSetProcessFatalLevel(SEV_MAX);
  source.enable(std::move(used));
  return true;
}

void FileBioseqFetchDisable() { source.disable(); }

}  // namespace quorl

#include "seqaccess/fetch/fasta_index.h"

#include <filesystem>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/directories.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// ---- Chromosomes

struct Chromosomes {
  explicit Chromosomes(std::string directory) : directory(std::move(directory)) {}
  const std::string directory;

  using Index = std::shared_ptr<const std::vector<IndexedId>>;
  Index index_of(const std::string& name) {
    const std::lock_guard lock(mutex_);
    if (name != last_name_) {
      last_ = std::make_shared<const std::vector<IndexedId>>(
          ReadFastaIndex(directory + "chr" + name + ".idx"));
      last_name_ = name;
    }
    return last_;
  }

 private:
  std::mutex mutex_;
  std::string last_name_;  // requests for one chromosome follow each other
  Index last_ = std::make_shared<const std::vector<IndexedId>>();
};

// "19" of "Hs19_1234"; empty for other forms.
std::string chromosome_of(const std::string& id) {
  const size_t end = id.find('_');
  const bool has_species = id.size() >= 3 && is_letter(id[0]) && id[0] == to_upper(id[0]) &&
                           is_letter(id[1]) && id[1] == to_lower(id[1]);
  if (!has_species || end == id.npos || end < 2) return "";
  return id.substr(2, end - 2);
}

int16_t IndexedFastaLibBioseqFetchFunc(Chromosomes& files, const SeqId* id,
                                       ObjMgrProcControl* request) {
  if (id->choice != SEQID_LOCAL) return OMRET_OK;
  const std::string text = single_id_text(*id, SEQID_TEXT_REPORT), name = chromosome_of(text);
  if (!is_plain_file_name(name)) return OMRET_OK;
  const int64_t offset = SearchFastaIndex(*files.index_of(name), text);
  if (offset < 0) return OMRET_OK;
  const OwnedFile file = open_if_there(files.directory + "chr" + name + ".fa");
  return answer_with(request, file ? read_entry_at(file.get(), offset) : nullptr, false);
}

LocalSource<Chromosomes> chromosomes("IndexedFastaLibBioseqFetch", IndexedFastaLibBioseqFetchFunc);

// ---- A directory of indexed files

struct IndexedDirectory {
  std::vector<std::string> stems;  // paths of the data files without ".fa", from number 0
  std::vector<IndexedId> ids;
};

// Such files name a sequence by its bare accession, which reads as a local identifier.
void ChangeLocalToMardeck(Bioseq* sequence) {
  for (const SeqId& id : each(sequence->id)) {
    if (id.choice != SEQID_LOCAL) continue;
    SeqId* accession = SeqIdParse(("vq|" + single_id_text(id, SEQID_TEXT_REPORT)).c_str());
    if (!accession) return;
    SeqIdSetFree(sequence->id);
    sequence->id = accession;
    SeqMgrReplaceInBioseqIndex(sequence);
    return;
  }
}

int16_t AltIndexedFastaLibBioseqFetchFunc(const IndexedDirectory& files, const SeqId* id,
                                          ObjMgrProcControl* request) {
  if (id->choice != SEQID_MARDECK && id->choice != SEQID_KX) return OMRET_OK;
  const IndexedId* place = find_id(files.ids, single_id_text(*id, SEQID_TEXT_REPORT));
  if (!place) return OMRET_OK;
  const std::string& stem = files.stems[size_t(place->file)];
  OwnedFile file = open_if_there(stem + ".fa");
  if (!file) file = open_if_there(stem + ".fsa");
  SeqEntry* entry = file ? read_entry_at(file.get(), place->offset) : nullptr;
  walk_entry(
      entry, [](BioseqSet&) {}, [](Bioseq& sequence) { ChangeLocalToMardeck(&sequence); });
  return answer_with(request, entry, false);
}

LocalSource<const IndexedDirectory> directory("AltIndexedFastaLibBioseqFetch",
                                              AltIndexedFastaLibBioseqFetchFunc);

}  // namespace

bool CreateFastaIndex(const std::string& path) {
  const std::string index_path = std::filesystem::path(path).replace_extension(".idx");
  const OwnedFile file = open_if_there(path);
  if (!file || is_same_file(path.c_str(), index_path.c_str())) return false;
  std::vector<IndexedId> index;
  read_all_entries(file.get(), [&](SeqEntry* entry, int64_t offset) {
    const Bioseq* sequence = FindNucBioseq(entry);
    if (sequence && sequence->length > 0 && sequence->id) {
      index.push_back({single_id_text(*sequence->id, SEQID_TEXT_REPORT), offset, 0});
    }
  });
  return write_index(index_path, std::move(index));
}

std::vector<IndexedId> ReadFastaIndex(const std::string& path) {
  std::vector<IndexedId> index = read_index(path);
  if (!is_sorted(index)) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "FASTA index file out of order");
  }
  return index;
}

int64_t SearchFastaIndex(const std::vector<IndexedId>& index, std::string_view id) {
  const IndexedId* place = id.empty() ? nullptr : find_id(index, id);
  return place ? place->offset : -1;
}

bool IndexedFastaLibFetchEnable(const char* path) {
  chromosomes.enable(std::make_shared<Chromosomes>(directory_path(path ? path : "")));
  return true;
}
void IndexedFastaLibFetchDisable() { chromosomes.disable(); }

bool AltIndexedFastaLibFetchEnable(const char* path) {
  auto indexed = std::make_shared<IndexedDirectory>();
  const std::string where = directory_path(path ? path : "");
  const Owned<ValNode, ValNodeFreeData> names(Qel_DirCatalog(where.c_str()));
  for (const ValNode& node : each(names.get())) {
    const std::string name = static_cast<const char*>(node.data.pointer_value);
    const size_t suffix = name.find(".idx");
    if (node.choice != 0 || suffix == name.npos) continue;
    for (IndexedId& line : ReadFastaIndex(where + name)) {
      line.file = int32_t(indexed->stems.size());
      indexed->ids.push_back(std::move(line));
    }
    indexed->stems.push_back(where + name.substr(0, suffix));
  }
  sort_index(&indexed->ids);
  directory.enable(std::move(indexed));
  return true;
}
void AltIndexedFastaLibFetchDisable() { directory.disable(); }

}  // namespace quorl

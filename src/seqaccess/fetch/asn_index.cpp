#include "seqaccess/fetch/asn_index.h"

#include <filesystem>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/messages.h"
#include "runtime/files/directories.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_lines.h"

namespace quorl {

namespace {

constexpr char kMasterName[] = "master.idx";

// Names that are good everywhere, unlike local ones.
bool is_indexed(uint8_t choice) {
  return (choice >= SEQID_MARDECK && choice <= SEQID_SWISSPROT) || choice == SEQID_OTHER ||
         (choice >= SEQID_KX && choice <= SEQID_HARNIX);
}

void SaveAsnIdxOffset(SeqEntry* entry, int64_t offset, std::vector<IndexedId>* index) {
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](const Bioseq& sequence) {
        for (const SeqId& id : each(sequence.id)) {
          if (!is_indexed(id.choice)) continue;
          index->push_back({single_id_text(id, SEQID_TEXT_ACC_VERSION), offset, 0});
        }
      });
}

bool is_there(const std::string& path, const char* message) {
  if (Qel_FileLength(path.c_str()) <= 0) return false;
  Qel_Message(kMessageNotice, message, path.c_str());
  return true;
}

// Where the index of a data file goes; empty when there is one.
std::string new_index_path(const std::string& data_path, const std::string& index_directory) {
  std::filesystem::path path(data_path);
  path.replace_extension(".idx");
  const std::string directory = directory_path(index_directory);
  const std::string index_path =
      directory.empty() ? path.string() : directory + path.filename().string();
  return is_there(index_path, "Index file %s already exists") ? "" : index_path;
}

OwnedFile open_data(const MasterAsnIndex& index, int32_t file) {
  const std::string& name = index.files[size_t(file - 1)];
  const std::string stem = index.data_directory + name.substr(0, name.find(".idx"));
  const char* const mode = index.binary ? "rb" : "r";
  OwnedFile data = open_if_there(stem + ".aso", mode);
  return data ? std::move(data) : open_if_there(stem + ".asn", mode);
}

int16_t AsnIndexedLibBioseqFetchFunc(const MasterAsnIndex& index, const SeqId* id,
                                     ObjMgrProcControl* request) {
  int64_t offset;
  int32_t number;
  const std::string text = single_id_text(*id, SEQID_TEXT_ACC_VERSION);
  if (!SearchMasterAsnIndex(index, text, &offset, &number)) return OMRET_OK;
  const OwnedFile file = open_data(index, number);
  if (!file) return OMRET_OK;
  return answer_with(request, read_asn_entry(file.get(), index.binary, offset), false);
}

LocalSource<const MasterAsnIndex> source("AsnIndexedLibBioseqFetch", AsnIndexedLibBioseqFetchFunc);

// "name" of "(1\tname)".
std::string file_name_of(std::string_view line) {
  const std::string_view name = field_of(line, 1);
  return std::string(name.substr(0, name.rfind(')')));
}

}  // namespace

bool CreateAsnIndex(const std::string& data_path, const std::string& index_directory, bool binary) {
  return binary ? CreateBinaryAsnIndex(data_path, index_directory)
                : CreateTextAsnIndex(data_path, index_directory);
}

bool CreateBinaryAsnIndex(const std::string& data_path, const std::string& index_directory) {
  const std::string index_path = new_index_path(data_path, index_directory);
  const OwnedFile file = index_path.empty() ? nullptr : open_if_there(data_path, "rb");
  if (!file || !SeqEntryLoad()) return false;
  AsnModule* modules = AsnAllModPtr();
  AsnType* const set = AsnTypeFind(modules, "Bioseq-set");
  const AsnType* const members = AsnTypeFind(modules, "Bioseq-set.seq-set");
  const AsnType* const member = AsnTypeFind(modules, "Bioseq-set.seq-set.E");
  AsnIo* in = AsnIoNew(kAsnInput | kAsnFile | kAsnBinary, file.get(), nullptr, nullptr, nullptr);
  std::vector<IndexedId> index;
  int64_t offset = 0;
  for (AsnType* type = set; (type = AsnReadId(in, modules, type)); offset = AsnIoTell(in)) {
    if (type != member) {
      const bool holds_members = type == set || type == members;
      if (holds_members ? AsnReadVal(in, type, nullptr) <= 0 : !AsnSkipValue(in, type)) break;
      continue;
    }
    const Owned<SeqEntry, SeqEntryFree> entry(SeqEntryAsnRead(in, type));
    if (!entry) break;
    SaveAsnIdxOffset(entry.get(), offset, &index);
  }
  const bool failed = in->failed;
  AsnIoFree(in, false);
  return !failed && write_index(index_path, std::move(index));
}

bool CreateTextAsnIndex(const std::string& data_path, const std::string& index_directory) {
  const std::string index_path = new_index_path(data_path, index_directory);
  const OwnedFile file = index_path.empty() ? nullptr : open_if_there(data_path);
  if (!file) return false;
  std::vector<IndexedId> index;
  read_all_entries(file.get(), [&](SeqEntry* entry, int64_t offset) {
    SaveAsnIdxOffset(entry, offset, &index);
  });
  return write_index(index_path, std::move(index));
}

bool CreateMasterAsnIndex(const std::string& data_directory, const std::string& index_directory) {
  const std::string data = directory_path(data_directory);
  const std::string where = index_directory.empty() ? data : directory_path(index_directory);
  if (where.empty()) return false;
  const std::string path = where + kMasterName;
  if (is_there(path, "Master index file %s already exists")) return false;

  std::string head;
  if (!data.empty() && Qel_StringICmp(data.c_str(), where.c_str()) != 0) head = "[" + data + "]\n";
  std::vector<IndexedId> all;
  int32_t files = 0;
  const Owned<ValNode, ValNodeFreeData> names(Qel_DirCatalog(where.c_str()));
  for (const ValNode& node : each(names.get())) {
    const std::string name = static_cast<const char*>(node.data.pointer_value);
    if (node.choice != 0 || !name.ends_with(".idx") || name == kMasterName) continue;
    head += "(" + std::to_string(++files) + "\t" + name + ")\n";
    for (IndexedId& line : read_index(where + name)) {
      line.file = files;
      all.push_back(std::move(line));
    }
  }
  sort_index(&all);

  OwnedFile file(Qel_FileOpen(path.c_str(), "w"));
  if (!file) return false;
  std::fprintf(file.get(), "%s<%zu>\n", head.c_str(), all.size());
  for (const IndexedId& line : all) {
    std::fprintf(file.get(), "%s\t%lld\t%d\n", line.id.c_str(), static_cast<long long>(line.offset),
                 line.file);
  }
  return Qel_FileClose(file.release());
}

std::shared_ptr<const MasterAsnIndex> ReadMasterAsnIndex(const std::string& index_directory,
                                                         bool binary) {
  const std::string directory = directory_path(index_directory), path = directory + kMasterName;
  const OwnedFile file = Qel_FileLength(path.c_str()) > 0 ? open_if_there(path) : nullptr;
  if (!file) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Master index file %s does not exist", path.c_str());
    return nullptr;
  }
  auto index = std::make_shared<MasterAsnIndex>();
  index->data_directory = directory;
  index->binary = binary;

  BlockLines lines(file.get());
  std::string_view line;
  bool has_line = lines.next(&line);
  if (has_line && line.starts_with('[') && line.rfind(']') != line.npos) {
    const std::string data = directory_path(line.substr(1, line.rfind(']') - 1));
    if (!data.empty()) index->data_directory = data;
    has_line = lines.next(&line);
  }
  for (; has_line && line.starts_with('('); has_line = lines.next(&line)) {
    index->files.push_back(file_name_of(line));
  }
  int64_t count = has_line && line.starts_with('<') ? number_of(line.substr(1)) : 0;
  while (count > 0 && lines.next(&line)) {
    if (line.empty()) continue;
    --count;
    index->ids.push_back({std::string(field_of(line, 0)), number_of(field_of(line, 1)),
                          int32_t(number_of(field_of(line, 2)))});
  }
  if (index->ids.empty() || index->files.empty()) return nullptr;
  if (!is_sorted(index->ids)) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Master index file out of order");
  }
  return index;
}

bool SearchMasterAsnIndex(const MasterAsnIndex& index, std::string_view id, int64_t* offset,
                          int32_t* file) {
  const IndexedId* place = id.empty() ? nullptr : find_id(index.ids, id);
  const bool is_usable = place && place->offset >= 0 && place->file >= 1 &&
                         size_t(place->file) <= index.files.size() &&
                         is_plain_file_name(index.files[size_t(place->file - 1)]);
  if (!is_usable) return false;
  *offset = place->offset;
  *file = place->file;
  return true;
}

bool AsnIndexedLibFetchEnable(const char* index_directory, bool binary) {
  source.enable(ReadMasterAsnIndex(index_directory ? index_directory : "", binary));
  return true;
}
void AsnIndexedLibFetchDisable() { source.disable(); }

}  // namespace quorl

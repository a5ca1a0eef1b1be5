// Finding a database by its names: alias files before volumes, the current directory before the
// configured ones, and all that they lead to joined into one chain of volumes.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "objects/definition_line.h"
#include "objects/entry.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "search_core/lookup/subject_index.h"
#include "seqdb/alias_file.h"
#include "seqdb/common_index.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/reader.h"
#include "seqdb/tax_names.h"

namespace quorl {

// What has been read of databases, by path.
struct KnownFiles {
  std::map<std::string, std::optional<ReadDBAlias>> aliases;  // none: there was no such file
  std::map<std::string, std::shared_ptr<const VolumeFiles>> volumes;    // by the index file
  std::map<std::string, std::shared_ptr<const ProfileFiles>> profiles;  // by the database
};
template <class Files>
using KindOfFiles = std::map<std::string, Files> KnownFiles::*;

// What readers know. It lives as long as any of them: programs open a database again and again, and
// have to find the same one when another has taken its place meanwhile.
class OpenFiles {
 public:
  static std::shared_ptr<OpenFiles> of_all_readers() {
    const std::lock_guard hold(lock_);
    std::shared_ptr<OpenFiles> files = shared_.lock();
    if (!files) shared_ = files = std::make_shared<OpenFiles>();
    return files;
  }
  static void forget() {
    const std::lock_guard hold(lock_);
    shared_.reset();
  }

  // Null when no reader knows them.
  template <class Files>
  const Files* find(KindOfFiles<Files> kind, const std::string& path) {
    const std::lock_guard hold(lock_);
    const auto known = (known_.*kind).find(path);
    return known == (known_.*kind).end() ? nullptr : &known->second;
  }
  void add(KnownFiles& found) {
    const std::lock_guard hold(lock_);
    known_.aliases.merge(found.aliases);
    known_.volumes.merge(found.volumes);
    known_.profiles.merge(found.profiles);
  }

 private:
  static inline std::mutex lock_;
  // Never destroyed: other threads may still open databases while the program ends.
  static inline auto& shared_ = *new std::weak_ptr<OpenFiles>;
  KnownFiles known_;
};

void readdb_forget() { OpenFiles::forget(); }

namespace {

// Thrown when something that belongs to the database is there but can't be used. Going on without
// it would search too much or too little.
struct OpenFailure {
  std::string message = {};  // empty when it has been posted
};

using Volumes = std::vector<OwnedReadDB>;

[[noreturn]] void refuse(const std::string& path) { throw OpenFailure{"Unable to open " + path}; }

// Programs open a list more than once, but what is missing is told once.
void warn_of_missing(const std::string& name) {
  static std::mutex lock;
  static std::set<std::string> told;
  const std::lock_guard guard(lock);
  if (!told.insert(name).second) return;
  post_error("readdb", SEV_WARNING, 0, 0, "Unable to open %s", name.c_str());
}

MFILE open_part(const std::string& path, uint32_t needed_size, bool in_parts = false) {
  MFILE file = QelOpenMFILE(path, in_parts);
  if (!file || file.bytes.size() < needed_size) refuse(path);
  return file;
}

// Do two volumes read the same files, however their paths are spelled? Lists can have thousands of
// volumes, and by now others may have taken the places of the files.
bool has_same_files(const ReadDBFILE& a, const ReadDBFILE& b) {
  return a.is_protein == b.is_protein && a.total_length == b.total_length && a.date == b.date &&
         (a.index_file.identity == b.index_file.identity || a.full_path == b.full_path);
}

// Do two entries of a list stand for the same sequences, up to their lists of kx numbers?
bool same_volume(const ReadDBFILE& a, const ReadDBFILE& b) {
  return has_same_files(a, b) && a.membership_bit == b.membership_bit &&
         !a.oid_mask == !b.oid_mask && (!a.oid_mask || *a.oid_mask == *b.oid_mask);
}

// Adds what another name of the same volume allows. What both allow counts once.
void add_kx_list(ReadDBFILE& kept, const ReadDBFILE& other) {
  if (!kept.kx_list || (other.kx_list && other.kx_list->values == kept.kx_list->values)) return;
  if (!other.kx_list) kept.alias_length = kept.alias_num_seqs = 0;
  kept.kx_list = Int4ListConcat(kept.kx_list, other.kx_list);
  kept.has_alias_size |= other.has_alias_size;
  kept.alias_length += other.alias_length;
  kept.alias_num_seqs += other.alias_num_seqs;
}

// A volume that several names lead to is searched once, with what any of them allows.
void merge_volumes(Volumes& volumes) {
  for (size_t i = 0; i < volumes.size(); ++i) {
    for (size_t j = i + 1; j < volumes.size();) {
      ReadDBFILE& kept = *volumes[i];
      const ReadDBFILE& other = *volumes[j];
      if (!same_volume(kept, other)) {
        ++j;
        continue;
      }
      add_kx_list(kept, other);
      kept.max_length = std::max(kept.max_length, other.max_length);  // an alias file may state it
      if (!kept.title.empty() && !other.title.empty()) kept.title += "; ";
      kept.title += other.title;
      volumes.erase(volumes.begin() + j);
    }
  }
}

OwnedReadDB chain(Volumes volumes) {
  OwnedReadDB head;
  for (; !volumes.empty(); volumes.pop_back()) {
    volumes.back()->next = head.release();
    head = std::move(volumes.back());
  }
  return head;
}

Volumes unchain(OwnedReadDB head) {
  Volumes volumes;
  while (head) {
    ReadDBFILE* next = std::exchange(head->next, nullptr);
    volumes.push_back(std::move(head));
    head.reset(next);
  }
  return volumes;
}

bool is_restricted(const ReadDBFILE& volume) { return volume.oid_mask || volume.kx_list; }

// The size that an alias file states is that of all its volumes.
template <class Number>
void set_alias_size(ReadDBFILE* head, Number ReadDBFILE::*size, Number stated) {
  if (!stated) return;
  if (is_restricted(*head)) {
    for (ReadDBFILE& volume : each(head->next)) {
      if (!is_restricted(volume)) continue;
      volume.has_alias_size = true;
      volume.*size = 0;
    }
  }
  head->has_alias_size = true;
  head->*size = stated;
}

class Opener {
 public:
  explicit Opener(int options) : options_(options) {}

  // The databases of a list that are found; null when none is.
  OwnedReadDB open_list(std::string_view names, int molecule, const std::string& mask_names,
                        const std::string& kx_file);
  // False when a database was replaced meanwhile: then its files may be of both.
  bool is_unchanged() const;
  // Lets later readers find what this one found.
  void share() { files_->add(found_); }

  const std::vector<std::string>& missing() const { return missing_; }  // the other names
  // Of all alias files that were read, without their endings.
  const std::vector<std::string>& alias_paths() const { return alias_paths_; }

 private:
  OwnedReadDB open_name(const std::string& name, int molecule);
  OwnedReadDB open_at(const std::string& path, const std::string& name, int molecule);
  OwnedReadDB open_alias(const std::string& path, bool is_protein);
  OwnedReadDB open_volume(const std::string& path, const std::string& name, bool is_protein);
  void open_tables(ReadDBFILE& volume, const VolumeIndex& index);
  std::shared_ptr<const ProfileFiles> open_profiles(const std::string& database);
  void count_members(ReadDBFILE& volume);
  void check_input(ReadDBFILE& volume, const ReadDBAlias& alias, const std::string& path);
  std::shared_ptr<const CommonIndex> common_index(const std::string& directory);

  template <class Files>
  const Files* known(KindOfFiles<Files> kind, const std::string& path) const {
    const auto found = (found_.*kind).find(path);
    return found == (found_.*kind).end() ? files_->find(kind, path) : &found->second;
  }
  MFILE look_at(const std::string& path);

  const int options_;
  const std::shared_ptr<OpenFiles> files_ = OpenFiles::of_all_readers();
  KnownFiles found_;
  // The files that tell one database from the next of its name, and what they held.
  std::vector<std::pair<std::string, std::shared_ptr<const void>>> looked_at_;
  std::vector<std::string> open_aliases_;  // outermost first
  std::vector<std::string> alias_paths_;
  std::vector<std::string> missing_;
  std::map<std::string, std::shared_ptr<const CommonIndex>> common_indexes_;  // by directory
  std::shared_ptr<const RDBTaxInfo> tax_names_;
  bool tax_names_tried_ = false;
};

OwnedReadDB Opener::open_list(std::string_view names, int molecule, const std::string& mask_names,
                              const std::string& kx_file) {
  // Where there are masks, databases without one are left out.
  const std::vector<std::string> masks = readdb_parse_db_names(mask_names);
  std::vector<std::string> databases = readdb_parse_db_names(names);
  if (!masks.empty() && databases.size() > masks.size()) databases.resize(masks.size());
  std::shared_ptr<Int4List> kx_list;
  if (!kx_file.empty() && !(kx_list = Int4ListReadFromFile(kx_file))) throw OpenFailure();

  // Does it have all that this list allows of the volume? An alias file further in may allow less.
  const auto is_whole = [&kx_list](const ReadDBFILE& volume) {
    return !volume.oid_mask && volume.kx_list == kx_list;
  };

  Volumes plain, masked;  // masked: by alias files further in
  for (size_t i = 0; i < databases.size(); ++i) {
    const std::string& name = databases[i];
    const auto here = databases.begin() + ptrdiff_t(i);
    const bool is_open =
        std::find(databases.begin(), here, name) != here ||
        std::ranges::any_of(plain, [&](const OwnedReadDB& volume) {
          return volume->alias_name.empty() && volume->name == name && is_whole(*volume);
        });
    if (is_open) continue;
    OwnedReadDB found = open_name(name, molecule);
    if (!found) {
      // What an alias file lists is one database, which would be searched in part.
      if (!open_aliases_.empty()) refuse(name);
      missing_.push_back(name);
    }
    bool first = true;
    for (OwnedReadDB& volume : unchain(std::move(found))) {
      if (kx_list) volume->kx_list = kx_list;
      if (volume->oid_mask) {
        masked.push_back(std::move(volume));
      } else {
        if (first && !masks.empty()) {
          volume->oid_mask = ReadOIDList(masks[i]);
          if (!volume->oid_mask) throw OpenFailure();
          volume->oid_mask->highest = std::min(volume->oid_mask->highest, volume->num_seqs - 1);
        }
        plain.push_back(std::move(volume));
      }
      first = false;
    }
  }
  for (OwnedReadDB& volume : masked) {
    const bool searched_whole = std::ranges::any_of(plain, [&](const OwnedReadDB& other) {
      return is_whole(*other) && has_same_files(*other, *volume);
    });
    if (!searched_whole) plain.push_back(std::move(volume));
  }
  merge_volumes(plain);
  // Volumes with lists of kx numbers are searched last, but titles are shown in the order of the
  // names.
  if (!(options_ & kReadDbHeadersOnly)) {
    std::ranges::stable_partition(plain,
                                  [](const OwnedReadDB& volume) { return !volume->kx_list; });
  }
  OwnedReadDB head = chain(std::move(plain));
  if (head && head->is_protein && open_aliases_.empty() && !(options_ & kReadDbHeadersOnly)) {
    head->profiles = open_profiles(readdb_get_full_filename(head.get()));
  }
  return head;
}

MFILE Opener::look_at(const std::string& path) {
  MFILE file = QelOpenMFILE(path);
  looked_at_.emplace_back(path, file.content);
  return file;
}

bool Opener::is_unchanged() const {
  return std::ranges::all_of(
      looked_at_, [](const auto& seen) { return QelOpenMFILE(seen.first).content == seen.second; });
}

OwnedReadDB Opener::open_name(const std::string& name, int molecule) {
  if (OwnedReadDB here = open_at(name, name, molecule)) return here;
  for (const std::string& directory : database_directories()) {
    if (OwnedReadDB there = open_at(directory + "/" + name, name, molecule)) return there;
  }
  return nullptr;
}

OwnedReadDB Opener::open_at(const std::string& path, const std::string& name, int molecule) {
  for (const bool is_protein : {true, false}) {
    if (molecule != kAnyDb && molecule != int{is_protein}) continue;
    if (OwnedReadDB list = open_alias(path, is_protein)) return list;
    const std::string index_path = volume_file_name(path, is_protein, volume_file::kIndex);
    if (known(&KnownFiles::volumes, index_path) || !look_at(index_path).bytes.empty()) {
      return open_volume(path, name, is_protein);
    }
  }
  return nullptr;
}

// Null when there is no alias file, or one that leads back to itself.
OwnedReadDB Opener::open_alias(const std::string& path, bool is_protein) {
  const std::string alias_path = volume_file_name(path, is_protein, volume_file::kAlias);
  const auto* known_alias = known(&KnownFiles::aliases, alias_path);
  const bool is_new = !known_alias;
  if (is_new) {
    std::optional<ReadDBAlias> read_now;
    if (look_at(alias_path)) read_now = readdb_read_alias_file(alias_path);
    known_alias = &found_.aliases.emplace(alias_path, std::move(read_now)).first->second;
  }
  const std::optional<ReadDBAlias>& alias = *known_alias;
  if (!alias) return nullptr;
  alias_paths_.push_back(path);
  open_aliases_.push_back(path);
  OwnedReadDB head;
  if (!CheckForRecursion(open_aliases_, alias->db_list)) {
    head = open_list(alias->db_list, is_protein, alias->oid_list, alias->kx_list);
  }
  open_aliases_.pop_back();
  if (!head) return nullptr;

  head->alias_name = Qel_FileNameFind(path.c_str());
  if (head->common_index && (is_protein || !head->alias_bit)) {
    head->alias_bit = DBShift(*head->common_index, head->alias_name, is_protein);
  }
  if (alias->first_oid > 0) {
    const int32_t begin = alias->first_oid - 1, end = std::min(alias->last_oid, head->num_seqs);
    if (begin >= end) throw OpenFailure{"The range of " + alias_path + " has no sequences"};
    head->oid_mask = OIDListNew(end - 1);
    for (int32_t oid = begin; oid < end; ++oid) OIDListAdd(head->oid_mask.get(), oid);
    if (is_new && !input_of_alias(path, *alias).empty()) check_input(*head, *alias, path);
  }
  if (!alias->title.empty()) {
    for (ReadDBFILE& volume : each(head.get())) volume.title.clear();
    head->title = alias->title;
  }
  // The sizes of a nucleotide alias count only beside a title.
  const bool has_sizes = is_protein || !alias->title.empty();
  const bool restricts =
      alias->first_oid > 0 || !alias->oid_list.empty() || !alias->kx_list.empty();
  if (restricts && !(has_sizes && alias->length && alias->num_seqs)) {
    for (ReadDBFILE& volume : each(head.get())) {
      if (is_restricted(volume)) count_members(volume);
    }
  }
  if (has_sizes) {
    set_alias_size(head.get(), &ReadDBFILE::alias_length, alias->length);
    set_alias_size(head.get(), &ReadDBFILE::alias_num_seqs, alias->num_seqs);
    if (alias->max_length) head->max_length = alias->max_length;
    if (alias->stats_length) head->stats_length = alias->stats_length;
    if (alias->stats_num_seqs) head->stats_num_seqs = alias->stats_num_seqs;
    head->membership_bit = alias->membership_bit;
  }
  return head;
}

OwnedReadDB Opener::open_volume(const std::string& path, const std::string& name, bool is_protein) {
  const std::string index_path = volume_file_name(path, is_protein, volume_file::kIndex);
  OwnedReadDB volume(new ReadDBFILE);
  volume->open_files = files_;
  const auto* files = known(&KnownFiles::volumes, index_path);
  volume->index_file = files ? (*files)->index_file : open_part(index_path, 4);
  const uint32_t version = volume_version(volume->index_file.bytes);
  if (version != kTextHeaders && version != kRecordHeaders) {
    throw OpenFailure{"readdb: wrong version of seqdbmake was used to make database " + name + "."};
  }
  const auto index = read_volume_index(volume->index_file.bytes);
  if (!index || index->header.is_protein != is_protein) refuse(index_path);

  const VolumeHeader& header = index->header;
  volume->name = name;
  volume->full_path = path;
  volume->title = header.title.empty() ? name : header.title;
  volume->date = header.date;
  volume->is_protein = is_protein;
  volume->version = header.version;
  volume->num_seqs = header.num_seqs;
  volume->total_length = header.total_length;
  volume->max_length = header.max_length;
  if (!(options_ & kReadDbHeadersOnly)) open_tables(*volume, *index);
  return volume;
}

std::shared_ptr<ISAMObject> open_index(const ReadDBFILE& volume, ISAMKind kind, const char* data,
                                       const char* index) {
  const std::string data_path = volume_file_name(volume.full_path, volume.is_protein, data);
  const std::string index_path = volume_file_name(volume.full_path, volume.is_protein, index);
  if (database_file_length(data_path) <= 0 || database_file_length(index_path) <= 0) return nullptr;
  std::shared_ptr<ISAMObject> object(ISAMObjectNew(kind, data_path.c_str(), index_path.c_str()),
                                     ISAMObjectFree);
  ISAMInitSearch(object.get());  // a search tells when the index can't be used
  return object;
}

std::shared_ptr<const VolumeFiles> open_files(const ReadDBFILE& volume, const VolumeIndex& index) {
  auto files = std::make_shared<VolumeFiles>();
  files->index_file = volume.index_file;
  if (volume.num_seqs > 0) {  // an empty volume has an index file only
    const auto open = [&volume](const char* ending, uint32_t size, bool in_parts) {
      return open_part(volume_file_name(volume.full_path, volume.is_protein, ending), size,
                       in_parts);
    };
    files->header_file = open(volume_file::kHeaders, index.headers[volume.num_seqs], false);
    files->sequence_file = open(volume_file::kSequences, index.sequences[volume.num_seqs], true);
  }
  files->numeric_index =
      open_index(volume, kNumericIsam, volume_file::kNumericData, volume_file::kNumericIndex);
  files->string_index =
      open_index(volume, kStringIsam, volume_file::kStringData, volume_file::kStringIndex);
  if (volume.is_protein) {
    files->pig_index =
        open_index(volume, kNumericIsam, volume_file::kPigData, volume_file::kPigIndex);
  }
  return files;
}

void Opener::open_tables(ReadDBFILE& volume, const VolumeIndex& index) {
  volume.header_offsets = index.headers;
  volume.sequence_offsets = index.sequences;
  volume.ambiguity_offsets = index.ambiguities;
  const std::string index_path =
      volume_file_name(volume.full_path, volume.is_protein, volume_file::kIndex);
  const auto* files = known(&KnownFiles::volumes, index_path);
  if (!files) {
    files = &found_.volumes.emplace(index_path, open_files(volume, index)).first->second;
  }
  static_cast<VolumeFiles&>(volume) = **files;
  volume.common_index = common_index(directory_prefix(volume.full_path));
  if (volume.common_index) {
    volume.volume_bit = DBShift(*volume.common_index, Qel_FileNameFind(volume.full_path.c_str()),
                                volume.is_protein);
  }
  if (volume.version == kRecordHeaders) {
    if ((options_ & kReadDbTaxNames) && !std::exchange(tax_names_tried_, true)) {
      tax_names_ = RDBTaxInfoInit();
    }
    volume.tax_names = tax_names_;
    // Loaded here, by one thread, for the many that read later.
    SeqEntryLoad();
    fdlobjAsnLoad();
  }
}

std::shared_ptr<const ProfileFiles> Opener::open_profiles(const std::string& database) {
  const auto* files = known(&KnownFiles::profiles, database);
  if (files) return *files;
  // They lie beside those of the sequences, which may have been found in a directory for databases.
  const auto path = [&](const char* ending) { return FindQuorlDBFile(database + ending); };
  look_at(path(".rps"));
  return found_.profiles
      .emplace(database, std::make_shared<const ProfileFiles>(QelOpenMFILE(path(".loo"), true),
                                                              QelOpenMFILE(path(".rps"), true),
                                                              QelOpenMFILE(path(".aux"))))
      .first->second;
}

// Finds out what the alias file of a restricted volume doesn't tell: how much there is to search.
void Opener::count_members(ReadDBFILE& volume) {
  if (options_ & kReadDbHeadersOnly) {
    open_tables(volume, *read_volume_index(volume.index_file.bytes));
  }
  ReadDBFILE alone = volume;
  alone.next = nullptr;
  if (volume.kx_list) {
    std::shared_ptr<OIDList> members = OIDListNew(volume.num_seqs - 1);
    for (const int32_t kx : volume.kx_list->values) {
      const int32_t oid = readdb_kx2seq(&alone, kx);
      if (oid >= 0) OIDListAdd(members.get(), oid);
    }
    alone.oid_mask = std::move(members);
  }
  uint64_t length;
  readdb_get_totals_ex2(&alone, &length, &volume.alias_num_seqs, false, true);
  volume.alias_length = int64_t(length);
  volume.has_alias_size = true;
}

// Another database may have taken the name of the one that the alias was made for.
void Opener::check_input(ReadDBFILE& volume, const ReadDBAlias& alias, const std::string& path) {
  count_members(volume);
  // Other writers state the length of the whole input for its part of one volume.
  const bool has_length = volume.alias_length == alias.length ||
                          (has_volume_number(path) && volume.alias_length < alias.length);
  if (has_length && volume.alias_num_seqs == alias.num_seqs) return;
  throw OpenFailure{"The alias file of " + path + " is for sequences that " + volume.full_path +
                    " no longer has"};
}

// Null when the directory has none, or the settings want the indexes of the volumes.
std::shared_ptr<const CommonIndex> Opener::common_index(const std::string& directory) {
  const auto [known, is_new] = common_indexes_.try_emplace(directory);
  if (!is_new) return known->second;
  constexpr char kCommonIndex[] = "CommonIndex";
  const char* variable = std::getenv("INDEX_SYSTEM");
  const char* usual = !variable || std::strcmp(variable, kCommonIndex) == 0 ? kCommonIndex : "ISAM";
  char system[64];
  Qel_GetAppParam("zorv", "QUORL", "INDEX_SYSTEM", usual, system, sizeof system);
  const std::string path = directory + "comindex.mm";
  if (std::strcmp(system, kCommonIndex) == 0 && Qel_FileLength(path.c_str()) > 0) {
    known->second = CommonIndexInit(path);
  }
  return known->second;
}

struct OpenedList {
  OwnedReadDB head;
  std::vector<std::string> missing;  // names of the list
  std::vector<std::string> alias_paths;
};

// All files of a database must be of one: when another takes its place it is opened again.
OpenedList open_databases(const char* names, int molecule, int options, const std::string& masks,
                          const std::string& kx_file) {
  constexpr int kAttempts = 100;
  for (int i = 1;; ++i) {
    Opener opener(options);
    OpenedList opened;
    std::string problem;
    try {
      opened.head = opener.open_list(names, molecule, masks, kx_file);
    } catch (const OpenFailure& failure) {
      problem = failure.message;
    }
    opened.missing = opener.missing();
    opened.alias_paths = opener.alias_paths();
    if (!opener.is_unchanged()) {
      if (i < kAttempts) continue;
      opened.head.reset();
      problem = std::string("Unable to open ") + names + ", which is replaced again and again";
    }
    if (!problem.empty()) post_error("readdb", SEV_WARNING, 0, 0, "%s", problem.c_str());
    if (opened.head && !(options & kReadDbHeadersOnly)) opener.share();
    return opened;
  }
}

}  // namespace

ReadDBFILE* readdb_new(const char* names, bool is_protein) {
  return readdb_new_ex2(names, is_protein, 0, nullptr, nullptr);
}

ReadDBFILE* readdb_new_ex2(const char* names, int molecule, int options, const char* mask_names,
                           const char* kx_file) {
  if (!names) return nullptr;
  OpenedList opened = open_databases(names, molecule, options, mask_names ? mask_names : "",
                                     kx_file ? kx_file : "");
  if (!opened.head) return nullptr;  // the caller says so
  std::ranges::for_each(opened.missing, warn_of_missing);
  if (!opened.missing.empty()) return nullptr;
  const auto cursor = std::make_shared<ReadDBCursor>();
  const auto subject_indexes = std::make_shared<SubjectIndexes>();
  int64_t next_oid = 0;
  for (ReadDBFILE& volume : each(opened.head.get())) {
    if (next_oid + volume.num_seqs > INT32_MAX) {
      post_error("readdb", SEV_ERROR, 0, 0, "%s has too many sequences", names);
      return nullptr;
    }
    volume.start_oid = volume.first_oid = int32_t(next_oid);
    next_oid += volume.num_seqs;
    volume.last_oid = int32_t(next_oid) - 1;
    volume.cursor = cursor;
    volume.subject_indexes = subject_indexes;
    subject_indexes->database_letters += int64_t(volume.total_length);
  }
  return opened.head.release();
}

bool is_database_file(const char* path, const char* names) {
  // Those behind a dot and the letter of the molecule, and those of profile databases.
  static constexpr const char* kEndings[] = {"in", "sq", "hr", "nd", "ni",
                                             "sd", "si", "pd", "pi", "al"};
  static constexpr const char* kProfileEndings[] = {".rps", ".loo", ".aux"};
  if (!path || !names || Qel_FileLengthEx(path) < 0) return false;
  const HeldPosts held;  // what is wrong with the database is told when it is searched
  for (const bool is_protein : {true, false}) {
    const auto is_this = [path](const std::string& file) {
      return is_same_file(path, file.c_str());
    };
    const auto is_file_of = [&](const std::string& base) {
      const std::string volume_base = base + (is_protein ? ".p" : ".n");
      return std::ranges::any_of(kEndings, [&](auto end) { return is_this(volume_base + end); }) ||
             std::ranges::any_of(kProfileEndings, [&](auto end) { return is_this(base + end); });
    };
    const auto is_list_of = [&](const std::string& alias_base) {
      const auto alias =
          readdb_read_alias_file(volume_file_name(alias_base, is_protein, volume_file::kAlias));
      return alias && (is_this(alias->kx_list) ||
                       std::ranges::any_of(readdb_parse_db_names(alias->oid_list), is_this));
    };
    const OpenedList opened = open_databases(names, is_protein, kReadDbHeadersOnly, "", "");
    for (const ReadDBFILE& volume : each<const ReadDBFILE>(opened.head.get())) {
      if (is_file_of(volume.full_path)) return true;
    }
    for (const std::string& alias : opened.alias_paths) {
      if (is_file_of(alias) || is_list_of(alias)) return true;
    }
  }
  return false;
}

const ReadDBFILE* ReadDBGetDb(const ReadDBFILE* reader, int32_t number) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (number-- == 0) return &volume;
  }
  return nullptr;
}

int32_t ReadDBGetDbId(const ReadDBFILE* reader, const ReadDBFILE* volume) {
  int32_t number = 0;
  for (const ReadDBFILE& one : each(reader)) {
    if (volume && same_volume(one, *volume)) return number;
    ++number;
  }
  return -1;
}

}  // namespace quorl

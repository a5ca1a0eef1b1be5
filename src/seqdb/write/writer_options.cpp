// Options of the writer, and what becomes of an earlier database (writer.h).
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "objects/definition_line.h"
#include "objects/entry.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/messages.h"
#include "runtime/files/files.h"
#include "seqdb/alias_file.h"
#include "seqdb/db_search_path.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/id_keys.h"
#include "seqdb/write/volume_files.h"
#include "seqdb/write/writer.h"

namespace quorl {

namespace {

constexpr int64_t kUsualBases = 4'000'000'000;
constexpr int kMaxVolumeNumber = 99;

// The index file comes first. "ti" and "td" are made by other writers of the format.
constexpr std::array kEndings = {volume_file::kIndex,
                                 volume_file::kHeaders,
                                 volume_file::kSequences,
                                 volume_file::kStringIndex,
                                 volume_file::kStringData,
                                 volume_file::kNumericIndex,
                                 volume_file::kNumericData,
                                 volume_file::kPigIndex,
                                 volume_file::kPigData,
                                 "ti",
                                 "td",
                                 kKeyFileEnding,
                                 volume_file::kDumpInfo};

bool exists(const std::string& path) { return Qel_FileLengthEx(path.c_str()) >= 0; }

std::string alias_path(const std::string& base, bool is_protein) {
  return volume_file_name(base, is_protein, volume_file::kAlias);
}

}  // namespace

std::optional<SDMOptions> SDMOptionsNew(SDMOptions given) {
  const auto fail = [](const char* reason) {
    post_error("seqdb", SEV_ERROR, 0, 0, "SDMOptionsNew: %s", reason);
    return std::nullopt;
  };
  if (given.input.empty() && !given.alias_name.empty()) return fail("input file needed");
  if (!SeqEntryLoad()) return fail("SeqEntryLoad failed");
  if (!fdlobjAsnLoad()) return fail("fdlobjAsnLoad failed");
  if (given.title.empty()) given.title = given.base_name.empty() ? given.input : given.base_name;
  if (given.base_name.empty()) given.base_name = given.input;
  if (given.alias_name.empty()) given.alias_name = given.base_name;
  if (given.id_prefix.empty()) given.id_prefix = given.alias_name;
  for (const std::string& name : {given.base_name, given.alias_name}) {
    if (!std::strchr(Qel_FileNameFind(name.c_str()), '"')) continue;
    post_error("seqdb", SEV_ERROR, 0, 0,
               "The name %s can't be that of a database: lists of them have \" around names",
               name.c_str());
    return std::nullopt;
  }
  if (given.bases_per_volume <= 0) given.bases_per_volume = kUsualBases;
  if (given.is_protein) given.bases_per_volume /= 4;
  given.seqs_per_volume = std::max(given.seqs_per_volume, 0);
  if (given.version == 0) given.version = kRecordHeaders;
  return given;
}

std::vector<std::string> volume_files(const std::string& base, bool is_protein) {
  std::vector<std::string> files;
  for (const char* ending : kEndings) files.push_back(volume_file_name(base, is_protein, ending));
  return files;
}

void remove_volume(const std::string& base, bool is_protein) {
  readdb_forget();
  for (const std::string& file : volume_files(base, is_protein)) Qel_FileRemove(file.c_str());
}

bool rename_volume(const std::string& from, const std::string& to, bool is_protein) {
  return std::ranges::all_of(kEndings, [&](const char* ending) {
    const std::string old_path = volume_file_name(from, is_protein, ending);
    const std::string new_path = volume_file_name(to, is_protein, ending);
    if (!exists(old_path) || Qel_FileRename(old_path.c_str(), new_path.c_str())) return true;
    post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", new_path.c_str(),
               std::strerror(errno));
    return false;
  });
}

ListedVolumes listed_volumes(const std::string& base, bool is_protein) {
  ListedVolumes list;
  const std::string path = alias_path(base, is_protein);
  if (!exists(path)) return list;
  const auto alias = readdb_read_alias_file(path);
  list.has_others = !alias;
  if (!alias) return list;
  for (const std::string& name : readdb_parse_db_names(alias->db_list)) {
    bool is_own = false;
    for (int i = 0; i <= kMaxVolumeNumber && !is_own; ++i) is_own = name == volume_name(base, i);
    if (is_own) list.own.push_back(name);
    list.has_others |= !is_own;
  }
  return list;
}

bool SDMCleanUp(const SDMOptions& options) {
  const std::string& base = options.base_name;
  const std::string alias = alias_path(base, options.is_protein);
  const bool has_alias = exists(alias);
  if (options.clean_mode == kKeepFiles) return true;
  if (!has_alias && !exists(volume_file_name(base, options.is_protein, volume_file::kIndex))) {
    return true;
  }
  if (options.clean_mode == kAskToRemove) {
    if (options.input == "stdin") {
      post_error("seqdb", SEV_ERROR, 0, 0, "Cannot prompt for answer if input to format is stdin");
      return false;
    }
    const int answer =
        Qel_Message(kKeyYesNo, "Would you like to clean up %s.* files?", base.c_str());
    if (answer != kAnswerYes) {
      Qel_ErrLogPrintf("User cancelled formatting.\n");
      return false;
    }
  }
  const auto remove = [&options](const std::string& volume) {
    remove_volume(volume, options.is_protein);
    Qel_ErrLogPrintf("Removed single-volume database %s\n", volume.c_str());
  };
  // Databases of other names that an alias file lists are not this one's to remove.
  if (has_alias) {
    for (const std::string& volume : listed_volumes(base, options.is_protein).own) remove(volume);
    Qel_FileRemove(alias.c_str());
    Qel_ErrLogPrintf("Removed %s\n", alias.c_str());
  } else {
    remove(base);
  }
  return true;
}

bool SDX_MakeAliasFile(const SDMOptions& options, const std::string& base) {
  AliasContent content;
  content.title = options.title;
  content.volumes = options.volume + 1;
  return SDX_CreateAliasFileEx(base, options.is_protein, content);
}

}  // namespace quorl

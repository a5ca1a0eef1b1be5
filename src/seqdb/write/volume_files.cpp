/*
 * Works out the names that the files of a volume can have and acts on them: it lists, removes or
 * renames them, tells which volumes an alias file names, and writes such a file. Listing, removal
 * and renaming go through the same table of endings in its order, so a new kind of file has to be
 * entered there or it is left behind.
 */
#include "seqdb/write/volume_files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "seqdb/alias_file.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/id_keys.h"

namespace quorl {

namespace {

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

}  // namespace

// The names are put together without a look at the disk, so callers must expect some that don't
// exist.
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
  // A missing file counts as renamed. The walk stops at the first failure, and by then the files
  // before it in the table already have their new names.
  return std::ranges::all_of(kEndings, [&](const char* ending) {
    const std::string old_path = volume_file_name(from, is_protein, ending);
    const std::string new_path = volume_file_name(to, is_protein, ending);
    if (!path_exists(old_path) || Qel_FileRename(old_path.c_str(), new_path.c_str())) return true;
    post_error("seqdb", SEV_ERROR, 0, 0, "Could not write %s: %s", new_path.c_str(),
               std::strerror(errno));
    return false;
  });
}

ListedVolumes listed_volumes(const std::string& base, bool is_protein) {
  ListedVolumes list;
  const std::string path = volume_file_name(base, is_protein, volume_file::kAlias);
  if (database_file_length(path) == 0) return list;
  const auto alias = readdb_read_alias_file(path);
  // With a file that is there but can't be read, the flag tells the empty list from that of a
  // missing file, where it stays false.
  list.has_others = !alias;
  if (!alias) return list;
  for (const std::string& name : readdb_parse_db_names(alias->db_list)) {
    bool is_own = false;
    // Own names are those of the numbers 0 to 99. Another name sets has_others only when
    // input_of_alias finds nothing for this alias.
    for (int i = 0; i < kMaxVolumes && !is_own; ++i) is_own = name == volume_name(base, i);
    if (is_own) list.own.push_back(name);
    list.has_others |= !is_own && input_of_alias(base, *alias).empty();
  }
  return list;
}

bool SDX_MakeAliasFile(const SDMOptions& options, const std::string& base) {
  AliasContent content;
  content.title = options.title;
  // Volumes count from 0: when the last one is 2, there are 3.
  content.volumes = options.volume + 1;
  return SDX_CreateAliasFileEx(base, options.is_protein, content);
}

}  // namespace quorl

#include "seqdb/alias_file.h"

#include <algorithm>
#include <charconv>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <utility>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/replacing_file.h"
#include "runtime/text/text.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/mapped_file.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

bool looks_like_text(std::string_view content) {
  return std::ranges::all_of(content.substr(0, 10),
                             [](char c) { return (c >= ' ' && c <= '~') || is_space(c); });
}

template <class Number>
Number number_of(std::string_view value) {
  Number number = 0;
  std::from_chars(value.data(), value.data() + value.size(), number);
  return number;
}

// What a line says, when it begins with the key.
std::optional<std::string_view> value_of(std::string_view line, std::string_view key) {
  if (!line.starts_with(key)) return std::nullopt;
  line.remove_prefix(key.size());
  while (!line.empty() && is_space(line.front())) line.remove_prefix(1);
  return line;
}

void read_number(std::string_view line, ReadDBAlias* alias) {
  static constexpr std::pair<std::string_view, int32_t ReadDBAlias::*> kCounts[] = {
      {"FIRST_OID", &ReadDBAlias::first_oid},       {"LAST_OID", &ReadDBAlias::last_oid},
      {"MEMB_BIT", &ReadDBAlias::membership_bit},   {"NSEQ", &ReadDBAlias::num_seqs},
      {"STATS_NSEQ", &ReadDBAlias::stats_num_seqs}, {"MAXLEN", &ReadDBAlias::max_length},
  };
  for (const auto& [key, count] : kCounts) {
    if (const auto value = value_of(line, key)) alias->*count = number_of<int32_t>(*value);
  }
  if (const auto value = value_of(line, "LENGTH")) alias->length = number_of<int64_t>(*value);
  if (const auto value = value_of(line, "STATS_TOTLEN")) {
    alias->stats_length = number_of<int64_t>(*value);
  }
}

// A list of names as seen from the alias file's directory.
std::string seen_from(const std::string& directory, std::string_view names) {
  std::string list;
  for (const std::string& name : readdb_parse_db_names(names)) {
    if (!list.empty()) list += ' ';
    list += '"' + (name[0] == '/' ? "" : directory) + name + '"';
  }
  return list;
}

// How an alias file in `directory` names a file that lies at `path`, as seen from here.
std::string name_for_alias(const std::string& path, const std::string& directory) {
  if (canonical_place(directory_prefix(path) + ".") == canonical_place(directory + ".")) {
    return Qel_FileNameFind(path.c_str());
  }
  return canonical_place(path);
}

// The place of a database that was named as for a search; the name itself when there is none.
std::string find_database(const std::string& name, bool is_protein) {
  for (const char* ending : {volume_file::kAlias, volume_file::kIndex}) {
    const std::string path = FindQuorlDBFile(volume_file_name(name, is_protein, ending));
    if (!path.empty()) return path.substr(0, path.rfind('.'));
  }
  return name;
}

std::string found_or_given(const std::string& file) {
  const std::string path = FindQuorlDBFile(file);
  return path.empty() ? file : path;
}

// The list as given, unless one of its names has to change.
template <class Find>
std::string list_for_alias(const std::string& list, const std::string& directory, Find find) {
  std::string changed_list;
  bool changed = false;
  for (const std::string& name : readdb_parse_db_names(list)) {
    const std::string new_name = name_for_alias(find(name), directory);
    changed |= new_name != name;
    if (!changed_list.empty()) changed_list += ' ';
    changed_list += quoted_db_name(new_name);
  }
  return changed ? changed_list : list;
}

}  // namespace

std::optional<ReadDBAlias> readdb_read_alias_file(const std::string& path) {
  const MFILE file = QelOpenMFILE(path);
  if (file.bytes.empty()) return std::nullopt;
  std::string_view rest = as_text(file.bytes);
  if (!looks_like_text(rest)) {
    post_error("readdb", SEV_ERROR, 0, 1, "%s is not a valid alias file\n", path.c_str());
    return std::nullopt;
  }
  const std::string directory = directory_prefix(path);
  ReadDBAlias alias;
  while (!rest.empty()) {
    const std::string_view line = take_line(rest);
    if (const auto title = value_of(line, "TITLE")) {
      alias.title = *title;
    } else if (const auto names = value_of(line, "DBLIST")) {
      if (names->empty()) {
        post_error("readdb", SEV_ERROR, 0, 0, "DBLIST field in %s is empty", path.c_str());
        return std::nullopt;
      }
      alias.db_list = directory.empty() ? std::string(*names) : seen_from(directory, *names);
    } else if (const auto file_name = value_of(line, "KXLIST")) {
      alias.kx_list = *file_name;
      if (file_name->empty()) {
        post_error("readdb", SEV_WARNING, 0, 0, "KXLIST field in %s is empty", path.c_str());
      } else if (alias.kx_list[0] != '/' || Qel_FileLength(alias.kx_list.c_str()) <= 0) {
        alias.kx_list.insert(0, directory);
      }
    } else if (const auto masks = value_of(line, "OIDLIST")) {
      alias.oid_list = seen_from(directory, *masks);
      if (masks->empty()) {
        post_error("readdb", SEV_WARNING, 0, 0, "OIDLIST field in %s is empty", path.c_str());
      }
    } else {
      read_number(line, &alias);
    }
  }
  if (alias.db_list.empty()) {
    post_error("readdb", SEV_ERROR, 0, 0, "Alias file (%s) is missing DBLIST field\n",
               path.c_str());
    return std::nullopt;
  }
  return alias;
}

std::string input_of_alias(const std::string& base, const ReadDBAlias& alias) {
  const std::string name = Qel_FileNameFind(base.c_str());
  // That of the part in one volume, even where the alias has the name of the whole.
  const std::string title = Qel_FileNameFind(alias.title.c_str());
  const bool has_range = readdb_parse_db_names(alias.db_list).size() == 1 && alias.first_oid > 0 &&
                         alias.length > 0 &&
                         alias.num_seqs == int64_t{alias.last_oid} - alias.first_oid + 1;
  if (!has_range || !has_volume_number(title)) return "";
  const std::string input = title.substr(0, title.size() - 3);
  return name == input || name == title ? directory_prefix(base) + input : "";
}

bool CheckForRecursion(std::span<const std::string> open_aliases, const std::string& db_list) {
  for (const std::string& name : readdb_parse_db_names(db_list)) {
    for (const std::string& alias : open_aliases) {
      if (canonical_place(name) != canonical_place(alias)) continue;
      post_error("readdb", SEV_WARNING, 0, 0,
                 "Recursive situation detected with %s, ignoring alias file", name.c_str());
      return true;
    }
  }
  return false;
}

bool SDX_CreateAliasFileEx(const std::string& base, bool is_protein, const AliasContent& content,
                           const std::string& new_base) {
  const std::string directory = directory_prefix(base);
  const std::time_t now = std::time(nullptr);
  char date[32] = "\n";
  ctime_r(&now, date);

  std::string text = std::string("#\n# Alias file created ") + date + "#\n#\n";
  text += "TITLE " + (content.title.empty() ? base : content.title) + "\n#\n";
  text += "DBLIST ";
  if (content.volumes > 0) {
    text += SDX_ConstructMultivolumeDBList(Qel_FileNameFind(base.c_str()), content.volumes);
  } else {
    text += list_for_alias(content.db_list, directory, [&](const std::string& name) {
      return content.has_places ? name : find_database(name, is_protein);
    });
  }
  text += "\n#\n";
  const bool has_kx_list = !content.kx_list.empty();
  text += has_kx_list
              ? "KXLIST " + name_for_alias(found_or_given(content.kx_list), directory) + "\n#\n"
              : "#KXLIST\n#\n";
  text += content.oid_list.empty()
              ? "#OIDLIST\n#\n"
              : "OIDLIST " + list_for_alias(content.oid_list, directory, found_or_given) + "\n#\n";

  const auto number_line = [&text](const char* key, int64_t value) {
    text += key + (" " + std::to_string(value)) + "\n";
  };
  if (content.first_oid > 0) {
    number_line("FIRST_OID", content.first_oid);
    text += "#\n";
    number_line("LAST_OID", content.last_oid);
    text += "#\n";
    number_line("NSEQ", int64_t{content.last_oid} - content.first_oid + 1);
  } else if (has_kx_list || content.num_seqs > 0) {
    number_line("NSEQ", content.num_seqs);
  }
  if (content.length > 0 || (has_kx_list && content.first_oid <= 0)) {
    number_line("LENGTH", content.length);
  }

  const std::string path =
      volume_file_name(new_base.empty() ? base : new_base, is_protein, volume_file::kAlias);
  const std::string unfinished = path + kUnfinished;
  std::ofstream out(unfinished, std::ios::binary);
  if (!out) return false;
  out << text;
  out.close();
  if (out && Qel_FileRename(unfinished.c_str(), path.c_str())) {
    readdb_forget();
    return true;
  }
  Qel_FileRemove(unfinished.c_str());
  return false;
}

std::string SDX_ConstructMultivolumeDBList(const std::string& base, int volumes) {
  std::string list;
  for (int i = 0; i < volumes && !base.empty(); ++i) {
    list += quoted_db_name(volume_name(base, i)) + ' ';
  }
  return list;
}

}  // namespace quorl

/*
 * Splits lists of database names and finds files by name. A file is tried under the name as given
 * and then in each database directory in turn, and the first one with content wins. The
 * directories are worked out anew on each call, so a change of the environment or the settings
 * takes effect at once.
 */
#include "seqdb/db_search_path.h"

#include <cstdlib>

#include "runtime/settings/config_values.h"
#include "seqdb/file_places.h"

namespace quorl {

std::vector<std::string> readdb_parse_db_names(std::string_view list) {
  std::vector<std::string> names;
  std::string name;
  bool quoted = false;
  for (const char c : list) {
    if (c == '"') {
      quoted = !quoted;
    } else if (c != ' ' || quoted) {
      name += c;
    } else if (!name.empty()) {
      names.push_back(std::move(name));
      name.clear();
    }
  }
  if (!name.empty()) names.push_back(std::move(name));
  return names;
}

std::string quoted_db_name(const std::string& name) {
  return name.find(' ') == std::string::npos ? name : '"' + name + '"';
}

std::vector<std::string> database_directories() {
  std::string list;
  // A variable that is set but empty still hides the settings.
  if (const char* variable = std::getenv("QUORLDB")) {
    list = variable;
  } else {
    list.resize(1024);
    size_t length;
    // A text that fills the buffer up to its terminator may have been cut: a length of 1023 in
    // 1024 bytes leads to another try with 2048.
    while ((length = Qel_GetAppParam("zorv", "QUORL", "QUORLDB", "", list.data(), list.size())) +
               1 >=
           list.size()) {
      list.resize(2 * list.size());
    }
    list.resize(length);
  }
  std::vector<std::string> directories;
  // Empty parts are skipped, so "a::b" gives two directories. After the last part `begin` is one
  // past the size, which ends the loop.
  for (size_t begin = 0; begin <= list.size();) {
    const size_t end = std::min(list.find(':', begin), list.size());
    if (end > begin) directories.push_back(list.substr(begin, end - begin));
    begin = end + 1;
  }
  return directories;
}

std::string FindQuorlDBFile(const std::string& name) {
  if (database_file_length(name) > 0) return name;
  for (const std::string& directory : database_directories()) {
    const std::string path = directory + "/" + name;
    if (database_file_length(path) > 0) return path;
  }
  return "";
}

}  // namespace quorl

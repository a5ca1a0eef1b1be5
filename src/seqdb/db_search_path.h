// Where databases and their companion files are looked for.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quorl {

// The part of a path up to and with its last "/"; empty when it has none.
inline std::string directory_prefix(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1);
}

// The names of a list, which blanks separate. A name in double quotes may have blanks.
std::vector<std::string> readdb_parse_db_names(std::string_view list);
// The name as it goes into such a list: in quotes when it has blanks.
std::string quoted_db_name(const std::string& name);

// The directories of the variable QUORLDB, else of the key QUORLDB in section QUORL of the
// settings.
std::vector<std::string> database_directories();

// The path of a file that has content: the name as given, else in one of the database directories.
// Empty when there is none.
std::string FindQuorlDBFile(const std::string& name);

}  // namespace quorl

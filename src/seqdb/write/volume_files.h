// The files of a database as things to be listed, renamed and removed.
#pragma once

#include <string>
#include <vector>

#include "seqdb/write/writer.h"

namespace quorl {

inline constexpr int kMaxVolumes = 100;  // of a database

// All that a volume may have, its index file first.
std::vector<std::string> volume_files(const std::string& base, bool is_protein);
// Removes one volume, its index file first, so that nobody opens the rest.
void remove_volume(const std::string& base, bool is_protein);
// Gives a volume another name. False after a message.
bool rename_volume(const std::string& from, const std::string& to, bool is_protein);

// What the alias file of a name lists, if there is one.
struct ListedVolumes {
  std::vector<std::string> own;  // volumes of that name
  bool has_others = false;       // that somebody chose, or it can't be read
};
ListedVolumes listed_volumes(const std::string& base, bool is_protein);

// Writes the alias file of a database that was divided into volumes, which lie beside it.
bool SDX_MakeAliasFile(const SDMOptions& options, const std::string& base);

}  // namespace quorl

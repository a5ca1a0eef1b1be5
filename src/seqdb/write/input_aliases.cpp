/*
 * Looks through the directories of the database and of its inputs for alias files that stand for
 * an input name, and gives those that point into this database. find_input_aliases collects the
 * directories and filters the file names; read_input_alias decides whether a file is such an alias
 * and which files belong with it. Files that are no such alias, or that point to another database,
 * are passed over.
 */
#include "seqdb/write/input_aliases.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <set>

#include "runtime/errors/held_posts.h"
#include "seqdb/alias_file.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/volume_files.h"

namespace quorl {

namespace {

namespace fs = std::filesystem;

// None when the alias file of that name is none of an input.
std::optional<InputAlias> read_input_alias(const std::string& base, bool is_protein) {
  const auto path = [is_protein](const std::string& name) {
    return volume_file_name(name, is_protein, volume_file::kAlias);
  };
  const auto alias = readdb_read_alias_file(path(base));
  const std::string input = alias ? input_of_alias(base, *alias) : "";
  if (input.empty()) return std::nullopt;
  InputAlias found{input, canonical_place(readdb_parse_db_names(alias->db_list)[0]), {path(base)}};
  const std::vector<std::string> parts = listed_volumes(input, is_protein).own;
  // When base is itself a part of the input, the alias files of the input and of all its parts go
  // together. Several parts may thus give results that name the same files.
  if (std::ranges::count(parts, base)) {
    found.files = {path(input)};
    std::ranges::transform(parts, std::back_inserter(found.files), path);
  }
  return found;
}

}  // namespace

std::vector<InputAlias> find_input_aliases(const SDMOptions& options) {
  const HeldPosts held;  // others may have damaged files there
  std::set<std::string> directories = {directory_prefix(options.base_name),
                                       directory_prefix(options.input)};
  for (const std::string& name : options.other_names) directories.insert(directory_prefix(name));

  const std::string ending = volume_file_name("", options.is_protein, volume_file::kAlias);
  const std::string database = canonical_place(options.base_name);
  std::vector<InputAlias> aliases;
  for (const std::string& directory : directories) {
    std::error_code error;
    // An error ends the walk through this directory, and the next one follows.
    for (fs::directory_iterator next(directory.empty() ? "." : directory, error), end;
         !error && next != end; next.increment(error)) {
      const std::string name = next->path().filename();
      std::error_code ignored;
      if (!name.ends_with(ending) || !next->is_regular_file(ignored)) continue;
      auto alias = read_input_alias(directory + name.substr(0, name.size() - ending.size()),
                                    options.is_protein);
      if (!alias) continue;
      const std::string& volume = alias->volume;
      // The 3 characters cut off are the volume number with its point: "/d/nr.01" belongs to the
      // database "/d/nr".
      const bool is_of_volume =
          has_volume_number(volume) && volume.substr(0, volume.size() - 3) == database;
      if (volume == database || is_of_volume) aliases.push_back(std::move(*alias));
    }
  }
  return aliases;
}

}  // namespace quorl

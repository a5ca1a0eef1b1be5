/*
 * Makes alias files, which let a part of a sequence database be opened like a database of its own:
 * the sequences of a kx list in make_kx_alias(), or those that came from one input file in
 * make_input_aliases(). Both go through the volumes in order, describe the portion in each and,
 * where there are several portions, add a wrapper that lists them. Files are first written to the
 * places that UnfinishedFiles::path_of() gives and get their final names with replace().
 * make_kx_alias() calls that itself, while make_input_aliases() works on files of its caller and
 * leaves it to them.
 */
#include "apps/seqdbmake/alias_modes.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <set>
#include <utility>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/number_text.h"
#include "seqdb/alias_file.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/reader.h"
#include "seqdb/write/unfinished_files.h"
#include "seqdb/write/volume_files.h"

namespace quorl {

namespace {

std::string alias_path(const std::string& base, bool is_protein) {
  return volume_file_name(base, is_protein, volume_file::kAlias);
}

std::string not_written(const std::string& alias) {
  return "Could not write the alias file " + alias;
}

// Writes an alias file that will have that name. False when that fails.
bool write_alias(const UnfinishedFiles& files, const std::string& name, bool is_protein,
                 const AliasContent& content) {
  // Asks about the final name before writing, though the file is written to its unfinished place.
  // Otherwise the trouble would show only when all files are moved.
  return may_replace(alias_path(name, is_protein)) &&
         SDX_CreateAliasFileEx(name, is_protein, content, files.path_of(name));
}

// The alias file of the only portion takes the place of one over several.
bool rename_portion(const UnfinishedFiles& files, const std::string& from, const std::string& to) {
  // Both arguments are final names. The rename itself stays among the unfinished files, and a
  // portion that can't be renamed is removed.
  const std::string new_from = files.path_of(from);
  if (may_replace(to) && Qel_FileRename(new_from.c_str(), files.path_of(to).c_str())) return true;
  Qel_FileRemove(new_from.c_str());
  return false;
}

// An alias file goes before the volume of its name, even when it lists that volume.
bool would_hide_database(const std::string& alias, bool is_protein) {
  // Looks for an index under the name itself and under that of its first volume, so that databases
  // of one and of several volumes are both noticed. An empty index file doesn't count.
  return std::ranges::any_of(std::array{alias, volume_name(alias, 0)}, [&](const auto& name) {
    return database_file_length(volume_file_name(name, is_protein, volume_file::kIndex)) > 0;
  });
}

struct FoundSequences {
  int32_t count = 0;
  int64_t letters = 0;
};

// Looks only into the first volume of a chain.
FoundSequences find_in_volume(ReadDBFILE* volume, const Int4List& kxs) {
  FoundSequences found;
  // Cuts the chain behind this volume during the lookups. Otherwise a kx in a later volume would
  // be found here too and counted once more for each volume before it. The link must be restored
  // on every way out, as the caller's loop walks on by it.
  ReadDBFILE* others = std::exchange(volume->next, nullptr);
  for (const int32_t kx : kxs.values) {
    const int32_t oid = readdb_kx2seq(volume, kx);
    if (oid < 0) continue;
    ++found.count;
    found.letters += readdb_get_sequence_length(volume, oid);
  }
  volume->next = others;
  return found;
}

// The sequences of an input that lie in one volume.
struct InputPortion {
  std::string name;
  AliasContent content;
};

// The sequences of one input, whose first has number `begin`, in each volume that has some.
std::vector<InputPortion> portions_of(const ReadDBFILE* database, const SDMOptions& options,
                                      const FormattedInput& input, int32_t begin) {
  std::vector<InputPortion> portions;
  int volume_number = -1;
  for (const ReadDBFILE& volume : each(database)) {
    ++volume_number;
    // Positions in the volume, from 1.
    const int32_t first = std::max(begin, volume.start_oid) - volume.start_oid + 1;
    // input.end is the number behind the input's last sequence. For an input from 120 to 200, a
    // volume of 50 that starts at 100 gives first 21 and last min(100, 50) = 50; the next one,
    // starting at 150, gives 1 to 50.
    const int32_t last = std::min(input.end - volume.start_oid, volume.num_seqs);
    // The volume holds nothing of this input. Its number has been counted all the same, so names
    // of portions carry the number of the volume and may leave gaps.
    if (first > last) continue;
    AliasContent content;
    // The volume was opened at its unfinished place, but the alias must name it where it will be
    // in the end: the directory of the new database with the file name of the volume.
    content.db_list = quoted_db_name(directory_prefix(options.alias_name) +
                                     Qel_FileNameFind(volume.full_path.c_str()));
    content.has_places = true;
    content.first_oid = first;
    content.last_oid = last;
    // Goes back from positions that count from 1 to numbers that count from 0, with `last` itself
    // as the exclusive end.
    for (int32_t i = first - 1; i < last; ++i) {
      content.length += readdb_get_sequence_length(&volume, volume.start_oid + i);
    }
    portions.push_back({volume_name(input.name, volume_number), std::move(content)});
  }
  return portions;
}

// Why the alias files of an input can't have their names; empty when they can.
std::string obstacle(const std::vector<InputPortion>& portions, const FormattedInput& input,
                     bool is_protein, const UnfinishedFiles& files) {
  std::vector<std::string> names{input.name};
  for (const InputPortion& portion : portions) {
    // A lone portion is stored under the input's name, so its own name is never taken and needs no
    // check.
    if (portions.size() > 1) names.push_back(portion.name);
  }
  for (const std::string& name : names) {
    if (!may_replace(alias_path(name, is_protein))) {
      return not_written(name) + ": " + std::strerror(errno);
    }
    // Names may meet: "db.01" can be an input as well as a volume of "db".
    for (const char* ending : {volume_file::kAlias, volume_file::kIndex}) {
      // Looks among the unfinished files, which also hold the aliases already made for earlier
      // inputs in this run.
      if (path_exists(volume_file_name(files.path_of(name), is_protein, ending))) {
        return not_written(name) + ": another part of the new database has that name";
      }
    }
  }
  return "";
}

// The database of one input: an alias file for its portion of each volume and, when there are
// several, one over them. False when the disk is full.
bool make_input_alias(const std::vector<InputPortion>& portions, const FormattedInput& input,
                      bool is_protein, const UnfinishedFiles& files) {
  const bool is_divided = portions.size() > 1;
  for (const auto& [name, content] : portions) {
    // A lone portion is written straight to the place of the input's name, which saves a wrapper.
    const std::string& place = is_divided ? name : input.name;
    if (!SDX_CreateAliasFileEx(name, is_protein, content, files.path_of(place))) return false;
    Qel_ErrLogPrintf("Input %s (up to %d) alias file %s (%d-%d)\n", input.name.c_str(), input.end,
                     name.c_str(), content.first_oid, content.last_oid);
  }
  if (!is_divided) {
    // Nothing is left to rename here, as the file already lies under the input's name; this only
    // logs it. The access to portions[0] needs a list that is not empty, which the caller sees to.
    Qel_ErrLogPrintf("Renamed %s to %s\n", alias_path(portions[0].name, is_protein).c_str(),
                     alias_path(input.name, is_protein).c_str());
    return true;
  }
  AliasContent wrapper;
  wrapper.has_places = true;
  for (const InputPortion& portion : portions)
    wrapper.db_list += quoted_db_name(portion.name) + ' ';
  Qel_ErrLogPrintf("Created wrapper alias file %s for %s\n", input.name.c_str(),
                   wrapper.db_list.c_str());
  return SDX_CreateAliasFileEx(input.name, is_protein, wrapper, files.path_of(input.name));
}

}  // namespace

int16_t make_kx_alias(const SDMOptions& options, const std::string& input,
                      const std::string& alias) {
  const bool is_protein = options.is_protein;
  const auto fail = [](const std::string& message) {
    post_error("seqdbmake", SEV_FATAL, 1, 0, "%s", message.c_str());
    return int16_t{1};
  };
  // Checked before anything is opened or written, for an alias of that name would be found in
  // place of the database.
  if (would_hide_database(alias, is_protein)) {
    return fail("-L must not name a database that is there: " + alias + "\n");
  }
  const OwnedReadDB database(readdb_new(quoted_db_name(input).c_str(), is_protein));
  if (!database) return fail("Unable to open QUORL db " + input + "\n");
  if (FindQuorlDBFile(options.kx_list_file).empty()) {
    return fail("Unable to find " + options.kx_list_file + "\n");
  }
  const std::shared_ptr<Int4List> kxs = Int4ListReadFromFile(options.kx_list_file);
  if (!kxs) return 1;
  // A kx that is listed twice would otherwise be counted twice in the number and the length of the
  // sequences.
  Int4ListMakeUnique(kxs.get());
  auto files = UnfinishedFiles::of(alias, is_protein);
  if (!files) return 1;

  FoundSequences total;
  std::vector<std::string> made;
  const auto give_up = [&](const std::string& message) {
    files.reset();  // first, as the message ends the program
    return fail(message);
  };
  // Each volume gets an alias file, even one in which no kx was found, so the numbers in the names
  // run without gaps, as the wrapper needs.
  for (ReadDBFILE& volume : each(database.get())) {
    const FoundSequences found = find_in_volume(&volume, *kxs);
    total.count += found.count;
    total.letters += found.letters;
    AliasContent content;
    content.title = options.title;
    // With several volumes each alias names its volume by full path, since the input's name would
    // bring in all of them.
    content.db_list = quoted_db_name(database->next ? volume.full_path : input);
    content.length = found.letters;
    content.num_seqs = found.count;
    content.kx_list = options.kx_list_file;
    const std::string name = volume_name(alias, int(made.size()));
    if (!write_alias(*files, name, is_protein, content)) return give_up(not_written(name));
    made.push_back(name);
    Qel_ErrLogPrintf("Created %s alias file with %d sequences, %s %s\n", name.c_str(), found.count,
                     Qel_Int8tostr(found.letters, kCommasWhenLarge),
                     is_protein ? "residues" : "bases");
  }
  // Known only after the last volume. Giving up drops the alias files made so far before the
  // message is posted.
  if (total.count == 0 || total.letters == 0) {
    return give_up("No kxs from " + options.kx_list_file + " were found in the " + input +
                   " database");
  }
  if (made.size() == 1) {
    const std::string from = alias_path(made[0], is_protein), to = alias_path(alias, is_protein);
    // The rename comes first, so that replace() finds the file under the name it is to have.
    if (!rename_portion(*files, from, to) || !files->replace()) return give_up(not_written(alias));
    Qel_ErrLogPrintf("SUCCESS: Renamed %s to %s\n", from.c_str(), to.c_str());
    return 0;
  }
  AliasContent wrapper;
  wrapper.title = options.title;
  // The wrapper is given only the number of volumes; their names follow from the alias name and
  // that number, as the log line below shows.
  wrapper.volumes = int(made.size());
  if (!write_alias(*files, alias, is_protein, wrapper) || !files->replace()) {
    return give_up(not_written(alias));
  }
  Qel_ErrLogPrintf("SUCCESS: Created wrapper alias file %s for %s\n", alias.c_str(),
                   SDX_ConstructMultivolumeDBList(alias, wrapper.volumes).c_str());
  return 0;
}

// True with a problem set means that some aliases could not be made but the work can go on. False
// means that writing failed, which has been posted already.
bool make_input_aliases(const SDMOptions& options, const std::vector<FormattedInput>& inputs,
                        UnfinishedFiles& files, std::string& problem) {
  const OwnedReadDB database(
      readdb_new(quoted_db_name(files.path_of(options.alias_name)).c_str(), options.is_protein));
  if (!database) {
    problem = "Cannot create alias files for multiple inputs";
    return true;
  }
  Qel_ErrLogPrintf("\nCreating alias files for multiple FASTA inputs...\n");
  std::set<std::string> seen;
  int32_t begin = 0;
  for (const FormattedInput& input : inputs) {
    // Moves the start on before any `continue`, as a skipped input still takes up its numbers.
    // Inputs that end at 10, 25 and 40 begin at 0, 10 and 25.
    const int32_t first = std::exchange(begin, input.end);
    // An input named twice, even by different paths to the same place, gets an alias for its first
    // run of sequences only.
    if (!seen.insert(canonical_place(input.name)).second) continue;
    const auto portions = portions_of(database.get(), options, input, first);
    const bool has_alias = !portions.empty();  // not without sequences
    const std::string reason = obstacle(portions, input, options.is_protein, files);
    if (has_alias && !reason.empty()) {
      // Only the first reason is kept, and the other inputs still get their aliases.
      if (problem.empty()) problem = reason;
    } else if (has_alias && !make_input_alias(portions, input, options.is_protein, files)) {
      post_error("seqdbmake", SEV_ERROR, 0, 0, "%s", not_written(input.name).c_str());
      return false;
    }
    // Of an earlier run, which may have found it in more volumes or in other places.
    ListedVolumes old = listed_volumes(input.name, options.is_protein);
    // An alias that lists anything besides volumes of its own is left alone; only its own portions
    // are taken as old.
    if (!old.has_others) old.own.push_back(input.name);
    for (const std::string& name : old.own) {
      const std::string old_alias = alias_path(name, options.is_protein);
      // Reached for inputs without sequences too, so that an alias from an earlier run doesn't
      // outlast them. The file is handed to `files` and not removed here.
      if (may_replace(old_alias)) files.add_old_file(old_alias);
    }
  }
  return true;
}

}  // namespace quorl

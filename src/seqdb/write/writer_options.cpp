// Options of the writer, and what becomes of an earlier database (writer.h).
#include <algorithm>
#include <cstring>

#include "objects/definition_line.h"
#include "objects/entry.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/messages.h"
#include "runtime/files/files.h"
#include "seqdb/file_places.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/volume_files.h"
#include "seqdb/write/writer.h"

namespace quorl {

namespace {

// More than an int32_t can hold. Proteins get 1'000'000'000 of it.
constexpr int64_t kUsualBases = 4'000'000'000;

}  // namespace

std::optional<SDMOptions> SDMOptionsNew(SDMOptions given) {
  const auto fail = [](const char* reason) {
    post_error("seqdb", SEV_ERROR, 0, 0, "SDMOptionsNew: %s", reason);
    return std::nullopt;
  };
  if (given.input.empty() && !given.alias_name.empty()) return fail("input file needed");
  if (!SeqEntryLoad()) return fail("SeqEntryLoad failed");
  if (!fdlobjAsnLoad()) return fail("fdlobjAsnLoad failed");
  // The defaults build on each other, so the alias name must be settled before the prefix. With
  // nothing but the input "x.fa", title, base name, alias name and prefix are all "x.fa"; with the
  // base name "db" as well, all four are "db".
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
  // The default has to come before the division, so that it is quartered like a given number: 1000
  // becomes 250 for proteins. Protein options passed through here twice would be divided twice.
  if (given.bases_per_volume <= 0) given.bases_per_volume = kUsualBases;
  if (given.is_protein) given.bases_per_volume /= 4;
  given.seqs_per_volume = std::max(given.seqs_per_volume, 0);
  if (given.version == 0) given.version = kRecordHeaders;
  return given;
}

bool SDMCleanUp(const SDMOptions& options) {
  const std::string& base = options.base_name;
  const std::string alias = volume_file_name(base, options.is_protein, volume_file::kAlias);
  const bool has_alias = path_exists(alias);
  if (options.clean_mode == kKeepFiles) return true;
  // With neither an alias file nor an index file there is nothing to remove, and the user isn't
  // asked.
  if (!has_alias && !path_exists(volume_file_name(base, options.is_protein, volume_file::kIndex))) {
    return true;
  }
  if (options.clean_mode == kAskToRemove) {
    // The answer would have to come from the same stream as the sequences.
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
    // The alias file must still exist here, because the list of volumes is read from it; it goes
    // after them.
    for (const std::string& volume : listed_volumes(base, options.is_protein).own) remove(volume);
    Qel_FileRemove(alias.c_str());
    Qel_ErrLogPrintf("Removed %s\n", alias.c_str());
  } else {
    // Without an alias file the base name is itself the name of the one volume.
    remove(base);
  }
  return true;
}

}  // namespace quorl

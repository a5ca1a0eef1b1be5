/*
 * Takes a command-line program from its arguments to the point where it can read records and open
 * databases, and guards the files that it writes. Both start functions fill the options first,
 * load the data model, and leave the message level at warnings. The logged one also compares its
 * log with the inputs before it opens the log. A search opens its databases through
 * open_searched(), which passes a failure on to explain_missing_database() to look for a cause.
 */
#include "search_api/program_start.h"

#include <algorithm>
#include <array>

#include "objects/entry.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/settings/data_directory.h"
#include "runtime/version.h"
#include "seqdb/db_search_path.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

bool read_arguments(const std::string& banner, std::span<Arg> options) {
  return Qel_GetArgs(banner.c_str(), static_cast<int16_t>(options.size()), options.data());
}

// Either an index or an alias file is enough; an empty path from the lookup means that there is
// none.
bool has_files(const std::string& database, bool is_protein) {
  return std::ranges::any_of(
      std::array{volume_file::kIndex, volume_file::kAlias}, [&](const char* ending) {
        return !FindQuorlDBFile(volume_file_name(database, is_protein, ending)).empty();
      });
}

}  // namespace

std::string with_version(const char* program) {
  return std::string(program) + ' ' + QuorlGetVersionNumber();
}

bool start_program(const std::string& banner, std::span<Arg> options) {
  if (!read_arguments(banner, options)) return false;
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad()) return false;
  ErrSetMessageLevel(SEV_WARNING);
  return true;
}

bool start_logged_program(const std::string& banner, std::span<Arg> options, const Arg& log_file) {
  if (!read_arguments(banner, options) || !SeqEntryLoad()) return false;
  // This has to come before the log is opened, which may write to it at once. A value is compared
  // as a whole and name by name, as it can be one file or a list.
  for (const Arg& option : options) {
    if (option.type != kArgFileIn || !option.strvalue) continue;
    for (const std::string& name : readdb_parse_db_names(option.strvalue)) {
      if (!keeps_files({log_file.strvalue}, {option.strvalue, name.c_str()})) return false;
    }
  }
  if (Qel_ErrSetLogfile(log_file.strvalue, kLogAppend | kLogBanner)) {
    Qel_ErrSetOpts(1, 1);
  } else {
    ErrSetMessageLevel(SEV_INFO);  // that of files that can't be opened
    Qel_ErrShow();
  }
  UseLocalAsnloadDataAndErrMsg();
  // Set last, so that it also undoes the SEV_INFO of a log that couldn't be opened.
  ErrSetMessageLevel(SEV_WARNING);
  return true;
}

double evalue_limit(const Arg& option) {
  // The 0 is returned as it is; only the message mentions the default.
  if (option.floatvalue == 0) {
    post_error("", SEV_WARNING, 0, 0, "-%c 0 stands for the default, %s", option.tag,
               option.defaultvalue);
  }
  return option.floatvalue;
}

bool keeps_files(std::initializer_list<const char*> outputs,
                 std::initializer_list<const char*> inputs, const char* databases) {
  // An output is compared only with those behind it, which covers each pair once: of A, B and C, A
  // is held against B and C, then B against C. The first clash ends the check.
  for (auto output = outputs.begin(); output != outputs.end(); ++output) {
    const auto is_written = [output](const char* file) { return is_same_file(*output, file); };
    if (std::none_of(output + 1, outputs.end(), is_written) &&
        std::ranges::none_of(inputs, is_written) && !is_database_file(*output, databases)) {
      continue;
    }
    post_error("", SEV_FATAL, 1, 0, "An output would replace the file %s", *output);
    return false;
  }
  return true;
}

OwnedReadDB open_searched(const char* names, bool is_protein) {
  OwnedReadDB database(readdb_new(names, is_protein));
  if (!database) explain_missing_database(names, is_protein);
  return database;
}

void explain_missing_database(const char* names, int molecule) {
  const bool is_protein = molecule == kProteinDb;
  const std::string list = names, whole = '"' + list + '"';
  bool is_other_molecule = false;
  // With kAnyDb neither molecule can be the wrong one, hence the empty list.
  for (const std::string& name : readdb_parse_db_names(molecule == kAnyDb ? "" : list)) {
    // A name is blamed only when files of the wanted molecule are missing and those of the other
    // one exist.
    if (has_files(name, is_protein) || !has_files(name, !is_protein)) continue;
    is_other_molecule = true;
    post_error("", SEV_WARNING, 0, 0,
               is_protein ? "%s holds nucleotides, but this search needs proteins"
                          : "%s holds proteins, but this search needs nucleotides",
               name.c_str());
  }
  if (is_other_molecule) return;
  // The quotes keep the blanks inside one name. The database is opened just to see whether it
  // works, and closed again at once.
  const auto opens_whole = [&] {
    return OwnedReadDB(readdb_new_ex2(whole.c_str(), molecule, 0, nullptr, nullptr)) != nullptr;
  };
  if (list.find(' ') != list.npos && opens_whole()) {
    post_error("", SEV_WARNING, 0, 0,
               "%s was taken for several names: for a database with a blank in its name write '%s'",
               names, whole.c_str());
  } else if (Qel_FileLength(names) > 0) {
    post_error("", SEV_WARNING, 0, 0,
               "%s is a file, but no database: seqdbmake makes one of FASTA files", names);
  }
}

}  // namespace quorl

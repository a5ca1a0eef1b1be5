// seqdbmake: makes a sequence database of FASTA or ASN.1 files, or an alias file for a part of a
// database.
#include <algorithm>
#include <string>
#include <vector>

#include "apps/seqdbmake/alias_modes.h"
#include "apps/seqdbmake/format_inputs.h"
#include "objects/entry.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "search_api/program_start.h"
#include "seqdb/db_search_path.h"
#include "seqdb/file_places.h"
#include "seqdb/kx_list_file.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // These letters must match those in kOptions, since the table is looked up by letter.
  kTitle = 't',
  kInput = 'i',
  kLogFile = 'l',
  kProtein = 'p',
  kParseIds = 'o',
  kAsn = 'a',
  kBinary = 'b',
  kSeqEntry = 'e',
  kBaseName = 'n',
  kVolumeSize = 'v',
  kSparse = 's',
  kVerbose = 'V',
  kAliasName = 'L',
  kKxFile = 'F',
  kBinaryKxFile = 'B',
  kTaxidFile = 'T',
};

// Each row holds the help text, the default if there is one, and near its end the letter and the
// kind of value. Text and file names are read back through strvalue, numbers and booleans through
// intvalue.
constexpr Arg kOptions[] = {
    {"Title for database file", nullptr, nullptr, nullptr, true, 't', kArgString},
    {"Input file(s) for formatting", nullptr, nullptr, nullptr, true, 'i', kArgFileIn},
    {"Logfile name:", "seqdbmake.log", nullptr, nullptr, true, 'l', kArgFileOut},
    {"Type of file\n         T - protein   \n         F - nucleotide", "T", nullptr, nullptr, true,
     'p', kArgBoolean},
    {"Parse options\n"
     "         T - True: Parse SeqId and create indexes.\n"
     "         F - False: Do not parse SeqId. Do not create indexes.\n",
     "F", nullptr, nullptr, true, 'o', kArgBoolean},
    {"Input file is database in ASN.1 format (otherwise FASTA is expected)\n"
     "         T - True, \n"
     "         F - False.\n",
     "F", nullptr, nullptr, true, 'a', kArgBoolean},
    {"ASN.1 database in binary mode\n         T - binary, \n         F - text mode.\n", "F",
     nullptr, nullptr, true, 'b', kArgBoolean},
    {"Input is a Seq-entry", "F", nullptr, nullptr, true, 'e', kArgBoolean},
    {"Base name for QUORL files", nullptr, nullptr, nullptr, true, 'n', kArgString},
    {"Database volume size in millions of letters", "4000", nullptr, nullptr, true, 'v',
     kArgInteger},
    {"Create indexes limited only to accessions - sparse", "F", nullptr, nullptr, true, 's',
     kArgBoolean},
    {"Verbose: check for non-unique string ids in the database", "F", nullptr, nullptr, true, 'V',
     kArgBoolean},
    {"Create an alias file with this name\n"
     "        use the kxfile arg (below) if set to calculate db size\n"
     "        use the QUORL db specified with -i (above)",
     nullptr, nullptr, nullptr, true, 'L', kArgFileOut},
    {"Kxfile (file containing list of kx's)", nullptr, nullptr, nullptr, true, 'F', kArgFileIn},
    {"Binary Kxfile produced from the Kxfile specified above", nullptr, nullptr, nullptr, true, 'B',
     kArgFileOut},
    {"Taxid file to set the taxonomy ids in ASN.1 deflines", nullptr, nullptr, nullptr, true, 'T',
     kArgFileIn},
};
ArgTable<kOptions> options_table;

// An option that wasn't given and has no default is null in the table; here it becomes an empty
// string, so callers test only for empty().
std::string text(decltype(options_table)::Letter option) {
  const char* value = options_table[option].strvalue;
  return value ? value : "";
}

// Several are separated by blanks, which one file's name may have, too.
std::vector<std::string> input_files(const std::string& names) {
  // The whole text is tried as one file first. "my seqs.fa" stays one name if that file exists,
  // and only otherwise is it split into "my" and "seqs.fa".
  if (Qel_FileLengthEx(names.c_str()) >= 0) return {names};
  return readdb_parse_db_names(names);
}

int16_t refuse(const char* reason) {
  post_error("seqdbmake", SEV_FATAL, 1, 0, "%s", reason);
  // Reached only if the fatal post returns; the caller then passes 1 on as the exit status.
  return 1;
}

// Why the options for alias files and kx lists don't go together, or null.
const char* conflict(const SDMOptions& options, const std::string& alias) {
  // Three combinations get through: none of the options, -F with -L, and -F with -B. The modes
  // chosen later rely on this, as they use the list file without looking whether it was given.
  const bool has_list = !options.kx_list_file.empty(), has_binary = !options.kx_list_binary.empty();
  if (has_list && alias.empty() && !has_binary) {
    return "The -F option must be used with either the -L or -B option\n";
  }
  if (!alias.empty() && has_binary) return "The -L and -B options may not be specified together";
  if (!alias.empty() && !has_list) {
    return "The -L option must be specified with the -F option\n";
  }
  if (has_binary && !has_list) {
    return "The -B option may not be specified without the -F option";
  }
  return nullptr;
}

int16_t make_binary_list(const SDMOptions& options) {
  const int32_t count =
      readdb_MakeKxFileBinary(options.kx_list_file.c_str(), options.kx_list_binary.c_str());
  // A negative count is a failure. An empty list isn't: it gets a warning and still ends with 0.
  if (count < 0) return 1;
  if (count == 0) {
    post_error("seqdbmake", SEV_WARNING, 0, 0, "%s holds no kx numbers",
               options.kx_list_file.c_str());
  }
  Qel_ErrLogPrintf("SUCCESS: Converted %d kx(s) to binary format on %s\n", count,
                   options.kx_list_binary.c_str());
  return 0;
}

}  // namespace

// Reads the arguments, gathers them into SDMOptions and then runs exactly one of three modes: a
// binary kx list, an alias for a kx list, or formatting. Checks that need only the arguments come
// first, so a refused command line has written no database.
int16_t Qel_Main() {
  if (!start_logged_program(with_version("seqdbmake"), options_table, options_table[kLogFile])) {
    return 1;
  }
  ErrSetLogLevel(SEV_WARNING);

  constexpr int32_t kMaxVolumeSize = 16000;
  const int32_t volume_size = options_table[kVolumeSize].intvalue;
  if (volume_size > kMaxVolumeSize) return refuse("Volume size may not exceed 16 gigabases.\n");
  const std::vector<std::string> inputs = input_files(text(kInput));
  // With several inputs no single file name can stand for the database. Each input name also
  // becomes an alias, which would collide with a base name equal to it.
  if (inputs.size() > 1) {
    if (text(kBaseName).empty()) {
      return refuse("Database base name must be provided with multiple input files\n");
    }
    // Both sides go through canonical_place, so that places are compared and not spellings.
    if (std::ranges::count(inputs, canonical_place(text(kBaseName)), canonical_place)) {
      return refuse("Database base name cannot have the same name as one of the input files\n");
    }
  }

  const std::string alias = text(kAliasName);
  SDMOptions wanted;
  wanted.title = text(kTitle);
  // Only the alias mode uses this first name as it stands; format_inputs sets the field anew for
  // every file.
  wanted.input = inputs.empty() ? "" : inputs.front();
  wanted.is_protein = options_table[kProtein].intvalue;
  wanted.parse_ids = options_table[kParseIds].intvalue;
  wanted.input_is_asn = options_table[kAsn].intvalue;
  wanted.asn_binary = options_table[kBinary].intvalue;
  wanted.input_is_seqentry = options_table[kSeqEntry].intvalue;
  wanted.base_name = text(kBaseName);
  wanted.alias_name = alias;
  // Widened before multiplying: the default of 4000 gives 4,000,000,000, more than 32 bits with a
  // sign can hold.
  wanted.bases_per_volume = int64_t{volume_size} * 1'000'000;
  wanted.sparse = options_table[kSparse].intvalue;
  wanted.check_non_unique = options_table[kVerbose].intvalue;
  wanted.kx_list_file = text(kKxFile);
  wanted.kx_list_binary = text(kBinaryKxFile);
  // From here on only the returned options count, as `wanted` has been moved from.
  std::optional<SDMOptions> options = SDMOptionsNew(std::move(wanted));
  if (!options) return 1;

  // Must precede the choice of mode: with both -B and -L given, the next line would otherwise make
  // the binary list and ignore the alias.
  if (const char* reason = conflict(*options, alias)) return refuse(reason);
  if (!options->kx_list_binary.empty()) return make_binary_list(*options);
  if (!alias.empty()) return make_kx_alias(*options, options->input, alias);
  // Only a warning: format_inputs still runs, and with an empty list it opens and closes a writer
  // without adding anything.
  if (inputs.empty()) {
    post_error("seqdbmake", SEV_WARNING, 0, 0, "-i names no file to make a database of");
  }
  // The taxid file may be null here, which format_inputs takes as none given.
  return format_inputs(*options, inputs, options_table[kTaxidFile].strvalue);
}

}  // namespace quorl

// domdbmake: makes a profile database of position-specific score matrices, one ASN.1 record a file.
#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "apps/domdbmake/database_files.h"
#include "apps/domdbmake/scoremat_profile.h"
#include "objects/residue_codes.h"
#include "objects/score_matrix.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/process_main.h"
#include "runtime/record.h"
#include "runtime/settings/arguments.h"
#include "search_api/program_start.h"
#include "seqdb/file_places.h"
#include "seqdb/mapped_file.h"
#include "seqdb/write/unfinished_files.h"
#include "seqdb/write/writer.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  // Lookups in options_table go by these letters, so a letter changed here must change in its row
  // of kOptions too.
  kTitle = 't',
  kInput = 'i',
  kLogFile = 'l',
  kParseIds = 'o',
  kVolumeSize = 'v',
  kBinary = 'b',
  kThreshold = 'f',
  kBaseName = 'n',
  kScale = 'S',
  kGapOpen = 'G',
  kGapExtend = 'E',
  kMatrix = 'U',
};

// Title and base name have no default and may be left out, which is why Qel_Main tests both for
// null.
constexpr Arg kOptions[] = {
    {"Title for database file", nullptr, nullptr, nullptr, true, 't', kArgString},
    {"Input file containing list of ASN.1 Scoremat filenames", nullptr, nullptr, nullptr, false,
     'i', kArgFileIn},
    {"Logfile name", "domdbmake.log", nullptr, nullptr, true, 'l', kArgFileOut},
    {"Create index files for database", "F", nullptr, nullptr, true, 'o', kArgBoolean},
    {"Database volume size in millions of letters", "0", "0", nullptr, true, 'v', kArgInteger},
    {"Scoremat files are binary", "F", nullptr, nullptr, true, 'b', kArgBoolean},
    {"Threshold for extending hits for RPS database", "11.0", nullptr, nullptr, true, 'f',
     kArgReal},
    {"Base name of output database (same as input file if not specified)", nullptr, nullptr,
     nullptr, true, 'n', kArgString},
    {"For scoremats that contain only residue frequencies, the scaling factor to apply when "
     "creating PSSMs",
     "100.0", nullptr, nullptr, true, 'S', kArgReal},
    {"The gap opening penalty (if not present in the scoremat)", "11", nullptr, nullptr, true, 'G',
     kArgInteger},
    {"The gap extension penalty (if not present in the scoremat)", "1", nullptr, nullptr, true, 'E',
     kArgInteger},
    {"Underlying score matrix (if not present in the scoremat)", "BLOSUM62", nullptr, nullptr, true,
     'U', kArgString},
};
ArgTable<kOptions> options_table;

// The program's exit status. kFailed covers a failed start, refused options and profile files that
// can't be created.
enum ExitStatus : int16_t {
  kDone = 0,
  kFailed = 1,
  kNoWriter = 2,
  kNoList = 3,
  kNotClosed = 4,
  kIncomplete = 5,  // a profile could not be added, or not all could be written
};

// The lines of a file, with a name each.
std::optional<std::vector<std::string>> read_list(const char* path) {
  const OwnedFile file(Qel_FileOpen(path, "r"));
  const auto content = file ? read_stream(file.get()) : nullptr;
  if (!content) return std::nullopt;
  std::vector<std::string> names;
  // take_line shortens `text` by the line it returns, which ends the loop.
  for (std::string_view text = without_utf8_mark(*content); !text.empty();) {
    // Lists with CR LF line ends work too: "a.smp\r" becomes "a.smp".
    std::erase(names.emplace_back(take_line(text)), '\r');
  }
  return names;
}

// Returns false so that add_file can post and leave in one statement.
bool report(const char* problem, const std::string& file) {
  post_error("domdbmake", SEV_ERROR, 0, 0, "%s file '%s'", problem, file.c_str());
  return false;
}

// Adds the profile of a file and its sequence. False after a message.
bool add_file(const std::string& path, const ScorematDefaults& defaults, SDMWriter* sequences,
              ProfileDatabaseFiles* profiles) {
  const Owned<AsnIo, AsnIoClose> in(
      AsnIoOpen(path.c_str(), options_table[kBinary].intvalue ? "rb" : "r"));
  if (!in) {
    post_error("domdbmake", SEV_ERROR, 0, 0, "file '%s' not found", path.c_str());
    return false;
  }
  // Filled while the record is read; make_profile needs both, as the scores or frequencies are
  // taken from here.
  PssmNumbers numbers;
  const Owned<PssmWithParameters, PssmWithParametersFree> record(
      read_matrix_record(in.get(), &numbers));
  // make_profile follows the matrix and its query without a test for null, so these checks have to
  // come before it.
  if (!record) return report("no data found in", path);
  if (!record->pssm) return report("no score matrix in", path);
  const Bioseq* query = query_of(*record->pssm);
  if (!query || !query->seq_data || query->seq_data_type == SEQCODE_GAP) {
    return report("no Bioseq data in", path);
  }

  // Every entry of the sequence database needs its profile.
  const std::optional<ScorematProfile> profile = make_profile(*record, numbers, defaults);
  // Whatever can refuse the profile runs before the sequence is added, because a sequence without
  // its profile would shift the pairing of the two by position.
  if (!profile || !profiles->accepts(*profile)) return report("RPS update failed for", path);
  if (SDMAddBioseq(sequences, query) != kSdmAdded) return report("DB update failed for", path);
  // Comes last, as adding the sequence can still fail, while this step reports nothing.
  profiles->add(*profile);
  return true;
}

// Any part of a database of domains.
bool is_there(const std::string& database) {
  // One ending with a file that isn't empty is enough; a file of length 0 doesn't count.
  return std::ranges::any_of(std::array{".pal", ".pin", ".rps"}, [&](const char* ending) {
    return database_file_length(database + ending) > 0;
  });
}

}  // namespace

int16_t Qel_Main() {
  if (!start_logged_program(with_version("domdbmake"), options_table, options_table[kLogFile])) {
    return kFailed;
  }

  const char* const list = options_table[kInput].strvalue;
  const char* const base_name = options_table[kBaseName].strvalue;
  const std::optional<std::vector<std::string>> files = read_list(list);
  if (!files) {
    post_error("domdbmake", SEV_ERROR, 0, 0, "Could not open %s\n", list);
    return kNoList;
  }
  if (files->empty()) {
    post_error("domdbmake", SEV_ERROR, 0, 0, "%s names no scoremat files", list);
    return kIncomplete;
  }

  SDMOptions wanted;
  // Without -n the path of the list itself serves as the base name.
  wanted.input = base_name ? base_name : list;
  if (const char* title = options_table[kTitle].strvalue) wanted.title = title;
  wanted.parse_ids = options_table[kParseIds].intvalue;
  // Widened before the product: 3000 million letters would not fit into 32 bits. The default 0
  // stays 0.
  wanted.bases_per_volume = int64_t{options_table[kVolumeSize].intvalue} * 1'000'000;
  // Copied now because `wanted` is moved from in the next statement.
  const std::string base = wanted.input;
  std::optional<SDMOptions> options = SDMOptionsNew(std::move(wanted));
  if (!options) return kFailed;
  OwnedSDMWriter sequences = SeqdbmakeInit(&*options);
  if (!sequences) return kNoWriter;

  // The matrix has two uses: it stands in for records that name none, and it is the matrix of the
  // database. A record that names another one is therefore refused by accepts.
  const ScorematDefaults defaults{.matrix = options_table[kMatrix].strvalue,
                                  .gap_open = options_table[kGapOpen].intvalue,
                                  .gap_extend = options_table[kGapExtend].intvalue,
                                  .scale = options_table[kScale].floatvalue};
  // Declared after the writer and so destroyed before it: on an early return the profile files are
  // closed first.
  ProfileDatabaseFiles profiles;
  // The number of listed files goes in as the profile count, before it is known whether all of
  // them can be added.
  if (!profiles.RPS_DbInfoInit(SDMWriterFiles(sequences.get()).path_of(base),
                               static_cast<int32_t>(files->size()), defaults.matrix,
                               options_table[kThreshold].floatvalue)) {
    return kFailed;
  }
  bool complete = true;
  // The first file that fails ends the loop; later ones are not tried.
  for (size_t k = 0; complete && k < files->size(); ++k) {
    complete = add_file((*files)[k], defaults, sequences.get(), &profiles);
  }
  // Runs after a failed add too, so that the profiles taken so far are finished. If it fails,
  // SeqdbmakeClose is not reached.
  if (!profiles.RPS_DbClose()) return kIncomplete;
  // What was added before a failure stays, but not in place of an earlier database. Searches refuse
  // it as incomplete.
  if (!complete && is_there(base)) return kIncomplete;
  // Closing takes the writer over. A partial database that gets this far is closed as well, and
  // the status then still tells that it is incomplete.
  if (SeqdbmakeClose(std::move(sequences)) != 0) return kNotClosed;
  return complete ? kDone : kIncomplete;
}

}  // namespace quorl

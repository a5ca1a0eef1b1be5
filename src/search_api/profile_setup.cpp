/*
 * Joins the files, parameters and sequences of a profile database into one description, and ends
 * the program when they don't fit together. The order matters: the two files are viewed as words
 * first, then the parameters are applied, which need a count from the profile file, and last the
 * sequences are compared with the profiles. Separate helpers adapt search options to the profiles,
 * build a score matrix from a checkpoint and find the directory of a matrix file.
 */
#include "search_api/profile_setup.h"

#include <cstdint>
#include <cstdlib>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/settings/config_values.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/profile_parameters.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/profile_file.h"
#include "search_core/pssm/pssm.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/score_table.h"
#include "seqdb/mapped_file.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr uint32_t kProfileFormats[] = {7702, 7703};

[[noreturn]] void stop(const char* text) {
  post_error("SearchAPI", SEV_FATAL, 1, 0, "%s", text);
  exit(1);  // also when the program survives fatal messages
}

// Why a file can't be used.
struct FileMessages {
  const char *missing, *foreign, *damaged;
};
constexpr FileMessages kLookupMessages = {
    "Cannot map RPS QUORL lookup file",
    "RPS QUORL lookup file was created on an incompatible platform",
    "RPS QUORL lookup file is corrupt"};
constexpr FileMessages kProfileMessages = {
    "Cannot map RPS QUORL profile file",
    "RPS QUORL profile file was created on an incompatible platform",
    "RPS QUORL profile file is corrupt"};
constexpr char kOlderForeign[] =
    "RPSInit: database formated on opposite big/little endian architecture. Sorry.";
constexpr FileMessages kOlderLookupMessages = {"RPSInit: mmap of lookup failed", kOlderForeign,
                                               "RPSInit: invalid lookup file"};
constexpr FileMessages kOlderProfileMessages = {"RPSInit: mmap of matrix failed", kOlderForeign,
                                                "RPSInit: invalid matrix memmap file"};

// The 32-bit words of a file, of a format that this machine can read.
std::span<const int32_t> words_of(const MFILE& file, const FileMessages& messages) {
  // Two words are the least that is accepted, because set_parameters later reads the second one of
  // the profile file. An empty file therefore counts as missing, not as damaged.
  if (file.bytes.size() < 8) stop(messages.missing);
  uint32_t format;
  memcpy(&format, file.bytes.data(), sizeof format);
  for (uint32_t known : kProfileFormats) {
    if (format == known) {
      // Bytes after the last full word are left out: 103 bytes give 25 words.
      return {reinterpret_cast<const int32_t*>(file.bytes.data()), file.bytes.size() / 4};
    }
    // A known format with its bytes reversed comes from a machine of the other byte order, which
    // gets its own message.
    if (__builtin_bswap32(format) == known) stop(messages.foreign);
  }
  stop(messages.damaged);
}

bool has_content(const std::string& path) { return Qel_FileLength(path.c_str()) > 0; }

// Each profile needs its sequence, with a letter for each row but the last.
void check_sequences(const ReadDBFILE* sequences, const QuorlProfileDbInfo& info) {
  ProfileFileView profiles;
  if (!read_profile_file(info, &profiles)) stop("RPS QUORL profile file is corrupt");
  bool fit = readdb_get_num_entries_total(sequences) == profiles.profile_count();
  for (int32_t i = 0; fit && i < profiles.profile_count(); ++i) {
    // There is one start more than there are profiles. Starts of 0, 101 and 251 mean 101 and 150
    // rows, so the sequences must have 100 and 149 letters.
    const int32_t rows = profiles.starts[size_t(i) + 1] - profiles.starts[size_t(i)];
    fit = readdb_get_sequence_length(sequences, i) == rows - 1;
  }
  if (!fit) stop("The sequences of the RPS QUORL database are not those of its profiles");
}

}  // namespace

// Keeps the description together with what it points into: the matrix name and the opened files.
// The shared pointer holds those files for as long as this object lives.
struct ProfileDatabase::Files {
  std::shared_ptr<const ProfileFiles> opened;
  std::string matrix;
  std::vector<double> karlin_k;
  QuorlProfileDbInfo info{};

  // Needs info.profile_file to be set already, and is meant for one call per object, since the K
  // values are appended.
  void set_parameters(const ProfileParameters& parameters) {
    matrix = parameters.matrix;
    info.matrix = matrix.c_str();
    info.gap_open = parameters.gap_open;
    info.gap_extend = parameters.gap_extend;
    info.scale_factor = parameters.scale_factor;
    // A negative count becomes a huge unsigned one and fails the next test. Surplus parameters are
    // accepted and ignored.
    const auto profiles_stated = static_cast<uint32_t>(info.profile_file[1]);
    if (parameters.profiles.size() < profiles_stated) stop("Missing Karlin parameters");
    // Written as a negation so that NaN, for which both comparisons are false, is refused as well.
    if (!(parameters.scale_factor >= 1 && parameters.scale_factor <= kScoreMax)) {
      stop("The scores of an RPS QUORL database must be scaled by 1 or more");
    }
    for (uint32_t i = 0; i < profiles_stated; ++i) karlin_k.push_back(parameters.profiles[i].K);
    info.karlin_k = karlin_k;
  }
};

ProfileDatabase::ProfileDatabase(const ReadDBFILE* sequences, const ProfileParameters* usual)
    : files_(std::make_unique<Files>()) {
  files_->opened = sequences->profiles;
  const auto& [words, rows, parameters] = *files_->opened;
  // Only explains what follows: words_of ends the program for the same empty file.
  if (words.bytes.empty()) {
    post_error("SearchAPI", SEV_WARNING, 0, 0,
               "%s holds sequences, but no domains: domdbmake makes databases of them",
               readdb_get_full_filename(sequences).c_str());
  }
  files_->info.lookup_file = words_of(words, usual ? kOlderLookupMessages : kLookupMessages);
  files_->info.profile_file = words_of(rows, usual ? kOlderProfileMessages : kProfileMessages);
  files_->info.lookup_parts = words.parts.get();
  files_->info.profile_parts = rows.parts.get();
  // Parameters that came with the database win over those of the caller.
  if (!parameters.bytes.empty()) {
    std::istringstream text{std::string(as_text(parameters.bytes))};
    files_->set_parameters(read_profile_parameters(text));
  } else if (usual) {
    files_->set_parameters(*usual);
  } else {
    stop("Cannot open RPS QUORL parameters file");
  }
  check_sequences(sequences, files_->info);
}

ProfileDatabase::~ProfileDatabase() = default;

const QuorlProfileDbInfo& ProfileDatabase::info() const { return files_->info; }

// The copy gets its own scoring options, so that those of the given options keep their matrix and
// costs. Whatever else the options point to stays shared, which is why the destructor frees the
// scoring part alone.
ProfileOptions::ProfileOptions(const SQuorlOptions& given, const QuorlProfileDbInfo& profiles)
    : options_(std::make_unique<SQuorlOptions>(given)) {
  QuorlScoringOptions* scoring = nullptr;
  QuorlScoringOptionsDup(&scoring, given.score_options);
  QuorlScoringOptionsSetMatrix(scoring, profiles.matrix);
  scoring->gap_open = profiles.gap_open;
  scoring->gap_extend = profiles.gap_extend;
  options_->score_options = scoring;
}

ProfileOptions::~ProfileOptions() { QuorlScoringOptionsFree(options_->score_options); }

// The matrix moves into sbp->pssm only after the frequencies were read and the scores computed.
// When either step fails, its status is returned and that assignment never happens.
int16_t set_up_checkpoint_matrix(QuorlScoreBlk* sbp, const QuorlSequenceBlk* query,
                                 const Quorl_PsiCheckpointLoc* checkpoint,
                                 Quorl_Message** messages) {
  SPsiQuorlScoreMatrix matrix(query->length);
  int32_t status = Quorl_PosReadCheckpoint(matrix.freq_ratios, query->length, query->sequence,
                                           checkpoint, messages);
  if (status != 0) return int16_t(status);
  matrix.kbp = sbp->kbp_gap_std[0];
  PSIMatrix computed;
  status = PSICreatePssmFromFrequencyRatios(query->sequence, uint32_t(query->length), sbp,
                                            matrix.freq_ratios, 1.0, &computed);
  if (status != 0) return int16_t(status);
  matrix.pssm = std::move(computed.pssm);
  sbp->pssm = std::move(matrix);
  return 0;
}

char* s_QuorlFindMatrixPath(const char* matrix, bool is_protein) {
  if (!matrix) return nullptr;
  std::vector<std::string> directories = {"./", "./data/"};
  char configured[1024];
  if (Qel_FindPath("zorv", "zorv", "data", configured, sizeof configured)) {
    directories.push_back(configured);
    // For a nucleotide matrix and a configured path of "/x/", the order is "./", "./data/", "/x/",
    // "/x/nt/". The parts are joined without a separator, so each directory has to end with "/".
    directories.push_back(std::string(configured) + (is_protein ? "aa/" : "nt/"));
  }
  for (const std::string& directory : directories) {
    // The first match wins; an empty file is passed over and the next directory tried.
    if (has_content(directory + matrix)) return core_text(directory.c_str());
  }
  return nullptr;
}

}  // namespace quorl

#include "search_api/profile_setup.h"

#include <cstdlib>
#include <span>
#include <string>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/mapped_file.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/profile_parameters.h"
#include "search_api/search_messages.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/pssm/pssm.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

constexpr uint32_t kProfileFormats[] = {7702, 7703};

[[noreturn]] void stop(const char* text) {
  post_error("SearchAPI", SEV_FATAL, 1, 0, "%s", text);
  exit(1);  // also when the program survives fatal messages
}

using OwnedMap = Owned<MemMap, Qel_MemMapFini>;

// A mapped file of 32-bit words, of a format that this machine can read.
OwnedMap map_words(const std::string& path, const std::string& kind) {
  OwnedMap map(Qel_MemMapInit(path.c_str()));
  if (!map || map->file_size < 8) stop(("Cannot map RPS QUORL " + kind + " file").c_str());
  uint32_t format;
  memcpy(&format, map->map_start, sizeof format);
  for (uint32_t known : kProfileFormats) {
    if (format == known) return map;
    if (__builtin_bswap32(format) == known) {
      stop(("RPS QUORL " + kind + " file was created on an incompatible platform").c_str());
    }
  }
  stop(("RPS QUORL " + kind + " file is corrupt").c_str());
}

std::span<const int32_t> words_of(const OwnedMap& map) {
  return {reinterpret_cast<const int32_t*>(map->map_start), size_t(map->file_size) / 4};
}

bool has_content(const std::string& path) { return Qel_FileLength(path.c_str()) > 0; }

}  // namespace

struct ProfileSearch::Files {
  OwnedMap lookup, profiles;
  std::string matrix;
  std::vector<double> karlin_k;
  QuorlProfileDbInfo info{};
  // The caller's options, but for the costs and the matrix that the profiles were made with.
  SQuorlOptions options;
  QuorlScoringOptions* score_options = nullptr;

  ~Files() { QuorlScoringOptionsFree(score_options); }

  void read_parameters(const std::string& path) {
    if (!has_content(path)) stop("Cannot open RPS QUORL parameters file");
    const ProfileParameters parameters = read_profile_parameters(path);
    matrix = parameters.matrix;
    info.gap_open = parameters.gap_open;
    info.gap_extend = parameters.gap_extend;
    info.scale_factor = parameters.scale_factor;
    const auto profiles_stated = static_cast<uint32_t>(info.profile_file[1]);
    if (parameters.profiles.size() < profiles_stated) stop("Missing Karlin parameters");
    for (uint32_t i = 0; i < profiles_stated; ++i) karlin_k.push_back(parameters.profiles[i].K);
  }
};

ProfileSearch::ProfileSearch() = default;
ProfileSearch::~ProfileSearch() = default;

int16_t ProfileSearch::open(const QuorlSeqSrc* source, const SQuorlOptions* options,
                            Quorl_SummaryReturn* summary) {
  const char* name = QuorlSeqSrcGetName(source);
  if (!name) {
    SQuorlMessageWrite(&summary->error, SEV_WARNING, "RPS QUORL database setup failed", nullptr,
                       options->believe_query);
    return -1;
  }
  const std::string base = name;
  files_ = std::make_unique<Files>();
  files_->lookup = map_words(base + ".loo", "lookup");
  files_->profiles = map_words(base + ".rps", "profile");
  files_->info.lookup_file = words_of(files_->lookup);
  files_->info.profile_file = words_of(files_->profiles);
  files_->read_parameters(base + ".aux");
  files_->info.matrix = files_->matrix.c_str();
  files_->info.karlin_k = files_->karlin_k;

  QuorlScoringOptionsDup(&files_->score_options, options->score_options);
  QuorlScoringOptionsSetMatrix(files_->score_options, files_->matrix.c_str());
  files_->score_options->gap_open = files_->info.gap_open;
  files_->score_options->gap_extend = files_->info.gap_extend;
  files_->options = *options;
  files_->options.score_options = files_->score_options;
  return 0;
}

const SQuorlOptions* ProfileSearch::options() const { return &files_->options; }
const QuorlProfileDbInfo* ProfileSearch::info() const { return files_ ? &files_->info : nullptr; }
double ProfileSearch::scale_factor() const { return files_ ? files_->info.scale_factor : 1.0; }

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
    directories.push_back(std::string(configured) + (is_protein ? "aa/" : "nt/"));
  }
  for (const std::string& directory : directories) {
    if (has_content(directory + matrix)) return core_text(directory.c_str());
  }
  return nullptr;
}

}  // namespace quorl

#include "apps/profscan/library_scan.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "legacy_engine/profile_library/profile_database.h"
#include "legacy_engine/profile_library/profile_hits.h"
#include "objects/alignment.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/files/files.h"
#include "runtime/files/mapped_file.h"
#include "runtime/math/special_functions.h"
#include "runtime/record.h"
#include "search_core/composition/best_score.h"
#include "search_core/composition/local_score.h"
#include "search_core/stats/profile_rescale.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr int32_t kColumns = letters_of(ProfileFormat::kOlder);
constexpr int32_t kNoDecline = 32768;  // more than any stretch of pairs costs
constexpr size_t kBesides = 1024;      // bytes before the rows of a matrix file, without the letters

// Reads small files, of which a library has thousands, mostly with one call for each.
class SmallFiles {
 public:
  enum Part { kStart, kWhole };
  // The first bytes, or all, of which there may be more. The text stays until the next call.
  std::string_view read(const std::string& path, Part part, size_t size,
                        const std::string& problem) {
    const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) stop_with(problem + path + "\n");
    size_t end = 0;
    do {
      if (text_.size() < end + size) text_.resize(end + size);
      const ssize_t count = ::read(file, text_.data() + end, size);
      end += static_cast<size_t>(std::max<ssize_t>(count, 0));
      if (count < static_cast<ssize_t>(size)) break;
    } while (part == kWhole);
    ::close(file);
    return std::string_view(text_).substr(0, end);
  }

 private:
  std::string text_;
};

// The number of letters that the lines behind the title begin with. What follows another character
// does not count, as in the programs that made the profile.
int32_t count_letters(std::string_view text) {
  int32_t count = 0;
  while ((text = text.substr(std::min(text.find('\n'), text.size()))).size() > 1) {
    text.remove_prefix(1);
    const auto end = std::ranges::find_if_not(
        text, [](char c) { return std::isalpha(static_cast<unsigned char>(c)); });
    count += static_cast<int32_t>(end - text.begin());
  }
  return count;
}

// Loads a profile's sequence, which gets its title as identifier. The record stays loaded for the
// report.
Owned<SeqId, SeqIdFree> load_sequence(const std::string& path) {
  std::FILE* file = open_or_stop(path, "r", "profiles: Unable to open sequence file ");
  std::string title;
  for (int c; (c = std::getc(file)) != EOF && c != '\n';) title += static_cast<char>(c);
  const Owned<SeqEntry, SeqEntryFree> entry(FastaToSeqEntry(file, false));
  Qel_FileClose(file);
  Bioseq* protein = nullptr;
  if (entry) FindProt(entry.get(), &protein, 0, 0);
  if (!protein) stop_with("Unable to obtain bioseq\n");
  Bioseq* profile = BioseqNew();
  profile->mol = protein->mol;
  profile->repr = protein->repr;
  profile->length = protein->length;
  profile->seq_data_type = protein->seq_data_type;
  profile->seq_data = std::exchange(protein->seq_data, nullptr);
  profile->id = local_id_make(title.empty() ? "" : title.c_str() + 1);
  SeqMgrAddToBioseqIndex(profile);
  return Owned<SeqId, SeqIdFree>(SeqIdDup(profile->id));
}

// The matrices of all profiles, one behind the other.
class Matrices {
 public:
  Matrices(const std::string& path, const ProfileParameters& library)
      : map_(Qel_MemMapInit(path.c_str())) {
    if (!map_) stop_with("profiles: Unable to open file with all matrices " + path + "\n");
    int64_t rows = 0;
    for (const ProfileParameters::Profile& profile : library.profiles) rows += profile.length;
    const int64_t row_size = kColumns * int64_t{sizeof(int32_t)};
    if (rows * row_size != map_->file_size) {
      stop_with("profiles: The file with all matrices " + path +
                " does not have the matrices of the library\n");
    }
    // All of it will be read, and to take it page by page costs more than the scan.
    ::madvise(const_cast<char*>(map_->map_start), static_cast<size_t>(map_->file_size),
              MADV_POPULATE_READ);
  }
  ScoreRows from(int64_t row) const {
    return ScoreRows(reinterpret_cast<const int32_t*>(map_->map_start), kColumns)
        .from(static_cast<size_t>(row));
  }

 private:
  Owned<MemMap, Qel_MemMapFini> map_;
};

// One profile of the library while it is scanned.
struct Profile {
  int32_t number;
  int32_t length;
  ScoreRows rows;
  Quorl_KarlinBlk statistics;  // at the library's scale
  std::string sequence_path;
};

class Scanner {
 public:
  Scanner(const LibraryScan& scan, ScanDemographics* demographics)
      : scan_(scan), demographics_(*demographics) {
    const double scale = scan.library.scale_factor;
    align_.gap_open = Qel_Nint(scan.gap_open * scale);
    align_.gap_extend = Qel_Nint(scan.gap_extend * scale);
    align_.decline_align = kNoDecline;
    scorer_.emplace(scan.query, align_.gap_open, align_.gap_extend);
    // The aligner may look at the letters around the query.
    letters_.assign(scan.query.size() + 2, 0);
    std::ranges::copy(scan.query, letters_.begin() + 1);
  }

  void scan(const Profile& profile);
  std::vector<ProfileHit> take_hits() { return std::move(hits_); }

 private:
  const uint8_t* query() const { return letters_.data() + 1; }
  int32_t query_length() const { return static_cast<int32_t>(scan_.query.size()); }
  LocalAlignmentProblem problem(const Profile& profile, const ScoreRows& rows) const {
    return {nullptr, profile.length,  query(),         query_length(),
            rows,    /*by position*/ true, align_.gap_open, align_.gap_extend};
  }
  double evalue(const Profile& profile, int32_t score) const {
    return scoreToEvalue(demographics_.search_space, score, profile.statistics);
  }
  // Of the profile as the library has it. Before anything is found a faster way is open.
  int32_t stored_score(const Profile& profile, bool is_first) {
    if (is_first) return scorer_->best_score(profile.rows, profile.length);
    return Quorl_SmithWatermanScoreOnly(problem(profile, profile.rows), found_, &workspace_).score;
  }

  // How the profile's scores must be stretched to mean the same for this query.
  struct Fit {
    double ratio;
    bool raises;  // the profile is less specific than its matrix
  };
  Fit fit(const Profile& profile) const;
  XDropExtent align(const Profile& profile, const ScoreRows& rows, const LocalScore& start,
                    const LocalScore& end);

  const LibraryScan& scan_;
  ScanDemographics& demographics_;
  GapAlignBlk align_;
  std::vector<uint8_t> letters_;
  std::vector<int32_t> operations_;
  Quorl_ForbiddenRanges found_;  // stretches of the query by position of the profile
  LocalScoreWorkspace workspace_;
  std::optional<ProfileScorer> scorer_;
  std::vector<ProfileHit> hits_;
};

Scanner::Fit Scanner::fit(const Profile& profile) const {
  const double reference =
      RPSfindUngappedLambda(scan_.library.matrix.c_str()) / scan_.library.scale_factor;
  const double lambda =
      find_profile_lambda(profile.rows, profile.length, query(), query_length(), reference);
  return {lambda / reference, lambda > reference};
}

// The alignment between two ends, with an X-drop that grows until the score is reached.
XDropExtent Scanner::align(const Profile& profile, const ScoreRows& rows, const LocalScore& start,
                           const LocalScore& end) {
  align_.scores = PairScores::of_positions(rows);
  align_.x_dropoff =
      static_cast<int32_t>(scan_.initial_xdrop * M_LN2 / profile.statistics.Lambda);
  for (;;) {
    operations_.clear();
    ++demographics_.align_calls;
    const XDropExtent found = SEMI_G_ALIGN(
        nullptr, query() + start.subject_position - 1, end.query_position - start.query_position + 1,
        end.subject_position - start.subject_position + 1, &operations_, &align_,
        start.query_position - 1, false);
    const bool is_largest = align_.x_dropoff > std::numeric_limits<int32_t>::max() / 4;
    if (found.score >= end.score || is_largest) return found;
    align_.x_dropoff = std::max(2 * align_.x_dropoff, 1);
  }
}

// Finds alignments, each without the pairs of those before, until one is not significant.
void Scanner::scan(const Profile& profile) {
  std::optional<Fit> fit;
  std::optional<SQuorlScoreMatrix> fitted_rows;
  std::optional<std::pair<double, int32_t>> first;  // e-value and score
  Owned<SeqId, SeqIdFree> id;
  found_.clear();
  for (;;) {
    const int32_t stored = stored_score(profile, !first);
    if (!(evalue(profile, stored) < 5 * scan_.expect_value)) return;
    if (!fit) fit = this->fit(profile);
    if (!(fit->ratio > 0)) return;
    const double estimate =
        estimateEvalue(demographics_.search_space, stored, fit->ratio, profile.statistics);
    if (!(estimate < 1.1 * scan_.expect_value || fit->raises)) return;

    if (!fitted_rows) fitted_rows = scale_profile(profile.rows, profile.length, fit->ratio);
    const LocalAlignmentProblem fitted = problem(profile, *fitted_rows);
    const LocalScore end = Quorl_SmithWatermanScoreOnly(fitted, found_, &workspace_);
    const double evalue = this->evalue(profile, end.score);
    if (!(evalue < scan_.expect_value) || end.score <= 0) return;
    if (!first) ++demographics_.profiles_better;
    const LocalScore start = Quorl_SmithWatermanFindStart(fitted, end, found_, &workspace_);
    const XDropExtent found = align(profile, *fitted_rows, start, end);
    if (found.first <= 0 || found.second <= 0) return;

    const double scale = scan_.library.scale_factor;
    const int32_t score = Qel_Nint(found.score / scale);
    if (!first) {
      first = {evalue, score};
      id = load_sequence(profile.sequence_path);
    }
    for (int32_t& operation : operations_) {  // the query comes first in the report
      if (operation != kDeclinedPair) operation = -operation;
    }
    hits_.push_back({.profile_start = start.query_position,
                     .profile_end = start.query_position + found.first,
                     .query_start = start.subject_position,
                     .query_end = start.subject_position + found.second,
                     .script = operations_,
                     .first_score = first->second,
                     .score = score,
                     .first_evalue = first->first,
                     .evalue = evalue,
                     .lambda = profile.statistics.Lambda * scale,
                     .log_k = profile.statistics.logK,
                     .profile_id = Owned<SeqId, SeqIdFree>(SeqIdDup(id.get())),
                     .profile_number = profile.number});
    const ProfileHit& hit = hits_.back();
    found_.push(hit.profile_start, hit.profile_end, hit.query_start, hit.query_end - 1);
  }
}

SeqAlign* convertSWalignsToSeqAligns(const std::vector<ProfileHit>& hits, const SeqId* query_id) {
  SeqAlign* first = nullptr;
  SeqAlign** next = &first;
  for (const ProfileHit& hit : hits) {
    const auto block = TracebackToGapXEditBlock(
        hit.query_end - hit.query_start, hit.profile_end - hit.profile_start, hit.script,
        hit.query_start, hit.profile_start);
    *next = GapXEditBlockToSeqAlign(block.get(), hit.profile_id.get(), query_id);
    (*next)->score = addScoresToSeqAlign(hit.score, hit.evalue, hit.lambda, hit.log_k);
    next = &(*next)->next;
  }
  return first;
}

std::vector<std::string> read_names(const std::string& path, const std::string& problem) {
  std::FILE* file = open_or_stop(path, "r", problem);
  std::vector<std::string> names = read_name_list(file);
  Qel_FileClose(file);
  return names;
}

}  // namespace

SeqAlign* findMatchingProfiles(const LibraryScan& scan, ScanDemographics* demographics) {
  const std::vector<std::string> matrix_files =
      read_names(scan.names.mn, "profiles: Unable to open file with all matrices ");
  const std::vector<std::string> sequences =
      read_names(scan.names.sn, "profiles: Unable to open file with all sequences ");
  const size_t count = countProfiles("profscan", sequences, matrix_files);
  if (scan.library.profiles.size() != count) {
    stop_with("profiles: Auxiliary file " + scan.names.aux + " is not that of the library\n");
  }
  demographics->profiles_tested = static_cast<int32_t>(count);
  if (count == 0 || demographics->search_space <= 0) return nullptr;

  const Matrices matrices(scan.names.mat, scan.library);
  Scanner scanner(scan, demographics);
  SmallFiles files;
  int64_t first_row = 0;
  const size_t tick_step = count / 50;
  size_t next_tick = tick_step;
  for (size_t k = 0; k < count; ++k) {
    if (k > next_tick) {
      if (scan.tick) scan.tick(0, 0);
      next_tick = k + tick_step;
    }
    const std::string sequence_path = scan.names.directory + sequences[k];
    const std::string matrix_path = scan.names.directory + matrix_files[k];
    const auto length_in_library = static_cast<size_t>(scan.library.profiles[k].length);
    const int32_t length = count_letters(
        files.read(sequence_path, SmallFiles::kWhole, 2 * length_in_library + kBesides,
                   "profiles: Unable to open sequence file "));
    LibraryProfile profile;
    if (!parse_library_profile(
            files.read(matrix_path, SmallFiles::kStart, length_in_library + kBesides,
                       "profiles: Unable to open matrix file "),
            false, &profile)) {
      stop_with("profiles: Matrix file " + matrix_path + " is damaged\n");
    }
    const auto stated = static_cast<int32_t>(profile.query.size());
    if (stated != length || stated != scan.library.profiles[k].length) {
      stop_with("profile: for file " + sequence_path + " length in sequence file is " +
                std::to_string(length) + ", length in matrix file is " + std::to_string(stated) +
                ", probably due to a blank in sequence file\n");
    }
    profile.own.K *= 1.2;
    profile.own.logK = std::log(profile.own.K);
    scanner.scan({static_cast<int32_t>(k), length, matrices.from(first_row), profile.own,
                  sequence_path});
    first_row += length;
  }

  std::vector<ProfileHit> hits = scanner.take_hits();
  pro_quicksort_hits(&hits);
  return convertSWalignsToSeqAligns(hits, scan.query_id);
}

}  // namespace quorl

#include "apps/profscan/library_scan.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "apps/profscan/library_reader.h"
#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "legacy_engine/profile_library/profile_hits.h"
#include "objects/alignment.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/files/files.h"
#include "runtime/math/special_functions.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/composition/best_score.h"
#include "search_core/composition/local_score.h"
#include "search_core/engine/memory.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/profile_lambda.h"
#include "search_core/stats/profile_rescale.h"
#include "search_core/stats/valid_scores.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr int32_t kNoDecline = 32768;  // more than any stretch of pairs costs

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

// One profile of the library while it is scanned.
struct Profile {
  int32_t number;
  int32_t length;
  ScoreRows rows;
  Quorl_KarlinBlk statistics;  // at the library's scale
};

// What a profile has in common with the query.
struct Findings {
  std::vector<ProfileHit> hits;  // without identifiers
  int32_t align_calls = 0;
};

// Costs at the library's scale. No alignment pays the highest one.
int32_t scaled(const LibraryScan& scan, int32_t cost) {
  constexpr double kHighest = 1 << 28;
  return Qel_Nint(std::min(cost * scan.library.scale_factor, kHighest));
}

// The limit for scores that are yet to be fitted to the query, which may raise them; never looser
// than the usual one.
double preliminary_evalue(const LibraryScan& scan) {
  constexpr double kMostGain = 1000, kUsual = 10;
  return std::max(scan.expect_value, std::min(kMostGain * scan.expect_value, kUsual));
}

// Finds the alignments with one profile after another. Each thread has its own.
class Aligner {
 public:
  Aligner(const LibraryScan& scan, double search_space) : scan_(scan), search_space_(search_space) {
    align_.gap_open = scaled(scan, scan.gap_open);
    align_.gap_extend = scaled(scan, scan.gap_extend);
    align_.decline_align = kNoDecline;
    // The aligner may look at the letters around the query.
    letters_.assign(scan.query.size() + 2, 0);
    std::ranges::copy(scan.query, letters_.begin() + 1);
  }

  // `score` is what ProfileScorer gives for the profile.
  Findings find(const Profile& profile, int32_t score);

 private:
  const uint8_t* query() const { return letters_.data() + 1; }
  int32_t query_length() const { return static_cast<int32_t>(scan_.query.size()); }
  LocalAlignmentProblem problem(const Profile& profile, const ScoreRows& rows) const {
    return {nullptr, profile.length,       query(),         query_length(),
            rows,    /*by position*/ true, align_.gap_open, align_.gap_extend};
  }
  double evalue(const Profile& profile, int32_t score) const {
    return scoreToEvalue(search_space_, score, profile.statistics);
  }
  // Without the pairs that were found.
  LocalScore best_score(const Profile& profile, const ScoreRows& rows) {
    return Quorl_SmithWatermanScoreOnly(problem(profile, rows), found_, &workspace_);
  }

  // How the profile's scores must be stretched to mean the same for this query.
  struct Fit {
    double ratio;
    bool raises;  // the profile is less specific than its matrix
  };
  Fit find_fit(const Profile& profile) const;
  // Whether a score of the profile as the library has it can become significant.
  bool is_promising(const Profile& profile, int32_t score, std::optional<Fit>* fit) const;
  XDropExtent align(const Profile& profile, const ScoreRows& rows, const LocalScore& start,
                    const LocalScore& end, int32_t* align_calls);

  const LibraryScan& scan_;
  const double search_space_;
  GapAlignBlk align_;
  std::vector<uint8_t> letters_;
  std::vector<int32_t> operations_;
  Quorl_ForbiddenRanges found_;  // stretches of the query by position of the profile
  LocalScoreWorkspace workspace_;
};

Aligner::Fit Aligner::find_fit(const Profile& profile) const {
  const double reference =
      RPSfindUngappedLambda(scan_.library.matrix.c_str()) / scan_.library.scale_factor;
  const double lambda = find_profile_lambda({profile.rows, profile.length, scan_.query}, reference);
  return {lambda / reference, lambda > reference};
}

bool Aligner::is_promising(const Profile& profile, int32_t score, std::optional<Fit>* fit) const {
  if (!(evalue(profile, score) < 5 * preliminary_evalue(scan_))) return false;
  if (!*fit) *fit = find_fit(profile);
  const auto [ratio, raises] = **fit;
  if (!(ratio > 0)) return false;
  return raises || estimateEvalue(search_space_, score, ratio, profile.statistics) <
                       1.1 * preliminary_evalue(scan_);
}

// The alignment between two ends, with an X-drop that grows until the score is reached.
XDropExtent Aligner::align(const Profile& profile, const ScoreRows& rows, const LocalScore& start,
                           const LocalScore& end, int32_t* align_calls) {
  align_.scores = PairScores::of_positions(rows);
  align_.x_dropoff = gapped_xdrop_score(scan_.initial_xdrop, profile.statistics.Lambda);
  for (;;) {
    operations_.clear();
    ++*align_calls;
    const XDropExtent found = SEMI_G_ALIGN(nullptr, query() + start.subject_position - 1,
                                           end.query_position - start.query_position + 1,
                                           end.subject_position - start.subject_position + 1,
                                           &operations_, &align_, start.query_position - 1, false);
    const bool is_largest = align_.x_dropoff > std::numeric_limits<int32_t>::max() / 4;
    if (found.score >= end.score || is_largest) return found;
    align_.x_dropoff = std::max(2 * align_.x_dropoff, 1);
  }
}

// Each alignment is without the pairs of those before, until one is not significant.
Findings Aligner::find(const Profile& profile, int32_t score) {
  Findings findings;
  std::optional<Fit> fit;
  std::optional<SQuorlScoreMatrix> fitted_rows;
  std::optional<std::pair<double, int32_t>> first;  // e-value and score
  found_.clear();
  if (score == ProfileScorer::kHigh && !is_promising(profile, score, &fit)) {
    score = best_score(profile, profile.rows).score;
  }
  while (is_promising(profile, score, &fit)) {
    if (!fitted_rows) fitted_rows = scale_profile(profile.rows, profile.length, fit->ratio);
    const LocalScore end = best_score(profile, *fitted_rows);
    const double evalue = this->evalue(profile, end.score);
    if (!(evalue < scan_.expect_value) || end.score <= 0) break;
    const LocalScore start =
        Quorl_SmithWatermanFindStart(problem(profile, *fitted_rows), end, found_, &workspace_);
    const XDropExtent found = align(profile, *fitted_rows, start, end, &findings.align_calls);
    if (found.first <= 0 || found.second <= 0) break;

    const double scale = scan_.library.scale_factor;
    const int32_t unscaled = Qel_Nint(found.score / scale);
    if (!first) first = {evalue, unscaled};
    for (int32_t& operation : operations_) {  // the query comes first in the report
      if (operation != kDeclinedPair) operation = -operation;
    }
    findings.hits.push_back({.profile_start = start.query_position,
                             .profile_end = start.query_position + found.first,
                             .query_start = start.subject_position,
                             .query_end = start.subject_position + found.second,
                             .script = operations_,
                             .first_score = first->second,
                             .score = unscaled,
                             .first_evalue = first->first,
                             .evalue = evalue,
                             .lambda = profile.statistics.Lambda * scale,
                             .log_k = profile.statistics.logK,
                             .profile_id = nullptr,
                             .profile_number = profile.number});
    const ProfileHit& hit = findings.hits.back();
    found_.push(hit.profile_start, hit.profile_end, hit.query_start, hit.query_end - 1);
    score = best_score(profile, profile.rows).score;
  }
  return findings;
}

// Shows how far the scan is, with about fifty ticks.
class Ticks {
 public:
  Ticks(const QuorlTickCallback& tick, size_t count)
      : tick_(tick), step_(count / 50 + 1), next_(step_) {}
  void advance(size_t scanned) {
    for (; next_ < scanned; next_ += step_) {
      if (tick_) tick_(0, 0);
    }
  }

 private:
  const QuorlTickCallback& tick_;
  const size_t step_;
  size_t next_;
};

// A number for each thread that may take some of the pieces of the work.
int32_t threads_for(size_t pieces, int32_t threads) {
  return std::clamp(threads, 1, static_cast<int32_t>(std::clamp<size_t>(pieces, 1, 1024)));
}

// The score of each profile as the library has it, at most ProfileScorer::kHigh. Those of similar
// lengths are scored together, the longest first.
std::vector<int32_t> score_library(const LibraryScan& scan, const LibraryReader& library) {
  std::vector<size_t> order(library.count());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::ranges::greater{},
                           [&](size_t profile) { return library.length(profile); });
  std::vector<int32_t> scores(order.size());
  Ticks ticks(scan.tick, order.size());
  std::atomic<size_t> next = 0, scored = 0;
  const int32_t threads = threads_for(order.size() / ProfileScorer::kAtOnce + 1, scan.threads);
  run_workers(threads, [&](int32_t thread) {
    ProfileScorer scorer(scan.query, scaled(scan, scan.gap_open), scaled(scan, scan.gap_extend));
    WorkBuffer buffer;
    for (size_t i; (i = next.fetch_add(ProfileScorer::kAtOnce)) < order.size();) {
      const auto numbers =
          std::span(order).subspan(i, std::min(ProfileScorer::kAtOnce, order.size() - i));
      size_t cells = 0;
      for (const size_t number : numbers) cells += library.cells_of(number);
      buffer.reserve(cells * sizeof(int32_t));
      auto* rows = reinterpret_cast<int32_t*>(buffer.bytes());
      std::vector<ProfileScorer::Profile> profiles;
      for (const size_t number : numbers) {
        profiles.push_back({library.read_rows(number, rows), library.length(number)});
        rows += library.cells_of(number);
      }
      std::array<int32_t, ProfileScorer::kAtOnce> found;
      if (!scorer.best_scores(profiles, found.data())) library.stop_for_damaged_rows();
      for (size_t k = 0; k < numbers.size(); ++k) scores[numbers[k]] = found[k];
      scored += numbers.size();
      if (thread == 0) ticks.advance(scored);
    }
  });
  ticks.advance(order.size());
  return scores;
}

// In the order of the profiles.
std::vector<Findings> align_library(const LibraryScan& scan, const LibraryReader& library,
                                    double search_space, const std::vector<int32_t>& scores) {
  std::vector<size_t> candidates;
  for (size_t i = 0; i < library.count(); ++i) {
    const double evalue = scoreToEvalue(search_space, scores[i], library.statistics(i));
    // A high score may be higher in truth.
    if (evalue < 5 * preliminary_evalue(scan) || scores[i] == ProfileScorer::kHigh)
      candidates.push_back(i);
  }
  std::vector<Findings> findings(candidates.size());
  std::atomic<size_t> next = 0;
  run_workers(threads_for(candidates.size(), scan.threads), [&](int32_t) {
    Aligner aligner(scan, search_space);
    std::vector<int32_t> cells;
    for (size_t i; (i = next++) < candidates.size();) {
      const size_t profile = candidates[i];
      cells.resize(library.cells_of(profile));
      const ScoreRows rows = library.read_rows(profile, cells.data());
      if (!are_valid_scores(cells)) library.stop_for_damaged_rows();
      findings[i] = aligner.find({static_cast<int32_t>(profile), library.length(profile), rows,
                                  library.statistics(profile)},
                                 scores[profile]);
    }
  });
  return findings;
}

SeqAlign* convertSWalignsToSeqAligns(const std::vector<ProfileHit>& hits, const SeqId* query_id) {
  SeqAlign* first = nullptr;
  SeqAlign** next = &first;
  for (const ProfileHit& hit : hits) {
    const auto block = TracebackToGapXEditBlock(hit.query_end - hit.query_start,
                                                hit.profile_end - hit.profile_start, hit.script,
                                                hit.query_start, hit.profile_start);
    *next = GapXEditBlockToSeqAlign(block.get(), hit.profile_id.get(), query_id);
    (*next)->score = addScoresToSeqAlign(hit.score, hit.evalue, hit.lambda, hit.log_k);
    next = &(*next)->next;
  }
  return first;
}

}  // namespace

SeqAlign* findMatchingProfiles(const LibraryScan& scan, ScanDemographics* demographics) {
  LibraryReader library(scan.names, scan.library);
  demographics->profiles_tested = static_cast<int32_t>(library.count());
  if (library.count() == 0 || demographics->search_space <= 0) return nullptr;
  library.open(scan.threads);

  const double search_space = demographics->search_space;
  std::vector<ProfileHit> hits;
  for (Findings& findings :
       align_library(scan, library, search_space, score_library(scan, library))) {
    demographics->align_calls += findings.align_calls;
    demographics->profiles_better += findings.align_calls > 0;
    if (findings.hits.empty()) continue;
    const auto profile = static_cast<size_t>(findings.hits.front().profile_number);
    const auto id = load_sequence(library.sequence_path(profile));
    for (ProfileHit& hit : findings.hits) {
      hit.profile_id.reset(SeqIdDup(id.get()));
      hits.push_back(std::move(hit));
    }
  }
  pro_quicksort_hits(&hits);
  return convertSWalignsToSeqAligns(hits, scan.query_id);
}

}  // namespace quorl

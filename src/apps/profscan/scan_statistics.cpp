/*
 * Works out how large the search space of a library scan is, turns scores into E-values and prints
 * the closing figures. computeL has to run first: it fills the demographics with lengths and the
 * search space, which callers then pass to the two E-value functions. The profile's own Lambda and
 * K enter at that point, while the length adjustment rests on the ungapped parameters of the
 * query.
 */
#include "apps/profscan/scan_statistics.h"

#include <algorithm>
#include <cmath>

#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

// The ungapped parameters of the query under a matrix.
Quorl_KarlinBlk ungapped_parameters(const std::string& matrix, std::span<const uint8_t> query) {
  // The matrix must be filled before the query's scores, which are computed from it. The result is
  // for context 0, the one filled here.
  QUORL_ScoreBlk block(kZorvstdaa, 1);
  block.matrix_from_file = true;
  QuorlScoreBlkMatFill(&block, matrix.c_str());
  QuorlScoreBlkFill(&block, query.data(), static_cast<int32_t>(query.size()), 0);
  return block.kbp_std[0];
}

// The floor keeps a short query from getting a zero or negative length: 30 letters with an
// adjustment of 45 and a K of 0.04 count as 25.
double computeAdjustedQueryLength(double length, double adjustment, double lowest_K) {
  return std::max(length - adjustment, 1 / lowest_K);
}

}  // namespace

void computeL(const ProfileParameters& library, std::span<const uint8_t> query, int32_t db_length,
              ScanDemographics* demographics) {
  const Quorl_KarlinBlk ungapped = ungapped_parameters(library.matrix, query);
  const auto known_letters =
      static_cast<double>(std::ranges::count_if(query, [](auto c) { return c != kResidueX; }));
  // Starting at 1 keeps the floor 1 / lowest_K defined and at least 1, even when no profile has a
  // smaller K.
  double lowest_K = 1;
  int64_t total_length = 0;
  for (const auto& [length, K] : library.profiles) {
    total_length += length;
    lowest_K = std::min(lowest_K, K);
  }
  demographics->query_length = static_cast<int32_t>(query.size());
  demographics->total_length = total_length;
  if (db_length > 0) {
    demographics->effective_length = db_length;
  } else if (db_length < 0 && library.db_length > 0) {
    demographics->effective_length = static_cast<double>(library.db_length);
  }
  // Without profiles or known letters there is nothing to find.
  if (total_length == 0 || known_letters == 0 || ungapped.H <= 0) return;

  // With a total length of 100000, 200 known letters, K 0.13 and H 0.4, this is ln(2600000) / 0.4,
  // about 36.9 residues.
  const double adjustment =
      std::log(static_cast<double>(total_length) * known_letters * ungapped.K) / ungapped.H;
  // Still zero when no length was given, or when -1 was given but the library records none.
  if (demographics->effective_length == 0) {
    int64_t length_sum = 0;  // each sum loses its fraction
    for (const auto& [length, K] : library.profiles) {
      length_sum = static_cast<int64_t>(static_cast<double>(length_sum) +
                                        std::max(length - adjustment, 1 / K));
    }
    demographics->effective_length = static_cast<double>(length_sum);
  }
  demographics->search_space = computeAdjustedQueryLength(known_letters, adjustment, lowest_K) *
                               demographics->effective_length;
}

double scoreToEvalue(double search_space, int32_t score, const Quorl_KarlinBlk& profile) {
  return search_space * std::exp(-(score * profile.Lambda - std::log(profile.K)));
}

// The ratio scales Lambda alone; with a ratio of 1 the result is that of scoreToEvalue.
double estimateEvalue(double search_space, int32_t score, double ratio,
                      const Quorl_KarlinBlk& profile) {
  return search_space * std::exp(-(ratio * profile.Lambda * score - std::log(profile.K)));
}

void printDemographics(const ScanDemographics& demographics, std::FILE* file, double threshold) {
  std::fprintf(file, "Underlying Matrix: %s\n", demographics.matrix_name.c_str());
  std::fprintf(file, "Number of sequences tested against query: %d\n",
               demographics.profiles_tested);
  // Small thresholds need the exponent: 10 prints as 10.0, but 0.001 as 1.0e-03 instead of 0.0.
  // Both formats must take the same arguments.
  std::fprintf(file,
               threshold > 0.1 ? "Number of sequences better than %.1f: %d \n"
                               : "Number of sequences better than %.1e: %d \n",
               threshold, demographics.profiles_better);
  std::fprintf(file, "Number of calls to ALIGN: %d \n", demographics.align_calls);
  std::fprintf(file, "Length of query: %d \n", demographics.query_length);
  std::fprintf(file, "Total length of test sequences: %lld  \n",
               static_cast<long long>(demographics.total_length));
  std::fprintf(file, "Effective length of test sequences: %.1f\n", demographics.effective_length);
  std::fprintf(file, "Effective search space size: %.1f\n", demographics.search_space);
  std::fprintf(file, "Initial X dropoff for ALIGN: %.1f bits\n", demographics.initial_xdrop);
}

}  // namespace quorl

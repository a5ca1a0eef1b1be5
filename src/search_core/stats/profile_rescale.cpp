#include "search_core/stats/profile_rescale.h"

#include <algorithm>
#include <array>
#include <vector>

#include "search_core/engine/numeric.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

using ResidueProbabilities = std::array<double, kAminoAcidCodes>;

constexpr int32_t kMaxScoreRange = 65534;  // highest - lowest

ResidueProbabilities Quorl_FillResidueProbability(const uint8_t* letters, int32_t length) {
  std::array<int32_t, 256> counts{};
  for (int32_t i = 0; i < length; ++i) ++counts[letters[i]];
  ResidueProbabilities probs{};
  const int32_t total = length - counts[kResidueX];
  for (int code = 0; code < kAminoAcidCodes; ++code) {
    if (code != kResidueX && counts[code] > 0) probs[code] = double(counts[code]) / total;
  }
  return probs;
}

// Profiles of older databases have rows of 26 letters.
int letters_of(const ScoreRows& profile) {
  return static_cast<int>(std::min<size_t>(profile.stride, kAminoAcidCodes));
}

// The scores that count: those of all letters but X.
template <class Visit>
void for_each_score(const ScoreRows& profile, int32_t length, Visit visit) {
  const int letters = letters_of(profile);
  for (int32_t i = 0; i < length; ++i) {
    for (int code = 0; code < letters; ++code) {
      if (code != kResidueX && profile[i][code] > kScoreMin) visit(code, profile[i][code]);
    }
  }
}

}  // namespace

double RPSfindUngappedLambda(const char* matrix) {
  const auto rows = Quorl_GetMatrixValues(matrix);
  return rows.empty() ? 0 : rows.front().Lambda;
}

double find_profile_lambda(const ScoreRows& profile, int32_t profile_length, const uint8_t* query,
                           int32_t query_length, double initial_lambda) {
  int64_t lowest = 0;
  int64_t highest = 0;
  for_each_score(profile, profile_length, [&](int, int32_t score) {
    lowest = std::min<int64_t>(lowest, score);
    highest = std::max<int64_t>(highest, score);
  });
  if (highest - lowest > kMaxScoreRange) return -1;  // a damaged profile

  const ResidueProbabilities residues = Quorl_FillResidueProbability(query, query_length);
  std::vector<double> probabilities(highest - lowest + 1);
  for_each_score(profile, profile_length, [&](int code, int32_t score) {
    probabilities[score - lowest] += residues[code] / profile_length;
  });
  double average = 0;
  for (int64_t s = lowest; s <= highest; ++s) average += s * probabilities[s - lowest];
  const ScoreDistribution scores{probabilities.data(), static_cast<int32_t>(lowest),
                                 static_cast<int32_t>(highest), average};
  return Quorl_KarlinLambdaNR(scores, initial_lambda);
}

SQuorlScoreMatrix scale_profile(const ScoreRows& profile, int32_t profile_length, double factor) {
  SQuorlScoreMatrix scaled(profile_length, kAminoAcidCodes);
  for (int32_t i = 0; i < profile_length; ++i) {
    for (int code = 0; code < kAminoAcidCodes; ++code) {
      const int32_t score = code < letters_of(profile) ? profile[i][code] : kScoreMin;
      const bool keep = code == kResidueX || score <= kScoreMin;
      scaled[i][code] = keep ? score : QUORL_Nint(score * factor);
    }
  }
  return scaled;
}

std::optional<SQuorlScoreMatrix> RPSRescalePssm(double scale_factor, int32_t query_length,
                                                const uint8_t* query, int32_t profile_length,
                                                const ScoreRows& profile,
                                                const QuorlScoreBlk& block) {
  const double old_lambda = RPSfindUngappedLambda(block.matrix_name.c_str()) / scale_factor;
  if (old_lambda <= 0) return std::nullopt;
  const double new_lambda =
      find_profile_lambda(profile, profile_length, query, query_length, old_lambda);
  if (new_lambda < 0) return std::nullopt;
  return scale_profile(profile, profile_length, new_lambda / old_lambda);
}

}  // namespace quorl

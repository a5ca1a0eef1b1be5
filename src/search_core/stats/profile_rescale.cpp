#include "search_core/stats/profile_rescale.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "search_core/engine/instructions.h"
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

// Some letters of a row at once. The last ones of a row may have been visited before.
using Scores = int32_t __attribute__((vector_size(16)));
using Products = double __attribute__((vector_size(32)));
constexpr int kVector = sizeof(Scores) / sizeof(int32_t);

template <class Visit>
[[gnu::always_inline]] inline void for_each_vector(const int32_t* row, int letters, Visit visit) {
  for (int code = 0; code < letters; code += kVector) {
    code = std::min(code, letters - kVector);
    Scores scores;
    std::memcpy(&scores, row + code, sizeof scores);
    visit(code, scores);
  }
}

struct ScoreRange {
  int32_t lowest, highest;  // 0 lies between them
};
// Of the scores that count: those of all letters but X.
[[gnu::always_inline]] inline ScoreRange score_range(const ScoreRows& profile, int32_t length) {
  Scores lowest = {}, highest = {};
  for (int32_t i = 0; i < length; ++i) {
    for_each_vector(profile[i], letters_of(profile), [&](int code, Scores scores) {
      if (code <= kResidueX && kResidueX < code + kVector) scores[kResidueX - code] = 0;
      scores = scores > kScoreMin ? scores : Scores{};
      lowest = scores < lowest ? scores : lowest;
      highest = scores > highest ? scores : highest;
    });
  }
  ScoreRange range = {0, 0};
  for (int i = 0; i < kVector; ++i) {
    range = {std::min(range.lowest, lowest[i]), std::max(range.highest, highest[i])};
  }
  return range;
}

[[gnu::always_inline]] inline void scale_rows(const ScoreRows& profile, double factor,
                                              SQuorlScoreMatrix* scaled) {
  const int letters = letters_of(profile);
  for (size_t i = 0; i < scaled->row_count(); ++i) {
    int32_t* const row = (*scaled)[i];
    for_each_vector(profile[i], letters, [&](int code, Scores scores) {
      // As QUORL_Nint.
      const Products products = __builtin_convertvector(scores, Products) * factor;
      const Products half = products >= 0 ? Products{} + 0.5 : Products{} - 0.5;
      const Scores rounded = __builtin_convertvector(products + half, Scores);
      scores = scores > kScoreMin ? rounded : scores;
      std::memcpy(row + code, &scores, sizeof scores);
    });
    row[kResidueX] = profile[i][kResidueX];
    std::fill(row + letters, row + kAminoAcidCodes, kScoreMin);
  }
}

#ifdef __x86_64__
__attribute__((target("avx2"))) ScoreRange score_range_avx2(const ScoreRows& profile,
                                                            int32_t length) {
  return score_range(profile, length);
}
__attribute__((target("avx2"))) void scale_rows_avx2(const ScoreRows& profile, double factor,
                                                     SQuorlScoreMatrix* scaled) {
  scale_rows(profile, factor, scaled);
}
#else
constexpr auto score_range_avx2 = score_range;
constexpr auto scale_rows_avx2 = scale_rows;
#endif

bool has_avx2() { return usable_instructions >= Instructions::kAvx2; }

}  // namespace

double RPSfindUngappedLambda(const char* matrix) {
  const auto rows = Quorl_GetMatrixValues(matrix);
  return rows.empty() ? 0 : rows.front().Lambda;
}

double find_profile_lambda(const ScoreRows& profile, int32_t profile_length, const uint8_t* query,
                           int32_t query_length, double initial_lambda) {
  const auto [lowest, highest] =
      has_avx2() ? score_range_avx2(profile, profile_length) : score_range(profile, profile_length);
  if (int64_t{highest} - lowest > kMaxScoreRange) return -1;  // a damaged profile

  struct Share {
    int code;
    double probability;  // at one position
  };
  std::vector<Share> shares;
  const ResidueProbabilities residues = Quorl_FillResidueProbability(query, query_length);
  for (int code = 0; code < letters_of(profile); ++code) {
    if (residues[code] > 0) shares.push_back({code, residues[code] / profile_length});
  }
  std::vector<double> probabilities(highest - lowest + 1);
  for (int32_t i = 0; i < profile_length; ++i) {
    for (const auto& [code, probability] : shares) {
      const int32_t score = profile[i][code];
      if (score > kScoreMin) probabilities[score - lowest] += probability;
    }
  }
  double average = 0;
  for (int32_t s = lowest; s <= highest; ++s) average += s * probabilities[s - lowest];
  const ScoreDistribution scores{probabilities.data(), lowest, highest, average};
  return Quorl_KarlinLambdaNR(scores, initial_lambda);
}

SQuorlScoreMatrix scale_profile(const ScoreRows& profile, int32_t profile_length, double factor) {
  SQuorlScoreMatrix scaled(profile_length, kAminoAcidCodes);
  if (has_avx2()) {
    scale_rows_avx2(profile, factor, &scaled);
  } else {
    scale_rows(profile, factor, &scaled);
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

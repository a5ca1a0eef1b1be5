#include "search_core/pssm/pssm_scaling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "search_core/engine/numeric.h"
#include "search_core/engine/options.h"
#include "search_core/pssm/pssm.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr double kEpsilon = 0.0001;     // the least probability that counts
constexpr double kFarthestScore = 1e9;  // keeps the difference of two scores a number of 32 bits

// Every cell that can be scored, as another number.
template <class Change>
void convert_scores(const SQuorlScoreMatrix& from, SQuorlScoreMatrix* to, Change change) {
  for (size_t i = 0; i < from.row_count(); ++i) {
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      (*to)[i][r] = from[i][r] == kScoreMin ? kScoreMin : change(from[i][r]);
    }
  }
}

void _PSIUpdateLambdaK(const SQuorlScoreMatrix& pssm, const uint8_t* query, QuorlScoreBlk* block) {
  Quorl_KarlinBlk& ungapped = block->kbp_psi.front();
  Quorl_KarlinBlk& gapped = block->kbp_gap_psi.front();
  const Quorl_ScoreFreq scores = _PSIComputeScoreProbabilities(pssm, query);
  Quorl_KarlinBlkUngappedCalc(&ungapped, scores.observed());
  gapped.K = ungapped.K * block->kbp_gap_std.front().K / block->kbp_ideal->K;
  gapped.logK = std::log(gapped.K);
}

// On which side of a target a lambda lies. Nearly always that shows long before there is one: with
// both signs and a negative average, the sum of exp(lambda * score) over all pairs is 1 at lambda,
// less before it and more behind it.
enum class LambdaSide { kLower, kHigher, kTooClose };

// Far more than the error of a lambda that is computed, or of the sums.
constexpr double kLambdaMargin = 1e-4;
constexpr double kLeastSlope = 0.01;  // of the sums, at ordinary resolution
// Ordinary profiles stay within these scores. Higher ones would multiply rounding errors.
constexpr int32_t kLowestOrdinary = -100, kHighestOrdinary = 20;

// The sums for a lambda a little below the target and one a little above it.
LambdaSide side_of_target(double sum_below, double sum_above) {
  return sum_below > 1   ? LambdaSide::kLower
         : sum_above < 1 ? LambdaSide::kHigher
                         : LambdaSide::kTooClose;
}

// A lambda on that side, for callers that only ask for the side.
std::optional<double> lambda_at(LambdaSide side, double target) {
  if (side == LambdaSide::kTooClose) return std::nullopt;
  return side == LambdaSide::kHigher ? 2 * target : target / 2;
}

// What the scores of a matrix become when it is stretched by one factor after another. Most of them
// occur often, so each is converted only once.
class TrialScores {
 public:
  // The target is for converted scores, which are `resolution` times finer than ordinary ones.
  TrialScores(const SQuorlScoreMatrix& matrix, double target, double resolution)
      : least_slope_(kLeastSlope * resolution) {
    const auto& standard = QUORL_GetStandardAaProbabilities();
    const double row_share = 1 / static_cast<double>(matrix.row_count());
    int32_t lowest = 0, highest = 0;
    for (size_t i = 0; i < matrix.row_count(); ++i) {
      for (uint8_t r : trueCharPositions) {
        const int32_t score = matrix[i][r];
        if (score == kScoreMin) continue;
        cells_.push_back({score, row_share * standard[r]});
        lowest = std::min(lowest, score);
        highest = std::max(highest, score);
      }
    }
    std::vector<int32_t> numbers(static_cast<size_t>(highest - lowest) + 1);
    for (const Cell& cell : cells_) numbers[cell.score - lowest] = 1;
    for (int32_t score = lowest; score <= highest; ++score) {
      int32_t& number = numbers[score - lowest];
      if (std::exchange(number, static_cast<int32_t>(scores_.size())) != 0) {
        scores_.push_back(score);
      }
    }
    shares_.resize(scores_.size());
    for (Cell& cell : cells_) {
      cell.score = numbers[cell.score - lowest];
      shares_[cell.score] += cell.share;
    }
    const double finer = kMostStretched * resolution / kPSIScaleFactor;
    if (lowest < kLowestOrdinary * kPSIScaleFactor ||
        highest > kHighestOrdinary * kPSIScaleFactor || (highest - lowest) * finer > kMaxRange) {
      return;
    }
    first_power_ = static_cast<int32_t>(std::floor(lowest * finer));
    powers_.resize(static_cast<size_t>(std::ceil(highest * finer)) - first_power_ + 1);
    const double below = target * (1 - kLambdaMargin), above = target * (1 + kLambdaMargin);
    const Powers steps = {std::exp(below), std::exp(above)};
    Powers power = {std::exp(below * first_power_), std::exp(above * first_power_)};
    for (Powers& each : powers_) {
      each = power;
      power.below *= steps.below;
      power.above *= steps.above;
    }
  }

  // Where the lambda of the converted scores lies. They are stretched by less than kMostStretched.
  static constexpr double kMostStretched = 1.3;
  template <class Convert>
  LambdaSide compare_lambda(Convert convert) const {
    if (powers_.empty()) return LambdaSide::kTooClose;
    double average = 0, sum_below = 0, sum_above = 0;
    for (size_t i = 0; i < scores_.size(); ++i) {
      const int32_t score = convert(scores_[i]);
      const Powers& powers = powers_[score - first_power_];
      average += shares_[i] * score;
      sum_below += shares_[i] * powers.below;
      sum_above += shares_[i] * powers.above;
    }
    if (average > -least_slope_ || convert(scores_.back()) <= 0) return LambdaSide::kTooClose;
    return side_of_target(sum_below, sum_above);
  }

  // Their distribution in proteins of standard composition. `convert` gives no lower score for a
  // higher one. Without storage when the scores are too far apart.
  template <class Convert>
  Quorl_ScoreFreq fillSfp(Convert convert) {
    converted_.clear();
    for (const int32_t score : scores_) converted_.push_back(convert(score));
    Quorl_ScoreFreq scores;
    if (!converted_.empty()) {
      scores.score_min = scores.observed_min = converted_.front();
      scores.score_max = scores.observed_max = converted_.back();
    }
    if (scores.score_max - scores.score_min > kMaxRange) return scores;
    scores.prob_storage.resize(scores.score_max - scores.score_min + 1);
    for (const auto& [number, share] : cells_) scores.prob(converted_[number]) += share;
    for (int32_t s = scores.score_min; s <= scores.score_max; ++s) {
      scores.score_avg += s * scores.prob(s);
    }
    return scores;
  }

 private:
  static constexpr int32_t kMaxRange = 9999;  // of converted scores

  struct Cell {
    int32_t score;  // its number among scores_
    double share;   // of all pairs
  };
  std::vector<Cell> cells_;      // those that can be scored, row by row
  std::vector<int32_t> scores_;  // that occur, the lowest one first
  std::vector<double> shares_;   // of all pairs, for each of them
  std::vector<int32_t> converted_;
  struct Powers {
    double below, above;  // exp(lambda * score) for a lambda on each side of the target
  };
  std::vector<Powers> powers_;  // of converted scores, from first_power_ on; none for odd profiles
  int32_t first_power_ = 0;
  double least_slope_;
};

int32_t stretched(int32_t finer_score, double factor) {
  return QUORL_Nint(finer_score * factor / kPSIScaleFactor);
}

// How common each score of a matrix is before it is stretched and rounded.
class FinerScores {
 public:
  FinerScores(const SQuorlScoreMatrix& finer_scores, const uint8_t* query) {
    const auto for_each_score = [&](auto visit) {
      for (size_t p = 0; p < finer_scores.row_count(); ++p) {
        if (query[p] == kResidueX) continue;
        for (uint8_t r : trueCharPositions) {
          if (finer_scores[p][r] != kScoreMin) visit(r, finer_scores[p][r]);
        }
      }
    };
    for_each_score([&](uint8_t, int32_t score) {
      lowest_ = std::min(lowest_, score);
      highest_ = std::max(highest_, score);
    });
    if (lowest_ < kLowestOrdinary * kPSIScaleFactor ||
        highest_ > kHighestOrdinary * kPSIScaleFactor)
      return;
    std::vector<double> shares(highest_ - lowest_ + 1);
    const auto& standard = QUORL_GetStandardAaProbabilities();
    for_each_score([&](uint8_t r, int32_t score) { shares[score - lowest_] += standard[r]; });
    const auto known_positions = std::count_if(query, query + finer_scores.row_count(),
                                               [](uint8_t letter) { return letter != kResidueX; });
    for (double share : shares) up_to_.push_back(up_to_.back() + share / known_positions);
  }

  // Where the lambda of the stretched matrix lies.
  LambdaSide compare_lambda(double factor, double target) const {
    if (up_to_.size() < 2 || factor < 0.5 || factor > 2) return LambdaSide::kTooClose;
    double average = 0, sum_below = 0, sum_above = 0;
    for (int32_t first = lowest_; first <= highest_;) {
      const int32_t score = stretched(first, factor);
      const int32_t end = end_of(score, factor, first);
      const double share = up_to_[end - lowest_] - up_to_[first - lowest_];
      average += share * score;
      sum_below += share * std::exp(target * (1 - kLambdaMargin) * score);
      sum_above += share * std::exp(target * (1 + kLambdaMargin) * score);
      first = end;
    }
    if (average > -kLeastSlope || stretched(highest_, factor) <= 0) return LambdaSide::kTooClose;
    return side_of_target(sum_below, sum_above);
  }

 private:
  // Behind the last finer score, from `first` on, that is rounded to this one.
  int32_t end_of(int32_t score, double factor, int32_t first) const {
    const double about = std::ceil((score + 0.5) * kPSIScaleFactor / factor);
    auto end = static_cast<int32_t>(std::clamp<double>(about, first + 1, highest_ + 1));
    while (end > first + 1 && stretched(end - 1, factor) > score) --end;
    while (end <= highest_ && stretched(end, factor) <= score) ++end;
    return end;
  }

  int32_t lowest_ = 0, highest_ = 0;
  std::vector<double> up_to_{0};  // share of all lower scores than lowest_ + i
};

}  // namespace

_PSIInternalPssmData::_PSIInternalPssmData(size_t query_length)
    : pssm(query_length, kAminoAcidCodes),
      scaled_pssm(query_length, kAminoAcidCodes),
      freq_ratios(query_length, kAminoAcidCodes) {}

int32_t _PSICreateAndScalePssmFromFrequencyRatios(_PSIInternalPssmData* internal,
                                                  const uint8_t* query, QuorlScoreBlk* block,
                                                  double scaling_factor) {
  const int32_t status = _PSIConvertFreqRatiosToPSSM(internal, query, *block);
  if (status != kPssmSuccess) return status;
  if (scaling_factor == kPSSM_NoProfscanScaling) return _PSIScaleMatrix(internal, query, block);
  if (Kappa_profscanScaling(internal, query, scaling_factor, true, block) != 0) {
    return kPssmScalingFailed;
  }
  internal->pssm = internal->scaled_pssm;
  return kPssmSuccess;
}

int32_t _PSIConvertFreqRatiosToPSSM(_PSIInternalPssmData* internal, const uint8_t* query,
                                    const QuorlScoreBlk& block) {
  const _PSIMatrixFrequencyRatios* standard = find_frequency_ratios(block.matrix_name.c_str());
  if (!standard || !block.kbp_ideal) return kPssmBadParameter;
  const double ideal_lambda = block.kbp_ideal->Lambda;
  const auto& std_probs = QUORL_GetStandardAaProbabilities();

  for (size_t p = 0; p < internal->pssm.row_count(); ++p) {
    const int32_t* matrix_row = block.matrix[query[p]];
    const double* frequencies = internal->freq_ratios[p];
    int32_t* scaled = internal->scaled_pssm[p];
    bool no_information = true;
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      const double ratio = std_probs[r] > kEpsilon ? frequencies[r] / std_probs[r] : 0;
      scaled[r] =
          ratio == 0 ? kScoreMin : QUORL_Nint(std::log(ratio) / ideal_lambda * kPSIScaleFactor);
      if (ratio != 0) no_information = false;
    }
    if (matrix_row[kResidueX] != kScoreMin) {
      for (uint8_t r : {kResidueX, kResidueStop}) scaled[r] = matrix_row[r] * kPSIScaleFactor;
    }
    if (!no_information) continue;
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      internal->pssm[p][r] = matrix_row[r];
      const double ratio = standard->ratios[query[p]][r];
      const double units =
          std::log(ratio) * (kPSIScaleFactor * standard->bit_scale) / std::log(2.0);
      scaled[r] = ratio == 0 ? kScoreMin : QUORL_Nint(units);
    }
  }
  return kPssmSuccess;
}

int32_t _PSIScaleMatrix(_PSIInternalPssmData* internal, const uint8_t* query,
                        QuorlScoreBlk* block) {
  const double target = block->kbp_ideal->Lambda;
  const FinerScores finer(internal->scaled_pssm, query);
  double stretch = 1;
  const auto make_matrix = [&] {
    convert_scores(internal->scaled_pssm, &internal->pssm,
                   [&](int32_t score) { return stretched(score, stretch); });
  };
  const auto trial = [&](double factor) -> std::optional<double> {
    stretch = factor;
    // Only the side counts on which the lambda lies.
    if (const auto lambda = lambda_at(finer.compare_lambda(factor, target), target)) return lambda;
    make_matrix();
    const Quorl_ScoreFreq scores = _PSIComputeScoreProbabilities(internal->pssm, query);
    const double lambda = Quorl_KarlinLambdaNR(scores.observed(), kInitialLambda);
    return lambda > 0 ? std::optional(lambda) : std::nullopt;
  };
  const bool found = seek_scale(target, trial);
  make_matrix();
  // K takes much longer than lambda, and only that of the last trial counts.
  _PSIUpdateLambdaK(internal->pssm, query, block);
  return found && block->kbp_psi.front().Lambda > 0 ? kPssmSuccess : kPssmPositiveAverage;
}

bool profscanScaleMatrix(SQuorlScoreMatrix* pssm, SQuorlScoreMatrix* scaled_pssm,
                         const uint8_t* query, double scaling_factor, bool search,
                         QuorlScoreBlk* block) {
  const double initial_lambda = block->kbp_psi.front().Lambda / scaling_factor;
  SQuorlScoreMatrix matrix(scaled_pssm->row_count(), kAminoAcidCodes);
  double stretch = 1;
  const auto stretched = [&](int32_t score) {
    const double finer = score * stretch / (kPSIScaleFactor / scaling_factor);
    return static_cast<int32_t>(std::clamp(finer, -kFarthestScore, kFarthestScore));
  };
  if (search) {
    const double target = block->kbp_ideal->Lambda / scaling_factor;
    TrialScores trials(*scaled_pssm, target, scaling_factor);
    // From farther away the search for a lambda may end before it is exact.
    const bool starts_near = target > 0 && std::fabs(initial_lambda / target - 1) < 0.25;
    const auto trial = [&](double factor) -> std::optional<double> {
      stretch = factor;
      if (starts_near && factor < TrialScores::kMostStretched) {
        if (const auto lambda = lambda_at(trials.compare_lambda(stretched), target)) return lambda;
      }
      const Quorl_ScoreFreq scores = trials.fillSfp(stretched);
      if (scores.prob_storage.empty()) return std::nullopt;
      return profscanKarlinLambdaNR(scores.observed(), initial_lambda);
    };
    if (!seek_scale(target, trial)) {
      convert_scores(*scaled_pssm, &matrix, stretched);
      *pssm = std::move(matrix);
      return false;
    }
  }

  // The parameters are those of the matrix at ordinary resolution. Without a search, pairs that
  // cannot be scored count as 0 in it.
  for (size_t i = 0; i < matrix.row_count(); ++i) {
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      const int32_t score = (*scaled_pssm)[i][r];
      matrix[i][r] = score != kScoreMin ? QUORL_Nint(score * stretch / kPSIScaleFactor)
                     : search           ? kScoreMin
                                        : 0;
    }
  }
  _PSIUpdateLambdaK(matrix, query, block);
  *pssm = std::move(matrix);
  convert_scores(*scaled_pssm, scaled_pssm, [&](int32_t score) {
    return QUORL_Nint(score * stretch * (scaling_factor / kPSIScaleFactor));
  });
  return true;
}

int32_t Kappa_profscanScaling(_PSIInternalPssmData* internal, const uint8_t* query,
                              double scaling_factor, bool search, QuorlScoreBlk* block) {
  return profscanScaleMatrix(&internal->pssm, &internal->scaled_pssm, query, scaling_factor, search,
                             block)
             ? 0
             : 1;
}

Quorl_ScoreFreq _PSIComputeScoreProbabilities(const SQuorlScoreMatrix& pssm, const uint8_t* query) {
  int32_t known_positions = 0;
  int32_t lowest = kScoreMax;
  int32_t highest = kScoreMin;
  auto for_each_score = [&](auto visit) {
    for (size_t p = 0; p < pssm.row_count(); ++p) {
      if (query[p] == kResidueX) continue;
      for (uint8_t r : trueCharPositions) {
        const int32_t score = pssm[p][r];
        if (score > kScoreMin && score < kScoreMax) visit(r, score);
      }
    }
  };
  for (size_t p = 0; p < pssm.row_count(); ++p) known_positions += query[p] != kResidueX;
  for_each_score([&](uint8_t, int32_t score) {
    lowest = std::min(lowest, score);
    highest = std::max(highest, score);
  });

  Quorl_ScoreFreq scores = Quorl_ScoreFreqNew(lowest, highest);
  if (scores.prob_storage.empty()) return scores;
  scores.observed_min = lowest;
  scores.observed_max = highest;
  std::array<double, kAminoAcidCodes> shares = QUORL_GetStandardAaProbabilities();
  for (double& share : shares) share /= known_positions;
  for_each_score([&](uint8_t r, int32_t score) { scores.prob(score) += shares[r]; });
  for (int32_t s = lowest; s <= highest; ++s) scores.score_avg += s * scores.prob(s);
  return scores;
}

}  // namespace quorl

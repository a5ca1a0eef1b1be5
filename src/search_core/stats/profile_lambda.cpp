// A sum over all scores of a profile takes many steps, each of which needs the one before. So
// several profiles are summed side by side, each in its own order.
#include "search_core/stats/profile_lambda.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/karlin.h"
#include "search_core/stats/residue_freqs.h"

namespace quorl {
namespace {

constexpr size_t kLanes = kLambdasAtOnce;
constexpr int32_t kMaxScoreRange = 65534;  // highest - lowest

using Numbers = std::array<double, kLanes>;

// The vectors below have 32 bytes: the compiler takes those that are wider than a register of AVX2
// apart, number by number.

struct ScoreRange {
  int32_t lowest = 0, highest = 0;  // 0 lies between them
  bool has_amino_acids = false;     // each has a score at all positions
};

constexpr std::array<uint8_t, 20> kAminoAcids = {1,  3,  4,  5,  6,  7,  8,  9,  10, 11,
                                                 12, 13, 14, 15, 16, 17, 18, 19, 20, 22};

// Profiles of older databases have rows of 26 letters.
size_t letters_of(const ScoreRows& profile) {
  return std::min<size_t>(profile.stride, kAminoAcidCodes);
}

// Of the scores that count: those of all letters but X.
[[gnu::always_inline]] inline ScoreRange score_range(const ScoreRows& profile, int32_t length) {
  constexpr size_t kPart = 8;  // of a row; they overlap, so that only the last one has X
  using Scores = int32_t __attribute__((vector_size(kPart * sizeof(int32_t))));
  const std::array<size_t, 4> parts = {0, kPart, kResidueX - kPart, letters_of(profile) - kPart};
  Scores counts = Scores{} - 1;  // in the last part
  counts[kResidueX - parts.back()] = 0;
  Scores lowest = {}, highest = {}, lowest_of[parts.size()] = {};
  for (int32_t i = 0; i < length; ++i) {
#pragma GCC unroll 4
    for (size_t part = 0; part < parts.size(); ++part) {
      Scores scores;
      std::memcpy(&scores, profile[static_cast<size_t>(i)] + parts[part], sizeof scores);
      lowest_of[part] = scores < lowest_of[part] ? scores : lowest_of[part];
      if (part + 1 == parts.size()) scores &= counts;
      scores = scores > kScoreMin ? scores : Scores{};
      lowest = scores < lowest ? scores : lowest;
      highest = scores > highest ? scores : highest;
    }
  }
  ScoreRange range;
  for (size_t i = 0; i < kPart; ++i) {
    range.lowest = std::min(range.lowest, lowest[i]);
    range.highest = std::max(range.highest, highest[i]);
  }
  range.has_amino_acids = std::ranges::all_of(kAminoAcids, [&](size_t code) {
    const size_t part = code < kResidueX ? code / kPart : parts.size() - 1;
    return lowest_of[part][code - parts[part]] > kScoreMin;
  });
  return range;
}

// The forms in this file are the same source in wider registers. They save searches in profile
// databases (qdomain) a third of their time.
#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) ScoreRange score_range_avx512(
    const ScoreRows& profile, int32_t length) {
  return score_range(profile, length);
}
__attribute__((target("avx2"))) ScoreRange score_range_avx2(const ScoreRows& profile,
                                                            int32_t length) {
  return score_range(profile, length);
}
#else
constexpr auto score_range_avx512 = score_range, score_range_avx2 = score_range;
#endif

ScoreRange find_score_range(const ProfileAndQuery& pair) {
  const auto find = best_form(score_range, score_range_avx2, score_range_avx512);
  return find(pair.profile, pair.profile_length);
}

using AminoAcidShares = std::array<double, kAminoAcids.size()>;

// Adds up how likely each score is, which takes most of the time. So the letters are known
// beforehand, and the shares stay in registers where there are enough; those of 0 change nothing.
[[gnu::always_inline]] inline void add_shares(const ProfileAndQuery& pair,
                                              const AminoAcidShares& shares, double* of_score) {
  const AminoAcidShares in_registers = shares;
  for (int32_t i = 0; i < pair.profile_length; ++i) {
    const int32_t* const row = pair.profile[static_cast<size_t>(i)];
#pragma GCC unroll 20
    for (size_t k = 0; k < kAminoAcids.size(); ++k)
      of_score[row[kAminoAcids[k]]] += in_registers[k];
  }
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void add_shares_avx512(
    const ProfileAndQuery& pair, const AminoAcidShares& shares, double* of_score) {
  add_shares(pair, shares, of_score);
}
#else
constexpr auto add_shares_avx512 = add_shares;
#endif

// The letters of a query that score, and how likely each is at one position of the profile.
class Shares {
 public:
  Shares(const ProfileAndQuery& pair) {
    const Quorl_ResFreq query = Quorl_FillResidueProbability(pair.query);
    for (size_t code = 0; code < letters_of(pair.profile); ++code) {
      if (query.prob[code] > 0) shares_[count_++] = {code, query.prob[code] / pair.profile_length};
    }
  }
  struct Share {
    size_t code;
    double probability;
  };
  const Share* begin() const { return shares_.data(); }
  const Share* end() const { return shares_.data() + count_; }

  // Of the amino acids, none when there are other letters.
  std::optional<AminoAcidShares> of_amino_acids() const {
    AminoAcidShares shares = {};
    for (const auto& [code, probability] : *this) {
      const auto at = std::ranges::find(kAminoAcids, code);
      if (at == kAminoAcids.end()) return std::nullopt;
      shares[static_cast<size_t>(at - kAminoAcids.begin())] = probability;
    }
    return shares;
  }

 private:
  std::array<Share, kAminoAcidCodes> shares_;
  size_t count_ = 0;
};

// How likely each score is where a letter of the query meets a position of the profile.
struct Distribution {
  ScoreRange range;
  std::vector<double> probabilities;
  double average = 0;

  explicit Distribution(const ProfileAndQuery& pair) : range(find_score_range(pair)) {
    if (int64_t{range.highest} - range.lowest > kMaxScoreRange) range = {};  // a damaged profile
    probabilities.resize(static_cast<size_t>(range.highest - range.lowest) + 1);
    if (range.highest == range.lowest) return;
    const Shares shares(pair);
    double* const of_score = probabilities.data() - range.lowest;
    const auto of_amino_acids = shares.of_amino_acids();
    if (range.has_amino_acids && of_amino_acids) {
      const auto add = best_form(add_shares, add_shares, add_shares_avx512);
      add(pair, *of_amino_acids, of_score);
    } else {
      for (int32_t i = 0; i < pair.profile_length; ++i) {
        const int32_t* const row = pair.profile[static_cast<size_t>(i)];
        for (const auto& [code, probability] : shares) {
          if (row[code] > kScoreMin) of_score[row[code]] += probability;
        }
      }
    }
    for (int32_t s = range.lowest; s <= range.highest; ++s) average += s * of_score[s];
  }
  ScoreDistribution scores() const {
    return {probabilities.data(), range.lowest, range.highest, average};
  }
};

// Some distributions, with the probabilities of a score side by side.
struct SideBySide {
  explicit SideBySide(std::span<const Distribution> distributions);

  int32_t lowest = 0;                  // of all scores
  std::vector<int32_t> highest;        // by lane
  std::vector<size_t> by_highest;      // the lanes, that with the lowest one first
  std::vector<Numbers> probabilities;  // of the scores from `lowest` on
};

SideBySide::SideBySide(std::span<const Distribution> distributions) {
  int32_t highest_of_all = 0;
  for (const auto& [range, probabilities, average] : distributions) {
    by_highest.push_back(highest.size());
    highest.push_back(range.highest);
    lowest = std::min(lowest, range.lowest);
    highest_of_all = std::max(highest_of_all, range.highest);
  }
  std::ranges::sort(by_highest, {}, [&](size_t lane) { return highest[lane]; });
  probabilities.resize(static_cast<size_t>(highest_of_all - lowest) + 1);
  for (size_t lane = 0; lane < distributions.size(); ++lane) {
    auto to = probabilities.begin() + (distributions[lane].range.lowest - lowest);
    for (const double probability : distributions[lane].probabilities) (*to++)[lane] = probability;
  }
}

// The polynomials of LambdaRoot. Scores that a profile doesn't have change nothing before its
// lowest one; behind the highest one it is done.
[[gnu::always_inline]] inline void evaluate(const SideBySide& scores, const Numbers& places,
                                            Numbers* values, Numbers* slopes) {
  constexpr size_t kHalf = kLanes / 2;
  using Lanes = double __attribute__((vector_size(kHalf * sizeof(double))));
  Lanes x[2], value[2] = {}, slope[2] = {};
  std::memcpy(x, &places, sizeof x);
  const Numbers* of_score = scores.probabilities.data();
  const auto add_score = [&]() __attribute__((always_inline)) {
#pragma GCC unroll 2
    for (size_t i = 0; i < 2; ++i) {
      Lanes probability;
      std::memcpy(&probability, of_score->data() + i * kHalf, sizeof probability);
      slope[i] = x[i] * slope[i] + value[i];
      value[i] = value[i] * x[i] + probability;
    }
    ++of_score;
  };
  for (int32_t score = scores.lowest; score <= 0; ++score) add_score();
  for (Lanes& half : value) half -= 1;
  int32_t score = 1;
  for (const size_t lane : scores.by_highest) {
    for (; score <= scores.highest[lane]; ++score) add_score();
    (*values)[lane] = value[lane / kHalf][lane % kHalf];
    (*slopes)[lane] = slope[lane / kHalf][lane % kHalf];
  }
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void evaluate_avx512(const SideBySide& scores,
                                                                          const Numbers& places,
                                                                          Numbers* values,
                                                                          Numbers* slopes) {
  evaluate(scores, places, values, slopes);
}
__attribute__((target("avx2"))) void evaluate_avx2(const SideBySide& scores, const Numbers& places,
                                                   Numbers* values, Numbers* slopes) {
  evaluate(scores, places, values, slopes);
}
#else
constexpr auto evaluate_avx512 = evaluate, evaluate_avx2 = evaluate;
#endif

void find_lambdas(std::span<const ProfileAndQuery> pairs, double initial_lambda, double* lambdas) {
  std::vector<Distribution> distributions;
  std::vector<LambdaRoot> roots;  // one for each
  std::vector<double*> sought;    // the same
  for (const ProfileAndQuery& pair : pairs) {
    const Distribution& found = distributions.emplace_back(pair);
    double* const lambda = lambdas++;
    *lambda = -1;
    const bool goes_on = has_lambda(found.scores());
    if (goes_on && score_step(found.scores()) == 1) {
      roots.emplace_back(initial_lambda);
      sought.push_back(lambda);
      continue;
    }
    if (goes_on) *lambda = Quorl_KarlinLambdaNR(found.scores(), initial_lambda);
    distributions.pop_back();
  }

  const auto evaluate_all = best_form(evaluate, evaluate_avx2, evaluate_avx512);
  const SideBySide scores(distributions);
  for (size_t rest = roots.size(); rest > 0;) {
    Numbers places = {}, values, slopes;
    for (size_t lane = 0; lane < roots.size(); ++lane) places[lane] = roots[lane].x();
    evaluate_all(scores, places, &values, &slopes);
    for (size_t lane = 0; lane < roots.size(); ++lane) {
      if (!sought[lane] || roots[lane].improve(values[lane], slopes[lane])) continue;
      *std::exchange(sought[lane], nullptr) = roots[lane].lambda(1);
      --rest;
    }
  }
}

}  // namespace

void find_profile_lambdas(std::span<const ProfileAndQuery> pairs, double initial_lambda,
                          double* lambdas) {
  while (!pairs.empty()) {
    const auto some = pairs.first(std::min(pairs.size(), kLanes));
    find_lambdas(some, initial_lambda, lambdas);
    pairs = pairs.subspan(some.size());
    lambdas += some.size();
  }
}

}  // namespace quorl

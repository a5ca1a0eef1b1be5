/*
 * Computes how likely each score of a profile is against a subject's composition. The constructor
 * sorts the letters of all rows by score once, so that distribution only has to add up shares for
 * each new subject. Scores are handled in groups of kTogether, whose letter lists lie interleaved
 * in letters_; both forms of add_up walk groups_ and letters_ in step, in the order the
 * constructor wrote them.
 */
#include "search_core/composition/profile_scores.h"

#include <algorithm>

#include "search_core/engine/instructions.h"
#include "search_core/stats/alphabet.h"
#ifdef __x86_64__
#include "search_core/stats/letter_values_avx512.h"
#endif

namespace quorl {

ScoreRange range_of_scores(const SQuorlScoreMatrix& matrix) {
  ScoreRange range;
  for (size_t i = 0; i < matrix.row_count(); ++i) {
    for (uint8_t j : trueCharPositions) {
      const int32_t score = matrix[i][j];
      // Impossible pairs would stretch the range, and with it the tables that have one entry for
      // each score in it.
      if (score <= kScoreMin) continue;
      range = {std::min(range.lowest, score), std::max(range.highest, score)};
    }
  }
  return range;
}

ProfileScores::ProfileScores(const SQuorlScoreMatrix& profile)
    : range_(range_of_scores(profile)), row_count_(profile.row_count()) {
  struct Places {
    int32_t score;
    std::vector<uint8_t> letters;
  };
  std::vector<Places> places(range_.highest - range_.lowest + 1);
  for (size_t k = 0; k < places.size(); ++k) {
    places[k].score = range_.lowest + static_cast<int32_t>(k);
  }
  for (size_t i = 0; i < row_count_; ++i) {
    for (uint8_t j : trueCharPositions) {
      const int32_t score = profile[i][j];
      // Drops the impossible scores that range_of_scores passed over; they would index before the
      // start.
      if (score >= range_.lowest) places[score - range_.lowest].letters.push_back(j);
    }
  }
  // Lists of similar length end up together, so few gaps are needed to even them out. The longest
  // comes first in its group and sets its number of steps. With 11 scores, the table is then
  // filled up to 16 places.
  std::ranges::sort(places, std::ranges::greater(),
                    [](const Places& some) { return some.letters.size(); });
  // Some that never occur fill the last group.
  places.resize((places.size() + kTogether - 1) / kTogether * kTogether, {range_.lowest, {}});

  constexpr uint8_t kGap = 0;  // which no composition counts
  // Once a group starts with an empty list, all later lists are empty too.
  for (auto first = places.begin(); first != places.end() && !first->letters.empty();
       first += kTogether) {
    Group& group = groups_.emplace_back();
    group.steps = first->letters.size();
    for (int k = 0; k < kTogether; ++k) group.scores[k] = first[k].score;
    for (size_t step = 0; step < group.steps; ++step) {
      for (int k = 0; k < kTogether; ++k) {
        const std::vector<uint8_t>& letters = first[k].letters;
        // Shorter lists are filled with a letter whose share must be 0, or it would add to their
        // sums.
        letters_.push_back(step < letters.size() ? letters[step] : kGap);
      }
    }
  }
}

void ProfileScores::add_up(const LetterProbabilities& shares, double* probabilities) const {
  const uint8_t* letter = letters_.data();
  for (const Group& group : groups_) {
    std::array<double, kTogether> sums{};
    for (size_t step = 0; step < group.steps; ++step) {
#pragma GCC unroll 8
      for (double& sum : sums) sum += shares[*letter++];
    }
    // Adds instead of storing, because the filler places repeat the lowest score and their 0 would
    // otherwise erase its real sum.
    for (int k = 0; k < kTogether; ++k) probabilities[group.scores[k]] += sums[k];
  }
}

// Saves searches with profiles (qprofile) 4 % of their time.
#ifdef __x86_64__
QUORL_AVX512 void ProfileScores::add_up_avx512(const LetterProbabilities& shares,
                                               double* probabilities) const {
  static_assert(kTogether == 8);
  const LetterValues values(shares);
  const uint8_t* letters = letters_.data();
  for (const Group& group : groups_) {
    __m512d all = _mm512_setzero_pd();
    for (size_t step = 0; step < group.steps; ++step, letters += kTogether) {
      all = _mm512_add_pd(all, values.of(letters));
    }
    std::array<double, kTogether> sums;
    _mm512_storeu_pd(sums.data(), all);
    for (int k = 0; k < kTogether; ++k) probabilities[group.scores[k]] += sums[k];
  }
}
#else
// Keeps the call in distribution linkable on other processors.
void ProfileScores::add_up_avx512(const LetterProbabilities&, double*) const {}
#endif

ScoreDistribution ProfileScores::distribution(const LetterProbabilities& subject,
                                              std::vector<double>* storage) const {
  LetterProbabilities shares;  // of each letter in a row
  // Each row is equally likely: with 200 rows, a letter with a share of 0.08 adds 0.0004 to a
  // score for each row where it has that score.
  for (int j = 0; j < kAminoAcidCodes; ++j) shares[j] = subject[j] / row_count_;
  storage->assign(range_.highest - range_.lowest + 1, 0.0);
  // Shifted so that a score is its own index: with a lowest score of -5, probabilities[-5] is the
  // first entry of storage.
  double* const probabilities = storage->data() - range_.lowest;
  if (usable_instructions >= Instructions::kAvx512) {
    add_up_avx512(shares, probabilities);
  } else {
    add_up(shares, probabilities);
  }
  double average = 0;
  // Impossible pairs are in no entry, so they lower the total below 1 and do not count in this
  // average.
  for (int32_t s = range_.lowest; s <= range_.highest; ++s) average += s * probabilities[s];
  return {storage->data(), range_.lowest, range_.highest, average};
}

}  // namespace quorl

/*
 * Turns letter counts into probabilities and combines two such compositions with a score matrix
 * into a distribution of scores. The two standard compositions are constants, handed out by
 * reference. For a sequence, the letters are counted by code, those that don't count are set to
 * zero, and the rest is divided by its sum. QuorlScoreFreqCalc works on a distribution that its
 * caller made and may use again.
 */
#include "search_core/stats/residue_freqs.h"

#include <algorithm>

#include "runtime/math/special_functions.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

struct LetterFrequency {
  char letter;
  double frequency;
};

// Amino acids in 1,000 (Robinson and Robinson 1991).
constexpr LetterFrequency Robinson_prob[] = {
    {'A', 78.05}, {'C', 19.25}, {'D', 53.64}, {'E', 62.95}, {'F', 38.56},
    {'G', 73.77}, {'H', 21.99}, {'I', 51.42}, {'K', 57.44}, {'L', 90.19},
    {'M', 22.43}, {'N', 44.87}, {'P', 52.03}, {'Q', 42.64}, {'R', 51.29},
    {'S', 71.20}, {'T', 58.41}, {'V', 64.41}, {'W', 13.30}, {'Y', 32.16},
};

constexpr Quorl_ResFreq kProteinComposition = [] {
  Quorl_ResFreq freqs;
  double sum = 0;
  for (const LetterFrequency& entry : Robinson_prob) sum += entry.frequency;
  for (const LetterFrequency& entry : Robinson_prob) {
    // Dividing by the sum makes the shares add up to 1: the table adds up to 1000, so that A gets
    // 78.05 / 1000 = 0.07805. Codes without an entry stay 0.
    freqs.prob[protein_code(entry.letter)] = entry.frequency / sum;
  }
  return freqs;
}();

constexpr Quorl_ResFreq kNucleotideComposition = {{0.25, 0.25, 0.25, 0.25}};

using QuorlResComp = std::array<int32_t, 256>;  // how often each letter occurs

// All 0 when nothing was counted.
Quorl_ResFreq Quorl_ResFreqResComp(const QuorlResComp& counts, int32_t alphabet_size) {
  Quorl_ResFreq freqs;
  double sum = 0;
  for (int code = 0; code < alphabet_size; ++code) sum += counts[code];
  // Without this an empty or wholly ambiguous sequence would divide 0 by 0.
  if (sum == 0) return freqs;
  for (int code = 0; code < alphabet_size; ++code) freqs.prob[code] = counts[code] / sum;
  return freqs;
}

// Ambiguous letters don't count.
QuorlResComp QuorlResCompStr(const QuorlScoreBlk& block, const uint8_t* letters, int32_t length) {
  // A nucleotide's code is in the low four bits, so whatever the upper ones hold, a base is
  // counted in one place. Protein bytes are taken whole, and the 256 counters have room for any of
  // them.
  const uint8_t mask = block.is_protein ? 0xFF : 0x0F;
  QuorlResComp counts{};
  for (int32_t i = 0; i < length; ++i) ++counts[letters[i] & mask];
  // Must come before the division, so that the remaining letters alone add up to 1.
  for (uint8_t code : block.ambiguous_res) counts[code] = 0;
  return counts;
}

}  // namespace

const Quorl_ResFreq& Quorl_ResFreqStdComp(uint8_t alphabet) {
  return alphabet == kQuorlna ? kNucleotideComposition : kProteinComposition;
}

const std::array<double, kAminoAcidCodes>& QUORL_GetStandardAaProbabilities() {
  return kProteinComposition.prob;
}

std::string QuorlRepresentativeResidues(int32_t length) {
  int32_t total = 0;
  // Cutting off the fractions gives 991 instead of 1000, which makes each share a little larger:
  // for a length of 1000, A comes to 78050 / 991 = 78.76 before rounding.
  for (const LetterFrequency& entry : Robinson_prob) total += int32_t(entry.frequency);
  std::string letters;
  for (const auto& [letter, frequency] : Robinson_prob) {
    letters.append(Qel_Nint(length * frequency / total), letter);
  }
  // The total is a little low, and so the last letters may not fit.
  if (letters.size() > size_t(length)) letters.resize(length);
  return letters;
}

Quorl_ResFreq Quorl_ResFreqString(const QuorlScoreBlk& block, const uint8_t* letters,
                                  int32_t length) {
  return Quorl_ResFreqResComp(QuorlResCompStr(block, letters, length), block.alphabet_size);
}

Quorl_ResFreq Quorl_FillResidueProbability(std::span<const uint8_t> letters) {
  QuorlResComp counts{};
  for (const uint8_t letter : letters) ++counts[letter];
  // There is no block here to list ambiguous letters, so X alone is left out.
  counts[kResidueX] = 0;
  return Quorl_ResFreqResComp(counts, kAminoAcidCodes);
}

int16_t QuorlScoreFreqCalc(const QuorlScoreBlk& block, Quorl_ScoreFreq* scores,
                           const Quorl_ResFreq& rows, const Quorl_ResFreq& columns) {
  // The loops below index the storage by score, so its range must cover that of the matrix.
  if (scores->prob_storage.empty() || block.min_score < scores->score_min ||
      block.max_score > scores->score_max) {
    return 1;
  }
  // Callers use one distribution for many compositions, and the sums below add to what is there.
  std::ranges::fill(scores->prob_storage, 0.0);
  for (int i = 0; i < block.alphabet_size; ++i) {
    if (rows.prob[i] == 0) continue;
    for (int j = 0; j < block.alphabet_size; ++j) {
      const int32_t score = block.matrix[i][j];
      // Such a cell, kScoreMin for example, would index outside the storage. Its probability is
      // lost, which is why the sum can be below 1.
      if (score < block.min_score || score > block.max_score) continue;  // not a score
      scores->prob(score) += rows.prob[i] * columns.prob[j];
    }
  }

  double sum = 0;
  // They start crossed over, so that the first score found sets both. With none found they stay
  // that way.
  scores->observed_min = scores->score_max;
  scores->observed_max = scores->score_min;
  for (int32_t score = scores->score_min; score <= scores->score_max; ++score) {
    if (scores->prob(score) <= 0) continue;
    sum += scores->prob(score);
    scores->observed_min = std::min(scores->observed_min, score);
    scores->observed_max = score;
  }

  scores->score_avg = 0;
  // Makes up for skipped pairs: with a sum of 0.9, a probability of 0.45 becomes 0.5. The average
  // needs the corrected values. When next to nothing can be scored, it stays 0.
  if (sum > 0.0001) {
    for (int32_t score = scores->observed_min; score <= scores->observed_max; ++score) {
      scores->prob(score) /= sum;
      scores->score_avg += score * scores->prob(score);
    }
  }
  return 0;
}

}  // namespace quorl

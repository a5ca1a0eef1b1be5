/*
 * Scores single letters against groups of similar amino acids, using the frequency ratios of a
 * named matrix. Letters are first mapped to groups, then the standard probabilities are summed for
 * each group, and those sums weight the average ratios from which the scores are taken.
 */
#include "search_core/stats/compressed_alphabet.h"

#include <cmath>
#include <string_view>

#include "search_core/engine/numeric.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/profile_rescale.h"
#include "search_core/stats/residue_freqs.h"

namespace quorl {
namespace {

constexpr std::string_view s_alphabet10 = "IJLMV AST BDENZ KQR G FY P H C W";
constexpr std::string_view s_alphabet15 = "ST IJV LM KR EQZ A G BD P N F Y H C W";
constexpr double kSmallestRatio = 1.0e-8;

}  // namespace

std::optional<SCompressedAlphabet> SCompressedAlphabetNew(const char* matrix, int32_t size,
                                                          double scale_factor) {
  const double lambda = RPSfindUngappedLambda(matrix);
  const _PSIMatrixFrequencyRatios* frequencies = find_frequency_ratios(matrix);
  if (lambda <= 0 || !frequencies) return std::nullopt;

  SCompressedAlphabet alphabet{size, SQuorlScoreMatrix(kAminoAcidCodes, size), {}};
  // Letters in no group keep the value `size`. Their probabilities are summed too, but in a slot
  // that no score reads.
  alphabet.compress_table.fill(static_cast<uint8_t>(size));
  uint8_t group = 0;
  // Each space starts the next group: with size 10, I, J, L, M and V get 0, and A, S and T get 1.
  for (char letter : size == 10 ? s_alphabet10 : s_alphabet15) {
    if (letter == ' ') {
      ++group;
    } else {
      alphabet.compress_table[protein_code(letter)] = group;
    }
  }

  const auto& standard = QUORL_GetStandardAaProbabilities();
  std::array<double, kAminoAcidCodes> group_sums{};
  for (int code = 0; code < kAminoAcidCodes; ++code) {
    group_sums[alphabet.compress_table[code]] += standard[code];
  }
  for (int code = 0; code < kAminoAcidCodes; ++code) {
    // The letter's ratio to each group is the average over the members, weighted by their share.
    std::array<double, kAminoAcidCodes> ratios{};
    for (int member = 0; member < kAminoAcidCodes; ++member) {
      const uint8_t g = alphabet.compress_table[member];
      if (g < size)
        ratios[g] += frequencies->ratios[code][member] * standard[member] / group_sums[g];
    }
    for (int32_t g = 0; g < size; ++g) {
      // A ratio of 1 scores 0. Tiny ratios, and the zeros of the gap row, get the lowest score
      // instead of reaching the logarithm.
      alphabet.matrix[code][g] = ratios[g] < kSmallestRatio
                                     ? kScoreMin
                                     : QUORL_Nint(std::log(ratios[g]) * (scale_factor / lambda));
    }
  }
  return alphabet;
}

}  // namespace quorl

// Letter frequencies of sequences and of the standard compositions, and the score distributions
// that follow from them.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "search_core/engine/residue_codes.h"
#include "search_core/stats/karlin.h"

namespace quorl {

struct QuorlScoreBlk;

// Probabilities by letter code, of either alphabet.
struct Quorl_ResFreq {
  std::array<double, kAminoAcidCodes> prob{};
};

// Robinson and Robinson's amino-acid frequencies, or equal shares of the four bases.
const Quorl_ResFreq& Quorl_ResFreqStdComp(uint8_t alphabet);
// The amino-acid frequencies by letter code; 0 for all that is not one amino acid.
const std::array<double, kAminoAcidCodes>& QUORL_GetStandardAaProbabilities();

// A protein of this length with amino acids in those proportions, equal ones together.
std::string QuorlRepresentativeResidues(int32_t length);

// The frequencies of a sequence without the block's ambiguity residues; all 0 when it has no other.
Quorl_ResFreq Quorl_ResFreqString(const QuorlScoreBlk& block, const uint8_t* letters,
                                  int32_t length);
// Those of a protein without its unknown letters.
Quorl_ResFreq Quorl_FillResidueProbability(std::span<const uint8_t> letters);

// How the matrix scores a letter drawn from `rows` against one drawn from `columns`. `scores` is
// made by Quorl_ScoreFreqNew; 1 when its range does not hold all scores of the matrix.
int16_t QuorlScoreFreqCalc(const QuorlScoreBlk& block, Quorl_ScoreFreq* scores,
                           const Quorl_ResFreq& rows, const Quorl_ResFreq& columns);

}  // namespace quorl

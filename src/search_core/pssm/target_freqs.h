// From aligned sequences to target frequencies: how likely each amino acid is at each position of
// the family that the alignment shows.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "search_core/pssm/alignment_prep.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct QuorlScoreBlk;

// What the weighted sequences show at each position. Sequences that are like many others weigh
// less.
struct _PSISequenceWeights {
  explicit _PSISequenceWeights(uint32_t query_length);

  ScoreTable<double> weighted_freqs;           // observed letter frequencies
  std::vector<double> sigma;                   // distinct letters, summed over the block's columns
  std::vector<double> gapless_column_weights;  // weight of the sequences without a gap
  // Columns of the block with 0 to 20 distinct amino acids.
  std::vector<std::array<int32_t, 21>> distinct_counts;
  std::vector<int32_t> participating;  // rows aligned
};

// Both give a PssmStatus. In a structure group the query is no member of the alignment. Weights are
// raised to the exponent: above 1 rare sequences count for more, with 0 all for the same.
int32_t _PSIComputeSequenceWeights(const _PSIMsa& msa, const std::vector<PSIAlignedBlock>& blocks,
                                   bool structure_group, _PSISequenceWeights* weights,
                                   double exponent = 1);
// Mixes the observed frequencies with those that the score matrix leads one to expect. A pseudo
// count of 0 chooses one for each column; `pseudo_counts` receives those used, if it isn't null.
int32_t _PSIComputeFreqRatios(const _PSIMsa& msa, const _PSISequenceWeights& weights,
                              const std::vector<PSIAlignedBlock>& blocks,
                              const QuorlScoreBlk& block, int32_t pseudo_count,
                              bool structure_group, ScoreTable<double>* freq_ratios,
                              std::vector<double>* pseudo_counts = nullptr);

// In bits, for each position. Only letters count that are more than `least_ratio` times as frequent
// as in the background.
std::vector<double> _PSICalculateInformationContentFromFreqRatios(
    const ScoreTable<double>& freq_ratios, double least_ratio = 0.0001);
std::vector<double> _PSICalculateInformationContentFromScoreMatrix(const QuorlScoreBlk& block,
                                                                   const uint8_t* query,
                                                                   uint32_t query_length,
                                                                   double lambda);

}  // namespace quorl

/*
 * Turns an alignment into weighted letter frequencies, blends those with what the score matrix
 * predicts, and measures the information in the result. _PSIComputeSequenceWeights comes first:
 * for each position it weighs the aligned rows over the columns of the position's block and fills
 * a _PSISequenceWeights. _PSIComputeFreqRatios reads that structure, estimates from the counts of
 * distinct letters how many independent sequences were seen, and uses the estimate to balance
 * observation against pseudocounts. The two functions at the end give bits per position, from the
 * blended frequencies or straight from a score matrix.
 */
#include "search_core/pssm/target_freqs.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "search_core/pssm/row_shares.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr double kEpsilon = 0.0001;  // the least probability that counts
constexpr int kMaxDistinct = kTrueAminoAcids;

// The letters of an alignment, column after column: weights are made from whole columns.
class LetterColumns {
 public:
  // The stride always exceeds the row count, so RowShares may read whole groups of 64 letters, the
  // last column included. For 100 rows it is ((100 / 64 + 1) | 1) * 64 = 3 * 64 = 192.
  explicit LetterColumns(const _PSIMsa& msa)
      : count_(static_cast<int32_t>(msa.query_length())),
        stride_(((msa.row_count() / RowShares::kAtOnce + 1) | 1) * RowShares::kAtOnce),
        letters_(stride_ * msa.query_length()) {
    for (uint32_t row = 0; row < msa.row_count(); ++row) {
      for (uint32_t p = 0; p < msa.query_length(); ++p) {
        letters_[p * stride_ + row] = msa.cells[row][p].residue;
      }
    }
  }
  const uint8_t* operator[](int32_t column) const {
    return letters_.data() + static_cast<size_t>(column) * stride_;
  }
  int32_t count() const { return count_; }

 private:
  int32_t count_;
  size_t stride_;  // from column to column, an odd number of cache lines so that none compete
  std::vector<uint8_t> letters_;
};

// Weighs the aligned rows of one position by how rare their letters are in the columns of its
// block.
std::vector<double> _PSICalculateNormalizedSequenceWeights(const LetterColumns& columns,
                                                           const std::vector<uint32_t>& rows,
                                                           const PSIAlignedBlock& block,
                                                           uint32_t position, double exponent,
                                                           _PSISequenceWeights* weights) {
  RowShares shares(rows);
  bool distinct_seen = false;
  double sigma = 0;
  // A block that no sequence bounds on one of its sides has no columns.
  const bool is_bounded = block.left >= 0 && block.right < columns.count();
  for (int32_t column = block.left; is_bounded && column <= block.right; ++column) {
    const RowShares::Letters letters = shares.add_column(columns[column]);
    sigma += letters.distinct;
    distinct_seen |= letters.distinct > 1;
    // Codes other than the gap and X all count as amino acids, ambiguous ones too, so a column may
    // exceed 20; the cap keeps the index within the 21 counters.
    ++weights->distinct_counts[position][std::min(letters.amino_acids, kMaxDistinct)];
  }
  weights->sigma[position] = sigma;

  std::vector<double> row_weights(shares.sums().begin(), shares.sums().end());
  // Columns in which all rows agree say nothing about rarity, and an unbounded block has no
  // columns at all. Both give equal weights; for the unbounded block the sums are 0 and dividing
  // by them would fail.
  if (!distinct_seen) {
    std::ranges::fill(row_weights, 1.0 / static_cast<double>(rows.size()));
    return row_weights;
  }
  double sum = 0;
  for (double& weight : row_weights) {
    weight /= block.right - block.left + 1;
    // An exponent breaks the total of 1 that the shares have after the division by the block's
    // width, so the weights are scaled again below.
    if (exponent != 1) weight = std::pow(weight, exponent);
    sum += weight;
  }
  for (double& weight : row_weights) weight /= sum;
  return row_weights;
}

// Tests that the frequencies of each position add up to 1, give or take 0.01. Positions with too
// few matching sequences or an X in the query are passed over, as they may rightly have none. A
// position that was skipped for an empty block, yet has enough matching sequences, has a sum of 0
// and fails.
bool _PSICheckSequenceWeights(const _PSIMsa& msa, uint32_t threshold,
                              const _PSISequenceWeights& weights) {
  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    if (msa.num_matching_seqs[p] <= threshold || msa.cells[0][p].residue == kResidueX) continue;
    double sum = 0;
    for (int r = 0; r < kAminoAcidCodes; ++r) sum += weights.weighted_freqs[p][r];
    if (sum < 0.99 || sum > 1.01) return false;
  }
  return true;
}

// A gap counts as an unknown letter.
void _PSISpreadGapWeights(const _PSIMsa& msa, uint32_t threshold, _PSISequenceWeights* weights) {
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    if (msa.num_matching_seqs[p] <= threshold || msa.cells[0][p].residue == kResidueX) continue;
    double* freqs = weights->weighted_freqs[p];
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      // With a gap weight of 0.2, a letter of background 0.08 gains 0.016. The gap's own entry is
      // cleared only after the loop, because each letter's part is taken from it.
      if (std_probs[r] > kEpsilon) freqs[r] += freqs[0] * std_probs[r];
    }
    freqs[0] = 0;
  }
}

// How many different amino acids n independent sequences are expected to show.
constexpr int kMaxObservations = 400;
using ExpectedDistinct = std::array<double, kMaxObservations>;

// Entry n is 20 less the chance of each amino acid to be missing from n draws, (1 - b)^n. With 20
// equal frequencies of 0.05, entry 1 is 1 and entry 2 is 20 - 20 * 0.9025 = 1.95. Entry 0 stays 0,
// which the interpolation in s_effectiveObservations needs as its lower end.
ExpectedDistinct s_initializeExpNumObservations(const AminoAcidFrequencies& background) {
  ExpectedDistinct expected{};
  for (int n = 1; n < kMaxObservations; ++n) {
    expected[n] = kTrueAminoAcids;
    for (double b : background) expected[n] -= std::exp(n * std::log(1 - b));
  }
  return expected;
}

// The number of independent sequences that would show as many distinct letters as the more varied
// half of the position's columns do, less the query.
double s_effectiveObservations(const _PSISequenceWeights& weights, const PSIAlignedBlock& block,
                               uint32_t position, int32_t query_length,
                               const ExpectedDistinct& expected) {
  if (block.left < 0 || block.right >= query_length) return 0;
  // Half the columns, rounded up, taken from the most varied down. If of five columns one has 3
  // distinct letters, three have 2 and one has 1, half is 3 and the average is (3 + 2 * 2) / 3 =
  // 2.33.
  const int32_t half = std::max(1, (block.right - block.left + 2) / 2);
  int32_t columns = 0;
  int32_t total = 0;
  for (int k = kMaxDistinct; k >= 0 && columns < half; --k) {
    const int32_t taken = std::min(weights.distinct_counts[position][k], half - columns);
    columns += taken;
    total += taken * k;
  }
  // Positions that _PSIComputeSequenceWeights skipped have no counts, and the average would divide
  // by zero.
  if (columns == 0) return 0;
  const double average = static_cast<double>(total) / columns;
  double observations = kMaxObservations;
  for (int n = 1; n < kMaxObservations; ++n) {
    if (average >= expected[n]) continue;
    // Interpolates between the entries around the average. With entries 1 and 1.95 for n of 1 and
    // 2, an average of 1.5 gives 2 - 0.45 / 0.95 = 1.53. If no entry exceeds the average, the
    // estimate stays at 400 until the number of aligned rows caps it.
    observations = n - (expected[n] - average) / (expected[n] - expected[n - 1]);
    break;
  }
  observations = std::min<double>(observations, weights.participating[position]);
  return std::max(0.0, observations - 1);
}

// The more a column's letters differ from the background, the less it needs the matrix's opinion
// (Altschul et al. 2009).
double s_columnSpecificPseudocounts(const double* column, const AminoAcidFrequencies& background,
                                    double observations) {
  constexpr double kBackgroundWeight = 5.5;
  constexpr double kNumerator = 0.0457;
  constexpr double kExponent = 0.8;
  constexpr double kWeight = 500;
  constexpr double kUnlimited = 1000000;
  AminoAcidFrequencies mixed;
  double sum = 0;
  for (int k = 0; k < kTrueAminoAcids; ++k) {
    mixed[k] = observations * column[kOrderedResidues[k]] + kBackgroundWeight * background[k];
    sum += mixed[k];
  }
  double relative_entropy = 0;
  for (int k = 0; k < kTrueAminoAcids; ++k) {
    const double q = mixed[k] / sum;
    if (q > kEpsilon) relative_entropy += q * std::log(q / background[k]);
  }
  // The floor on the entropy keeps the power from being a division by zero. An entropy of 1 gives
  // c = 0.0457 and a pseudocount of 500 * 0.0457 / 0.9543, about 24. Below an entropy of about
  // 0.021, c passes 1 and the formula has no useful value, hence kUnlimited.
  const double c = kNumerator / std::pow(std::max(relative_entropy, kEpsilon), kExponent);
  return c < 1 - kEpsilon ? kWeight * c / (1 - c) : kUnlimited;
}

}  // namespace

_PSISequenceWeights::_PSISequenceWeights(uint32_t query_length)
    : weighted_freqs(query_length, kAminoAcidCodes),
      sigma(query_length),
      gapless_column_weights(query_length),
      distinct_counts(query_length),
      participating(query_length) {}

// Adds to the counters and frequencies in `weights`, so it needs a newly made structure. The sums
// are checked before and after the gap weights are spread.
int32_t _PSIComputeSequenceWeights(const _PSIMsa& msa, const std::vector<PSIAlignedBlock>& blocks,
                                   bool structure_group, _PSISequenceWeights* weights,
                                   double exponent) {
  const uint32_t threshold = structure_group ? 0 : 1;  // rows that say nothing by themselves
  const LetterColumns columns(msa);
  std::vector<uint32_t> rows;
  std::vector<uint32_t> previous_rows;
  std::vector<double> row_weights;
  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    rows.swap(previous_rows);
    rows.clear();
    if (blocks[p].size == 0 || msa.num_matching_seqs[p] <= threshold) continue;
    for (uint32_t row = 0; row < msa.row_count(); ++row) {
      if (msa.cells[row][p].aligned) rows.push_back(row);
    }
    if (rows.size() <= threshold) continue;
    // Neighbours with the same rows reuse the weights of the position before; this takes for
    // granted that their blocks are the same too. A match can't come from a skipped position: its
    // list is empty or no longer than the threshold, while this one is longer.
    if (rows == previous_rows) {
      weights->sigma[p] = weights->sigma[p - 1];
      weights->distinct_counts[p] = weights->distinct_counts[p - 1];
    } else {
      row_weights =
          _PSICalculateNormalizedSequenceWeights(columns, rows, blocks[p], p, exponent, weights);
    }
    weights->participating[p] = static_cast<int32_t>(rows.size());
    for (size_t i = 0; i < rows.size(); ++i) {
      const uint8_t residue = msa.cells[rows[i]][p].residue;
      // Such a code has no slot in the table. Its weight is lost, and the check below fails if
      // more than 0.01 goes missing.
      if (residue >= kAminoAcidCodes) continue;
      weights->weighted_freqs[p][residue] += row_weights[i];
      if (residue != 0) weights->gapless_column_weights[p] += row_weights[i];
    }
  }
  if (!_PSICheckSequenceWeights(msa, threshold, *weights)) return kPssmBadWeights;
  _PSISpreadGapWeights(msa, threshold, weights);
  return _PSICheckSequenceWeights(msa, threshold, *weights) ? kPssmSuccess : kPssmBadWeights;
}

int32_t _PSIComputeFreqRatios(const _PSIMsa& msa, const _PSISequenceWeights& weights,
                              const std::vector<PSIAlignedBlock>& blocks,
                              const QuorlScoreBlk& block, int32_t pseudo_count,
                              bool structure_group, ScoreTable<double>* freq_ratios,
                              std::vector<double>* pseudo_counts) {
  constexpr double kPseudocountsAlone = 30;
  constexpr double kMaxPseudocount = 1000000;
  const AminoAcidFrequencies* background = Quorl_GetMatrixBackgroundFreq(block.matrix_name.c_str());
  const _PSIMatrixFrequencyRatios* standard = find_frequency_ratios(block.matrix_name.c_str());
  if (!background || !standard) return kPssmBadParameter;
  const ExpectedDistinct expected = s_initializeExpNumObservations(*background);
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  if (pseudo_counts) pseudo_counts->assign(msa.query_length(), 0);

  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    if (msa.cells[0][p].residue == kResidueX) continue;  // no frequencies: all stay 0
    const double* observed = weights.weighted_freqs[p];
    double alpha = s_effectiveObservations(weights, blocks[p], p,
                                           static_cast<int32_t>(msa.query_length()), expected);
    double beta = pseudo_count != 0 ? pseudo_count
                                    : s_columnSpecificPseudocounts(observed, *background, alpha);
    // The column looks like the background, or the caller's own count is this large. The
    // observations are then dropped, and since alpha is 0, beta cancels out of the ratio; 30 only
    // shows up in pseudo_counts.
    if (beta >= kMaxPseudocount) {
      alpha = 0;
      beta = kPseudocountsAlone;
    }
    if (structure_group && alpha + beta == 0) return kPssmUnknownError;
    if (pseudo_counts) (*pseudo_counts)[p] = beta;
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      if (std_probs[r] <= kEpsilon) continue;
      double pseudo = 0;
      for (int k = 0; k < kAminoAcidCodes; ++k) {
        if (block.matrix[r][k] != kScoreMin) pseudo += observed[k] * standard->ratios[r][k];
      }
      // A mean of the expected and the observed frequency, weighted by beta and alpha. With alpha
      // 10, beta 30, a background of 0.05, pseudo 2 and 0.2 observed, it is 0.05 * (60 + 40) / 40
      // = 0.125, between the expected 0.1 and the observed 0.2.
      const double numerator = beta * pseudo + alpha * observed[r] / std_probs[r];
      (*freq_ratios)[p][r] = std_probs[r] * (numerator / (alpha + beta));
    }
  }
  return kPssmSuccess;
}

std::vector<double> _PSICalculateInformationContentFromFreqRatios(
    const ScoreTable<double>& freq_ratios, double least_ratio) {
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  std::vector<double> bits(freq_ratios.row_count());
  for (size_t p = 0; p < bits.size(); ++p) {
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      if (std_probs[r] <= kEpsilon) continue;
      const double ratio = freq_ratios[p][r] / std_probs[r];
      // A frequency of 0.2 against a background of 0.05 adds 0.2 * log2(4) = 0.4 bits. Letters
      // with a frequency of 0 must not get here, as their logarithm is infinite.
      if (ratio > least_ratio) bits[p] += freq_ratios[p][r] * std::log(ratio) / std::log(2.0);
    }
  }
  return bits;
}

std::vector<double> _PSICalculateInformationContentFromScoreMatrix(const QuorlScoreBlk& block,
                                                                   const uint8_t* query,
                                                                   uint32_t query_length,
                                                                   double lambda) {
  const auto& std_probs = QUORL_GetStandardAaProbabilities();
  std::vector<double> bits(query_length);
  for (size_t p = 0; p < bits.size(); ++p) {
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      if (std_probs[r] <= kEpsilon) continue;
      // The exponent is the natural logarithm of the ratio of target to background frequency. With
      // lambda 0.3, score 4 and background 0.05 it is 1.2, and the letter adds 0.05 * 3.32 * 1.2 /
      // 0.693 = 0.29 bits.
      const double exponent = lambda * block.matrix[query[p]][r];
      bits[p] += std_probs[r] * std::exp(exponent) * exponent / std::log(2.0);
    }
  }
  return bits;
}

}  // namespace quorl

// Position-specific matrices from frequencies and from alignments.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "search_core/engine/numeric.h"
#include "search_core/engine/options.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/pssm/alignment_prep.h"
#include "search_core/pssm/pssm.h"
#include "search_core/pssm/pssm_scaling.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/ungapped_params.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

constexpr std::string_view kQuery =
    "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNLSGAEKAVQVKVKALPDAQFEVVHSLAKWKRQT";

std::vector<uint8_t> protein(std::string_view letters) {
  std::vector<uint8_t> codes;
  for (char c : letters) codes.push_back(protein_code(c));
  return codes;
}

// A score block for BLOSUM62 with gap costs 11 and 1. The matrix name comes first, since the fill
// has no other argument that tells it which matrix to use, and the parameters for
// position-specific matrices are copied only after the standard and ideal ones have been computed.
struct Block : QuorlScoreBlk {
  Block() : QuorlScoreBlk(kZorvstdaa, 1) {
    matrix_name = "BLOSUM62";
    Quorl_ScoreBlkMatrixFill(this, nullptr);
    Quorl_ScoreBlkKbpIdealCalc(this);
    Quorl_KarlinBlkGappedCalc(&kbp_gap_std[0], 11, 1, "BLOSUM62", nullptr);
    kbp_gap_psi[0] = kbp_gap_std[0];
    kbp_psi[0] = *kbp_ideal;
  }
};

// What BLOSUM62 expects opposite each letter of the query.
ScoreTable<double> standard_frequencies(const std::vector<uint8_t>& query) {
  const auto& probs = QUORL_GetStandardAaProbabilities();
  ScoreTable<double> freqs(query.size(), kAminoAcidCodes);
  for (size_t p = 0; p < query.size(); ++p) {
    for (int r = 0; r < kAminoAcidCodes; ++r) {
      // The background chance times the ratio for the pair. Dividing by the background again gives
      // the ratio, whose logarithm over lambda is the unrounded BLOSUM62 score, so the tests know
      // which scores to expect.
      freqs[p][r] = probs[r] * find_frequency_ratios("BLOSUM62")->ratios[query[p]][r];
    }
  }
  return freqs;
}

TEST(PssmFromFrequencies, StandardFrequenciesGiveTheStandardScores) {
  Block block;
  const auto query = protein(kQuery);
  PSIMatrix pssm;
  ASSERT_EQ(PSICreatePssmFromFrequencyRatios(query.data(), query.size(), &block,
                                             standard_frequencies(query), 1, &pssm),
            kPssmSuccess);
  for (size_t p = 0; p < query.size(); ++p) {
    for (uint8_t r : kOrderedResidues) {
      // Rescaling and rounding may move a score by one step; the extra 0.01 only absorbs the
      // comparison in floating point.
      EXPECT_NEAR(pssm.pssm[p][r], block.matrix[query[p]][r], 1.01) << p;
    }
    EXPECT_EQ(pssm.pssm[p][0], kScoreMin);
  }
  EXPECT_NEAR(pssm.lambda_ungapped, block.kbp_ideal->Lambda, 0.01);
  // 0.267 and 0.041 are the gapped lambda and K of BLOSUM62 with costs 11 and 1. Kappa is the
  // ungapped value of this matrix, corrected by the ratio of gapped to ideal K.
  EXPECT_EQ(pssm.lambda, 0.267);
  EXPECT_NEAR(pssm.kappa, pssm.kappa_ungapped * 0.041 / block.kbp_ideal->K, 1e-12);
}

TEST(PssmFromFrequencies, AFinerScaleKeepsTheParametersOfOrdinaryScores) {
  Block block;
  const auto query = protein(kQuery);
  const auto frequencies = standard_frequencies(query);
  PSIMatrix ordinary;
  PSIMatrix fine;
  ASSERT_EQ(PSICreatePssmFromFrequencyRatios(query.data(), query.size(), &block, frequencies, 1,
                                             &ordinary),
            0);
  ASSERT_EQ(
      PSICreatePssmFromFrequencyRatios(query.data(), query.size(), &block, frequencies, 100, &fine),
      0);
  // All scores are the logarithms of the frequencies, stretched by one factor near 1.
  const auto exact = [&](size_t p, uint8_t r) {
    return std::log(find_frequency_ratios("BLOSUM62")->ratios[query[p]][r]) /
           block.kbp_ideal->Lambda;
  };
  const uint8_t M = protein_code('M');
  // The query starts with M, and M against M has a clearly positive score, so it serves to measure
  // the factor that all other scores must share.
  const double factor = fine.pssm[0][M] / 100.0 / exact(0, M);
  EXPECT_NEAR(factor, 1, 0.05);
  for (size_t p = 0; p < query.size(); ++p) {
    for (uint8_t r : kOrderedResidues) {
      // Rounding to hundredths costs up to 0.005. The factor carries such an error too, which
      // grows for scores larger than that of M, hence the wider margin.
      EXPECT_NEAR(fine.pssm[p][r] / 100.0, exact(p, r) * factor, 0.02);
    }
  }
  // Lambda is reported for ordinary scores, so it must not shrink to a hundredth when the scores
  // are a hundred times as large.
  EXPECT_NEAR(fine.lambda_ungapped, ordinary.lambda_ungapped, 0.01);
}

// With nothing but X and no frequencies there is no positive score, and so no lambda to scale
// towards. Both the plain and the finer scale have to give up with an error; a search that kept
// trying would hang the test here.
TEST(PssmFromFrequencies, AMatrixWithoutLambdaFailsInsteadOfScalingForEver) {
  const std::vector<uint8_t> unknown(40, kResidueX);
  const ScoreTable<double> nothing(unknown.size(), kAminoAcidCodes);
  for (double scale : {1.0, 100.0}) {
    Block block;
    PSIMatrix pssm;
    EXPECT_NE(PSICreatePssmFromFrequencyRatios(unknown.data(), unknown.size(), &block, nothing,
                                               scale, &pssm),
              kPssmSuccess);
  }
}

// Lambda exists only if the mean score is negative and some score is positive. With a single row,
// rounding at one factor can break this although a neighbouring factor is fine, so the search has
// to go on past such a trial and still succeed.
TEST(PssmFromFrequencies, ASmallMatrixIsScaledPastFactorsWithoutLambda) {
  constexpr int kHundredths[] = {-102, -155, -334, -218, 2,    -292, -564, 123, -148, 559,
                                 588,  183,  -270, -46,  -149, 20,   -72,  44,  -156, 320};
  Block block;
  const std::vector<uint8_t> query = protein("M");
  ScoreTable<double> freqs(1, kAminoAcidCodes);
  for (int i = 0; i < kTrueAminoAcids; ++i) {
    const uint8_t r = trueCharPositions[i];
    // Turns a wanted score back into a frequency, the reverse of log(frequency / background) /
    // lambda. An entry of 588 stands for a score of 5.88.
    freqs[0][r] = QUORL_GetStandardAaProbabilities()[r] *
                  std::exp(kHundredths[i] / 100.0 * block.kbp_ideal->Lambda);
  }
  PSIMatrix pssm;
  ASSERT_EQ(PSICreatePssmFromFrequencyRatios(query.data(), 1, &block, freqs, 1, &pssm),
            kPssmSuccess);
  EXPECT_GT(pssm.lambda_ungapped, 0);
}

// Rows as letters: '-' is a gap, '.' not aligned. Row 0 is the query.
PSIMsa alignment(const std::vector<std::string_view>& rows) {
  // The first row sets the width, so no row may be longer. The second argument leaves the query
  // out of the count, although it is stored as row 0.
  PSIMsa msa(static_cast<uint32_t>(rows[0].size()), static_cast<uint32_t>(rows.size()) - 1);
  for (uint32_t row = 0; row < rows.size(); ++row) {
    for (uint32_t p = 0; p < rows[row].size(); ++p) {
      // A gap is an aligned cell with the gap's code, while a '.' leaves the cell as it was
      // constructed, not aligned.
      if (rows[row][p] != '.') msa[row][p] = {protein_code(rows[row][p]), true};
    }
  }
  return msa;
}

// Runs the whole way from rows to matrix with a fresh score block, so no call inherits parameters
// from another. The status is returned unchecked because some tests expect a failure.
int32_t create(const std::vector<std::string_view>& rows, PSIMatrix* pssm,
               PSIDiagnosticsResponse* diagnostics = nullptr, bool structure_group = false) {
  Block block;
  PSIQuorlOptions options{};
  options.compatibility_mode = structure_group;
  options.scaling_factor = kPSSM_NoProfscanScaling;
  const PSIMsa msa = alignment(rows);
  const PSIDiagnosticsRequest request = PSIDiagnosticsRequestNewEx(true);
  return PSICreatePssmWithDiagnostics(&msa, &options, &block, &request, pssm, diagnostics);
}

// Most trial matrices are judged by how common finer scores are.
TEST(PssmFromFrequencies, ScalingEndsAsIfEachTrialHadItsLambda) {
  std::mt19937 random(11);
  for (int round = 0; round < 400; ++round) {
    // Three rounds in four have up to 300 rows and the fourth at most 8, where few scores make
    // lambda jump between trials. Likewise every fifth round may spread its scores much wider.
    const auto length = static_cast<size_t>(1 + random() % (round % 4 ? 300 : 8));
    const int32_t spread = 100 + static_cast<int32_t>(random() % (round % 5 ? 1500 : 9000));
    const int32_t mean = -static_cast<int32_t>(random() % 400);
    std::vector<uint8_t> query(length);
    _PSIInternalPssmData internal(length);
    for (size_t p = 0; p < length; ++p) {
      query[p] = random() % 20 ? protein_code('A') : kResidueX;
      for (int r = 0; r < kAminoAcidCodes; ++r) {
        // Even chances from -spread to spread around a mean of zero or less, so that most matrices
        // can have a lambda. One cell in fifty gets kScoreMin instead.
        const int32_t chance = static_cast<int32_t>(random() % (2 * spread + 1)) - spread;
        internal.scaled_pssm[p][r] = random() % 50 ? mean + chance : kScoreMin;
      }
    }
    Block block;
    SQuorlScoreMatrix expected(length, kAminoAcidCodes);
    // The slow reference: each trial fills the complete matrix and solves for its lambda.
    // `expected` is overwritten every time, so afterwards it holds the last factor tried, and that
    // is what _PSIScaleMatrix has to end with.
    seek_scale(block.kbp_ideal->Lambda, [&](double factor) -> std::optional<double> {
      for (size_t p = 0; p < length; ++p) {
        for (int r = 0; r < kAminoAcidCodes; ++r) {
          const int32_t score = internal.scaled_pssm[p][r];
          expected[p][r] =
              score == kScoreMin ? score : QUORL_Nint(score * factor / kPSIScaleFactor);
        }
      }
      const Quorl_ScoreFreq scores = _PSIComputeScoreProbabilities(expected, query.data());
      const double lambda = Quorl_KarlinLambdaNR(scores.observed(), kInitialLambda);
      // A lambda that is not positive means that there is none, and the search is told so rather
      // than given a number to steer by.
      return lambda > 0 ? std::optional(lambda) : std::nullopt;
    });
    _PSIScaleMatrix(&internal, query.data(), &block);
    for (size_t p = 0; p < length; ++p) {
      // Compared for equality, without a tolerance: a shortcut that picks another factor shows up
      // as soon as one score rounds differently.
      ASSERT_TRUE(std::equal(expected[p], expected[p] + kAminoAcidCodes, internal.pssm[p]))
          << "round " << round << ", row " << p;
    }
  }
}

TEST(PssmFromAlignment, ConservedPositionsScoreHigherThanVariedOnes) {
  PSIMatrix pssm;
  PSIDiagnosticsResponse diagnostics;
  //                                       C at 10 is conserved, V at 4 is not
  ASSERT_EQ(create({"MKTAVIAKQRCISFVKSHFSRQLEERLGLW", "MRSGLLSRERCLTYIRTHYTRELDDKIGVW",
                    "LKTPEVAHNKCVSWVQSNFARNMEEQLALW", "IQNAKMCKDRCMAFAKAHLSKQIQERVGFW",
                    "MKDSWFAPQHCISLLESQFGHQLNTRLNIW"},
                   &pssm, &diagnostics),
            kPssmSuccess);
  const uint8_t C = protein_code('C');
  const uint8_t V = protein_code('V');
  // BLOSUM62 gives 9 for C with C and 4 for V with V. The conserved column must reach its standard
  // score, and the column with V, L, E, K and W must stay below it.
  EXPECT_GE(pssm.pssm[10][C], 9);
  EXPECT_LT(pssm.pssm[4][V], 4);
  EXPECT_GT(diagnostics.information_content[10], 2 * diagnostics.information_content[4]);
  // The query counts as one of the five. All rows are aligned from end to end, so the interval is
  // the full 30 columns.
  EXPECT_EQ(diagnostics.num_matching_seqs[4], 5u);
  EXPECT_EQ(diagnostics.interval_sizes[4], 30u);
  EXPECT_NEAR(diagnostics.gapless_column_weights[4], 1, 1e-9);
  EXPECT_NEAR(diagnostics.weighted_residue_freqs[10][C], 1, 1e-9);
  EXPECT_TRUE(diagnostics.residue_freqs.empty());
}

TEST(PssmFromAlignment, ABlockThatEndsInGapsHasNoColumns) {
  PSIMatrix pssm;
  PSIDiagnosticsResponse diagnostics;
  ASSERT_EQ(create({"MKTAVIAKQR", "LKTPEVAHN-"}, &pssm, &diagnostics, true), kPssmSuccess);
  // The gap in the last column is enough to leave every sigma at zero, not just that of its own
  // column.
  EXPECT_EQ(diagnostics.sigma, std::vector<double>(10, 0.0));
  // The query has M here, yet L gets the whole weight: in this mode the query's own letter has no
  // share.
  EXPECT_EQ(diagnostics.weighted_residue_freqs[0][protein_code('L')], 1);
}

TEST(PssmFromAlignment, RefusesFaultyAlignments) {
  struct Case {
    std::vector<std::string_view> rows;
    int32_t status;
  };
  // A gap in the query itself, one that opens the aligned part of a row, and one that closes it.
  // The '.' beside the last two puts the edge of the aligned part inside the row.
  for (const Case& c : {Case{{"MKTA-IAKQR", "MRSGLLSREH"}, kPssmGapInQuery},
                        Case{{"MKTAVIAKQR", "..-GLLSREH"}, kPssmStartingGap},
                        Case{{"MKTAVIAKQR", "MRSGLLSR-."}, kPssmEndingGap}}) {
    PSIMatrix pssm;
    EXPECT_EQ(create(c.rows, &pssm), c.status) << c.rows[1];
  }
  PSIMatrix pssm;
  PSIQuorlOptions options{};
  EXPECT_EQ(PSICreatePssm(nullptr, &options, nullptr, &pssm), kPssmBadParameter);
}

TEST(AlignmentPreparation, RemovesWhatOnlyRepeatsOtherRows) {
  const std::string_view query = "MKTAYIAKQRQISFVKSHFSXRQLEERLGLIEVQAPILSR";
  std::string one_off(query);
  one_off[5] = 'W';
  std::string same_as_one_off = one_off;
  same_as_one_off[30] = 'W';  // 95% like the row before, so it goes
  const _PSIMsa msa(alignment({query, query, one_off, same_as_one_off}));
  // The query and one_off remain. One difference is enough to escape the query, which removes
  // exact repeats only, but not to escape another row: 38 of 39 letters agree, as the X is not
  // counted.
  EXPECT_EQ(msa.row_count(), 2u);
  EXPECT_EQ(msa.cells[1][5].residue, protein_code('W'));

  // Only the part that repeats the query is purged.
  std::string half(query);
  for (int i = 25; i < 40; ++i) half[i] = 'W';
  // The break splits the row into two runs that are judged apart. Without it 24 of 39 letters
  // would agree with the query, which is too few, and the whole row would stay.
  half[24] = '.';
  const _PSIMsa partly(alignment({query, half}));
  EXPECT_FALSE(partly.cells[1][3].aligned);
  EXPECT_TRUE(partly.cells[1][30].aligned);
}

// Purges the second row letter by letter.
void purge_plainly(const PSIMsaResidue* first, PSIMsaResidue* second, uint32_t length,
                   bool is_query) {
  const std::vector<PSIMsaResidue> before(second, second + length);
  uint32_t end = 0;
  for (uint32_t from = 0; from < length; from = end + 1) {
    const auto joined = [&](uint32_t p) {
      // Against the query, a run ends where the second row is not aligned. Between two other rows
      // it ends only where neither is, so letters that just one of them has count as differences.
      return p < length && (before[p].aligned || (!is_query && first[p].aligned));
    };
    // In the first run the purge starts at column 0, even if the run opens with X. In later runs
    // it starts at the first counted letter, so an X before that survives, whereas one at the end
    // of a run goes.
    uint32_t start = from == 0 ? 0 : length;
    int counted = 0;
    int identical = 0;
    for (end = from; joined(end); ++end) {
      if (first[end].residue == kResidueX || before[end].residue == kResidueX) continue;
      start = std::min(start, end);
      ++counted;
      identical +=
          first[end].aligned && before[end].aligned && first[end].residue == before[end].residue;
    }
    // The query removes full matches only, other rows from 94% on: 47 of 50 is purged, 46 of 49 is
    // not. A run of nothing but X has no counted letters and is left alone, which also avoids a
    // division by zero.
    if (counted > 0 && static_cast<double>(identical) / counted >= (is_query ? 1.0 : 0.94)) {
      std::fill(second + start, second + end, PSIMsaResidue{});
    }
  }
}

// Families of near copies with ends, holes and unknown letters, more than are compared at once.
TEST(AlignmentPreparation, ManyRowsArePurgedAsIfEachPairWereCompared) {
  std::mt19937 random(7);
  const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  const auto letter = [&] { return "ACDEFGHIKLMNPQRSTVWY"[below(20)]; };
  for (const uint32_t length : {30u, 150u}) {
    std::vector<std::string> families(12, std::string(length, 'M'));
    for (std::string& family : families) std::ranges::generate(family, letter);
    std::vector<std::string> rows{families[0]};
    while (rows.size() < 300) {
      std::string& row = rows.emplace_back(families[below(12)]);
      for (uint32_t changes = below(length / 8); changes > 0; --changes) {
        row[below(length)] = below(8) == 0 ? 'X' : letter();
      }
      std::fill_n(row.begin(), below(length / 10), '.');
      // The hole starts at length - 6 at the latest and has at most 5 letters, so it stays inside
      // the row.
      if (below(4) == 0) std::fill_n(row.begin() + below(length - 5), 1 + below(5), '.');
    }
    const PSIMsa given = alignment({rows.begin(), rows.end()});
    PSIMsa expected = given;
    for (uint32_t row = 1; row < rows.size(); ++row) {
      purge_plainly(expected[0], expected[row], length, true);
    }
    // Neighbours are compared first, then rows ever further apart. The order matters, because a
    // purge changes the cells that later comparisons see.
    for (uint32_t distance = 1; distance < rows.size(); ++distance) {
      for (uint32_t row = 1; row + distance < rows.size(); ++row) {
        purge_plainly(expected[row], expected[row + distance], length, false);
      }
    }
    testing::with_each_form([&] {
      const _PSIMsa msa(given);
      uint32_t next = 1;
      for (uint32_t row = 1; row < rows.size(); ++row) {
        const std::span cells(expected[row], length);
        // A row without any aligned cell is dropped and the following ones move up, so `next`
        // walks through the result separately.
        if (std::ranges::none_of(cells, &PSIMsaResidue::aligned)) continue;
        ASSERT_LT(next, msa.row_count());
        EXPECT_TRUE(std::ranges::equal(cells, std::span(msa.cells[next++], length),
                                       [](PSIMsaResidue a, PSIMsaResidue b) {
                                         return a.aligned == b.aligned && a.residue == b.residue;
                                       }))
            << row;
      }
      EXPECT_EQ(next, msa.row_count());
      // Guards the input: enough rows have to survive and enough have to vanish for the comparison
      // to mean something.
      EXPECT_GT(next, 20u);
      EXPECT_LT(next, 280u);
    });
  }
}

// A column's block is the overlap of the rows aligned there. Column 0 has the query and the first
// row, 0 to 7; column 4 has all three, 2 to 7.
TEST(AlignmentPreparation, BlocksAreTheRunsThatAllSequencesShare) {
  const _PSIMsa msa(alignment({"MKTAYXAKQR", "WWWWWWWW..", "..HHHHHHHH"}));
  const auto blocks = _PSIComputeAlignmentBlocks(msa);
  EXPECT_EQ(blocks[0].left, 0);
  EXPECT_EQ(blocks[0].right, 7);
  EXPECT_EQ(blocks[4].left, 2);
  EXPECT_EQ(blocks[4].right, 7);
  EXPECT_EQ(blocks[9].left, 2);
  EXPECT_EQ(blocks[4].size, 5u);  // the X does not count
  // Column 5 is the X itself, and there all six columns from 2 to 7 count.
  EXPECT_EQ(blocks[5].size, 6u);
}

}  // namespace
}  // namespace quorl

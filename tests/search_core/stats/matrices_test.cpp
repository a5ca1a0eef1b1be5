// Score matrices and what is derived from their frequency data.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <string>

#include "search_core/stats/alphabet.h"
#include "search_core/stats/compressed_alphabet.h"
#include "search_core/stats/frequency_data.h"
#include "search_core/stats/gapped_tables.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/profile_rescale.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/standard_matrices.h"
#include "search_core/stats/ungapped_params.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

int32_t score(const QuorlScoreBlk& block, char a, char b) {
  return block.matrix[protein_code(a)][protein_code(b)];
}

TEST(ProteinMatrix, BuiltInMatricesAreFoundByExactNameInAnyCase) {
  for (const char* name : {"blosum62", "BLOSUM62", "Blosum62"}) {
    EXPECT_EQ(ZORVSM_GetStandardMatrix(name), &ZORVSM_Blosum62) << name;
  }
  // Names that lengthen or cut short a real one must not match, nor may the empty name.
  for (const char* name : {"BLOSUM62X", "BLOSUM6", "PAM100", "", "B"}) {
    EXPECT_EQ(ZORVSM_GetStandardMatrix(name), nullptr) << name;
  }
  EXPECT_EQ(ZORVSM_GetScore(&ZORVSM_Blosum62, 'w', kZORVstdaa.find('W')), 11);
  EXPECT_EQ(ZORVSM_GetScore(&ZORVSM_Blosum62, 'U', 'A'), -4);
  UnpackedScoreMatrix table;
  ZORVSM_Unpack(&ZORVSM_Pam30, &table);
  EXPECT_EQ(table['b']['Z'], 0);
  EXPECT_EQ(table['O']['A'], -17);
}

TEST(ProteinMatrix, FillsTheScoreBlock) {
  QuorlScoreBlk block(kZorvstdaa, 1);
  block.matrix_name = "BLOSUM62";
  ASSERT_EQ(Quorl_ScoreBlkMatrixFill(&block, nullptr), 0);
  EXPECT_EQ(score(block, 'W', 'W'), 11);
  EXPECT_EQ(score(block, '*', '*'), 1);
  EXPECT_EQ(score(block, 'U', 'O'), -1);
  EXPECT_EQ(score(block, 'B', 'Z'), 0);
  // A gap has no score, and kScoreMin marks that. The marker stays out of the range, or min_score
  // below would not be -4.
  EXPECT_EQ(score(block, '-', 'A'), kScoreMin);
  EXPECT_EQ(block.min_score, -4);
  EXPECT_EQ(block.max_score, 11);
  block.matrix_name = "NOSUCH";
  block.allow_matrix_file = true;
  EXPECT_EQ(Quorl_ScoreBlkMatrixFill(&block, nullptr), -1);
}

// The published scores are the rounded logarithms of the frequency data (but for six PAM cells that
// lie next to a half).
TEST(ProteinMatrix, ScoresAndFrequencyDataAgree) {
  int exceptions = 0;
  for (const ProteinGapTable& table : protein_gap_tables()) {
    const char* name = table.name.data();
    const MatrixFrequencyData* data = find_frequency_data(name);
    ASSERT_TRUE(data && Quorl_FrequencyDataIsAvailable(name)) << name;
    double sum = 0;
    for (double p : data->background) sum += p;
    EXPECT_NEAR(sum, 1, 1e-8) << name;
    const _PSIMatrixFrequencyRatios& ratios = *find_frequency_ratios(name);
    const bool third_bits =
        table.name == "BLOSUM45" || table.name == "BLOSUM50" || table.name == "PAM250";
    for (uint8_t a : kOrderedResidues) {
      for (uint8_t b : kOrderedResidues) {
        // Published scores are in half bits, or in third bits for the three matrices above. W with
        // W in BLOSUM62 has the ratio 38.1077833: log2 gives 5.252, doubled 10.504, and the
        // published score is 11.
        const double exact = std::log2(ratios.ratios[a][b]) * (third_bits ? 3 : 2);
        const int published = ZORVSM_GetScore(ZORVSM_GetStandardMatrix(name), a, b);
        EXPECT_LT(std::fabs(exact - published), 0.55) << name << int(a) << " " << int(b);
        // The bound of 0.55 lets the six cells pass, and this count keeps them at six. They lie
        // off the diagonal, so each is met twice, as a, b and as b, a.
        exceptions += std::fabs(exact - published) > 0.5;
      }
    }
  }
  EXPECT_EQ(exceptions, 2 * 6);  // each in both orders
}

TEST(ProteinMatrix, FrequencyRatiosOfSpecialLetters) {
  const auto& ratios = find_frequency_ratios("BLOSUM62")->ratios;
  auto ratio = [&](char a, char b) { return ratios[protein_code(a)][protein_code(b)]; };
  EXPECT_NEAR(ratio('A', 'A'), 3.9029407, 5e-8);
  EXPECT_NEAR(ratio('W', 'W'), 38.1077833, 5e-8);
  EXPECT_NEAR(ratio('B', 'B'), 4.43758048, 5e-9);
  EXPECT_NEAR(ratio('B', 'A'), 0.564459671, 5e-10);
  // These ratios agree with the scores of the filled block in half bits: 2 * log2(0.75) = -0.83
  // becomes -1, 2 * log2(0.25) is -4, and 2 * log2(1.333) = 0.83 becomes 1.
  EXPECT_EQ(ratio('X', 'W'), 0.75);
  EXPECT_EQ(ratio('O', 'U'), 0.75);
  EXPECT_EQ(ratio('*', 'X'), 0.25);
  EXPECT_EQ(ratio('*', '*'), 1.333);
  EXPECT_EQ(ratio('-', 'A'), 0);
  // Unlike the standard matrices, ratios are looked up with the case as given. BLOSUM62_20 has
  // ratios but no frequency data, so one lookup can succeed where the other fails.
  EXPECT_EQ(find_frequency_ratios("blosum62"), nullptr);
  EXPECT_NE(find_frequency_ratios("BLOSUM62_20"), nullptr);
  EXPECT_FALSE(Quorl_FrequencyDataIsAvailable("BLOSUM62_20"));
}

TEST(NucleotideMatrix, PartialMatchesScoreByWhatTheyCanStandFor) {
  QuorlScoreBlk block(kQuorlna, 1);
  block.match_reward = 2;
  block.mismatch_penalty = -3;
  ASSERT_EQ(Quorl_ScoreBlkMatrixFill(&block, nullptr), 0);
  enum { A = 0, C = 1, R = 4, N = 14, kGap = 15 };
  EXPECT_EQ(block.matrix[A][A], 2);
  EXPECT_EQ(block.matrix[A][C], -3);
  // R stands for A or G, so the mean is (2 - 3) / 2 = -0.5.
  EXPECT_EQ(block.matrix[A][R], -1);  // -0.5 rounds away from zero
  // N can be any base: (2 - 3 - 3 - 3) / 4 = -1.75, which rounds to -2.
  EXPECT_EQ(block.matrix[N][A], -2);
  // This is half of the lowest 32-bit integer, which leaves room to add ordinary penalties without
  // overflow.
  EXPECT_EQ(block.matrix[C][kGap], -1073741824);
  EXPECT_EQ(block.min_score, -3);
  EXPECT_EQ(block.max_score, 2);
}

// Rewinds between writing and reading, as C requires, and closes the file itself, so the reader
// must leave it open. The temporary file vanishes on closing.
int16_t read_matrix(const std::string& text, QuorlScoreBlk* block) {
  FILE* file = std::tmpfile();
  std::fwrite(text.data(), 1, text.size(), file);
  std::rewind(file);
  const int16_t status = QuorlScoreBlkProteinMatrixRead(block, file);
  std::fclose(file);
  return status;
}

TEST(MatrixFile, ReadsCommentsMissingValuesAndShortRows) {
  QuorlScoreBlk block(kZorvstdaa, 1);
  // The lower-case r names column R, na means no score, and -1.5 rounds to -2. Row R lacks its
  // third value, which then counts as no score too. Of the three comments just the one above the
  // column line is kept.
  ASSERT_EQ(read_matrix("# my matrix\n\n  A  r X # columns\nA 4 na -1.5\n# between\nR -2 5\n"
                        "X 1 2 3\n",
                        &block),
            0);
  ASSERT_EQ(block.comments.size(), 1u);
  EXPECT_EQ(block.comments[0], " my matrix");
  EXPECT_EQ(score(block, 'A', 'A'), 4);
  EXPECT_EQ(score(block, 'A', 'R'), kScoreMin);
  EXPECT_EQ(score(block, 'A', 'X'), -2);
  // U has no column in this text and takes the score of X.
  EXPECT_EQ(score(block, 'A', 'U'), -2);
  EXPECT_EQ(score(block, 'R', 'X'), kScoreMin);
  QuorlScoreBlkMaxScoreSet(&block);
  EXPECT_EQ(block.min_score, -2);
}

TEST(MatrixFile, LettersOutsideTheAlphabetLeaveTheSentinelUnscored) {
  QuorlScoreBlk block(kZorvstdaa, 1);
  // The letters 1 and 0xE9 are accepted, but their nines must not land under code 0, the row and
  // column of the sentinel.
  ASSERT_EQ(read_matrix("A 1 \xE9\nA 4 9 9\n1 9 9 9\n\xE9 9 9 9\n", &block), 0);
  EXPECT_EQ(score(block, 'A', 'A'), 4);
  for (int i = 0; i < kAminoAcidCodes; ++i) {
    EXPECT_EQ(block.matrix[0][i], kScoreMin);
    EXPECT_EQ(block.matrix[i][0], kScoreMin);
  }
}

TEST(MatrixFile, TheHighestScoreOfAllStaysOutOfTheStatistics) {
  QuorlScoreBlk block(kZorvstdaa, 1);
  ASSERT_EQ(read_matrix("A R\nA 32767 -1\nR -1 1\n", &block), 0);
  QuorlScoreBlkMaxScoreSet(&block);
  EXPECT_EQ(block.max_score, 1);
  Quorl_ScoreBlkKbpIdealCalc(&block);
  // A with A is left out, so -1 has the weight 2 * A * R and 1 has R * R. For scores of 1 and -1
  // lambda is the logarithm of the quotient of these weights: ln(2 * 78.05 / 51.29) = 1.113.
  EXPECT_NEAR(block.kbp_ideal->Lambda, std::log(2 * 78.05 / 51.29), 1e-4);  // of A and R
}

TEST(MatrixFile, RefusesMalformedFiles) {
  const std::string head = "A R\nA 1 2\n";
  std::string too_many_rows = head;
  for (int i = 0; i < 28; ++i) too_many_rows += "R 1 2\n";
  // Two columns and two full rows are enough, as the test above shows. These texts have fewer, or
  // spoil a further row: no final newline, no value, one value too many, trailing characters, a
  // number beyond 16 bits, nan or an overlong line. The last text has 29 rows.
  for (const std::string& text :
       {std::string(), std::string("# only a comment\n"), std::string("A R\n"), head,
        std::string("A\nA 1\nR 1\n"), head + "R 1 2", head + "R\n", head + "R 1 2 3\n",
        head + "R 1 x\n", head + "R 1 2x\n", head + "R 1 40000\n", head + "R 1 nan\n",
        head + "R 1 " + std::string(520, ' ') + "2\n", too_many_rows}) {
    QuorlScoreBlk block(kZorvstdaa, 1);
    EXPECT_EQ(read_matrix(text, &block), 2) << text;
  }
}

TEST(CompressedAlphabet, GroupsSimilarAminoAcids) {
  const auto ten = SCompressedAlphabetNew("BLOSUM62", 10, 100);
  const auto fifteen = SCompressedAlphabetNew("BLOSUM62", 15, 100);
  ASSERT_TRUE(ten && fifteen);
  auto group = [](const auto& alphabet, char letter) {
    return alphabet->compress_table[protein_code(letter)];
  };
  for (char c : {'I', 'J', 'L', 'M', 'V'}) EXPECT_EQ(group(ten, c), 0);
  EXPECT_EQ(group(ten, 'W'), 9);
  EXPECT_EQ(group(fifteen, 'T'), 0);
  EXPECT_EQ(group(fifteen, 'W'), 14);
  // Letters outside the groups 0 to 14 get the number of groups as their code.
  for (char c : {'X', 'U', 'O', '*', '-'}) EXPECT_EQ(group(fifteen, c), 15);
  const uint8_t W = protein_code('W');
  // The cell comes from a single ratio: ln(38.1078) = 3.6404, times 100 / 0.3176, gives 1146. The
  // 100 is the scale passed in above.
  EXPECT_EQ(ten->matrix[W][9],
            std::lround(std::log(find_frequency_ratios("BLOSUM62")->ratios[W][W]) * 100 / 0.3176));
  EXPECT_GT(ten->matrix[protein_code('L')][0], 0);
  EXPECT_EQ(ten->matrix[0][0], kScoreMin);
  EXPECT_FALSE(SCompressedAlphabetNew("NOSUCH", 10, 100));
}

TEST(ProfileRescale, KeepsLambdaUnderTheQueryComposition) {
  // A "profile" whose rows are those of BLOSUM62 for one protein, at a hundredfold resolution.
  QuorlScoreBlk block(kZorvstdaa, 1);
  block.matrix_name = "BLOSUM62";
  Quorl_ScoreBlkMatrixFill(&block, nullptr);
  std::string letters;
  for (int i = 0; i < 12; ++i)
    letters += "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNLSGAEKAVQ";
  const int32_t length = static_cast<int32_t>(letters.size());
  std::vector<uint8_t> query;
  SQuorlScoreMatrix profile(length, kAminoAcidCodes);
  for (int32_t i = 0; i < length; ++i) {
    query.push_back(protein_code(letters[i]));
    for (int j = 0; j < kAminoAcidCodes; ++j) {
      const int32_t cell = block.matrix[query[i]][j];
      // kScoreMin is a marker and not a score; multiplied, it would no longer be recognised.
      profile[i][j] = cell == kScoreMin ? cell : cell * 100;
    }
  }
  const auto rescaled = RPSRescalePssm(100, length, query.data(), length, profile, block);
  ASSERT_TRUE(rescaled);
  EXPECT_EQ((*rescaled)[0][0], kScoreMin);
  EXPECT_EQ((*rescaled)[0][kResidueX], profile[0][kResidueX]);
  // Row 0 belongs to M, the first letter, so this is the large score of M with itself and rounding
  // hardly affects the quotient.
  const double factor = double((*rescaled)[0][protein_code('M')]) / profile[0][protein_code('M')];
  EXPECT_GT(factor, 0.8);
  EXPECT_LT(factor, 1.2);

  profile[3][4] = 1 << 30;  // from a damaged file
  EXPECT_FALSE(RPSRescalePssm(100, length, query.data(), length, profile, block));
  const std::vector<uint8_t> unknown(length, kResidueX);
  // Replaces the extreme cell, so that the failure below comes from the query, which has no known
  // letter to form a composition.
  profile[3][4] = 0;
  EXPECT_FALSE(RPSRescalePssm(100, length, unknown.data(), length, profile, block));
}

TEST(ProfileRescale, RoundsHalvesAwayFromZero) {
  for (const int32_t letters : {26, 28}) {  // in the files of profile databases
    std::vector<int32_t> scores(static_cast<size_t>(40 * letters));
    for (int32_t i = 0; i < 40 * letters; ++i) {
      // Odd multiples of 3 halve to .5 on both sides of zero: 3 becomes 1.5 and then 2, -3 becomes
      // -1.5 and then -2. Every ninth cell has no score.
      scores[static_cast<size_t>(i)] = i % 9 == 0 ? kScoreMin : 3 * (i - 600);
    }
    const ScoreRows profile(scores.data(), static_cast<size_t>(letters));
    testing::with_each_form([&] {
      const SQuorlScoreMatrix scaled = scale_profile(profile, 40, 0.5);
      for (int32_t i = 0; i < 40; ++i) {
        for (int32_t j = 0; j < kAminoAcidCodes; ++j) {
          // The result is kAminoAcidCodes wide even for rows of 26 letters, and columns that the
          // input lacks have no score. The comparison also keeps the read within the row.
          const int32_t score = j < letters ? profile[i][j] : kScoreMin;
          const bool stays = j == kResidueX || score == kScoreMin;
          EXPECT_EQ(scaled[i][j], stays ? score : std::lround(score * 0.5)) << i << ' ' << j;
        }
      }
    });
  }
}

}  // namespace
}  // namespace quorl

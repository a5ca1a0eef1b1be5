// Score matrices fitted to the compositions of a pair.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string_view>
#include <vector>

#include "search_core/composition/adjust_rule.h"
#include "search_core/composition/matrix_adjust.h"
#include "search_core/composition/profile_scaling.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

constexpr int N = kTrueAminoAcids;
// Dividing lambda by this makes scores 32 times finer, so a tolerance of 1 below is a small
// fraction of an ordinary score unit.
constexpr double kScale = 32;

std::vector<uint8_t> protein(std::string_view letters) {
  std::vector<uint8_t> codes;
  for (char c : letters) codes.push_back(protein_code(c));
  return codes;
}

Quorl_ResidueComposition composition_of(std::string_view letters) {
  const std::vector<uint8_t> codes = protein(letters);
  return Quorl_ReadAaComposition(codes.data(), static_cast<int32_t>(codes.size()));
}

// The background frequencies follow the order of kOrderedResidues, while prob is indexed by letter
// code, so each value has to be moved to its code.
Quorl_ResidueComposition standard_composition(const AminoAcidFrequencies& background) {
  Quorl_ResidueComposition composition;
  composition.true_count = 100000;
  for (int i = 0; i < N; ++i) composition.prob[kOrderedResidues[i]] = background[i];
  return composition;
}

// Holds what one adjustment reads and writes. A test may change info before it calls adjust(), and
// every successful call writes its result into the same matrix and pair, so results must be
// compared before the next call.
struct Blosum62 {
  Blosum62() { Quorl_CompositionWorkspaceInit(&workspace, "BLOSUM62"); }

  // Returns 0 when the matrix was adjusted and 1 when the pair can't be scored. In the latter case
  // the matrix must not be relied on.
  int32_t adjust(const Quorl_ResidueComposition& query, const Quorl_ResidueComposition& subject,
                 CompositionMode mode, bool with_p_value = false) {
    return Quorl_AdjustScores(&matrix, query, query.true_count, subject, subject.true_count, info,
                              mode, with_p_value, &Quorl_KarlinLambdaNR, &workspace, &pair);
  }
  int32_t score(char a, char b) const { return matrix[protein_code(a)][protein_code(b)]; }

  Quorl_MatrixInfo info = *Quorl_MatrixInfoNew("BLOSUM62", 0.3176 / kScale);
  Quorl_CompositionWorkspace workspace;
  SQuorlScoreMatrix matrix{kAminoAcidCodes, kAminoAcidCodes};
  AdjustedPair pair;
};

constexpr std::string_view kGlobular =
    "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNLSGAEKAVQVKVKALPDAQFEVVHSLAKWKRQTLGQHDFSAGEGLY";
constexpr std::string_view kLysineRich =
    "MKKSKKTEKAEKKPKKVTKKPAAKKAAKKTPKKAAKKVVKPKKAAPKSPAKAKAVKPKAAKPKTAKPKAAKAKKAAAKKKSEELLNWDFYHCI";

TEST(FrequencyOptimizer, MeetsEveryConstraint) {
  Blosum62 blosum;
  AminoAcidFrequencies rows{};
  AminoAcidFrequencies columns{};
  std::mt19937 random(7);
  for (int i = 0; i < N; ++i) {
    // The 0.02 keeps every share above zero, since the logarithms below divide by them.
    rows[i] = 0.02 + random() % 100 / 100.0;
    columns[i] = 0.02 + random() % 100 / 100.0;
  }
  // Rows and columns are sums over the same table, so their totals must agree or no solution
  // exists. Both are brought to 1.
  for (AminoAcidFrequencies* sums : {&rows, &columns}) {
    double total = 0;
    for (double p : *sums) total += p;
    for (double& p : *sums) p /= total;
  }
  FrequencyOptimizer optimizer;
  // Solved first with the row and column sums alone, then with a relative entropy of 0.44 as one
  // more constraint.
  for (std::optional<double> entropy : {std::optional<double>(), std::optional(0.44)}) {
    ASSERT_TRUE(optimizer.solve({blosum.workspace.joint, rows, columns, entropy}, 1e-8, 2000));
    EXPECT_LT(optimizer.iterations(), 50);
    const PairVector& x = optimizer.frequencies();
    double found_entropy = 0;
    for (int i = 0; i < N; ++i) {
      double row = 0;
      double column = 0;
      for (int j = 0; j < N; ++j) {
        EXPECT_GT(x[i * N + j], 0);
        row += x[i * N + j];
        column += x[j * N + i];
        // Relative entropy of the table to the product of its row and column sums. It needs
        // positive entries, which the check above demands.
        found_entropy += x[i * N + j] * std::log(x[i * N + j] / rows[i] / columns[j]);
      }
      EXPECT_NEAR(row, rows[i], 1e-7);
      EXPECT_NEAR(column, columns[i], 1e-7);
    }
    if (entropy) {
      EXPECT_NEAR(found_entropy, *entropy, 1e-7);
    }
    // The minimum keeps the test from asking for instructions that the machine lacks. The results
    // must agree to the last bit, not just within a tolerance, so that a search doesn't depend on
    // the machine.
    for (const Instructions fewer : {Instructions::kPlain, Instructions::kAvx2}) {
      FrequencyOptimizer other;
      other.instructions = std::min(fewer, other.instructions);
      other.solve({blosum.workspace.joint, rows, columns, entropy}, 1e-8, 2000);
      EXPECT_EQ(other.frequencies(), x);
    }
  }
}

TEST(FrequencyOptimizer, StandardCompositionsNeedNoStep) {
  Blosum62 blosum;
  const auto& w = blosum.workspace;
  FrequencyOptimizer optimizer;
  // The joint frequencies already have the background as their row and column sums, so the
  // starting point is the solution and comes back unchanged.
  ASSERT_TRUE(optimizer.solve({w.joint, w.background, w.background, {}}, 1e-8, 2000));
  EXPECT_EQ(optimizer.iterations(), 0);
  EXPECT_EQ(optimizer.frequencies(), w.joint.values);
  // With a limit of -1 even a problem that needs no step counts as unsolved.
  EXPECT_FALSE(optimizer.solve({w.joint, w.background, w.background, {}}, 1e-8, -1));
}

TEST(MatrixAdjustment, StandardCompositionsGiveTheStandardMatrix) {
  Blosum62 blosum;
  const auto standard = standard_composition(blosum.workspace.background);
  ASSERT_EQ(Quorl_CompositionMatrixAdj(&blosum.matrix, kRuleOldMatrixOldContext, standard, standard,
                                       0, blosum.info, &blosum.workspace),
            0);
  // Passing through frequencies and back to scores may shift the rounding, hence the tolerance of
  // one unit.
  for (uint8_t a : kOrderedResidues) {
    for (uint8_t b : kOrderedResidues) {
      EXPECT_NEAR(blosum.matrix[a][b], blosum.info.start_matrix[a][b], 1) << int(a) << int(b);
    }
  }
  EXPECT_NEAR(blosum.score('B', 'A'), blosum.info.start_matrix[kResidueB][1], 1);
}

TEST(MatrixAdjustment, CommonLettersCountLessThanRareOnes) {
  Blosum62 blosum;
  const auto query = composition_of(kLysineRich);
  // The same lysine-rich composition serves both sides. A pair of lysines is then likely by chance
  // and has to score less, while the sequence has a single cysteine, so a pair of those scores
  // more.
  ASSERT_EQ(blosum.adjust(query, query, kCompoMatrixUnconditional), 0);
  EXPECT_EQ(blosum.pair.rule, kRuleFixedEntropy);
  const auto& start = blosum.info.start_matrix;
  const uint8_t K = protein_code('K');
  const uint8_t C = protein_code('C');
  EXPECT_LT(blosum.matrix[K][K], start[K][K]);
  EXPECT_GT(blosum.matrix[C][C], start[C][C]);
  // The stop's row and column are taken from the start matrix without change, and the column of U
  // is a copy of that of X.
  for (int i = 0; i < kAminoAcidCodes; ++i) {
    EXPECT_EQ(blosum.matrix[kResidueStop][i], start[kResidueStop][i]);
    EXPECT_EQ(blosum.matrix[i][kResidueStop], start[i][kResidueStop]);
    EXPECT_EQ(blosum.matrix[i][kResidueU], blosum.matrix[i][kResidueX]);
  }
  // However well a letter does on average, aligning it with X never earns anything.
  for (uint8_t i : kOrderedResidues) EXPECT_LE(blosum.matrix[i][kResidueX], -1);
}

TEST(MatrixAdjustment, LettersThatStandForOthersScoreLikeTheirMixture) {
  Blosum62 blosum;
  auto query = composition_of(kLysineRich);
  auto subject = composition_of(kGlobular);
  query.true_count = subject.true_count = 100000000;  // so that pseudocounts don't show
  const auto& M = blosum.matrix;
  // Both ways of adjusting a matrix must fill in the ambiguous letters by the same rule.
  for (const CompositionMode mode : {kCompoStats, kCompoMatrixUnconditional}) {
    ASSERT_EQ(blosum.adjust(query, subject, mode), 0);
    double expected = 0;
    for (const char letter : std::string_view("ARNDCQEGHILKMFPSTWYVBZJ")) {
      const uint8_t a = protein_code(letter);
      double row = 0, column = 0;
      for (const uint8_t b : kOrderedResidues) {
        // The second letter of a pair comes from the subject, so a row is averaged with the
        // subject's shares and a column with the query's. Swapping them would go unnoticed only if
        // the two compositions were alike.
        row += M[a][b] * subject.prob[b];
        column += M[b][a] * query.prob[b];
      }
      // Averages the row averages once more over the query, which gives the score of X against X.
      expected += row * query.prob[a];
      EXPECT_NEAR(M[a][kResidueX], std::min(row, -1.0), 1) << mode << letter;
      EXPECT_NEAR(M[kResidueX][a], std::min(column, -1.0), 1) << mode << letter;
    }
    EXPECT_NEAR(M[kResidueX][kResidueX], std::min(expected, -1.0), 1);
  }
  // From here on M holds the matrix of the last mode in the loop above, kCompoMatrixUnconditional.
  const double lambda = blosum.info.ungapped_lambda;
  // The first letter of each string stands for either of the other two.
  for (const std::string_view pair : {"BDN", "ZEQ", "JIL"}) {
    const uint8_t both = protein_code(pair[0]), a = protein_code(pair[1]),
                  b = protein_code(pair[2]);
    // Scores can't be averaged directly, as they are logarithms. Each is turned back into its
    // odds, these are averaged by the shares of the two letters, and the logarithm is taken again.
    // With equal shares and odds of 4 and 1 the mean is 2.5, so the score is log(2.5) / lambda.
    const auto mixed = [&](const Quorl_ResidueComposition& of, int32_t score_a, int32_t score_b) {
      return std::log((of.prob[a] * std::exp(lambda * score_a) +
                       of.prob[b] * std::exp(lambda * score_b)) /
                      (of.prob[a] + of.prob[b])) /
             lambda;
    };
    for (const uint8_t other : kOrderedResidues) {
      // The tolerance is 2 here because the scores that go into the mixture are whole numbers
      // already, besides the result.
      EXPECT_NEAR(M[both][other], mixed(query, M[a][other], M[b][other]), 2) << pair;
      EXPECT_NEAR(M[other][both], mixed(subject, M[other][a], M[other][b]), 2) << pair;
    }
  }
}

// A profile whose positions score like the letters of a query is rescaled like that query.
TEST(CompositionBasedStatistics, ProfilesAreRescaledLikeSequences) {
  Blosum62 sequence, profile;
  const std::vector<uint8_t> letters = protein(kLysineRich);
  profile.info.position_based = true;
  // A profile has one row for each position instead of one for each letter code, so all three
  // tables take their row count from the sequence.
  profile.info.log_ratios = ScoreTable<double>(letters.size(), kAminoAcidCodes);
  profile.info.start_matrix = SQuorlScoreMatrix(letters.size(), kAminoAcidCodes);
  profile.matrix = SQuorlScoreMatrix(letters.size(), kAminoAcidCodes);
  for (size_t i = 0; i < letters.size(); ++i) {
    std::copy_n(sequence.info.log_ratios[letters[i]], kAminoAcidCodes, profile.info.log_ratios[i]);
    std::copy_n(sequence.info.start_matrix[letters[i]], kAminoAcidCodes,
                profile.info.start_matrix[i]);
  }
  // Both are derived from the tables filled above, so they have to be made after the loop. If the
  // tables change later, these must be made anew.
  profile.info.profile_scores = ProfileScores(profile.info.start_matrix);
  profile.info.close_ratios = close_ratios(profile.info.log_ratios);
  const auto query = composition_of(kLysineRich);
  ASSERT_EQ(sequence.adjust(query, query, kCompoStats), 0);
  testing::with_each_form([&] {
    ASSERT_EQ(profile.adjust(query, query, kCompoStats), 0);
    // Makes sure that there was something to rescale. With a ratio of 1 the comparison below would
    // prove little.
    EXPECT_LT(profile.pair.lambda_ratio, 0.9);
    EXPECT_NEAR(profile.pair.lambda_ratio, sequence.pair.lambda_ratio, 1e-6);
    for (size_t i = 0; i < letters.size(); ++i) {
      for (int j = 0; j < kAminoAcidCodes; ++j) {
        // Position i of the profile must score like the letter that stands there in the sequence.
        EXPECT_NEAR(profile.matrix[i][j], sequence.matrix[letters[i]][j], 1) << i << " " << j;
      }
    }
  });
}

TEST(CompositionBasedStatistics, ScoresOfAProfileAddUpInTheOrderOfItsRows) {
  const std::vector<uint8_t> letters = protein(kLysineRich);
  const auto subject = composition_of(kGlobular);
  Blosum62 blosum;
  SQuorlScoreMatrix profile(letters.size(), kAminoAcidCodes);
  for (size_t i = 0; i < letters.size(); ++i) {
    std::copy_n(blosum.info.start_matrix[letters[i]], kAminoAcidCodes, profile[i]);
  }
  testing::with_each_form([&] {
    std::vector<double> storage;
    // Slot 0 of the storage belongs to the lowest score, so a score s is counted at s - lowest.
    const ScoreDistribution found = ProfileScores(profile).distribution(subject.prob, &storage);
    std::vector<double> expected(storage.size());
    // Floating-point sums depend on the order of their terms. The comparison below is exact, so
    // this loop has to add row by row and, within a row, in the order of trueCharPositions, just
    // as every form must.
    for (size_t i = 0; i < letters.size(); ++i) {
      for (uint8_t j : trueCharPositions) {
        expected[profile[i][j] - found.lowest] +=
            subject.prob[j] / static_cast<double>(letters.size());
      }
    }
    EXPECT_EQ(storage, expected);
  });
}

TEST(CompositionBasedStatistics, RescaleOnlyDownwardsAndToAHalfAtMost) {
  Blosum62 blosum;
  const auto lysine = composition_of(kLysineRich);
  const auto globular = composition_of(kGlobular);
  ASSERT_EQ(blosum.adjust(lysine, lysine, kCompoStats), 0);
  EXPECT_EQ(blosum.pair.rule, kRuleScaleOldMatrix);
  EXPECT_LT(blosum.pair.lambda_ratio, 0.9);
  EXPECT_GE(blosum.pair.lambda_ratio, 0.5);
  // The code of W is 20. The adjusted score is the start score times the ratio, up to rounding.
  EXPECT_NEAR(blosum.score('W', 'W'), blosum.info.start_matrix[20][20] * blosum.pair.lambda_ratio,
              1);

  // With the composition test the ratio may exceed 1.
  const auto tryptophans = composition_of("GGGGGGGGPPPPPPPPCCCCCCWWWWWWWW");
  // Exactly 1 means that the ratio was cut off there, for the next call with the same compositions
  // and a p-value yields a larger one.
  ASSERT_EQ(blosum.adjust(tryptophans, globular, kCompoStats), 0);
  EXPECT_EQ(blosum.pair.lambda_ratio, 1);
  ASSERT_EQ(blosum.adjust(tryptophans, globular, kCompoStats, true), 0);
  EXPECT_GT(blosum.pair.lambda_ratio, 1);
  EXPECT_GT(blosum.pair.composition_p_value, 0);
}

TEST(CompositionBasedStatistics, StartFromMatricesWithKnownFrequencies) {
  for (const char* name : {"BLOSUM45", "PAM30", "BLOSUM62_20"}) {
    const auto info = Quorl_MatrixInfoNew(name, 0.01);
    ASSERT_TRUE(info) << name;
    const uint8_t W = protein_code('W'), C = protein_code('C');
    // A start score is the logarithm of the frequency ratio, divided by lambda and rounded. A
    // ratio of 2 would give 0.693 / 0.01, so 69.
    EXPECT_EQ(info->start_matrix[W][C],
              std::lround(std::log(find_frequency_ratios(name)->ratios[W][C]) / 0.01));
    EXPECT_EQ(info->start_matrix[W][0], kScoreMin);  // never aligned
  }
  // Names of matrices are matched with their case.
  EXPECT_FALSE(Quorl_MatrixInfoNew("blosum62", 0.01));
}

TEST(CompositionBasedStatistics, APairWithoutAminoAcidsIsNotScored) {
  Blosum62 blosum;
  // None of these letters counts as a true amino acid, ambiguous ones included, so there is no
  // composition to adjust to. The status is 1 and not 0, and callers have to tell the two apart.
  EXPECT_EQ(blosum.adjust(composition_of(kGlobular), composition_of("XXUBZ*-XJO"), kCompoStats), 1);
  EXPECT_EQ(composition_of("XXUBZ*-XJO").true_count, 0);
}

TEST(Composition, TranslationsAreCountedUpToTheNextStop) {
  std::string letters(200, 'A');
  int32_t left;
  int32_t right;
  // Gives the range counted around a match from 100 to 120 in 200 letters. A negative stop leaves
  // the sequence without any.
  auto range = [&](int32_t stop) {
    std::string with_stop = letters;
    if (stop >= 0) with_stop[stop] = '*';
    Quorl_GetCompositionRange(&left, &right, protein(with_stop).data(), 200, 100, 120);
    return std::pair(left, right);
  };
  EXPECT_EQ(range(-1), std::pair(0, 200));
  EXPECT_EQ(range(94), std::pair(100, 200));  // the margin ends at the match
  // Counting begins 20 letters after the stop: 49 + 1 + 20 is 70. For the stop at 94 that would be
  // 115, inside the match, so the range begins at 100 instead.
  EXPECT_EQ(range(49), std::pair(70, 200));
  // On the right it ends 20 letters before the stop, at 150. For the stop at 125 that would be
  // 105, so the end of the match, 120, is used.
  EXPECT_EQ(range(170), std::pair(0, 150));
  EXPECT_EQ(range(125), std::pair(0, 120));
}

TEST(AdjustRule, LongAndShortSequencesOfUnlikeKindsAreOnlyRescaled) {
  // Turns the composition, which is indexed by letter code, into the order of kOrderedResidues
  // that the rule expects.
  auto freqs = [](std::string_view letters) {
    const auto composition = composition_of(letters);
    AminoAcidFrequencies result;
    for (int i = 0; i < N; ++i) result[i] = composition.prob[kOrderedResidues[i]];
    return result;
  };
  const auto acidic = freqs("DDDDDEEEEESSSSSTTTTNNNNQQQGGGGPPPKKKRHAAVLIFYWM");
  const auto oily = freqs("LLLLLLIIIIIVVVVVFFFFMMMWWWCCCYYYAAAAGGSTNDEKRPQ");
  auto rule = [&](int32_t length1, int32_t length2, CompositionMode mode) {
    return Quorl_ChooseMatrixAdjustRule(length1, length2, acidic, oily, "BLOSUM62", mode);
  };
  // The limit is a ratio of lengths above 3: 301 to 100 is only rescaled, while 300 to 100 is
  // still adjusted. It applies to the conditional mode alone.
  EXPECT_EQ(rule(100, 301, kCompoMatrixConditional), kRuleScaleOldMatrix);
  EXPECT_EQ(rule(100, 300, kCompoMatrixConditional), kRuleFixedEntropy);
  EXPECT_EQ(rule(100, 301, kCompoMatrixUnconditional), kRuleFixedEntropy);
  EXPECT_EQ(rule(100, 301, kCompoStats), kRuleScaleOldMatrix);
  EXPECT_EQ(rule(100, 301, kCompoNone), kRuleNone);

  // Two letters that make up the sequence force the adjustment, unless it is short.
  const auto two_letters = freqs("DEDEDEDEDEDE");
  // 400 is more than three times 51, so the lengths alone would lead to rescaling. The two
  // dominant letters override that from a length of 51 on, but not at 50.
  EXPECT_EQ(
      Quorl_ChooseMatrixAdjustRule(51, 400, two_letters, oily, "BLOSUM62", kCompoMatrixConditional),
      kRuleFixedEntropy);
  EXPECT_EQ(
      Quorl_ChooseMatrixAdjustRule(50, 400, two_letters, oily, "BLOSUM62", kCompoMatrixConditional),
      kRuleScaleOldMatrix);
}

TEST(CompositionPvalue, RisesThroughTheKnownPoints) {
  // The first point of the curve, at a lambda of 0.034.
  EXPECT_DOUBLE_EQ(Quorl_CompositionPvalue(0.034), 1.122974e-06);
  EXPECT_NEAR(Quorl_CompositionPvalue(0.034 + 0.275), 0.2637095, 1e-6);
  EXPECT_NEAR(Quorl_CompositionPvalue(0.034 + 0.4), 0.9995078, 1e-6);
  EXPECT_EQ(Quorl_CompositionPvalue(0.6), 1);
  double previous = 0;
  // Runs from below the first point to beyond 0.6, where the value has reached 1, so both ends and
  // all the joints between points are covered.
  for (double lambda = 0.03; lambda < 0.61; lambda += 0.0003) {
    const double p = Quorl_CompositionPvalue(lambda);
    EXPECT_GE(p, previous);
    previous = p;
  }
  // The combined value of two independent p-values is xy(1 - log(xy)). For 0.5 and 0.5 that is
  // 0.25 * (1 + log 4), about 0.597.
  EXPECT_NEAR(Quorl_Overall_P_Value(0.5, 0.5), 0.25 * (1 + std::log(4)), 1e-12);
  // The formula has log(0) here, so zero needs its own answer.
  EXPECT_EQ(Quorl_Overall_P_Value(0, 0.5), 0);
}

}  // namespace
}  // namespace quorl

// From the scores of the older engine to its e-values and cutoffs.
#include "legacy_engine/stats/parameters.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/residue_freqs.h"
#include "tests/collected_posts.h"

namespace quorl {
namespace {

// Has room for two contexts and takes X as ambiguous, which is why a query of nothing but X has no
// letters to compute parameters from.
struct Blosum62 : QUORL_ScoreBlk {
  Blosum62() : QUORL_ScoreBlk(kZorvstdaa, 2) {
    matrix_from_file = true;
    QuorlScoreBlkMatFill(this, "BLOSUM62");
    QuorlScoreSetAmbigRes(this, 'x');
    kbp = kbp_std;
  }
};

std::vector<uint8_t> codes(std::string_view letters) {
  std::vector<uint8_t> codes;
  for (char letter : letters) codes.push_back(protein_code(letter));
  return codes;
}

TEST(LegacyParameters, OfTheStandardCompositionAreThePublishedOnes) {
  // No query has been filled in, so the result rests on the matrix and the standard composition
  // alone.
  const Quorl_KarlinBlk standard = QuorlKarlinBlkStandardCalcEx(Blosum62());
  EXPECT_NEAR(standard.Lambda, 0.3176, 0.0001);
  EXPECT_NEAR(standard.K, 0.134, 0.001);
  EXPECT_NEAR(standard.H, 0.4012, 0.0005);
}

TEST(LegacyParameters, OfTheStandardCompositionAreMissingWithoutNegativeScores) {
  const auto lambda = [](const QUORL_ScoreBlk& block) {
    return QuorlKarlinBlkStandardCalcEx(block).Lambda;
  };
  Blosum62 block;
  // Lambda is the positive solution of sum p(s) exp(Lambda s) = 1. Without a negative score the
  // sum is above 1 for every positive Lambda, so there is none. The old minimum is kept to be put
  // back below.
  const int32_t lowest = std::exchange(block.min_score, 0);
  // Whatever the thread has computed before.
  std::thread([&] { EXPECT_EQ(lambda(block), -1); }).join();
  // A good result comes first in this thread, and it must neither be handed out for the block
  // without negative scores nor be lost for good: with the minimum put back, the same block has a
  // Lambda again.
  std::thread([&] {
    EXPECT_GT(lambda(Blosum62()), 0);
    EXPECT_EQ(lambda(block), -1);
    block.min_score = lowest;
    EXPECT_GT(lambda(block), 0);
  }).join();
}

TEST(LegacyParameters, OfAContextNeverBeatTheStandardOnes) {
  Blosum62 block;
  const auto plain = codes("KEQSRNDTEKQRSDNEKKEESQTRDANKEQ");
  const auto tryptophans = codes("WWWWWWWWWWWWWWWWWWWWXXXXXXXXX");  // rare, so few chance hits
  ASSERT_EQ(QuorlScoreBlkFill(&block, plain.data(), 30, 0), 0);
  ASSERT_EQ(QuorlScoreBlkFill(&block, tryptophans.data(), 29, 1), 0);
  const Quorl_KarlinBlk standard = QuorlKarlinBlkStandardCalcEx(block);
  // Copied before the call below, so the comparison doesn't depend on what that call changes in
  // the block.
  const Quorl_KarlinBlk own[] = {block.kbp_std[0], block.kbp_std[1]};
  // The two contexts must lie on either side of the standard, or the checks below would prove
  // nothing.
  ASSERT_LT(own[0].Lambda, standard.Lambda);
  ASSERT_GT(own[1].Lambda, standard.Lambda);
  QuorlKarlinBlkStandardCalc(&block, 0, 1);
  EXPECT_EQ(block.kbp[0].Lambda, own[0].Lambda);
  // A higher Lambda would make the same score look more significant, so the standard one takes its
  // place. The values in kbp_psi stay those of the context, as the next check shows.
  EXPECT_EQ(block.kbp[1].Lambda, standard.Lambda);
  EXPECT_EQ(block.kbp_psi[1].Lambda, own[1].Lambda);
}

TEST(LegacyParameters, AreMissingWithoutLettersOrWithScoresOutOfRange) {
  Blosum62 block;
  const auto unknown = codes("XXXX");
  EXPECT_EQ(QuorlScoreBlkFill(&block, unknown.data(), 4, 0), 1);
  EXPECT_EQ(block.kbp_std[0].Lambda, -1);
  EXPECT_TRUE(std::isinf(block.kbp_std[0].logK));
  EXPECT_EQ(block.kbp_psi[0].Lambda, 0);

  // Entry i is the chance of score i - 1, since the lowest score is -1. The 1003 entries are
  // enough for the range from -1 to 1001 that is tried below.
  std::vector<double> chances(1003);
  chances[0] = 0.75;  // of -1
  chances[2] = 0.25;
  // With x = exp(Lambda), 0.75 / x + 0.25 x = 1 has the solutions 1 and 3, and the one above 1
  // counts. The last argument is the mean score, 0.25 - 0.75 = -0.5.
  EXPECT_NEAR(QuorlKarlinLambdaNR({chances.data(), -1, 1, -0.5}), std::log(3), 1e-4);
  EXPECT_EQ(QuorlKarlinLambdaNR({chances.data(), -1, 1001, -0.5}), -1);

  // True means that the range is refused. The lowest score must be from -10000 to -1 and the
  // highest from 1 to 1000.
  EXPECT_FALSE(QuorlScoreChk(-10000, 1000));
  EXPECT_TRUE(QuorlScoreChk(-10001, 5));
  EXPECT_TRUE(QuorlScoreChk(-10000, 1001));
  EXPECT_TRUE(QuorlScoreChk(0, 5));
  EXPECT_TRUE(QuorlScoreChk(-5, 0));
}

TEST(LegacyEvalues, CountTheWholeDatabase) {
  // One alignment between 300 and 400 letters, in a database of a million.
  EXPECT_DOUBLE_EQ(QuorlLargeGapSumE(1, 20, 300, 400, 1000000, 0.5),
                   300.0 * 1000000 * std::exp(-20) / 0.5);
  // For two alignments the sum of the scores is lowered by the logarithm of query times subject
  // for each of them: 40 - 2 * 11.70 + 0.69 is about 17.3. The chance then counts once for each
  // stretch of the database as long as the subject, 1000000 / 400 = 2500 times.
  const double chance = QuorlSumP(2, 40 - 2 * std::log(300.0 * 400) + std::log(2));
  EXPECT_NEAR(QuorlLargeGapSumE(2, 40, 300, 400, 1000000, 1) / (chance * 1000000 / 400), 1, 1e-6);
  // A divisor of 0 gives the largest 32-bit integer and no division by zero.
  EXPECT_EQ(QuorlSmallGapSumE(50, 2, 40, 300, 400, 1000000, 0), 2147483647.0);

  const Quorl_KarlinBlk karlin{0.3, 0.1, std::log(0.1), 0.4, 0};
  EXPECT_NEAR(QuorlKarlinStoE(50, &karlin, 300, 1e6), 3e7 * std::exp(-15), 1e-9);
  // The e-value belongs to a score of 14.9 / 0.3 = 49.67, which is rounded up so that the score is
  // at least as good as asked for.
  EXPECT_EQ(QuorlKarlinEtoS(3e7 * std::exp(-14.9), &karlin, 300, 1e6), 50);
  // The chance of at least one hit is 1 - exp(-E); expm1 keeps it exact for a small E.
  EXPECT_NEAR(QuorlKarlinStoP(50, &karlin, 300, 1e6), -std::expm1(-3e7 * std::exp(-15)), 1e-9);

  EXPECT_EQ(ConvertEtoPseudoS(1e6, 1e6), 0);
  // Pseudo scores are 20 times the natural logarithm of database size over e-value, here 20 * 5.
  EXPECT_EQ(ConvertEtoPseudoS(1e6 / std::exp(5), 1e6), 100);
  // The logarithm would only give about 14100; chances as small as this get the fixed value 32767.
  EXPECT_EQ(ConvertPtoPseudoS(1e-301, 1e6), 32767);
  EXPECT_NEAR(ConvertPseudoStoE(100, 1e6), 1e6 / std::exp(5), 1);
}

std::vector<std::string> texts(const QuorlErrorList& messages) {
  std::vector<std::string> texts;
  for (const QuorlErrorMsg& message : messages) texts.push_back(message.msg);
  return texts;
}

// Status 0 is success, 1 an unknown matrix and 2 gap costs that the matrix has no parameters for.
// In the last case the first message names the refused values and later ones list what could be
// used.
TEST(LegacyGapCosts, HaveParametersOrAListOfWhatIsSupported) {
  Quorl_KarlinBlk block;
  QuorlErrorList messages;
  EXPECT_EQ(QuorlKarlinBlkGappedCalc(&block, 11, 1, "blosum62", &messages), 0);
  EXPECT_EQ(block.Lambda, 0.267);
  // The list has to be empty here, since the count of 13 below is meant for the next call alone.
  EXPECT_TRUE(messages.empty());
  EXPECT_EQ(QuorlKarlinBlkGappedCalcEx(&block, 12, 2, 9, "BLOSUM62", &messages), 2);
  ASSERT_EQ(messages.size(), 13);
  EXPECT_EQ(texts(messages)[0],
            "QuorlKarlinBlkGappedCalc: Gap existence, extension and decline-to-align values of "
            "12, 2 and 9 not supported for BLOSUM62");
  EXPECT_EQ(texts(messages)[2],
            "QuorlKarlinBlkGappedCalc: Gap existence and extension values of 11 and 2 are "
            "supported");
  EXPECT_EQ(messages[0].level, kQuorlError);
  EXPECT_EQ(QuorlKarlinBlkGappedCalc(&block, 11, 1, "BLOSUM100", nullptr), 1);

  int32_t open, extend;
  ASSERT_TRUE(QuorlKarlinGetDefaultMatrixValues("BLOSUM80", &open, &extend, &block));
  // Both costs in one number: 11 and 1 give 111, and 15 and 2 below give 152.
  EXPECT_EQ(open * 10 + extend, 111);  // not those of the newer engine
  ASSERT_TRUE(QuorlKarlinGetDefaultMatrixValues("PAM250", &open, &extend, &block));
  EXPECT_EQ(open * 10 + extend, 152);
  double alpha = 0, beta = 0;
  // Costs of 0 and 0 still give an alpha from the table, that of row 8 counted from 0.
  getAlphaBeta("PAM250", &alpha, &beta, true, 0, 0);
  EXPECT_EQ(alpha, protein_gap_tables()[4].rows[8].alpha);
  EXPECT_FALSE(QuorlKarlinGetDefaultMatrixValues("NONE", &open, &extend, &block));
}

TEST(LegacyGapCosts, OfNucleotidesTakeNoMultiples) {
  // These values are made up, so finding 1.3 in the result shows that it was copied from here:
  // costs of 5 and 2 are high enough for the ungapped parameters to hold.
  const Quorl_KarlinBlk ungapped = {1.3, 0.7, std::log(0.7), 1.1, 0};
  Quorl_KarlinBlk block;
  bool round_down = false;
  const auto status = [&](int open, int extend, int reward, int penalty,
                          QuorlErrorList* messages = nullptr) {
    return QuorlKarlinBlkNuclGappedCalc(&block, open, extend, reward, penalty, &ungapped,
                                        &round_down, messages);
  };
  EXPECT_EQ(status(5, 2, 1, -3), 0);
  EXPECT_EQ(block.Lambda, 1.3);
  EXPECT_EQ(status(0, 0, 2, -3), 0);
  EXPECT_TRUE(round_down);
  EXPECT_EQ(status(0, 1, 1, -3), 1);  // also without a list for messages

  QuorlErrorList messages;
  // The scores 2 and -2 are twice 1 and -1 and are not reduced to them. That gives -1, whereas
  // supported scores with unsupported gap costs give 1.
  EXPECT_EQ(status(5, 2, 2, -2, &messages), -1);
  EXPECT_EQ(status(0, 0, 3, -2, &messages), 1);
  EXPECT_EQ(texts(messages),
            (std::vector<std::string>{
                "s_GetNuclValuesArray: Substitution scores 2 and -2 are not supported",
                "QuorlKarlinBlkNuclGappedCalc: Gap existence and extension values 0 and 0 are not "
                "supported for substitution scores 3 and -2\n"
                "5 and 5 are supported existence and extension values\n"
                "5 and 5 are supported existence and extension values\n"
                "Any values more stringent than 5 and 5 are supported\n"}));
}

// The matrix becomes what a profile that only has its rows would become.
TEST(ScaledMatrix, HasTheIdealLambdaForTheQuery) {
  Blosum62 block;
  const auto query = codes("MKWVTFISLLFLFSSAYSRGVFRRDAHKSEVAHRFKDLGEENFKALVLIAFAQYLQQCPFEDHV");
  block.kbp_psi = block.kbp_gap_psi = block.kbp_gap_std = block.kbp_std;
  block.kbp_gap_std[0].K = 0.041;
  block.kbp_ideal = QuorlKarlinBlkStandardCalcEx(block);
  SQuorlScoreMatrix finer(28, 28);
  for (int row = 0; row < 28; ++row) {
    for (int letter = 0; letter < 28; ++letter) {
      const int32_t score = block.matrix[row][letter];
      // The usual scale is 200 to a point, so 600 is three times that. Cells with kScoreMin mark a
      // missing score and are not multiplied.
      finer[row][letter] = score == kScoreMin ? kScoreMin : 600 * score;  // three times too high
    }
  }
  const SQuorlScoreMatrix scaled = QuorlScaleMatrix(finer, query, &block);
  EXPECT_NEAR(block.kbp_psi[0].Lambda, block.kbp_ideal->Lambda, 0.02);
  _PSIInternalPssmData profile(query.size());
  for (size_t i = 0; i < query.size(); ++i) {
    // Row i of the profile is the matrix row of query letter i, so both calls start from the same
    // scores for this query.
    std::copy_n(finer[query[i]], 28, profile.scaled_pssm[i]);
  }
  QuorlScaleMatrix(&profile, query.data(), &block);
  for (size_t i = 0; i < query.size(); ++i) {
    EXPECT_TRUE(std::equal(scaled[query[i]], scaled[query[i]] + 28, profile.pssm[i])) << i;
  }
  const uint8_t absent = protein_code('N');  // also letters that the query doesn't have
  // BLOSUM62 has 6 for this pair, so the factor of three must be gone again.
  EXPECT_NEAR(scaled[absent][absent], 6, 1);
}

TEST(PatternStatistics, ExistForSomeMatricesAndGapCosts) {
  const Quorl_KarlinBlk block = fillCandLambda("BLOSUM62", 11, 1);
  EXPECT_EQ(block.paramC, 0.5);
  EXPECT_EQ(block.Lambda, 0.27);
  EXPECT_EQ(block.K, 0.047);
  // Set up after the combination that is supported, so that it holds the messages of the two
  // refused calls. Unlike for the gap costs above, the matrix name must be in capitals here.
  const CollectedPosts posts;
  fillCandLambda("BLOSUM62", 11, 2);
  fillCandLambda("blosum62", 11, 1);
  EXPECT_EQ(posts.lines(),
            "The combination 11 for gap opening cost and 2 for gap extension is not supported in "
            "PHI-QUORL with matrix BLOSUM62\n\nMatrix blosum62 not allowed in PHI-QUORL\n\n");
}

}  // namespace
}  // namespace quorl

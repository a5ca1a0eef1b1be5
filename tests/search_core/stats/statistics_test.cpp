// From scores to e-values: extreme-value parameters, gap costs, cutoffs and sum statistics.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/length_adjustment.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/residue_freqs.h"
#include "search_core/stats/score_block.h"
#include "search_core/stats/ungapped_params.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

// Owns the chain of messages that a call hangs on &list. The destructor frees it even where an
// ASSERT leaves the test early, so a test must neither free nor copy it.
struct Messages {
  Quorl_Message* list = nullptr;
  ~Messages() { Quorl_MessageFree(list); }
  std::vector<std::string> texts() const {
    std::vector<std::string> result;
    for (const Quorl_Message* m = list; m; m = m->next) result.emplace_back(m->message);
    return result;
  }
};

// One context for each letter string, between sentinels.
struct Queries {
  // For the strings AB and C, letters becomes 0 A B 0 C 0 in codes, with offsets 1 and 4 and
  // lengths 2 and 1. Neighbouring contexts share the sentinel between them.
  explicit Queries(std::vector<std::string_view> sequences) : letters{0} {
    for (std::string_view sequence : sequences) {
      QuorlContextInfo context{};
      context.query_offset = static_cast<int32_t>(letters.size());
      context.query_length = static_cast<int32_t>(sequence.size());
      context.valid = true;
      contexts.push_back(context);
      for (char c : sequence) letters.push_back(protein_code(c));
      letters.push_back(0);
    }
    info.last_context = static_cast<int32_t>(contexts.size()) - 1;
    // Taken after the loop, since push_back may move the array. A copy of this object would still
    // point into the contexts of the first one.
    info.contexts = contexts.data();
  }
  std::vector<uint8_t> letters;
  std::vector<QuorlContextInfo> contexts;
  QuorlQueryInfo info{};
};

// An ASSERT needs a function that returns void, and it leaves just this helper: the calling test
// goes on after a failure.
void fill_protein_matrix(QuorlScoreBlk* block, const char* name) {
  block->matrix_name = name;
  QUORL_ScoreSetAmbigRes(block, 'X');
  ASSERT_EQ(Quorl_ScoreBlkMatrixFill(block, nullptr), 0);
}

// probabilities[i] belongs to the score lowest + i, and the caller must make them sum to 1. With
// lowest = -1 and {0.75, 0, 0.25} the scores run from -1 to 1 and average -0.75 + 0.25 = -0.5. The
// observed range is set to the whole range, even if its ends have probability zero. The move comes
// last because size and values are read before it.
Quorl_ScoreFreq distribution(int32_t lowest, std::vector<double> probabilities) {
  Quorl_ScoreFreq scores =
      Quorl_ScoreFreqNew(lowest, lowest + static_cast<int32_t>(probabilities.size()) - 1);
  scores.observed_min = scores.score_min;
  scores.observed_max = scores.score_max;
  for (size_t i = 0; i < probabilities.size(); ++i) {
    scores.score_avg += (lowest + static_cast<int32_t>(i)) * probabilities[i];
  }
  scores.prob_storage = std::move(probabilities);
  return scores;
}

TEST(KarlinParameters, EveryBuiltInMatrixGivesItsPublishedUngappedValues) {
  for (const ProteinGapTable& table : protein_gap_tables()) {
    QuorlScoreBlk block(kZorvstdaa, 1);
    fill_protein_matrix(&block, table.name.data());
    ASSERT_EQ(Quorl_ScoreBlkKbpIdealCalc(&block), 0);
    // The first row of a table holds the ungapped values. K and H are compared as quotients, so
    // that their tolerance is relative.
    const GappedParameters& published = table.rows.front();
    // Published with three or four significant digits.
    EXPECT_NEAR(block.kbp_ideal->Lambda, published.Lambda, 0.0006) << table.name;
    EXPECT_NEAR(block.kbp_ideal->K / published.K, 1, 0.01) << table.name;
    EXPECT_NEAR(block.kbp_ideal->H / published.H, 1, 0.005) << table.name;
  }
}

TEST(KarlinParameters, SpecialDistributionsHaveTheirClosedForms) {
  Quorl_KarlinBlk kbp;
  // For scores of 1 and -1 lambda is ln(0.75 / 0.25). K is the square of the average -0.5 divided
  // by the chance of -1, which gives 1/3, and H is lambda times 0.25 * 3 - 0.75 / 3 = 0.5.
  ASSERT_EQ(Quorl_KarlinBlkUngappedCalc(&kbp, distribution(-1, {0.75, 0, 0.25}).observed()), 0);
  EXPECT_NEAR(kbp.Lambda, std::log(3), 1e-4);
  EXPECT_DOUBLE_EQ(kbp.K, 0.5 * 0.5 / 0.75);
  EXPECT_NEAR(kbp.H, std::log(3) * 0.5, 1e-3);

  // Scores with a common divisor: lambda is divided by it, K and H stay.
  Quorl_KarlinBlk single;
  Quorl_KarlinBlk tripled;
  Quorl_KarlinBlkUngappedCalc(&single, distribution(-2, {0.5, 0.2, 0, 0.2, 0.1}).observed());
  Quorl_KarlinBlkUngappedCalc(
      &tripled, distribution(-6, {0.5, 0, 0, 0.2, 0, 0, 0, 0, 0, 0.2, 0, 0, 0.1}).observed());
  EXPECT_NEAR(tripled.Lambda * 3, single.Lambda, 1e-5);
  EXPECT_NEAR(tripled.K, single.K, 1e-4);

  // Long sums of pairs are the same to the last bit in each form.
  std::vector<double> uneven(60);
  for (size_t i = 0; i < uneven.size(); ++i) uneven[i] = 1 + static_cast<double>(i * i % 17);
  // The first 60 entries are for the scores -59 to 0 and the 15 added ones for 1 to 15, which
  // keeps the average negative. The loop below scales them to a sum of 1.
  uneven.resize(75, 0.7);
  const double total = std::accumulate(uneven.begin(), uneven.end(), 0.0);
  for (double& share : uneven) share /= total;
  std::vector<double> found;
  testing::with_each_form([&] {
    Quorl_KarlinBlkUngappedCalc(&kbp, distribution(-59, uneven).observed());
    found.push_back(kbp.K);
  });
  EXPECT_GT(found.front(), 0);
  EXPECT_EQ(found, std::vector(found.size(), found.front()));

  // Without a negative average there is no local alignment statistics.
  EXPECT_EQ(Quorl_KarlinBlkUngappedCalc(&kbp, distribution(-1, {0.25, 0, 0.75}).observed()), 1);
  EXPECT_EQ(kbp.Lambda, -1);
  EXPECT_TRUE(std::isinf(kbp.logK));
}

TEST(KarlinParameters, OfProfilesNeedAScoreAboveZeroThatOccurs) {
  const Quorl_ScoreFreq doubled = distribution(-4, {0.5, 0, 0.2, 0, 0, 0, 0.3});
  const double lambda = profscanKarlinLambdaNR(doubled.observed(), 0.2);
  EXPECT_NEAR(
      0.5 * std::exp(-4 * lambda) + 0.2 * std::exp(-2 * lambda) + 0.3 * std::exp(2 * lambda), 1,
      1e-5);
  // The range reaches 2, but nothing above zero has a probability. The next line fails for another
  // reason: its average is 0.3 - 0.2 = 0.1.
  EXPECT_EQ(profscanKarlinLambdaNR(distribution(-1, {0.5, 0.5, 0, 0}).observed(), 0.2), -1);
  EXPECT_EQ(profscanKarlinLambdaNR(distribution(-1, {0.2, 0.5, 0.3}).observed(), 0.2), -1);
}

TEST(KarlinParameters, AContextWithoutCountedLettersIsSwitchedOffAndTheOthersGoOn) {
  Queries query({"XXXXXX", "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQ"});
  QuorlScoreBlk block(kZorvstdaa, 2);
  fill_protein_matrix(&block, "BLOSUM62");
  Messages messages;
  EXPECT_EQ(Quorl_ScoreBlkKbpUngappedCalc(kQuorlp, &block, query.letters.data(), &query.info,
                                          &messages.list),
            0);
  // The letters X are not counted, so the first context has no composition. It is marked invalid
  // and reported by its index, while the call succeeds for the second. With no usable context
  // left, as further below, the call returns 1.
  EXPECT_FALSE(query.contexts[0].valid);
  EXPECT_TRUE(query.contexts[1].valid);
  EXPECT_EQ(block.kbp[0].Lambda, 0);
  EXPECT_GT(block.kbp[1].Lambda, 0.2);
  ASSERT_EQ(messages.texts().size(), 1u);
  EXPECT_EQ(messages.list->context, 0);

  Queries unknown({"XXXXXX"});
  EXPECT_EQ(Quorl_ScoreBlkKbpUngappedCalc(kQuorlp, &block, unknown.letters.data(), &unknown.info,
                                          &messages.list),
            1);
}

TEST(KarlinParameters, ATranslatedContextIsNeverBetterThanTheIdealOne) {
  bool limited = false;
  for (std::string_view letters : {"GGGGGGGGPPPPPPPPCCCCCCWWWWWWWW", "MKTAYIAKQRQISFVKSHFSRQLEE"}) {
    QuorlScoreBlk block(kZorvstdaa, 1);
    fill_protein_matrix(&block, "BLOSUM62");
    Queries query({letters});
    Messages messages;
    double lambda = 0;  // of the letters as they are
    // kQuorlp must come first, because lambda is taken from it and the other programs are compared
    // with that value.
    for (QuorlProgramNumber program : {kQuorlp, kTquorln, kQuorlx, kTquorlx, kRpsTquorln}) {
      ASSERT_EQ(Quorl_ScoreBlkKbpUngappedCalc(program, &block, query.letters.data(), &query.info,
                                              &messages.list),
                0);
      if (program == kQuorlp) lambda = block.kbp[0].Lambda;
      const bool plain = program == kQuorlp || program == kTquorln;
      // Three of the programs cap lambda at the ideal value, while kQuorlp and kTquorln keep that
      // of the letters. The check of limited after the loops makes sure that the cap came into
      // play for at least one sequence.
      EXPECT_EQ(block.kbp[0].Lambda, plain ? lambda : std::min(lambda, block.kbp_ideal->Lambda))
          << letters << " " << program;
    }
    limited = limited || lambda > block.kbp_ideal->Lambda;
  }
  EXPECT_TRUE(limited);
}

TEST(GapCosts, DefaultsAndParametersOfProteinMatrices) {
  struct Case {
    const char* matrix;
    int32_t open, extend;
    double Lambda, K, H;
  };
  for (const Case& c : {Case{"BLOSUM62", 11, 1, 0.267, 0.041, 0.14},
                        {"blosum45", 14, 2, 0.195, 0.032, 0.1},
                        {"BLOSUM50", 13, 2, 0.193, 0.035, 0.12},
                        {"BLOSUM80", 10, 1, 0.299, 0.071, 0.27},
                        {"BLOSUM90", 10, 1, 0.29, 0.075, 0.28},
                        {"PAM30", 9, 1, 0.294, 0.11, 0.61},
                        {"PAM70", 10, 1, 0.291, 0.091, 0.41},
                        {"PAM250", 14, 2, 0.182, 0.024, 0.073}}) {
    int32_t open = 0;
    int32_t extend = 0;
    EXPECT_EQ(QUORL_GetProteinGapExistenceExtendParams(c.matrix, &open, &extend), 0);
    EXPECT_EQ(open, c.open) << c.matrix;
    EXPECT_EQ(extend, c.extend) << c.matrix;
    Quorl_KarlinBlk kbp;
    EXPECT_EQ(Quorl_KarlinBlkGappedCalc(&kbp, open, extend, c.matrix, nullptr), 0);
    // Compared exactly, since these values are looked up and not calculated; logK is derived from
    // K.
    EXPECT_EQ(kbp.Lambda, c.Lambda) << c.matrix;
    EXPECT_EQ(kbp.K, c.K) << c.matrix;
    EXPECT_EQ(kbp.H, c.H) << c.matrix;
    EXPECT_EQ(kbp.logK, std::log(c.K)) << c.matrix;
  }
}

TEST(GapCosts, MessagesListWhatIsSupported) {
  Quorl_KarlinBlk kbp;
  Messages costs;
  // Unsupported costs return 2 and an unsupported matrix returns 1. The 13 messages are the
  // refusal and 12 supported pairs, the first of which is 32767 and 32767.
  EXPECT_EQ(Quorl_KarlinBlkGappedCalc(&kbp, 12, 2, "BLOSUM62", &costs.list), 2);
  ASSERT_EQ(costs.texts().size(), 13u);
  EXPECT_EQ(costs.texts()[0],
            "Gap existence and extension values of 12 and 2 not supported for BLOSUM62");
  EXPECT_EQ(costs.texts()[1],
            "Gap existence and extension values of 32767 and 32767 are supported");

  const std::string long_name(5000, 'Z');  // as long as a command line allows
  Messages matrix;
  EXPECT_EQ(Quorl_KarlinBlkGappedCalc(&kbp, 11, 1, long_name.c_str(), &matrix.list), 1);
  EXPECT_EQ(matrix.texts()[0], long_name + " is not a supported matrix");
  EXPECT_EQ(matrix.texts()[1], "BLOSUM80 is a supported matrix");
  char* text = QUORL_PrintMatrixMessage(long_name.c_str());
  // The long name must come through whole, so the fixed text starts at 5000. The caller owns the
  // returned string and releases it with free.
  EXPECT_EQ(std::string(text).substr(5000, 64),
            " is not a supported matrix, supported matrices are:\nBLOSUM80 \nBL");
  free(text);
  text = PrintAllowedValuesMessage("PAM30", 7, 3, 15);
  EXPECT_EQ(std::string(text).substr(0, 143),
            "Gap existence, extension and decline-to-align values of 7, 3 and 15 not supported for "
            "PAM30\n supported values are:\n32767, 32767\n7, 2\n6, 2\n5, 2\n");
  free(text);
}

TEST(GapCosts, NucleotideParametersFollowTheReducedPair) {
  const Quorl_KarlinBlk ungapped{1.1, 0.5, std::log(0.5), 0.9, 0};
  struct Case {
    int32_t reward, penalty, open, extend;
    int status;
    double Lambda;
    bool round_down;
  };
  // Scores and gap costs are divided by the common divisor of the scores before the lookup: 2/-2
  // with 4 and 4 becomes 1/-1 with 2 and 2, and lambda 1.07 is halved because the real scores are
  // twice as large. Costs that are stricter in both parts fall back to the ungapped lambda 1.1.
  // Costs that are stricter in one part, or too low, give status 1 and a lambda of 0.
  for (const Case& c : {Case{2, -3, 5, 2, 0, 0.625, true},
                        {2, -2, 4, 4, 0, 1.07 / 2, false},  // as 1/-1 with 2 and 2
                        {1, -1, 5, 3, 0, 1.1, false},       // stricter than the defaults
                        {1, -3, 0, 0, 0, 1.374, false},     // ungapped
                        {1, -1, 5, 1, 1, 0, false},         // stricter in one cost only
                        {1, -1, 1, 1, 1, 0, false}}) {
    Quorl_KarlinBlk kbp;
    // Starts as the opposite of what is expected, so that the call has to write it, also when it
    // fails.
    bool round_down = !c.round_down;
    // A failure is one with and without a list for its message.
    for (bool with_messages : {false, true}) {
      Messages messages;
      EXPECT_EQ(
          Quorl_KarlinBlkNuclGappedCalc(&kbp, c.open, c.extend, c.reward, c.penalty, &ungapped,
                                        &round_down, with_messages ? &messages.list : nullptr),
          c.status);
    }
    EXPECT_DOUBLE_EQ(kbp.Lambda, c.Lambda) << c.reward << c.penalty;
    EXPECT_EQ(round_down, c.round_down);
  }
  Messages unsupported;
  bool round_down;
  Quorl_KarlinBlk kbp;
  // Divided by 2, 6/-10 becomes 3/-5, and the message names the reduced scores.
  EXPECT_EQ(
      Quorl_KarlinBlkNuclGappedCalc(&kbp, 5, 2, 6, -10, &ungapped, &round_down, &unsupported.list),
      -1);
  EXPECT_EQ(unsupported.texts()[0], "Substitution scores 3 and -5 are not supported");

  // Costs of 1 and 1 are left as they are, but with extend at 0 both become 2. One number shows
  // both costs: 11 and then 22.
  int32_t open = 1;
  int32_t extend = 1;
  QUORL_GetNucleotideGapExistenceExtendParams(1, -2, &open, &extend);
  EXPECT_EQ(open * 10 + extend, 11);
  extend = 0;
  QUORL_GetNucleotideGapExistenceExtendParams(1, -2, &open, &extend);
  EXPECT_EQ(open * 10 + extend, 22);
}

// Alpha and beta decide how much of a query the ends of alignments take away.
TEST(GapCosts, AlphaAndBetaOfNucleotides) {
  const Quorl_KarlinBlk ungapped{1.1, 0.5, std::log(0.5), 0.9, 0};
  struct Case {
    int32_t reward, penalty;
    bool gapped;
    double alpha, beta;
  };
  // Ungapped alpha is Lambda / H. Beta goes by the scores as given and not as reduced: 1/-1 has
  // -2, while 2/-2 has 0. Beta starts at 1 below, so an expected 0 must really be written.
  for (const Case& c : {Case{1, -1, false, 1.1 / 0.9, -2},
                        {2, -3, false, 1.1 / 0.9, -2},
                        {1, -3, false, 1.1 / 0.9, 0},
                        {1, -2, false, 1.1 / 0.9, 0},
                        {2, -2, false, 1.1 / 0.9, 0},
                        {2, -3, true, 0.8, -2}}) {
    double alpha = 0, beta = 1;
    EXPECT_EQ(Quorl_GetNuclAlphaBeta(c.reward, c.penalty, 5, 2, &ungapped, c.gapped, &alpha, &beta),
              0);
    EXPECT_DOUBLE_EQ(alpha, c.alpha) << c.reward << c.penalty;
    EXPECT_EQ(beta, c.beta) << c.reward << c.penalty;
  }
}

TEST(Evalues, ScoresAndEvaluesConvertIntoEachOther) {
  const Quorl_KarlinBlk kbp{0.267, 0.041, std::log(0.041), 0.14, 0};
  const int64_t space = 217 * int64_t{917000};
  int32_t score = 0;
  double evalue = 10;
  ASSERT_EQ(QUORL_Cutoffs(&score, &evalue, &kbp, space, false, 0), 0);
  // From E = K * space * exp(-Lambda * score): ln(0.041 * 198989000 / 10) / 0.267 = 50.98, rounded
  // up to 51. The checks below confirm the edge, as 51 gives an e-value of about 9.95 and 50 one
  // of about 13.
  EXPECT_EQ(score, static_cast<int32_t>(std::ceil(std::log(0.041 * space / 10) / 0.267)));
  EXPECT_EQ(evalue, 10);
  EXPECT_LE(QUORL_KarlinStoE_simple(score, &kbp, space), 10);
  EXPECT_GT(QUORL_KarlinStoE_simple(score - 1, &kbp, space), 10);

  // The stricter score stays and gives the e-value; gap decay doubles it.
  int32_t strict = score + 20;
  ASSERT_EQ(QUORL_Cutoffs(&strict, &evalue, &kbp, space, true, 0.5), 0);
  EXPECT_EQ(strict, score + 20);
  EXPECT_DOUBLE_EQ(evalue, 2 * QUORL_KarlinStoE_simple(strict, &kbp, space));

  // A chance of 1 would need an infinite e-value and yields the largest 32-bit integer; a value
  // above 1 is no chance and yields the lowest.
  EXPECT_EQ(QUORL_KarlinPtoE(1), 2147483647.0);
  EXPECT_EQ(QUORL_KarlinPtoE(1.5), -2147483648.0);
  // So tight a tolerance rules out a plain 1 - exp(-x) or log(1 - p), which keep about four digits
  // at 1e-12.
  EXPECT_NEAR(QUORL_KarlinPtoE(QUORL_KarlinEtoP(1e-12)), 1e-12, 1e-25);
  EXPECT_EQ(QuorlKarlinEtoS_simple(10, &kbp, 0), -32768);
  EXPECT_EQ(QuorlKarlinEtoS_simple(1e-290, &kbp, 1e15), 2619);
  // Without the limit 1e-300 would give 2705.
  EXPECT_EQ(QuorlKarlinEtoS_simple(1e-300, &kbp, 1e15), 2679);  // for 1e-297
}

TEST(Evalues, TheChanceOfASumOfScoresFallsSmoothly) {
  EXPECT_EQ(s_QuorlSumP(2, -4), 1);
  EXPECT_DOUBLE_EQ(s_QuorlSumP(2, 0), 0.4836);
  // From table to closed form, and for more scores from one limit of the integral to the other.
  for (int32_t count : {2, 3, 4, 5, 8, 20, 60, 120}) {
    double previous = 1;
    for (double sum = -5.0 * count * std::log(count); sum < 40; sum += 0.5 + count / 10.0) {
      const double p = s_QuorlSumP(count, sum);
      EXPECT_GE(p, 0) << count << " " << sum;
      // A rise of 2 percent is tolerated, because the different ways to calculate p need not join
      // exactly.
      EXPECT_LE(p, previous * 1.02 + 1e-12) << count << " " << sum;
      previous = p;
    }
  }
  EXPECT_NEAR(s_QuorlSumP(4, 18.99) / s_QuorlSumP(4, 19), 1, 0.05);
}

TEST(Evalues, TheChanceOfASumIsTheSameByIntegration) {
  for (int32_t count : {1, 2, 3, 4}) {
    for (double sum = -2 * count + 0.5; sum < 20; sum += 0.5) {
      const double p = s_QuorlSumP(count, sum);
      EXPECT_NEAR(QuorlSumPCalc(count, sum) / p, 1, 0.05) << count << " " << sum;
    }
  }
  EXPECT_EQ(QuorlSumPCalc(10, -25), 1);
  EXPECT_EQ(QuorlSumPCalc(0, 3), 0);
}

// Far out the chance of a sum s of r scores is s^(r-1) exp(-s) / (r! (r-1)!).
TEST(Evalues, ChainsHaveTheChanceOfTheirSum) {
  const int64_t space = 300 * int64_t{1000000};
  const double pair = 300 * 400;
  EXPECT_DOUBLE_EQ(QUORL_SmallGapSumE(50, 1, 20, 300, 400, space, 0.5),
                   space * std::exp(-20) / 0.5);
  for (const int32_t count : {2, 3, 4, 6, 8}) {
    // Far enough out for the formula above: 22 for two scores, 136 for eight.
    const double sum = count * (count + 9);
    const double factorial = std::lgamma(count + 1);
    const double expected =
        std::exp((count - 1) * std::log(sum) - sum - factorial - std::lgamma(count)) * space /
        pair / 0.25;
    const double tolerance = count <= 4 ? 1e-6 : 0.12;  // a rough integral for many scores
    // The scores must make up for the places where each could have followed the one before.
    const double choices = std::log(pair) + factorial;
    EXPECT_NEAR(QUORL_SmallGapSumE(50, count, sum + choices + (count - 1) * std::log(50.0 * 50),
                                   300, 400, space, 0.25) /
                    expected,
                1, tolerance);
    EXPECT_NEAR(
        QUORL_UnevenGapSumE(50, 500, count, sum + choices + (count - 1) * std::log(50.0 * 500), 300,
                            400, space, 0.25) /
            expected,
        1, tolerance);
    // With large gaps a score may lie anywhere, which costs ln(pair) for each, less ln(count!)
    // because their order is given.
    EXPECT_NEAR(
        QUORL_LargeGapSumE(count, sum + count * std::log(pair) - factorial, 300, 400, space, 0.25) /
            expected,
        1, tolerance);
  }
  // A decay of 0 would mean a division by zero; the result is the largest 32-bit integer.
  EXPECT_EQ(QUORL_LargeGapSumE(2, 40, 300, 400, space, 0), 2147483647.0);
}

// The adjustment is the longest that an alignment is expected to reach in what it leaves.
TEST(LengthAdjustment, IsTheLargestThatFitsItsOwnSpace) {
  std::mt19937 generator(17);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  const double K = 0.041;
  int converged = 0;
  for (int round = 0; round < 2000; ++round) {
    const double alpha = round % 2 ? 1.9 / 0.267 : 1.1;
    const double beta = round % 2 ? -30 : -2;
    const int32_t query_length = random(20, 3000);
    const int32_t db_count = random(1, 2000);
    const int64_t db_length = int64_t{db_count} * random(30, 2000);
    int32_t adjustment = -1;
    if (QUORL_ComputeLengthAdjustment(K, std::log(K), alpha, beta, query_length, db_length,
                                      db_count, &adjustment) != 0) {
      continue;
    }
    ++converged;
    // A length fits if the query keeps at least one letter, K times the remaining space is no
    // smaller than either sequence length, and the alignment length expected in that space, alpha
    // * ln(K * space) + beta, reaches it.
    const auto fits = [&](int32_t length) {
      const double space = static_cast<double>(query_length - length) *
                           static_cast<double>(db_length - int64_t{db_count} * length);
      return length < query_length && K * space >= std::max<double>(query_length, db_length) &&
             alpha * std::log(K * space) + beta >= length;
    };
    // Walks up one by one. The loop ends because fits is false from query_length on, and the
    // answer is 0 if even 1 does not fit.
    int32_t expected = 0;
    while (fits(expected + 1)) ++expected;
    ASSERT_EQ(adjustment, expected) << query_length << " " << db_length << " " << db_count;
  }
  // The bound is loose because uniform_int_distribution may draw other numbers in another library,
  // and rounds without a result are skipped above.
  EXPECT_GT(converged, 1500);

  int32_t adjustment = -1;
  // An empty query fails but still sets the adjustment to 0, which the starting value of -1 makes
  // visible.
  EXPECT_EQ(QUORL_ComputeLengthAdjustment(K, std::log(K), 1.9 / 0.267, -30, 0, 1000000, 1000,
                                          &adjustment),
            1);
  EXPECT_EQ(adjustment, 0);
}

TEST(Statistics, RepresentativeResiduesHaveTheStandardProportions) {
  const std::string residues = QuorlRepresentativeResidues(1000);
  ASSERT_EQ(residues.size(), 1000u);
  EXPECT_EQ(std::ranges::count(residues, 'A'), 79);
  EXPECT_EQ(std::ranges::count(residues, 'L'), 91);
  EXPECT_TRUE(residues.ends_with('Y'));
  EXPECT_EQ(QuorlRepresentativeResidues(0), "");
}

}  // namespace
}  // namespace quorl

// From scores to e-values: extreme-value parameters, gap costs, cutoffs and sum statistics.
#include <gtest/gtest.h>

#include <cmath>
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

namespace quorl {
namespace {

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
    info.contexts = contexts.data();
  }
  std::vector<uint8_t> letters;
  std::vector<QuorlContextInfo> contexts;
  QuorlQueryInfo info{};
};

void fill_protein_matrix(QuorlScoreBlk* block, const char* name) {
  block->matrix_name = name;
  QUORL_ScoreSetAmbigRes(block, 'X');
  ASSERT_EQ(Quorl_ScoreBlkMatrixFill(block, nullptr), 0);
}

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
    const GappedParameters& published = table.rows.front();
    // Published with three or four significant digits.
    EXPECT_NEAR(block.kbp_ideal->Lambda, published.Lambda, 0.0006) << table.name;
    EXPECT_NEAR(block.kbp_ideal->K / published.K, 1, 0.01) << table.name;
    EXPECT_NEAR(block.kbp_ideal->H / published.H, 1, 0.005) << table.name;
  }
}

TEST(KarlinParameters, SpecialDistributionsHaveTheirClosedForms) {
  Quorl_KarlinBlk kbp;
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

  // Without a negative average there is no local alignment statistics.
  EXPECT_EQ(Quorl_KarlinBlkUngappedCalc(&kbp, distribution(-1, {0.25, 0, 0.75}).observed()), 1);
  EXPECT_EQ(kbp.Lambda, -1);
  EXPECT_TRUE(std::isinf(kbp.logK));
}

TEST(KarlinParameters, AContextWithoutCountedLettersIsSwitchedOffAndTheOthersGoOn) {
  Queries query({"XXXXXX", "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQ"});
  QuorlScoreBlk block(kZorvstdaa, 2);
  fill_protein_matrix(&block, "BLOSUM62");
  Messages messages;
  EXPECT_EQ(Quorl_ScoreBlkKbpUngappedCalc(kQuorlp, &block, query.letters.data(), &query.info,
                                          &messages.list),
            0);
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
  for (std::string_view letters : {"GGGGGGGGPPPPPPPPCCCCCCWWWWWWWW", "MKTAYIAKQRQISFVKSHFSRQLEE"}) {
    QuorlScoreBlk block(kZorvstdaa, 1);
    fill_protein_matrix(&block, "BLOSUM62");
    Queries query({letters});
    Messages messages;
    double lambda[2];
    for (QuorlProgramNumber program : {kQuorlp, kQuorlx}) {
      ASSERT_EQ(Quorl_ScoreBlkKbpUngappedCalc(program, &block, query.letters.data(), &query.info,
                                              &messages.list),
                0);
      lambda[program == kQuorlx] = block.kbp[0].Lambda;
    }
    EXPECT_EQ(lambda[1], std::min(lambda[0], block.kbp_ideal->Lambda)) << letters;
  }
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
    EXPECT_EQ(kbp.Lambda, c.Lambda) << c.matrix;
    EXPECT_EQ(kbp.K, c.K) << c.matrix;
    EXPECT_EQ(kbp.H, c.H) << c.matrix;
    EXPECT_EQ(kbp.logK, std::log(c.K)) << c.matrix;
  }
}

TEST(GapCosts, MessagesListWhatIsSupported) {
  Quorl_KarlinBlk kbp;
  Messages costs;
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
  EXPECT_EQ(std::string(text).substr(5000, 64),
            " is not a supported matrix, supported matrices are:\nBLOSUM80 \nBL");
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
  for (const Case& c : {Case{2, -3, 5, 2, 0, 0.625, true},
                        {2, -2, 4, 4, 0, 1.07 / 2, false},  // as 1/-1 with 2 and 2
                        {1, -1, 5, 3, 0, 1.1, false},       // stricter than the defaults
                        {1, -3, 0, 0, 0, 1.374, false},     // ungapped
                        {1, -1, 1, 1, 1, 0, false}}) {
    Quorl_KarlinBlk kbp;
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
  EXPECT_EQ(
      Quorl_KarlinBlkNuclGappedCalc(&kbp, 5, 2, 6, -10, &ungapped, &round_down, &unsupported.list),
      -1);
  EXPECT_EQ(unsupported.texts()[0], "Substitution scores 3 and -5 are not supported");

  int32_t open = 1;
  int32_t extend = 1;
  QUORL_GetNucleotideGapExistenceExtendParams(1, -2, &open, &extend);
  EXPECT_EQ(open * 10 + extend, 11);
  extend = 0;
  QUORL_GetNucleotideGapExistenceExtendParams(1, -2, &open, &extend);
  EXPECT_EQ(open * 10 + extend, 22);
}

TEST(Evalues, ScoresAndEvaluesConvertIntoEachOther) {
  const Quorl_KarlinBlk kbp{0.267, 0.041, std::log(0.041), 0.14, 0};
  const int64_t space = 217 * int64_t{917000};
  int32_t score = 0;
  double evalue = 10;
  ASSERT_EQ(QUORL_Cutoffs(&score, &evalue, &kbp, space, false, 0), 0);
  EXPECT_EQ(score, static_cast<int32_t>(std::ceil(std::log(0.041 * space / 10) / 0.267)));
  EXPECT_EQ(evalue, 10);
  EXPECT_LE(QUORL_KarlinStoE_simple(score, &kbp, space), 10);
  EXPECT_GT(QUORL_KarlinStoE_simple(score - 1, &kbp, space), 10);

  // The stricter score stays and gives the e-value; gap decay doubles it.
  int32_t strict = score + 20;
  ASSERT_EQ(QUORL_Cutoffs(&strict, &evalue, &kbp, space, true, 0.5), 0);
  EXPECT_EQ(strict, score + 20);
  EXPECT_DOUBLE_EQ(evalue, 2 * QUORL_KarlinStoE_simple(strict, &kbp, space));

  EXPECT_EQ(QUORL_KarlinPtoE(1), 2147483647.0);
  EXPECT_EQ(QUORL_KarlinPtoE(1.5), -2147483648.0);
  EXPECT_NEAR(QUORL_KarlinPtoE(QUORL_KarlinEtoP(1e-12)), 1e-12, 1e-25);
  EXPECT_EQ(QuorlKarlinEtoS_simple(10, &kbp, 0), -32768);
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
      EXPECT_LE(p, previous * 1.02 + 1e-12) << count << " " << sum;
      previous = p;
    }
  }
  EXPECT_NEAR(s_QuorlSumP(4, 18.99) / s_QuorlSumP(4, 19), 1, 0.05);
}

TEST(Evalues, AChainIsMoreSignificantThanItsBestMember) {
  const int64_t space = 300 * int64_t{1000000};
  const double single = QUORL_SmallGapSumE(50, 1, 20, 300, 400, space, 0.5);
  EXPECT_DOUBLE_EQ(single, space * std::exp(-20.0) / 0.5);
  EXPECT_LT(QUORL_SmallGapSumE(50, 2, 40, 300, 400, space, 0.25), single);
  EXPECT_LT(QUORL_UnevenGapSumE(50, 500, 2, 40, 300, 400, space, 0.25), single);
  EXPECT_LT(QUORL_LargeGapSumE(2, 40, 300, 400, space, 0.25), single);
  EXPECT_EQ(QUORL_LargeGapSumE(2, 40, 300, 400, space, 0), 2147483647.0);
}

TEST(LengthAdjustment, ConvergesOrFallsBack) {
  int32_t adjustment = -1;
  EXPECT_EQ(QUORL_ComputeLengthAdjustment(0.041, std::log(0.041), 1.9 / 0.267, -30, 300, 1000000,
                                          1000, &adjustment),
            0);
  EXPECT_EQ(adjustment, 83);
  EXPECT_EQ(QUORL_ComputeLengthAdjustment(0.041, std::log(0.041), 1.9 / 0.267, -30, 0, 1000000,
                                          1000, &adjustment),
            1);
  EXPECT_EQ(adjustment, 0);
}

}  // namespace
}  // namespace quorl

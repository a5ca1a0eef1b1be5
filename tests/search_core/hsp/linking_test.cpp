#include "search_core/hsp/linking.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/link_even.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using testing::Box;

class LinkingTest : public ::testing::Test {
 protected:
  LinkingTest() : sbp(11, 6) {
    sbp.kbp_std.assign(6, {0.318, 0.135, std::log(0.135), 0.4, 0});
    sbp.kbp_gap_std = sbp.kbp_std;
    sbp.kbp = sbp.kbp_std;
    sbp.kbp_gap = sbp.kbp_gap_std;
    params = {0.5, 40, 9, 0.5, 20, 20, 0};
  }
  ~LinkingTest() override { Quorl_HSPListFree(list); }

  void link(QuorlProgramNumber program, const std::vector<Box>& boxes) {
    QuorlQueryInfo* info = QuorlQueryInfoNew(program, 1);
    for (int32_t i = 0; i <= info->last_context; ++i) {
      info->contexts[i].query_length = 1000;
      info->contexts[i].length_adjustment = 30;
      info->contexts[i].search_space = 100000000;
    }
    list = Quorl_HSPListFree(list);
    list = testing::new_list(1, boxes);
    QUORL_LinkHsps(program, list, info, 30000, &sbp, &params, false);
    QuorlQueryInfoFree(info);
  }
  std::vector<int32_t> set_sizes() const {
    std::vector<int32_t> sizes;
    for (int32_t i = 0; i < list->hsp_count; ++i) sizes.push_back(list->hsps[i]->linked_count);
    return sizes;
  }

  QuorlScoreBlk sbp;
  QuorlLinkHSPParameters params;
  Quorl_HSPList* list = nullptr;
};

using Sizes = std::vector<int32_t>;

TEST_F(LinkingTest, HspsInOrderAreLinkedAndShareTheirEvalue) {
  link(kTquorlx, {{60, 100, 140, 1000, 1040, 0, 1},
                  {58, 160, 200, 1055, 1095, 0, 1},     // follows the first closely
                  {56, 500, 540, 5000, 5040, 0, 1},     // in order, but too far off to matter
                  {54, 700, 740, 10, 50, 0, 1},         // out of order
                  {52, 210, 250, 1100, 1140, 0, -1}});  // the subject's other strand
  EXPECT_EQ(set_sizes(), (Sizes{2, 2, 1, 1, 1}));
  EXPECT_EQ(list->hsps[0]->evalue, list->hsps[1]->evalue);
  EXPECT_EQ(list->lowest_evalue, list->hsps[0]->evalue);
  const double alone = list->hsps[3]->evalue;
  EXPECT_LT(list->hsps[0]->evalue, alone / 1000);

  // Without small gaps and one HSP, the e-value is that of the sum statistics for one.
  params.cutoff_small_gap = 0;
  link(kTquorlx, {{54, 300, 340, 100, 140, 0, 1}});
  EXPECT_DOUBLE_EQ(list->hsps[0]->evalue,
                   QUORL_LargeGapSumE(1, 54 * 0.318 - std::log(0.135), 970, 9990, 100000000, 0.5));
}

TEST_F(LinkingTest, IntronsAreBridgedOnTheGenomicSideOnly) {
  params.intron_max = 1000;
  const std::vector<Box> exons{{60, 100, 140, 1000, 1040, 0, 1}, {58, 145, 185, 1900, 1940, 0, 1}};
  link(kTquorln, exons);
  EXPECT_EQ(set_sizes(), (Sizes{2, 2}));
  // The same distance on the protein's side.
  link(kTquorln, {{60, 100, 140, 1000, 1040, 0, 1}, {58, 900, 940, 1045, 1085, 0, 1}});
  EXPECT_EQ(set_sizes(), (Sizes{1, 1}));
  // An overlap of 9 letters is allowed, one of 10 is not.
  link(kTquorln, {{60, 100, 140, 1000, 1040, 0, 1}, {58, 131, 171, 1100, 1140, 0, 1}});
  EXPECT_EQ(set_sizes(), (Sizes{2, 2}));
  link(kTquorln, {{60, 100, 140, 1000, 1040, 0, 1}, {58, 130, 171, 1100, 1141, 0, 1}});
  EXPECT_EQ(set_sizes(), (Sizes{1, 1}));
  // For quorlx the query is the genome.
  link(kQuorlx, {{60, 100, 140, 1000, 1040, 0, 0}, {58, 900, 940, 1045, 1085, 1, 0}});
  EXPECT_EQ(set_sizes(), (Sizes{2, 2}));
}

// Here the formula takes the logarithm of nothing.
TEST_F(LinkingTest, AFewLettersHaveNoCutoff) {
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlp, 1);
  QuorlInitialWordParameters word_params{};
  for (const int32_t length : {1, 2}) {
    info->contexts[0].query_length = length;
    CalculateLinkHSPCutoffs(kQuorlp, info, &sbp, &params, &word_params, 4, 4);
    EXPECT_EQ(params.cutoff_big_gap, 0);
  }
  QuorlQueryInfoFree(info);
}

// The chain search keeps what it can from pass to pass. It must find what a search from scratch
// finds each time.
TEST(ChainSearchTest, EveryChainIsTheBestOfWhatIsLeft) {
  std::mt19937 generator(3);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  ChainSearch search;
  for (int round = 0; round < 200; ++round) {
    std::vector<HspLinkNode> nodes(static_cast<size_t>(random(1, 40)));
    for (HspLinkNode& node : nodes) {
      node.q_start_in = random(0, 1000);
      node.q_end_in = node.q_start_in + random(5, 60);
      node.s_start_in = random(0, 1000);
      node.s_end_in = node.s_start_in + random(5, 60);
      node.score = random(15, 80);
      node.norm_score = node.score * 0.3;
    }
    std::stable_sort(nodes.begin(), nodes.end(), [](const HspLinkNode& a, const HspLinkNode& b) {
      return a.q_start_in > b.q_start_in;
    });
    const ChainLimits limits{false, {0, 20}, 50, 5};
    std::vector<double> sums;  // of the chains, in the order in which they are found
    search.run(nodes, limits, [&](GapOrdering, int32_t count, double norm_sum) {
      sums.push_back(norm_sum - 6.0 * count);
      return 1.0 / (1 + norm_sum);
    });

    std::vector<bool> left(nodes.size(), true);
    for (const double sum : sums) {
      std::vector<double> best(nodes.size());
      double highest = -1e9;
      for (size_t i = 0; i < nodes.size(); ++i) {
        if (!left[i]) continue;
        double before = 0;
        for (size_t j = 0; j < i && nodes[i].score > 20; ++j) {
          if (left[j] && nodes[j].q_start_in > nodes[i].q_end_in &&
              nodes[j].s_start_in > nodes[i].s_end_in) {
            before = std::max(before, best[j]);
          }
        }
        best[i] = before + nodes[i].norm_score - 6;
        highest = std::max(highest, best[i]);
      }
      ASSERT_NEAR(sum, highest, 1e-9);
      // Take the same chain away: its members share the sum's e-value.
      for (size_t i = 0; i < nodes.size(); ++i) {
        if (!left[i] || !nodes[i].set_head) continue;
        const HspLinkNode::Chain& chain = nodes[i].chain[kLargeGaps];
        if (std::abs(chain.norm_sum - 6.0 * chain.count - sum) > 1e-9) continue;
        for (int32_t at = static_cast<int32_t>(i); at >= 0; at = nodes[at].chain[kLargeGaps].pred) {
          ASSERT_TRUE(left[at]);
          left[at] = false;
        }
        break;
      }
    }
    EXPECT_EQ(std::count(left.begin(), left.end(), true), 0);
  }
}

}  // namespace
}  // namespace quorl

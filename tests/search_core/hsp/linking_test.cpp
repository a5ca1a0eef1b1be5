/*
 * Checks how HSPs are joined into sets that share an e-value, and the cutoffs that steer this.
 * LinkingTest::link builds the query info and a fresh list from boxes, runs QUORL_LinkHsps with
 * the fixture's params and leaves the result in list, where the tests read set sizes and e-values.
 * A test therefore sets params before it calls link. Hand-made cases fix the limits on gaps and
 * overlaps, while random ones rebuild the sets by exhaustive search. ChainSearch is tested
 * directly on nodes, without a list.
 */
#include "search_core/hsp/linking.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/chain_search.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using testing::Box;

// The fixture's gap size is 40 and its overlap 9, and intron_max is 0 until a test sets it. The
// four statistics vectors are filled alike, so it makes no difference to the numbers which of them
// the code reads.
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

  // The result of an earlier call is freed first, so pointers into list do not outlive the next
  // call. Setting every context to the same lengths lets a box name whichever context its program
  // has.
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
  // The sizes come in the order the list has after linking, which need not be that of the boxes.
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

// Between the first two HSPs lie 20 query and 15 subject letters, well within the gap size. The
// third starts 300 letters after the second in the query.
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
  // Two HSPs in order are far less likely by chance than one, and the factor of 1000 shows that
  // the set's value was used.
  EXPECT_LT(list->hsps[0]->evalue, alone / 1000);

  // Without small gaps and one HSP, the e-value is that of the sum statistics for one.
  params.cutoff_small_gap = 0;
  link(kTquorlx, {{54, 300, 340, 100, 140, 0, 1}});
  // The query length is 1000 - 30 = 970. The subject has 30000 / 3 = 10000 residues and loses a
  // third of the adjustment, 10, which leaves 9990.
  EXPECT_DOUBLE_EQ(list->hsps[0]->evalue,
                   QUORL_LargeGapSumE(1, 54 * 0.318 - std::log(0.135), 970, 9990, 100000000, 0.5));
}

TEST_F(LinkingTest, IntronsAreBridgedOnTheGenomicSideOnly) {
  params.intron_max = 1000;
  // The HSPs are 5 letters apart on the protein and 860 on the genome, which is within 1000. When
  // the distances change sides, 760 letters on the protein exceed the gap size of 40.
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

// Ends may overlap by 9 letters, which moves both inward by 5 at most.
TEST_F(LinkingTest, LinkedHspsMayOverlapALittle) {
  // The second HSP grows by the overlap in both sequences, so its ranges stay equally long. Its
  // subject start remains 10 letters behind the first one's end, and the query alone decides.
  const auto pair = [](int32_t overlap) {
    return std::vector<Box>{{60, 100, 140, 1000, 1040, 0, 1},
                            {58, 140 - overlap, 180, 1050, 1090 + overlap, 0, 1}};
  };
  link(kTquorlx, pair(9));
  EXPECT_EQ(set_sizes(), (Sizes{2, 2}));
  const double sum = (60 + 58) * 0.318 - 2 * std::log(0.135);
  // The window of 50 is the gap size 40 plus the overlap 9 plus 1. The final division by 0.5
  // accounts for the choice between two orderings.
  EXPECT_DOUBLE_EQ(
      list->lowest_evalue,
      QUORL_SmallGapSumE(50, 2, sum, 970, 9990, 100000000, QUORL_GapDecayDivisor(0.5, 2)) / 0.5);
  link(kTquorlx, pair(10));
  EXPECT_EQ(set_sizes(), (Sizes{1, 1}));
}

// Exons are joined from the best one outwards, past what lies between them.
TEST_F(LinkingTest, AllExonsOfAGeneAreLinked) {
  params.intron_max = 1000;
  link(kTquorln, {{55, 190, 230, 2900, 2940, 0, 1},
                  {70, 100, 140, 1000, 1040, 0, 1},
                  {50, 10, 50, 100, 140, 0, 1},
                  {60, 145, 185, 1900, 1940, 0, 1},
                  {45, 20, 300, 6000, 6280, 0, 1},     // elsewhere in the genome
                  {44, 145, 185, 1800, 1840, 0, -1},   // on the other strand
                  {43, 600, 640, 3000, 3040, 0, 1},    // too far along the protein
                  {42, 240, 280, 4000, 4040, 0, 1}});  // too long an intron
  EXPECT_EQ(set_sizes(), (Sizes{3, 3, 3, 1, 1, 1, 1, 1}));
}

// Sets grow as a search through all pairs of sets would let them. Places are even and gap limits
// odd, so that nothing lies exactly on a limit.
TEST_F(LinkingTest, SetsOfExonsGrowByTheirBestPartner) {
  std::mt19937 generator(5);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  // Gap size 41, overlap 9 and intron limit 301 are the odd limits.
  params = {0.5, 41, 9, 0.5, 20, 20, 301};
  int32_t largest = 0;
  for (int round = 0; round < 300; ++round) {
    std::vector<Box> boxes;
    for (int32_t i = random(2, 25); i > 0; --i) {
      // Three quarters of the boxes get a subject start of three times their query start. They
      // rise together in both sequences, which makes sets likely; the others are scattered.
      const int32_t q = 2 * random(0, 150), s = random(0, 3) ? 3 * q / 2 * 2 : 2 * random(0, 900);
      const int32_t length = 2 * random(5, 20);
      // The ranges 5 * i to 5 * i + 4 do not meet for different i, so each score occurs once. The
      // lookup at the end relies on this to find the HSP of a box.
      boxes.push_back({5 * i + random(0, 4), q, q + length, s, s + length, 0,
                       static_cast<int16_t>(random(0, 3) ? 1 : -1)});
    }
    link(kTquorln, boxes);

    struct Set {
      std::vector<const Box*> members;
      double norm_sum, evalue;
    };
    std::vector<Set> sets;
    // Sorting must come before the sets are made, since they hold addresses of boxes and sorting
    // moves the contents. It also fixes that the best HSP looks for partners first.
    std::sort(boxes.begin(), boxes.end(),
              [](const Box& a, const Box& b) { return a.score > b.score; });
    // The windows are 41 + 9 + 1 = 51 on the protein and 301 + 9 + 1 = 311 on the genome. Here the
    // subject loses the whole adjustment, 10000 - 30 = 9970, unlike the 9990 of the kTquorlx
    // tests.
    const auto evalue = [](size_t count, double norm_sum) {
      const auto number = static_cast<int32_t>(count);
      return QUORL_UnevenGapSumE(51, 311, number, norm_sum, 970, 9970, 100000000,
                                 QUORL_GapDecayDivisor(0.5, static_cast<unsigned>(number)));
    };
    for (const Box& box : boxes) {
      const double alone = 100000000 * std::exp(-0.318 * box.score + std::log(0.135)) / 0.5;
      sets.push_back({{&box}, box.score * 0.318 - std::log(0.135), alone});
    }
    // Members are sorted again by query start, so a set may also take in a partner that lies
    // between two of its own.
    const auto joined = [&](const Set& a, const Set& b) {
      Set both{a.members, a.norm_sum + b.norm_sum, 0};
      both.members.insert(both.members.end(), b.members.begin(), b.members.end());
      std::sort(both.members.begin(), both.members.end(),
                [](const Box* x, const Box* y) { return x->q_start < y->q_start; });
      both.evalue = evalue(both.members.size(), both.norm_sum);
      return both;
    };
    // Each neighbour must start and end later than the one before, in both sequences and on one
    // strand. For an end of 100 and a gap of 41, the next start may be from 91 to 141.
    const auto in_order = [](const Set& set) {
      const auto follows = [](int32_t start, int32_t end, int32_t next_start, int32_t next_end,
                              int32_t gap) {
        return start < next_start && end < next_end && end <= next_start + 9 &&
               next_start <= end + gap;
      };
      return std::adjacent_find(set.members.begin(), set.members.end(),
                                [&](const Box* a, const Box* b) {
                                  return a->subject_frame != b->subject_frame ||
                                         !follows(a->q_start, a->q_end, b->q_start, b->q_end, 41) ||
                                         !follows(a->s_start, a->s_end, b->s_start, b->s_end, 301);
                                }) == set.members.end();
    };
    // A set keeps taking the partner that gives the lowest e-value until none improves on both its
    // own value and the partner's. A set whose members were taken stays in place but empty and is
    // passed over.
    for (size_t i = 0; i < sets.size(); ++i) {
      while (!sets[i].members.empty()) {
        size_t best = i;
        double best_evalue = sets[i].evalue;
        for (size_t j = 0; j < sets.size(); ++j) {
          if (j == i || sets[j].members.empty()) continue;
          const Set both = joined(sets[i], sets[j]);
          if (both.evalue < best_evalue && both.evalue < sets[j].evalue && in_order(both)) {
            best = j;
            best_evalue = both.evalue;
          }
        }
        if (best == i) break;
        sets[i] = joined(sets[i], sets[best]);
        sets[best].members.clear();
      }
    }
    for (const Set& set : sets) {
      for (const Box* box : set.members) {
        const auto count = static_cast<int32_t>(set.members.size());
        largest = std::max(largest, count);
        const Quorl_HSP* const* end = list->hsps + list->hsp_count;
        const Quorl_HSP* const* hsp =
            std::find_if(list->hsps, list->hsps + list->hsp_count,
                         [&](const Quorl_HSP* x) { return x->score == box->score; });
        ASSERT_NE(hsp, end);
        ASSERT_EQ((*hsp)->linked_count, count) << round;
        // The ratio is compared because e-values span many orders of magnitude, and a fixed
        // difference would hide errors in the small ones.
        ASSERT_NEAR((*hsp)->evalue / set.evalue, 1, 1e-9) << round;
      }
    }
  }
  // Makes sure that the random boxes led to sets that grew more than once.
  EXPECT_GT(largest, 3);
}

// The cases show what moves each cutoff. A translated subject counts as a third as long and lowers
// the big-gap score from 39 to 36, a word cutoff of 35 raises the small-gap score alone, and
// sequences too short for two orderings set gap_prob and the small-gap cutoff to 0.
TEST_F(LinkingTest, LowestScoresDependOnAllLengths) {
  struct Case {
    QuorlProgramNumber program;
    int32_t query_length, subject_length;
    int64_t db_length;
    int32_t word_cutoff;
    double gap_prob;
    int32_t big_gap, small_gap;
  };
  for (const Case& c : {Case{kQuorlp, 300, 900, 1000000, 4, 0.5, 39, 29},
                        {kTquorln, 300, 900, 1000000, 4, 0.5, 36, 29},
                        {kQuorlp, 300, 900, 1000000, 35, 0.5, 39, 35},
                        {kQuorlp, 300, 900, 900, 4, 0.5, 22, 12},  // the only subject
                        {kQuorlp, 80, 200, 1000000, 4, 0, 28, 0},  // no room for two orderings
                        {kQuorlp, 2, 4, 4, 4, 0, 0, 0},            // too short for a logarithm
                        {kQuorlp, 1, 4, 4, 4, 0, 0, 0}}) {
    QuorlQueryInfo* info = QuorlQueryInfoNew(c.program, 1);
    info->contexts[0].query_length = c.query_length;
    QuorlInitialWordParameters word_params{};
    word_params.cutoff_min = c.word_cutoff;
    // The word cutoff is given unscaled at both scales, yet the result is scaled: 35 becomes 35 *
    // 32 = 1120. The params carry over from case to case, and the cases with a gap_prob of 0 come
    // last.
    for (const int32_t scale : {1, 32}) {
      sbp.scale_factor = scale;
      CalculateLinkHSPCutoffs(c.program, info, &sbp, &params, &word_params, c.db_length,
                              c.subject_length);
      EXPECT_EQ(params.gap_prob, c.gap_prob);
      EXPECT_EQ(params.cutoff_big_gap, c.big_gap * scale) << c.query_length;
      EXPECT_EQ(params.cutoff_small_gap, c.small_gap * scale) << c.query_length;
    }
    QuorlQueryInfoFree(info);
  }
}

// The chain search keeps what it can from pass to pass. It must find what a search from scratch
// finds each time.
TEST(ChainSearchTest, EveryChainIsTheBestOfWhatIsLeft) {
  std::mt19937 generator(3);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  // A simple function that falls as the average score of a chain rises is enough here, since both
  // searches use the same one.
  const auto evalue = [](GapOrdering, int32_t count, double norm_sum) { return count / norm_sum; };
  ChainSearch search;
  for (int round = 0; round < 400; ++round) {
    std::vector<HspLinkNode> nodes(static_cast<size_t>(random(1, 40)));
    for (HspLinkNode& node : nodes) {
      node.q_start_in = random(0, 1000);
      node.q_end_in = node.q_start_in + random(5, 60);
      node.s_start_in = random(0, 1) ? random(0, 1000) : node.q_start_in + random(0, 40);
      node.s_end_in = node.s_start_in + random(5, 60);
      node.score = random(15000, 80000);  // large, so that no two chains have the same sum
      node.norm_score = node.score * 0.3;
    }
    // Later query starts come first, so a node can be followed only by nodes with smaller indices.
    // Both the search and the check below work through the nodes in that order.
    std::stable_sort(nodes.begin(), nodes.end(), [](const HspLinkNode& a, const HspLinkNode& b) {
      return a.q_start_in > b.q_start_in;
    });
    const ChainLimits limits{round % 4 != 0, {20000, 25000}, 50, 5, 0.6};
    // A single run settles every node. The loop below then takes the chains away one by one and
    // compares each with what the run recorded.
    search.run(nodes, 0, nodes.size(), limits, evalue);

    std::vector<bool> left(nodes.size(), true);
    while (std::count(left.begin(), left.end(), true) > 0) {
      std::vector<size_t> best_chain;
      double best_evalue = HUGE_VAL;
      GapOrdering best_ordering = kLargeGaps;
      for (const GapOrdering ordering : {kLargeGaps, kSmallGaps}) {
        if (ordering == kSmallGaps && !limits.small_gaps) continue;
        const auto fits = [&](int32_t gap) {
          return gap > 0 && (ordering == kLargeGaps || gap <= limits.window);
        };
        std::vector<std::vector<size_t>> chains(nodes.size());
        // Nodes already taken keep INT32_MIN, so max_element passes over them while others are
        // left.
        std::vector<int32_t> sums(nodes.size(), INT32_MIN);
        for (size_t i = 0; i < nodes.size(); ++i) {
          if (!left[i]) continue;
          // Starting from zero means that only a chain with a positive sum is worth continuing. A
          // node at or below the cutoff is not extended and, having no positive sum itself, is not
          // continued by others.
          int32_t before = 0;
          for (size_t j = 0; j < i && nodes[i].score > limits.cutoffs[ordering]; ++j) {
            if (sums[j] > before && fits(nodes[j].q_start_in - nodes[i].q_end_in) &&
                fits(nodes[j].s_start_in - nodes[i].s_end_in)) {
              before = sums[j];
              chains[i] = chains[j];
            }
          }
          chains[i].push_back(i);
          // Every member pays the cutoff, so a longer chain must earn its length. Scores of 50000
          // and 60000 with a cutoff of 20000 give 30000 + 40000 = 70000.
          sums[i] = before + nodes[i].score - limits.cutoffs[ordering];
        }
        const auto& chain =
            chains[static_cast<size_t>(std::max_element(sums.begin(), sums.end()) - sums.begin())];
        double norm_sum = 0;
        for (const size_t i : chain) norm_sum += nodes[i].norm_score;
        double value = evalue(ordering, static_cast<int32_t>(chain.size()), norm_sum);
        // A chain of several nodes pays for the choice of ordering, 0.6 for small gaps and the
        // remaining 0.4 for large ones. A single node pays nothing.
        if (limits.small_gaps && chain.size() > 1) value /= ordering == kSmallGaps ? 0.6 : 0.4;
        // Small gaps are tried second and win ties. A lone node has the same value under both
        // orderings, so it is then recorded as kSmallGaps.
        if (value <= best_evalue) {
          best_chain = chain;
          best_evalue = value;
          best_ordering = ordering;
        }
      }
      // The chain has at least one node, so each pass shrinks what is left and the loop ends. Its
      // last entry has the earliest query start, which makes it the head of the set.
      for (const size_t i : best_chain) {
        left[i] = false;
        ASSERT_NEAR(nodes[i].evalue, best_evalue, 1e-12) << round << " " << i;
        ASSERT_EQ(nodes[i].ordering, best_ordering) << round << " " << i;
        ASSERT_EQ(nodes[i].in_set, best_chain.size() > 1) << round << " " << i;
        ASSERT_EQ(nodes[i].set_head, i == best_chain.back()) << round << " " << i;
      }
    }
  }
}

}  // namespace
}  // namespace quorl

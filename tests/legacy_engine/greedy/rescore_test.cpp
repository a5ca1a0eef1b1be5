/*
 * Scores finished greedy HSPs again, letter by letter, and checks which are cut, moved to their
 * strand or dropped. Query and subject consist of one equal letter, so the script alone decides
 * the new score unless a test puts ambiguous letters into the subject. The score given to add is
 * just the old one. Tests add HSPs, run the reevaluation once and look at what the search still
 * holds.
 */
#include "legacy_engine/greedy/rescore.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"
#include "legacy_engine/greedy/lookup_table.h"
#include "legacy_engine/greedy/parameters.h"
#include "tests/legacy_engine/hand_made_search.h"

namespace quorl {
namespace {

// Equal letters score 2, others -4; a gapped letter costs 5.
class GreedyRescoring : public ::testing::Test {
 protected:
  GreedyRescoring() {
    QUORL_ScoreBlk& block = *search.score_block;
    for (int i = 0; i < 16; ++i) {
      for (int j = 0; j < 16; ++j) block.matrix[i][j] = i == j ? 2 : -4;
    }
    block.match_reward = 2;
    block.mismatch_penalty = -4;
    const OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
    search.parameters.greedy_params = std::make_shared<QgreedyParameterBlk>(*options);
    search.parameters.gapped = true;
    search.parameters.cutoff_s2 = 40;
    // The search looks at these letters and does not copy them, as tests change the subject after
    // this point. Neither vector may be resized.
    search.subject_letters = subject;
    for (int context : {0, 1}) {
      search.contexts[context].query->sequence = query.data() + search.query_offsets[context];
    }
  }
  // Query offsets count through both strands in a row, the second one starting at 1001. The ends
  // follow from the script, so they cannot contradict it.
  QUORL_HSP* add(int32_t score, int32_t query_offset, int32_t subject_offset,
                 std::vector<GapXEditScript> script) {
    int32_t q = 0, s = 0;
    for (const auto [kind, count] : script) {
      if (kind != kSecondOnly) q += count;
      if (kind != kFirstOnly) s += count;
    }
    QUORL_HSP* hsp = search.add(score, {query_offset, query_offset + q, 1},
                                {subject_offset, subject_offset + s, 1});
    hsp->gap_info = std::make_unique<GapXEditBlock>();
    hsp->gap_info->start1 = query_offset;
    hsp->gap_info->start2 = subject_offset;
    hsp->gap_info->script = std::move(script);
    return hsp;
  }

  std::vector<uint8_t> subject = std::vector<uint8_t>(1000, 1);
  std::vector<uint8_t> query = std::vector<uint8_t>(2100, 1);
  testing::HandMadeSearch search{kLegacyQuorln};
};

TEST_F(GreedyRescoring, MovesHspsToTheirStrands) {
  add(200, 1001 + 20, 50, {{kPairs, 100}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  ASSERT_EQ(search.hsps().size(), 1u);
  const QUORL_HSP& hsp = *search.hsps()[0];
  // 1021 - 1001 = 20, and the start in the gap information moves along with the offset.
  EXPECT_EQ(hsp.context, 1);
  EXPECT_EQ(hsp.query.frame, -1);
  EXPECT_EQ(hsp.query.offset, 20);
  EXPECT_EQ(hsp.gap_info->start1, 20);
  EXPECT_EQ(hsp.num_ident, 100);
}

TEST_F(GreedyRescoring, CutsHspsToTheirFirstGoodPart) {
  // Ambiguous letters after 60 pairs cost more than these have scored.
  std::fill_n(subject.begin() + 110, 40, kBaseN);
  add(400, 30, 50, {{kPairs, 10}, {kFirstOnly, 2}, {kPairs, 190}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  ASSERT_EQ(search.hsps().size(), 1u);
  const QUORL_HSP& hsp = *search.hsps()[0];
  // The 40 ambiguous letters cost 160, more than the 110 scored so far, so the part before them
  // ends there. The 100 pairs behind them would score 200, but the first part that reaches the
  // cutoff is the one that stays.
  EXPECT_EQ(hsp.score, 2 * 60 - 2 * 5);
  EXPECT_EQ(hsp.query.end, 92);
  EXPECT_EQ(hsp.subject.end, 110);
  const std::vector<GapXEditScript> script = {{kPairs, 10}, {kFirstOnly, 2}, {kPairs, 50}};
  EXPECT_EQ(hsp.gap_info->script, script);
}

TEST_F(GreedyRescoring, BeginsAgainBehindABadStart) {
  std::fill_n(subject.begin() + 55, 10, kBaseN);
  add(400, 30, 50, {{kPairs, 100}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  ASSERT_EQ(search.hsps().size(), 1u);
  const QUORL_HSP& hsp = *search.hsps()[0];
  // Five pairs score 10 and the ten ambiguous letters cost 40, so the sum falls below zero. The
  // HSP starts again 15 letters on, at 65 and 45, with 85 pairs left.
  EXPECT_EQ(hsp.subject.offset, 65);
  EXPECT_EQ(hsp.query.offset, 45);
  EXPECT_EQ(hsp.gap_info->start2, 65);
  EXPECT_EQ(hsp.score, 2 * 85);
  const std::vector<GapXEditScript> script = {{kPairs, 85}};
  EXPECT_EQ(hsp.gap_info->script, script);
}

TEST_F(GreedyRescoring, DropsWhatIsWeakOrThereTwice) {
  add(400, 30, 50, {{kPairs, 100}});
  add(400, 30, 50, {{kPairs, 100}});
  add(300, 40, 61, {{kPairs, 50}});    // within the others
  add(300, 300, 200, {{kPairs, 19}});  // scores 38
  add(300, 300, 400, {{kPairs, 50}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  std::vector<int32_t> offsets;
  for (const QUORL_HSP* hsp : search.hsps()) offsets.push_back(hsp->subject.offset);
  // The order is that of falling diagonals, subject offset minus query offset: 100 comes before
  // 20, although the other HSP scores more.
  EXPECT_EQ(offsets, (std::vector{400, 50}));
}

TEST_F(GreedyRescoring, DropsPartsOfWhatGapsLeadFarAway) {
  add(450, 30, 50, {{kPairs, 200}, {kSecondOnly, 70}, {kPairs, 200}});
  // The gap of 70 takes the first HSP from diagonal 20 to 90, where this one starts on its pairs:
  // query 300 meets subject 390 in both. It has to go, though their starts are far apart.
  add(300, 300, 390, {{kPairs, 60}, {kSecondOnly, 1}, {kPairs, 8}, {kFirstOnly, 1}, {kPairs, 20}});
  add(300, 250, 350, {{kPairs, 100}});  // a repeat: none of its pairs are those of the first one
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  std::vector<int32_t> offsets;
  for (const QUORL_HSP* hsp : search.hsps()) offsets.push_back(hsp->subject.offset);
  EXPECT_EQ(offsets, (std::vector{350, 50}));
}

TEST_F(GreedyRescoring, KeepsTheBetterOfTwoThatLieInEachOther) {
  // The longer one goes round a pair at a cost of 12. So it scores 192 or 200, the other one 200.
  const auto add_longer = [&](int32_t subject_offset, int32_t pairs_behind) {
    add(400, 28, subject_offset,
        {{kPairs, 72}, {kSecondOnly, 1}, {kFirstOnly, 1}, {kPairs, pairs_behind}});
  };
  // With 29 pairs behind, the longer one has 101 pairs and scores 202 - 10 = 192, so the shorter
  // one stays. With 33 both score 200, and the longer one stays. Each case is added in both
  // orders, which must not matter.
  add(400, 30, 50, {{kPairs, 100}});
  add_longer(48, 29);
  add_longer(248, 29);
  add(400, 30, 250, {{kPairs, 100}});
  add(400, 30, 450, {{kPairs, 100}});
  add_longer(448, 33);
  add_longer(648, 33);
  add(400, 30, 650, {{kPairs, 100}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  std::vector<int32_t> offsets;
  for (const QUORL_HSP* hsp : search.hsps()) offsets.push_back(hsp->subject.offset);
  EXPECT_EQ(offsets, (std::vector{648, 448, 250, 50}));
}

TEST_F(GreedyRescoring, DropsOtherWaysToTheSameCorner) {
  add(400, 30, 50, {{kPairs, 200}});
  // Starts at the same corner as the first and ends three letters further on, but scores 404 - 10
  // = 394 against 400.
  add(400, 30, 50, {{kPairs, 190}, {kFirstOnly, 1}, {kPairs, 1}, {kSecondOnly, 1}, {kPairs, 11}});
  // However many HSPs have diagonals between theirs.
  add(240, 700, 700, {{kPairs, 50}, {kFirstOnly, 12}, {kPairs, 100}});
  // Ends where the one before ends, at 862 and 850, and lies on diagonal -12 like its second part.
  add(180, 772, 760, {{kPairs, 90}});
  // These lie on diagonal -6, between 0 and -12, so comparing neighbours in the sorted list would
  // not be enough to find the pair above.
  for (int32_t i = 0; i < 22; ++i) add(40, 250 + 20 * i, 244 + 20 * i, {{kPairs, 20}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  std::vector<int32_t> offsets;
  for (const QUORL_HSP* hsp : search.hsps()) {
    // The HSPs in between score exactly 40 and are left out of the comparison.
    if (hsp->score > 40) offsets.push_back(hsp->subject.offset);
  }
  EXPECT_EQ(offsets, (std::vector{50, 700}));
}

TEST_F(GreedyRescoring, HspsOfOneDiagonalStandAsTheHeapSortLeavesThem) {
  // All three lie on diagonal 0, so nothing but the sort itself decides their order. Another way
  // of treating ties could change the expected list.
  for (const int32_t offset : {100, 200, 300}) add(300, offset, offset, {{kPairs, 50}});
  add(300, 1001 + 40, 10, {{kPairs, 50}});  // the other strand comes last
  add(300, 20, 600, {{kPairs, 50}});
  EXPECT_TRUE(QgreedyReevaluateWithAmbiguities(&search));
  std::vector<int32_t> offsets;
  for (const QUORL_HSP* hsp : search.hsps()) offsets.push_back(hsp->subject.offset);
  EXPECT_EQ(offsets, (std::vector{600, 300, 200, 100, 10}));
}

}  // namespace
}  // namespace quorl

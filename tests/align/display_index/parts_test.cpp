#include <gtest/gtest.h>

#include "align/display_index/build.h"
#include "align/display_index/pairwise_sets.h"
#include "align/display_index/queries.h"
#include "align/display_index/sub_alignment.h"
#include "align/scores.h"
#include "tests/align/random_alignments.h"

namespace quorl {
namespace {

TEST(DisplayIndexParts, KeepTheirColumnsAndLoseOnlyTheDeletedRow) {
  std::mt19937 random(11);
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 3, 1 + up_to(random, 9));
    Columns columns = columns_of(table);
    const OwnedAlign align(align_of(table));
    ASSERT_TRUE(AlnMgrIndexSingleChildSeqAlign(align.get()));
    const int32_t last = int32_t(columns.size()) - 1;
    const int32_t from = up_to(random, last), to = from + up_to(random, last - from);
    const OwnedAlign part(AlnMgrGetSubAlign(align.get(), from, to));
    ASSERT_NE(part, nullptr);
    EXPECT_EQ(columns_of(part.get()), Columns(columns.begin() + from, columns.begin() + to + 1));

    const int32_t row = 1 + up_to(random, 2);
    ASSERT_TRUE(AlnMgrDeleteNthRow(align.get(), row));
    for (auto& column : columns) column.erase(column.begin() + row - 1);
    std::erase_if(columns,
                  [](const auto& column) { return column[0] == kGap && column[1] == kGap; });
    EXPECT_EQ(columns_of(align.get()), columns);
    EXPECT_FALSE(AlnMgrDeleteNthRow(align.get(), 1));  // two are the least
  }
  EXPECT_EQ(AlnMgrGetSubAlign(OwnedAlign(make_dense({"a", "b"}, {0, 0}, {5})).get(), 3, 5),
            nullptr);
}

class PairsWithScores : public ::testing::Test {
 protected:
  void add(int32_t a, int32_t b, int32_t score, uint8_t strand = STRAND_PLUS) {
    SeqAlign* pair = make_dense({"a", "b"}, {a, b}, {20}, {STRAND_PLUS, strand});
    pair->score = make_score("score", score);
    pairs_.append(pair);
  }
  ListBuilder<SeqAlignSetFree, SeqAlign> pairs_;
};

TEST_F(PairsWithScores, KeepTheBestAndWhatGoesWithIt) {
  add(200, 200, 50);
  add(100, 100, 90);
  add(110, 300, 40);  // over the best one on the first sequence
  add(300, 110, 30);  // crosses it
  add(400, 400, 80, STRAND_MINUS);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  const OwnedAlign best(AlnMgrDupTopNByScore(parent.get(), 2));
  ASSERT_NE(best, nullptr);
  EXPECT_EQ(SegmentTable(*dense_of(best.get())).cell(0, 0).start, 100);
  EXPECT_EQ(SegmentTable(*dense_of(best->next)).cell(0, 0).start, 400);
  EXPECT_EQ(best->next->next, nullptr);

  RejectedPairs rejected;
  ASSERT_TRUE(AlnMgrMakeMultipleByScore(parent.get(), 2, &rejected));
  EXPECT_EQ(rejected.on_other_strand.size(), 1u);
  EXPECT_EQ(rejected.over_master.size(), 1u);
  EXPECT_EQ(rejected.over_other.size(), 1u);
  rejected.free();
  const AMAlignIndex* index = parent_index(parent.get());
  ASSERT_NE(index, nullptr);
  ASSERT_EQ(index->saps.size(), 2u);
  EXPECT_EQ(SegmentTable(*dense_of(index->saps[0])).cell(0, 0).start, 100);
  EXPECT_EQ(SegmentTable(*dense_of(index->saps[1])).cell(0, 0).start, 200);
}

TEST_F(PairsWithScores, CopiesOfParentsAnswerLikeThem) {
  add(100, 100, 90);
  add(200, 200, 50);
  const OwnedAlign parent(make_align(SEGS_DISC, 2, pairs_.release()));
  ASSERT_TRUE(AlnMgrIndexSeqAlign(parent.get()));
  OwnedAlign copy(AlnMgrCopyIndexedParentSeqAlign(parent.get()));
  ASSERT_NE(copy, nullptr);
  ASSERT_TRUE(AlnMgrDeleteChildByPointer(parent.get(), children_of(parent.get())));
  EXPECT_EQ(AlnMgrGetNumRows(copy.get()), 2);
  EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(copy.get(), 2), (Span{100, 219}));
  EXPECT_EQ(AlnMgrMapRowCoords(copy.get(), 25, 1), 205);
}

}  // namespace
}  // namespace quorl

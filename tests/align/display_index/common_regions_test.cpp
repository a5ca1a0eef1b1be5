/*
 * Builds multiple alignments from pairwise ones that share a master sequence, and checks their
 * columns, rows and segments. One way keeps the stretches of the master that children have in
 * common, another indexes children as rows over separate stretches, and neat indexing puts plain
 * sets or chains in rows. Queries by column or row need one of these indexes first. Fixed cases
 * give the numbers by hand, while a random test compares the aligned residues with those of the
 * children.
 */
#include "align/display_index/common_regions.h"

#include <gtest/gtest.h>

#include <set>

#include "align/display_index/block_edits.h"
#include "align/display_index/build.h"
#include "align/display_index/copies.h"
#include "align/display_index/pairwise_sets.h"
#include "align/display_index/queries.h"
#include "align/display_index/segmented.h"
#include "tests/align/display_index/indexed_sets.h"

namespace quorl {
namespace {

TEST(CommonRegions, AreWhereChildrenPileUp) {
  const auto children = [] {
    return set_of({make_dense({"m", "a"}, {0, 100}, {11}), make_dense({"m", "b"}, {5, 200}, {11}),
                   make_dense({"m", "b"}, {30, 230}, {5})});
  };
  const OwnedAlign align = children();
  ASSERT_TRUE(AlnMgrMakeMultByIntersectOnMaster(align.get(), false));
  EXPECT_EQ(AlnMgrGetNumSegments(align.get()), 2);
  // The first two children share the master's 5 to 10, which makes six columns; a is at 105 there
  // and b at 200.
  EXPECT_EQ(AlnMgrGetNthSegmentRange(align.get(), 1), (Span{0, 5}));
  ASSERT_EQ(AlnMgrGetNumRows(align.get()), 3);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 0, 1), 5);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 0, 2), 105);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 0, 3), 200);
  // The second region, 30 to 34 on the master, follows at once in column 6, and the later piece of
  // b shares the row of the earlier one.
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 6, 3), 230);  // goes on in its row

  // Only the first region has all rows.
  const OwnedAlign common = children();
  // The flag drops regions that lack a row, here the one at 30, where a is missing.
  ASSERT_TRUE(AlnMgrMakeMultByIntersectOnMaster(common.get(), true));
  EXPECT_EQ(AlnMgrGetNumSegments(common.get()), 1);
  EXPECT_EQ(AlnMgrGetNumRows(common.get()), 3);
}

TEST(CommonRegions, GetNewRowsForWhatLiesBeforeAllOthers) {
  const auto rows = [](std::vector<SeqAlign*> children) {
    const OwnedAlign align = set_of(std::move(children));
    EXPECT_TRUE(AlnMgrMakeMultByIntersectOnMaster(align.get(), false));
    return AlnMgrGetNumRows(align.get());
  };
  const auto pair = [](int32_t start) { return make_dense({"m", "a"}, {start, start}, {5}); };
  EXPECT_EQ(rows({pair(0), pair(40)}), 2);
  // The child at 0 comes second but lies before what its row already holds, so it cannot be
  // appended.
  EXPECT_EQ(rows({pair(40), pair(0)}), 3);
}

TEST(CommonRegions, MayBeNone) {
  const OwnedAlign align =
      set_of({make_dense({"m", "a"}, {0, 100}, {11}), make_dense({"m", "b"}, {20, 200}, {11})});
  // Success does not mean that there are columns: 0 to 10 and 20 to 30 share nothing, yet the rows
  // are still counted.
  ASSERT_TRUE(AlnMgrMakeMultByIntersectOnMaster(align.get(), true));
  EXPECT_TRUE(AlnMgrIsSAPNULL(align.get()));
  EXPECT_EQ(align->segs, nullptr);
  EXPECT_EQ(AlnMgrGetNumRows(align.get()), 3);

  // Without a master the children stay as they are.
  const OwnedAlign strangers =
      set_of({make_dense({"a", "b"}, {0, 0}, {9}), make_dense({"c", "d"}, {0, 0}, {9})});
  ASSERT_FALSE(AlnMgrMakeMultByIntersectOnMaster(strangers.get(), false));
  EXPECT_EQ(parent_index(strangers.get()), nullptr);
  const OwnedAlign block(make_dense({"a", "b"}, {20, 20}, {9}));
  // Without an index the block is refused, so it stays with its owner and both children are kept.
  EXPECT_FALSE(AlnMgrAddBlock(strangers.get(), dense_of(block.get())));
  EXPECT_EQ(std::ranges::distance(each(children_of(strangers.get()))), 2);
}

// Residues that were aligned with the master stay so in all regions, whatever gaps others have, and
// no others are.
TEST(CommonRegions, AlignTheSameResidues) {
  std::mt19937 random(21);
  for (int round = 0; round < 300; ++round) {
    std::vector<SeqAlign*> pairs;
    std::vector<std::set<std::pair<Residue, Residue>>> aligned;
    for (int i = 0, count = 1 + up_to(random, 3); i < count; ++i) {
      const SegmentTable table = random_table(random, 2, 2 + up_to(random, 6));
      // Skipped before anything is stored, so that aligned and pairs keep the same numbering; the
      // names of the other rows are looked up by it below.
      if (table.range(0).empty() || table.range(1).empty()) continue;
      const bool turned = table.is_minus(0);
      auto& residues = aligned.emplace_back();
      for (const auto& column : columns_of(table)) {
        if (column[0] == kGap || column[1] == kGap) continue;
        // The lowest bit of a residue is its strand. If the master is on the minus strand, both
        // bits are flipped, since the pairs are compared with the master read on plus.
        residues.emplace(column[0] ^ turned, column[1] ^ turned);
      }
      pairs.push_back(pair_on_master(table, int(pairs.size())));
    }
    if (pairs.empty()) continue;
    const OwnedAlign align = set_of(pairs);
    ASSERT_TRUE(AlnMgrMakeMultByIntersectOnMaster(align.get(), false));
    for (int32_t segment = 1; segment <= AlnMgrGetNumSegments(align.get()); ++segment) {
      const Span columns = AlnMgrGetNthSegmentRange(align.get(), segment);
      const std::vector<Residue> master = walked(align.get(), 1, columns.from, columns.to);
      // The master residues of this region, which pick the pairs that the region has to show.
      const std::set<Residue> positions(master.begin(), master.end());
      for (int32_t row = 2; row <= AlnMgrGetNumRows(align.get()); ++row) {
        const std::vector<Residue> other = walked(align.get(), row, columns.from, columns.to);
        ASSERT_EQ(other.size(), master.size());
        const OwnedSeqId id = AlnMgrGetNthSeqIdPtr(align.get(), row);
        const std::string name = seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT);  // lcl|other0
        const auto& expected = aligned[name.back() - '0'];
        size_t shown = 0;
        for (size_t i = 0; i < master.size(); ++i) {
          if (master[i] == kGap || other[i] == kGap) continue;
          EXPECT_TRUE(expected.contains({master[i], other[i]}));
          ++shown;
        }
        if (shown == 0) continue;  // not in this region
        // No shown pair may be foreign, checked above, and no pair of this region may be lost, so
        // the counts must agree.
        EXPECT_EQ(ptrdiff_t(shown), std::ranges::count_if(expected, [&](const auto& pair) {
                    return positions.contains(pair.first);
                  }));
      }
    }
  }
}

TEST(CommonRegions, NeatRowsCanBeSets) {
  const auto pair = [] { return make_dense({"a", "b"}, {0, 0}, {5}); };
  const OwnedAlign chain = set_of({pair()});
  chain->next = pair();
  ASSERT_TRUE(AlnMgrNeatlyIndex(chain.get()));
  EXPECT_EQ(AlnMgrCopyIndexedParentSeqAlign(chain.get()), nullptr);  // a chain is no parent
  const OwnedAlign set = set_of({pair(), pair()});
  ASSERT_TRUE(AlnMgrNeatlyIndex(set.get()));
  EXPECT_NE(OwnedAlign(AlnMgrDupTopNByScore(set.get(), 1)), nullptr);
}

TEST(CommonRegions, NeatRowsCanBeLeftOut) {
  const OwnedAlign align =
      set_of({make_dense({"m", "a"}, {0, 0}, {5}), make_dense({"m", "b"}, {0, 0}, {6}),
              make_dense({"m", "c"}, {0, 0}, {7})});
  ASSERT_TRUE(AlnMgrNeatlyIndex(align.get()));
  // Row 1 is the master, so 2 is a, and b with length 6 comes first. The source stays as it was:
  // the next call still finds rows 2 to 4.
  const OwnedAlign kept(AlnMgrTossNeatRows(align.get(), {2}));
  ASSERT_NE(kept, nullptr);
  EXPECT_EQ(dense_of(kept.get())->lens[0], 6);
  // With all other rows gone nothing is left to return.
  EXPECT_EQ(AlnMgrTossNeatRows(align.get(), {2, 3, 4}), nullptr);

  // The same for a chain, which is no parent.
  ASSERT_TRUE(AlnMgrNeatlyIndex(kept.get()));
  const OwnedAlign last(AlnMgrTossNeatRows(kept.get(), {2}));
  ASSERT_NE(last, nullptr);
  // In the chain of b and c, row 2 is now b, which leaves c with length 7.
  EXPECT_EQ(dense_of(last.get())->lens[0], 7);
  EXPECT_EQ(AlnMgrGetNumRows(kept.get()), kNone);
  AMFreeAllIndexes(kept.get());
  EXPECT_EQ(kept->saip, nullptr);
}

// Several children may lie over one stretch of the master, as rows of their own; pieces of one
// sequence share a row when they follow each other.
TEST(SegmentedParents, HaveStretchesOfTheMaster) {
  const auto indexed = [](std::vector<SeqAlign*> children) {
    OwnedAlign align = set_of(std::move(children));
    EXPECT_TRUE(AlnMgrIndexSeqAlign(align.get()));
    return align;
  };
  // One more child than sequences, or they would be merged.
  const OwnedAlign align =
      indexed({make_dense({"m", "a"}, {10, 0, 20, 10}, {10, 10}),
               make_dense({"m", "b"}, {10, 0, -1, 10, 20, 13}, {10, 3, 10}),
               make_dense({"m", "a"}, {60, 50}, {10}), make_dense({"m", "b"}, {80, 0}, {10})});
  // On the master the stretches are 10 to 29, shared by two children, then 60 to 69 and 80 to 89.
  EXPECT_EQ(AlnMgrGetNumSegments(align.get()), 3);
  ASSERT_EQ(AlnMgrGetNumRows(align.get()), 4);  // b lies before itself at last
  // Twenty master positions and the three residues that b inserts make columns 0 to 22.
  EXPECT_EQ(AlnMgrGetNthSegmentRange(align.get(), 1), (Span{0, 22}));
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 22, 1), 29);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 22, 2), 19);
  // Columns 10 to 12 are the insertion in b, where a has a gap.
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 11, 2), kNone);
  EXPECT_EQ(AlnMgrMapRowCoords(align.get(), 23, 2), 50);
  std::set<int32_t> of_b;
  // The order of the two rows of b is left open, so the values are compared as a set: one ends at
  // 13 + 9 = 22, the other has nothing here.
  for (const int32_t row : {3, 4}) of_b.insert(AlnMgrMapRowCoords(align.get(), 22, row));
  EXPECT_EQ(of_b, (std::set<int32_t>{kNone, 22}));

  EXPECT_FALSE(AlnMgrReplaceBlock(align.get(), nullptr, 1));  // no blocks one after the other

  // By position, what comes after a piece on the other strand gets a new row.
  const OwnedAlign crossing =
      indexed({make_dense({"m", "a"}, {0, 37}, {3}), make_dense({"m", "a"}, {29, 68}, {4}, {1, 2}),
               make_dense({"m", "a"}, {50, 120}, {6}), make_dense({"m", "a"}, {76, 82}, {3})});
  ASSERT_EQ(AlnMgrGetNumRows(crossing.get()), 4);
  // The row joins 37 to 39 and 120 to 125. The minus piece has its own row, and so has 82 to 84,
  // which lies before 120 though it follows on the master.
  EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(crossing.get(), 2), (Span{37, 125}));

  const OwnedAlign overlapping =
      indexed({make_dense({"m", "a"}, {10, 0}, {41}), make_dense({"m", "b"}, {40, 0}, {51})});
  // The children cover 10 to 50 and 40 to 90 of the master. Stretches that overlap only in part
  // are refused, unlike the two above that cover the same 10 to 29.
  EXPECT_FALSE(AlnMgrMakeSegmentedMasterSlave(overlapping.get()));
}

}  // namespace
}  // namespace quorl

/*
 * Checks indexes over alignments by comparing query answers with ones worked out without an index:
 * random tables are laid out column by column and set beside the walk over each row, and small
 * hand-made alignments have their numbers written out. The usual course is to build an alignment,
 * have an index made for it alone or for it as a set of children, and then ask. Queries count
 * rows, blocks and segments from 1 and columns from 0, while tables count rows from 0, hence the
 * row - 1 in comparisons. A residue is twice its position, plus 1 on the minus strand.
 */
#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <set>

#include "align/display_index/arrange.h"
#include "align/display_index/build.h"
#include "align/display_index/sub_alignment.h"
#include "tests/align/display_index/indexed_sets.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Both ends are included. The row counts from 0 here, unlike the row numbers that queries take.
std::vector<Residue> row_of_columns(const Columns& columns, size_t row, size_t from, size_t to) {
  std::vector<Residue> residues;
  for (size_t i = from; i <= to; ++i) residues.push_back(columns[i][row]);
  return residues;
}

TEST(DisplayIndex, WalksAnyPartOfAnyRow) {
  std::mt19937 random(3);
  for (int round = 0; round < 300; ++round) {
    const SegmentTable table = random_table(random, 2 + up_to(random, 2), 1 + up_to(random, 9));
    const Columns columns = columns_of(table);
    const OwnedAlign align(align_of(table));
    ASSERT_TRUE(AlnMgrIndexSingleChildSeqAlign(align.get()));
    const int32_t last = int32_t(columns.size()) - 1;
    const int32_t from = up_to(random, last), to = from + up_to(random, last - from);
    for (int32_t row = 1; row <= table.rows(); ++row) {
      EXPECT_EQ(walked(align.get(), row, from, to), row_of_columns(columns, row - 1, from, to));
      const Residue residue = columns[from][row - 1];
      // Halving a residue drops its strand: 15 is position 7 on the minus strand. A gap has no
      // position, so only a residue can be led back to its column.
      EXPECT_EQ(AlnMgrMapRowCoords(align.get(), from, row), residue == kGap ? kNone : residue / 2);
      if (residue != kGap) {
        EXPECT_EQ(AlnMgrMapBioseqToSeqAlign(align.get(), int32_t(residue / 2), row), from);
      }
    }
    // One message serves for all segments, as it keeps the place of the walk between calls. A
    // false ends one segment, and the next number goes on with the same message. The pieces, gaps
    // included, must add up to the whole alignment.
    AlnMsg segment{.row_num = 1};
    int32_t columns_walked = 0;
    for (int32_t number = 1; number <= int32_t(table.size()); ++number) {
      while (AlnMgrGetNthAlignedSegInNthRow(align.get(), &segment, number)) {
        columns_walked += segment.piece.length();
      }
    }
    EXPECT_EQ(columns_walked, last + 1);
    // A range that reaches past the last column gives nothing, not a shortened walk, and neither
    // does one that ends before it begins.
    AlnMsg outside{.to_aln = last + 1, .row_num = 1};
    EXPECT_FALSE(AlnMgrGetNextAlnBit(align.get(), &outside));
    AlnMsg turned{.from_aln = 1, .to_aln = 0, .row_num = 1};
    EXPECT_FALSE(AlnMgrGetNextAlnBit(align.get(), &turned));
  }
}

// A pairwise alignment in pieces, as searches that decline pairs give it: what lies between the
// pieces is found there.
TEST(DisplayIndex, PartsInOrderKeepWhatLiesBetweenThem) {
  std::mt19937 random(4);
  for (int round = 0; round < 200; ++round) {
    SegmentTable whole(2);
    // Where each row goes on. The second starts near 500 because it may run down on the minus
    // strand, and the few short parts can't bring it below 0.
    int32_t next[] = {up_to(random, 20), 500 + up_to(random, 20)};
    const uint8_t other = up_to(random, 1) ? STRAND_MINUS : STRAND_PLUS;
    std::vector<SeqAlign*> parts;
    std::vector<int32_t> between[2];  // residues, before each part but the first
    Columns columns;
    for (int part = 0, count = 2 + up_to(random, 3); part < count; ++part) {
      SegmentTable table(2);
      for (int i = 0; i < 3; ++i) {
        const int32_t length = 1 + up_to(random, 5);
        // Only the middle one of three segments is a gap in the second row, so each part begins
        // and ends with aligned columns.
        const bool gap = i == 1;
        SegmentTable::Cell cells[] = {{next[0], STRAND_PLUS}, {kNone, other}};
        next[0] += length;
        if (!gap) {
          // A start is the lowest position of a segment on either strand. On the minus strand the
          // length therefore comes off first: from 510, a segment of 3 starts at 507 and the next
          // one ends at 506. On the plus strand the start is taken before the length is added.
          cells[1].start = other == STRAND_MINUS ? next[1] -= length : next[1];
          if (other == STRAND_PLUS) next[1] += length;
        }
        table.append(length, cells);
      }
      for (const auto& column : columns_of(table)) columns.push_back(column);
      parts.push_back(align_of(table));
      for (int row : {0, 1}) {
        // Residues are skipped in the direction of the row, down on the minus strand. The number
        // drawn after the last part lies between no two parts.
        between[row].push_back(up_to(random, 4));
        next[row] += row == 1 && other == STRAND_MINUS ? -between[row].back() : between[row].back();
      }
    }
    const size_t count = parts.size();
    const OwnedAlign align = set_of(parts);
    ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
    // Both rows run in one direction through all parts, so nothing has to be merged: each part
    // stays a block, and two rows are enough.
    EXPECT_TRUE(AlnMgrIsSAPDiscAli(align.get()));
    EXPECT_EQ(AlnMgrGetNumAlnBlocks(align.get()), int32_t(count));
    ASSERT_EQ(AlnMgrGetNumRows(align.get()), 2);
    const int32_t last = int32_t(columns.size()) - 1;
    for (int32_t row : {1, 2}) {
      EXPECT_EQ(walked(align.get(), row, 0, last), row_of_columns(columns, row - 1, 0, last));
      for (size_t part = 1; part < count; ++part) {
        Span stretch;
        // Stretch n lies after block n, so the one for part is what was skipped just before it.
        ASSERT_TRUE(AlnMgrGetNthUnalignedForNthRow(align.get(), int32_t(part), row, &stretch));
        EXPECT_EQ(stretch.length(), between[row - 1][part - 1]);
      }
    }
    // Lengths above 0 are blocks, the others what lies between blocks, measured on the row that
    // has more of it: 3 residues beside 1 give -3. The check looks up the stretch after the block
    // counted last, so a block has to come first.
    int32_t length, state = 0, blocks = 0;
    while (AlnMgrGetNextLengthBit(align.get(), &length, &state)) {
      if (length > 0) {
        ++blocks;
      } else {
        EXPECT_EQ(-length, std::max(between[0][blocks - 1], between[1][blocks - 1]));
      }
    }
    EXPECT_EQ(blocks, int32_t(count));
  }
}

TEST(DisplayIndex, TellsWhatLiesBetweenTwoAlignments) {
  const auto pair = [](const char* other, int32_t a, int32_t b) {
    return OwnedAlign(make_dense({"a", other}, {a, b}, {10}));
  };
  // Between first and second lie 10 to 19 on "a", which is 10 residues, and 110 to 114 on the
  // other, which is 5; the larger counts, in whichever order the two are given. The third has
  // another partner, so there is nothing to compare and the answer is 0.
  const OwnedAlign first = pair("b", 0, 100), second = pair("b", 20, 115), third = pair("c", 40, 9);
  EXPECT_EQ(AlnMgrGetMaxUnalignedLength(first.get(), second.get()), 10);
  EXPECT_EQ(AlnMgrGetMaxUnalignedLength(second.get(), first.get()), 10);
  EXPECT_EQ(AlnMgrGetMaxUnalignedLength(first.get(), third.get()), 0);

  // The set takes the pairs over, so their owners must let go of them.
  const OwnedAlign set = set_of({pair("b", 0, 0).release(), pair("c", 0, 0).release()});
  // The call takes a parent as well as a bare chain of children. Four identifiers are named, but
  // "a" is in both pairs and counts once.
  for (const SeqAlign* aligns : {set.get(), children_of(set.get())}) {
    int32_t count;
    const Owned<SeqId, SeqIdSetFree> ids(AlnMgrPropagateUpSeqIdPtrs(aligns, &count));
    EXPECT_EQ(count, 3);
    EXPECT_EQ(std::ranges::distance(each(ids.get())), 3);
  }
}

// Pairs of one master with different sequences: aligned residues stay in one column, and no row
// loses any.
TEST(DisplayIndex, MergesPairsOnTheirMaster) {
  std::mt19937 random(5);
  for (int round = 0; round < 300; ++round) {
    std::vector<SeqAlign*> pairs;
    std::vector<std::vector<std::pair<Residue, Residue>>> aligned;  // master plus, for each pair
    for (int i = 0, count = 1 + up_to(random, 3); i < count; ++i) {
      const SegmentTable table = random_table(random, 2, 1 + up_to(random, 6), false);
      // With the master on the minus strand, both strand bits are flipped, as the merged alignment
      // shows the master on the plus strand: 15 becomes 14 and 14 becomes 15.
      const bool turned = table.is_minus(0);
      auto& residues = aligned.emplace_back();
      for (const auto& column : columns_of(table)) {
        if (column[0] == kGap || column[1] == kGap) continue;
        residues.emplace_back(column[0] ^ turned, column[1] ^ turned);
      }
      // A pair without any aligned column would have nothing to look for. It is left out of both
      // lists, which keeps them the same length for the row count below.
      if (residues.empty()) {
        aligned.pop_back();
        continue;
      }
      pairs.push_back(pair_on_master(table, i));
    }
    if (pairs.empty()) continue;
    const size_t count = pairs.size();
    const OwnedAlign align = set_of(pairs);
    ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
    const int32_t last = AlnMgrGetAlnLength(align.get(), false) - 1;
    // One row for the master and one for each pair, since no two pairs share their other sequence.
    ASSERT_EQ(AlnMgrGetNumRows(align.get()), int32_t(count) + 1);
    std::vector<std::vector<Residue>> rows;
    for (int32_t row = 1; row <= int32_t(count) + 1; ++row) {
      rows.push_back(walked(align.get(), row, 0, last));
      ASSERT_EQ(rows.back().size(), size_t(last) + 1);
    }
    // What stands in one column with a master residue, over all rows. Comparing residues instead
    // of column numbers leaves open where insertions of the pairs are put.
    std::set<std::pair<Residue, Residue>> shown;
    for (size_t row = 1; row < rows.size(); ++row) {
      for (int32_t column = 0; column <= last; ++column) {
        if (rows[0][column] != kGap && rows[row][column] != kGap) {
          shown.emplace(rows[0][column], rows[row][column]);
        }
      }
    }
    for (const auto& pair : aligned) {
      for (const auto& residues : pair) EXPECT_TRUE(shown.contains(residues));
    }
  }
}

// What a sequence has in one child may lie before what it has in an earlier one.
TEST(DisplayIndex, RowsRunOnFromChildToChild) {
  const OwnedAlign align =
      set_of({make_dense({"m", "a"}, {20, 0}, {5}), make_dense({"m", "a"}, {0, 10}, {5}),
              make_dense({"m", "a"}, {40, 20}, {5})});
  // Along "m" the children come as 0, 20, 40, which gives "a" the starts 10, 0, 20. The step from
  // 10 back to 0 can't be in one row, so 0 to 4 gets row 3, while 20 to 24 goes on in row 2 after
  // 10 to 14.
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
  ASSERT_EQ(AlnMgrGetNumRows(align.get()), 3);
  EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(align.get(), 1), (Span{0, 44}));
  EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(align.get(), 2), (Span{10, 24}));
  EXPECT_EQ(AlnMgrGetNthSeqRangeInSA(align.get(), 3), (Span{0, 4}));
}

// Blocks of the same sequences give the same rows, whichever way each is written.
TEST(DisplayIndex, RowsDontDependOnHowChildrenAreWritten) {
  constexpr int kRows = 5;
  std::mt19937 random(11);
  for (int round = 0; round < 500; ++round) {
    const SegmentTable table = random_table(random, kRows, 8, false);
    const int32_t last = table.columns() - 1;
    // These are the last columns of the blocks. A set keeps them sorted and distinct, so no block
    // is empty, and with the last column among them the blocks cover the table.
    std::set<int32_t> ends = {last};
    while (ends.size() < 5) ends.insert(up_to(random, last));
    // With turns, the order of rows in a block, its direction and the order of the blocks are all
    // left to chance. Without, the table is just cut from left to right.
    const auto blocks = [&](bool turns) {
      std::vector<SeqAlign*> children;
      int32_t from = 0;
      for (const int32_t to : ends) {
        std::vector<int> rows(kRows);
        std::iota(rows.begin(), rows.end(), 0);
        if (turns) std::ranges::shuffle(rows, random);
        children.push_back(part_of(table, rows, from, to, turns && up_to(random, 1)));
        from = to + 1;
      }
      if (turns) std::ranges::shuffle(children, random);
      return set_of(children);
    };
    std::vector<std::set<std::vector<Residue>>> shown;  // without strands
    // The plain set comes first and is what the two shuffled ones are measured by.
    for (const bool turns : {false, true, true}) {
      const OwnedAlign set = blocks(turns);
      ASSERT_TRUE(AlnMgrIndexSeqAlign(set.get()));
      ASSERT_EQ(AlnMgrGetNumRows(set.get()), kRows);
      // Row numbers may differ from set to set, so rows are looked up by name; the map also gives
      // every column the same order of sequences.
      std::map<std::string, std::vector<Residue>> rows;
      for (int32_t row = 1; row <= kRows; ++row) {
        const OwnedSeqId id = AlnMgrGetNthSeqIdPtr(set.get(), row);
        rows[seqid_text(id.get(), SEQID_TEXT_REPORT)] = walked(set.get(), row, 0, last);
      }
      // Blocks may come in another order or turned round, so columns are compared as a set and
      // without their strand bit. Equal sets mean that the same residues still stand together.
      std::set<std::vector<Residue>>& columns = shown.emplace_back();
      for (int32_t column = 0; column <= last; ++column) {
        std::vector<Residue> residues;
        for (const auto& [name, row] : rows) residues.push_back(row[column] >> 1);
        columns.insert(residues);
      }
    }
    EXPECT_EQ(shown[1], shown[0]);
    EXPECT_EQ(shown[2], shown[0]);
  }
}

TEST(DisplayIndex, KeepsChildrenWithoutResiduesOfTheMaster) {
  // A gap in "m" throughout, with "b" running down from 56 to 50. The set below takes it over.
  SeqAlign* const without = make_dense({"m", "b"}, {-1, 50}, {7}, {1, 2});
  // Merged on the master, and as a part between others.
  const OwnedAlign merged = set_of(
      {make_dense({"m", "a"}, {10, 0}, {20}), without, make_dense({"m", "c"}, {20, 0}, {20})});
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(merged.get()));
  // The master has 10 to 39, which is 30 columns, and the child without master residues adds its
  // own 7. They come first: 56, where "b" begins on the minus strand, is in column 0.
  EXPECT_EQ(AlnMgrGetAlnLength(merged.get(), false), 37);
  EXPECT_EQ(AlnMgrMapBioseqToSeqAlign(merged.get(), 56, AlnMgrGetNumRows(merged.get()) - 1), 0);
  const OwnedAlign parts =
      set_of({make_dense({"m", "a"}, {0, 0}, {5}), make_dense({"m", "a"}, {-1, 10}, {5}),
              make_dense({"m", "a"}, {10, 20}, {5})});
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(parts.get()));
  ASSERT_EQ(AlnMgrGetNumRows(parts.get()), 2);
  // The blocks take columns 0 to 4, 5 to 9 and 10 to 14, so column 7 is the third residue of the
  // middle one, 10 + 2.
  EXPECT_EQ(AlnMgrMapRowCoords(parts.get(), 7, 2), 12);
  Span stretch;
  // The master has nothing in the middle block, and its residues 5 to 9 are counted as lying after
  // that block, not before it.
  ASSERT_TRUE(AlnMgrGetNthUnalignedForNthRow(parts.get(), 2, 1, &stretch));
  EXPECT_EQ(stretch, (Span{5, 9}));
}

TEST(DisplayIndex, CanBeArrangedAgainInAnotherWay) {
  // Merging turns the first child round; then both can follow each other.
  const OwnedAlign set = set_of(
      {make_dense({"a", "b"}, {5, 26}, {9}, {1, 2}), make_dense({"d", "b"}, {5, 15}, {7}, {1, 1})});
  ASSERT_TRUE(AlnMgrIndexSeqAlign(set.get()));
  // The children share "b", which has 26 to 34 in the first and 15 to 21 in the second, on
  // opposite strands.
  ASSERT_EQ(parent_index(set.get())->arrangement, Arrangement::kMerged);
  ASSERT_TRUE(AlnMgrMakeFakeMultipleEx(set.get(), false));
  const AMAlignIndex& index = *parent_index(set.get());
  ASSERT_EQ(index.arrangement, Arrangement::kSegmented);
  // On "b" the children now follow each other as 15 to 21 and 26 to 34. The residues 22 to 25
  // between them are the 4, and nothing follows the last block.
  EXPECT_EQ(index.unaligned_lens, (std::vector<int32_t>{4, 0}));
  // The first and last columns of both blocks, of 7 and 9 columns, where a mistake of one would
  // show.
  for (const int32_t column : {0, 6, 7, 15}) {
    const int32_t position = AlnMgrMapRowCoords(set.get(), column, index.master);
    EXPECT_EQ(AlnMgrMapBioseqToSeqAlign(set.get(), position, index.master), column);
  }
}

TEST(DisplayIndex, WhatCannotBeArrangedHasNoIndex) {
  // One sequence twice in an only child: no master.
  const OwnedAlign align = set_of({make_dense({"a", "a"}, {0, 10}, {5})});
  EXPECT_FALSE(AlnMgrIndexSingleSeqAlign(align.get()));
  // A failed call leaves no index on the alignment.
  EXPECT_EQ(align->saip, nullptr);
  // Damaged ones: a length below 0, a row without an identifier, a master that runs back.
  const OwnedAlign shrinking(make_dense({"a", "b"}, {0, 0, 5, 5}, {5, -2}));
  EXPECT_FALSE(AlnMgrIndexSingleChildSeqAlign(shrinking.get()));
  const OwnedAlign without_columns(make_dense({"a", "b"}, {0, 0}, {0}));
  EXPECT_FALSE(AlnMgrIndexSingleChildSeqAlign(without_columns.get()));
  const OwnedAlign nameless(make_dense({"a", "b"}, {0, 0}, {5}));
  // A reference to the link itself, so that it is cleared when the identifier is freed. The chain
  // then names one sequence for two rows.
  SeqId*& second = dense_of(nameless.get())->ids->next;
  second = SeqIdSetFree(second);
  EXPECT_FALSE(AlnMgrIndexSingleChildSeqAlign(nameless.get()));
  // Both segments are on the plus strand, yet "a" goes from 14 back to 0.
  const OwnedAlign running_back = set_of({make_dense({"a", "b"}, {10, 0, 0, 5}, {5, 5})});
  EXPECT_FALSE(AlnMgrIndexSingleSeqAlign(running_back.get()));
  // More columns than can be counted, one after the other or with what lies between them.
  constexpr int32_t kHalf = 1 << 30;
  // Each position fits, and the first two lengths add up to 2^31 - 1, the largest int32_t. The
  // third brings the sum of the blocks past it.
  const OwnedAlign too_long = set_of({make_dense({"a", "b"}, {0, 0}, {kHalf}),
                                      make_dense({"a", "b"}, {kHalf, kHalf}, {kHalf - 1}),
                                      make_dense({"a", "c"}, {0, 0}, {kHalf})});
  EXPECT_FALSE(AlnMgrIndexSingleSeqAlign(too_long.get()));
  // The master alone reaches almost to 2^31, which still fits. The 2^30 columns inserted by the
  // first child no longer do.
  const OwnedAlign far_apart = set_of({make_dense({"a", "b"}, {0, 0, -1, 5}, {5, kHalf}),
                                       make_dense({"a", "c"}, {2 * (kHalf - 10), 0}, {5}),
                                       make_dense({"a", "d"}, {3, 0}, {5})});
  EXPECT_FALSE(AlnMgrIndexSingleSeqAlign(far_apart.get()));
  // Sets within the sets of a set stay as they are.
  SeqAlign* inner = set_of({make_dense({"a", "b"}, {0, 10}, {5})}).release();
  const OwnedAlign deep = set_of({set_of({inner}).release()});
  EXPECT_FALSE(AlnMgrIndexSingleSeqAlign(deep.get()));
  // The refused set still owns its children, nested as before.
  EXPECT_EQ(children_of(children_of(deep.get())), inner);
}

TEST(DisplayIndex, TellsWhatARowHasBesideItsBlocks) {
  // Tails reach to the ends of the sequences, so their lengths, 60 and 30, have to be known.
  const OwnedEntry m = make_sequence("lcl|m", std::string(60, 'A'));
  const OwnedEntry a = make_sequence("lcl|a", std::string(30, 'A'));
  const OwnedAlign align =
      set_of({make_dense({"m", "a"}, {20, 25}, {5}, {1, 2}), make_dense({"m", "a"}, {5, 0}, {5}),
              make_dense({"m", "a"}, {40, 10}, {5}, {1, 2})});
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
  // Along "m", "a" has 0 to 4 on the plus strand, then 25 to 29 and 10 to 14 on the minus strand.
  // The strands can't share a row, so two sequences take three rows.
  ASSERT_EQ(AlnMgrGetNumRows(align.get()), 3);
  EXPECT_EQ(AlnMgrGetNumSeqs(align.get()), 2);
  int32_t count;
  const OwnedId ids(AlnMgrGetUniqueSeqs(align.get(), &count));
  EXPECT_EQ(count, 2);
  EXPECT_TRUE(SeqIdMatch(ids->next, parse_id("lcl|a").get()));

  // Gathers all stretches of a row; a state of 0 starts at the first one. With unaligned ones
  // included, the two kinds take turns, beginning with an aligned one, so even places are aligned.
  const auto stretches = [&](int32_t row, bool with_unaligned) {
    std::vector<Span> ranges;
    SequenceStretch stretch;
    int32_t state = 0;
    while (AlnMgrGetNextNthSeqRange(align.get(), row, with_unaligned, &state, &stretch)) {
      EXPECT_EQ(stretch.is_aligned, !with_unaligned || ranges.size() % 2 == 0);
      ranges.push_back(stretch.range);
    }
    return ranges;
  };
  EXPECT_EQ(stretches(1, false), (std::vector<Span>{{5, 9}, {20, 24}, {40, 44}}));
  EXPECT_EQ(stretches(1, true),
            (std::vector<Span>{{5, 9}, {10, 19}, {20, 24}, {25, 39}, {40, 44}}));
  // Row 3 has nothing in the first block. Its places 2 and 4 are 25 to 29 and 10 to 14, and place
  // 3 is what lies between them.
  EXPECT_EQ(stretches(3, true)[3], (Span{15, 24}));

  Span tail;
  ASSERT_TRUE(AlnMgrGetNthRowTail(align.get(), 3, Tail::kBefore, &tail));
  EXPECT_TRUE(tail.empty());  // it ends at 29, on the minus strand
  ASSERT_TRUE(AlnMgrGetNthRowTail(align.get(), 3, Tail::kAfter, &tail));
  // Before and after follow the direction of the row: on the minus strand, what comes after 10 is
  // 9 down to 0.
  EXPECT_EQ(tail, (Span{0, 9}));
  // The longest tail of any row: 0 to 4 of "m" before the blocks, and 5 to 29 of row 2 after them.
  EXPECT_EQ(AlnMgrGetMaxTailLength(align.get(), Tail::kBefore), 5);
  EXPECT_EQ(AlnMgrGetMaxTailLength(align.get(), Tail::kAfter), 25);
  // "a" is on both strands; the answer is that of row 2, the first of its rows.
  EXPECT_EQ(AlnMgrGetStrand(align.get(), parse_id("lcl|a").get()), STRAND_PLUS);
}

TEST(DisplayIndex, AnOnlyChildNamesItsSequencesInItsOwnOrder) {
  const OwnedAlign align = set_of({make_dense({"a", "m"}, {0, 10}, {5})});
  // The master is named on the child before indexing, and this puts "m" into row 1 although the
  // child lists it second. The list of sequences keeps the order of the child.
  children_of(align.get())->master = local_id_make("m");
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
  EXPECT_TRUE(SeqIdMatch(AlnMgrGetNthSeqIdPtr(align.get(), 1).get(), parse_id("lcl|m").get()));
  int32_t count;
  const OwnedId ids(AlnMgrGetUniqueSeqs(align.get(), &count));
  EXPECT_EQ(count, 2);
  EXPECT_TRUE(SeqIdMatch(ids.get(), parse_id("lcl|a").get()));
}

TEST(DisplayIndex, LeadsFromRowToRow) {
  const OwnedAlign align(
      make_dense({"a", "b"}, {0, 20, 5, -1, 8, 12}, {5, 3, 8}, {1, 2, 1, 2, 1, 2}));
  ASSERT_TRUE(AlnMgrIndexSingleChildSeqAlign(align.get()));
  int32_t next = 0;
  // "b" runs down from 24 in the first segment, so position 1 of "a" stands over 24 - 1.
  EXPECT_EQ(AlnMgrMapBioseqToBioseq(align.get(), 1, 1, 2, nullptr), 23);
  EXPECT_EQ(AlnMgrMapBioseqToBioseq(align.get(), 19, 2, 1, &next), 8);
  EXPECT_EQ(AlnMgrMapBioseqToBioseq(align.get(), 6, 1, 2, nullptr), kNone);
  EXPECT_EQ(AlnMgrMapBioseqToBioseq(align.get(), 6, 1, 2, &next), kNone);
  // Position 6 of "a" is over a gap. The answer stays kNone, but next tells where "b" goes on
  // after it: at 19, the first residue of the last segment.
  EXPECT_EQ(next, 19);
  // "a" ends at 15, so 16 is in no column, which is told apart from a gap.
  EXPECT_EQ(AlnMgrMapBioseqToBioseq(align.get(), 16, 1, 2, &next), kNotAligned);
}

TEST(DisplayIndex, PartsWithoutAMasterHaveALengthWithWhatIsNotAligned) {
  const OwnedAlign align =
      set_of({make_dense({"a", "a"}, {0, 100}, {10}), make_dense({"a", "a"}, {13, 115}, {10})});
  // The same sequence in both rows rules out a master, but two children that run on in both rows
  // can still be put one after the other.
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
  EXPECT_EQ(align->type, ALIGN_PARTIAL);
  EXPECT_EQ(AlnMgrGetNumRows(align.get()), 2);
  EXPECT_EQ(AlnMgrGetAlnLength(align.get(), false), 20);
  // Between the parts lie 3 residues in one row and 5 in the other; the longer stretch is added to
  // the 20 aligned columns.
  EXPECT_EQ(AlnMgrGetAlnLength(align.get(), true), 25);
  EXPECT_EQ(AlnMgrGetNthSegmentRange(align.get(), 2), (Span{10, 19}));
  EXPECT_TRUE(AlnMgrGetNthSegmentRange(align.get(), 3).empty());
}

TEST(DisplayIndex, ARowOfItsOwnGoesWithItsPair) {
  const OwnedAlign align =
      set_of({make_dense({"m", "a"}, {0, 0}, {10}), make_dense({"m", "b"}, {5, 0}, {10}),
              make_dense({"m", "c"}, {7, 0}, {10})});
  // The pairs overlap on "m", so they are merged and each partner has a row of its own. Deleting
  // that row takes the whole pair away.
  ASSERT_TRUE(AlnMgrIndexSingleSeqAlign(align.get()));
  ASSERT_TRUE(
      AlnMgrDeleteNthRow(align.get(), AlnMgrGetNForSip(align.get(), parse_id("lcl|b").get())));
  EXPECT_EQ(SeqAlignCount(children_of(align.get())), 2);
  // The index has to be built again before rows are asked for; "m", "a" and "c" are left.
  ASSERT_TRUE(AlnMgrReIndexSeqAlign(align.get()));
  EXPECT_EQ(AlnMgrGetNumRows(align.get()), 3);
  EXPECT_EQ(AlnMgrGetNForSip(align.get(), parse_id("lcl|b").get()), kNone);
}

}  // namespace
}  // namespace quorl

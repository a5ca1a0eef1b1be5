/*
 * Checks the functions that change alignments in place, turn them into other forms or build them
 * from pairs and texts. Most tests write an alignment out as columns, one residue or gap per row,
 * do the same edit on the columns by hand and compare. A residue is twice its position, plus one
 * on the minus strand, so a single number holds place and strand. Random tables cover many shapes
 * with a fixed seed, which makes a failure repeatable; small alignments with written numbers pin
 * down the edge cases.
 */
#include <gtest/gtest.h>

#include <functional>

#include "align/alignment_edits.h"
#include "align/boolean_segments.h"
#include "align/edit/cut_and_join.h"
#include "align/edit/diagonals.h"
#include "align/edit/entry_aligns.h"
#include "align/edit/insert_delete.h"
#include "align/edit/multiple.h"
#include "align/index/index_build.h"
#include "objects/annotation.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using PairOfResidues = std::vector<Residue>;

// Keeps the columns in which both rows have a residue. They are sorted so that two alignments can
// be compared whatever the order of their columns, and so that binary search works on the result.
std::vector<PairOfResidues> aligned_pairs(const Columns& columns) {
  std::vector<PairOfResidues> pairs;
  for (const auto& column : columns) {
    if (column[0] != kGap && column[1] != kGap) pairs.push_back(column);
  }
  std::ranges::sort(pairs);
  return pairs;
}

// Shifts residues at or behind from. Adding twice the distance leaves the lowest bit, the strand,
// as it was.
Residue moved(Residue residue, int32_t from, int32_t by) {
  return residue != kGap && residue / 2 >= from ? residue + 2 * by : residue;
}

TEST(AlignmentEditing, FollowsResiduesThatComeAndGo) {
  std::mt19937 random(8);
  for (int round = 0; round < 300; ++round) {
    const SegmentTable table = random_table(random, 3, 6);
    const Span range = table.range(1);
    // The position is taken from the range of the second row, so that row needs at least one
    // residue.
    if (range.empty()) continue;
    const OwnedAlign align(align_of(table));
    Columns columns = columns_of(table);
    // Can fall one before the row's first residue or a little behind its last, to reach both ends
    // as well as the middle.
    const int32_t position = range.from + up_to(random, range.length() + 3) - 1;
    const int32_t count = 1 + up_to(random, 4);
    const OwnedLocation inserted(interval("lcl|row2", position, position + count - 1));
    SeqAlignInsertByLoc(inserted.get(), align.get());
    for (auto& column : columns) column[1] = moved(column[1], position, count);
    Columns found = columns_of(align.get());
    // The new residues have columns of their own, or none.
    std::vector<Residue> added;
    // Takes out the columns of the new residues, which must have gaps in both other rows. What
    // remains has to equal the old columns with the second row shifted.
    std::erase_if(found, [&](const auto& column) {
      const bool is_new =
          column[1] != kGap && column[1] / 2 >= position && column[1] / 2 < position + count;
      if (is_new) {
        EXPECT_EQ(column[0], kGap);
        EXPECT_EQ(column[2], kGap);
        added.push_back(column[1]);
      }
      return is_new;
    });
    EXPECT_EQ(found, columns);
    // An insertion counts in full or, when it lies outside the aligned part, not at all; a part of
    // it would be an error.
    EXPECT_TRUE(added.empty() || int32_t(added.size()) == count);

    SeqAlignDeleteByLoc(inserted.get(), align.get());
    found = columns_of(align.get());
    // Deleted residues can leave columns of gaps alone. They say nothing about the alignment, so
    // they are dropped before it is compared with the one from the start.
    std::erase_if(found, [](const auto& column) {
      return std::ranges::all_of(column, [](Residue residue) { return residue == kGap; });
    });
    EXPECT_EQ(found, columns_of(table));
  }
}

// It would lead to segments that are gone.
TEST(AlignmentEditing, LeavesNoOldIndex) {
  const OwnedLocation two(interval("lcl|a", 12, 13));
  // Begins at 20 in both rows, right behind the last residue, 19, of the alignments edited below,
  // so that merging and extending have something to join.
  const OwnedAlign behind(make_dense({"a", "b"}, {20, 20}, {5}));
  using Edit = std::function<void(SeqAlign*)>;
  const Edit edits[] = {
      [](SeqAlign* align) { SeqAlignListReverseStrand(align); },
      [](SeqAlign* align) { SeqAlignSwapOrder(align); },
      [](SeqAlign* align) { SeqAlignTrunc(align, 2, 6); },
      [](SeqAlign* align) { SeqAlignTrunc2(align, 6, 0); },
      [](SeqAlign* align) {
        SeqAlignEndExtend(align, {0, 19}, {0, 19});
      },
      [](SeqAlign* align) { SeqAlignAddSeg(align, 20, 20, 5); },
      [](SeqAlign* align) { SeqAlignMapOnFirstSeq(align); },
      [&](SeqAlign* align) { SeqAlignMerge(align, behind.get(), true); },
      [&](SeqAlign* align) { SeqAlignExtend(align, behind.get()); },
      [&](SeqAlign* align) { SeqAlignInsertByLoc(two.get(), align); },
      [&](SeqAlign* align) { SeqAlignDeleteByLoc(two.get(), align); },
      [](SeqAlign* align) { aaSeqAlign_to_dnaSeqAlign(align, nullptr, {}); },
      [](SeqAlign* align) { CleanStrandsSeqAlign(align); },
      [](SeqAlign* align) { Compact(align); },
  };
  for (const Edit& edit : edits) {
    // Each edit gets a new alignment with a new index, so an index that survives can be blamed on
    // one edit. The message gives its place in the list.
    const OwnedAlign align(make_dense({"a", "b"}, {10, 10, 15, 15}, {5, 5}));
    ASSERT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align.get()));
    edit(align.get());
    EXPECT_EQ(align->saip, nullptr) << "edit " << &edit - edits;
  }
  // Splitting into pairs needs more than two rows, so it is tried apart from the list.
  const OwnedAlign three(make_dense({"a", "b", "c"}, {0, 0, 0}, {5}));
  ASSERT_TRUE(AlnMgr2IndexSingleChildSeqAlign(three.get()));
  multseqalign_to_pairseqalign(three.get());
  EXPECT_EQ(three->saip, nullptr);
}

TEST(AlignmentEditing, DropsScoresOfSegmentsThatAreCut) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {30}));
  auto* dense = static_cast<DenseSeg*>(align->segs);
  dense->scores = make_score("score", 7);
  // The alignment ends at 29, so nothing is cut and the score still holds.
  SeqAlignDeleteByLoc(OwnedLocation(interval("lcl|a", 30, 34)).get(), align.get());
  EXPECT_NE(dense->scores, nullptr);
  SeqAlignDeleteByLoc(OwnedLocation(interval("lcl|a", 10, 14)).get(), align.get());
  // Ten columns before the cut, five where the second row stands alone, and fifteen behind it. The
  // score belonged to the single segment and must not be kept for the pieces.
  EXPECT_EQ(dense->numseg, 3);
  EXPECT_EQ(dense->scores, nullptr);
}

TEST(AlignmentEditing, LeavesDamagedAlignmentsAsTheyAre) {
  // The second row starts at 5, so adding the first length already passes the largest 32-bit
  // number. The edits have to notice this before they write anything.
  const std::vector<int32_t> starts = {0, 5, 100, 200}, lengths = {INT32_MAX, 100};
  const OwnedAlign align(make_dense({"a", "b"}, starts, lengths));
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  SeqAlignListReverseStrand(align.get());
  SeqAlignTrunc(align.get(), 3, 8);
  SeqAlignInsertByLoc(OwnedLocation(interval("lcl|a", 2, 4)).get(), align.get());
  Compact(align.get());
  EXPECT_EQ(std::vector<int32_t>(dense->starts, dense->starts + 4), starts);
  EXPECT_EQ(std::vector<int32_t>(dense->lens, dense->lens + 2), lengths);

  // These would reach beyond the last position.
  const OwnedAlign high(make_dense({"a", "b"}, {INT32_MAX - 20, 0}, {10}));
  // Thirty-one new residues in front would push the start from 20 below the limit to 11 above it.
  // Mapping to bases would triple it.
  SeqAlignInsertByLoc(OwnedLocation(interval("lcl|a", 0, 30)).get(), high.get());
  aaSeqAlign_to_dnaSeqAlign(high.get(), nullptr, {});
  EXPECT_EQ(static_cast<const DenseSeg*>(high->segs)->starts[0], INT32_MAX - 20);
  // Each segment fits by itself, but positions counted on from the first row's start through all
  // 30 columns would pass the limit.
  const OwnedAlign far(make_dense({"a", "b"}, {INT32_MAX - 20, 0, 0, 10}, {10, 20}));
  EXPECT_EQ(SeqAlignDenseSegToBoolSeg(far.get()), nullptr);
}

TEST(AlignmentEditing, JoinsWhatTouches) {
  std::mt19937 random(9);
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random, 2, 6, false);
    const int32_t columns = table.columns(), cut = up_to(random, columns);
    const OwnedAlign whole(align_of(table));
    // The two parts share no column: the front ends at cut - 1. A cut at 0 leaves no front, and a
    // part that is null ends the round.
    const OwnedAlign front(SeqAlignDupRegion(whole.get(), 0, cut - 1));
    const OwnedAlign end(SeqAlignDupRegion(whole.get(), cut, columns - 1));
    ASSERT_EQ(front == nullptr, cut == 0);
    if (!front || !end) continue;
    // Either part can be the one that grows. The last argument of the merge tells whether the
    // other goes behind it, so both ways must give the whole again.
    const bool first_leads = up_to(random, 1);
    const OwnedAlign joined(SeqAlignDup(first_leads ? front.get() : end.get()));
    SeqAlignMerge(joined.get(), first_leads ? end.get() : front.get(), first_leads);
    EXPECT_EQ(columns_of(joined.get()), columns_of(table));
  }
  // Only pairs get one segment where they meet.
  const OwnedAlign three(make_dense({"a", "b", "c"}, {0, 0, 0}, {5}));
  const OwnedAlign behind(make_dense({"a", "b", "c"}, {5, 5, 5}, {5}));
  SeqAlignMerge(three.get(), behind.get(), true);
  EXPECT_EQ(static_cast<const DenseSeg*>(three->segs)->numseg, 2);
  // The second row runs backwards, and has two residues more between them.
  const OwnedAlign target(make_dense({"a", "b"}, {0, 100}, {10}, {1, 2}));
  const OwnedAlign next(make_dense({"a", "b"}, {10, 88}, {10}, {1, 2}));
  SeqAlignExtend(target.get(), next.get());
  const Columns columns = columns_of(target.get());
  ASSERT_EQ(columns.size(), 22u);
  // The first alignment ends at 100 in the second row and the next begins at 97. Residues 99 and
  // 98 get columns of their own, hence 10 + 2 + 10 columns.
  EXPECT_EQ(columns[10], (PairOfResidues{kGap, 2 * 99 + 1}));
  EXPECT_EQ(columns[21], (PairOfResidues{2 * 19, 2 * 88 + 1}));
}

TEST(AlignmentEditing, ExtendsAtBothEnds) {
  const OwnedAlign align(make_dense({"a", "b"}, {20, 50}, {10}, {1, 2}));
  // In front, the first row gets 15 to 19 and the second, running backwards, 62 to 60. Behind,
  // they get 30 to 31 and 49 to 47.
  SeqAlignEndExtend(align.get(), {15, 31}, {47, 62});
  const Columns columns = columns_of(align.get());
  EXPECT_EQ(residues_of(columns, 0).front(), 2 * 15);
  EXPECT_EQ(residues_of(columns, 0).size(), 17u);
  EXPECT_EQ(residues_of(columns, 1).front(), 2 * 62 + 1);
  EXPECT_EQ(residues_of(columns, 1).back(), 2 * 47 + 1);
  EXPECT_EQ(residues_of(columns, 1).size(), 16u);
  // Where one row gets more than the other, the shorter addition sets the number of pairs: three
  // in front and two behind.
  EXPECT_EQ(aligned_pairs(columns).size(), 3u + 10u + 2u);
  SeqAlignTrunc2(align.get(), 3, 5);  // the first two columns are the first row's alone
  EXPECT_EQ(residues_of(columns_of(align.get()), 1).size(), 16u - 1u + 5u);
  // Only the last segment grows.
  const OwnedAlign parts(make_dense({"a", "b"}, {0, 50, 5, 45}, {5, 5}, {1, 2, 1, 2}));
  SeqAlignTrunc2(parts.get(), 0, 3);
  const auto* dense = static_cast<const DenseSeg*>(parts->segs);
  ASSERT_EQ(dense->numseg, 2);
  // The second row runs backwards, so three more columns lower its start from 45 to 42, while the
  // first row's start stays.
  EXPECT_EQ(dense->lens[1], 8);
  EXPECT_EQ(dense->starts[3], 42);
}

TEST(Diagonals, GoToDenseSegmentsAndBack) {
  std::mt19937 random(10);
  for (int round = 0; round < 300; ++round) {
    const SegmentTable table = random_table(random, 2, 1 + up_to(random, 7));
    const OwnedAlign align(align_of(table));
    const OwnedAlign diagonals(DenseSegToDenseDiag(align.get()));
    const auto pairs = aligned_pairs(columns_of(table));
    // Diagonals hold nothing but pairs, so an alignment without any has none to give.
    ASSERT_EQ(diagonals == nullptr, pairs.empty());
    if (!diagonals) continue;
    const OwnedAlign back(DenseDiagToDenseSeg(diagonals.get()));
    const Columns columns = columns_of(back.get());
    // The way back may pair or place residues between diagonals anew, so the old pairs are looked
    // up instead of comparing all columns.
    for (const auto& pair : pairs) {
      EXPECT_TRUE(std::ranges::binary_search(aligned_pairs(columns), pair));
    }
    // And everything between the first diagonal and the last.
    for (int row : {0, 1}) {
      const Span range = SegmentTable(*static_cast<const DenseSeg*>(back->segs)).range(row);
      EXPECT_EQ(int32_t(residues_of(columns, row).size()), range.length());
    }
  }
}

TEST(Diagonals, AreLinkedInTheirOrder) {
  // The lengths serve as names for the diagonals in the expected order below.
  const auto diagonal = [](int32_t start, int32_t length) {
    return DenseDiagCreate(nullptr, {start, 0}, length, {});
  };
  DenseDiag* chain = nullptr;
  for (const auto& [start, length] : {std::pair(10, 1), {5, 2}, {10, 3}, {7, 4}}) {
    // A start that is already there goes behind its equal: length 3 follows length 1, both at 10.
    // The macro holds chain by reference, so it is read after the call has changed it.
    EXPECT_EQ(DenseDiagLinkSort(&chain, diagonal(start, length)), chain);
  }
  DenseDiagLink(&chain, diagonal(0, 5));
  // The other three ways ignore the starts: one adds at the end, this one right behind the head,
  // and the next in front.
  DenseDiagInsert(chain, diagonal(0, 6));
  chain = DenseDiagPrecede(chain, diagonal(0, 7));
  std::vector<int32_t> lengths;
  for (const DenseDiag& one : each(chain)) lengths.push_back(one.len);
  EXPECT_EQ(lengths, (std::vector<int32_t>{7, 2, 6, 4, 1, 3, 5}));
  const OwnedAlign owner(make_align(SEGS_DENDIAG, 2, chain));
}

TEST(MultipleAlignments, HoldEveryPairAndTheWholeMaster) {
  std::mt19937 random(11);
  // Both entries must live through the loop. The master's 4000 bases are far more than the pairs
  // cover, which tells whether the rest is filled in.
  const OwnedEntry master = make_sequence("lcl|row1", std::string(4000, 'A'));
  const OwnedEntry partner = make_sequence("lcl|row2", std::string(4000, 'A'));
  for (int round = 0; round < 100; ++round) {
    ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
    std::vector<Columns> expected;
    while (expected.size() < 4) {
      SegmentTable table = random_table(random, 2, 1 + up_to(random, 6));
      if (table.range(0).empty()) continue;
      pairs.append(align_of(table));
      // The input keeps its strand, but the result shows the master on plus, so the expected
      // columns are turned.
      if (table.is_minus(0)) table.reverse();
      expected.push_back(columns_of(table));
    }
    const OwnedAlign list(pairs.release());
    const OwnedAlign multiple(PairSeqAlign2MultiSeqAlign(list.get()));
    ASSERT_NE(multiple, nullptr);
    const Columns columns = columns_of(multiple.get());
    EXPECT_EQ(residues_of(columns, 0).size(), 4000u);
    // Row 0 is the master, and partner rows follow in the order of the pairs.
    for (size_t pair = 0; pair < expected.size(); ++pair) {
      EXPECT_EQ(residues_of(columns, pair + 1), residues_of(expected[pair], 1));
    }
    // Changes the alignment in place into a chain of pairs, one for each partner.
    multseqalign_to_pairseqalign(multiple.get());
    size_t pair = 0;
    for (const SeqAlign& align : each(multiple.get())) {
      EXPECT_EQ(aligned_pairs(columns_of(&align)), aligned_pairs(expected[pair++]));
    }
    EXPECT_EQ(pair, expected.size());
  }
}

TEST(MultipleAlignments, LetPartnersBeginBesideTheMaster) {
  const OwnedEntry master = make_sequence("lcl|row1", "AAAA"),
                   partner = make_sequence("lcl|row2", "A");
  const OwnedAlign pairs(make_dense({"row1", "row2"}, {-1, 0, 1, 2}, {2, 3}));
  pairs->next = make_dense({"row1", "row2"}, {-1, 10, 1, 11}, {1, 3});
  const OwnedAlign multiple(PairSeqAlign2MultiSeqAlign(pairs.get()));
  ASSERT_NE(multiple, nullptr);
  // Residues ahead of master base 1 are set against its side: the partner with two begins one
  // column earlier, and the last of both share a column.
  EXPECT_EQ(
      columns_of(multiple.get()),
      (Columns{
          {0, kGap, kGap}, {kGap, 0, kGap}, {kGap, 2, 20}, {2, 4, 22}, {4, 6, 24}, {6, 8, 26}}));
}

TEST(MultipleAlignments, ComeFromTexts) {
  const Owned<SeqId, SeqIdSetFree> ids(ids_of({"a", "b"}));
  const Owned<SeqAnnot, SeqAnnotFree> annotation(
      LocalAlignToSeqAnnotDimn({"AC-GT--", "ACTGT--"}, ids.get(), {3, 20}, {1, 2}, true));
  ASSERT_NE(annotation, nullptr);
  // The second row runs backwards from 20, which is itself not included: its five letters take 19
  // to 15. The two closing columns have gaps in both rows and are dropped.
  EXPECT_EQ(columns_of(static_cast<const SeqAlign*>(annotation->data)),
            (Columns{{6, 39}, {8, 37}, {kGap, 35}, {10, 33}, {12, 31}}));
  EXPECT_EQ(LocalAlignToSeqAnnotDimn({"A", "AC"}, ids.get(), {}, {}, true), nullptr);
}

TEST(AlignmentsOfEntries, FollowCodingRegionsAndPlusStrands) {
  const OwnedAlign protein(make_dense({"a", "b"}, {0, 4, 10, -1, 12, 14}, {10, 2, 5}));
  // Positions and lengths are tripled, and a frame adds one less than its number: start 4 in frame
  // 2 becomes 13. The -1 of a gap must stay as it is.
  aaSeqAlign_to_dnaSeqAlign(protein.get(), nullptr, {1, 2});
  const auto* dense = static_cast<const DenseSeg*>(protein->segs);
  EXPECT_EQ(std::vector(dense->starts, dense->starts + 6),
            (std::vector<int32_t>{0, 13, 30, -1, 36, 43}));
  EXPECT_EQ(std::vector(dense->lens, dense->lens + 3), (std::vector<int32_t>{30, 6, 15}));

  // Given identifiers are those of the first alignment.
  const OwnedAlign two =
      list_of({make_dense({"a", "b"}, {0, 0}, {9}), make_dense({"a", "c"}, {0, 0}, {9})});
  const Owned<SeqId, SeqIdSetFree> names(ids_of({"x", "y"}));
  aaSeqAlign_to_dnaSeqAlign(two.get(), names.get(), {});
  EXPECT_TRUE(SeqIdMatch(SeqAlignId(two.get(), 1), names->next));
  EXPECT_FALSE(SeqIdMatch(SeqAlignId(two->next, 1), names->next));

  const OwnedAlign turned(make_dense({"a", "b"}, {10, 0, 5, 10}, {5, 5}, {2, 1, 2, 1}));
  const Columns before = columns_of(turned.get());
  SeqAlign* compact = SeqAlignDenseSegToBoolSeg(turned.get());
  CleanStrandsSeqAlign(compact);
  CleanStrandsSeqAlign(turned.get());
  // Turning an alignment puts its last column first and changes the strand of both residues, which
  // is what flipping the lowest bit does.
  EXPECT_EQ(columns_of(turned.get()).front(),
            (PairOfResidues{before.back()[0] ^ 1, before.back()[1] ^ 1}));
  compact = CompSeqAlignFree(compact);
}

}  // namespace
}  // namespace quorl

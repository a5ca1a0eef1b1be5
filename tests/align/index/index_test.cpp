/*
 * Tests the alignment index against a plain model: columns_of turns an alignment into columns of
 * residues, and the answers of the index must agree with them. Random segment tables cover
 * anchoring, cutting and merging, while small alignments made by hand pin down single rules with
 * exact numbers. A single alignment is indexed by itself; a set gets a parent index, which lists
 * its children in saps and, once they are merged, has one shared alignment. Rows count from 1 in
 * the index calls but from 0 in tables and columns, so the tests often add or subtract one.
 */
#include <gtest/gtest.h>

#include <set>

#include "align/alignment_edits.h"
#include "align/edit/diagonals.h"
#include "align/index/index_build.h"
#include "align/index/index_queries.h"
#include "align/index/index_walk.h"
#include "align/index/mapping.h"
#include "align/index/merged_index.h"
#include "align/index/merged_rows.h"
#include "align/index/sub_align.h"
#include "align/index/whole_edits.h"
#include "tests/align/random_alignments.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// The padding tests expect rows of exactly this many residues. It must also leave room for the
// shifts of up to 800 that one test adds to its random starts.
constexpr int32_t kSequenceLength = 4000;

// Sequences "row1" to "row9", which the random alignments are made of.
class AlignmentIndex : public ::testing::Test {
 protected:
  AlignmentIndex() {
    testing::RandomSequences sequences;
    for (int row = 1; row < 10; ++row) {
      letters_.push_back(sequences.dna(kSequenceLength));
      // The prefix "lcl|" belongs to the text form of a local identifier; the tests name the same
      // sequences as plain "row1".
      entries_.push_back(make_sequence(("lcl|row" + std::to_string(row)).c_str(), letters_.back()));
    }
  }
  // ASSERT_TRUE cannot be used in a function that returns a value, so a failure is recorded here
  // and the test goes on.
  OwnedAlign indexed(const SegmentTable& table) {
    OwnedAlign align(align_of(table));
    EXPECT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align.get()));
    return align;
  }
  // The fixed seed gives a test the same numbers on every run, whatever ran before it, since each
  // test gets a new fixture. Drawing one number more in a round changes all the rounds after it.
  std::mt19937 random_{7};
  std::vector<std::string> letters_;
  std::vector<OwnedEntry> entries_;
};

// Reads a row piece by piece. The message keeps the place between calls, so one message has to
// serve for the whole walk. A to of -1 means up to the last column.
std::vector<Residue> walked(const SeqAlign* align, int32_t row, int32_t from, int32_t to) {
  std::vector<Residue> residues;
  AlnMsg2 message{.from_aln = from, .to_aln = to, .row_num = row};
  while (AlnMgr2GetNextAlnBit(align, &message)) {
    const bool minus = message.strand == STRAND_MINUS;
    for (int32_t i = 0; i < message.length(); ++i) {
      // A residue is twice its position, plus one on the minus strand. Pieces follow the columns,
      // so a minus piece counts down from to_row: positions 5 to 7 give 15, 13, 11, but 10, 12, 14
      // on the plus strand.
      residues.push_back(
          message.is_gap ? kGap : 2 * (minus ? message.to_row - i : message.from_row + i) + minus);
    }
  }
  return residues;
}

std::vector<Residue> row_of(const Columns& columns, int32_t row) {
  std::vector<Residue> residues;
  for (const auto& column : columns) residues.push_back(column[row - 1]);
  return residues;
}

TEST_F(AlignmentIndex, AnswersLikeTheColumnsWithAndWithoutAnchor) {
  for (int round = 0; round < 300; ++round) {
    const SegmentTable table = random_table(random_, 2 + up_to(random_, 2), 1 + up_to(random_, 9));
    const OwnedAlign align = indexed(table);
    Columns columns = columns_of(table);
    const int32_t anchor = up_to(random_, table.rows());
    // Anchor 0 stands for none. A row without residues is not made the anchor, as no column would
    // be left to compare.
    if (anchor > 0 && !table.range(anchor - 1).empty()) {
      AlnMgr2AnchorSeqAlign(align.get(), anchor);
      EXPECT_EQ(AlnMgr2FindAnchor(align.get()), anchor);
      // An anchored alignment shows just the columns in which the anchor has a residue, so the
      // model drops the others.
      std::erase_if(columns, [&](const auto& column) { return column[anchor - 1] == kGap; });
    }
    const int32_t last = int32_t(columns.size()) - 1;
    ASSERT_EQ(AlnMgr2GetAlnLength(align.get()), last + 1);
    const int32_t from = up_to(random_, last), to = from + up_to(random_, last - from);
    for (int32_t row = 1; row <= table.rows(); ++row) {
      const std::vector<Residue> whole = row_of(columns, row);
      EXPECT_EQ(walked(align.get(), row, 0, -1), whole);
      EXPECT_EQ(walked(align.get(), row, from, to),
                std::vector(whole.begin() + from, whole.begin() + to + 1));
      const int32_t position = AlnMgr2MapSeqAlignToBioseq(align.get(), from, row);
      EXPECT_EQ(position, whole[from] == kGap ? kNotInRow : whole[from] / 2);
      // Only a residue can be mapped back to its column; a gap has no position to start from.
      if (position >= 0) {
        EXPECT_EQ(AlnMgr2MapBioseqToSeqAlign(align.get(), position, row), from);
      }
    }
    // Taking the anchor away brings the hidden columns back, so the length is compared with the
    // table and not with columns, which has lost them.
    AlnMgr2AnchorSeqAlign(align.get(), 0);
    EXPECT_EQ(AlnMgr2GetAlnLength(align.get()), table.columns());
  }
}

// Columns and interruptions together hold every residue between a row's first and last one.
TEST_F(AlignmentIndex, InterruptionsTellWhatNoColumnShows) {
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random_, 3, 8);
    const OwnedAlign align = indexed(table);
    // With row 1 as the anchor, residues of the other rows that stand beside its gaps lose their
    // columns and count as insertions. Residues that the segments skip count as unaligned.
    AlnMgr2AnchorSeqAlign(align.get(), 1);
    for (const int32_t row : {2, 3}) {
      const Span range = AlnMgr2GetNthSeqRangeInSA(align.get(), row);
      if (range.empty()) continue;
      int32_t shown = 0, hidden = 0;
      bool is_last = false;
      AlnMsg2 message{.row_num = row};
      while (AlnMgr2GetNextAlnBit(align.get(), &message)) {
        if (message.is_gap) continue;
        shown += message.length();
        // The walk follows the columns, so on the minus strand the last residue is the one with
        // the lowest position.
        is_last = (message.strand == STRAND_MINUS ? message.from_row : message.to_row) ==
                  (message.strand == STRAND_MINUS ? range.from : range.to);
        // Only the interruption to the right is added, since the one to the left was already
        // counted with the piece before. Pieces of 10 and 5 residues with 3 inserted and 2
        // unaligned ones between them make a range of 20.
        if (!is_last) {
          hidden += message.right_interrupt.insertlen + message.right_interrupt.unalignedlen;
        }
        AlnInterrupt parts;
        // This call lists the same stretch part by part; summed by kind, the parts must match what
        // the walk reported.
        for (const InterruptPart& part :
             AlnMgr2GetInterruptInfo(align.get(), row, message.real_from - 1)) {
          (part.is_insertion ? parts.insertlen : parts.unalignedlen) += part.range.length();
        }
        EXPECT_EQ(parts.insertlen, message.right_interrupt.insertlen);
        EXPECT_EQ(parts.unalignedlen, message.right_interrupt.unalignedlen);
      }
      EXPECT_TRUE(is_last);
      EXPECT_EQ(shown + hidden, range.length());
    }
  }
}

TEST_F(AlignmentIndex, PartsKeepTheirResidues) {
  for (int round = 0; round < 200; ++round) {
    const SegmentTable table = random_table(random_, 2 + up_to(random_, 1), 1 + up_to(random_, 9));
    const OwnedAlign align = indexed(table);
    const Columns columns = columns_of(table);
    const int32_t last = int32_t(columns.size()) - 1;
    const int32_t from = up_to(random_, last), to = from + up_to(random_, last - from);
    const OwnedAlign part(AlnMgr2GetSubAlign(align.get(), {from, to}, false));
    Columns found;
    // The part may come back as a set of blocks instead of one alignment; segs is then the head of
    // their list. Either way the columns, taken in list order, must be those that were asked for.
    const bool is_set = part->segtype == SEGS_DISC;
    const auto* blocks = is_set ? static_cast<const SeqAlign*>(part->segs) : part.get();
    for (const SeqAlign& block : each(blocks)) {
      for (const auto& column : columns_of(&block)) found.push_back(column);
    }
    EXPECT_EQ(found, Columns(columns.begin() + from, columns.begin() + to + 1));

    // Filled, each row has all residues of its range.
    const OwnedAlign filled(AlnMgr2GetSubAlign(align.get(), {from, to}, true));
    for (int row = 0; row < table.rows(); ++row) {
      const SegmentTable whole(*static_cast<const DenseSeg*>(filled->segs));
      EXPECT_EQ(int32_t(residues_of(columns_of(whole), row).size()), whole.range(row).length());
    }

    const int32_t row = 1 + up_to(random_, table.rows() - 1);
    const Residue first = columns[from][row - 1], end = columns[to][row - 1];
    // Truncation takes positions in a sequence, not columns, so the row needs a residue at both
    // ends of the cut.
    if (first == kGap || end == kGap) continue;
    // On the minus strand the first column has the higher position: residues 101 and 81 are
    // positions 50 and 40, so low is 40 and high is 50.
    const int32_t low = int32_t(std::min(first, end) / 2), high = int32_t(std::max(first, end) / 2);
    const Span range = table.range(row - 1);
    // This changes align itself, so the checks of the parts have to come before it.
    const bool splits = AlnMgr2TruncateSeqAlign(align.get(), low, high, row);
    EXPECT_EQ(splits, align->next != nullptr);
    const Columns kept = columns_of(align.get());
    if (low != range.from || high < range.to) {
      if (kept.size() != columns.size()) {
        EXPECT_EQ(kept, Columns(columns.begin() + from, columns.begin() + to + 1));
      }
    }
  }
}

// Each pair of residues that a child aligns stands in one column of the merged alignment.
TEST_F(AlignmentIndex, MergesPairsWithoutLosingAny) {
  int merged_sets = 0;
  for (int round = 0; round < 150; ++round) {
    ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
    for (int i = 0, count = 2 + up_to(random_, 8); i < count; ++i) {
      SeqAlign* pair = align_of(random_table(random_, 2, 1 + up_to(random_, 6)));
      auto* dense = static_cast<DenseSeg*>(pair->segs);
      // The pair gets two names out of five, so that pairs have sequences in common. The old list
      // is freed before its pointer is overwritten.
      SeqIdSetFree(dense->ids);
      // b never equals a: for a = 5 the sum runs from 5 to 8, its remainder from 0 to 3, and b
      // from 1 to 4.
      const int a = 1 + up_to(random_, 4), b = 1 + (a + up_to(random_, 3)) % 5;
      dense->ids =
          ids_of({("row" + std::to_string(a)).c_str(), ("row" + std::to_string(b)).c_str()});
      pairs.append(pair);
    }
    const OwnedAlign align(pairs.release());
    // A random set may be refused. The count at the end makes sure that enough sets got as far as
    // the checks.
    if (!AlnMgr2IndexSeqAlign(align.get())) continue;
    ++merged_sets;
    const AMAlignIndex2* index = parent_index2(align.get());
    ASSERT_NE(index, nullptr);
    ASSERT_FALSE(index->saps.empty());
    const auto* merged = static_cast<const DenseSeg*>(index->sharedaln->segs);
    const Columns columns = columns_of(index->sharedaln);
    std::vector<std::string> names;
    for (const SeqId& id : each(merged->ids)) names.push_back(seqid_text(&id, SEQID_TEXT_REPORT));
    // Holds every two rows in both orders, as a child may name its sequences the other way round
    // than the merged rows stand.
    std::set<std::tuple<std::string, Residue, std::string, Residue>> together;
    for (const auto& column : columns) {
      for (size_t a = 0; a < column.size(); ++a) {
        for (size_t b = 0; b < column.size(); ++b) {
          if (a == b || column[a] == kGap || column[b] == kGap) continue;
          together.emplace(names[a], column[a], names[b], column[b]);
        }
      }
    }
    for (size_t row = 0; row < names.size(); ++row) {  // in the order of the sequence
      const std::vector<Residue> residues = residues_of(columns, row);
      // The first residue tells the strand of the whole row: an odd value means minus, where
      // positions must fall from column to column.
      const bool minus = !residues.empty() && residues[0] % 2;
      EXPECT_TRUE(std::ranges::is_sorted(
          residues, [&](Residue x, Residue y) { return minus ? x > y : x < y; }));
    }
    for (const SeqAlign* child : index->saps) {
      const SeqId* ids = static_cast<const DenseSeg*>(child->segs)->ids;
      const std::string a = seqid_text(ids, SEQID_TEXT_REPORT);
      const std::string b = seqid_text(ids->next, SEQID_TEXT_REPORT);
      for (const auto& column : columns_of(child)) {
        if (column[0] == kGap || column[1] == kGap) continue;
        // Merging may turn a child round, which flips the strand bit of both residues: 20 and 34
        // become 21 and 35. With only one of them flipped it would be a different alignment, so
        // that is not accepted.
        EXPECT_TRUE(together.contains({a, column[0], b, column[1]}) ||
                    together.contains({a, column[0] ^ 1, b, column[1] ^ 1}));
      }
    }
  }
  EXPECT_GT(merged_sets, 100);
}

// Positions that two rows have in common columns, of those that a pair has.
std::set<std::pair<Residue, Residue>> aligned_positions(const Columns& columns, size_t a, size_t b,
                                                        const Columns& pair) {
  std::set<Residue> own[2];
  for (const auto& column : pair) {
    // Shifting by one drops the strand bit, so a pair that was turned round still gives the same
    // positions.
    for (const size_t row : {0, 1}) own[row].insert(column[row] >> 1);
  }
  std::set<std::pair<Residue, Residue>> aligned;
  for (const auto& column : columns) {
    if (column[a] == kGap || column[b] == kGap) continue;
    const Residue first = column[a] >> 1, second = column[b] >> 1;
    // Both residues must belong to the pair, but not to the same column of it. If the pair has 5
    // with 7 and 6 with 8, a merged column of 5 with 8 is taken in too and makes the comparison
    // fail.
    if (own[0].contains(first) && own[1].contains(second)) aligned.emplace(first, second);
  }
  return aligned;
}

// Parts of one alignment, in whatever order and each as it may be written, say the same again or
// join what stood apart: no residue gets a second column, or another partner.
TEST_F(AlignmentIndex, PairsOfOneAlignmentGiveOneRowForEachSequence) {
  for (int round = 0; round < 300; ++round) {
    const SegmentTable table = random_table(random_, 4, 12, false);
    const int32_t last = table.columns() - 1;
    std::vector<SeqAlign*> pairs;
    std::set<int> sequences;
    // Counts pairs, not attempts: a stretch in which one of the two rows has only gaps aligns
    // nothing and is drawn again. The table called part serves only to find that out.
    while (pairs.size() < 15) {
      const int a = up_to(random_, 3), b = (a + 1 + up_to(random_, 2)) % 4;
      const int32_t from = up_to(random_, last), to = from + up_to(random_, last - from);
      SegmentTable part = table.only_rows(std::array{a, b});
      part.keep(from, to);
      if (part.range(0).empty() || part.range(1).empty()) continue;
      pairs.push_back(part_of(table, std::array{a, b}, from, to, up_to(random_, 1)));
      sequences.insert({a, b});
    }
    const OwnedAlign set = set_of(pairs);
    ASSERT_TRUE(AlnMgr2IndexSeqAlign(set.get()));
    // One row for each sequence that was drawn. A second row would mean that parts of one
    // alignment were taken to contradict each other.
    EXPECT_EQ(AlnMgr2GetNumRows(set.get()), int32_t(sequences.size()));
    const Columns merged = columns_of(parent_index2(set.get())->sharedaln);
    for (const SeqAlign* pair : parent_index2(set.get())->saps) {
      const SeqId* ids = static_cast<const DenseSeg*>(pair->segs)->ids;
      // Rows are looked up by identifier, so the test does not depend on their order in the merged
      // alignment. The result counts from 1, while columns are indexed from 0.
      const int32_t a = AlnMgr2GetFirstNForSip(set.get(), ids) - 1;
      const int32_t b = AlnMgr2GetFirstNForSip(set.get(), ids->next) - 1;
      const Columns own = columns_of(pair);
      EXPECT_EQ(aligned_positions(merged, a, b, own), aligned_positions(own, 0, 1, own));
    }
  }
}

// Of pairs that all have one sequence, each also keeps the order of its columns. Those with the
// same partner share a row where they can.
TEST_F(AlignmentIndex, MergesPairsOfOneSequenceColumnByColumn) {
  int shared_rows = 0;
  for (int round = 0; round < 200; ++round) {
    ListBuilder<SeqAlignSetFree, SeqAlign> pairs;
    std::vector<SegmentTable> tables;
    for (int i = 0; i < 6; ++i) {
      // This reference holds only until the next emplace_back, which may move the tables. The
      // table itself stays in the vector, shifts included, to be compared after merging.
      SegmentTable& table = tables.emplace_back(random_table(random_, 2, 1 + up_to(random_, 8)));
      // Each row moves by 0 to 800 in steps of 200, which spreads the pairs along their sequences.
      // With a shift of 400, a start of 130 becomes 530, while -1 stays a gap.
      const int32_t shifts[] = {200 * up_to(random_, 4), 200 * up_to(random_, 4)};
      for (size_t segment = 0; segment < table.size(); ++segment) {
        for (const int row : {0, 1}) {
          int32_t& start = table.cell(segment, row).start;
          if (start >= 0) start += shifts[row];
        }
      }
      SeqAlign* pair = pairs.append(align_of(table));
      auto* dense = static_cast<DenseSeg*>(pair->segs);
      SeqIdSetFree(dense->ids);
      dense->ids = ids_of({"row1", i % 2 ? "row2" : "row3"});
    }
    const OwnedAlign set(make_align(SEGS_DISC, 2, pairs.release()));
    ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
    // Goes through a copy of the list, since each call works on the index that the list belongs
    // to.
    for (SeqAlign* pair : std::vector(parent_index2(set.get())->saps)) {
      ASSERT_TRUE(AlnMgr2AddInNewPairwiseSA(set.get(), pair));
    }
    const SeqAlign* merged = parent_index2(set.get())->sharedaln;
    const Columns columns = columns_of(merged);
    const bool minus = AlnMgr2GetNthStrand(merged, 1) == STRAND_MINUS;
    // Without sharing there would be 7 rows, one for row1 and one for the partner in each of the
    // six pairs; fewer mean that pairs share a row.
    shared_rows += AlnMgr2GetNumRows(merged) < 7;
    for (SegmentTable& table : tables) {
      // Residues carry their strand, so a pair that has row1 on the other strand must be turned
      // before any of its columns can match.
      if (table.is_minus(0) != minus) table.reverse();
      const Columns own = columns_of(table);
      const std::vector<Residue> first = residues_of(own, 0), second = residues_of(own, 1);
      // Picks the merged columns that hold a residue of this pair, replaces what belongs to other
      // pairs with gaps, and compares the rest with the pair's own columns. Order and gaps count
      // as well as residues.
      const auto is_in_row = [&](size_t row) {
        Columns found;
        for (const auto& column : columns) {
          const bool has_first = std::ranges::find(first, column[0]) != first.end();
          const bool has_second = std::ranges::find(second, column[row]) != second.end();
          if (!has_first && !has_second) continue;
          found.push_back({has_first ? column[0] : kGap, has_second ? column[row] : kGap});
        }
        return found == own;
      };
      bool found = false;
      // Row 0 is the common sequence. The partner may be in any of the other rows, and one that
      // matches is enough.
      for (size_t row = 1; row < columns[0].size(); ++row) found |= is_in_row(row);
      EXPECT_TRUE(found);
    }
  }
  EXPECT_GT(shared_rows, 50);
}

TEST_F(AlignmentIndex, TakesMorePairsIntoTheMergedAlignment) {
  const auto set = [] {
    SeqAlign* pairs = make_dense({"row1", "row2"}, {100, 300}, {30}, {1, 2});
    pairs->next = make_dense({"row3", "row1"}, {10, 110}, {40}, {1, 1});
    return OwnedAlign(make_align(SEGS_DISC, 2, pairs));
  };
  const OwnedAlign together = set(), one_by_one = set();
  ASSERT_TRUE(AlnMgr2IndexSeqAlign(together.get()));
  ASSERT_TRUE(AlnMgr2IndexLite(one_by_one.get()));
  // Random letters cost: the shorter one has the better score, and comes first.
  const std::vector<SeqAlign*> pairs = parent_index2(one_by_one.get())->saps;
  EXPECT_TRUE(AlnMgr2AddInNewPairwiseSA(one_by_one.get(), pairs[0]));
  EXPECT_TRUE(AlnMgr2AddInNewPairwiseSA(one_by_one.get(), pairs[1]));
  // Both were children of the set already, so adding them must neither list them twice nor reorder
  // them.
  EXPECT_EQ(parent_index2(one_by_one.get())->saps, pairs);
  const Columns merged = columns_of(parent_index2(one_by_one.get())->sharedaln);
  // The pairs cover 100 to 129 and 110 to 149 of row1, together the 50 positions from 100 to 149.
  EXPECT_EQ(merged.size(), 50u);
  EXPECT_EQ(merged, columns_of(parent_index2(together.get())->sharedaln));
  const OwnedAlign three(make_dense({"row1", "row2", "row3"}, {0, 0, 0}, {5}));
  // Only an alignment of two rows can be added this way; one of three is turned down.
  EXPECT_FALSE(AlnMgr2AddInNewPairwiseSA(one_by_one.get(), three.get()));
}

// What a row has beside a gap may stand behind columns that come later.
TEST_F(AlignmentIndex, NewColumnsFindTheirPlaceInARow) {
  // This pair puts 130 to 134 of row2 beside a gap, right after position 19 of row1. The next pair
  // aligns 110 to 119 with 30 to 39, so the inserted residues have to end up behind those columns
  // for row2 to keep rising.
  SeqAlign* pairs = make_dense({"row1", "row2"}, {10, 100, -1, 130}, {10, 5}, {1, 1, 1, 1});
  pairs->next = make_dense({"row1", "row2"}, {20, -1, 30, 110}, {10, 10}, {1, 1, 1, 1});
  const OwnedAlign set(make_align(SEGS_DISC, 2, pairs));
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  for (SeqAlign* pair : std::vector(parent_index2(set.get())->saps)) {
    ASSERT_TRUE(AlnMgr2AddInNewPairwiseSA(set.get(), pair));
  }
  EXPECT_EQ(AlnMgr2GetNumRows(set.get()), 2);
  // Position 35 is five after 30, so it meets 110 + 5 = 115. Position 132 still stands beside a
  // gap and has no partner.
  EXPECT_EQ(AlnMgr2MapRowToRow(set.get(), 35, 1, 2), 115);
  EXPECT_EQ(AlnMgr2MapRowToRow(set.get(), 132, 2, 1), kNotInRow);
}

TEST_F(AlignmentIndex, TheSequenceThatAllPairsHaveGetsOneRow) {
  // The first two share a residue of it, which cutting allows.
  SeqAlign* pairs = make_dense({"row2", "row1"}, {100, 200}, {10}, {1, 1});
  pairs->next = make_dense({"row2", "row1"}, {110, 209}, {10}, {1, 1});
  pairs->next->next = make_dense({"row3", "row1"}, {100, 200}, {10}, {1, 1});
  const OwnedAlign set(make_align(SEGS_DISC, 2, pairs));
  ASSERT_TRUE(AlnMgr2IndexAsRows(set.get(), STRAND_PLUS, true));
  std::vector<std::string> names;
  for (int32_t row = 1; row <= AlnMgr2GetNumRows(set.get()); ++row) {
    names.push_back(seqid_text(AlnMgr2GetNthSeqIdPtr(set.get(), row).get(), SEQID_TEXT_REPORT));
  }
  // One row for row1 leaves three for the partners, though these are only two sequences. So
  // partner rows are not joined here, unlike in the test below that passes false and gets two rows
  // for two pairs.
  EXPECT_EQ(names.size(), 4u);
  EXPECT_EQ(std::ranges::count(names, "row1"), 1);
}

TEST_F(AlignmentIndex, RowsOfOneSequenceLieOnTheWantedStrand) {
  for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    // The first pair has nothing of the common sequence.
    SeqAlign* pairs = make_dense({"row1", "row2"}, {-1, 300}, {30}, {1, 1});
    pairs->next = make_dense({"row1", "row3"}, {100, 10}, {40}, {1, 2});
    // Here row1 is on the minus strand, while the pair before has it on plus, so one of the two
    // must be turned whichever strand is wanted. Together they cover 100 to 139 and 120 to 159.
    pairs->next->next = make_dense({"row4", "row1"}, {50, 120}, {40}, {1, 2});
    const OwnedAlign set(make_align(SEGS_DISC, 2, pairs));
    ASSERT_TRUE(AlnMgr2IndexAsRows(set.get(), strand, false));
    const int32_t row =
        AlnMgr2GetFirstNForSip(set.get(), Owned<SeqId, SeqIdFree>(local_id_make("row1")).get());
    EXPECT_EQ(AlnMgr2GetNthStrand(set.get(), row), strand);
    EXPECT_EQ(AlnMgr2GetNthSeqRangeInSA(set.get(), row), (Span{100, 159}));
  }
}

TEST_F(AlignmentIndex, ListsNoDroppedChildWhenNothingCanBeMerged) {
  // Alignments of one row each, of which the second overlaps the first.
  const OwnedAlign set =
      set_of({make_dense({"row1"}, {5}, {8}, {1}), make_dense({"row1"}, {4}, {4}, {1})});
  // False, as one-row alignments have no second row to merge by. Even so the set has changed: the
  // children overlap in positions 5 to 7, and one of them is gone.
  EXPECT_FALSE(AlnMgr2IndexAsRows(set.get(), STRAND_PLUS, false));
  const auto* left = static_cast<SeqAlign*>(set->segs);
  EXPECT_EQ(SeqAlignCount(left), 1);
  // The list of pointers has to follow the list of children, or it would still hold the address of
  // a dropped one.
  EXPECT_EQ(parent_index2(set.get())->saps, std::vector{const_cast<SeqAlign*>(left)});
}

TEST_F(AlignmentIndex, RowsOfOneSequenceTakePairsEitherWayRound) {
  SeqAlign* pairs = make_dense({"row1", "row2"}, {100, 500}, {40}, {1, 1});
  // This pair names row2 first, so its rows must be matched by identifier and not by their place.
  pairs->next = make_dense({"row2", "row1"}, {600, 200}, {30}, {1, 1});
  const OwnedAlign set(make_align(SEGS_DISC, 2, pairs));
  ASSERT_TRUE(AlnMgr2IndexAsRows(set.get(), STRAND_PLUS, false));
  ASSERT_EQ(AlnMgr2GetNumRows(set.get()), 2);
  const auto range_of = [&](const char* name) {
    const Owned<SeqId, SeqIdFree> id(local_id_make(name));
    return AlnMgr2GetNthSeqRangeInSA(set.get(), AlnMgr2GetFirstNForSip(set.get(), id.get()));
  };
  // The ranges reach across what is not aligned: row1 has 100 to 139 and 200 to 229.
  EXPECT_EQ(range_of("row1"), (Span{100, 229}));
  EXPECT_EQ(range_of("row2"), (Span{500, 629}));
}

TEST_F(AlignmentIndex, PaddingShowsWholeSequences) {
  const SegmentTable table = random_table(random_, 3, 5);
  const OwnedAlign align = indexed(table);
  const OwnedAlign padded(AlnMgr2PadConservatively(align.get()));
  ASSERT_NE(padded, nullptr);
  // Padding takes the rows out to the ends of their sequences. Residues that the segments skip in
  // between get their columns only from this call, so both are needed for whole sequences.
  AlnMgr2FillInUnaligned(padded.get());
  for (int row = 0; row < 3; ++row) {
    const std::vector<Residue> residues = residues_of(columns_of(padded.get()), row);
    ASSERT_EQ(residues.size(), size_t(kSequenceLength));
    const bool minus = table.is_minus(row);
    for (int32_t i = 0; i < kSequenceLength; ++i) {
      // On the minus strand the row starts at position 3999, which is the value 7999, and falls to
      // position 0, which is 1.
      EXPECT_EQ(residues[i], 2 * (minus ? kSequenceLength - 1 - i : i) + minus);
    }
  }
}

TEST_F(AlignmentIndex, PaddingNeedsStrands) {
  // Strand 0 is unknown, which does not tell in which direction to extend: row1 keeps its 10
  // residues, while row2 with its plus strand is padded to full length.
  const OwnedAlign align(make_dense({"row1", "row2"}, {5, 5}, {10}, {0, 1}));
  const OwnedAlign padded(AlnMgr2PadConservatively(align.get()));
  ASSERT_NE(padded, nullptr);
  EXPECT_EQ(residues_of(columns_of(padded.get()), 0).size(), 10u);
  EXPECT_EQ(residues_of(columns_of(padded.get()), 1).size(), size_t(kSequenceLength));
}

TEST_F(AlignmentIndex, IsRefusedToDamagedSegments) {
  const OwnedAlign damaged[] = {OwnedAlign(make_dense({"row1", "row2", "row3"}, {0, 0, 0}, {5})),
                                OwnedAlign(make_dense({"row1", "row2"}, {0, 0, 5, 5}, {5, -100})),
                                OwnedAlign(make_dense({"row1", "row2"}, {0, INT32_MAX}, {5}))};
  static_cast<DenseSeg*>(damaged[0]->segs)->dim = 2;  // one identifier more than rows
  for (const OwnedAlign& align : damaged) {
    // The call reports success for damaged segments too and just leaves no index behind, so
    // callers must check that there is one before they use it.
    EXPECT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align.get()));
    EXPECT_EQ(child_index2(align.get()), nullptr);
  }
  EXPECT_EQ(AlnMgr2ComputeScoreForSeqAlign(damaged[1].get()), kNone);
}

TEST_F(AlignmentIndex, JoinsAndExtendsAtTheRightEnds) {
  // The second row runs backwards.
  const OwnedAlign first(make_dense({"row1", "row2"}, {100, 300}, {10}, {1, 2}));
  const OwnedAlign second(make_dense({"row1", "row2"}, {120, 280}, {10}, {1, 2}));
  // The later alignment is given first; positions decide which comes first. The space between them
  // is 110 to 119 in row1 and 290 to 299 in row2, equally long, so it becomes ten aligned columns
  // between ten and ten.
  const OwnedAlign joined(AlnMgr2MergeTwoAlignments(second.get(), first.get()));
  ASSERT_NE(joined, nullptr);
  Columns columns = columns_of(joined.get());
  ASSERT_EQ(columns.size(), 30u);
  for (int32_t i = 0; i < 30; ++i) {
    EXPECT_EQ(columns[i], (std::vector<Residue>{2 * (100 + i), 2 * (309 - i) + 1}));
  }
  // Diagonals are as good as segments.
  const OwnedAlign diagonals(DenseSegToDenseDiag(joined.get()));
  const OwnedAlign third(make_dense({"row1", "row2"}, {135, 265}, {10}, {1, 2}));
  const OwnedAlign all(AlnMgr2MergeTwoAlignments(diagonals.get(), third.get()));
  ASSERT_NE(all, nullptr);
  // The 30 columns before, 5 for the space of 130 to 134 against 275 to 279, and 10 from the third
  // alignment.
  EXPECT_EQ(columns_of(all.get()).size(), 45u);

  AlnMgr2IndexSingleChildSeqAlign(joined.get());
  // Row 2 grows from 280 to 309 into 275 to 320. As it runs backwards, the 11 higher positions go
  // to the front and the 5 lower ones to the end, which makes 46 columns. Row 1 goes along, to 100
  // - 11 = 89 and 129 + 5 = 134.
  AlnMgr2ExtendToCoords(joined.get(), 275, 320, 2);
  columns = columns_of(joined.get());
  ASSERT_EQ(columns.size(), 46u);
  EXPECT_EQ(columns.front(), (std::vector<Residue>{2 * 89, 2 * 320 + 1}));
  EXPECT_EQ(columns.back(), (std::vector<Residue>{2 * 134, 2 * 275 + 1}));
}

TEST_F(AlignmentIndex, KeepsTheBestOfContradictingChildren) {
  const auto pair = [](int32_t a, int32_t b) {
    return make_dense({"row1", "row1"}, {a, b}, {20}, {1, 1});
  };
  // Equal letters make the better score; the second one lies on the other side of it in one row.
  SeqAlign* best = pair(100, 100);
  best->next = pair(50, 500);
  // This one lies before the best in both rows, so it contradicts nothing and stays in spite of
  // its random letters.
  best->next->next = pair(10, 20);
  Owned<SeqAlign, SeqAlignFree> set(make_align(SEGS_DISC, 2, best));
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  AlnMgr2RemoveInconsistentAlnsFromSet(set.get(), 0);
  ASSERT_EQ(parent_index2(set.get())->saps.size(), 2u);
  EXPECT_EQ(AlnMgr2GetNthSeqRangeInSA(parent_index2(set.get())->saps[0], 1), (Span{100, 119}));
}

// Whichever sequence a pair names first, and whatever stands between them in the list.
TEST_F(AlignmentIndex, HidesAPairWithinAnotherOfTheSameSequences) {
  for (const bool turned : {false, true}) {
    const OwnedAlign set = set_of({make_dense({"row1", "row2"}, {0, 0}, {90}),
                                   turned ? make_dense({"row2", "row1"}, {20, 20}, {9})
                                          : make_dense({"row1", "row2"}, {20, 20}, {9}),
                                   make_dense({"row1", "row3"}, {20, 20}, {9}),
                                   make_dense({"row2", "row3"}, {20, 20}, {9})});
    ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
    // Hiding only clears the child's flag in aligned. The child stays in saps, and both lists go
    // by the same index.
    AlnMgr2HidePairwiseConflicts(set.get());
    const AMAlignIndex2& index = *parent_index2(set.get());
    EXPECT_EQ(std::ranges::count(index.aligned, false), 1) << turned;
    for (size_t i = 0; i < index.saps.size(); ++i) {
      // The index may list the children in another order than the set, so they are told apart by
      // childnum, which counts from 1 in the order of the set. Numbers 3 and 4 are the pairs with
      // row3.
      const bool is_other = child_index2(index.saps[i])->childnum > 2;
      EXPECT_TRUE(index.aligned[i] || !is_other) << turned;
    }
  }
}

TEST_F(AlignmentIndex, ListsChildrenByTheirFirstSequence) {
  const OwnedAlign set =
      set_of({make_dense({"row3", "row1"}, {0, 0}, {9}), make_dense({"row1", "row2"}, {0, 0}, {9}),
              make_dense({"row2", "row3"}, {0, 0}, {9})});
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  parent_index2(set.get())->aligned[0] = false;  // goes with its child
  AlnMgr2SortBySeqId(set.get());
  const AMAlignIndex2& index = *parent_index2(set.get());
  std::vector<int32_t> places;
  for (const SeqAlign* child : index.saps) places.push_back(child_index2(child)->childnum);
  // The first names are row3, row1 and row2, so children 2, 3 and 1 follow each other, and the
  // cleared flag moves to the last place with child 1.
  EXPECT_EQ(places, (std::vector<int32_t>{2, 3, 1}));
  EXPECT_EQ(index.aligned, (std::vector<bool>{true, true, false}));
}

// Condensing needs only the numbers of the segments, so this test does without the fixture and its
// sequences.
TEST(MergedSegments, ShareTheColumnsOfInsertionsSideBySide) {
  // b and c each insert five residues, in segments where the other has a gap. No row has residues
  // in both, so {-1, 10, -1} and {-1, -1, 10} can become {-1, 10, 10}.
  const OwnedAlign align(
      make_dense({"a", "b", "c"}, {0, 0, 0, -1, 10, -1, -1, -1, 10, 10, 15, 15}, {10, 5, 5, 8}));
  auto* dense = static_cast<DenseSeg*>(align->segs);
  AlnMgr2CondenseColumns(dense);
  ASSERT_EQ(dense->numseg, 3);
  EXPECT_EQ(std::vector(dense->starts, dense->starts + 9),
            (std::vector<int32_t>{0, 0, 0, -1, 10, 10, 10, 15, 15}));
  EXPECT_EQ(std::vector(dense->lens, dense->lens + 3), (std::vector<int32_t>{10, 5, 8}));
}

TEST_F(AlignmentIndex, UnknownStrandsGoTogetherWithPlusOnes) {
  SeqAlign* first = make_dense({"row1", "row2"}, {100, 300}, {20}, {1, 1});
  // Strand 0 is unknown. If it were held to differ from plus, this pair would contradict the
  // first, and one of them would be removed.
  first->next = make_dense({"row1", "row2"}, {130, 330}, {20}, {0, 0});
  const OwnedAlign set(make_align(SEGS_DISC, 2, first));
  ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
  AlnMgr2RemoveInconsistentAlnsFromSet(set.get(), 0);
  const std::vector<SeqAlign*> kept = parent_index2(set.get())->saps;
  ASSERT_EQ(kept.size(), 2u);
  // The children belong to the set, so copies of them are merged.
  const OwnedAlign a(SeqAlignDup(kept[0])), b(SeqAlignDup(kept[1]));
  const OwnedAlign joined(AlnMgr2MergeTwoAlignments(a.get(), b.get()));
  ASSERT_NE(joined, nullptr);
  // Twenty columns from each pair and ten for the equally long space between them, 120 to 129
  // against 320 to 329.
  EXPECT_EQ(columns_of(joined.get()).size(), 50u);
}

TEST_F(AlignmentIndex, CutsWhatOverlapsABetterChild) {
  for (const int32_t fuzz : {0, -1}) {
    const OwnedAlign set = set_of({make_dense({"row1", "row1"}, {115, 115}, {15}, {1, 1}),
                                   make_dense({"row1", "row1"}, {100, 100}, {20}, {1, 1}),
                                   make_dense({"row1", "row1"}, {90, 90}, {14}, {1, 1})});
    ASSERT_TRUE(AlnMgr2IndexLite(set.get()));
    // The longest child, 100 to 119, is the best. With a fuzz of 0, a child that overlaps it is
    // dropped. With -1 the overlap is cut off instead: 115 to 129 loses 115 to 119, and 90 to 103
    // loses 100 to 103.
    AlnMgr2RemoveInconsistentAlnsFromSet(set.get(), fuzz);
    std::vector<Span> left;
    for (const SeqAlign* child : parent_index2(set.get())->saps) {
      left.push_back(AlnMgr2GetNthSeqRangeInSA(child, 2));
    }
    if (fuzz == 0) {
      EXPECT_EQ(left, (std::vector<Span>{{100, 119}}));
    } else {
      EXPECT_EQ(left, (std::vector<Span>{{100, 119}, {120, 129}, {90, 99}}));
    }
  }
}

}  // namespace
}  // namespace quorl

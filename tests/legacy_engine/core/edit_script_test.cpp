/*
 * Follows an alignment from traceback operations to runs of an edit script, and from there to
 * alignment records. The first test covers the conversion into runs; the others share a fixture
 * whose block they alter in strand, frame or script before turning it into a record. Records are
 * compared as text, so each expected line shows both rows of one segment.
 */
#include "legacy_engine/core/edit_script.h"

#include <gtest/gtest.h>

#include "tests/legacy_engine/alignment_text.h"

namespace quorl {
namespace {

using Runs = std::vector<GapXEditScript>;
using testing::OwnedAlign;
using testing::text_of;

TEST(LegacyEditScript, OperationsBecomeRuns) {
  struct Case {
    std::vector<int32_t> operations;
    int32_t length1, length2;
    Runs runs;
  };
  constexpr int32_t kDecline = kDeclinedPair;
  // Zero is a pair, a positive number that many letters of the second sequence alone, and a
  // negative one letters of the first. Runs stop once the lengths are used up, so three pairs with
  // lengths 2 and 2 give a run of two. In the first case the runs use 2 + 2 + 1 = 5 letters of the
  // first sequence and 2 + 3 + 1 = 6 of the second.
  const Case cases[] = {
      {{0, 0, 3, -2, 0}, 5, 6, {{kPairs, 2}, {kSecondOnly, 3}, {kFirstOnly, 2}, {kPairs, 1}}},
      {{0, 4}, 1, 5, {{kPairs, 1}, {kSecondOnly, 4}}},
      {{0, kDecline, kDecline, 0, -1},
       5,
       4,
       {{kPairs, 1}, {kDeclined, 2}, {kPairs, 1}, {kFirstOnly, 1}}},
      {{0, 0, 0}, 2, 2, {{kPairs, 2}}},
      {{}, 3, 3, {}},
  };
  for (const Case& c : cases) {
    const auto block = TracebackToGapXEditBlock(c.length1, c.length2, c.operations, 7, 9);
    EXPECT_EQ(block->script, c.runs);
    EXPECT_EQ(block->start1, 7);
    EXPECT_EQ(block->start2, 9);
  }
}

class LegacyAlignmentRecords : public ::testing::Test {
 protected:
  LegacyAlignmentRecords() : query(SeqIdParse("lcl|query")), subject(SeqIdParse("lcl|subject")) {
    block.length1 = 100;
    block.length2 = 200;
    block.original_length1 = 300;
    block.original_length2 = 602;
    block.start1 = 10;
    block.start2 = 4;
    block.script = {{kPairs, 5}, {kSecondOnly, 2}, {kPairs, 3}, {kFirstOnly, 1}, {kPairs, 2}};
  }
  // The subject's id is passed before the query's, although the query is the block's first
  // sequence and comes first in the records unless reverse is set.
  OwnedAlign align() {
    return OwnedAlign(GapXEditBlockToSeqAlign(&block, subject.get(), query.get()));
  }
  Owned<SeqId, SeqIdFree> query, subject;
  GapXEditBlock block;
};

TEST_F(LegacyAlignmentRecords, ProteinsGiveDenseSegments) {
  const OwnedAlign made = align();
  EXPECT_EQ(made->type, ALIGN_PARTIAL);
  EXPECT_EQ(text_of(made.get()),
            "query:10-14 subject:4-8\n"
            "query:. subject:9-10\n"
            "query:15-17 subject:11-13\n"
            "query:18-18 subject:.\n"
            "query:19-20 subject:14-15\n");
}

// Positions on the minus strand count back from length1, here 100: start 10 becomes 99 - 10 = 89,
// and the first five letters are 85-89. Later segments therefore have lower positions. A gap keeps
// the strand of its row, and reverse puts the subject first.
TEST_F(LegacyAlignmentRecords, AMinusStrandIsCountedFromItsOtherEnd) {
  block.frame1 = -1;
  block.frame2 = 1;
  block.reverse = true;
  EXPECT_EQ(text_of(align().get()),
            "subject:4-8+ query:85-89-\n"
            "subject:9-10+ query:.-\n"
            "subject:11-13+ query:82-84-\n"
            "subject:.+ query:81-81-\n"
            "subject:14-15+ query:79-80-\n");
}

// Residue 4 in frame 2 begins at base 3 * 4 + 1 = 13, and five residues cover 15 bases, 13-27. On
// the minus strand the count runs back from original_length2: 602 - 1 - 1 - 12 = 588, so the same
// residues lie at 574-588.
TEST_F(LegacyAlignmentRecords, TranslatedSidesHaveThePositionsOfTheirBases) {
  block.script = {{kPairs, 5}, {kFirstOnly, 1}, {kPairs, 2}};
  block.translate2 = true;
  block.frame2 = 2;
  EXPECT_EQ(text_of(align().get()),
            "query:10-14 subject:13-27+\n"
            "query:15-15 subject:.\n"
            "query:16-17 subject:28-33+\n");
  // In frame -2 the first codon has the bases 600 to 598 of 602.
  block.frame2 = -2;
  EXPECT_EQ(text_of(align().get()),
            "query:10-14 subject:574-588-\n"
            "query:15-15 subject:.\n"
            "query:16-17 subject:568-573-\n");
}

TEST_F(LegacyAlignmentRecords, DeclinedPairsDivideTheAlignment) {
  // The four declined pairs use query 15-18 and subject 9-12 without getting a segment. The gap of
  // two, written before them in the script, thus falls on subject 13-14, and the pairs go on at 19
  // and 15.
  block.script = {{kPairs, 5}, {kSecondOnly, 2}, {kDeclined, 4}, {kPairs, 3}};
  const OwnedAlign made = align();
  EXPECT_EQ(made->segtype, SEGS_DISC);
  const auto* first = static_cast<const SeqAlign*>(made->segs);
  EXPECT_EQ(text_of(first), "query:10-14 subject:4-8\n");
  // The gap stands behind the declined pairs now.
  EXPECT_EQ(text_of(first->next),
            "query:. subject:13-14\n"
            "query:19-21 subject:15-17\n");
  EXPECT_EQ(first->next->next, nullptr);
}

}  // namespace
}  // namespace quorl

/*
 * Converts small hand-written alignments from dense segments to the compact form, which keeps one
 * start per row, and back, then reads, copies and prints the compact form. The tables given to
 * make_dense hold a start for each row, segment by segment, with -1 for a gap, so expected values
 * can be worked out by hand. Compact results have release calls of their own and must not go to
 * the plain owners. Other tests take locations and scores straight from dense alignments.
 */
#include "align/boolean_segments.h"

#include <gtest/gtest.h>

#include "align/alignment_access.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_text.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

using Starts = std::vector<int32_t>;

Starts starts_of(const SeqAnnot* annotation) {
  const auto* align = static_cast<const SeqAlign*>(annotation->data);
  const auto* dense = static_cast<const DenseSeg*>(align->segs);
  // The table runs segment by segment: row r of segment s is at s * dim + r.
  return Starts(dense->starts, dense->starts + dense->dim * dense->numseg);
}

using OwnedAnnot = Owned<SeqAnnot, SeqAnnotFree>;

// The second row lies on the minus strand.
OwnedAnnot example() {
  return OwnedAnnot(SeqAnnotForSeqAlign(make_dense({"a", "b", "c"},
                                                   {0, 40, 7,    //
                                                    5, -1, -1,   //
                                                    8, 36, 12},  //
                                                   {5, 3, 4},    //
                                                   {1, 2, 0, 1, 2, 0, 1, 2, 0})));
}

// The first call leaves the annotation itself standing, so the second has to follow it, and the
// order cannot be turned round.
struct FreeCompact {
  void operator()(SeqAnnot* annotation) const {
    CompSeqAnnotFree(annotation);
    SeqAnnotFree(annotation);
  }
};

TEST(BooleanSegments, ConvertThereAndBack) {
  const OwnedAnnot dense = example();
  const std::unique_ptr<SeqAnnot, FreeCompact> compact(SeqAnnotDenseSegToBoolSeg(dense.get()));
  ASSERT_NE(compact, nullptr);
  // What is compact already comes back as the same pointer, so this result must not get a second
  // owner.
  EXPECT_EQ(SeqAnnotDenseSegToBoolSeg(compact.get()), compact.get());
  const auto* align = static_cast<const SeqAlign*>(compact->data);
  const auto* segments = static_cast<const BoolSeg*>(align->segs);
  // A minus row is walked downwards, so its start is one past its highest position: 40 + 5 = 45.
  EXPECT_EQ(Starts(segments->from, segments->from + 3), (Starts{0, 45, 7}));
  EXPECT_EQ(SeqAlignLength(align), 12);
  const OwnedAnnot back(SeqAnnotBoolSegToDenseSeg(compact.get()));
  EXPECT_TRUE(AsnIoMemComp(back.get(), dense.get(), SeqAnnotAsnWrite));
}

// Searches leave the strand of a first gap unknown.
TEST(BooleanSegments, RowsMayBeginWithAGapOfNoStrand) {
  const OwnedAlign dense(make_dense({"a", "b"}, {0, -1, 5, 40}, {5, 6}, {1, 0, 1, 2}));
  SeqAlign* compact = SeqAlignDenseSegToBoolSeg(dense.get());
  // The strand comes from the second segment, the first with residues: 40 + 6 = 46.
  EXPECT_EQ(static_cast<const BoolSeg*>(compact->segs)->from[1], 46);
  const OwnedAlign back(SeqAlignBoolSegToDenseSeg(compact));
  EXPECT_EQ(static_cast<const DenseSeg*>(back->segs)->starts[3], 40);
  CompSeqAlignFree(compact);
}

TEST(BooleanSegments, RowsReadAsText) {
  const OwnedAlign dense(make_dense({"a", "b"}, {0, 40, 5, -1, 8, 45}, {5, 3, 4}));
  SeqAlign* align = SeqAlignDenseSegToBoolSeg(dense.get());
  const Owned<SeqId, SeqIdFree> id(local_id_make("b")), other(local_id_make("x"));
  // The buffer begins with the residue at the first column asked for, not with the sequence.
  // Columns 3 and 4 take AC, 5 to 7 are the gap, and 8 and 9 take GT.
  EXPECT_EQ(ReadBufferFromSap("ACGTACGT", align, id.get(), 3, 9), "AC---GT");
  // The text ends with the buffer, before the last column 11.
  EXPECT_EQ(ReadBufferFromSap("ACG", align, id.get(), 3, 99), "AC---G");
  EXPECT_EQ(ReadBufferFromSap("A", align, other.get(), 3, 9), std::nullopt);
  EXPECT_EQ(ReadBufferFromSap("A", align, id.get(), 3, 3), std::nullopt);
  EXPECT_EQ(ReadBufferFromSap("A", align, id.get(), 12, 20), std::nullopt);
  EXPECT_EQ(ReadBufferFromSap("A", dense.get(), id.get(), 0, 5), std::nullopt);
  CompSeqAlignFree(align);
}

TEST(BooleanSegments, ColumnsAreCopied) {
  const OwnedAnnot dense = example();
  const std::unique_ptr<SeqAnnot, FreeCompact> compact(SeqAnnotDenseSegToBoolSeg(dense.get()));
  struct Case {
    int32_t first, last;
    Starts starts;
  };
  // Both ends are inclusive. On the minus row, columns 0 to 4 are 44 down to 40 and columns 8 to
  // 11 are 39 down to 36. Columns 2 to 9 therefore keep the low start 40, while the last segment,
  // cut to 39 and 38, starts at 38.
  for (const Case& c : {
           Case{0, 11, {0, 40, 7, 5, -1, -1, 8, 36, 12}},
           Case{2, 9, {2, 40, 9, 5, -1, -1, 8, 38, 12}},
           Case{3, 3, {3, 41, 10}},
           Case{6, 8, {6, -1, -1, 8, 39, 12}},
       }) {
    const std::unique_ptr<SeqAnnot, FreeCompact> part(
        SeqAlignBoolSegCpy(compact.get(), c.first, c.last));
    ASSERT_NE(part, nullptr);
    const OwnedAnnot back(SeqAnnotBoolSegToDenseSeg(part.get()));
    EXPECT_EQ(starts_of(back.get()), c.starts) << c.first << " to " << c.last;
  }
  EXPECT_EQ(SeqAlignBoolSegCpy(compact.get(), 12, 20), nullptr);
}

TEST(BooleanSegments, AlignedStretchesBecomeALocation) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 10, 5, -1, 8, 15}, {5, 3, 4}));
  const Owned<SeqLoc, SeqLocFree> mix(SeqLocMixFromSeqAlign(align.get(), nullptr));
  ASSERT_EQ(mix->choice, SEQLOC_MIX);
  // The segment where b has a gap is left out: 5 + 4 = 9.
  EXPECT_EQ(SeqLocLen(mix.get()), 9);
  const OwnedAlign one(make_dense({"a", "b"}, {-1, 10, 5, 13}, {3, 3}));
  const Owned<SeqLoc, SeqLocFree> single(SeqLocMixFromSeqAlign(one.get(), nullptr));
  // A lone stretch is not wrapped in a mix; its start 5 is that of the first row.
  EXPECT_EQ(single->choice, SEQLOC_INT);
  EXPECT_EQ(SeqLocStart(single.get()), 5);
}

TEST(BooleanSegments, EverySequenceIsListedOnce) {
  const OwnedEntry a = make_sequence("lcl|a", "ACGT"), b = make_sequence("lcl|b", "ACGTACGT");
  const OwnedAlign aligns(
      SeqAlignLink(make_dense({"b", "a"}, {0, 0}, {4}), make_dense({"a", "missing"}, {0, 0}, {4})));
  ValNode* list = SeqLocListOfBioseqsFromSeqAlign(aligns.get());
  std::string text;
  for (ValNode& node : each(list)) {
    const Owned<SeqLoc, SeqLocFree> location(record_of<SeqLoc>(&node));
    text += location_text(location.get()) + " ";
  }
  // Frees the nodes alone, since the loop has already released each location.
  ValNodeFree(list);
  EXPECT_EQ(text, "lcl|b:1-8 lcl|a:1-4 ");
}

TEST(BooleanSegments, TheLastIntegerScoreCounts) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 10}, {5}));
  EXPECT_EQ(SeqAlignBestScore(align.get()), 0);
  align->score = make_score("score", 50, make_score("bit_score", 20));
  // The lower score wins because it comes last in the list.
  EXPECT_EQ(SeqAlignBestScore(align.get()), 20);
}

class CompactDump : public InTestDirectory {};

TEST_F(CompactDump, ShowsRowsAndSegments) {
  const OwnedAlign dense(make_dense({"a", "b"}, {0, 40, 5, -1}, {5, 12}));
  SeqAlign* compact = SeqAlignDenseSegToBoolSeg(dense.get());
  CompSeqAlignPrint(compact);
  CompSeqAlignFree(compact);
  // Each segment line ends with one digit per row, 0 where the row has a gap.
  EXPECT_EQ(read("LogFile"),
            "\n1 lcl|a \n2 lcl|b \n\n 0  40 \n  0 lg      5  1 1\n  1 lg     12  1 0\n\n");
}

}  // namespace
}  // namespace quorl

/*
 * Checks queries on alignments made of standard segments, in which each row is a location of its
 * own and rows may differ in length. The first test maps between residues and columns where a
 * protein faces its gene, the second asks what part a sequence plays within one segment, and the
 * third covers rows of a single residue. Segments and rows are numbered from 1, columns and
 * residues from 0.
 */
#include "align/index/standard_segments.h"

#include <gtest/gtest.h>

#include "tests/align/alignments.h"

namespace quorl {
namespace {

// The identifier is freed on return, so this relies on the location having its own copy. Both ends
// belong to the interval.
SeqLoc* interval(const char* name, int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  const Owned<SeqId, SeqIdFree> id(local_id_make(name));
  return SeqLocIntNew(from, to, strand, id.get());
}

TEST(StandardSegments, StretchEachRowToTheLongestOne) {
  // A protein and the bases that code for it.
  const OwnedAlign align(
      make_standard({{interval("protein", 10, 19), interval("gene", 100, 129)},
                     {interval("protein", 20, 24), interval("gene", 140, 154, STRAND_MINUS)}}));
  EXPECT_EQ(AlnMgr2GetNumStdSegs(align.get()), 2);
  EXPECT_EQ(AlnMgr2GetNthStdSeg(align.get(), 3), nullptr);
  // The longest row of the first segment, the gene with 30 bases. The 15 of the second segment are
  // not added.
  EXPECT_EQ(AlnMgr2GetAlnLengthStdSeg(align.get()), 30);
  EXPECT_EQ(AlnMgr2MapBioseqToSeqAlignStdSeg(align.get(), 1, 10), 0);
  // The ends of a row are mapped to the ends of the alignment: residue 19 is the last of ten and
  // gets column 29, not the 27 that three columns per residue would give.
  EXPECT_EQ(AlnMgr2MapBioseqToSeqAlignStdSeg(align.get(), 1, 19), 29);
  EXPECT_EQ(AlnMgr2MapSeqAlignToBioseqStdSeg(align.get(), 1, 29), 19);
  // The gene has as many bases as there are columns, so column 12 is simply 100 + 12.
  EXPECT_EQ(AlnMgr2MapSeqAlignToBioseqStdSeg(align.get(), 2, 12), 112);
  EXPECT_EQ(AlnMgr2MapSeqAlignToBioseqStdSeg(align.get(), 3, 12), kNone);

  const Owned<SeqId, SeqIdFree> gene(local_id_make("gene")), other(local_id_make("other"));
  EXPECT_EQ(AlignMgr2GetFirstNForStdSeg(align.get(), gene.get()), 2);
  EXPECT_EQ(AlignMgr2GetFirstNForStdSeg(align.get(), other.get()), kNone);
  EXPECT_TRUE(SeqIdMatch(AlnMgr2GetNthSeqIdPtrStdSeg(align.get(), 2).get(), gene.get()));
  EXPECT_EQ(AlnMgr2GetNthSeqIdPtrStdSeg(align.get(), 3), nullptr);
  const auto whole = AlnMgr2GetSeqRangeForSipInSAStdSeg(align.get(), gene.get());
  ASSERT_TRUE(whole);
  // Joins 100 to 129 and 140 to 154, and so includes the bases between them.
  EXPECT_EQ(whole->range, (Span{100, 154}));
  EXPECT_EQ(whole->strand, STRAND_UNKNOWN);  // they differ
  EXPECT_FALSE(AlnMgr2GetSeqRangeForSipInSAStdSeg(align.get(), other.get()));
}

TEST(StandardSegments, TellWhatASequenceHasBesideOthers) {
  const OwnedAlign align(make_standard(
      {{interval("a", 10, 19), interval("a", 40, 49, STRAND_MINUS), interval("b", 0, 9)}}));
  const StdSeg& segment = *AlnMgr2GetNthStdSeg(align.get(), 1);
  const Owned<SeqId, SeqIdFree> a(local_id_make("a")), b(local_id_make("b"));
  // Sequence a has two rows in this segment. The later one is reported by itself and not joined
  // with 10 to 19.
  const auto last = AlnMgr2GetSeqRangeForSipInStdSeg(segment, a.get());
  ASSERT_TRUE(last);
  EXPECT_EQ(last->range, (Span{40, 49}));
  EXPECT_EQ(last->strand, STRAND_MINUS);
  EXPECT_EQ(last->kind, SequenceInSegment::kAligned);

  SeqLoc* gap = new_record<SeqLoc>();
  gap->choice = SEQLOC_EMPTY;
  // An empty location names a sequence without residues. It gets a copy of the identifier, as b
  // frees its own.
  gap->data.pointer_value = SeqIdDup(b.get());
  const OwnedAlign alone(make_standard({{interval("a", 10, 19), gap}}));
  const StdSeg& with_gap = *AlnMgr2GetNthStdSeg(alone.get(), 1);
  // Only a has residues here, so it counts as alone, and b as a gap.
  EXPECT_EQ(AlnMgr2GetSeqRangeForSipInStdSeg(with_gap, a.get())->kind, SequenceInSegment::kAlone);
  EXPECT_EQ(AlnMgr2GetSeqRangeForSipInStdSeg(with_gap, b.get())->kind, SequenceInSegment::kGap);
}

// A row of one residue has no distance between its ends, and scaling by that distance would divide
// by zero. Both directions have to give the only place there is.
TEST(StandardSegments, OnePositionHasOneColumn) {
  const OwnedAlign align(make_standard({{interval("a", 7, 7), interval("b", 3, 3)}}));
  EXPECT_EQ(AlnMgr2MapBioseqToSeqAlignStdSeg(align.get(), 1, 7), 0);
  EXPECT_EQ(AlnMgr2MapSeqAlignToBioseqStdSeg(align.get(), 2, 0), 3);
}

}  // namespace
}  // namespace quorl

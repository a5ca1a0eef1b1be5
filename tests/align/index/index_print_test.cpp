/*
 * Checks the text forms of an indexed alignment: letters in blocks of a given width, a listing of
 * its segments, and a dump to a file. Each test builds a small alignment by hand and first shows
 * that nothing comes out before indexing. The fixture holds two sequences of ten letters for the
 * rows.
 */
#include "align/index/index_print.h"

#include <gtest/gtest.h>

#include "align/index/index_build.h"
#include "align/index/merged_index.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class PrintedIndex : public InTestDirectory {
 protected:
  const OwnedEntry first_ = make_sequence("lcl|first", "ACGTACGTAC");
  const OwnedEntry second_ = make_sequence("lcl|second", "TTTTGGGGCC");
};

TEST_F(PrintedIndex, ShowsLettersAndSegments) {
  // Row 2 is on the minus strand: its first segment covers letters 4 to 6, GGG, which read CCC;
  // two gaps follow, then TTT as AAA.
  const OwnedAlign align(
      make_dense({"first", "second"}, {2, 4, 5, -1, 7, 1}, {3, 2, 3}, {1, 2, 1, 2, 1, 2}));
  EXPECT_EQ(AlnMgr2PrintSeqAlign(align.get(), 60), "") << "not indexed";
  ASSERT_TRUE(AlnMgr2IndexSingleChildSeqAlign(align.get()));
  EXPECT_EQ(AlnMgr2PrintSeqAlign(align.get(), 6),
            "0 - 5\nlcl|first   GTACGT\nlcl|second  CCC--A\n\n\n"
            "6 - 7\nlcl|first   AC\nlcl|second  AA\n\n\n");
  // A width of 201 gives no text, though the alignment is indexed by now.
  EXPECT_EQ(AlnMgr2PrintSeqAlign(align.get(), 201), "");
  EXPECT_EQ(am_print_sa_index(align.get()),
            "Rows: 2\nSegments: 3\nAnchor: -1\nAlignment coordinates: 0 3 5 \n\n"
            "row 1\nnumsect: 3\n0 1 2 \nnumunsect: 0\n\nnuminsect: 0\n\n"
            "row 2\nnumsect: 2\n0 2 \nnumunsect: 1\n1 \nnuminsect: 0\n\n");
  // A damaged one that would take two gigabytes a row.
  const OwnedAlign endless(make_dense({"first", "second"}, {0, 0, 5, -1}, {5, 2'000'000'000}));
  ASSERT_TRUE(AlnMgr2IndexSingleChildSeqAlign(endless.get()));
  EXPECT_EQ(AlnMgr2PrintSeqAlign(endless.get(), 60), "");
}

TEST_F(PrintedIndex, IsDumpedWithWhatWasMerged) {
  const OwnedAlign aligns(make_dense({"first", "second"}, {0, 0}, {3}));
  aligns->next = make_dense({"first", "second"}, {5, 5}, {3});
  EXPECT_FALSE(AlnMgr2DumpIndexedAlnToFile(aligns.get(), "none.asn"));
  ASSERT_TRUE(AlnMgr2IndexSeqAlign(aligns.get()));
  ASSERT_TRUE(AlnMgr2DumpIndexedAlnToFile(aligns.get(), "dump.asn"));
  const std::string text = read("dump.asn");
  // The first place of each word counts, so the merged alignment must be written before the set.
  const size_t merged = text.find("denseg"), set = text.find("disc");
  ASSERT_NE(merged, text.npos) << text;
  ASSERT_NE(set, text.npos) << text;
  EXPECT_LT(merged, set);
  EXPECT_FALSE(AlnMgr2DumpIndexedAlnToFile(aligns.get(), "no/such/place.asn"));
}

}  // namespace
}  // namespace quorl

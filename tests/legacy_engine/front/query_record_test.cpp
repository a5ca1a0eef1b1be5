/*
 * Checks three small services around alignments: a query registered under a substitute name, the
 * residues of one row of an alignment, and a database title kept in an annotation. Missing things
 * give an empty result or null, and a row whose sequence cannot be found also posts a message.
 */
#include "legacy_engine/front/query_record.h"

#include <gtest/gtest.h>

#include "legacy_engine/results/aligned_residues.h"
#include "legacy_engine/results/database_title.h"
#include "tests/align/alignments.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(QueryRecord, GoesByAnotherNameWithTheSameResidues) {
  const OwnedEntry entry = make_sequence("lcl|given", "GATTACA");
  Bioseq* fake = QuorlMakeFakeBioseq(sequence_of(entry), nullptr);
  EXPECT_EQ(BioseqFind(parse_id("lcl|QUERY").get()), fake);
  EXPECT_EQ(QuorlGetSequenceFromBioseq(fake), "GATTACA");
  // Deleting the copy takes lcl|QUERY out of the lookup again and leaves the given sequence
  // readable.
  QuorlDeleteFakeBioseq(fake);
  EXPECT_EQ(BioseqFind(parse_id("lcl|QUERY").get()), nullptr);
  EXPECT_EQ(QuorlGetSequenceFromBioseq(sequence_of(entry)), "GATTACA");
  EXPECT_EQ(QuorlGetSequenceFromBioseq(nullptr), "");
}

TEST(AlignedResidues, AreThoseOfOneRow) {
  const OwnedEntry subject = make_sequence("lcl|s", "MKVLWAALLV", false);
  // Row s has 2-4, a gap of two, then 5-6: the letters VLW and AA, with the gap left out. No
  // sequence was made for row q.
  const OwnedAlign align(make_dense({"q", "s"}, {0, 2, 3, -1, 5, 5}, {3, 2, 2}));
  const auto* segments = static_cast<const DenseSeg*>(align->segs);
  int32_t start = -1;
  const std::vector<uint8_t> vlwaa = {19, 11, 20, 1, 1};
  EXPECT_EQ(GetSequenceWithDenseSeg(segments, false, &start), vlwaa);
  EXPECT_EQ(start, 2);
  const CollectedPosts posts;
  EXPECT_TRUE(GetSequenceWithDenseSeg(segments, true, &start).empty());
  EXPECT_EQ(posts.lines(), "Failed to retrieve sequence lcl|q\n");
}

TEST(DatabaseTitle, IsKeptWithTheAlignments) {
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
  EXPECT_EQ(QUORLGetDatabaseTitleFromSeqAnnot(annotation.get()), nullptr);
  QUORLAddQuorlDBTitleToSeqAnnot(annotation.get(), "all proteins");
  EXPECT_STREQ(QUORLGetDatabaseTitleFromSeqAnnot(annotation.get()), "all proteins");
}

}  // namespace
}  // namespace quorl

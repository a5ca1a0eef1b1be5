/*
 * Checks how hits found in letters, translated or not, become segments with positions on the
 * original sequences. Each case builds a search by hand with one hit, converts it in both orders
 * of the two sequences, and compares positions, strands and identifiers. Ends are exclusive in the
 * hit and inclusive in the segment.
 */
#include "legacy_engine/results/alignments.h"

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "seqaccess/locations/seqloc.h"
#include "tests/legacy_engine/hand_made_search.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;

TEST(Hsps, BecomeSegmentsThatCountInBases) {
  struct Case {
    uint8_t program;
    testing::Side query, subject;
    int16_t context;
    int32_t query_from, query_to, subject_from, subject_to;
    uint8_t query_strand, subject_strand;
  };
  // Letters 10 to 15 in frame 2 become 10 x 3 + 1 = 31 to 15 x 3 + 1 - 1 = 45. On the minus strand
  // positions count back from the length: frame -1 of 30 bases puts letters 0 to 3 at 21 to 29,
  // and frame -2 of 60 puts them at 50 to 58.
  const Case cases[] = {
      {kLegacyQuorlp, {3, 8}, {5, 10}, 0, 3, 7, 5, 9, STRAND_UNKNOWN, STRAND_UNKNOWN},
      {kLegacyQuorlx, {10, 15, 2}, {5, 10}, 1, 31, 45, 5, 9, STRAND_PLUS, STRAND_UNKNOWN},
      {kLegacyTquorln, {3, 6}, {0, 3, -1}, 0, 3, 5, 21, 29, STRAND_UNKNOWN, STRAND_MINUS},
      {kLegacyTquorlx, {0, 3, -2}, {1, 4, 3}, 4, 50, 58, 5, 13, STRAND_MINUS, STRAND_PLUS},
  };
  const auto subject_id = parse_id("lcl|subject");
  for (const Case& c : cases) {
    HandMadeSearch search(c.program);
    search.query_id.reset(parse_id("lcl|query").release());
    // Minus frames of the query are counted back from this length, and those of the subject from
    // the 30 below.
    for (QUORLContext& context : search.contexts) context.query->source_length = 60;
    search.subject_info = std::make_unique<QUORLSubjectInfo>();
    search.subject_info->length = 30;
    QUORL_HSP* hsp = search.add(70, c.query, c.subject, c.context);
    hsp->gap_info = std::make_unique<GapXEditBlock>();
    for (const bool reverse : {false, true}) {
      const Owned<StdSeg, StdSegFree> segment(
          QUORLHspToStdSeg(search, hsp, subject_id.get(), reverse));
      const SeqLoc* query = segment->loc;
      const SeqLoc* subject = query->next;
      // The reversed segment has the subject first; after the swap the same checks serve both
      // orders.
      if (reverse) std::swap(query, subject);
      EXPECT_EQ(SeqLocStart(query), c.query_from);
      EXPECT_EQ(SeqLocStop(query), c.query_to);
      EXPECT_EQ(SeqLocStrand(query), c.query_strand);
      EXPECT_EQ(SeqLocStart(subject), c.subject_from);
      EXPECT_EQ(SeqLocStop(subject), c.subject_to);
      EXPECT_EQ(SeqLocStrand(subject), c.subject_strand);
      EXPECT_TRUE(SeqIdMatch(SeqLocId(subject), subject_id.get()));
      EXPECT_TRUE(SeqIdMatch(reverse ? segment->ids : segment->ids->next, subject_id.get()));
    }
    // The hit must still own its gap information after both conversions.
    EXPECT_TRUE(hsp->gap_info);
  }
}

}  // namespace
}  // namespace quorl

/*
 * Exercises helpers that build, rank, merge and name alignments. Hand-made stretches, edit
 * scripts, scored records or range ends go into a helper, and the positions or scores that come
 * out are compared with values worked out by hand. Owned wrappers hold the records that are built,
 * while the chain of scored alignments is a raw pointer that each selecting call replaces with its
 * result. Looking up a sequence by name also takes a lock on it, so the last test gives its two
 * locks back before it ends.
 */
#include <gtest/gtest.h>

#include "legacy_engine/alignment_helpers/align_lists.h"
#include "legacy_engine/alignment_helpers/edit_scripts.h"
#include "legacy_engine/alignment_helpers/locations.h"
#include "legacy_engine/alignment_helpers/named_ends.h"
#include "legacy_engine/alignment_helpers/similarity_parameters.h"
#include "objects/alignment.h"
#include "objmgr/bioseq_lock.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedAligns = Owned<SeqAlign, SeqAlignSetFree>;

// The two rows are interleaved, so a record with numseg segments has 2 * numseg starts: first row,
// second row, first row and so on. A start of -1 marks a gap in that row.
std::vector<int32_t> starts_of(const SeqAlign* alignment) {
  const auto* dense = static_cast<const DenseSeg*>(alignment->segs);
  return {dense->starts, dense->starts + 2 * dense->numseg};
}

TEST(AlignmentHelpers, StretchesBecomeDenseSegments) {
  const OwnedLocation plus(interval("lcl|a", 100, 199));
  const OwnedLocation minus(interval("lcl|b", 10, 59, STRAND_MINUS));
  // Offsets count from the start of the plus interval but back from the end of the minus one: 5-9
  // begins at 100 + 5 = 105, while 0-4 has its lowest base at 59 - 4 = 55. Letters skipped between
  // stretches become gap segments. First-row offsets 10 and 11 give 110 against -1, and second-row
  // offsets 7 to 9 give -1 against 59 - 9 = 50.
  const AlignedStretch stretches[] = {{5, 9, 0, 4}, {12, 13, 5, 6}, {14, 14, 10, 10}};
  const OwnedAligns aligned(make_align(stretches, 2.5, plus.get(), minus.get()));
  EXPECT_EQ(starts_of(aligned.get()),
            (std::vector<int32_t>{105, 55, 110, -1, 112, 53, -1, 50, 114, 49}));
  double score = 0;
  EXPECT_TRUE(get_align_score(aligned.get(), &score));
  EXPECT_EQ(score, 2.5);

  // With the last argument false, gaps at both ends are cut off, and the pairs begin at 100 + 3 =
  // 103 and 59 - 1 = 58. With true, the same script keeps its end gaps as segments of their own. A
  // script with nothing but a gap has no pairs left to record, so it yields null and a message.
  const GapXEditScript script[] = {{kFirstOnly, 3}, {kPairs, 2}, {kSecondOnly, 1}};
  const OwnedAligns trimmed(ConvertEditScript(script, plus.get(), minus.get(), 0, 0, false));
  EXPECT_EQ(starts_of(trimmed.get()), (std::vector<int32_t>{103, 58}));
  const OwnedAligns whole(ConvertEditScript(script, plus.get(), minus.get(), 0, 0, true));
  EXPECT_EQ(starts_of(whole.get()), (std::vector<int32_t>{100, -1, 103, 58, -1, 57}));
  const CollectedPosts posts;
  EXPECT_FALSE(ConvertEditScript({script, 1}, plus.get(), minus.get(), 0, 0, false));
  EXPECT_EQ(posts.lines(), "Only contains gaps\n");
}

TEST(AlignmentHelpers, TheBestAlignmentsAreKept) {
  SeqAlign* chain = nullptr;
  for (const double value : {1.0, 7.0, 3.0, 5.0}) {
    SeqAlign* alignment = SeqAlignNew();
    alignment->score = ScoreNew();
    alignment->score->choice = SCORE_REAL;
    alignment->score->value.real_value = value;
    chain = link_align(alignment, chain);
  }
  // The chain is captured by reference because its head changes with each selection; a copy would
  // still point at the old head.
  const auto scores = [&chain] {
    std::vector<double> values;
    for (const SeqAlign& alignment : each(chain)) {
      values.push_back(alignment.score->value.real_value);
    }
    return values;
  };
  chain = get_top_K_alignment(chain, 3, 0);
  EXPECT_EQ(scores(), (std::vector<double>{7, 5, 3}));
  // The last argument is a bound on the score. With 4, the alignment scoring 3 goes although three
  // places are allowed; with 8, none qualifies and the result is null.
  chain = get_top_K_alignment(chain, 3, 4);
  EXPECT_EQ(scores(), (std::vector<double>{7, 5}));
  EXPECT_FALSE(get_top_K_alignment(chain, 3, 8));
}

TEST(AlignmentHelpers, EndsThatOverlapAreMerged) {
  // Entries end up ordered by name and then by start, whatever the order of loading: a 10-20, a
  // 30-40, b 50-60.
  SimEndsList list;
  LoadNewEnds({30, 40, STRAND_PLUS, "a", 1, 5}, false, &list);
  LoadNewEnds({10, 20, STRAND_PLUS, "a", 2, 4}, false, &list);
  LoadNewEnds({50, 60, STRAND_PLUS, "b", 1, 3}, false, &list);
  EXPECT_EQ(list[0].from, 10);
  EXPECT_EQ(list[2].from, 50);
  // 35-45 overlaps 30-40 and widens it to 30-45; 44-48 then reaches it only through that wider end
  // and makes it 30-48, with two merges counted. Each score keeps the larger value, 9 over 1 and 5
  // over 0. The range 15-16 lies inside 10-20 but is on the other strand, so it stays separate and
  // the list grows to four.
  merge_two_list({{35, 45, STRAND_PLUS, "a", 9, 0},
                  {44, 48, STRAND_PLUS, "a", 0, 0},
                  {15, 16, STRAND_MINUS, "a", 0, 0}},
                 &list);
  ASSERT_EQ(list.size(), 4u);
  EXPECT_EQ(list[1].strand, STRAND_MINUS);
  EXPECT_EQ(list[2].to, 48);
  EXPECT_EQ(list[2].first_score, 9);
  EXPECT_EQ(list[2].second_score, 5);
  EXPECT_EQ(list[2].merged, 2);
}

TEST(AlignmentHelpers, SimilarityParametersStandInTenths) {
  SimPam parameters;
  EXPECT_TRUE(DefaultSimPam(&parameters));
  EXPECT_EQ(parameters.values, (std::array{0, 1, 30, 2, -10, 30, 5, 8}));
  EXPECT_FALSE(DefaultSimPam(nullptr));
  EXPECT_FALSE(DefaultPSimPam(nullptr));
}

TEST(AlignmentHelpers, StretchesAreNamedInShort) {
  const OwnedEntry local = make_sequence("lcl|mine", "ACGTNACGT");
  const OwnedEntry named = make_sequence("vq|AB000001.1|", "MKVLA", false);
  // The extension is dropped to find the sequence. The ends are counted from one and may be given
  // in falling order, so 8 and 2 become positions 1 to 7.
  OwnedLocation found(prepare_align_data("mine.seq|8|2|-"));
  ASSERT_TRUE(found);
  EXPECT_EQ(SeqLocStart(found.get()), 1);
  EXPECT_EQ(SeqLocStop(found.get()), 7);
  // Positions 1 to 7 are CGTNACG, which reads the same on both strands apart from the N; that N
  // comes out as A.
  EXPECT_EQ(make_sim_seq(found.get(), true), "CGTAACG");
  found.reset(prepare_align_data("AB000001"));
  ASSERT_TRUE(found);
  EXPECT_EQ(SeqLocStop(found.get()), 4);
  // Starts as true so that the change to false for a protein can be seen. The check also alters
  // the location itself, setting its strand from both to plus.
  bool is_nucleotide = true;
  EXPECT_EQ(SeqLocStrand(found.get()), STRAND_BOTH);
  EXPECT_FALSE(check_strand_mol(found.get(), &is_nucleotide));
  EXPECT_FALSE(is_nucleotide);
  EXPECT_EQ(SeqLocStrand(found.get()), STRAND_PLUS);
  EXPECT_FALSE(prepare_align_data("absent"));
  const OwnedId local_id = parse_id("lcl|mine");
  EXPECT_FALSE(
      Change_Loc_Strand(OwnedLocation(whole_location(local_id.get())).get(), STRAND_MINUS));
  EXPECT_TRUE(BioseqUnlockById(local_id.get()));  // found sequences stay locked
  EXPECT_TRUE(BioseqUnlockById(parse_id("vq|AB000001.1|").get()));
}

}  // namespace
}  // namespace quorl

/*
 * Checks how scores are read off an alignment and how its offsets are shifted. The first test
 * hangs named scores on the segments, then on the alignment, and reads them back as four numbers.
 * The second adds the start of each part's location to the offsets of dense and standard segments.
 */
#include "seqaccess/records/align_scores.h"

#include <gtest/gtest.h>

#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

Score* real_score(const char* name, double value, Score* next = nullptr) {
  Score* score = make_score(name, 0, next);
  score->choice = SCORE_REAL;
  score->value.real_value = value;
  return score;
}

TEST(AlignmentScores, AreTheBestOfTheirNames) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {5}));
  int32_t score, number;
  double bits, evalue;
  EXPECT_FALSE(GetScoreAndEvalue(align.get(), &score, &bits, &evalue, &number));
  static_cast<DenseSeg*>(align->segs)->scores =
      make_score("score", 40,
                 real_score("e_value", 1e-9, make_score("Score", 50, real_score("sum_e", 1e-10))));
  EXPECT_TRUE(GetScoreAndEvalue(align.get(), &score, &bits, &evalue, &number));
  // Names match in either case and the best value wins: 50 over 40, 1e-10 over 1e-9. Without a bit
  // score the score stands in as 50.0, and without a count the number is 1.
  EXPECT_EQ(std::tuple(score, bits, evalue, number), std::tuple(50, 50.0, 1e-10, 1));
  // Those of the alignment itself decide alone.
  align->score = make_score("sum_n", 3, real_score("bit_score", 20.5, make_score("score", 30)));
  EXPECT_FALSE(GetScoreAndEvalue(align.get(), &score, &bits, &evalue, &number)) << "no e-value";
  align->score->next->next->next = real_score("e_value", 0.1);
  EXPECT_TRUE(GetScoreAndEvalue(align.get(), &score, &bits, &evalue, &number));
  EXPECT_EQ(std::tuple(score, bits, evalue, number), std::tuple(30, 20.5, 0.1, 3));
}

// Alignments of parts are moved to where the parts lie in their sequences.
TEST(AlignmentOffsets, CountFromTheWholeSequences) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(100, 'A')),
                   b = make_sequence("lcl|b", std::string(100, 'A'));
  const OwnedAlign align(make_dense({"a", "b"}, {0, 5, -1, 8, 3, 9}, {3, 1, 4}));
  align->next = make_standard(
      {{interval("lcl|a", 1, 3), interval("lcl|b", 2, 4)}, {interval("lcl|a", 4, 4)}});
  const OwnedLocation query(interval("lcl|a", 10, 49)),
      subject(interval("lcl|b", 20, 59, STRAND_MINUS));
  AdjustOffSetsInSeqAlign(align.get(), query.get(), subject.get());
  const int32_t* starts = static_cast<DenseSeg*>(align->segs)->starts;
  // Starts alternate between the two rows: a's gain 10, b's gain 20 even though its location is on
  // the minus strand, and the -1 of a gap stays.
  EXPECT_EQ(std::vector(starts, starts + 6), (std::vector{10, 25, -1, 28, 13, 29}));
  const auto* segment = static_cast<StdSeg*>(align->next->segs);
  EXPECT_EQ(SeqLocStart(segment->loc), 11);
  EXPECT_EQ(SeqLocStop(segment->loc->next), 24);
  EXPECT_EQ(SeqLocStop(segment->next->loc), 14);
}

}  // namespace
}  // namespace quorl

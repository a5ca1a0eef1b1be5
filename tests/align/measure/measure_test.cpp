/*
 * Checks the functions that measure, filter, sort and merge pairwise alignments. Apart from
 * TurnedPairs, the tests build small dense alignments with make_dense, whose starts go segment by
 * segment with one entry for each row and -1 for a gap, and compare the results with numbers
 * worked out by hand. The PairMeasures fixture keeps two sequences loaded beside an alignment that
 * names them, and calls with null sequences have to measure the same. TurnedPairs takes random
 * tables instead and demands equal numbers from one alignment written in four ways.
 */
#include <gtest/gtest.h>

#include "align/index/sub_align.h"
#include "align/measure/diagonal_chain.h"
#include "align/measure/identity.h"
#include "align/measure/pair_merge.h"
#include "align/measure/selection.h"
#include "align/measure/sorting.h"
#include "align/measure/summary.h"
#include "align/measure/windows.h"
#include "tests/align/random_alignments.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

std::vector<int32_t> first_starts(const SeqAlign* aligns) {
  std::vector<int32_t> starts;
  // The cast holds only for dense segments, so the lists given here have to consist of those.
  for (const SeqAlign& align : each(aligns)) {
    starts.push_back(static_cast<const DenseSeg*>(align.segs)->starts[0]);
  }
  return starts;
}

class PairMeasures : public ::testing::Test {
 protected:
  // 10 aligned columns, 3 against a gap, 5 aligned; the subject runs backwards: ACGTACGTAC CGTAR.
  const OwnedEntry query_ = make_sequence("lcl|q", "ACGTACGTACTTTCGTAG");
  const OwnedEntry subject_ = make_sequence("lcl|s", "YTACGGTACGTACGA");
  // Query 0-9 faces subject 14 down to 5, query 10-12 faces a gap, and query 13-17 faces subject 4
  // down to 0. On the minus strand a start is still the lowest position of its segment, so the
  // subject's starts fall from 5 to 0 as the columns go on.
  const OwnedAlign pair_{
      make_dense({"q", "s"}, {0, 5, 10, -1, 13, 0}, {10, 3, 5}, {1, 2, 1, 2, 1, 2})};
};

TEST_F(PairMeasures, NeedTwoRows) {
  const OwnedAlign row(make_dense({"q"}, {0, 5}, {5, 5}));
  Bioseq *query = sequence_of(query_), *subject = sequence_of(subject_);
  EXPECT_EQ(SeqAlignSimpleStats(row.get(), query, subject).align_len, 0);
  EXPECT_TRUE(SeqAlignGapList(row.get()).empty());
  EXPECT_FALSE(SeqAlignLongestSegment(row.get()));
  EXPECT_EQ(SeqAlignWindowStats(row.get(), query, subject, 3, false).align_len, 0);
  EXPECT_TRUE(SeqAlignWindowScore(row.get(), query, subject, {.window = 3}).scores.empty());
}

TEST_F(PairMeasures, RefuseColumnsThatNoSequenceFills) {
  // The second segment claims 2'000'000'000 columns from query position 5 on, while the query has
  // 18 letters.
  const OwnedAlign damaged(make_dense({"q", "s"}, {0, 0, 5, -1}, {5, 2'000'000'000}));
  Bioseq *query = sequence_of(query_), *subject = sequence_of(subject_);
  EXPECT_EQ(SeqAlignSimpleStats(damaged.get(), query, subject).mismatches, 0);
  EXPECT_EQ(SeqAlignWindowStats(damaged.get(), query, subject, 3, false).align_len, 0);
  EXPECT_TRUE(SeqAlignWindowScore(damaged.get(), query, subject, {.window = 3}).scores.empty());
  EXPECT_EQ(AlnMgr2ComputeScoreForSeqAlign(damaged.get()), kNone);
  // Two lengths of INT32_MAX add up to -2 if a 32-bit sum wraps around, so a positive gap length
  // tells that the total didn't.
  const OwnedAlign set = set_of({make_dense({"q", "s"}, {-1, -1}, {INT32_MAX}),
                                 make_dense({"q", "s"}, {-1, -1}, {INT32_MAX})});
  EXPECT_GT(SeqAlignSimpleStats(set.get(), query, subject).gap_len, 0);
}

TEST_F(PairMeasures, CountIdentities) {
  const IdentityCounts counts =
      SeqAlignSimpleStats(pair_.get(), sequence_of(query_), sequence_of(subject_));
  EXPECT_EQ(counts.align_len, 18);
  EXPECT_EQ(counts.gap_len, 3);
  // The subject reads TCGTACGTAC CGTAR.
  EXPECT_EQ(counts.matches, 13);
  // A against T in column 0 and G against R in column 17. The partial match counts as a mismatch
  // too, so 13 + 2 + 3 gives the 18 columns.
  EXPECT_EQ(counts.mismatches, 2);
  EXPECT_EQ(counts.partials, 1);  // G and R share a base, A and T don't
  EXPECT_NEAR(counts.percent_ungapped(), 86.67, 0.01);
  EXPECT_NEAR(counts.percent_gapped(), 72.22, 0.01);
  EXPECT_EQ(SeqAlignListGapList(pair_.get()), std::vector<int32_t>{3});
  EXPECT_EQ(SeqAlignSimpleStats(pair_.get(), nullptr, nullptr).align_len, 18);
}

TEST_F(PairMeasures, SlideWindows) {
  const WindowStats stats =
      SeqAlignWindowStats(pair_.get(), sequence_of(query_), sequence_of(subject_), 5, false);
  EXPECT_EQ(stats.window, 5);
  EXPECT_EQ(stats.gaps.max, 3);
  EXPECT_EQ(stats.identities.max, 5);
  // The window at column 8, for example, has two matches and then the whole gap of three columns.
  EXPECT_EQ(stats.identities.min, 2);
  EXPECT_EQ(stats.gap_segments, 1);

  const DisplayMatrix matrix = DNAScoringMatrix(-3, 1);
  // An ambiguous letter scores the mean over its bases: R is A or G, so against A it gets (1 - 3)
  // / 2 = -1, and N against A gets (1 - 3 x 3) / 4 = -2. R and Y share no base.
  EXPECT_EQ(matrix['A']['R'], -1);
  EXPECT_EQ(matrix['R']['Y'], -3);
  EXPECT_EQ(matrix['N']['A'], -2);
  // In the window at 6, columns 6-9 match for 4, the gap costs 5 + 3 x 2, and columns 13 and 14
  // add 2. The window at 3 ends within the gap, which costs nothing there, so its 7 matches
  // remain.
  const WindowScores scores = SeqAlignWindowScore(
      pair_.get(), nullptr, nullptr,
      {.window = 9, .step = 3, .matrix = &matrix, .gap_open = 5, .gap_extend = 2});
  // Windows at 0, 3, 6 and 9; gaps at their ends are free.
  EXPECT_EQ(scores.scores, (std::vector<double>{-3 + 8, 7, 4 - 5 - 6 + 2, 1 - 5 - 6 + 4 - 1}));
  EXPECT_EQ(scores.best_run, 9);
  EXPECT_EQ(scores.best_run_start, 1);
  // Nucleotides come with that matrix.
  EXPECT_EQ(SeqAlignWindowScore(pair_.get(), sequence_of(query_), sequence_of(subject_),
                                {.window = 9, .step = 3, .gap_open = 5, .gap_extend = 2})
                .scores,
            scores.scores);
}

TEST_F(PairMeasures, TellHowMuchCouldBeAligned) {
  // Laid over each other backwards, position x faces 14 - x.
  EXPECT_EQ(SeqAlignOverlapLen(pair_.get(), sequence_of(query_), sequence_of(subject_)), 15);
  // Subject 0-11 faces query 3-14, and query 5-17 cuts that down to 5-14, which is 10 positions.
  EXPECT_EQ(overlap_length(pair_.get(), {5, 17}, {0, 11}), 10);
  const SalpStatsResults results =
      SeqAlignStats(pair_.get(), {.count_mismatches = true, .gap_list = true}, nullptr, nullptr);
  EXPECT_EQ(results.identity.matches, 13);
  EXPECT_EQ(results.query.stop, 17);
  EXPECT_TRUE(results.reverse);
}

// The rows the other way round, both read from their other end, or without the optional `dim`.
TEST(TurnedPairs, MeasureTheSame) {
  std::mt19937 random(3);
  testing::RandomSequences sequences;
  // align_of names its rows row1 and row2, so the sequences need these names. Rows start between
  // 2000 and 2100 and move at most 6 x (10 + 5) = 90 positions either way, which 4000 letters can
  // hold.
  const OwnedEntry a = make_sequence("lcl|row1", sequences.dna(4000)),
                   b = make_sequence("lcl|row2", sequences.dna(4000));
  Bioseq *const query = sequence_of(a), *const subject = sequence_of(b);
  for (int round = 0; round < 100; ++round) {
    const SegmentTable table = random_table(random, 2, 1 + up_to(random, 5));
    std::vector<std::vector<int32_t>> measured;
    for (const auto& [swapped, turned] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}}) {
      SegmentTable written = table;
      if (swapped) written.swap_rows(0, 1);
      if (turned) written.reverse();
      const OwnedAlign align(align_of(written));
      auto* dense = static_cast<DenseSeg*>(align->segs);
      // align_of names the rows in order again, so the names are swapped as well: each sequence
      // keeps its residues and only changes its row.
      if (swapped) std::swap(dense->ids->data, dense->ids->next->data);
      if (turned) align->dim = dense->dim = 0;
      const SalpStatsResults stats = SeqAlignStats(
          align.get(), {.count_mismatches = true, .longest_identity = true}, query, subject);
      const WindowStats windows = SeqAlignWindowStats(align.get(), query, subject, 5, false);
      measured.push_back({stats.query.start, stats.query.stop, stats.subject.start,
                          stats.subject.stop, stats.identity.matches, stats.identity.mismatches,
                          stats.identity.gap_len, stats.longest_identity, stats.reverse,
                          windows.identical, windows.mismatches.max, windows.gaps.max});
    }
    for (const auto& values : measured) EXPECT_EQ(values, measured[0]);
  }
}

TEST(Selections, KeepWhatSharesNoResidue) {
  SeqAlign* rejected = nullptr;
  const auto pair = [](int32_t a, int32_t b, int32_t length, uint8_t strand = 1) {
    return make_dense({"q", "s"}, {a, b}, {length}, {1, strand});
  };
  OwnedAlign list =
      list_of({pair(100, 100, 30), pair(0, 0, 50), pair(49, 60, 20), pair(200, 200, 10, 2)});
  // The list is given away and comes back as two, which each need an owner. The pair at 49 shares
  // query position 49 with the one at 0; the pair at 200 shares nothing, but its subject is on the
  // other strand.
  const OwnedAlign kept(SeqAlignNonOverlap(list.release(), nullptr, nullptr, &rejected, 1));
  EXPECT_EQ(first_starts(kept.get()), (std::vector<int32_t>{0, 100}));
  const OwnedAlign others(rejected);
  EXPECT_EQ(first_starts(others.get()), (std::vector<int32_t>{49, 200}));
  list = list_of({pair(0, 0, 50), pair(100, 100, 30), pair(200, 200, 10, 2), pair(49, 60, 20)});
  const OwnedAlign more(SeqAlignNonRedundant(list.release(), nullptr, nullptr, nullptr));
  EXPECT_EQ(first_starts(more.get()), (std::vector<int32_t>{0, 100, 200}));
}

TEST(Selections, SortByAnyOrder) {
  const auto pair = [](int32_t start) { return make_dense({"q", "s"}, {start, 0}, {5}); };
  OwnedAlign list = list_of({pair(20), pair(30), pair(10)});
  // A negative result puts the first argument in front: starts 30 and 20 give 20 - 30 = -10, so
  // the greater start leads.
  const auto last_first = [](const SeqAlign* a, const SeqAlign* b) {
    return SeqAlignStart(b, 0) - SeqAlignStart(a, 0);
  };
  list.reset(SeqAlignSort(list.release(), last_first));
  EXPECT_EQ(first_starts(list.get()), (std::vector<int32_t>{30, 20, 10}));
  EXPECT_EQ(SeqAlignSort(nullptr, last_first), nullptr);
}

TEST(Selections, ChainDiagonalsInOneOrder) {
  const auto scored = [](int32_t a, int32_t b, int32_t length, int32_t score) {
    SeqAlign* align = make_dense({"q", "s"}, {a, b}, {length});
    align->score = make_score("score", score);
    return align;
  };
  // The third lies on the wrong side of the first on one sequence; the fourth repeats the first.
  const OwnedAlign list =
      list_of({scored(100, 100, 50, 90), scored(200, 210, 40, 80), scored(300, 60, 30, 70),
               scored(101, 101, 48, 60), scored(10, 10, 40, 0)});
  const Owned<SeqId, SeqIdFree> id(local_id_make("s"));
  EXPECT_EQ(FilterDenseSegAlign(list.get(), id.get()), nullptr);  // it isn't loaded
  const OwnedEntry subject = make_sequence("lcl|s", std::string(400, 'A'));
  const OwnedAlign chain(FilterDenseSegAlign(list.get(), id.get()));
  ASSERT_NE(chain, nullptr);
  std::vector<int32_t> starts;
  for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(chain->segs))) {
    starts.push_back(diagonal.starts[0]);
  }
  // Only the choice of diagonals is tested, not their order in the chain. The one at 10 stays in
  // spite of its score of 0.
  std::ranges::sort(starts);
  EXPECT_EQ(starts, (std::vector<int32_t>{10, 100, 200}));
}

TEST(PairMerge, GoesOnWithTheLongerEnd) {
  for (const uint8_t strand : {1, 2}) {
    const auto pair = [strand](int32_t from, int32_t to) {
      // On the minus strand query position x faces 999 - x in each of these pieces, so they lie on
      // one diagonal: 150 faces 849 in both first and second.
      const int32_t other = strand == 2 ? 999 - to : from;
      return make_dense({"q", "s"}, {from, other}, {to - from + 1}, {1, strand});
    };
    const OwnedAlign first(pair(100, 199)), second(pair(150, 299)), inner(pair(120, 130));
    ASSERT_TRUE(merge_two_align(first.get(), second.get(), {0, 1000}, 0));
    ASSERT_TRUE(merge_two_align(first.get(), inner.get(), {0, 1000}, 1));
    const OwnedAlign whole(pair(100, 299));
    EXPECT_EQ(columns_of(first.get()), columns_of(whole.get()));
    // Off that diagonal: query 150 faces 160 instead of 150 on the plus strand, and 259 instead of
    // 849 on the minus strand.
    const OwnedAlign elsewhere(make_dense({"q", "s"}, {150, 160}, {100}, {1, strand}));
    EXPECT_FALSE(merge_two_align(first.get(), elsewhere.get(), {0, 1000}, 0));
  }
}

TEST(Scores, AreCompletedFromTheRawOne) {
  const OwnedAlign align(make_dense({"q", "s"}, {0, 0}, {5}));
  align->score = make_score("score", 10);
  SeqAlignScoreFix(align.get(), 99, 1e6, 1);
  const AlignScores scores = SeqAlignScoreRead(align.get());
  EXPECT_NEAR(scores.bit_score, 20.257, 0.001);
  // The e-value fits the bit score above: 1e6 x 2^-20.257 is about 0.798.
  EXPECT_NEAR(scores.evalue, 0.798, 0.001);
}

}  // namespace
}  // namespace quorl

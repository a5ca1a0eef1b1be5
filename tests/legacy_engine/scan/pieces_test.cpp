/*
 * Checks how the HSPs of a long subject, which is searched in overlapping pieces, become one list.
 * Each test adds HSPs to the search as if a piece had just been searched, and next_piece moves
 * them into collected. What the overlap shows twice must be kept once, and what the end of a piece
 * cuts must be joined. The last two tests cover the limit on the number of HSPs and the removal of
 * weak ones before the merge.
 */
#include "legacy_engine/scan/pieces.h"

#include <gtest/gtest.h>

#include "tests/legacy_engine/hand_made_search.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;
using testing::Side;

constexpr int32_t kSecond = kPieceLength - kPieceOverlap;  // where the second piece begins

// What a search finds in a subject of two pieces, as places in the subject.
class Pieces : public ::testing::Test {
 protected:
  // Call this once, at the start of a test. The collected list uses the HSP pool of the search and
  // so belongs to this search only.
  void search_with(uint8_t program) {
    search = std::make_unique<HandMadeSearch>(program);
    collected = std::make_unique<QUORL_HitList>(&search->hsp_pool);
  }
  void next_piece(int32_t offset) {
    search->subject.offset = offset;
    // The merge empties the list of the search, which makes it ready for the next piece. Sorting
    // then lets the tests expect scores in descending order.
    QUORLMergeHitLists(*search, collected.get(), search->hit_list.get(), offset);
    EXPECT_TRUE(search->hsps().empty());
    sort_by_score(&collected->hsp_array);
  }
  std::vector<int32_t> scores() const {
    std::vector<int32_t> scores;
    for (const QUORL_HSP* hsp : collected->hsp_array) scores.push_back(hsp->score);
    return scores;
  }

  // The search is declared first and so destroyed last, as collected still refers to its pool.
  std::unique_ptr<HandMadeSearch> search;
  std::unique_ptr<QUORL_HitList> collected;
};
using Scores = std::vector<int32_t>;

TEST_F(Pieces, AnHspInTheOverlapIsKeptOnce) {
  search_with(kLegacyTquorln);
  search->parameters.gapped = true;
  search->add(90, {10, 50}, {kSecond + 20, kSecond + 60, 1});
  search->add(80, {10, 50}, {kSecond + 20, kSecond + 60, 2});
  search->add(70, {200, 230}, {kSecond - 10, kSecond + 20, 1});
  search->add(60, {10, 50}, {100, 140, 1});
  next_piece(0);
  search->add(90, {10, 50}, {kSecond + 20, kSecond + 60, 1});  // the same
  // This one overlaps the 70, but their diagonals are 15 apart, so both stay. Of the eight HSPs
  // only the second 90 and the contained 80 go.
  search->add(85, {195, 235}, {kSecond, kSecond + 40, 1});
  search->add(95, {5, 60}, {kSecond + 15, kSecond + 70, 2});   // the second contains it
  search->add(50, {20, 30}, {kSecond + 30, kSecond + 40, 3});  // another frame
  next_piece(kSecond);
  EXPECT_EQ(scores(), (Scores{95, 90, 85, 70, 60, 50}));
}

// Without gaps, both parts together have the score of the whole.
TEST_F(Pieces, AnHspThatIsCutByTheEndOfAPieceIsJoined) {
  search_with(kLegacyTquorln);
  std::vector<uint8_t> query(400, 1), piece(400, 1);
  for (const size_t i : {160, 190, 230}) query[i] = 2;  // three mismatches, one in the overlap
  search->contexts[0].query->sequence = query.data();
  search->subject.sequence = piece.data();  // the second one

  const int32_t start = kSecond - 150;  // in the subject, of the letter 0 of the query
  const auto add = [&](int32_t from, int32_t to, int32_t mismatches) {
    // A match scores 5, and a mismatch takes away 9, so that it counts -4.
    QUORL_HSP* hsp =
        search->add(5 * (to - from) - 9 * mismatches, {from, to}, {start + from, start + to, 1});
    hsp->num_ident = to - from - mismatches;
  };
  // Each part has 200 letters and scores 5 * 200 - 27 = 973. Letters 150 to 249 are in both, with
  // all three mismatches, and are worth 500 - 27 = 473. The whole thus has 973 + 973 - 473 = 1473.
  add(50, 250, 3);
  next_piece(0);
  add(150, 350, 3);
  next_piece(kSecond);
  ASSERT_EQ(scores(), (Scores{5 * 300 - 9 * 3}));
  const QUORL_HSP& whole = *collected->hsp_array[0];
  EXPECT_EQ(whole.num_ident, 297);
  EXPECT_EQ(whole.query.offset, 50);
  EXPECT_EQ(whole.query.end, 350);
  EXPECT_EQ(whole.subject.length, 300);
}

// The alignment goes on with the gaps that the second piece has.
TEST_F(Pieces, GreedyAlignmentsAreSpliced) {
  search_with(kLegacyQuorln);
  search->parameters.gapped = true;
  // There is no parameter block behind this pointer. It is merely not null, which marks the search
  // as greedy, and its deleter does nothing. The merge must not read through it.
  search->parameters.greedy_params = std::shared_ptr<QgreedyParameterBlk>(
      reinterpret_cast<QgreedyParameterBlk*>(this), [](QgreedyParameterBlk*) {});
  const auto add = [&](int32_t query, int32_t subject, std::vector<GapXEditScript> script) {
    int32_t query_end = query, subject_end = subject;
    for (const auto& [kind, count] : script) {
      // Pairs move both ends, and a gap moves only the end of the sequence that has letters there.
      if (kind != kSecondOnly) query_end += count;
      if (kind != kFirstOnly) subject_end += count;
    }
    QUORL_HSP* hsp = search->add(100, {query, query_end, 1}, {subject, subject_end, 1});
    hsp->gap_info = std::make_unique<GapXEditBlock>();
    hsp->gap_info->start1 = query;
    hsp->gap_info->start2 = subject;
    hsp->gap_info->script = std::move(script);
  };
  add(0, kSecond - 60, {{kPairs, 50}, {kFirstOnly, 2}, {kPairs, 110}});
  next_piece(0);
  // The first alignment passes query 62 at kSecond, ten pairs behind its gap, so the second starts
  // right on it. The ten pairs and the 80 of the second make the 90 expected below.
  add(62, kSecond, {{kPairs, 80}, {kSecondOnly, 3}, {kPairs, 200}});
  next_piece(kSecond);
  ASSERT_EQ(collected->hspcnt(), 1);
  const QUORL_HSP& whole = *collected->hsp_array[0];
  EXPECT_EQ(whole.gap_info->script,
            (std::vector<GapXEditScript>{
                {kPairs, 50}, {kFirstOnly, 2}, {kPairs, 90}, {kSecondOnly, 3}, {kPairs, 200}}));
  EXPECT_EQ(whole.query.end, 342);
  EXPECT_EQ(whole.subject.end, kSecond + 283);
}

TEST_F(Pieces, TheBestHspsOfAllFramesStay) {
  search_with(kLegacyTquorln);
  // The limit holds for both frames together: 50 and 40 go, although 70 is the only one left of
  // frame 2.
  search->parameters.hsp_num_max = 3;
  for (const int32_t score : {50, 80, 60}) search->add(score, {0, 9}, {score, score + 9, 1});
  next_piece(0);
  for (const int32_t score : {70, 40}) search->add(score, {0, 9}, {score, score + 9, 2});
  next_piece(0);
  EXPECT_EQ(scores(), (Scores{80, 70, 60}));
}

TEST_F(Pieces, WeakHspsOfAPieceGoUnlessTheyMayContinueOthers) {
  search_with(kLegacyTquorln);
  // The e-value is 1e10 * exp(-0.3 * score).
  search->add(70, {0, 9}, {200, 209, 1});  // 7.6
  search->add(63, {0, 9}, {200, 209, 1});  // 62, which others may support
  search->add(60, {0, 9}, {200, 209, 1});  // 152
  // Weaker than all others, it stays because it lies near the beginning of the piece, where it may
  // continue an HSP of the piece before. The 60 lies too far in for that.
  search->add(30, {0, 9}, {100, 109, 1});
  // The offsets must be those of the whole subject before the weak HSPs are removed, since that
  // step is told where the piece begins. The merge afterwards gets 0, as nothing is left to shift.
  AdjustOffsetsInQUORLHitList(search->hit_list.get(), kSecond);
  QuorlReapPartialHitlistByEvalue(search.get(), kSecond);
  next_piece(0);
  EXPECT_EQ(scores(), (Scores{70, 63, 30}));
  EXPECT_EQ(collected->hsp_array[0]->subject.end, kSecond + 209);
}

}  // namespace
}  // namespace quorl

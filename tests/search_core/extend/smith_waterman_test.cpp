/*
 * Holds the Smith-Waterman code against an exhaustive scorer on random proteins. Each round first
 * asks for the best score alone, then passes the HSP found to the traceback, which may return
 * several alignments. The best of these must reach the same score, and every edit script must add
 * up to the score and the ends that its HSP claims.
 */
#include "search_core/extend/smith_waterman.h"

#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/hsp/hsp_list.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

// The hit parameters point to members of the same fixture, so a test can change the cutoff in
// place and the next call sees it.
class SmithWatermanTest : public testing::AlignmentTest {
 protected:
  SmithWatermanTest() {
    hit_params.options = &hit_options;
    hit_params.context_cutoffs = &cutoffs;
  }
  QuorlHitSavingOptions hit_options{};
  QuorlGappedCutoffs cutoffs{};
  QuorlHitSavingParameters hit_params{};
};

TEST_F(SmithWatermanTest, ScoresAndAlignmentsAreThoseOfAllLocalAlignments) {
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlp, 1);
  const QuorlInitHitList no_hits;
  for (int round = 0; round < 60; ++round) {
    testing::Letters query = random_letters(random(1, 120), 1, 20);
    testing::Letters subject = mutate(query, 4, 1, 20);
    const testing::Letters before = random_letters(random(0, 60), 1, 20);
    subject.insert(subject.begin(), before.begin(), before.end());
    // Mutation can delete a short query entirely, and the prefix may be empty as well.
    if (subject.empty()) continue;
    const int32_t expected = exhaustive_score(query, subject, proteins, true);

    QuorlSequenceBlk query_blk{}, subject_blk{};
    query_blk.sequence = query.data();
    // One query info serves all rounds, so the length in its context has to follow each new query.
    query_blk.length = info->contexts[0].query_length = static_cast<int32_t>(query.size());
    subject_blk.sequence = subject.data();
    subject_blk.length = static_cast<int32_t>(subject.size());
    Quorl_HSPList* list = nullptr;
    // With a cutoff of 1 any positive score is saved, so an empty list means that no pair of
    // letters scores above zero.
    cutoffs.cutoff_score = 1;
    const SearchStage stage{kQuorlp, &query_blk, info, &score_params, &ext_params, &hit_params};
    QUORL_SmithWatermanGetGappedScore(stage, &subject_blk, workspace, &no_hits, &list, nullptr);
    ASSERT_EQ(list->hsp_count, expected > 0 ? 1 : 0);
    if (expected > 0) {
      EXPECT_EQ(list->hsps[0]->score, expected);
      const Quorl_HSP found = *list->hsps[0];
      Quorl_HSPList* all = Quorl_HSPListNew(0);
      // Half the best score lets weaker alignments through as well: 75 gives 37. The lower bound
      // of 1 matters for a best score of 1, whose half is 0.
      SmithWatermanScoreWithTraceback(stage, query, subject, found, std::max(expected / 2, 1),
                                      workspace, all);
      Quorl_HSPListSortByScore(all);
      ASSERT_GT(all->hsp_count, 0);
      EXPECT_EQ(all->hsps[0]->score, expected);
      for (int32_t i = 0; i < all->hsp_count; ++i) {
        const Quorl_HSP& hsp = *all->hsps[i];
        int32_t query_end, subject_end;
        EXPECT_EQ(script_score(*hsp.edit_script, query, hsp.query.offset, subject,
                               hsp.subject.offset, proteins, &query_end, &subject_end),
                  hsp.score);
        EXPECT_EQ(query_end, hsp.query.end);
        EXPECT_EQ(subject_end, hsp.subject.end);
      }
      Quorl_HSPListFree(all);
    }
    Quorl_HSPListFree(list);
  }
  QuorlQueryInfoFree(info);
}

}  // namespace
}  // namespace quorl

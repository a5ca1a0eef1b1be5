/*
 * Drives the scoring of hits with gaps, and the functions around it that pick start points, cut
 * long subjects and trace alignments back. The first tests go through `run`, which wraps letters
 * and hits into the structures of the engine and leaves the outcome in `list` and `stats`. Those
 * on the restricted pass first call `set_cutoff_for`, which puts the cutoff exactly at the score
 * that gaps everywhere reach, so that a pass that misses a gap falls below it. The later tests
 * call single functions with hand-made positions, and the last one recomputes scores from scripts.
 */
#include "search_core/extend/gapped_extension.h"

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hsp_list.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

class GappedExtensionTest : public testing::AlignmentTest {
 protected:
  // `hit_params` points into other members of the fixture, so a test that redirects one of these
  // pointers to a local has to put it back before the local is gone.
  GappedExtensionTest() {
    hit_params.options = &hit_options;
    hit_params.context_cutoffs = &cutoffs;
    info = QuorlQueryInfoNew(kQuorlp, 1);
    workspace->gap_x_dropoff = 38;
  }
  ~GappedExtensionTest() override {
    QuorlQueryInfoFree(info);
    Quorl_HSPListFree(list);
  }

  // Both sequences must end with a sentinel, which the lengths leave out. The list of the run
  // before is freed here, but `stats` is not cleared, so a test that counts the extensions of one
  // run resets it first.
  void run(testing::Letters& query, testing::Letters& subject, const QuorlInitHitList& hits) {
    QuorlSequenceBlk query_blk{}, subject_blk{};
    query_blk.sequence = query.data();
    query_blk.length = static_cast<int32_t>(query.size()) - 1;
    // With several queries the caller has set the lengths, and the whole block would be too long
    // for any one of them.
    if (info->query_count == 1) info->contexts[0].query_length = query_blk.length;
    subject_blk.sequence = subject.data();
    subject_blk.length = static_cast<int32_t>(subject.size()) - 1;
    hit_params.cutoff_min = cutoffs.cutoff_score;
    list = Quorl_HSPListFree(list);
    const SearchStage stage{kQuorlp, &query_blk, info, &score_params, &ext_params, &hit_params};
    EXPECT_EQ(QUORL_GetGappedScore(stage, &subject_blk, workspace, &hits, &list, &stats), 0);
  }

  // Sets the cutoff to what the hits give with gaps everywhere, for a restricted pass.
  int32_t set_cutoff_for(testing::Letters& query, testing::Letters& subject,
                         const QuorlInitHitList& hits) {
    // With a cutoff of 1 and no restriction the hit must yield an alignment, since the score is
    // read from the first entry of the list. The restriction stays on afterwards, for the run that
    // follows.
    hit_params.restricted_alignment = false;
    cutoffs.cutoff_score = 1;
    run(query, subject, hits);
    hit_params.restricted_alignment = true;
    return cutoffs.cutoff_score = list->hsps[0]->score;
  }

  QuorlHitSavingOptions hit_options{};
  QuorlGappedCutoffs cutoffs{};
  QuorlHitSavingParameters hit_params{};
  QuorlQueryInfo* info;
  QuorlGappedStats stats{};
  Quorl_HSPList* list = nullptr;
};

TEST_F(GappedExtensionTest, HitsInsideAnAlignmentAreNotExtendedAgain) {
  testing::Letters query = random_letters(100, 1, 20);
  testing::Letters subject = query;
  query.push_back(0);
  subject.push_back(0);
  cutoffs.cutoff_score = 50;
  QuorlInitHitList hits;
  run(query, subject, hits);
  EXPECT_EQ(list, nullptr);

  // Both hits lie on the main diagonal. The first has the higher score and grows into the full 100
  // letters, which cover the second from 60 to 80, so one extension is counted.
  QuorlSaveInitHsp(&hits, 10, 10, 20, 20, 30, 120);
  QuorlSaveInitHsp(&hits, 60, 60, 65, 65, 20, 90);
  run(query, subject, hits);
  ASSERT_NE(list, nullptr);
  ASSERT_EQ(list->hsp_count, 1);
  EXPECT_EQ(stats.gapped_extensions, 1);
  const Quorl_HSP& hsp = *list->hsps[0];
  EXPECT_EQ(hsp.query.offset, 0);
  EXPECT_EQ(hsp.query.end, 100);
  EXPECT_EQ(hsp.subject.end, 100);
  // The hit keeps the offset it was saved with, wherever the extension began.
  EXPECT_EQ(hits.hits[0].query_offset, 20);
}

// The first, restricted pass may miss a gap. A hit that it leaves just below the cutoff is decided
// with gaps everywhere.
TEST_F(GappedExtensionTest, TheRestrictedPassLosesNoAlignment) {
  int restarted = 0;
  for (int round = 0; round < 300; ++round) {
    testing::Letters query = random_letters(60, 1, 20);
    testing::Letters subject = query;
    // One to three extra letters near the middle cost 12 to 14 as a gap, and the hit at the start
    // has to get past them to reach the other half.
    subject.insert(subject.begin() + random(25, 35), static_cast<size_t>(random(1, 3)), 1);
    query.push_back(0);
    subject.push_back(0);
    QuorlInitHitList hits;
    QuorlSaveInitHsp(&hits, 0, 0, 10, 10, 20, 1);
    const int32_t score = set_cutoff_for(query, subject, hits);
    // Finding the cutoff has already counted an extension.
    stats = {};
    run(query, subject, hits);
    if (list) {
      EXPECT_EQ(list->hsps[0]->score, score);
    }
    // There is one hit, so a count of 2 means that it was extended a second time, with gaps
    // everywhere.
    restarted += list && stats.gapped_extensions == 2;
  }
  EXPECT_GT(restarted, 0);
}

// A query with a good hit goes on with gaps everywhere. That must not help the one beside it.
TEST_F(GappedExtensionTest, EachQueryHasARestrictedPassOfItsOwn) {
  int dropped = 0;
  for (int round = 0; round < 300; ++round) {
    const testing::Letters first = random_letters(60, 1, 20), second = random_letters(60, 1, 20);
    testing::Letters relative = second;
    // At 20, 34 and 48 a letter is put in and another taken out seven places on. The length stays
    // 60, and the letters between are off by one, so staying on the best path takes two gaps for
    // six pairs.
    for (int32_t i = 20; i < 55; i += 14) {  // many gaps near each other
      relative.insert(relative.begin() + i, 1);
      relative.erase(relative.begin() + i + 7);
    }
    testing::Letters alone = second, subject = relative;
    alone.push_back(0);
    subject.push_back(0);
    QuorlInitHitList hits;
    QuorlSaveInitHsp(&hits, 0, 0, 10, 10, 20, 1);
    set_cutoff_for(alone, subject, hits);
    run(alone, subject, hits);
    const int32_t expected = list ? list->hsp_count : 0;
    // These are the rounds that matter: the restricted pass drops the relative when it is alone,
    // and a good neighbour must not bring it back.
    dropped += expected == 0;

    testing::Letters both = first;
    both.push_back(0);
    both.insert(both.end(), alone.begin(), alone.end());
    subject.insert(subject.begin(), first.begin(), first.end());
    QuorlQueryInfo* const one = std::exchange(info, QuorlQueryInfoNew(kQuorlp, 2));
    // The sentinel after the first query puts the second at 61, while the subject has nothing
    // between its halves, so the relative begins at 60.
    info->contexts[1].query_offset = 61;
    info->contexts[0].query_length = info->contexts[1].query_length = 60;
    QuorlGappedCutoffs of_both[] = {cutoffs, cutoffs};
    hit_params.context_cutoffs = of_both;
    hits.hits.clear();
    // The score of 1000 puts the hit of the first query well ahead of the other, which has 1.
    QuorlSaveInitHsp(&hits, 0, 0, 10, 10, 60, 1000);
    QuorlSaveInitHsp(&hits, 61, 60, 71, 70, 20, 1);
    run(both, subject, hits);
    int32_t found = 0;
    for (int32_t i = 0; list && i < list->hsp_count; ++i) found += list->hsps[i]->context == 1;
    EXPECT_EQ(found, expected);
    hit_params.context_cutoffs = &cutoffs;
    QuorlQueryInfoFree(std::exchange(info, one));
  }
  EXPECT_GT(dropped, 0);
}

TEST_F(GappedExtensionTest, StartPointsLieInTheBestWindow) {
  // Eleven pairs of W score highest, from position 20 on.
  testing::Letters query(50, 1);
  // The run covers 20 to 30, and its middle is 25. The range of eleven from 3 has room for one
  // window, with its middle at 8.
  std::fill_n(query.begin() + 20, 11, 20);
  const auto start = [&](int32_t from, int32_t length) {
    return QuorlGetStartForGappedAlignment(query.data(), query.data(), &proteins, from, length,
                                           from, length);
  };
  EXPECT_EQ(start(0, 50), 25);
  EXPECT_EQ(start(3, 11), 8);
  const testing::Letters other(50, 16);
  // No pair matches here, and the first position of the range comes back.
  EXPECT_EQ(QuorlGetStartForGappedAlignment(query.data(), other.data(), &proteins, 5, 20, 5, 20),
            5);
  // A shorter subject has no room for a window.
  EXPECT_EQ(QuorlGetStartForGappedAlignment(query.data(), other.data(), &proteins, 5, 20, 5, 6), 8);
}

TEST_F(GappedExtensionTest, NoAlignmentStartsAmongGapCodes) {
  const testing::Letters query(20, 0);
  testing::Letters subject = query;
  // Position 10 holds 0 in both sequences, a match, but the 15 on either side cuts it off from the
  // matches further out.
  subject[9] = subject[11] = 15;
  Quorl_HSP hsp{};
  hsp.query = hsp.subject = {0, 0, 20, 10};
  EXPECT_FALSE(
      QUORL_CheckStartForGappedAlignment(&hsp, query.data(), subject.data(), &nucleotides));
}

TEST_F(GappedExtensionTest, RestsStartAtAnEndOrWhereMostLettersMatch) {
  testing::Letters query(100, 0), subject(100, 1);
  // The common run is at 20 to 34 in the query and 33 to 47 in the subject, 13 further on. The
  // first area reaches the end of both sequences and needs no such run; the last stops at 18,
  // before it, and gets no start.
  std::fill_n(query.begin() + 20, 15, 2);
  std::fill_n(subject.begin() + 33, 15, 2);
  const auto start = [&](const AlignedArea& area) {
    return start_of_rest(area, {0, 100, 0, 100}, query.data(), subject.data(), &nucleotides);
  };
  const auto at_end = start({30, 100, 0, 100}), between = start({10, 80, 10, 90});
  ASSERT_TRUE(at_end && between);
  EXPECT_EQ(at_end->subject, at_end->query);
  EXPECT_EQ(between->subject, between->query + 13);
  EXPECT_EQ(between->query, 25);
  EXPECT_FALSE(start({10, 18, 10, 90}));
}

TEST_F(GappedExtensionTest, LongSubjectsAreCutToAWindow) {
  int32_t offset = 10000, length = 90000, shift = -1;
  AdjustSubjectRange(&offset, &length, 100, 500, &shift);
  // The window begins 3000 letters before the place where the query would begin: 10000 - 100 -
  // 3000 = 6900. Behind the offset it keeps the remaining 400 letters of the query and 3000 more.
  EXPECT_EQ(shift, 6900);
  EXPECT_EQ(offset, 3100);
  EXPECT_EQ(length, 10000 + 400 + 3000 - 6900);
  // One letter less than 90000 and nothing is cut; `shift` must then be set to 0, as it still
  // holds 6900.
  offset = 10000, length = 89999;
  AdjustSubjectRange(&offset, &length, 100, 500, &shift);
  EXPECT_EQ(shift, 0);
  EXPECT_EQ(length, 89999);
}

TEST_F(GappedExtensionTest, AlignmentsWithTracebackScoreWhatTheirScriptSays) {
  workspace->gap_x_dropoff = 64;
  for (int round = 0; round < 200; ++round) {
    const testing::Letters query = random_letters(random(2, 200), 1, 20);
    testing::Letters subject = mutate(query, 3, 1, 20);
    if (subject.empty()) continue;
    const auto query_length = static_cast<int32_t>(query.size());
    const auto subject_length = static_cast<int32_t>(subject.size());
    // The same position serves in both sequences, so it must lie inside the shorter one. After
    // earlier gaps it may be off the true path.
    const int32_t q = random(0, std::min(query_length, subject_length) - 1);
    testing::Letters q_framed = query, s_framed = subject;
    for (testing::Letters* letters : {&q_framed, &s_framed}) {
      letters->insert(letters->begin(), 0);
      letters->push_back(0);
    }
    QUORL_GappedAlignmentWithTraceback(kQuorlp, q_framed.data() + 1, s_framed.data() + 1, workspace,
                                       &score_params, q, q, query_length, subject_length, nullptr);
    const GapEditScript* script = workspace->edit_script;
    if (!script) continue;
    EXPECT_EQ(script->ops[0], OpSub);
    EXPECT_EQ(script->ops[script->size - 1], OpSub);
    int32_t query_end, subject_end;
    // A gap around the start point is found from both sides, and opened twice.
    const int32_t score =
        script_score(*script, query, workspace->query_start, subject, workspace->subject_start,
                     proteins, &query_end, &subject_end);
    // Say 2 letters of a gap are found on one side and 3 on the other: the aligner pays 13 + 14 =
    // 27, while the script has one run of 5 for 16, which is 11 better.
    EXPECT_TRUE(score == workspace->score || score == workspace->score + score_params.gap_open);
    EXPECT_EQ(query_end, workspace->query_stop);
    EXPECT_EQ(subject_end, workspace->subject_stop);
  }
}

}  // namespace
}  // namespace quorl

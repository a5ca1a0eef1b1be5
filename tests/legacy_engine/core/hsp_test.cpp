/*
 * Checks how HSPs are stored for one subject and how they are copied into results and back. Three
 * small adapters give the ungapped, nucleotide and gapped saving functions one signature, so that
 * the same cases can run through each. The tests then read the hit list of a hand-made search and
 * compare scores, order, coordinates and messages. Purging the list between subjects is part of
 * what is tested, because the limit must still hold afterwards.
 */
#include "legacy_engine/core/hsp.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/collected_posts.h"
#include "tests/legacy_engine/hand_made_search.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;

// The place serves as both query and subject offset, so it tells HSPs with equal scores apart.
void save_ungapped(HandMadeSearch* search, int32_t score, int32_t place) {
  QuorlSaveCurrentHsp(search, score, place, place, 10, 0);
}
void save_nucleotide(HandMadeSearch* search, int32_t score, int32_t place) {
  QuorlNtSaveCurrentHsp(search, score, place, place, 10, 0, place, place);
}
void save_gapped(HandMadeSearch* search, int32_t score, int32_t place) {
  QuorlSaveCurrentHspGapped(search, score, place, place, 10, 12, 0, nullptr);
}

// Once a list has its limit it keeps the best HSPs, and has the same limit for every subject.
TEST(SavingHsps, AFullListKeepsTheBest) {
  struct Case {
    void (*save)(HandMadeSearch*, int32_t, int32_t);
    int32_t limit;
    size_t kept;
    std::string message;
  };
  const auto reached = [](int32_t count) {
    return "Reached max " + std::to_string(count) +
           " HSPs in QuorlSaveCurrentHsp, continuing with this limit\n";
  };
  std::mt19937 random(1);
  // A limit of 150 does not cut at 150: the ungapped path keeps 200 and the other two 300. Zero
  // means no limit, so all 1000 stay. The gapped path posts no message on reaching its limit.
  for (const Case& c : {Case{save_ungapped, 150, 200, reached(200)},
                        {save_ungapped, 0, 1000, ""},
                        {save_nucleotide, 150, 300, reached(300)},
                        {save_nucleotide, 0, 1000, ""},
                        {save_gapped, 150, 300, ""},
                        {save_gapped, 0, 1000, ""}}) {
    HandMadeSearch search(kLegacyQuorln);
    search.parameters.hsp_num_max = c.limit;
    for (int subject = 0; subject < 3; ++subject) {
      // Collected anew for each subject, so the message must appear once for every subject and not
      // just for the first.
      const CollectedPosts posts;
      QuorlHitListPurge(search.hit_list.get());
      std::vector<int32_t> best;
      for (int32_t i = 0; i < 1000; ++i) {
        // A thousand scores below 500 must contain equal ones, so the lists are compared by score
        // and not by which HSP was kept.
        best.push_back(static_cast<int32_t>(random() % 500));
        c.save(&search, best.back(), i);
      }
      std::sort(best.rbegin(), best.rend());
      best.resize(c.kept);
      std::vector<int32_t> kept;
      for (const QUORL_HSP* hsp : search.hsps()) kept.push_back(hsp->score);
      // Stored order is checked only for limited lists; the unlimited ones are sorted here before
      // the comparison.
      if (c.limit > 0) {
        EXPECT_TRUE(std::is_sorted(kept.rbegin(), kept.rend()));
      }
      std::sort(kept.rbegin(), kept.rend());
      EXPECT_EQ(kept, best);
      EXPECT_EQ(posts.lines(), c.message);
    }
  }
}

TEST(SavingHsps, EqualOnesKeepTheirOrder) {
  const auto places = [](void (*save)(HandMadeSearch*, int32_t, int32_t)) {
    HandMadeSearch search(kLegacyQuorln);
    // Keeps the list at five places, so the sixth HSP has to drive one out instead of making the
    // list grow.
    search.hit_list->do_not_reallocate = true;
    search.hit_list->hsp_max = 5;
    // Three equal ones between a better and a worse one, then a fourth, which drives out the worst.
    const std::vector<int32_t> scores{9, 7, 7, 7, 5, 7};
    // Offsets are ten times the index, so dividing by ten later tells which call made each HSP.
    for (int32_t i = 0; i < 6; ++i) save(&search, scores[static_cast<size_t>(i)], 10 * i);
    std::vector<int32_t> places;
    for (const QUORL_HSP* hsp : search.hsps()) places.push_back(hsp->query.offset / 10);
    return places;
  };
  EXPECT_EQ(places(save_ungapped), (std::vector<int32_t>{0, 1, 2, 3, 5}));
  // By score alone: a new one goes in front of the last equal one.
  EXPECT_EQ(places(save_nucleotide), (std::vector<int32_t>{0, 1, 2, 5, 3}));
}

TEST(SavingHsps, UngappedOnesOfProteinsHaveTheirIdentitiesCounted) {
  const uint8_t query[] = {1, 2, 3, 4, 5, 6}, subject[] = {9, 1, 2, 8, 4, 5};
  HandMadeSearch search(kLegacyQuorlp);
  search.contexts[0].query->sequence = query;
  search.subject.sequence = subject;
  // The offsets 0 and 1 pair 1-1, 2-2, 3-8, 4-4 and 5-5 over a length of 5, which makes four
  // identities.
  EXPECT_EQ(QuorlSaveCurrentHsp(&search, 20, 0, 1, 5, 0)->num_ident, 4);
}

TEST(SavingHsps, AnOutOfFrameQueryIsCountedInBases) {
  HandMadeSearch search(kLegacyQuorlx);
  search.parameters.is_ooframe = search.parameters.gapped = true;
  // Context 1 gives frame 2. Offset 10 becomes 3 * 10 + 1 = 31, and the end 20 becomes 3 * 20 + 1
  // = 61.
  const QUORL_Seg query = QuorlSaveCurrentHsp(&search, 20, 10, 10, 10, 1)->query;
  EXPECT_EQ(query.frame, 2);
  EXPECT_EQ(query.offset, 31);
  EXPECT_EQ(query.end, 61);
  EXPECT_EQ(query.length, 31);
  EXPECT_EQ(query.gapped_start, 31);
}

// An alignment survives the way into a result and back.
TEST(Hsps, BecomeResultsAndHspsAgain) {
  HandMadeSearch search(kLegacyTquorln);
  QUORL_HSP* hsp = search.add(70, {10, 50}, {100, 141, -2});
  hsp->evalue = 1e-5;
  hsp->num = 2;
  hsp->num_ident = 30;
  hsp->gap_info = std::make_unique<GapXEditBlock>();
  QUORLResultHsp result;
  CopyHSPToResultHsp(search.score_block->kbp[0], hsp, &result);
  EXPECT_TRUE(result.gap_info);
  // The usual conversion to bits with lambda 0.3 and K 0.1: (21 + 2.303) / 0.693, about 33.6.
  EXPECT_DOUBLE_EQ(result.bit_score, (70 * 0.3 - std::log(0.1)) / std::log(2));

  QUORL_HSP copy;
  CopyResultHspToHSP(result, &copy);
  // Zero means that neither HSP sorts before the other; the values below are compared one by one
  // besides.
  EXPECT_EQ(score_compare_hsps(&copy, hsp), 0);
  EXPECT_EQ(copy.evalue, 1e-5);
  EXPECT_EQ(copy.num, 2);
  EXPECT_EQ(copy.num_ident, 30);
  EXPECT_EQ(copy.subject.frame, -2);
}

}  // namespace
}  // namespace quorl

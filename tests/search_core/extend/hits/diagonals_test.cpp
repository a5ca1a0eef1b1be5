// The memory of diagonals and the list of initial hits.
#include <gtest/gtest.h>

#include "search_core/engine/options.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/stats/parameters.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

TEST(Diagonals, TableIsTheNextPowerOfTwo) {
  for (const auto& [query_length, window, length] : std::initializer_list<std::array<int32_t, 3>>{
           {0, 0, 1}, {1, 0, 1}, {5, 0, 8}, {8, 0, 8}, {300, 40, 512}, {472, 40, 512}}) {
    QuorlInitialWordOptions options = {};
    options.window = window;
    QuorlInitialWordParameters params = {};
    params.options = &options;
    QuorlExtendWord* diagonals;
    ASSERT_EQ(QuorlExtendWordNew(query_length, &params, &diagonals), 0);
    EXPECT_EQ(diagonals->diag_table->length, length);
    EXPECT_EQ(diagonals->diag_table->multiple_hits, window > 0);
    EXPECT_EQ(QuorlExtendWordFree(diagonals), nullptr);
  }
  EXPECT_EQ(Quorl_ExtendWordExit(nullptr, 5), -1);
}

// Positions grow from subject to subject and start anew before they overflow; what was left by the
// subjects before never matters.
TEST(Diagonals, SubjectsFindTheSameAfterAnyOther) {
  for (const bool is_protein : {true, false}) {
    RandomLetters random(is_protein, 12);
    const Letters query = random.sequence(500);
    WordSearch search(is_protein, {query});
    search.build();
    const Letters subject = random.relative(query, 50, 300, 12);
    const size_t expected = search.find(subject).hits.size();
    EXPECT_GT(expected, 0u);
    for (const bool use_hash : {false, true}) {
      if (is_protein && use_hash) continue;
      search.use_diagonal_hash(use_hash);
      for (int32_t i = 0; i < 250; ++i) {
        search.skip_subject(5'000'000);
        EXPECT_EQ(search.find(subject).hits.size(), expected);
      }
    }
  }
}

TEST(InitialHits, SortByScoreThenPlace) {
  QuorlInitHitList* list = QUORL_InitHitListNew();
  QUORL_SaveInitialHit(list, 1, 1, std::nullopt);
  QuorlSaveInitHsp(list, 7, 30, 2, 2, 20, 50);
  QuorlSaveInitHsp(list, 5, 30, 3, 3, 20, 50);
  QuorlSaveInitHsp(list, 9, 30, 4, 4, 21, 50);
  QuorlSaveInitHsp(list, 9, 20, 5, 5, 10, 50);
  QuorlSaveInitHsp(list, 9, 90, 6, 6, 10, 51);
  EXPECT_FALSE(Quorl_InitHitListIsSortedByScore(list));
  Quorl_InitHitListSortByScore(list);
  EXPECT_TRUE(Quorl_InitHitListIsSortedByScore(list));
  std::vector<int32_t> order;
  for (const QuorlInitialHit& hit : list->hits) order.push_back(hit.query_offset);
  EXPECT_EQ(order, (std::vector<int32_t>{6, 5, 4, 3, 2, 1}));

  QuorlInitHitList* other = QUORL_InitHitListNew();
  QuorlInitHitListMove(other, list);
  EXPECT_EQ(other->hits.size(), 6u);
  EXPECT_TRUE(list->hits.empty());
  QUORL_InitHitListFree(other);
  QUORL_InitHitListFree(list);
}

}  // namespace
}  // namespace quorl::testing

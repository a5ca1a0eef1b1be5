/*
 * Checks the interval tree that tells whether an HSP lies inside better ones already held. The
 * fixture builds a tree over six query contexts, and its helpers wrap a Box in a short-lived HSP
 * for each call. A tree is filled by one index method and asked the matching question: contains
 * for query and subject ranges, redundant for query ranges alone. Two tests use hand-made boxes,
 * and the last compares the answers with a plain search through a list.
 */
#include "search_core/hsp/interval_tree.h"

#include <gtest/gtest.h>

#include <random>

#include "search_core/engine/sequence_block.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using testing::Box;

// The contexts lie 101 apart with 100 letters each, so the last ends at 505 + 100 = 605, inside
// the tree's query range of 607. Subject places must stay within 1001.
class IntervalTreeTest : public ::testing::Test {
 protected:
  // A translated query: frames 1 to 3 share a strand, -1 to -3 the other.
  IntervalTreeTest() : info(QuorlQueryInfoNew(kQuorlx, 1)) {
    for (int32_t i = 0; i < 6; ++i) {
      info->contexts[i].query_offset = 101 * i;
      info->contexts[i].query_length = 100;
    }
    tree = Quorl_IntervalTreeInit(0, 607, 0, 1001);
  }
  ~IntervalTreeTest() override {
    Quorl_IntervalTreeFree(tree);
    QuorlQueryInfoFree(info);
  }
  // The HSP is freed at once, so later answers must not depend on its memory.
  void add(const Box& box, QuorlIndexMethod method = QuorlIndexMethod::kQueryAndSubject) {
    Quorl_HSP* hsp = testing::new_hsp(box);
    QuorlIntervalTreeAddHSP(hsp, tree, info, method);
    Quorl_HSPFree(hsp);
  }
  bool contains(const Box& box, int32_t separation = 0) {
    Quorl_HSP* hsp = testing::new_hsp(box);
    const bool result = QuorlIntervalTreeContainsHSP(tree, hsp, info, separation);
    Quorl_HSPFree(hsp);
    return result;
  }
  int32_t redundant(const Box& box) {
    Quorl_HSP* hsp = testing::new_hsp(box);
    const int32_t result = QuorlIntervalTreeNumRedundant(tree, hsp, info);
    Quorl_HSPFree(hsp);
    return result;
  }
  QuorlQueryInfo* info;
  Quorl_IntervalTree* tree;
};

// The held HSP and the first one asked for both lie on diagonal 10 - 100 = -90.
TEST_F(IntervalTreeTest, FramesOfOneStrandCanContainEachOther) {
  add({50, 10, 60, 100, 150, 0});
  EXPECT_TRUE(contains({40, 20, 50, 110, 140, 2}));
  EXPECT_FALSE(contains({40, 20, 50, 110, 140, 3}));  // the other strand
  EXPECT_FALSE(contains({51, 20, 50, 110, 140, 0}));  // better
  EXPECT_FALSE(contains({40, 20, 61, 110, 140, 0}));  // reaches out
  // These lie on diagonal -100, ten away from the held one. The distance must be less than the
  // separation, so 20 accepts it and 10 does not.
  EXPECT_TRUE(contains({40, 20, 50, 120, 150, 0}, 20));
  EXPECT_FALSE(contains({40, 20, 50, 120, 150, 0}, 10));
  Quorl_IntervalTreeReset(tree);
  EXPECT_FALSE(contains({40, 20, 50, 110, 140, 2}));
}

// The first question would be answered with yes by the longer HSP, had it stayed. The last lies
// within the rejected one on the same diagonal, so a yes there would show that it had come in
// after all.
TEST_F(IntervalTreeTest, OfTwoWithOneStartTheBetterOrShorterStays) {
  add({50, 10, 60, 100, 150});
  add({50, 10, 40, 100, 130});  // shorter: takes the place
  EXPECT_FALSE(contains({40, 45, 60, 135, 150}));
  EXPECT_TRUE(contains({40, 10, 40, 100, 130}));
  add({49, 10, 99, 100, 189});  // worse: does not come in
  EXPECT_FALSE(contains({1, 50, 60, 140, 150}));
}

TEST_F(IntervalTreeTest, AnswersAreThoseOfASearchThroughAll) {
  std::mt19937 generator(1);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  for (int round = 0; round < 100; ++round) {
    const QuorlIndexMethod method =
        round % 2 ? QuorlIndexMethod::kQueryOnly : QuorlIndexMethod::kQueryAndSubject;
    // Rounds alternate between the index methods, so the tree must start empty each time, as held
    // does.
    Quorl_IntervalTreeRestart(tree, 0, 607, 0, 1001);
    std::vector<Box> held;
    for (int i = 0; i < 80; ++i) {
      const int32_t q = random(0, 90), s = random(0, 900), size = random(1, 100);
      const Box box{random(1, 50),
                    q,
                    std::min(q + size, 100),
                    s,
                    s + size,
                    random(0, 5),
                    static_cast<int16_t>(random(0, 1) ? 1 : -1)};
      const auto same_strand = [&](const Box& other) {
        return box.context / 3 == other.context / 3;
      };
      const int32_t separation = random(0, 1) * 30;
      const auto near = [&](int32_t diagonal, int32_t other) {
        return separation == 0 || std::abs(diagonal - other) < separation;
      };
      int32_t covering = 0;
      bool inside = false;
      bool shares_end = false;
      for (const Box& other : held) {
        if (!same_strand(other)) continue;
        const bool covered = other.q_start <= box.q_start && box.q_end <= other.q_end;
        // A count needs a strictly higher score and ignores the subject, so it comes before the
        // frames are compared. Containment below also accepts an equal score.
        covering += covered && other.score > box.score;
        if (box.subject_frame != other.subject_frame) continue;
        inside = inside || (covered && other.score >= box.score && other.s_start <= box.s_start &&
                            box.s_end <= other.s_end &&
                            (near(box.q_start - box.s_start, other.q_start - other.s_start) ||
                             near(box.q_end - box.s_end, other.q_end - other.s_end)));
        shares_end = shares_end || (other.q_start == box.q_start && other.s_start == box.s_start) ||
                     (other.q_end == box.q_end && other.s_end == box.s_end);
      }
      if (method == QuorlIndexMethod::kQueryOnly) {
        ASSERT_EQ(redundant(box), covering);
      } else {
        ASSERT_EQ(contains(box, separation), inside);
        // Of two HSPs with a common start or end the tree may keep just one, which the plain list
        // does not imitate. Such boxes are asked about but not added, so that both sides hold the
        // same set.
        if (shares_end) continue;
      }
      // The box goes in after the question, or it would contain itself.
      add(box, method);
      held.push_back(box);
    }
  }
}

}  // namespace
}  // namespace quorl

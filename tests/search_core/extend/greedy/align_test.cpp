#include "search_core/extend/greedy/align.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "search_core/extend/gapped_extension.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

class GreedyAlignTest : public testing::AlignmentTest {
 protected:
  static testing::Letters pack(const testing::Letters& letters) {
    testing::Letters packed(letters.size() / 4 + 1);
    for (size_t i = 0; i < letters.size(); ++i) packed[i / 4] |= letters[i] << (6 - 2 * (i % 4));
    return packed;
  }
  void align(const testing::Letters& query, const testing::Letters& subject, int32_t q, int32_t s,
             bool packed, bool with_traceback, bool* fence = nullptr) {
    const testing::Letters in_subject = packed ? pack(subject) : subject;
    QUORL_GreedyGappedAlignment(query.data(), in_subject.data(), static_cast<int32_t>(query.size()),
                                static_cast<int32_t>(subject.size()), workspace, &score_params, q,
                                s, packed, with_traceback, fence);
  }
  int32_t best_score(const testing::Letters& query, const testing::Letters& subject, int32_t q,
                     int32_t s) {
    const auto part = [](const testing::Letters& x, int32_t from, bool before) {
      return before ? testing::Letters(x.rend() - from, x.rend())
                    : testing::Letters(x.begin() + from, x.end());
    };
    return exhaustive_score(part(query, q, true), part(subject, s, true), nucleotides, false) +
           exhaustive_score(part(query, q, false), part(subject, s, false), nucleotides, false);
  }
};

TEST_F(GreedyAlignTest, WithoutADropTheScoreIsThatOfAllAlignments) {
  struct Costs {
    int16_t reward, penalty;
    int32_t open, extend;
  };
  // Without gap costs of its own, a gapped letter costs half a match and a mismatch.
  for (const Costs& costs :
       {Costs{1, -3, 5, 2}, {2, -3, 5, 2}, {1, -2, 0, 2}, {5, -4, 8, 6}, {2, -2, 0, 0}}) {
    use_nucleotides(costs.reward, costs.penalty);
    workspace->gap_x_dropoff = 5000;
    for (int round = 0; round < 40; ++round) {
      // The search gives up after as many differences as half the letters, so leave it enough.
      const testing::Letters query = random_letters(random(200, 300), 0, 3);
      const testing::Letters subject = mutate(query, 20, 0, 3);
      const int32_t q = random(60, 120);
      const bool linear = costs.open == 0 && costs.extend == 0;
      set_gap_costs(costs.open, linear ? costs.reward / 2 - costs.penalty : costs.extend);
      const int32_t expected = best_score(query, subject, q, q);
      set_gap_costs(costs.open, costs.extend);
      align(query, subject, q, q, false, true);
      EXPECT_EQ(workspace->score, expected);

      set_gap_costs(costs.open, linear ? costs.reward / 2 - costs.penalty : costs.extend);
      if (const GapEditScript* script = workspace->edit_script) {
        int32_t query_end, subject_end;
        EXPECT_EQ(script_score(*script, query, workspace->query_start, subject,
                               workspace->subject_start, nucleotides, &query_end, &subject_end),
                  expected);
        EXPECT_EQ(query_end, workspace->query_stop);
        EXPECT_EQ(subject_end, workspace->subject_stop);
      }
      set_gap_costs(costs.open, costs.extend);
      align(query, subject, q, q, true, false);
      EXPECT_EQ(workspace->score, expected);
    }
  }
}

TEST_F(GreedyAlignTest, LongSequencesKeepTheirScoreAndSeed) {
  use_nucleotides(1, -2);
  set_gap_costs(0, 0);
  workspace->gap_x_dropoff = 30;
  testing::Letters query = random_letters(20000, 0, 3);
  const testing::Letters subject = query;
  for (size_t i = 100; i < query.size(); i += 100) query[i] = query[i] ^ 1;
  align(query, subject, 5050, 5050, true, false);
  EXPECT_EQ(workspace->score, 20000 - 199 * 3);
  EXPECT_EQ(workspace->query_start, 0);
  EXPECT_EQ(workspace->subject_stop, 20000);
  EXPECT_EQ(workspace->greedy_query_seed, workspace->greedy_subject_seed);
  align(query, subject, 5050, 5050, false, true);
  ASSERT_NE(workspace->edit_script, nullptr);
  EXPECT_EQ(workspace->edit_script->size, 1);
  EXPECT_EQ(workspace->edit_script->counts[0], 20000);
}

// What one search finds after the other must be as good as one alignment.
TEST_F(GreedyAlignTest, ThousandsOfDifferencesEndNoAlignment) {
  const testing::Letters query = random_letters(8000, 0, 3);
  testing::Letters subject = mutate(query, 10, 0, 3);
  const auto length = static_cast<int32_t>(query.size());
  const auto subject_length = static_cast<int32_t>(subject.size());
  use_nucleotides(2, -3);
  workspace->gap_x_dropoff = 200;
  for (const int32_t gap_cost : {0, 3}) {
    // Without gap costs of its own, a gapped letter costs half a match and a mismatch.
    set_gap_costs(gap_cost, gap_cost == 0 ? 4 : gap_cost);
    const int32_t from_start = best_score(query, subject, 0, 0);
    const int32_t from_end = best_score(query, subject, length, subject_length);
    for (const bool packed : {false, true}) {
      for (const bool at_end : {false, true}) {
        set_gap_costs(gap_cost, gap_cost);
        align(query, subject, at_end ? length : 0, at_end ? subject_length : 0, packed, true);
        EXPECT_TRUE(is_joined(*workspace->greedy_mem));
        EXPECT_EQ(workspace->score, at_end ? from_end : from_start);
        ASSERT_NE(workspace->edit_script, nullptr);
        set_gap_costs(gap_cost, gap_cost == 0 ? 4 : gap_cost);
        int32_t query_end, subject_end;
        EXPECT_EQ(script_score(*workspace->edit_script, query, workspace->query_start, subject,
                               workspace->subject_start, nucleotides, &query_end, &subject_end),
                  workspace->score);
        EXPECT_EQ(query_end, workspace->query_stop);
        EXPECT_EQ(subject_end, workspace->subject_stop);
      }
    }
  }
  subject[static_cast<size_t>(subject_length) - 100] = kFenceCode;
  bool fence = false;
  align(query, subject, 0, 0, false, true, &fence);
  EXPECT_TRUE(fence);
}

// With ends and other letters anywhere, and runs that are longer than what is compared at once.
TEST_F(GreedyAlignTest, EveryFormFindsTheSame) {
  use_nucleotides(1, -2);
  for (int round = 0; round < 400; ++round) {
    set_gap_costs(round % 5 == 0 ? 5 : 0, round % 5 == 0 ? 2 : 0);
    workspace->gap_x_dropoff = random(5, 60);
    testing::Letters query = random_letters(random(1, 400), 0, 3);
    testing::Letters subject = mutate(query, random(1, 60), 0, 3);
    if (subject.empty()) continue;
    if (round % 3 == 0) query[random(0, static_cast<int>(query.size()) - 1)] = kBaseN;
    const bool packed = round % 2 == 0;
    if (round % 7 == 3) subject[random(0, static_cast<int>(subject.size()) - 1)] = kFenceCode;
    const int32_t q = random(0, static_cast<int>(query.size()));
    const int32_t s = std::clamp<int32_t>(q + random(-2, 2), 0, static_cast<int>(subject.size()));
    std::set<std::string> found;
    testing::with_each_form([&] {
      bool fence = false;
      align(query, subject, q, s, packed, !packed, packed ? nullptr : &fence);
      std::string result = std::to_string(fence);
      if (!fence) {
        for (const int32_t number :
             {workspace->score, workspace->query_start, workspace->query_stop,
              workspace->subject_start, workspace->subject_stop, workspace->greedy_query_seed}) {
          result += " " + std::to_string(number);
        }
        const GapEditScript* script = packed ? nullptr : workspace->edit_script;
        for (int32_t i = 0; script && i < script->size; ++i) {
          result += " " + std::to_string(script->ops[i]) + "x" + std::to_string(script->counts[i]);
        }
      }
      found.insert(result);
    });
    EXPECT_EQ(found.size(), 1) << round << ": " << *found.begin() << " or " << *found.rbegin();
  }
}

// Rows have a diagonal on either side more for each difference.
TEST_F(GreedyAlignTest, EveryFormFollowsHundredsOfDiagonals) {
  use_nucleotides(2, -6);
  workspace->gap_x_dropoff = 2000;
  const testing::Letters query = random_letters(1504, 0, 3);
  testing::Letters subject = query;
  for (size_t i = 100; i < subject.size(); i += 6) subject[i] = (subject[i] + 1) % 4;
  const testing::Letters gap = random_letters(100, 0, 3);
  subject.insert(subject.begin() + 50, gap.begin(), gap.end());
  // Each gapped letter costs half a match and a mismatch.
  set_gap_costs(0, 7);
  const int32_t expected = exhaustive_score(query, subject, nucleotides, false);
  set_gap_costs(0, 0);
  testing::with_each_form([&] {
    align(query, subject, 0, 0, true, false);
    EXPECT_EQ(workspace->score, expected);
  });
}

TEST_F(GreedyAlignTest, GapsThatNoPathCanAffordCostNothing) {
  use_nucleotides(1, -3);
  workspace->gap_x_dropoff = 30;
  const testing::Letters query = random_letters(300, 0, 3);
  testing::Letters subject = query;
  subject.erase(subject.begin() + 200);
  for (const auto& [open, extend] :
       {std::pair{INT32_MAX, 2}, {5, INT32_MAX}, {INT32_MAX, INT32_MAX}}) {
    set_gap_costs(open, extend);
    align(query, subject, 100, 100, false, true);
    EXPECT_EQ(workspace->score, 200);
  }
}

TEST_F(GreedyAlignTest, AFenceInTheSubjectIsReported) {
  use_nucleotides(1, -3);
  set_gap_costs(5, 2);
  workspace->gap_x_dropoff = 30;
  const testing::Letters query = random_letters(100, 0, 3);
  testing::Letters subject = query;
  bool fence = false;
  align(query, subject, 50, 50, false, true, &fence);
  EXPECT_FALSE(fence);
  subject[80] = kFenceCode;
  align(query, subject, 50, 50, false, true, &fence);
  EXPECT_TRUE(fence);
}

}  // namespace
}  // namespace quorl

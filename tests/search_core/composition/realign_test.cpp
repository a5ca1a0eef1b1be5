// Realignment of one subject: local scores, windows, which matches remain, which subjects remain.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <string_view>
#include <vector>

#include "search_core/composition/local_score.h"
#include "search_core/composition/realign.h"
#include "search_core/composition/subject_heap.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

std::vector<uint8_t> protein(std::string_view letters) {
  std::vector<uint8_t> codes;
  for (char c : letters) codes.push_back(protein_code(c));
  return codes;
}

// Returns the matrix by value, as the block that it was filled in ends with this function.
SQuorlScoreMatrix blosum62() {
  QuorlScoreBlk block(kZorvstdaa, 1);
  block.matrix_name = "BLOSUM62";
  Quorl_ScoreBlkMatrixFill(&block, nullptr);
  return block.matrix;
}

TEST(LocalScore, EqualsTheFullRecurrenceAndFindsItsStart) {
  const SQuorlScoreMatrix matrix = blosum62();
  const auto pair = [&matrix](uint8_t a, uint8_t b) { return matrix[a][b]; };
  std::mt19937 random(3);
  LocalScoreWorkspace workspace;
  const Quorl_ForbiddenRanges none;
  for (int round = 0; round < 200; ++round) {
    std::vector<uint8_t> query(1 + random() % 60);
    for (uint8_t& c : query) c = kOrderedResidues[random() % 20];
    std::vector<uint8_t> subject(random() % 30);
    for (uint8_t& c : subject) c = kOrderedResidues[random() % 20];
    // The subject ends with the last two thirds of the query, so that there is something to find
    // behind the random letters. At least one letter is added, so the subject is never empty.
    subject.insert(subject.end(), query.begin() + query.size() / 3, query.end());
    // Takes out two letters close to the end, leaving three behind them, so that a good alignment
    // may need a gap.
    if (subject.size() > 12) subject.erase(subject.end() - 5, subject.end() - 3);
    const LocalAlignmentProblem problem{query.data(),
                                        static_cast<int32_t>(query.size()),
                                        subject.data(),
                                        static_cast<int32_t>(subject.size()),
                                        matrix,
                                        false,
                                        11,
                                        1};
    const int32_t expected = testing::exhaustive_score(query, subject, pair, {11, 1});
    LocalScore end;
    // Every form must find the same score. The end that the last form found is used below.
    testing::with_each_form([&] {
      end = Quorl_SmithWatermanScoreOnly(problem, none, &workspace);
      EXPECT_EQ(end.score, expected);
    });
    // A score of 0 means that there is no alignment, and so no end from which to look for a start.
    if (end.score == 0) continue;
    const LocalScore start = Quorl_SmithWatermanFindStart(problem, end, none, &workspace);
    EXPECT_EQ(start.score, end.score);
    EXPECT_LE(start.query_position, end.query_position);
    // Start and end positions both belong to the alignment, hence the + 1. If the start is right,
    // the two pieces alone reach the full score.
    const std::vector<uint8_t> part(query.begin() + start.query_position,
                                    query.begin() + end.query_position + 1);
    const std::vector<uint8_t> other(subject.begin() + start.subject_position,
                                     subject.begin() + end.subject_position + 1);
    EXPECT_EQ(testing::exhaustive_score(part, other, pair, {11, 1}), end.score);
  }
}

TEST(LocalScore, ForbiddenCellsGiveWayToTheNextBestAlignment) {
  const SQuorlScoreMatrix matrix = blosum62();
  const auto query = protein("WWHWW");
  // WWHWW lies whole at 2 to 6, and WWHW without its last letter at 12 to 15.
  const auto subject = protein("AAWWHWWAAAAAWWHWAA");
  LocalScoreWorkspace workspace;
  const LocalAlignmentProblem problem{query.data(), 5, subject.data(), 18, matrix, false, 11, 1};
  Quorl_ForbiddenRanges forbidden;
  const LocalScore first = Quorl_SmithWatermanScoreOnly(problem, forbidden, &workspace);
  EXPECT_EQ(first.subject_position, 6);
  // Forbids the first copy for all five query letters.
  forbidden.push(0, 5, 2, 6);  // query end exclusive, subject end inclusive
  const LocalScore second = Quorl_SmithWatermanScoreOnly(problem, forbidden, &workspace);
  // The second copy lacks one W, which is worth 11 in BLOSUM62: 52 becomes 41.
  EXPECT_EQ(second.score, first.score - 11);
  EXPECT_EQ(second.subject_position, 15);
  // The search for the start needs the same forbidden ranges as the search for the end, otherwise
  // the scores might not match.
  EXPECT_EQ(Quorl_SmithWatermanFindStart(problem, second, forbidden, &workspace).subject_position,
            12);
  // Clearing makes the first copy available again, so one object can serve several searches.
  forbidden.clear();
  EXPECT_EQ(Quorl_SmithWatermanScoreOnly(problem, forbidden, &workspace).score, first.score);

  // P scores below zero against both W and H, so the best local alignment is the empty one.
  const auto unlike = protein("PPPP");
  const LocalAlignmentProblem nothing{query.data(), 5, unlike.data(), 4, matrix, false, 11, 1};
  EXPECT_EQ(Quorl_SmithWatermanScoreOnly(nothing, forbidden, &workspace).score, 0);
}

TEST(LocalScore, EqualsTheFullRecurrenceWithoutForbiddenPairs) {
  const SQuorlScoreMatrix matrix = blosum62();
  std::mt19937 random(5);
  LocalScoreWorkspace workspace;
  for (int round = 0; round < 200; ++round) {
    const int32_t length = 1 + random() % 50;
    std::vector<uint8_t> letters(length);
    for (uint8_t& c : letters) c = kOrderedResidues[random() % 20];
    // The sequence is aligned with itself. The whole diagonal would win if the forbidden ranges
    // didn't cut into it.
    const LocalAlignmentProblem problem{
        letters.data(), length, letters.data(), length, matrix, false, 11, 1};
    Quorl_ForbiddenRanges forbidden;
    std::vector<std::vector<bool>> allowed(length, std::vector<bool>(length, true));
    for (int i = 0; i < 5; ++i) {
      const int32_t q = random() % length, s = random() % length;
      // Both limits stay inside the sequence. With a length of 10 and q at 4, q_end lies between 5
      // and 10. The subject's last position is inclusive, so it has no + 1 and stays below the
      // length.
      const int32_t q_end = q + 1 + random() % (length - q), s_last = s + random() % (length - s);
      forbidden.push(q, q_end, s, s_last);
      // Marks the same cells in a plain table. Ranges may overlap, which does no harm here.
      for (int32_t row = q; row < q_end; ++row) {
        std::fill(allowed[row].begin() + s, allowed[row].begin() + s_last + 1, false);
      }
    }
    // Positions stand in for letters, so that the scoring function can tell which cell it is asked
    // about. With at most 50 of them they fit into a byte.
    std::vector<uint8_t> positions(length);
    std::iota(positions.begin(), positions.end(), 0);
    const auto pair = [&](uint8_t q, uint8_t s) {
      // -1000 outweighs all that can be gained, which is at most 50 times 11, so no best alignment
      // passes through a forbidden cell.
      return allowed[q][s] ? matrix[letters[q]][letters[s]] : -1000;
    };
    const LocalScore end = Quorl_SmithWatermanScoreOnly(problem, forbidden, &workspace);
    EXPECT_EQ(end.score, testing::exhaustive_score(positions, positions, pair, {11, 1}));
    if (end.score == 0) continue;
    EXPECT_EQ(Quorl_SmithWatermanFindStart(problem, end, forbidden, &workspace).score, end.score);
  }
}

TEST(SubjectHeap, KeepsTheBestAndAllBelowTheCutoff) {
  // Room for two subjects, with 0.001 as the cutoff below which subjects are kept regardless of
  // room.
  QuorlCompo_Heap<int> heap(2, 0.001);
  EXPECT_EQ(heap.insert(1, 0.1, 50, 1), std::nullopt);
  EXPECT_EQ(heap.insert(2, 0.2, 45, 2), std::nullopt);
  EXPECT_FALSE(heap.would_insert(0.3, 40, 3));
  // An insertion returns the subject that had to go, or nothing if there was room. Here 2 is the
  // worst with its 0.2.
  EXPECT_EQ(heap.insert(3, 0.05, 55, 3), 2);
  EXPECT_FALSE(heap.filled_to_cutoff());
  // Among equals the subject with the smaller number is the worse.
  EXPECT_TRUE(heap.would_insert(0.1, 50, 9));
  EXPECT_FALSE(heap.would_insert(0.1, 50, 0));
  // Subject 1 is the worst now, and after it 3, so these leave in turn and only 4 and 5 remain,
  // both below the cutoff.
  EXPECT_EQ(heap.insert(4, 1e-5, 90, 4), 1);
  EXPECT_EQ(heap.insert(5, 1e-6, 95, 5), 3);
  EXPECT_TRUE(heap.filled_to_cutoff());
  EXPECT_EQ(heap.insert(6, 1e-4, 80, 6), std::nullopt);  // beyond the threshold
  // The newcomer itself is returned when it is the one not kept.
  EXPECT_EQ(heap.insert(7, 0.01, 60, 7), 7);
  // Subjects come out from the worst to the best: 1e-4, 1e-5, 1e-6.
  EXPECT_EQ(heap.pop(), 6);
  EXPECT_EQ(heap.pop(), 4);
  EXPECT_EQ(heap.pop(), 5);
  EXPECT_EQ(heap.pop(), std::nullopt);
}

// An engine whose alignments are given: a match is realigned to what its context points at, or to
// the rest where only that fits into the area.
class ScriptedEngine : public Quorl_RedoAlignOps {
 public:
  explicit ScriptedEngine(std::vector<uint8_t> subject) : subject_(std::move(subject)) {}

  // Records the window for the tests. The subject handed over is always the whole sequence,
  // whatever the range asks for.
  int32_t get_subject_range(QuorlCompo_Window* window, const QuorlCompo_Alignment&,
                            bool may_be_near_identical) override {
    windows.push_back(window->subject_range);
    near_identical.push_back(may_be_near_identical);
    window->subject = {subject_.data(), static_cast<int32_t>(subject_.size())};
    return 0;
  }
  bool realign_with_xdrop(const QuorlCompo_Window& window, const AlignedArea& area,
                          const QuorlCompo_Alignment& match, QuorlCompo_AdjustRule,
                          const QuorlCompo_GapCosts&, QuorlCompo_Alignment* realigned) override {
    // The area counts subject positions from the begin of the window, while outcomes count them
    // from the begin of the subject. Ends are exclusive, so the last cell lies one before them.
    const auto fits = [&](const QuorlCompo_Alignment& outcome) {
      const int32_t begin = window.subject_range.begin;
      return area.contains({outcome.query_start, outcome.subject_start - begin}) &&
             area.contains({outcome.query_end - 1, outcome.subject_end - begin - 1});
    };
    *realigned = *static_cast<const QuorlCompo_Alignment*>(match.context);
    if (!fits(*realigned)) *realigned = rest;
    // Nothing has been allocated yet at this point, so a failure leaves no traceback to free.
    if (!fits(*realigned)) return false;
    ++realigned_count;
    // Each realigned match owns a small allocation in place of a traceback. The counter goes up
    // here and down in free_traceback(), which shows whether every one is released.
    realigned->context = new int(0);
    ++live_tracebacks;
    return true;
  }
  int32_t extend_sw_alignment(const QuorlCompo_Window&, const LocalScore&, const LocalScore&,
                              QuorlCompo_AdjustRule, const QuorlCompo_GapCosts&,
                              QuorlCompo_Alignment*) override {
    return -1;
  }
  bool would_keep_subject(int32_t, double, int32_t) override { return true; }
  void free_traceback(void* context) override {
    delete static_cast<int*>(context);
    --live_tracebacks;
  }

  QuorlCompo_Alignment rest{};
  std::vector<QuorlCompo_Range> windows;
  std::vector<bool> near_identical;
  int realigned_count = 0;
  int live_tracebacks = 0;

 private:
  std::vector<uint8_t> subject_;
};

struct Realigned {
  // Runs one realignment from start to end. The vectors are taken by value, since the contexts of
  // the matches are changed and point into outcomes, which must outlive the call below.
  Realigned(std::vector<QuorlCompo_Alignment> incoming, std::vector<QuorlCompo_Alignment> outcomes,
            bool translated, int32_t subject_length, CompositionMode mode = kCompoNone,
            uint8_t subject_letter = 1, const QuorlCompo_Alignment& rest = {})
      : engine(std::vector<uint8_t>(subject_length, subject_letter)) {
    engine.rest = rest;
    // Ties each match to the outcome of the same index, so there must be at least as many outcomes
    // as matches.
    for (size_t i = 0; i < incoming.size(); ++i) incoming[i].context = &outcomes[i];
    Quorl_RedoAlignParams params{};
    params.subject_translated = translated;
    params.mode = mode;
    const std::vector<uint8_t> query(1000, 1);
    // Two equal entries, so that matches may belong to query 0 or 1.
    const std::vector<QuorlCompo_QueryEntry> queries(2, {0, {query.data(), 1000}, {}, 1e6});
    // Lambda is 0.3, so one bit is log(2) / 0.3, about 2.3 units of score.
    status = Quorl_RedoOneMatch(params, queries, incoming, 0.3, subject_length, &engine, &work);
  }
  // Frees the matches that remained. The count reaches zero only if the realignment has itself
  // freed those it dropped.
  ~Realigned() {
    for (const auto& match : work.realigned) engine.free_traceback(match.context);
    EXPECT_EQ(engine.live_tracebacks, 0);
  }
  ScriptedEngine engine;
  RealignWorkspace work;
  int32_t status;
};

// A match without gaps: it covers as many letters of the query as of the subject, and both ends
// are exclusive.
QuorlCompo_Alignment match(int32_t score, int32_t query_start, int32_t subject_start,
                           int32_t length, int32_t frame = 0, int32_t query = 0) {
  return {score,
          kRuleNone,
          query,
          query_start,
          query_start + length,
          subject_start,
          subject_start + length,
          frame,
          nullptr};
}

TEST(Realignment, OfMatchesThatShareAnEndTheBestRemains) {
  const auto a = match(100, 10, 10, 50);
  const auto b = match(60, 200, 300, 40);
  const auto c = match(50, 400, 500, 40);
  const auto better = match(120, 10, 10, 70);
  const auto equal = match(120, 10, 10, 30);
  // All three outcomes start at 10 in query and subject. The outcome with 120 that ends at 80
  // remains, and neither the weaker one nor its equal in score survives beside it.
  Realigned result({a, b, c}, {a, better, equal}, false, 900);
  ASSERT_EQ(result.work.realigned.size(), 1u);
  EXPECT_EQ(result.work.realigned[0].query_end, 80);
  // A subject that isn't translated gets a single window for all its matches.
  EXPECT_EQ(result.engine.windows.size(), 1u);
}

// The one match has grown into the other one, or covers less than before.
TEST(Realignment, WhatAMatchLeavesIsAlignedToo) {
  // Both end at 400 in the query, as 200 + 200 and 10 + 390, so they can't both remain. The rest
  // covers 10 to 60, which the strong one leaves free.
  const auto strong = match(100, 200, 200, 200), whole = match(90, 10, 10, 390);
  const auto rest = match(40, 10, 10, 50);
  // The order in which the matches come in must not change what is left.
  for (const bool strong_first : {true, false}) {
    const std::vector matches = {strong_first ? strong : whole, strong_first ? whole : strong};
    Realigned grown(matches, matches, false, 900, kCompoNone, 1, rest);
    ASSERT_EQ(grown.work.realigned.size(), 2u);
    EXPECT_EQ(grown.work.realigned[0].score, 100);
    EXPECT_EQ(grown.work.realigned[1].score, 40);
  }
  // A single match from 10 to 400 comes back as 200 to 400 only. The part in front of it is
  // aligned again and yields the rest.
  Realigned shortened({whole}, {strong}, false, 900, kCompoNone, 1, rest);
  ASSERT_EQ(shortened.work.realigned.size(), 2u);
  EXPECT_EQ(shortened.work.realigned[1].score, 40);
}

TEST(Realignment, MatchesCoveredByAClearlyBetterOneAreLeftOut) {
  const auto large = match(100, 10, 10, 200);
  const auto inner = match(95, 50, 60, 20);  // 2 bits are 4.6 units here
  const auto close = match(96, 100, 120, 20);
  Realigned result({large, inner, close}, {large, inner, close}, false, 900);
  // Both small ones lie within the large one. The inner one scores 5 less, which is more than the
  // margin, and is never realigned. The close one is only 4 behind and is kept.
  EXPECT_EQ(result.engine.realigned_count, 2);
  EXPECT_EQ(result.work.realigned.size(), 2u);
}

TEST(Realignment, TranslatedWindowsOfOneFrameAreJoined) {
  const auto a = match(100, 10, 300, 50, 1);
  const auto b = match(90, 100, 700, 50, 1);    // 350 letters on: borders of 200 meet
  const auto c = match(80, 200, 2000, 50, 1);   // too far
  const auto d = match(70, 10, 300, 50, 2);     // another frame
  const auto e = match(60, 10, 300, 50, 1, 1);  // another query
  Realigned result({a, b, c, d, e}, {a, b, c, d, e}, true, 6200);
  // Five matches make four windows, as a and b share one. The joined window is third, so windows
  // don't follow the order of the matches.
  ASSERT_EQ(result.engine.windows.size(), 4u);
  const QuorlCompo_Range& joined = result.engine.windows[2];
  // The borders reach 200 letters beyond the matches: 300 - 200 is 100, and 750 + 200 is 950.
  EXPECT_EQ(joined.begin, 100);
  EXPECT_EQ(joined.end, 950);
  EXPECT_EQ(joined.frame, 1);
  // With its border this window would end at 2250, but 6200 bases make only 2066 whole codons.
  EXPECT_EQ(result.engine.windows[3].end, 2066);  // where the frame ends
  EXPECT_FALSE(result.engine.near_identical[2]);
  EXPECT_TRUE(result.engine.near_identical[3]);
  EXPECT_EQ(result.work.realigned.size(), 5u);
}

TEST(Realignment, NoMatchOfAPairThatCannotBeScoredIsRealigned) {
  // The matrix is still that of another subject.
  const auto a = match(100, 10, 10, 50);
  const auto b = match(60, 200, 300, 40);
  // The subject consists of X alone and so has no true amino acid, which leaves the pair without a
  // matrix. That isn't an error of the whole call: the status stays 0, and the matches are passed
  // over.
  Realigned result({a, b}, {a, b}, false, 900, kCompoStats, kResidueX);
  EXPECT_EQ(result.status, 0);
  EXPECT_EQ(result.engine.realigned_count, 0);
}

TEST(Realignment, WithoutMatchesThereIsNothingToDo) {
  // No match means success with an empty result, not a failure.
  Realigned result({}, {}, false, 100);
  EXPECT_EQ(result.status, 0);
  EXPECT_TRUE(result.work.realigned.empty());
}

}  // namespace
}  // namespace quorl

/*
 * Exercises what happens to an HSP once its alignment is known: two halves are joined into an edit
 * script, letters and script give score, identities and length, and offsets become report
 * positions. Several tests hang a script built by new_script on an HSP from testing::new_hsp, and
 * the function under test then reads that HSP or rewrites it in place. AmbiguityTest holds the
 * score block and cutoffs that both re-scoring functions use, so a test can change a cutoff and
 * call again. The last test compares windows of a translated subject with its whole frame.
 */
#include "search_core/hsp/hsp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "search_core/engine/containers.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/hsp/hsp_fixture.h"

namespace quorl {
namespace {

using Runs = std::vector<GapPrelimEditOp>;

// The caller owns the result until it is hung on an HSP. An empty list gives null, because
// GapEditScriptNew(0) does and the loop then writes nothing.
GapEditScript* new_script(const Runs& runs) {
  GapEditScript* script = GapEditScriptNew(static_cast<int32_t>(runs.size()));
  for (size_t i = 0; i < runs.size(); ++i) {
    script->ops[i] = runs[i].op;
    script->counts[i] = runs[i].count;
  }
  return script;
}

// The left half is taken as it was added and the right half from back to front. Left is 2 + 2
// pairs and right read backwards is 3 pairs, a deletion and 5 pairs, so the runs that meet merge
// into 2 + 2 + 3 = 7, followed by the deletion and 5.
TEST(EditScriptTest, HalvesJoinAtTheStartPoint) {
  GapPrelimEditBlock left, right;
  GapPrelimEditBlockAdd(&left, OpSub, 2);
  // A run of no letters must leave no trace, or the two runs of 2 around it could not merge.
  GapPrelimEditBlockAdd(&left, OpIns, 0);
  GapPrelimEditBlockAdd(&left, OpSub, 2);
  for (const GapPrelimEditOp& run : Runs{{OpSub, 5}, {OpDel, 1}, {OpSub, 3}}) {
    GapPrelimEditBlockAdd(&right, run.op, run.count);
  }
  GapEditScript* script = Quorl_PrelimEditBlockToGapEditScript(&left, &right);
  ASSERT_EQ(script->size, 3);
  EXPECT_EQ(script->counts[0], 7);
  EXPECT_EQ(script->ops[1], OpDel);
  EXPECT_EQ(script->counts[2], 5);

  GapEditScript* part = GapEditScriptNew(2);
  // The last two arguments are the first and last run to copy, both included. Runs 0 to 2 are
  // three and the target has room for two, so the copy is refused; run 2 alone fits into place 1.
  EXPECT_EQ(GapEditScriptPartialCopy(part, 0, script, 0, 2), -1);
  EXPECT_EQ(GapEditScriptPartialCopy(part, 1, script, 2, 2), 0);
  EXPECT_EQ(part->counts[1], 5);
  GapEditScriptDelete(part);
  GapEditScriptDelete(script);
  EXPECT_EQ(GapEditScriptNew(0), nullptr);
}

// The last byte of each reservation is written to show that the chunk really is that long. After
// take the second request has to come from elsewhere, and purge makes the first chunk available
// again without giving up its memory, which is why the same address returns.
TEST(EditScriptTest, StateChunksAreKeptAndLargeEnough) {
  GapStateList states;
  uint8_t* first = states.reserve(3000000);
  first[2999999] = 1;
  states.take(3000000);
  uint8_t* second = states.reserve(2000000);
  second[1999999] = 1;
  EXPECT_NE(first, second);
  states.purge();
  EXPECT_EQ(states.reserve(100), first);
}

// Short lists double (5 to 10) while longer ones gain a fixed 50 (100 to 150), and a nonzero
// second argument asks for still more. A size already at INT32_MAX must stay there instead of
// overflowing.
TEST(HspTest, PreliminaryListsAreLongerThanAskedFor) {
  EXPECT_EQ(QuorlPrelimHitListSize(5, 0, true), 10);
  EXPECT_EQ(QuorlPrelimHitListSize(100, 0, true), 150);
  EXPECT_EQ(QuorlPrelimHitListSize(100, 0, false), 100);
  EXPECT_EQ(QuorlPrelimHitListSize(100, 1, true), 250);
  EXPECT_EQ(QuorlPrelimHitListSize(INT32_MAX, 2, true), INT32_MAX);
  QuorlHitSavingOptions options{};
  options.program = kQuorlp;
  EXPECT_EQ(QuorlHspNumMax(true, &options), INT32_MAX);
  EXPECT_EQ(QuorlHspNumMax(false, &options), 400);
  options.program = kTquorlx;
  // The gapped flag makes no difference for kTquorlx: it gets the same limit as an ungapped
  // search.
  EXPECT_EQ(QuorlHspNumMax(true, &options), 400);
}

// The parameter blocks point at the cutoff members of the fixture, so an assignment to
// gapped_cutoff or ungapped_cutoff takes effect in the next call without further wiring. Each
// pointer leads to a single entry, which is enough because the HSPs here are all in context 0.
class AmbiguityTest : public ::testing::Test {
 protected:
  AmbiguityTest() : sbp(kQuorlna, 1) {
    sbp.match_reward = 1;
    sbp.mismatch_penalty = -3;
    Quorl_ScoreBlkMatrixFill(&sbp, nullptr);
    hit_params.context_cutoffs = &gapped_cutoff;
    word_params.context_cutoffs = &ungapped_cutoff;
    score_params.gap_open = 5;
    score_params.gap_extend = 2;
    score_params.reward = 1;
    score_params.penalty = -3;
  }
  QuorlScoreBlk sbp;
  QuorlGappedCutoffs gapped_cutoff{10, 10};
  QuorlHitSavingParameters hit_params{};
  QuorlUngappedCutoffs ungapped_cutoff{0, 0, 10, 0};
  QuorlInitialWordParameters word_params{};
  QuorlScoringParameters score_params{};
};

// The running sum is 6 - 9 = -3 after the mismatches, so the best part starts anew at offset 9. It
// then earns 20, pays 5 + 2 for the gap and earns 12, which makes 25; the 2 mismatches at the end
// would only lower it. The query end is 9 + 20 + 1 + 12 = 42, and the subject, which lacks the
// inserted letter, ends at 41.
TEST_F(AmbiguityTest, GappedHspsShrinkToTheirBestPart) {
  // 6 pairs, 3 mismatches, 20 pairs, a gap of 1, 12 pairs, 2 mismatches.
  std::vector<uint8_t> query, subject;
  const auto add = [&](int count, uint8_t q, uint8_t s) {
    query.insert(query.end(), count, q);
    subject.insert(subject.end(), count, s);
  };
  add(6, 0, 0);
  add(3, 1, 3);
  add(20, 2, 2);
  query.push_back(3);
  add(12, 1, 1);
  add(2, 0, 3);
  // The score of 99 is deliberately wrong, so that the expected value can come only from counting
  // again.
  Quorl_HSP* hsp = testing::new_hsp({99, 0, 44, 0, 43});
  hsp->edit_script = new_script({{OpSub, 29}, {OpIns, 1}, {OpSub, 14}});
  EXPECT_FALSE(Quorl_HSPReevaluateWithAmbiguitiesGapped(hsp, query.data(), subject.data(),
                                                        &hit_params, &score_params, &sbp));
  EXPECT_EQ(hsp->score, 20 - 7 + 12);
  EXPECT_EQ(hsp->query.offset, 9);
  EXPECT_EQ(hsp->query.end, 42);
  EXPECT_EQ(hsp->subject.offset, 9);
  EXPECT_EQ(hsp->subject.end, 41);
  ASSERT_EQ(hsp->edit_script->size, 3);
  EXPECT_EQ(hsp->edit_script->counts[0], 20);
  EXPECT_EQ(hsp->edit_script->counts[2], 12);

  // One below the cutoff goes, one at the cutoff stays.
  gapped_cutoff.cutoff_score = 25;
  // The HSP is already trimmed by the first call, so these two calls also show that scoring it
  // again still gives 25.
  EXPECT_FALSE(Quorl_HSPReevaluateWithAmbiguitiesGapped(hsp, query.data(), subject.data(),
                                                        &hit_params, &score_params, &sbp));
  gapped_cutoff.cutoff_score = 26;
  EXPECT_TRUE(Quorl_HSPReevaluateWithAmbiguitiesGapped(hsp, query.data(), subject.data(),
                                                       &hit_params, &score_params, &sbp));
  Quorl_HSPFree(hsp);
}

// Letters 2 to 4 match, 5 to 7 face code 14, 8 to 29 match, 30 to 34 are mismatches and 35 to 39
// match. The middle stretch gives 22. Crossing the five mismatches costs 15 and the matches behind
// them bring back only 5, so the HSP ends at 30.
TEST_F(AmbiguityTest, UngappedHspsShrinkToTheirBestPart) {
  std::vector<uint8_t> query(40, 0), subject(40, 0);
  std::fill_n(subject.begin() + 5, 3, 14);
  std::fill_n(subject.begin() + 30, 5, 1);
  Quorl_HSP* hsp = testing::new_hsp({99, 2, 40, 2, 40});
  EXPECT_FALSE(Quorl_HSPReevaluateWithAmbiguitiesUngapped(hsp, query.data(), subject.data(),
                                                          &word_params, &sbp, false));
  EXPECT_EQ(hsp->score, 22);
  EXPECT_EQ(hsp->query.offset, 8);
  EXPECT_EQ(hsp->subject.end, 30);
  ungapped_cutoff.cutoff_score = 23;
  EXPECT_TRUE(Quorl_HSPReevaluateWithAmbiguitiesUngapped(hsp, query.data(), subject.data(),
                                                         &word_params, &sbp, false));
  Quorl_HSPFree(hsp);
}

// Random alignments, with both ways to count gaps, against the best sum of neighbouring steps.
TEST_F(AmbiguityTest, NoOtherPartScoresMoreThanTheOneThatRemains) {
  // The fixed seed makes a failing round repeatable, and the round number is printed with each
  // failed assertion.
  std::mt19937 generator(11);
  const auto random = [&](int low, int high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  int kept = 0;
  for (int round = 0; round < 600; ++round) {
    const bool gapped = round % 3 != 0;
    const bool greedy = round % 3 == 2;  // a gapped letter costs 3.5, so all is counted in halves
    const int32_t unit = greedy ? 2 : 1;
    // Zero for both gap costs selects the linear cost per letter, which gap_cost expresses in
    // halves as 7.
    score_params.gap_open = greedy ? 0 : 5;
    score_params.gap_extend = greedy ? 0 : 2;
    const auto gap_cost = [&](int32_t letters) { return greedy ? 7 * letters : 5 + 2 * letters; };

    // The alignment begins behind 3 query and 7 subject letters, so a mix-up of the two offsets,
    // or one taken as zero, shows up.
    std::vector<uint8_t> query(3), subject(7);
    std::vector<int32_t> steps;
    Runs runs;
    // Odd runs are gaps and even ones are pairs, so a gapped alignment starts and ends with pairs
    // and has two gaps.
    for (int run = 0; run < (gapped ? 5 : 1); ++run) {
      if (run % 2 == 1) {
        runs.push_back({random(0, 1) ? OpDel : OpIns, random(1, 3)});
        // A deletion uses up subject letters and an insertion query letters. The added letters are
        // zeros, whose values do not matter as they are paired with nothing.
        std::vector<uint8_t>& longer = runs.back().op == OpDel ? subject : query;
        longer.resize(longer.size() + runs.back().count);
        // The whole gap is one step, since a part of the alignment can hold it completely or not
        // at all.
        steps.push_back(-gap_cost(runs.back().count));
        continue;
      }
      runs.push_back({OpSub, random(1, 40)});
      for (int32_t i = 0; i < runs.back().count; ++i) {
        const bool same = random(0, 5) != 0;
        query.push_back(static_cast<uint8_t>(random(0, 3)));
        // A mismatch flips the lowest bit, which always gives a different letter and keeps it
        // within 0 to 3.
        subject.push_back(query.back() ^ !same);
        steps.push_back(same ? unit : -3 * unit);
      }
    }
    // The sum falls back to zero whenever a prefix does more harm than good, and best remembers
    // its peak. Steps 1, 1, -3, 1 give sums 1, 2, 0, 1 and a best of 2. In the greedy rounds half
    // a point is cut off at the end: 23 halves become 11.
    int32_t best = 0, sum = 0;
    for (const int32_t step : steps) best = std::max(best, sum = std::max(sum + step, 0));
    best /= unit;

    Quorl_HSP* hsp = testing::new_hsp(
        {99, 3, static_cast<int32_t>(query.size()), 7, static_cast<int32_t>(subject.size())});
    bool dropped;
    if (gapped) {
      hsp->edit_script = new_script(runs);
      dropped = Quorl_HSPReevaluateWithAmbiguitiesGapped(hsp, query.data(), subject.data(),
                                                         &hit_params, &score_params, &sbp);
    } else {
      dropped = Quorl_HSPReevaluateWithAmbiguitiesUngapped(hsp, query.data(), subject.data(),
                                                           &word_params, &sbp, false);
    }
    ASSERT_EQ(dropped, best < 10) << round;
    if (!dropped) {
      // Replays what is left of the alignment from its new offsets, independently of the stored
      // score. Without a script there is a single run of pairs as long as the query range.
      ++kept;
      // Its places and its script lead to this score.
      int32_t q = hsp->query.offset, s = hsp->subject.offset, score = 0;
      const GapEditScript* script = hsp->edit_script;
      for (int32_t run = 0; run < (script ? script->size : 1); ++run) {
        const int32_t count = script ? script->counts[run] : hsp->query.end - q;
        if (script && script->ops[run] != OpSub) {
          (script->ops[run] == OpDel ? s : q) += count;
          score -= gap_cost(count);
          continue;
        }
        for (int32_t i = 0; i < count; ++i) score += query[q++] == subject[s++] ? unit : -3 * unit;
      }
      ASSERT_EQ(hsp->score, best) << round;
      ASSERT_EQ(score / unit, best) << round;
      ASSERT_EQ(q, hsp->query.end) << round;
      ASSERT_EQ(s, hsp->subject.end) << round;
    }
    Quorl_HSPFree(hsp);
  }
  // Guards against a test that passes because nearly everything was dropped and nothing was
  // replayed.
  EXPECT_GT(kept, 200);
}

// The script pairs 1, 2, 3 and 4 with their equals, skips the 9 of the subject and sets 5 against
// 7. That is 4 identities over a length of 6, gap included.
TEST(HspTest, IdentitiesFollowTheScript) {
  const std::vector<uint8_t> query{1, 2, 3, 4, 5, 6}, subject{1, 2, 9, 3, 4, 7};
  QuorlScoringOptions options{};
  options.program = kQuorlp;
  Quorl_HSP* hsp = testing::new_hsp({1, 0, 5, 0, 6});
  int32_t length = 0;
  // Without a script the ranges of 5 and 6 letters cannot be paired off, and the call reports -1.
  EXPECT_EQ(Quorl_HSPGetNumIdentities(query.data(), subject.data(), hsp, &options, &length), -1);
  hsp->edit_script = new_script({{OpSub, 2}, {OpDel, 1}, {OpSub, 3}});
  EXPECT_EQ(Quorl_HSPGetNumIdentities(query.data(), subject.data(), hsp, &options, &length), 0);
  EXPECT_EQ(hsp->identities, 4);
  EXPECT_EQ(length, 6);
  int32_t gaps, gap_opens;
  Quorl_HSPCalcLengthAndGaps(hsp, &length, &gaps, &gap_opens);
  EXPECT_EQ(length, 6);
  EXPECT_EQ(gaps, 1);
  EXPECT_EQ(gap_opens, 1);

  QuorlHitSavingOptions limits{};
  // 4 of 6 is 66.67 percent, so 66 passes and 67 rejects. The length of 6 just meets its minimum.
  limits.identity_percent = 66.0;
  limits.length_min = 6;
  const auto rejected = [&] {
    return Quorl_HSPTestIdentityAndLength(kQuorlp, hsp, query.data(), subject.data(), &options,
                                          &limits);
  };
  EXPECT_FALSE(rejected());
  limits.identity_percent = 67.0;
  EXPECT_TRUE(rejected());
  // Clearing the limits first leaves the length as the sole reason for the rejection.
  limits = {};
  limits.length_min = 7;
  EXPECT_TRUE(rejected());

  // Out of frame the subject is nucleotides: two codons, a residue and a codon alone, one
  // nucleotide on, one codon.
  const std::vector<uint8_t> protein{1, 2, 9, 3}, frames{1, 0, 0, 2, 0, 0, 8, 0, 0, 0, 3, 0, 0};
  GapEditScriptDelete(hsp->edit_script);
  // The pairs read nucleotides 0 and 3, the deletion skips 6 to 8, the insertion skips the
  // protein's 9, and the shift moves from 9 to 10, where the last 3 is found. The shift adds
  // nothing to the length: 2 + 1 + 1 + 1 = 5.
  hsp->edit_script = new_script({{OpSub, 2}, {OpDel, 1}, {OpIns, 1}, {OpShiftFwd1, 1}, {OpSub, 1}});
  options.program = kTquorln;
  options.out_of_frame = true;
  EXPECT_EQ(Quorl_HSPGetNumIdentities(protein.data(), frames.data(), hsp, &options, &length), 0);
  EXPECT_EQ(hsp->identities, 3);
  EXPECT_EQ(length, 5);

  // A pair between two shifts, and one between a shift and a gap, stand in no run of their own.
  const std::vector<uint8_t> shifted{0, 1, 0, 0, 0, 2, 0, 0, 0, 0, 0, 3};
  GapEditScriptDelete(hsp->edit_script);
  hsp->edit_script =
      new_script({{OpShiftFwd1, 1}, {OpShiftFwd1, 1}, {OpDel, 1}, {OpIns, 1}, {OpSub, 1}});
  // The first shift leads to nucleotide 1 and the pair there moves on to 4; the second leads to 5
  // and its pair to 8. The deletion then goes to 11, where the final pair is. Missing the two
  // pairs after the shifts would give 1 identity.
  EXPECT_EQ(Quorl_HSPGetNumIdentities(protein.data(), shifted.data(), hsp, &options, &length), 0);
  EXPECT_EQ(hsp->identities, 3);
  EXPECT_EQ(length, 5);
  Quorl_HSPFree(hsp);
}

// Positions are counted from 1 with both ends included, so offsets 10 to 20 read 11 to 20. A
// translated side is scaled by three: frame 2 starts at 3 * 10 + 1 + 1 = 32. On the minus strand
// places count from the far end: frame -3 of 300 letters starts at 300 - 3 * 30 - 2 = 208. For
// kQuorln it is the subject that reads backwards, while the query keeps rising.
TEST(HspTest, ReportPositionsReadBackwardsOnTheMinusStrand) {
  struct Case {
    QuorlProgramNumber program;
    int16_t query_frame, subject_frame;
    int32_t q_start, q_end, s_start, s_end;
  };
  for (const Case& c : {Case{kQuorln, 1, 1, 11, 20, 31, 42},
                        {kQuorln, -1, 1, 81, 90, 42, 31},
                        {kQuorlx, 2, 0, 32, 61, 31, 42},
                        {kQuorlx, -1, 0, 70, 41, 31, 42},
                        {kTquorln, 0, -3, 11, 20, 208, 173},
                        {kTquorlx, 1, 1, 31, 60, 91, 126}}) {
    Quorl_HSP* hsp = testing::new_hsp({1, 10, 20, 30, 42});
    hsp->query.frame = c.query_frame;
    hsp->subject.frame = c.subject_frame;
    int32_t q_start, q_end, s_start, s_end;
    Quorl_HSPGetAdjustedOffsets(c.program, hsp, 100, 300, &q_start, &q_end, &s_start, &s_end);
    EXPECT_EQ(q_start, c.q_start) << c.program;
    EXPECT_EQ(q_end, c.q_end) << c.program;
    EXPECT_EQ(s_start, c.s_start) << c.program;
    EXPECT_EQ(s_end, c.s_end) << c.program;
    Quorl_HSPFree(hsp);
  }
}

// Windows of a long subject read like the whole frame, and end at fences where they were cut.
TEST(HspTest, TranslatedWindowsMatchTheWholeFrame) {
  std::vector<uint8_t> code(64), bases(20001);
  for (size_t i = 0; i < code.size(); ++i) code[i] = static_cast<uint8_t>(1 + i % 20);
  uint32_t state = 7;
  // The top two bits choose one of the bases 1, 2, 4 and 8. The low bits of such a generator
  // repeat after short periods and would make poor sequences.
  for (uint8_t& base : bases) base = 1 << ((state = state * 1664525 + 1013904223) >> 30);
  QuorlSequenceBlk subject{};
  subject.sequence = subject.buffer_start = bases.data();
  subject.length = static_cast<int32_t>(bases.size());

  for (const int16_t frame : {1, 2, 3, -1, -2, -3}) {
    QuorlTargetTranslation *windows = nullptr, *whole = nullptr;
    // The first translation is asked for several places in turn and may keep state between them;
    // the second serves as the reference.
    QuorlTargetTranslationNew(&subject, code.data(), kTquorln, false, &windows);
    QuorlTargetTranslationNew(&subject, code.data(), kTquorln, false, &whole);
    Quorl_HSP hsp{};
    // An offset of -1 asks for the whole frame.
    hsp.subject = {frame, -1, 0, 0};
    int32_t length;
    const uint8_t* expected = Quorl_HSPGetTargetTranslation(whole, &hsp, &length);
    EXPECT_EQ(length, (20001 - (std::abs(frame) - 1)) / 3);
    // The order matters: a near neighbour of the first place, then the start of the frame, a place
    // close to its end and a step back. Together they cover staying in a window and moving it
    // either way.
    for (const int32_t offset : {3000, 3100, 0, 6600, 2000}) {
      hsp.subject = {frame, offset, offset + 50, offset};
      int32_t end;
      const uint8_t* window = Quorl_HSPGetTargetTranslation(windows, &hsp, &end);
      const int32_t first = std::max(offset - 700, 0);
      // The returned pointer is indexed by places in the whole frame, wherever the window starts.
      // The 700 residues on both sides of the offset must agree, cut off at the ends of the frame.
      EXPECT_TRUE(
          std::equal(expected + first, expected + std::min(offset + 700, length), window + first))
          << frame << " " << offset;
      if (end < length) {
        EXPECT_EQ(window[end], kFenceCode);
      }
    }
    QuorlTargetTranslationFree(windows);
    QuorlTargetTranslationFree(whole);
  }
}

}  // namespace
}  // namespace quorl

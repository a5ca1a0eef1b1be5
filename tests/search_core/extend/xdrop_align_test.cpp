/*
 * Holds the gapped X-drop aligners against an exhaustive search, against one another and against a
 * few small cases worked by hand, mostly on random sequences. The fixture frames plain letters
 * with zeros, aligns them with the shared workspace and score parameters, and can turn a set of
 * score rows into 16-bit ones. Two tests go below that level and fill in XDropProblem themselves,
 * so that the vector code meets exactly the input of the plain code. Elsewhere the workspace
 * carries the drop-off into the aligner, so a test sets it before its first call.
 */
#include "search_core/extend/xdrop_align.h"

#include "search_core/engine/instructions.h"
#include "search_core/extend/xdrop_core.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

class XDropAlignTest : public testing::AlignmentTest {
 protected:
  // Memberwise equality lets a test compare a whole outcome at once. a and b count the letters
  // that the alignment takes in from either sequence, so aligning nothing gives 0, 0, 0.
  struct Found {
    int32_t score, a, b;
    bool operator==(const Found&) const = default;
  };
  // Forward from the start of both, whose letters begin at index 1.
  Found align(const testing::Letters& a, const testing::Letters& b, bool reverse = false) {
    Found found;
    // Forward, the pointer rests on the leading sentinel and the first letter is at index 1.
    // Backward, it rests on the first letter itself, so the letters have the indices 0 to length -
    // 1 and are taken from the last one down.
    const auto from = [reverse](const testing::Letters& x) { return x.data() + (reverse ? 1 : 0); };
    found.score = Quorl_SemiGappedAlign(
        from(a), from(b), static_cast<int32_t>(a.size()) - 2, static_cast<int32_t>(b.size()) - 2,
        &found.a, &found.b, true, nullptr, workspace, &score_params, 0, false, reverse, nullptr);
    return found;
  }
  // With a sentinel on both sides, as all sequences have.
  static testing::Letters framed(const testing::Letters& letters) {
    // Both ends keep the zero that the vector is filled with: {4, 4} becomes {0, 4, 4, 0}.
    testing::Letters result(letters.size() + 2, 0);
    std::copy(letters.begin(), letters.end(), result.begin() + 1);
    return result;
  }
  // Gives each of `count` letters or positions a short row with the same scores.
  static std::vector<int16_t> shorten(XDropRows* rows, size_t count) {
    // The rows handed back point into this buffer, so the caller has to keep the returned vector
    // for as long as it aligns with them. Start and direction are carried over from the old rows.
    std::vector<int16_t> cells(count * ShortScoreRows::kStride);
    for (size_t i = 0; i < count; ++i) {
      std::copy_n(rows->of(static_cast<int32_t>(i)), 28, &cells[i * ShortScoreRows::kStride]);
    }
    *rows = {{}, nullptr, rows->first, rows->step, XDropRows::kShortPositions, {cells.data()}};
    return cells;
  }
};

TEST_F(XDropAlignTest, WithoutADropTheScoreIsThatOfAllAlignments) {
  // With a drop-off this large pruning should play no part, which is what makes the exhaustive
  // score a fair reference.
  workspace->gap_x_dropoff = 15000;
  for (int round = 0; round < 60; ++round) {
    const testing::Letters a = random_letters(random(1, 200), 1, 20);
    const testing::Letters b = mutate(a, 4, 1, 20);
    EXPECT_EQ(align(framed(a), framed(b)).score, exhaustive_score(a, b, proteins, false));
    // A backward alignment is anchored at the ends of both sequences, which is the same problem as
    // a forward one over reversed copies.
    const testing::Letters a_back(a.rbegin(), a.rend()), b_back(b.rbegin(), b.rend());
    EXPECT_EQ(align(framed(a), framed(b), true).score,
              exhaustive_score(a_back, b_back, proteins, false));
  }
}

// Every form of the aligner, with sequences, scores and costs of all kinds.
TEST_F(XDropAlignTest, VectorAndPlainInstructionsAgree) {
  // Separate memories, because the traces of both forms have to exist side by side until they are
  // followed back below.
  GapDPMemory memory, other;
  const Instructions best = best_instructions();
  for (int round = 0; round < 4000; ++round) {
    // Even rounds are held down to AVX2, so a processor with more than that runs both vector
    // forms. On a lesser one std::min leaves its best in place.
    usable_instructions = round % 2 ? best : std::min(best, Instructions::kAvx2);
    const int32_t scale = random(0, 3) == 0 ? 32 : 1;
    SQuorlScoreMatrix matrix(28, 28);
    for (size_t i = 0; i < 28; ++i) {
      for (size_t j = 0; j < 28; ++j)
        matrix[i][j] = scale * random(i == j ? 1 : -5, i == j ? 11 : 1);
    }
    // Letters are drawn from 0 to 27 here, so this forbidden pair does turn up in the sequences.
    matrix[0][5] = kScoreMin;
    const testing::Letters a = framed(random_letters(random(1, 250), 0, 27));
    testing::Letters b = framed(mutate(a, random(2, 20), 0, 27));
    const int32_t a_length = static_cast<int32_t>(a.size()) - 2;
    const int32_t b_length = static_cast<int32_t>(b.size()) - 2;
    const bool reverse = random(0, 1);
    XDropProblem problem;
    // The start lies one step outside the letters: index 0 going forward, a_length + 1 going
    // backward. Row 1 is thus the first real letter in either direction, and the columns follow
    // the same rule.
    problem.rows = {matrix, a.data(), reverse ? a_length + 1 : 0, reverse ? -1 : 1,
                    XDropRows::kLetters};
    // Declared outside the loop over the modes since problem.rows may point into it. All a.size()
    // positions get a row, the sentinels included, as a backward walk starts from the last one.
    std::vector<int16_t> short_rows;
    if (random(0, 1)) short_rows = shorten(&problem.rows, a.size());
    problem.row_count = a_length;
    problem.columns = b.data() + (reverse ? b_length + 1 : 0);
    problem.column_step = reverse ? -1 : 1;
    problem.column_count = b_length;
    problem.gap_next = scale * random(random(0, 9) ? 1 : 0, 3);
    // The first letter of a gap pays for opening and extending together. With scale 1, an opening
    // cost of 5 and 2 for each letter, gap_first is 7, and a drawn drop-off of 3 is raised to 7 as
    // well.
    problem.gap_first = scale * random(0, 12) + problem.gap_next;
    problem.x_dropoff = std::max(problem.gap_first, scale * random(1, 80));

    for (const XDropMode mode :
         {XDropMode::kScore, XDropMode::kRestricted, XDropMode::kTraceback}) {
      // The traceback mode has to stay last in the list: the fence is written into b itself, which
      // the earlier modes of this round must see without it.
      if (mode == XDropMode::kTraceback && random(0, 9) == 0) {
        b[static_cast<size_t>(random(0, b_length + 1))] = kFenceCode;
      }
      XDropResult fast{};
      if (!xdrop_align_in_vectors(problem, mode, &memory, &fast)) {
        GTEST_SKIP() << "no such processor";
      }
      const XDropResult plain = xdrop_align_plain(problem, mode, &other);
      ASSERT_EQ(fast.fence_hit, plain.fence_hit);
      // Once both forms have met the fence, neither score nor end is compared.
      if (plain.fence_hit) continue;
      ASSERT_EQ(fast.score, plain.score);
      ASSERT_EQ(fast.row, plain.row);
      ASSERT_EQ(fast.column, plain.column);
      if (mode != XDropMode::kTraceback) continue;
      GapPrelimEditBlock fast_ops, plain_ops;
      xdrop_trace_back(fast, memory, &fast_ops);
      xdrop_trace_back(plain, other, &plain_ops);
      // Comparing the sizes first keeps the loop from indexing past the end of the plain
      // operations.
      ASSERT_EQ(fast_ops.edit_ops.size(), plain_ops.edit_ops.size());
      for (size_t i = 0; i < fast_ops.edit_ops.size(); ++i) {
        ASSERT_EQ(fast_ops.edit_ops[i].op, plain_ops.edit_ops[i].op);
        ASSERT_EQ(fast_ops.edit_ops[i].count, plain_ops.edit_ops[i].count);
      }
    }
  }
}

// Alignments of all lengths, with gaps that lead far away from where they start and pairs that are
// worth a gap on both sides.
TEST_F(XDropAlignTest, BothHalvesTogetherGiveWhatEachGivesAlone) {
  GapDPMemory memory;
  const auto join = [](testing::Letters left, const testing::Letters& right) {
    left.insert(left.end(), right.begin(), right.end());
    return framed(left);
  };
  const Instructions best = best_instructions();
  for (int round = 0; round < 6000; ++round) {
    usable_instructions = round % 2 ? best : std::min(best, Instructions::kAvx2);
    SQuorlScoreMatrix matrix = proteins.matrix;
    if (random(0, 1)) {
      const int32_t highest = random(1, 20);
      for (size_t i = 1; i < 28; ++i) {
        for (size_t j = 1; j < 28; ++j) matrix[i][j] = random(-highest, i == j ? highest : 1);
      }
    }
    // Where few letters occur, much is alike far away from there, too.
    const int32_t last = random(0, 5) ? 22 : random(2, 5);
    // The nested draw favours short sequences. Only the right half may be empty in a.
    const testing::Letters left_a = random_letters(random(1, random(1, 400)), 1, last);
    const testing::Letters right_a = random_letters(random(0, random(0, 400)), 1, last);
    const int32_t every = random(2, 12);
    const testing::Letters left_b = mutate(left_a, every, 1, last);
    const testing::Letters right_b = mutate(right_a, every, 1, last);
    const testing::Letters a = join(left_a, right_a);
    testing::Letters b = join(left_b, right_b);
    if (random(0, 9) == 0)
      b[static_cast<size_t>(random(0, static_cast<int32_t>(b.size()) - 1))] = 0;

    // One row for each position of a, sentinels included, holding what the matrix gives for the
    // letter there. Both ways of looking up scores therefore describe the same problem.
    SQuorlScoreMatrix profile(a.size(), 28);
    const bool by_position = random(0, 1);
    // Profile databases have scaled scores.
    const int32_t scale = by_position && random(0, 1) ? random(50, 170) : 1;
    for (size_t i = 0; i < a.size(); ++i) {
      for (size_t j = 0; j < 28; ++j) {
        // The floor keeps scaled entries from sinking below kScoreMin.
        profile[i][j] = std::max(scale * matrix[a[i]][j], kScoreMin);
      }
    }
    XDropProblem left;
    // With 3 letters on the left and 2 on the right, a holds them at 1 to 3 and 4 to 5. The left
    // half starts at 4 and steps down to 3, the right half starts at 3 and steps up to 4, so each
    // starts on the neighbouring letter of the other.
    left.rows = {by_position ? ScoreRows(profile) : ScoreRows(matrix), a.data(),
                 static_cast<int32_t>(left_a.size()) + 1, -1,
                 by_position ? XDropRows::kPositions : XDropRows::kLetters};
    left.row_count = static_cast<int32_t>(left_a.size());
    left.columns = b.data() + left_b.size() + 1;
    left.column_step = -1;
    left.column_count = static_cast<int32_t>(left_b.size());
    left.gap_next = scale * (random(0, 9) ? 1 : random(0, 3));
    left.gap_first = scale * random(1, 12) + left.gap_next;
    // Gaps of thirty letters fit into a register, but not what follows from them.
    left.x_dropoff = random(0, 1) ? std::max(left.gap_first, scale * random(10, 60))
                                  : left.gap_first + 28 * left.gap_next;
    // Costs of 134,217,728 are far outside the range of 16 bits, and the drop-off still equals the
    // cost of a gap's first letter.
    if (round % 100 == 0) left.gap_first = left.gap_next = left.x_dropoff = 1 << 27;
    std::vector<int16_t> short_profile;
    if (by_position && random(0, 1)) short_profile = shorten(&left.rows, a.size());
    // Copied only after costs and rows are final, so both halves share them, and short_profile has
    // to outlive both.
    XDropProblem right = left;
    right.rows.first = static_cast<int32_t>(left_a.size());
    right.rows.step = right.column_step = 1;
    right.row_count = static_cast<int32_t>(right_a.size());
    right.columns = b.data() + left_b.size();
    right.column_count = static_cast<int32_t>(right_b.size());

    const XDropBothWays both = xdrop_align_both_ways(left, right, &memory);
    for (const auto& [problem, found] : {std::pair(left, both.left), {right, both.right}}) {
      if (problem.row_count == 0 || problem.column_count == 0) {
        EXPECT_EQ(found.score, 0);
        continue;
      }
      // The memory can be used again, as only numbers already held in both are compared, not a
      // trace.
      const XDropResult plain = xdrop_align_plain(problem, XDropMode::kScore, &memory);
      ASSERT_EQ(found.score, plain.score);
      ASSERT_EQ(found.row, plain.row);
      ASSERT_EQ(found.column, plain.column);
    }
  }
}

TEST_F(XDropAlignTest, OperationsScoreWhatTheAlignerReports) {
  workspace->gap_x_dropoff = 64;
  for (int round = 0; round < 100; ++round) {
    const testing::Letters a = random_letters(random(1, 300), 1, 20);
    const testing::Letters b = mutate(a, 4, 1, 20);
    const testing::Letters a_framed = framed(a), b_framed = framed(b);
    GapPrelimEditBlock block, none;
    int32_t a_offset, b_offset;
    const int32_t score = ALIGN_EX(a_framed.data(), b_framed.data(), static_cast<int32_t>(a.size()),
                                   static_cast<int32_t>(b.size()), &a_offset, &b_offset, &block,
                                   workspace, &score_params, 0, false, false, nullptr);
    // The first block stands for the half before the start. It stays empty because this alignment
    // only runs forward.
    GapEditScript* script = Quorl_PrelimEditBlockToGapEditScript(&none, &block);
    if (!script) {
      EXPECT_EQ(score, 0);
      continue;
    }
    int32_t a_end, b_end;
    // Adds up the score anew by following the script over the unframed letters, so a wrong
    // operation shows even if the aligner's own score is right.
    EXPECT_EQ(script_score(*script, a, 0, b, 0, proteins, &a_end, &b_end), score);
    EXPECT_EQ(a_end, a_offset);
    EXPECT_EQ(b_end, b_offset);
    GapEditScriptDelete(script);
  }
}

TEST_F(XDropAlignTest, NothingToAlignAndNothingThatScoresGiveZero) {
  workspace->gap_x_dropoff = 5;  // raised to the cost of a gap
  const Found nothing{0, 0, 0};
  EXPECT_EQ(align(framed({}), framed({4, 4})), nothing);
  EXPECT_EQ(align(framed({4, 4}), framed({})), nothing);
  // A single pair that scores below zero is worth less than no alignment, so both offsets stay 0
  // too.
  EXPECT_EQ(align(framed({4}), framed({20})), nothing);
  // C scores 9 with itself and A -4 with W: a drop of 8 is bridged, one of 16 is not.
  EXPECT_EQ(align(framed({3, 1, 1, 3}), framed({3, 20, 20, 3})).a, 4);
  // Across all nine pairs the score would be 9 - 20 + 27 = 16 and beat the 9 of the first pair, so
  // only the drop can end the alignment at 1.
  EXPECT_EQ(align(framed({3, 1, 1, 1, 1, 1, 3, 3, 3}), framed({3, 20, 20, 20, 20, 20, 3, 3, 3})).a,
            1);
}

TEST_F(XDropAlignTest, TheRestrictedFormFindsGapsInEveryTenthRowOnly) {
  workspace->gap_x_dropoff = 38;
  const testing::Letters a = random_letters(60, 1, 20);
  // A gap after 10 letters falls on a row where the restricted form may open one, a gap after 15
  // does not.
  for (const size_t gap_at : {10u, 15u}) {
    testing::Letters b = a;
    b.insert(b.begin() + static_cast<ptrdiff_t>(gap_at), {1, 1, 1});
    const testing::Letters a_framed = framed(a), b_framed = framed(b);
    int32_t a_offset, b_offset;
    const int32_t restricted =
        s_RestrictedGappedAlign(a_framed.data(), b_framed.data(), 60, 63, &a_offset, &b_offset,
                                workspace, &score_params, 0, false);
    const Found full = align(a_framed, b_framed);
    // Reaching the end of a shows that the full form does cross the gap with this drop-off.
    EXPECT_EQ(full.a, 60);
    if (gap_at == 10) {
      EXPECT_EQ(restricted, full.score);
    } else {
      EXPECT_LT(restricted, full.score);
    }
  }
}

TEST_F(XDropAlignTest, PackedSubjectsAlignLikeUnpackedOnes) {
  use_nucleotides(1, -3);
  set_gap_costs(5, 2);
  workspace->gap_x_dropoff = 30;
  for (int round = 0; round < 50; ++round) {
    const testing::Letters query = framed(random_letters(random(20, 200), 0, 3));
    testing::Letters subject = mutate(query, 10, 0, 3);
    // Cut to whole bytes, as four letters go into one.
    subject.resize(subject.size() / 4 * 4);
    testing::Letters packed(subject.size() / 4);
    // The first letter takes the highest two bits: 1, 2, 3, 0 becomes 01101100, or 108.
    for (size_t i = 0; i < subject.size(); ++i) packed[i / 4] |= subject[i] << (6 - 2 * (i % 4));

    const auto length = static_cast<int32_t>(query.size()) - 2;
    const auto subject_length = static_cast<int32_t>(subject.size());
    // Backward from the end, and forward from the second byte on.
    for (const bool reverse : {true, false}) {
      // Forward, the packed aligner gets the start of the data but begins with the byte after it,
      // at letter 4. The plain one gets a pointer to letter 3, whose index 1 is that same letter.
      const int32_t from = reverse ? 0 : 4;
      int32_t q, s, s_plain, q_plain;
      const int32_t score =
          s_QuorlAlignPackedNucl(query.data() + (reverse ? 1 : 0), packed.data(), length,
                                 subject_length - from, &q, &s, workspace, &score_params, reverse);
      // The subject goes first here, so lengths and offsets swap places compared with the packed
      // call.
      const int32_t plain = Quorl_SemiGappedAlign(
          subject.data() + (reverse ? 0 : 3), query.data() + (reverse ? 1 : 0),
          subject_length - from, length, &s_plain, &q_plain, true, nullptr, workspace,
          &score_params, 0, false, reverse, nullptr);
      EXPECT_EQ(score, plain);
      EXPECT_EQ(q, q_plain);
      EXPECT_EQ(s, s_plain);
    }
  }
}

}  // namespace
}  // namespace quorl

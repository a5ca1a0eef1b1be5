/*
 * Checks the X-drop aligners against a slow reference that visits each cell of the matrix.
 * align_all_cells yields the expected score and end cell, while the fixture copies the same Costs
 * into the GapAlignBlk that the aligners read. A pair function translates matrix coordinates into
 * letters, so the reference knows nothing of direction, profiles or packing. Costs and pair scores
 * must both be in the block before an aligner is called. Where operations are asked for, they are
 * replayed to see that they cost what the score claims.
 */
#include "legacy_engine/extend/xdrop_align.h"

#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

using testing::Letters;

// Far below any real score, yet far enough from the lower end of int32_t that a cost of 32767 can
// still be subtracted without overflow.
constexpr int32_t kNever = -100'000'000;

struct Costs {
  int32_t open, extend, decline, x_dropoff;
  int32_t decline_first;  // of the first pair of all
};

// Every cell of the whole matrix, by the rules of the X-drop.
template <class Pair>
XDropExtent align_all_cells(int32_t rows, int32_t columns, Pair pair, const Costs& costs) {
  // best belongs to an alignment that ends in this cell. The other two are paid in advance:
  // column_gap is what remains after a gap into the next row, declined what remains after
  // declining the next pair on the diagonal. The next row therefore takes them over without a
  // further charge.
  struct Cell {
    int32_t best = kNever, column_gap = kNever, declined = kNever;
  };
  const int32_t first_gap = costs.open + costs.extend;
  XDropExtent found;
  std::vector<Cell> above(static_cast<size_t>(columns + 1)), row(above.size());
  int32_t first_row_end = 0;  // pairs that begin in its last cell are not looked at
  // The first row is a single gap from the corner, cut where it costs more than the drop-off. With
  // open 11, extend 1 and a drop-off of 20 it ends at column 9, which scores -20; the cells after
  // it stay at kNever.
  for (int32_t i = 0; i <= columns; ++i) {
    const int32_t score = i == 0 ? 0 : -costs.open - i * costs.extend;
    if (score < -costs.x_dropoff) break;
    above[i] = {score, score - first_gap, score - first_gap - costs.decline};
    first_row_end = i;
  }
  above[0].declined = -costs.decline_first;
  for (int32_t j = 1; j <= rows; ++j) {
    int32_t row_gap = kNever;
    for (int32_t i = 0; i <= columns; ++i) {
      const bool has_pair = i > 0 && (j > 1 || i <= first_row_end);
      const int32_t declined = has_pair ? above[i - 1].declined : kNever;
      // A declined pair feeds both kinds of gap, so a gap right behind it pays for extension but
      // not for opening.
      const int32_t column_gap = std::max(above[i].column_gap, declined);
      row_gap = std::max(row_gap, declined);
      int32_t score = std::max({declined, column_gap, row_gap});
      if (has_pair) score = std::max(score, above[i - 1].best + pair(j, i));
      // After a swap this row still holds older values, so the cell is emptied before it can be
      // skipped.
      row[i] = {};
      // row_gap may stay uncharged on a skip: it is no better than the score that just failed, and
      // found.score never falls, so it fails in the next cell too.
      if (found.score - score > costs.x_dropoff) continue;
      // Among equal scores the first cell in row order wins, and the aligners have to agree on
      // that.
      if (score > found.score) found = {score, j, i};
      row_gap = std::max(row_gap - costs.extend, score - first_gap);
      row[i] = {score, std::max(column_gap - costs.extend, score - first_gap),
                std::max(declined, score - costs.open) - costs.decline};
    }
    std::swap(above, row);
  }
  return found;
}

class LegacyXDropTest : public testing::AlignmentTest {
 protected:
  // A failed ASSERT leaves only this helper; the calling test goes on.
  static void expect_same(const XDropExtent& a, const XDropExtent& b) {
    ASSERT_EQ(a.score, b.score);
    ASSERT_EQ(a.first, b.first);
    ASSERT_EQ(a.second, b.second);
  }
  Costs random_costs() {
    const int32_t open = random(0, 12), extend = random(0, 3);
    // The drop-off must allow a gap of one letter. Otherwise the first row would end at column 0
    // and the reference would not look at the very first pair.
    const int32_t x_dropoff = std::max(open + extend, random(1, 60));
    // 32767 exceeds every drop-off used here, so in about half of the rounds a declined pair
    // cannot survive.
    const int32_t decline = random(0, 1) ? 32767 : random(1, 30);
    return {open, extend, decline, x_dropoff, open + extend + decline};
  }
  void use(const Costs& costs) {
    align.gap_open = costs.open;
    align.gap_extend = costs.extend;
    align.decline_align = costs.decline;
    align.x_dropoff = costs.x_dropoff;
  }
  // Letters with a sentinel on both sides.
  static Letters framed(const Letters& letters) {
    Letters result(letters.size() + 2, 0);
    std::copy(letters.begin(), letters.end(), result.begin() + 1);
    return result;
  }

  GapAlignBlk align;
};

TEST_F(LegacyXDropTest, FindsWhatTheWholeMatrixHolds) {
  testing::with_each_form([&] {
    for (int round = 0; round < 1500; ++round) {
      const Letters a = framed(random_letters(random(1, 90), 1, 20));
      const Letters b = framed(mutate(a, random(2, 15), 1, 20));
      const auto a_length = static_cast<int32_t>(a.size()) - 2;
      const auto b_length = static_cast<int32_t>(b.size()) - 2;
      const bool reverse = random(0, 1), by_position = random(0, 1);
      const int32_t offset = by_position && !reverse ? random(0, 5) : 0;

      // Going forward, row j reads profile row j + offset, so the highest index is a_length +
      // offset and one row more is needed.
      SQuorlScoreMatrix profile(static_cast<size_t>(a_length + offset + 1), 28);
      for (size_t i = 0; i < profile.row_count(); ++i) {
        for (size_t j = 0; j < 28; ++j) profile[i][j] = random(-6, 4);
      }
      align.scores = by_position ? PairScores::of_positions(profile) : PairScores(&proteins);
      const auto pair = [&](int32_t j, int32_t i) {
        const uint8_t letter = b[static_cast<size_t>(reverse ? b_length + 1 - i : i)];
        // Reverse calls receive a pointer to the first letter instead of the sentinel before it,
        // and profile rows count from there. With 10 letters, j = 1 means letter 10 and profile
        // row 9.
        const int32_t row = reverse ? a_length + 1 - j : j;
        if (by_position)
          return profile[static_cast<size_t>(reverse ? row - 1 : row + offset)][letter];
        return proteins.matrix[a[static_cast<size_t>(row)]][letter];
      };

      const Costs costs = random_costs();
      use(costs);
      const XDropExtent expected = align_all_cells(a_length, b_length, pair, costs);
      const int32_t from = reverse ? 1 : 0;
      expect_same(SEMI_G_ALIGN_EX(a.data() + from, b.data() + from, a_length, b_length, nullptr,
                                  &align, offset, false, reverse),
                  expected);

      // The operations lead to the same cell and cost what the score says.
      std::vector<int32_t> operations;
      expect_same(SEMI_G_ALIGN_EX(a.data() + from, b.data() + from, a_length, b_length, &operations,
                                  &align, offset, false, reverse),
                  expected);
      int32_t score = 0, j = 0, i = 0;
      bool after_declined = false;
      for (const int32_t operation : operations) {
        if (operation == kAlignedPair) {
          score += pair(++j, ++i);
        } else if (operation == kDeclinedPair) {
          // A run of declined pairs pays for opening once, and at j = 0 for one extension as well,
          // like decline_first. With open 5, extend 1 and decline 10, two declined pairs at the
          // start cost 5 + 1 + 10 + 10 = 26.
          if (!after_declined) score -= costs.open + (j == 0 ? costs.extend : 0);
          score -= costs.decline;
          ++j, ++i;
        } else {
          score -= (after_declined ? 0 : costs.open) + std::abs(operation) * costs.extend;
          (operation > 0 ? i : j) += std::abs(operation);
        }
        after_declined = operation == kDeclinedPair;
      }
      ASSERT_EQ(score, expected.score);
      ASSERT_EQ(j, expected.first);
      ASSERT_EQ(i, expected.second);
    }
  });
}

TEST_F(LegacyXDropTest, PackedSubjectsAlignLikeTheWholeMatrix) {
  align.scores = PairScores(&nucleotides);
  testing::with_each_form([&] {
    for (int round = 0; round < 1000; ++round) {
      const Letters query = framed(random_letters(random(1, 80), 0, 3));
      Letters subject = mutate(query, random(2, 15), 0, 3);
      // Fills up to whole bytes and adds at least one letter: 10 letters become 12, and 12 become
      // 16.
      subject.resize(subject.size() / 4 * 4 + 4);
      Letters packed(subject.size() / 4);
      // The first of four letters takes the highest bits: 1, 2, 3, 0 give 64 + 32 + 12 + 0 = 108.
      for (size_t i = 0; i < subject.size(); ++i) packed[i / 4] |= subject[i] << (6 - 2 * (i % 4));

      const bool reverse = random(0, 1);
      const auto columns = static_cast<int32_t>(query.size()) - 2;
      // Going forward the first byte lies before the alignment, as a sentinel would. Of 12
      // letters, 4 to 11 are aligned forward, and 11 down to 0 in reverse.
      const auto rows = static_cast<int32_t>(subject.size()) - (reverse ? 0 : 4);
      Costs costs = random_costs();
      costs.decline = 32767;
      // Here the reference charges a declined first pair like a gap of one letter, without the
      // cost of declining.
      costs.decline_first = costs.open + costs.extend;
      use(costs);
      const auto pair = [&](int32_t j, int32_t i) {
        return nucleotides.matrix[subject[static_cast<size_t>(reverse ? rows - j : 3 + j)]]
                                 [query[static_cast<size_t>(reverse ? columns + 1 - i : i)]];
      };
      const XDropExtent expected = align_all_cells(rows, columns, pair, costs);
      const XDropExtent found = ALIGN_packed_nucl(query.data() + (reverse ? 1 : 0), packed.data(),
                                                  columns, rows, &align, reverse);
      // The aligner counts the query first, whereas the matrix has the subject in its rows, so the
      // two ends change places.
      expect_same({found.score, found.second, found.first}, expected);
    }
  });
}

// A profile that a sequence without letter at some place came with is only searched up to it.
TEST_F(LegacyXDropTest, ALetterOfCodeZeroEndsTheScoreOfAProfile) {
  SQuorlScoreMatrix profile(12, 28);
  for (size_t i = 0; i < 12; ++i) profile[i][5] = 4;
  align.scores = PairScores::of_positions(profile);
  use({11, 1, 32767, 20, 0});
  Letters query = framed(Letters(11, 5));
  const Letters subject = framed(Letters(11, 5));
  query[7] = 0;
  const auto score = [&](std::vector<int32_t>* operations, bool reverse) {
    const int32_t from = reverse ? 1 : 0;
    return SEMI_G_ALIGN_EX(query.data() + from, subject.data() + from, 11, 11, operations, &align,
                           0, false, reverse)
        .score;
  };
  // Six letters of score 4 come before the zero at place 7; from the other end there are four, at
  // places 11 down to 8.
  EXPECT_EQ(score(nullptr, false), 6 * 4);
  EXPECT_EQ(score(nullptr, true), 4 * 4);
  std::vector<int32_t> operations;
  // With operations requested the zero does not stop the alignment, and all 11 places score.
  EXPECT_EQ(score(&operations, false), 11 * 4);
}

}  // namespace
}  // namespace quorl

/*
 * Checks that the limits found for start points are no lower than what the gapped aligner scores
 * from there, that they are nearly always exact for chance words, and that they are refused where
 * they cannot be given. `random_pair` makes the sequences and `gapped_score` the score to compare
 * with. `limits` also writes the drop-off into the workspace, so it has to be called before
 * `gapped_score`, and after `use_nucleotides`, which replaces the workspace.
 */
#include "search_core/extend/gapped_limits.h"

#include "search_core/extend/xdrop_align.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

constexpr int32_t kWord = 11;

class GappedLimitsTest : public testing::AlignmentTest {
 protected:
  // `bases` and `start` point into the vectors, so the pair must outlive them and its vectors must
  // not be resized meanwhile. Positions in the query count from the letter after the sentinel.
  struct Pair {
    testing::Letters query, subject;  // the query has a sentinel on both sides
    std::vector<uint8_t> packed;
    int32_t q, s;  // inside a common word

    PackedBases bases() const { return {packed.data(), static_cast<int32_t>(subject.size())}; }
    ExtensionStart start() const {
      return {query.data() + 1, static_cast<int32_t>(query.size()) - 2, q, s};
    }
  };

  // Two sequences around a common word, alike or not.
  Pair random_pair() {
    const auto append = [](testing::Letters* letters, const testing::Letters& more) {
      letters->insert(letters->end(), more.begin(), more.end());
    };
    const bool related = random(0, 1);
    const auto flank = [&] { return random_letters(random(0, 60), 0, 3); };
    const testing::Letters word = random_letters(kWord, 0, 3), before = flank(), behind = flank();
    Pair pair;
    append(&pair.subject, before);
    append(&pair.subject, word);
    append(&pair.subject, behind);
    pair.query = {15};
    append(&pair.query, related ? mutate(before, 6, 0, 3) : flank());
    // The next multiple of 4 that is at least 4 letters into the word, and at most 7: with 5
    // letters before, 12. It has to begin a byte, because the aligner takes whole bytes on either
    // side.
    pair.s = static_cast<int32_t>(before.size() + 7) / 4 * 4;
    // This has to come before the word is added, while the size of the query still tells where the
    // word begins.
    pair.q = static_cast<int32_t>(pair.query.size() - 1 - before.size()) + pair.s;
    append(&pair.query, word);
    append(&pair.query, related ? mutate(behind, 6, 0, 3) : flank());
    pair.query.push_back(15);
    pair.packed.resize(pair.subject.size() / 4 + 1);
    for (size_t i = 0; i < pair.subject.size(); ++i) {
      // The first of four bases takes the highest bits: 1, 0, 2, 3 become 64 + 0 + 8 + 3 = 75.
      pair.packed[i / 4] |= static_cast<uint8_t>(pair.subject[i] << (6 - 2 * (i % 4)));
    }
    return pair;
  }

  // The letters before the start are aligned backwards, those from it on forwards, and the two
  // scores add up. The forward call takes pointers one letter and one byte early, which exist
  // because `s` is at least 4.
  int32_t gapped_score(const Pair& pair) {
    const auto [query, length, q, s] = pair.start();
    const PackedBases subject = pair.bases();
    int32_t a, b;
    return s_QuorlAlignPackedNucl(query, subject.bytes, q, s, &a, &b, workspace, &score_params,
                                  true) +
           s_QuorlAlignPackedNucl(query + q - 1, subject.bytes + s / 4 - 1, length - q,
                                  subject.length - s, &a, &b, workspace, &score_params, false);
  }

  GappedLimits limits(int32_t x_dropoff) {
    workspace->gap_x_dropoff = x_dropoff;
    const int32_t gap_first = score_params.gap_open + score_params.gap_extend;
    // The limits work with a drop-off no smaller than the first letter of a gap costs: with costs
    // 5 and 2, a drop-off of 3 becomes 7.
    return {nucleotides.matrix, gap_first, score_params.gap_extend, std::max(x_dropoff, gap_first)};
  }
};

TEST_F(GappedLimitsTest, NoExtensionScoresMore) {
  struct Costs {
    int16_t match, mismatch;
    int32_t gap_open, gap_extend;
  };
  for (const Costs& costs :
       {Costs{1, -3, 5, 2}, {1, -2, 5, 2}, {1, -1, 2, 1}, {2, -3, 4, 2}, {3, -2, 0, 3}}) {
    use_nucleotides(costs.match, costs.mismatch);
    set_gap_costs(costs.gap_open, costs.gap_extend);
    for (int round = 0; round < 800; ++round) {
      const GappedLimits find_limits = limits(random(1, random(0, 3) ? 40 : 127));
      if (!find_limits.has_limits()) continue;
      std::vector<Pair> pairs;
      std::vector<int32_t> scores;
      for (int32_t i = random(1, GappedLimits::kMost); i > 0; --i) {
        pairs.push_back(random_pair());
        scores.push_back(gapped_score(pairs.back()));
      }
      testing::with_each_form([&] {
        for (size_t i = 0; i < pairs.size(); ++i) {
          const ExtensionStart start = pairs[i].start();
          // Beside others, which must not matter.
          const std::vector<ExtensionStart> starts(pairs.size(), start);
          // The batch repeats one start, and a different slot is read for each pair, so the result
          // must not depend on the slot or on how many there are.
          const GappedLimits::Limits found = find_limits(pairs[i].bases(), starts);
          EXPECT_GE(found[i], scores[i]);
          EXPECT_EQ(found[i], find_limits(pairs[i].bases(), {&start, 1})[0]);
        }
      });
    }
  }
}

// Otherwise they would be of no use.
TEST_F(GappedLimitsTest, NearlyAllWordsByChanceHaveTheScoreAsLimit) {
  use_nucleotides(1, -3);
  set_gap_costs(5, 2);
  const GappedLimits find_limits = limits(15);
  int32_t exact = 0;
  constexpr int32_t kRounds = 2000;
  for (int round = 0; round < kRounds; ++round) {
    Pair pair = random_pair();
    pair.query = random_letters(static_cast<int32_t>(pair.query.size()), 0, 3);
    // The seven letters from four before the start to two after it agree. The index in the query
    // is one higher because of the place of the sentinel.
    std::copy_n(pair.subject.begin() + pair.s - 4, 7, pair.query.begin() + pair.q - 3);
    const ExtensionStart start = pair.start();
    exact += find_limits(pair.bases(), {&start, 1})[0] == gapped_score(pair);
  }
  EXPECT_GT(exact, kRounds * 95 / 100);
}

TEST_F(GappedLimitsTest, AmbiguousLettersAndOddScoresHaveNone) {
  use_nucleotides(1, -3);
  set_gap_costs(5, 2);
  Pair pair = random_pair();
  const ExtensionStart start = pair.start();
  constexpr uint8_t kAnyBase = 14;
  // `start` stays valid, as the letters are replaced in place.
  std::ranges::fill(pair.query, kAnyBase);
  EXPECT_EQ(limits(15)(pair.bases(), {&start, 1})[0], GappedLimits::kUnknown);
  EXPECT_FALSE(limits(1000).has_limits());
  // One mismatch now scores -1 and the others -3, so a single penalty no longer describes the
  // matrix.
  nucleotides.matrix[0][2] = -1;
  EXPECT_FALSE(limits(15).has_limits());
}

}  // namespace
}  // namespace quorl

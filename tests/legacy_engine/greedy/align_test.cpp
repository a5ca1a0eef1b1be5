/*
 * Compares greedy extensions of nucleotide alignments with an exhaustive search and with the
 * scores of their own edit scripts, to the right and to the left. The fixture repeats an extension
 * with a packed subject and without a script, and expects the same outcome. The result of an
 * extension is a score or a number of differences, depending on the gap costs, so score_of turns
 * it into a score before it is compared. Tests set the costs first, because the extension and the
 * score helpers read them.
 */
#include "legacy_engine/greedy/align.h"

#include <memory>

#include "runtime/record.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/nucleotide_words.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

using testing::Letters;

// The script runs from the first letter of the alignment to its last, also for an extension to the
// left, which is how read_back walks it.
struct Extension {
  GreedyExtension found;
  std::vector<GapXEditScript> script;
};

class LegacyGreedyAlignTest : public testing::AlignmentTest {
 protected:
  // With a packed subject both ways of comparing letters have to agree.
  Extension extend(Letters& query, const Letters& subject, int32_t q, int32_t s, bool backwards) {
    GreedySequences sequences{query.data(), int32_t(query.size()), subject.data(),
                              int32_t(subject.size())};
    Extension extension;
    extension.found = QgreedyAffineGreedyAlign(sequences, q, s, backwards, costs, memory.get(),
                                               &extension.script);
    QuorlSequenceBlk block = {};
    block.sequence = query.data();
    block.length = int32_t(query.size());
    const PackedQuery packed_query(&block);
    Letters packed(subject.size() / 4 + 1);
    // Four letters share a byte, the first in the highest bits: letter 5 goes into byte 1, shifted
    // left by 4. Two bits hold the values 0 to 3 alone, so subjects with ambiguous letters must
    // not come through here.
    for (size_t i = 0; i < subject.size(); ++i) packed[i / 4] |= subject[i] << (6 - 2 * (i % 4));
    sequences.subject = packed.data();
    sequences.packed_query = &packed_query;
    std::vector<GapXEditScript> script;
    const GreedyExtension again =
        QgreedyAffineGreedyAlign(sequences, q, s, backwards, costs, memory.get(), &script);
    EXPECT_EQ(again.result, extension.found.result);
    EXPECT_EQ(script, extension.script);
    // Without a script the aligner may take another way, so its extents are compared as well as
    // its result.
    const GreedyExtension without_script =
        QgreedyAffineGreedyAlign(sequences, q, s, backwards, costs, memory.get(), nullptr);
    EXPECT_EQ(without_script.result, again.result);
    EXPECT_EQ(without_script.query_extent, again.query_extent);
    EXPECT_EQ(without_script.subject_extent, again.subject_extent);
    return extension;
  }

  // What a gapped letter costs beside the opening of its gap.
  int32_t letter_cost() const {
    // Without gap costs a gapped letter costs half a match and a mismatch: 4 and 6 give 2 + 6 = 8.
    // The division is exact for an even match score only, which the tests that compare such scores
    // keep to.
    return costs.has_gap_costs() ? costs.gap_extend : costs.match / 2 + costs.mismatch;
  }
  int32_t score_of(const GreedyExtension& found) const {
    // With gap costs the result is a score, doubled when the match score is odd.
    if (costs.has_gap_costs()) return costs.match % 2 == 0 ? found.result : found.result / 2;
    // Here the result counts differences. With match 2 and mismatch 4, 100 pairs with 3 mismatches
    // give 200 * 2 / 2 - 6 * 3 = 182, the same as 97 * 2 - 3 * 4.
    return (found.query_extent + found.subject_extent) * costs.match / 2 -
           (costs.match + costs.mismatch) * found.result;
  }
  // The score of a script from its first letters on, which has to cover the extension.
  int32_t read_back(const Extension& extension, const uint8_t* query,
                    const uint8_t* subject) const {
    int32_t q = 0, s = 0, score = 0;
    for (const auto [kind, count] : extension.script) {
      if (kind == kPairs) {
        for (int32_t i = 0; i < count; ++i) {
          score += query[q + i] == subject[s + i] ? costs.match : -costs.mismatch;
        }
      } else {
        // The opening is paid once for a run, however many letters it has.
        score -= costs.gap_open + count * letter_cost();
      }
      // Pairs move both positions on, while a gap moves only the sequence that has the letters.
      if (kind != kSecondOnly) q += count;
      if (kind != kFirstOnly) s += count;
    }
    EXPECT_EQ(q, extension.found.query_extent);
    EXPECT_EQ(s, extension.found.subject_extent);
    return score;
  }

  GreedyCosts costs{};
  const Owned<GreedyAlignMem, GreedyAlignMemFree> memory{GreedyAlignMemAlloc()};
};

TEST_F(LegacyGreedyAlignTest, WithoutADropTheScoreIsThatOfAllAlignments) {
  // 250 pairs at 5 score 1250 at most, so a path that has lost more than that cannot become the
  // best again. A drop of 5000 therefore cuts off nothing that matters.
  for (const GreedyCosts& wanted : {GreedyCosts{1, 3, 5, 2, 5000},
                                    {2, 3, 5, 2, 5000},
                                    {1, 2, 0, 2, 5000},
                                    {5, 4, 8, 6, 5000},
                                    {2, 2, 0, 0, 5000},
                                    {4, 6, 0, 0, 5000}}) {
    costs = wanted;
    use_nucleotides(int16_t(costs.match), int16_t(-costs.mismatch));
    // The exhaustive search needs an explicit cost for a gapped letter, also where the greedy one
    // derives it from the other scores.
    set_gap_costs(costs.gap_open, letter_cost());
    for (int round = 0; round < 60; ++round) {
      Letters query = random_letters(random(120, 250), 0, 3);
      const Letters subject = mutate(query, 20, 0, 3);
      const int32_t q = random(1, 50);
      const auto after = [q](const Letters& x) { return Letters(x.begin() + q, x.end()); };
      const Extension right = extend(query, subject, q, q, false);
      const int32_t best = exhaustive_score(after(query), after(subject), nucleotides, false);
      EXPECT_EQ(score_of(right.found), best);
      EXPECT_EQ(read_back(right, &query[q], &subject[q]), best);

      // The same letters turned round give the same score to the left.
      Letters turned_query(query.rbegin(), query.rend());
      const Letters turned_subject(subject.rbegin(), subject.rend());
      // These are ends, one behind the last letter used. With 200 letters and q = 30 the left
      // extension starts at 170, and the 170 letters before it are the old letters 199 to 30.
      const int32_t q_end = int32_t(query.size()) - q, s_end = int32_t(subject.size()) - q;
      const Extension left = extend(turned_query, turned_subject, q_end, s_end, true);
      EXPECT_EQ(score_of(left.found), best);
      EXPECT_EQ(read_back(left, &turned_query[q_end - left.found.query_extent],
                          &turned_subject[s_end - left.found.subject_extent]),
                best);
    }
  }
}

// With a script it takes several searches, without one a single one.
TEST_F(LegacyGreedyAlignTest, ThousandsOfDifferencesEndNoAlignment) {
  for (const GreedyCosts& wanted : {GreedyCosts{2, 4, 0, 0, 300}, {1, 3, 5, 2, 200}}) {
    costs = wanted;
    use_nucleotides(int16_t(costs.match), int16_t(-costs.mismatch));
    Letters query = random_letters(50000, 0, 3);
    const Letters subject = mutate(query, 20, 0, 3);
    const Extension right = extend(query, subject, 0, 0, false);
    EXPECT_TRUE(right.found.is_long);
    EXPECT_GT(right.found.query_extent, 49900);
    EXPECT_EQ(read_back(right, query.data(), subject.data()), score_of(right.found));
    const Extension left =
        extend(query, subject, int32_t(query.size()), int32_t(subject.size()), true);
    EXPECT_GT(left.found.query_extent, 49900);
    EXPECT_EQ(read_back(left, &query[query.size() - left.found.query_extent],
                        &subject[subject.size() - left.found.subject_extent]),
              score_of(left.found));
  }
}

TEST_F(LegacyGreedyAlignTest, AlignmentsStayWithinTheirQuery) {
  for (const GreedyCosts& wanted : {GreedyCosts{1, 3, 0, 0, 20}, {2, 3, 5, 2, 40}}) {
    costs = wanted;
    const Letters subject = random_letters(300, 0, 3);
    Letters queries = subject;  // that go on in the subject behind their separator
    queries[200] = kNuclSentinel;
    // Letters 50 to 199 lie before the separator, which makes 150. To the left of 250, letters 249
    // to 201 make 49.
    EXPECT_EQ(extend(queries, subject, 50, 50, false).found.query_extent, 150);
    EXPECT_EQ(extend(queries, subject, 250, 250, true).found.query_extent, 49);
    // With differences right before the end, too.
    queries[195] ^= 1;
    queries[205] ^= 1;
    EXPECT_LE(extend(queries, subject, 50, 50, false).found.query_extent, 150);
    EXPECT_LE(extend(queries, subject, 250, 250, true).found.query_extent, 49);
  }
}

TEST_F(LegacyGreedyAlignTest, GivesUpWhereTooMuchIsLost) {
  costs = {1, 3, 0, 0, 20};
  Letters query = random_letters(400, 0, 3);
  const Letters subject = query;
  // Flipping a bit makes 50 mismatches in a row, which cost 150. That is more than the drop of 20,
  // so the extension ends at 100. With a drop of 1000 it goes on, as 350 matches less 150 score
  // 200, more than the first 100.
  for (int32_t i = 100; i < 150; ++i) query[i] = query[i] ^ 2;
  EXPECT_EQ(extend(query, subject, 0, 0, false).found.query_extent, 100);
  costs.x_dropoff = 1000;
  EXPECT_EQ(extend(query, subject, 0, 0, false).found.query_extent, 400);
}

TEST_F(LegacyGreedyAlignTest, AmbiguousLettersMatchThemselvesAlone) {
  costs = {1, 3, 0, 0, 20};
  Letters query = random_letters(100, 0, 3);
  Letters subject = query;
  query[40] = kBaseN;
  // Called directly, since extend would pack the subject into two bits a letter. The struct holds
  // pointers, so the later change of the subject is seen by the second call. Without gap costs the
  // results are numbers of differences.
  GreedySequences sequences{query.data(), 100, subject.data(), 100};
  EXPECT_EQ(QgreedyAffineGreedyAlign(sequences, 0, 0, false, costs, memory.get(), nullptr).result,
            1);
  subject[40] = kBaseN;
  EXPECT_EQ(QgreedyAffineGreedyAlign(sequences, 0, 0, false, costs, memory.get(), nullptr).result,
            0);
}

}  // namespace
}  // namespace quorl

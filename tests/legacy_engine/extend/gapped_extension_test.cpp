/*
 * Runs the gapped extension on sequences whose alignment is known beforehand and checks its score
 * and ends. The fixture keeps one GapAlignBlk that carries both the input and the result, so a
 * call overwrites what the one before it left there. Random proteins are aligned with a traceback,
 * whose script is scored again letter by letter, and then without one; both must agree. Packed
 * nucleotide subjects meet a query of two strands, where an extension has to stay on the strand of
 * its seed.
 */
#include "legacy_engine/extend/gapped_extension.h"

#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

using testing::Letters;

class LegacyGappedExtensionTest : public testing::AlignmentTest {
 protected:
  LegacyGappedExtensionTest() {
    align.gap_open = 11;
    align.gap_extend = 1;
    align.decline_align = 32767;
    align.x_dropoff = 40;
    align.scores = PairScores(&proteins);
  }
  // Letters with a sentinel on both sides; positions count from the first letter.
  void set(const Letters& framed_query, const Letters& framed_subject, int32_t q, int32_t s) {
    // The block keeps bare pointers into the framed letters, so the caller's vectors must outlive
    // the alignment.
    align.query = framed_query.data() + 1;
    align.subject = framed_subject.data() + 1;
    align.query_length = static_cast<int32_t>(framed_query.size()) - 2;
    align.subject_length = static_cast<int32_t>(framed_subject.size()) - 2;
    align.q_start = q;
    align.s_start = s;
  }
  static Letters framed(Letters letters) {
    letters.insert(letters.begin(), 0);
    letters.push_back(0);
    return letters;
  }
  // What the script costs from the alignment's start on. It must end where the alignment stops.
  int32_t read_back() const {
    const GapXEditBlock& block = *align.edit_block;
    int32_t q = block.start1, s = block.start2, score = 0;
    uint8_t before = kPairs;
    for (const auto& [type, count] : block.script) {
      if (type == kPairs) {
        for (int32_t i = 0; i < count; ++i) {
          score += align.scores(align.query, q + i, align.subject[s + i]);
        }
      } else {
        // The opening is paid once for an entry, also for a declined one, but not for an entry
        // right behind a declined one. A gap of 3 after pairs costs 11 + 3 * 1 = 14.
        if (before != kDeclined) score -= align.gap_open;
        score -= count * (type == kDeclined ? align.decline_align : align.gap_extend);
      }
      if (type != kSecondOnly) q += count;
      if (type != kFirstOnly) s += count;
      before = type;
    }
    EXPECT_EQ(q, align.query_stop + 1);
    EXPECT_EQ(s, align.subject_stop + 1);
    return score;
  }

  GapAlignBlk align;
};

TEST_F(LegacyGappedExtensionTest, ScriptsReadBackToTheAlignment) {
  for (int round = 0; round < 400; ++round) {
    const Letters core = random_letters(30, 1, 20);
    Letters query = random_letters(random(1, 60), 1, 20);
    // Taken before the core is appended: with 40 letters in front the seed is 55, the 16th letter
    // of the core.
    const auto q = static_cast<int32_t>(query.size()) + 15;
    query.insert(query.end(), core.begin(), core.end());
    const Letters tail = random_letters(100, 1, 20);
    // The changed copy loses its last 30 letters and gets the core as it is instead, so the seed
    // lies among equal letters. The max keeps the unsigned size from wrapping when fewer than 30
    // letters are left.
    Letters subject = mutate(query, 5, 1, 20);
    subject.resize(std::max<size_t>(subject.size(), 30) - 30);
    const auto s = static_cast<int32_t>(subject.size()) + 15;
    subject.insert(subject.end(), core.begin(), core.end());
    query.insert(query.end(), tail.begin(), tail.end());
    const Letters changed = mutate(tail, 5, 1, 20);
    subject.insert(subject.end(), changed.begin(), changed.end());

    const Letters framed_query = framed(query), framed_subject = framed(subject);
    set(framed_query, framed_subject, q, s);
    // Even rounds make declining cheap, so that scripts may hold declined entries too.
    align.decline_align = round % 2 ? 32767 : 5;
    align.seed_run = random(0, 10);
    align.discontinuous = align.translate2 = true;
    align.subject_frame = -2;
    ASSERT_TRUE(PerformGappedAlignmentWithTraceback(&align));
    // Copied out, because the second call below writes its result into the same block.
    const GappedExtent traced = align;
    EXPECT_EQ(read_back(), traced.score);
    const GapXEditBlock& block = *align.edit_block;
    EXPECT_TRUE(block.discontinuous && block.translate2 && !block.translate1);
    EXPECT_EQ(block.frame2, -2);
    EXPECT_EQ(block.length1, align.query_length);
    EXPECT_EQ(block.length2, align.subject_length);

    ASSERT_TRUE(PerformGappedAlignment(&align));
    EXPECT_EQ(align.score, traced.score);
    EXPECT_EQ(align.query_start, traced.query_start);
    EXPECT_EQ(align.query_stop, traced.query_stop);
    EXPECT_EQ(align.subject_start, traced.subject_start);
    EXPECT_EQ(align.subject_stop, traced.subject_stop);
  }
}

TEST_F(LegacyGappedExtensionTest, SeedsAtTheEndsExtendToOneSide) {
  const Letters letters = framed(Letters(20, 3));  // C scores 9 with itself
  set(letters, letters, 0, 5);
  PerformGappedAlignment(&align);
  // The seed itself belongs to the left part, which there is none of.
  EXPECT_EQ(align.score, 14 * 9);
  // The start is still the seed's place, although its pair is not in the score: 0 to 14 are 15
  // pairs, of which 14 count.
  EXPECT_EQ(align.query_start, 0);
  EXPECT_EQ(align.subject_start, 5);
  EXPECT_EQ(align.query_stop, 14);
  EXPECT_EQ(align.subject_stop, 19);

  set(letters, letters, 19, 19);
  PerformGappedAlignment(&align);
  EXPECT_EQ(align.score, 20 * 9);
  EXPECT_EQ(align.query_stop, 19);

  set(letters, letters, 15, 15);
  align.seed_run = 5;  // reaches past the end
  PerformGappedAlignmentWithTraceback(&align);
  EXPECT_EQ(align.query_stop, 19);
  EXPECT_EQ(align.subject_stop, 19);
  EXPECT_FALSE(PerformGappedAlignment(nullptr));
}

// The strands of a query stand behind each other; a palindrome would lead from one to the other.
TEST_F(LegacyGappedExtensionTest, PackedSubjectsAreAlignedWithOneStrand) {
  constexpr uint8_t kSentinel = 15;
  align.scores = PairScores(&nucleotides);
  align.gap_open = 5;
  align.gap_extend = 2;
  align.x_dropoff = 30;
  for (int round = 0; round < 100; ++round) {
    const Letters subject = random_letters(160, 0, 3);
    Letters packed(40);
    // Four letters go into a byte, the first in the highest bits: letter 5 lands in byte 1,
    // shifted by 4. The bytes must start at zero, as the letters are ORed in.
    for (size_t i = 0; i < 160; ++i) packed[i / 4] |= subject[i] << (6 - 2 * (i % 4));
    // Both halves of the subject, with a sentinel in the place of one of its letters.
    Letters query = subject;
    query[80] = kSentinel;
    const int32_t seed = 4 * random(1, 39) - 1;
    if (seed == 80) continue;
    const bool second = seed > 80;
    align.query = query.data();
    align.subject = packed.data();
    // query_length is the end of the strand counted from the start of the query, not its number of
    // letters: the second strand goes from 81 to 160 and has 79.
    align.query_begin = second ? 81 : 0;
    align.query_length = second ? 160 : 80;
    align.subject_length = 160;
    align.q_start = align.s_start = seed;
    ASSERT_TRUE(PerformNtGappedAlignment(&align));
    EXPECT_EQ(align.score, second ? 79 : 80);
    EXPECT_EQ(align.query_start, second ? 81 : 0);
    EXPECT_EQ(align.query_stop, second ? 159 : 79);
    EXPECT_EQ(align.subject_start, align.query_start);
    EXPECT_EQ(align.subject_stop, align.query_stop);
  }

  // Each byte 0x55 holds four letters 1. The pair at 0 and 3 counts, and four more follow before
  // the subject ends at 8, which makes 5.
  const Letters bases(8, 1), packed(2, 0x55);
  align.query = bases.data();
  align.subject = packed.data();
  align.query_begin = 0;
  align.query_length = align.subject_length = 8;
  align.q_start = 0;
  align.s_start = 3;
  ASSERT_TRUE(PerformNtGappedAlignment(&align));
  EXPECT_EQ(align.score, 5) << "a seed at the first base counts";
}

}  // namespace
}  // namespace quorl

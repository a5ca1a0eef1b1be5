// Greedy searches without a database.
#include "legacy_engine/front/two_sequences.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"
#include "tests/legacy_engine/alignment_text.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(GreedyTwoSequences, AlignInEveryMode) {
  testing::RandomSequences random;
  const std::string shared = random.dna(300);
  std::string relative = shared;
  // Picks a letter that is sure to differ from the one that was there.
  relative[100] = relative[100] == 'A' ? 'C' : 'A';
  // Leaves 297 letters, which end up at 1000 to 1296 in the subject.
  relative.erase(200, 3);
  const OwnedEntry query = make_sequence("lcl|query", random.dna(50) + shared + random.dna(40));
  const OwnedEntry subject = make_sequence(
      "lcl|subject", random.dna(1000) + testing::reverse_complement(relative) + random.dna(500));
  for (const auto kind : {kGreedyTraceback, kGreedySegments}) {
    for (const bool dynamic_programming : {false, true}) {
      const OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
      options->greedy_output_kind = kind;
      options->greedy_dp_extension = dynamic_programming;
      // The extension by dynamic programming is given explicit gap costs, while the greedy one
      // runs with zeros.
      options->gap_open_cost = dynamic_programming ? 5 : 0;
      options->gap_extend_cost = dynamic_programming ? 2 : 0;
      const Owned<SeqAlign, SeqAlignSetFree> aligns(
          QuorlTwoSequences(sequence_of(query), sequence_of(subject), "quorln", options.get()));
      ASSERT_TRUE(aligns);
      // The letters before the three that are missing, last on the other strand.
      const std::string text = testing::text_of(aligns.get());
      // The 200 letters before the gap are 50 to 249 of the query. The last digit is left open,
      // since equal letters beside the gap can move it a little.
      EXPECT_NE(text.find("\nquery:50-24"), text.npos) << text;
      EXPECT_TRUE(text.ends_with("-1296+\n")) << text;
      // A single alignment means that the gap was bridged, and the two sides were not reported
      // apart.
      EXPECT_EQ(aligns->next, nullptr);
    }
  }
}

TEST(GreedyTwoSequences, HaveTheIdentityAndTheScoreThatTheUserWants) {
  // Unknown letters match each other at first, and are cut off in the end.
  const std::string letters = testing::RandomSequences().dna(200) + std::string(20, 'N');
  const OwnedEntry query = make_sequence("lcl|query", letters);
  const OwnedEntry subject = make_sequence("lcl|subject", letters);
  const auto is_found = [&](float identity, int32_t score) {
    const OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
    options->greedy_output_kind = kGreedySegments;  // which are aligned after the search
    options->min_identity = identity;
    options->cutoff_s = score;
    const Owned<SeqAlign, SeqAlignSetFree> aligns(
        QuorlTwoSequences(sequence_of(query), sequence_of(subject), "quorln", options.get()));
    return aligns != nullptr;
  };
  // Counted as differences, the 20 unknown letters would leave 200 of 220, about 91 percent. So an
  // identity of 95 is reached only if they do not count against it.
  EXPECT_TRUE(is_found(95, 150));
  // An identity of 0 asks for nothing, so it is the score of 300 that these 220 letters miss.
  EXPECT_FALSE(is_found(0, 300));
}

TEST(GreedyTwoSequences, NearRelativesHaveFewDifferences) {
  testing::RandomSequences random;
  const std::string letters = random.dna(200);
  const auto with_differences = [&](int step) {
    std::string relative = letters;
    // The first 40 letters stay equal, so there is a long common stretch to start from even when
    // later differences are close together.
    for (size_t i = 40; i < relative.size(); i += step) {
      relative[i] = relative[i] == 'A' ? 'C' : 'A';
    }
    return relative;
  };
  const auto is_found = [&](const std::string& text, bool near_relatives) {
    const OwnedEntry query = make_sequence("lcl|query", letters);
    const OwnedEntry subject = make_sequence("lcl|subject", text);
    const OwnedOptions options(QUORLOptionNewEx("quorln", true, true));
    // The one option that changes between the calls, so a different outcome is due to it.
    options->qgreedy_flag_b = near_relatives;
    const Owned<SeqAlign, SeqAlignSetFree> aligns(
        QuorlTwoSequences(sequence_of(query), sequence_of(subject), "quorln", options.get()));
    return aligns != nullptr;
  };
  // Steps of 40 change 4 of the 200 letters, at 40, 80, 120 and 160. Steps of 15 change 11, from
  // 40 to 190.
  const std::string near = with_differences(40), far = with_differences(15);
  const std::string brief = letters.substr(0, 90);
  EXPECT_TRUE(is_found(near, true));
  // The flag turns down the first for its many differences and the second for its 90 letters,
  // which are all equal. Without the flag both are found, so neither is too weak for the search
  // itself.
  for (const std::string& other : {far, brief}) {
    EXPECT_TRUE(is_found(other, false));
    EXPECT_FALSE(is_found(other, true));
  }
}

}  // namespace
}  // namespace quorl

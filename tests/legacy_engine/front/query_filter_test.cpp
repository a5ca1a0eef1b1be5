/*
 * Runs filter texts over proteins and DNA and checks which positions come back masked. The
 * sequences have a monotonous stretch or a repeat at a known place, so the expected ranges follow
 * from the lengths of their parts. One text may name several filters parted by semicolons, and an
 * m in it is reported through a flag. The repeat filters search a database, which the test has to
 * write first.
 */
#include "legacy_engine/front/query_filter.h"

#include <gtest/gtest.h>

#include "seqdb/write/writer.h"
#include "tests/collected_posts.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// 36 letters that get no mask of their own, so what follows them starts at position 36.
const std::string kVaried = "MSTARGWDEVHKILNPYCFMQETRWSKLVAHDGPIN";

class QueryFilter : public ::testing::Test {
 protected:
  // "protein 36-55", or "" for no masks; in brackets what stands in a mix.
  static std::string masks(const OwnedEntry& sequence, const char* filter, bool* words_only) {
    const OwnedMasks masks(QuorlBioseqFilterEx(sequence_of(sequence), filter, words_only));
    std::string text;
    for (const SeqLoc& mask : each(masks.get())) {
      if (mask.choice == SEQLOC_MIX) text += '(';
      for (const SeqLoc& part : parts_of(&mask)) {
        text += ' ' + std::to_string(SeqLocStart(&part)) + '-' + std::to_string(SeqLocStop(&part));
      }
      if (mask.choice == SEQLOC_MIX) text += ')';
    }
    return text;
  }
  using OwnedMasks = Owned<SeqLoc, SeqLocSetFree>;

  const OwnedEntry protein_ =
      make_sequence("lcl|protein", kVaried + std::string(20, 'Q') + kVaried, false);
  // 20 mixed letters come before the 40 of A, hence the expected 20-59.
  const OwnedEntry dna_ = make_sequence(
      "lcl|dna", "GATTACAGCCTGAACGTTGC" + std::string(40, 'A') + "GCTTGACCATGCAATCGGTC");
};

TEST_F(QueryFilter, RunsTheFiltersThatSuitTheMolecule) {
  struct Case {
    const char* filter;
    std::string protein, dna;
    bool words_only;
  };
  const Case cases[] = {
      {nullptr, "", "", false},
      {"F", "", "", false},
      {"f", "", "", false},
      {"", "", "", false},
      {"T", " 36-55", " 20-59", false},
      {"t", " 36-55", " 20-59", false},
      {"L;", " 36-55", " 20-59", false},
      {"m L", " 36-55", " 20-59", true},
      {"L;m;", " 36-55", " 20-59", true},
      {"m", "", "", true},
      {"m T", "", "", true},  // stands for a filter only when it stands alone
      {"S 10 1.8 2.1; D", " 36-55", " 20-59", false},
      {"S 10 0 0", " 36-55", "", false},
      {"D 64 8", "", "", false},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.filter ? expected.filter : "no text");
    // Starts as the opposite of the expected value, so a call that leaves the flag unset fails.
    bool words_only = !expected.words_only;
    EXPECT_EQ(masks(protein_, expected.filter, &words_only), expected.protein);
    EXPECT_EQ(words_only, expected.words_only);
    // The flag may be null when the caller has no use for it.
    EXPECT_EQ(masks(dna_, expected.filter, nullptr), expected.dna);
  }
}

TEST_F(QueryFilter, KeepsItsLimitsWhereATextHasNoNumber) {
  const OwnedEntry protein =
      make_sequence("lcl|two", kVaried + "QEEQQEQEQQQEEQEQEQEE" + kVaried, false);
  const std::string usual = masks(protein, "S 12", nullptr);
  // Without a mask here, the comparisons below could hold for empty texts too.
  EXPECT_NE(usual, "");
  // 2,2 counts like 2, and nan like a limit that was left out.
  EXPECT_EQ(masks(protein, "S 12 2,2 nan", nullptr), masks(protein, "S 12 2", nullptr));
  EXPECT_EQ(masks(protein, "S 12 low high", nullptr), usual);
}

TEST_F(QueryFilter, MasksAPartOfASequenceInItsOwnCoordinates) {
  const OwnedLocation part(interval("lcl|protein", 30, 80));
  const Owned<SeqLoc, SeqLocSetFree> masks(QuorlSeqLocFilter(part.get(), "S"));
  ASSERT_TRUE(masks);
  // Positions are those of the sequence; counted from the start of the part they would be 6-25.
  EXPECT_EQ(SeqLocStart(masks.get()), 36);
  EXPECT_EQ(SeqLocStop(masks.get()), 55);
}

class RepeatFilter : public InTestDirectory {
 protected:
  static void write_database(const char* name, const std::string& letters) {
    auto options = SDMOptionsNew({.input = "none", .base_name = name, .is_protein = false});
    OwnedSDMWriter writer = SeqdbmakeInit(&*options);
    const OwnedEntry entry = make_sequence("lcl|repeat", letters);
    // The sequence goes in before the close, which takes over the writer, so nothing can be added
    // after it.
    ASSERT_EQ(SDMAddBioseq(writer.get(), sequence_of(entry)), kSdmAdded);
    ASSERT_EQ(SeqdbmakeClose(std::move(writer)), 0);
  }
  testing::RandomSequences random_;
};

TEST_F(RepeatFilter, MasksWhatASearchFindsOnEitherStrand) {
  const std::string repeat = random_.dna(200);
  write_database("repeats", repeat);
  // After 30 + 70 letters the repeat lies at 100-299, and the reverse complement of its letters
  // 50-149 at 400-499.
  const OwnedEntry query = make_sequence(
      "lcl|q", std::string(30, 'A') + random_.dna(70) + repeat + random_.dna(100) +
                   testing::reverse_complement(repeat.substr(50, 100)) + random_.dna(100));
  const CollectedPosts posts;
  const Owned<SeqLoc, SeqLocSetFree> masks(
      QuorlBioseqFilter(sequence_of(query), "D; R -d repeats; V -d repeats"));
  int mixes = 0;
  for (const SeqLoc& mask : each(masks.get())) {
    EXPECT_EQ(mask.choice, SEQLOC_MIX);
    if (++mixes == 1) continue;  // of DUST
    // By chance a match may go on a little.
    const SeqLoc& first = *parts_of(&mask).begin();
    EXPECT_NEAR(SeqLocStart(&first), 100, 3);
    EXPECT_NEAR(SeqLocStop(&first), 299, 3);
    // The mix ends where the match on the other strand ends.
    EXPECT_NEAR(SeqLocStop(&mask), 499, 3);
  }
  // One mix each for D, R and V.
  EXPECT_EQ(mixes, 3);
  EXPECT_EQ(posts.lines(), "");

  // Bases have no reading frame that an alignment could change.
  const Owned<SeqLoc, SeqLocSetFree> same(
      QuorlBioseqFilter(sequence_of(query), "R -d repeats -w 10"));
  EXPECT_EQ(SeqLocStart(same.get()), 100);

  // A missing database gives null and a message, not an empty mask.
  EXPECT_EQ(QuorlBioseqFilter(sequence_of(query), "R -d none"), nullptr);
  EXPECT_EQ(posts.lines(), "Database none was not found or does not exist\n");
}

}  // namespace
}  // namespace quorl

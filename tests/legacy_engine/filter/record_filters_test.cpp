/*
 * Runs the low-complexity and coiled-coil filters on small records and compares the stretches they
 * mask. Records are built in memory, a filter returns a list of locations, and ranges_of flattens
 * that list into pairs of first and last position, counted from 0 with both ends included. Tests
 * that need files derive from InTestDirectory, which gives the coiled-coil matrix and the
 * stand-alone seg program a place to be found. Messages are caught by a CollectedPosts object that
 * has to exist before the filter is called.
 */
#include <gtest/gtest.h>

#include "legacy_engine/filter/coiled_coil.h"
#include "legacy_engine/filter/dust_filter.h"
#include "legacy_engine/filter/external_seg.h"
#include "legacy_engine/filter/seg_filter.h"
#include "seqaccess/residues/seq_port.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

using OwnedMasks = Owned<SeqLoc, SeqLocSetFree>;
using Ranges = std::vector<std::pair<int, int>>;

// Keeps the order in which the filter lists its stretches and joins nothing, so overlapping or
// unsorted results stay visible to the tests.
Ranges ranges_of(const OwnedMasks& masks) {
  Ranges ranges;
  for (const SeqLoc& mask : each(masks.get())) {
    for (const SeqLoc& part : parts_of(&mask)) {
      ranges.emplace_back(SeqLocStart(&part), SeqLocStop(&part));
    }
  }
  return ranges;
}

// Twenty bases without a long repeat, so a repeat put behind them starts at position 20.
const std::string kVariedBases = "GATTACAGCCTGAACGTTGC";

TEST(SegOfRecords, CountsResiduesOutsideTheAlphabetAndComparesExactly) {
  const auto masks = [](const std::string& letters, const SegParameters& parameters) {
    const OwnedEntry entry = make_sequence("lcl|p", letters, false);
    return ranges_of(OwnedMasks(BioseqSegAa(sequence_of(entry), &parameters)));
  };
  SegParameters parameters = kSegProteinParameters;
  EXPECT_EQ(masks("QQQQQQQQQQQ", parameters), Ranges()) << "shorter than a window";
  // Two X among twelve letters leave the window masked, while three in the next case are enough to
  // prevent it.
  EXPECT_EQ(masks("QQXQQQQXQQQQ", parameters), (Ranges{{0, 11}}));
  EXPECT_EQ(masks("QQXQQQXQXQQQ", parameters), Ranges());
  // Two letters with a share of 1/4 and four with 1/8 give 2 * 2/4 + 4 * 3/8 = 2.5 bits. A cutoff
  // of exactly 2.5 masks nothing, so the entropy has to be below it.
  parameters.window = 8;  // these letters have an entropy of 2.5
  parameters.locut = parameters.hicut = 2.5;
  EXPECT_EQ(masks("AACCDEFG", parameters), Ranges());
  parameters.locut = parameters.hicut = 2.5000001;
  EXPECT_EQ(masks("AACCDEFG", parameters).size(), 1);
}

TEST(SegOfRecords, JoinsStretchesFromTheBeginningOfTheFirst) {
  const OwnedEntry entry = make_sequence(
      "lcl|p", "DGEGFSFKYSPGKLRGNQYKKMMTKEELEEEQRVQKEQLAAIFKLMKDNKETFGEMSDGDVQEQLRLYDM", false);
  SegParameters parameters = kSegProteinParameters;
  EXPECT_EQ(ranges_of(OwnedMasks(BioseqSegAa(sequence_of(entry), &parameters))),
            (Ranges{{25, 30}, {24, 38}}));
  // With overlaps set the two stretches become one. It begins at 25, where the first listed
  // stretch does, although the second begins at 24.
  parameters.overlaps = true;
  EXPECT_EQ(ranges_of(OwnedMasks(BioseqSegAa(sequence_of(entry), &parameters))),
            (Ranges{{25, 38}}));
}

TEST(SegOfRecords, KnowsNucleotidesToo) {
  const OwnedEntry entry =
      make_sequence("lcl|n", kVariedBases + std::string(40, 'T') + kVariedBases);
  const Ranges ranges = ranges_of(OwnedMasks(BioseqSeg(sequence_of(entry), nullptr)));
  // The run of T covers 20 to 59; the mask may reach into the varied bases on either side but must
  // not miss any of the run.
  ASSERT_EQ(ranges.size(), 1);
  EXPECT_LE(ranges[0].first, 20);
  EXPECT_GE(ranges[0].second, 59);
  const CollectedPosts posts;
  EXPECT_EQ(BioseqSegAa(sequence_of(entry), nullptr), nullptr);
  EXPECT_EQ(posts.lines(), "not protein sequence\n");
}

TEST(DustOfRecords, JoinsTheStretchesOfAllNucleotideParts) {
  const std::string repeat(40, 'A');
  const OwnedEntry first = make_sequence("lcl|one", kVariedBases + repeat + kVariedBases);
  const OwnedEntry second = make_sequence("lcl|two", repeat + kVariedBases + repeat);
  const OwnedEntry protein = make_sequence("lcl|protein", "MKV", false);
  // The part of the first record holds its repeat at 20 to 59. The part of the second starts at
  // 50, so only its later repeat, 60 to 99, is seen. The protein between them costs a message but
  // does not stop the rest.
  const OwnedLocation parts = several(SEQLOC_MIX, interval("lcl|one", 10, 79),
                                      interval("lcl|protein", 0, 2), interval("lcl|two", 50, 99));
  const CollectedPosts posts;
  const OwnedMasks masks(SeqLocDustEx(parts.get(), -1, -1, -1));
  EXPECT_EQ(ranges_of(masks), (Ranges{{20, 59}, {60, 99}}));
  EXPECT_EQ(posts.lines(), "not nucleic acid\n");
}

class CoiledCoil : public InTestDirectory {
 protected:
  // Every place of a heptad likes L as coiled coils do, and G as other proteins do.
  CoiledCoil() {
    // Only the rows of L and G count as data, which makes ReadPccData return 2; the comment and
    // the short line are passed over.
    write("KSpcc.mat",
          "; letters and heptad places\n"
          "L  1.63 1.63 1.63 1.63 1.63 1.63 1.63 ; coiled\n"
          "short line\n"
          "G  0.77 0.77 0.77 0.77 0.77 0.77 0.77\n");
  }
};

TEST_F(CoiledCoil, IsFoundWhereWindowsLookLikeIt) {
  PccDat data;
  // A value other than the expected 22 shows that reading the data sets the window.
  data.window = 50;
  ASSERT_EQ(ReadPccData(&data), 2);
  EXPECT_EQ(data.window, 22);
  const std::string letters = std::string(40, 'G') + std::string(30, 'L') + std::string(40, 'G');
  const OwnedEntry entry = make_sequence("lcl|coil", letters, false);
  // The 30 L lie at 40 to 69 of the sequence. The part begins at 20, so chances[30] belongs to
  // position 50, amid the L.
  const OwnedLocation part(interval("lcl|coil", 20, 109));
  const std::vector<double> chances = PredictCCSeqLoc(part.get(), data);
  ASSERT_EQ(chances.size(), 90);
  EXPECT_GT(chances[30], 0.9);
  EXPECT_LT(chances[0], 0.01);
  // The cutoff is in percent while chances run from 0 to 1. The last argument is added to each
  // index to get back to positions of the sequence.
  const OwnedMasks masks(FilterCC(chances, 90.0, 32, SeqLocId(part.get()), 20));
  const Ranges ranges = ranges_of(masks);
  ASSERT_EQ(ranges.size(), 1);
  EXPECT_LE(ranges[0].first, 40) << "positions are those of the sequence, not of the part";
  EXPECT_GT(ranges[0].first, 20);
  EXPECT_GE(ranges[0].second, 69);
  const OwnedSeqPort port(SeqPortNew(sequence_of(entry), 0, -1, STRAND_UNKNOWN, SEQCODE_IUPACAA));
  EXPECT_EQ(PredictCCSeqPort(port.get(), 20, 109, data), chances);
  PccDat strict = data;
  strict.coilMean = 9;  // that no window reaches
  EXPECT_LT(PredictCCSeqLoc(part.get(), strict)[30], 0.01);
  // Even 23 letters, one more than the window, get a chance of zero throughout.
  const std::vector<uint8_t> short_protein(23, 'L');
  EXPECT_EQ(PredictCC(short_protein, data), std::vector<double>(23));
}

TEST_F(CoiledCoil, StretchesWithAShortGapAreOne) {
  // The gap at 2 and 3 is within the allowed length of 2 and is bridged; the one from 5 to 7 is
  // longer and splits the result. The offset of 100 moves both stretches.
  const std::vector<double> chances = {1, 1, 0, 0, 1, 0, 0, 0, 1};
  const OwnedId id = parse_id("lcl|x");
  EXPECT_EQ(ranges_of(OwnedMasks(FilterCC(chances, 50, 2, id.get(), 100))),
            (Ranges{{100, 104}, {108, 108}}));
  // A chance of 1 does not pass a cutoff of 100 percent, so the cutoff must be exceeded.
  EXPECT_EQ(ranges_of(OwnedMasks(FilterCC(chances, 100, 2, id.get(), 0))), Ranges());
  // Two gaps may be 4 long together.
  EXPECT_EQ(ranges_of(OwnedMasks(FilterCCVS(chances, 50, 2, id.get(), 0))), (Ranges{{0, 8}}));
  const std::vector<double> rising = {0.3, 0.4, 0.5, 0.6, 0.7};
  EXPECT_EQ(ranges_of(OwnedMasks(FilterCC(rising, 50, 0, id.get(), 0, true))), (Ranges{{1, 3}}));
}

class ExternalSeg : public InTestDirectory {
 protected:
  // The base class is constructed first, so the current directory is already that of the test when
  // the variable is set. It is removed again because the environment outlives the fixture.
  ExternalSeg() { setenv("QUORLFILTER", path().c_str(), 1); }
  ~ExternalSeg() { unsetenv("QUORLFILTER"); }
  static std::filesystem::path path() { return std::filesystem::current_path(); }
  static void write_program(const std::string& lines) {
    write("seg", "#!/bin/sh\n" + lines);
    // A newly written file is not executable, and the filter could not start the script without
    // this.
    std::filesystem::permissions("seg", std::filesystem::perms::owner_all);
  }
};

TEST_F(ExternalSeg, GetsItsOptionsAsTheyAreAndTellsWhatItMasked) {
  // The script notes its second to fifth arguments, then prints the file named by the first with
  // QQQ on the sequence line turned into X.
  write_program("echo \"$2|$3|$4|$5\" > words\nsed '2s/QQQ/XXX/' \"$1\"\n");
  const OwnedEntry entry = make_sequence("lcl|p", "MKQQQVLMK", false);
  // The options are split at blanks into three words, and -x follows as the fourth. The shell
  // syntax in them must arrive as plain text, hence the check that no file named harm appears.
  const OwnedMasks masks(BioseqSegEx(sequence_of(entry), "12 $(touch harm)"));
  EXPECT_EQ(ranges_of(masks), (Ranges{{2, 4}}));
  EXPECT_EQ(read("words"), "12|$(touch|harm)|-x\n");
  EXPECT_FALSE(std::filesystem::exists("harm"));

  std::vector<uint8_t> letters = {'M', 'Q', 'Q', 'Q'};
  EXPECT_TRUE(FilterWithSeg(letters, SEQCODE_ZORVEAA));
  // The buffer is recoded in place: the unmasked M also changes, from its character to 12, and
  // masked residues become 21.
  EXPECT_EQ(letters, (std::vector<uint8_t>{12, 21, 21, 21}));
}

TEST_F(ExternalSeg, ThatFailsIsReported) {
  const OwnedEntry entry = make_sequence("lcl|p", "MKQQQVLMK", false);
  const CollectedPosts posts;
  // At this point no seg program has been written, so the call itself fails.
  EXPECT_EQ(BioseqSegEx(sequence_of(entry), nullptr), nullptr);
  // The output is complete this time, but an exit status other than zero is enough to have it
  // rejected.
  write_program("cat \"$1\"\nexit 3\n");
  EXPECT_EQ(BioseqSegEx(sequence_of(entry), nullptr), nullptr);
  EXPECT_EQ(posts.lines(), "Call to seg failed.\nCall to seg failed.\n");
}

}  // namespace
}  // namespace quorl

/*
 * Checks the functions that measure, walk, compare, reverse and print sequence locations.
 * Positions are stored from 0 with both ends included, while the printed text counts from 1, so
 * interval 1..5 reads as 2-6. Comparison and offsets are also tested against a simple model, a set
 * of bits or a list of positions, that works out the expected answer independently. The other
 * tests use small locations whose results can be checked by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "objects/general.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/offsets.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

constexpr char kA[] = "lcl|a";
constexpr char kB[] = "lcl|b";

TEST(Locations, AreMeasuredOverTheirParts) {
  const auto mix = several(SEQLOC_MIX, interval(kA, 10, 20), null_location(), interval(kA, 30, 40));
  EXPECT_EQ(SeqLocStart(mix.get()), 10);
  EXPECT_EQ(SeqLocStop(mix.get()), 40);
  // Both intervals count 11 bases and the null part none.
  EXPECT_EQ(SeqLocLen(mix.get()), 22);
  int32_t lengths[3];
  EXPECT_EQ(SeqLocGetSegLens(mix.get(), lengths, 0, false), 3);
  EXPECT_EQ(lengths[1], 0);
  // With the last argument true, the null parts are counted instead, and there is one. No array is
  // needed for a mere count.
  EXPECT_EQ(SeqLocGetSegLens(mix.get(), nullptr, 0, true), 1);

  const auto two_sequences = several(SEQLOC_MIX, interval(kA, 1, 2), interval(kB, 1, 2));
  // Positions on two sequences have no common start, so the answer is -1.
  EXPECT_EQ(SeqLocStart(two_sequences.get()), -1);
  const auto alternatives = several(SEQLOC_EQUIV, interval(kA, 0, 9), interval(kA, 0, 12));
  // The alternatives are 10 and 13 long; their mean, 11.5, is rounded down.
  EXPECT_EQ(SeqLocLen(alternatives.get()), 11);
  const auto strands = several(SEQLOC_MIX, interval(kA, 1, 2), interval(kA, 4, 5, STRAND_MINUS));
  EXPECT_EQ(SeqLocStrand(strands.get()), STRAND_OTHER);
}

TEST(Locations, AreWalkedWithOrWithoutAlternatives) {
  // The inner location is released because the outer one takes its parts over as plain pointers.
  const auto mix = several(SEQLOC_MIX, interval(kA, 1, 2),
                           several(SEQLOC_EQUIV, interval(kA, 3, 4), interval(kA, 5, 6)).release(),
                           interval(kA, 7, 8));
  auto count = [&](uint8_t walk) {
    int parts = 0;
    // Each call receives the part found before and returns the next, starting from null and ending
    // with null.
    for (const SeqLoc* at = nullptr; (at = SeqLocFindPart(mix.get(), at, walk));) ++parts;
    return parts;
  };
  // The two alternatives count one by one here, which gives 4 parts; taken as a whole they count
  // once, which gives 3.
  EXPECT_EQ(count(SEQLOC_WALK_EQUIV_PARTS), 4);
  EXPECT_EQ(count(SEQLOC_WALK_EQUIV_WHOLE), 3);
}

TEST(Locations, CompareByThePositionsThatTheyCover) {
  struct Case {
    OwnedLocation a, b;
    int16_t result;
  };
  auto one = [](int32_t from, int32_t to, const char* id = kA) {
    return OwnedLocation(interval(id, from, to));
  };
  auto two = [] { return several(SEQLOC_MIX, interval(kA, 10, 20), interval(kA, 30, 40)); };
  Case cases[] = {
      {one(10, 20), one(15, 30), SEQLOC_COMP_OVERLAP},
      {one(10, 20), one(5, 30), SEQLOC_COMP_A_IN_B},
      {one(10, 20), one(10, 15), SEQLOC_COMP_B_IN_A},
      {one(10, 20), one(10, 20), SEQLOC_COMP_EQUAL},
      {one(10, 20), one(21, 30), SEQLOC_COMP_NONE},
      {one(10, 20), one(10, 20, kB), SEQLOC_COMP_NONE},
      {two(), one(0, 100), SEQLOC_COMP_A_IN_B},
      {one(0, 100), two(), SEQLOC_COMP_B_IN_A},
      {two(), two(), SEQLOC_COMP_EQUAL},
      {one(10, 20), two(), SEQLOC_COMP_A_IN_B},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(SeqLocCompare(c.a.get(), c.b.get()), c.result)
        << location_text(c.a.get()) << " with " << location_text(c.b.get());
  }
  // The result is how many bases of the second location the first leaves out: 100 - 11 = 89.
  EXPECT_EQ(SeqLocAinB(one(10, 20).get(), one(0, 99).get()), 89);
  // A frameshift reads one base twice.
  const OwnedLocation shifted =
      several(SEQLOC_PACKED_INT, interval(kA, 0, 14), interval(kA, 14, 29));
  // The first location reads 31 bases over 30 positions, yet the result is 0 and not 30 - 31,
  // because -1 means that it does not lie inside.
  EXPECT_EQ(SeqLocAinB(shifted.get(), one(0, 29).get()), 0);
  const OwnedLocation across =
      several(SEQLOC_PACKED_INT, interval(kA, 9, 14), interval(kA, 14, 20));
  // The base at 14 counts twice on both sides: 31 - 13 = 18. The next two cases subtract 12 and 15
  // from the same 31.
  EXPECT_EQ(SeqLocAinB(across.get(), shifted.get()), 18);
  EXPECT_EQ(SeqLocAinB(one(9, 20).get(), shifted.get()), 19);
  EXPECT_EQ(SeqLocAinB(one(0, 14).get(), shifted.get()), 16);
  // Position 30 lies beyond the second location, so the first is not contained in it.
  EXPECT_EQ(SeqLocAinB(one(9, 30).get(), shifted.get()), -1);
}

// Every set of positions in a short sequence, as intervals and points, with every other.
TEST(Locations, CompareAsSetsOfPositions) {
  // Bit n of a set stands for position n, which gives 63 sets that are not empty.
  constexpr uint32_t kSets = 1 << 6;
  const OwnedEntry sequence = make_sequence(kA, "ACGTAC");
  // Entry 0 remains null for the empty set, so that a set is also the index of its location.
  std::vector<OwnedLocation> locations(1);
  for (uint32_t set = 1; set < kSets; ++set) {
    ListBuilder<SeqLocSetFree> runs;
    for (int32_t from = 0; from < 6; ++from) {
      if (!(set >> from & 1)) continue;
      int32_t to = from;
      while (set >> (to + 1) & 1) ++to;
      runs.append(from == to ? SeqLocPntNew(from, STRAND_PLUS, parse_id(kA).get(), false)
                             : interval(kA, from, to));
      // The loop then steps on to the position behind the run, which is known to be unset.
      from = to;
    }
    SeqLoc* chain = runs.release();
    // A lone run stays a plain interval or point; several are wrapped in a mix, so both forms get
    // compared.
    locations.emplace_back(chain->next ? ValNodeAddPointer(nullptr, SEQLOC_MIX, chain) : chain);
  }
  for (uint32_t a = 1; a < kSets; ++a) {
    for (uint32_t b = 1; b < kSets; ++b) {
      // Equality has to come first, as equal sets also pass both tests for containment. Sets 011
      // and 110 share only 010, which equals neither, so they overlap.
      const int16_t expected = a == b         ? SEQLOC_COMP_EQUAL
                               : (a & b) == a ? SEQLOC_COMP_A_IN_B
                               : (a & b) == b ? SEQLOC_COMP_B_IN_A
                               : a & b        ? SEQLOC_COMP_OVERLAP
                                              : SEQLOC_COMP_NONE;
      EXPECT_EQ(SeqLocCompare(locations[a].get(), locations[b].get()), expected)
          << location_text(locations[a].get()) << " with " << location_text(locations[b].get());
    }
  }
}

TEST(Locations, TurnRound) {
  const auto mix = several(SEQLOC_MIX, interval(kA, 1, 5), interval(kA, 10, 20));
  // The location is changed in place: each part changes strand and the order is reversed, so that
  // it still reads from one end to the other.
  EXPECT_TRUE(SeqLocRevCmp(mix.get()));
  EXPECT_EQ(location_text(mix.get()), "(lcl|a:c21-11, c6-2)");
}

TEST(Locations, KnowWhichEndsArePartial) {
  const OwnedEntry sequence = make_sequence(kA, std::string(200, 'A'));
  const OwnedLocation location(interval(kA, 0, 99));
  auto* record = record_of<SeqInt>(location.get());
  record->if_to = new_limit(LIM_GT);
  // The interval stops at 99 but the sequence goes on to 199, hence the second flag.
  EXPECT_EQ(SeqLocPartialCheck(location.get()), PARTIAL_STOP | PARTIAL_STOP_NOT_AT_END);
  record->if_from = new_limit(LIM_LT);
  record->strand = STRAND_MINUS;
  // On the minus strand reading starts at 99, so the open upper end is now the start and lies
  // inside the sequence. The stop is position 0, a true end of the sequence, and gets no such
  // flag.
  EXPECT_EQ(SeqLocPartialCheck(location.get()),
            PARTIAL_START | PARTIAL_START_NOT_AT_END | PARTIAL_STOP);
}

TEST(Locations, HaveOffsetsAlongTheirParts) {
  const OwnedId id = parse_id(kA);
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    std::vector<int32_t> positions;  // in the order in which they are read
    std::vector<SeqLoc*> parts;
    // A free position is left between parts, so none overlap and each position has at most one
    // offset. The last part starts below 50 and ends at 58 at most, which the loop up to 59
    // covers.
    for (int32_t from = 0, to; from < 50; from = to + 2) {
      to = from + int32_t(random() % 10);
      const bool minus = random() % 2;
      parts.push_back(interval(kA, from, to, minus ? STRAND_MINUS : STRAND_PLUS));
    }
    // Parts out of numeric order show that offsets follow the order of the parts in the location.
    std::ranges::shuffle(parts, random);
    ListBuilder<SeqLocSetFree> chain;
    for (SeqLoc* part : parts) {
      const auto* own = record_of<SeqInt>(part);
      for (int32_t i = 0; i <= own->to - own->from; ++i) {
        positions.push_back(own->strand == STRAND_MINUS ? own->to - i : own->from + i);
      }
      chain.append(part);
    }
    const OwnedLocation mix(ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release()));
    for (int32_t position = 0; position < 60; ++position) {
      const auto at = std::ranges::find(positions, position);
      // The expected offset is the index in the list of positions as read, or -1 for a position
      // outside.
      EXPECT_EQ(CheckOffsetInLoc(mix.get(), position, nullptr, id.get()),
                at == positions.end() ? -1 : at - positions.begin())
          << position << " in " << location_text(mix.get());
    }
  }

  const OwnedEntry sequence = make_sequence(kA, std::string(50, 'A'));
  const OwnedLocation minus(interval(kA, 10, 20, STRAND_MINUS));
  Bioseq* bioseq = sequence_of(sequence);
  // Reading starts at the high end on the minus strand, whereas the left end is the lowest
  // position on either strand.
  EXPECT_EQ(GetOffsetInBioseq(minus.get(), bioseq, OFFSET_BIO_START), 20);
  EXPECT_EQ(GetOffsetInBioseq(minus.get(), bioseq, OFFSET_BIO_STOP), 10);
  EXPECT_EQ(GetOffsetInBioseq(minus.get(), bioseq, OFFSET_LEFT_END), 10);
  // Parts without positions, first and last, must not hide the start of the interval between them.
  const auto with_gaps = several(SEQLOC_MIX, null_location(), interval(kA, 10, 20),
                                 ValNodeAddPointer(nullptr, SEQLOC_EMPTY, parse_id(kA).release()));
  for (uint8_t end : {OFFSET_LEFT_END, OFFSET_BIO_START}) {
    EXPECT_EQ(GetOffsetInBioseq(with_gaps.get(), bioseq, end), 10);
  }
}

TEST(Locations, ShowTheUncertaintyOfPositions) {
  IntFuzz fuzz{};
  fuzz.choice = FUZZ_LIM;
  fuzz.a = LIM_TR;
  EXPECT_EQ(position_text(&fuzz, 99, true), "100^");
  fuzz.choice = FUZZ_P_M;
  // The last argument decides on which side of the number the uncertainty is written.
  fuzz.a = 3;
  EXPECT_EQ(position_text(&fuzz, 99, true), "100<+-3>");
  EXPECT_EQ(position_text(&fuzz, 99, false), "<+-3>100");
}

TEST(Locations, AreCutToSmallBuffers) {
  const OwnedLocation location(SeqLocPntNew(9, STRAND_MINUS, parse_id(kA).get(), false));
  const auto* point = record_of<SeqPnt>(location.get());
  // The size includes the terminator, so 1 leaves room for an empty text and 5 for four
  // characters. The sequence name gives way first, with ">" as the mark of the cut, and then the
  // number loses digits.
  const std::pair<int16_t, const char*> cases[] = {
      {1, ""}, {2, ":"}, {5, ">:c1"}, {20, "lcl|a:c10"}};
  for (auto [size, expected] : cases) {
    // The old content shows that a size of 1 still writes the terminator.
    char text[20] = "unchanged";
    SeqPointWrite(point, text, nullptr, size);
    EXPECT_STREQ(text, expected) << size;
  }
}

}  // namespace
}  // namespace quorl

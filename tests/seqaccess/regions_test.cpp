/*
 * Works out pieces of locations in several ways and compares them with expected texts: subtracting
 * one location from another, copying a region into new coordinates, cutting a range from a chain
 * of pieces, turning delta pieces into locations, and merging. Order and strand on a segmented
 * sequence are checked as well. Inputs count from zero while the texts count from one. Results go
 * through parts_text, which frees them, so they must be separate from the inputs. The merge is
 * tried on random locations against a plain map of the positions covered.
 */
#include "seqaccess/locations/regions.h"

#include <gtest/gtest.h>

#include <string>

#include "objects/residue_data.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/residues/seq_stream.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

SeqLoc* on_a(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return interval("lcl|a", from, to, strand);
}
SeqLoc* on_b(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return interval("lcl|b", from, to, strand);
}
// Gives up ownership, so that the result can stand in a table of cases or become a part of another
// location.
template <class... Parts>
SeqLoc* joined(Parts... parts) {
  return several(SEQLOC_MIX, parts...).release();
}
// All parts, "~" for null ones; takes the location or chain.
std::string parts_text(SeqLoc* chain) {
  std::string text;
  // The outer loop follows the chain and the inner one goes into nested locations, so both forms
  // give the same flat text. A null chain gives an empty one.
  for (const SeqLoc& location : each(chain)) {
    for (const SeqLoc& part : parts_of(&location)) {
      text += (part.choice == SEQLOC_NULL ? "~" : location_text(&part)) + " ";
    }
  }
  SeqLocSetFree(chain);
  return text;
}

TEST(Regions, AreWhatAnotherLocationDoesNotCover) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(1000, 'A'));
  const OwnedId id = parse_id("lcl|a");
  struct Case {
    SeqLoc *a, *b;
    const char* rest;
  };
  // Taking 40 to 49 from 10 to 99 leaves 10 to 39 and 50 to 99, printed as 11-40 and 51-100. The
  // strand of b doesn't matter, while that of a sets the direction and order of the rest. A null
  // part stays between two remaining parts but not at the front. A partial end keeps its mark even
  // when the residues there are taken away.
  const Case cases[] = {
      {on_a(10, 99), on_a(40, 49, STRAND_MINUS), "lcl|a:11-40 lcl|a:51-100 "},
      {on_a(10, 99, STRAND_MINUS), on_a(40, 49), "lcl|a:c100-51 lcl|a:c40-11 "},
      {on_a(10, 99), on_b(0, 999), "lcl|a:11-100 "},
      {on_a(10, 99), joined(on_a(50, 200), on_b(0, 9), on_a(0, 60)), ""},
      {joined(on_a(10, 19), null_location(), on_a(30, 39), on_b(5, 9)), on_a(0, 15),
       "lcl|a:17-20 ~ lcl|a:31-40 lcl|b:6-10 "},
      {joined(on_a(10, 19), null_location(), on_b(5, 9)), on_a(0, 19), "lcl|b:6-10 "},
      {whole_location(id.get()), on_a(0, 989), "lcl|a:b991-1000 "},
      {AddIntervalToLocation(nullptr, id.get(), 10, 99, true, false), on_a(0, 49),
       "lcl|a:<51-100 "},
      {on_a(10, 99), nullptr, "lcl|a:11-100 "},
      // A damaged range covers nothing.
      {on_a(10, 99), on_a(50, 40), "lcl|a:11-100 "},
      {on_a(10, 99), joined(on_a(50, 40), on_a(0, 19)), "lcl|a:21-100 "},
  };
  for (const Case& test : cases) {
    // Each case's locations are freed at the end of its round. The second may be null, which
    // subtracts nothing.
    const OwnedLocation a(test.a), b(test.b);
    EXPECT_EQ(parts_text(SeqLocSubtract(a.get(), b.get())), test.rest) << &test - cases;
  }
}

TEST(Regions, AreCountedFromTheirStart) {
  const OwnedEntry entry = make_sequence("lcl|a", std::string(1000, 'A'));
  const OwnedLocation gene(joined(on_a(10, 19), on_a(30, 39), on_b(0, 9)));
  const OwnedId id = parse_id("lcl|copy");
  const auto copy = [&](int32_t from, int32_t to, uint8_t strand, bool* cut) {
    return parts_text(
        SeqLocCopyRegion(id.get(), gene.get(), sequence_of(entry), from, to, strand, cut));
  };
  bool cut;
  // Position 15 becomes 0, so 15 to 19 gives 1-5 and 30 to 39 gives 16-25. The start is marked
  // because the first part was cut, and the end because the part on the other sequence is left
  // out.
  EXPECT_EQ(copy(15, 99, STRAND_PLUS, &cut), "lcl|copy:<1-5 lcl|copy:16->25 ");
  EXPECT_TRUE(cut);
  // On the other strand position p becomes 99 - p: 10 to 19 turns into 80 to 89, printed as
  // c90-81. The mark stays at the end where the other sequence's part is missing.
  EXPECT_EQ(copy(0, 99, STRAND_MINUS, &cut), "lcl|copy:c90-81 lcl|copy:c70-<61 ");
  EXPECT_EQ(copy(50, 99, STRAND_PLUS, &cut), "");
}

TEST(Regions, LieOnThePiecesOfASequence) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(1000, 'A'));
  ListBuilder<SeqLocSetFree> pieces;
  // Laid end to end, these pieces fill 0 to 9, nothing, 10 to 19 and 20 to 24, 25 residues in all.
  for (SeqLoc* piece : {on_a(100, 109), null_location(), on_b(0, 9, STRAND_MINUS), on_a(5, 9)}) {
    pieces.append(piece);
  }
  struct Case {
    int32_t from, to;
    uint8_t strand;
    bool group;
    const char* parts;
    int32_t first, last;
  };
  // First and last are the numbers of the pieces at the two ends, counted from one with the null
  // piece included, so the reversed piece is 3 even when the null is left out of the result. On
  // the minus strand order and strands turn round. A range that starts at 25 or at -1 gives
  // nothing and the numbers 0 and 0.
  const Case cases[] = {
      {5, 21, STRAND_PLUS, true, "lcl|a:106-110 ~ lcl|b:c10-1 lcl|a:6-7 ", 1, 4},
      {5, 21, STRAND_MINUS, true, "lcl|a:c7-6 lcl|b:1-10 ~ lcl|a:c110-106 ", 4, 1},
      {5, 11, STRAND_PLUS, false, "lcl|a:106-110 lcl|b:c10-9 ", 1, 3},
      {12, 13, STRAND_PLUS, true, "lcl|b:c8-7 ", 3, 3},
      {25, 99, STRAND_PLUS, true, "", 0, 0},
      {-1, 5, STRAND_PLUS, true, "", 0, 0},
  };
  for (const Case& test : cases) {
    int32_t first, last;
    SeqLoc* found =
        SeqLocCopyPart(pieces.head(), test.from, test.to, test.strand, test.group, &first, &last);
    EXPECT_EQ(parts_text(found), test.parts);
    EXPECT_EQ(first, test.first) << test.parts;
    EXPECT_EQ(last, test.last) << test.parts;
  }
}

TEST(Regions, AreWhatADeltaSequenceIsMadeOf) {
  const auto literal = [](int32_t length) {
    SeqLit* made = SeqLitNew();
    made->length = length;
    return ValNodeAddPointer(nullptr, DELTA_LITERAL, made);
  };
  ListBuilder<DeltaSeqSetFree> pieces;
  pieces.append(literal(10));
  pieces.append(literal(0));
  pieces.append(ValNodeAddPointer(nullptr, DELTA_LOC, on_a(3, 4)));
  pieces.append(literal(7));
  // A literal gets an identifier with its number among all pieces, so the last one is 4. The
  // literal of length zero becomes a null part.
  EXPECT_EQ(parts_text(DeltaSeqsToSeqLocs(pieces.head())),
            "gnl|SeqLit|1:1-10 ~ lcl|a:4-5 gnl|SeqLit|4:1-7 ");
}

TEST(Regions, OfASegmentedSequenceHaveOrderAndStrand) {
  const OwnedEntry a = make_sequence("lcl|a", std::string(100, 'A'));
  const OwnedEntry b = make_sequence("lcl|b", std::string(100, 'A'));
  const OwnedEntry whole = make_sequence("lcl|whole", "");
  Bioseq* segmented = sequence_of(whole);
  segmented->repr = REPR_SEG;
  segmented->length = 200;
  segmented->seq_ext_type = SEQEXT_SEG;
  ListBuilder<SeqLocSetFree> segments;
  // On the whole sequence, b fills 0 to 99 and a, reversed, fills 100 to 199, so position p of a
  // lies at 199 - p.
  segments.append(on_b(0, 99));
  segments.append(on_a(0, 99, STRAND_MINUS));
  segmented->seq_ext = segments.release();
  struct Case {
    SeqLoc* location;
    bool bad_order, mixed_strands;
  };
  // On the whole, a's minus strand counts as plus: 50 to 59 there is 140 to 149, after b. The
  // second case has the parts the wrong way round, and the third has a on the opposite strand to
  // b. The last runs down from 199 to 0 on the minus strand throughout, which is in order.
  const Case cases[] = {
      {joined(on_b(0, 9), on_a(50, 59, STRAND_MINUS), on_a(0, 9, STRAND_MINUS)), false, false},
      {joined(on_a(50, 59, STRAND_MINUS), on_b(0, 9)), true, false},
      {joined(on_b(0, 9), on_a(50, 59)), false, true},
      {joined(on_a(0, 9), on_a(50, 59), on_b(0, 9, STRAND_MINUS)), false, false},
  };
  for (const Case& test : cases) {
    const OwnedLocation location(test.location);
    EXPECT_EQ(SeqLocBadSortOrder(segmented, location.get()), test.bad_order) << &test - cases;
    EXPECT_EQ(SeqLocMixedStrands(segmented, location.get()), test.mixed_strands) << &test - cases;
  }
}

// What a merge of two random locations covers, and in which order.
TEST(MergedLocations, CoverWhatBothCover) {
  // The seed is fixed, so the run number in a failure message leads back to the same locations.
  RandomRecords random(11);
  const OwnedEntry entry = make_sequence("lcl|a", random.bases(200));
  for (int run = 0; run < 2000; ++run) {
    // In even runs all parts share one strand; in odd runs each part draws its own.
    const bool one_strand = run % 2 == 0, minus = random.below(2) == 0;
    const auto location = [&] {
      ListBuilder<SeqLocSetFree> parts;
      for (int i = 1 + random.below(4); i > 0; --i) {
        // A part starts at 179 at most and ends at most 19 later, at 198, inside the 200 residues.
        const int32_t from = random.below(180);
        const bool turned = one_strand ? minus : random.below(2) == 0;
        parts.append(on_a(from, from + random.below(20), turned ? STRAND_MINUS : STRAND_PLUS));
      }
      return OwnedLocation(ValNodeAddPointer(nullptr, SEQLOC_MIX, parts.release()));
    };
    const OwnedLocation a = location(), b = location();
    // Marks each position with the strands that cover it. Overlaps leave no trace here, so a merge
    // may fuse parts but must not lose or add a position on either strand.
    const auto covered = [](std::initializer_list<const SeqLoc*> locations) {
      std::vector<uint8_t> strands(200);  // 1 plus, 2 minus, 3 both
      for (const SeqLoc* whole : locations) {
        for (const SeqLoc& part : parts_of(whole)) {
          for (int32_t i = SeqLocStart(&part); i <= SeqLocStop(&part); ++i) {
            strands[size_t(i)] |= SeqLocStrand(&part) == STRAND_MINUS ? 2 : 1;
          }
        }
      }
      return strands;
    };
    // The four switches are drawn anew in each run, and the positions covered must be the same
    // whatever their setting.
    const LocationMerge how{.fuse = random.below(2) == 0,
                            .merge_overlaps = random.below(2) == 0,
                            .mixed_strands = random.below(2) == 0,
                            .any_order = random.below(2) == 0};
    const OwnedLocation merged(SeqLocMerge(sequence_of(entry), a.get(), b.get(), how));
    ASSERT_EQ(covered({merged.get()}), covered({a.get(), b.get()})) << run;
    // Nothing else is joined: without switches every part is there.
    const OwnedLocation plain(SeqLocMerge(sequence_of(entry), a.get(), b.get(), {}));
    // Lengths are added up, so residues in both locations count twice. The sum would come out
    // smaller if overlapping parts had been joined.
    EXPECT_EQ(SeqLocLen(plain.get()), SeqLocLen(a.get()) + SeqLocLen(b.get()));
  }
}

}  // namespace
}  // namespace quorl

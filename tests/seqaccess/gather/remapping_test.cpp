// Locations and alignments seen along a reference location.
#include <gtest/gtest.h>

#include <vector>

#include "objects/alignment.h"
#include "objects/general.h"
#include "seqaccess/gather/align_rows.h"
#include "seqaccess/gather/loc_remap.h"
#include "seqaccess/locations/location_text.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// "left..right", with "<" and ">" for ends that were cut, and the strand.
std::string text(const MappedSpan& span) {
  // The strand is used as an index into four letters, so it must lie between 0 and 3: unknown,
  // plus, minus, both.
  return (span.left_cut ? "<" : "") + std::to_string(span.left) + ".." +
         (span.right_cut ? ">" : "") + std::to_string(span.right) + "?+-b"[span.strand];
}

// Both ends are included: place(110, 119) covers ten residues.
OwnedLocation place(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return OwnedLocation(interval("lcl|a", from, to, strand));
}

// Columns count from 0 at the reference's first residue, and the shift is added to them: 110 on a
// reference from 100 with a shift of 1000 gives 1010.
std::string offset(const OwnedLocation& reference, const OwnedLocation& location,
                   int32_t shift = 0) {
  MappedSpan span{};
  return SeqLocOffset(reference.get(), location.get(), &span, shift) ? text(span) : "outside";
}

TEST(LocationOffsets, CountAlongTheReference) {
  const OwnedLocation plus = place(100, 199), minus = place(100, 199, STRAND_MINUS);
  EXPECT_EQ(offset(plus, place(110, 119)), "10..19+");
  EXPECT_EQ(offset(plus, place(110, 119, STRAND_UNKNOWN), 1000), "1010..1019+");
  // On the minus strand the count starts at 199, so 119 gives 80 and 110 gives 89. The ends swap
  // and the result still runs from low to high.
  EXPECT_EQ(offset(minus, place(110, 119)), "80..89-");
  EXPECT_EQ(offset(minus, place(110, 119, STRAND_UNKNOWN)), "80..89-");
  EXPECT_EQ(offset(plus, place(0, 500)), "<0..>99+");
  // The location ends at 99, one residue before the reference begins, so nothing is shared.
  EXPECT_EQ(offset(plus, place(0, 99)), "outside");

  const OwnedLocation joined = several(SEQLOC_MIX, interval("lcl|a", 0, 9), null_location(),
                                       interval("lcl|a", 50, 59, STRAND_MINUS));
  // The first part fills columns 0 to 9 and the gap takes none. The reversed part goes on from
  // column 10 at residue 59, so 53 gives 16 and 52 gives 17. The sign stays plus although that
  // part lies on the minus strand.
  EXPECT_EQ(offset(joined, place(52, 53)), "16..17+");
}

// Neither a bond nor a lone gap has residues to count along, so there are no columns even where
// the location matches the reference.
TEST(LocationOffsets, NeedAReferenceWithALength) {
  SeqBond* ends = SeqBondNew();
  ends->a = SeqPntNew();
  ends->a->id = parse_id("lcl|a").release();
  ends->a->point = 7;
  const OwnedLocation bond(ValNodeAddPointer(nullptr, SEQLOC_BOND, ends)), gap(null_location());
  EXPECT_EQ(offset(bond, place(0, 9)), "outside");
  EXPECT_EQ(offset(gap, gap), "outside");
}

TEST(LocationOffsets, CoverAllPartsOfAReferenceOnTheMinusStrand) {
  const auto exons = [] {
    return several(SEQLOC_MIX, interval("lcl|a", 48, 61, STRAND_MINUS),
                   interval("lcl|a", 8, 33, STRAND_MINUS));
  };
  // The first exon has 14 residues, 61 down to 48, in columns 0 to 13, and the second starts at
  // column 14 with residue 33. So 55 gives 61 - 55 = 6 and 28 gives 14 + 33 - 28 = 19.
  EXPECT_EQ(offset(exons(), place(28, 55)), "6..19-");
  EXPECT_EQ(offset(exons(), place(0, 99)), "<0..>39-");
  // The lower end, 40, falls between the exons, so the stretch stops at residue 48 in column 13.
  // The cut is marked at the left, the side of the location's own lower end, although the columns
  // are turned.
  EXPECT_EQ(offset(exons(), place(40, 55)), "<6..13-");
  const OwnedLocation mapped(
      SeqLocReMap(parse_id("lcl|new").get(), exons().get(), place(28, 55).get(), 0, true));
  EXPECT_EQ(SeqLocStart(mapped.get()), 6);
  EXPECT_EQ(SeqLocStop(mapped.get()), 19);
}

TEST(LocationOffsets, EndWhereTheLocationDoesBehindTheOrigin) {
  const OwnedLocation reference =
      several(SEQLOC_MIX, interval("lcl|a", 90, 99), interval("lcl|a", 0, 9));
  const OwnedLocation over =
      several(SEQLOC_MIX, interval("lcl|a", 95, 99), interval("lcl|a", 0, 3));
  // The reference crosses the origin too, so 95 gives 5 and residue 3 gives 10 + 3 = 13.
  EXPECT_EQ(offset(reference, over), "5..13+");
  // The part behind the origin is missing from this reference. The location's end is lost with it,
  // hence the cut at column 19.
  EXPECT_EQ(offset(place(80, 99), over), "15..>19+");
  // A span cannot wrap around. The parts map to 95..99 and 0..3, and the one stretch that holds
  // both is 0..99.
  EXPECT_EQ(offset(place(0, 99), over), "0..99+");
}

TEST(LocationOffsets, RunAsEachSequenceDoesInTheReference) {
  const OwnedLocation reference =
      several(SEQLOC_MIX, interval("lcl|a", 0, 9), interval("lcl|b", 0, 9, STRAND_MINUS));
  // "lcl|b" takes columns 10 to 19, turned: residue 4 gives 10 + 9 - 4 = 15 and residue 2 gives
  // 17. A plus location there comes out as minus.
  EXPECT_EQ(offset(reference, OwnedLocation(interval("lcl|b", 2, 4))), "15..17-");
  const OwnedLocation with =
      several(SEQLOC_MIX, interval("lcl|a", 5, 9), interval("lcl|b", 7, 9, STRAND_MINUS));
  // Both parts run the way the reference does, so the whole is plus even though one part lies on
  // the minus strand.
  EXPECT_EQ(offset(reference, with), "5..12+");
  const OwnedLocation against =
      several(SEQLOC_MIX, interval("lcl|b", 7, 9), interval("lcl|a", 5, 9, STRAND_MINUS));
  // Here both parts run against the reference, which makes the same columns minus.
  EXPECT_EQ(offset(reference, against), "5..12-");
}

TEST(LocationOffsets, SeveralPartsCountAsOneStretchUnlessTheyRunOverTheOrigin) {
  const OwnedLocation reference = place(100, 199);
  const OwnedLocation parts =
      several(SEQLOC_PACKED_INT, interval("lcl|a", 50, 60), interval("lcl|a", 250, 260));
  // Neither part touches 100..199, but together they count as 50..260, which covers the reference
  // and sticks out on both sides.
  EXPECT_EQ(offset(reference, parts), "<0..>99+");
  const OwnedLocation over_origin =
      several(SEQLOC_PACKED_INT, interval("lcl|a", 250, 260), interval("lcl|a", 0, 60));
  // With 250..260 before 0..60 the location passes the origin. What lies between 60 and 250 does
  // not belong to it, so the reference is missed.
  EXPECT_EQ(offset(reference, over_origin), "outside");
}

std::string remap(const OwnedLocation& reference, const OwnedLocation& location,
                  bool reversed = false) {
  const OwnedId id = parse_id("lcl|new");
  const OwnedLocation mapped(SeqLocReMap(id.get(), reference.get(), location.get(), 0, reversed));
  // A null result means that no residue of the location lies on the reference. Otherwise the
  // printed text counts from 1, with "c" and descending numbers for the minus strand.
  if (!mapped) return "none";
  const Owned<char> printed(SeqLocPrint(mapped.get()));
  return printed.get();
}

TEST(RemappedLocations, KeepTheirShapeAndMarkWhatWasLost) {
  const OwnedLocation reference = place(100, 199);
  // Both sides map to 10..19, so equal text shows that an interval mapped without loss carries no
  // cut marks.
  EXPECT_EQ(remap(reference, place(110, 119)), remap(place(0, 999), place(10, 19)));
  // The first part is lost, the other two touch each other.
  const OwnedLocation parts = several(SEQLOC_MIX, interval("lcl|a", 10, 20), null_location(),
                                      interval("lcl|a", 110, 119), interval("lcl|a", 120, 129));
  const OwnedLocation mapped(
      SeqLocReMap(parse_id("lcl|new").get(), reference.get(), parts.get(), 0, false));
  // 110..119 and 120..129 map to 10..19 and 20..29, which are joined into one interval. The lost
  // first part leaves its trace as a limit at the start; nothing was lost behind, so the end has
  // none.
  ASSERT_EQ(mapped->choice, SEQLOC_INT);
  const auto* whole = record_of<SeqInt>(mapped.get());
  EXPECT_EQ(whole->from, 10);
  EXPECT_EQ(whole->to, 29);
  ASSERT_NE(whole->if_from, nullptr);
  EXPECT_EQ(whole->if_from->a, LIM_LT);
  EXPECT_EQ(whole->if_to, nullptr);
  EXPECT_EQ(remap(reference, place(0, 10)), "none");
}

// What is cut off before the reference begins lies behind its end once that is turned round.
TEST(RemappedLocations, AreCutAtTheSameResidueWhenTheyAreTurnedRound) {
  const OwnedLocation plus = place(100, 199), minus = place(100, 199, STRAND_MINUS);
  EXPECT_EQ(remap(plus, place(90, 109)), "lcl|new:<1-10");
  // Residue 109 gives 90 and 100 gives 99, printed as 91 and 100. The lost residues 90..99 would
  // lie beyond column 99, so the mark is a ">" at the high number.
  EXPECT_EQ(remap(minus, place(90, 109), true), "lcl|new:c>100-91");
  // Now 200..209 are lost, which would lie before column 0, so the low number gets the "<".
  EXPECT_EQ(remap(minus, place(190, 209), true), "lcl|new:c10-<1");
  // The first part is lost: the second begins with a cut, whichever way it is read.
  const OwnedLocation parts =
      several(SEQLOC_MIX, interval("lcl|a", 10, 20), interval("lcl|a", 110, 119));
  EXPECT_EQ(remap(plus, parts), "lcl|new:<11-20");
  EXPECT_EQ(remap(minus, parts, true), "lcl|new:c>90-81");
}

TEST(RemappedLocations, TurnWithTheSequencesThatTheReferenceTurns) {
  const OwnedLocation reference =
      several(SEQLOC_MIX, interval("lcl|a", 0, 9), interval("lcl|b", 0, 9, STRAND_MINUS));
  // Residues 5..9 keep their direction and print as 6 to 10; 10..15 are lost behind them.
  EXPECT_EQ(remap(reference, place(5, 15)), "lcl|new:6->10");
  // No reversal is asked for, but the reference has this sequence on the minus strand. Residue 9
  // lands in column 10 and 5 in column 14, printed as 11 and 15, and the lost 10..15 would come
  // before 11.
  EXPECT_EQ(remap(reference, OwnedLocation(interval("lcl|b", 5, 15))), "lcl|new:c15-<11");
}

TEST(RemappedLocations, PointsTurnRoundWithTheReference) {
  const OwnedLocation reference = place(100, 199, STRAND_MINUS);
  OwnedLocation points(new_record<SeqLoc>());
  points->choice = SEQLOC_PACKED_PNT;
  PackSeqPnt* packed = PackSeqPntNew();
  packed->id = parse_id("lcl|a").release();
  // 50 and 250 lie off the reference and are dropped without leaving a mark that this test looks
  // at.
  for (int32_t point : {50, 110, 120, 250}) PackSeqPntPut(packed, point);
  points->data.pointer_value = packed;
  const OwnedLocation mapped(
      SeqLocReMap(parse_id("lcl|new").get(), reference.get(), points.get(), 0, true));
  const auto* made = record_of<PackSeqPnt>(mapped.get());
  ASSERT_EQ(PackSeqPntNum(made), 2);
  // 120 gives 199 - 120 = 79 and 110 gives 89. The order is reversed as well, so the points still
  // ascend.
  EXPECT_EQ(PackSeqPntGet(made, 0), 79);
  EXPECT_EQ(PackSeqPntGet(made, 1), 89);
}

TEST(RemappedFuzz, TurnsAndMovesWithItsPosition) {
  const OwnedLocation reference = place(100, 199, STRAND_MINUS), location = place(110, 119);
  IntFuzz limit{FUZZ_LIM, LIM_GT, 0, nullptr}, range{FUZZ_RANGE, 115, 110, nullptr};
  const Owned<IntFuzz, IntFuzzFree> turned(
      ReMapIntFuzz(&limit, true, reference.get(), location.get(), 0));
  // Turning the direction changes "greater than" into "less than".
  EXPECT_EQ(turned->a, LIM_LT);
  const Owned<IntFuzz, IntFuzzFree> moved(
      ReMapIntFuzz(&range, true, reference.get(), location.get(), 0));
  // The two bounds trade places: 199 - 110 = 89 and 199 - 115 = 84. Without the exchange the
  // larger value would no longer stand in a.
  EXPECT_EQ(moved->a, 89);
  EXPECT_EQ(moved->b, 84);
}

// Pairwise dense segments of the sequences "lcl|a" and "lcl|b".
Owned<SeqAlign, SeqAlignFree> dense(const std::vector<int32_t>& starts,
                                    const std::vector<int32_t>& lengths,
                                    uint8_t master_strand = STRAND_PLUS) {
  DenseSeg* segments = DenseSegNew();
  // The starts come in pairs, master first, with one pair for each length; -1 marks a row that has
  // a gap there. starts must therefore hold twice as many numbers as lengths.
  segments->dim = 2;
  segments->numseg = int32_t(lengths.size());
  segments->ids = parse_id("lcl|a").release();
  segments->ids->next = parse_id("lcl|b").release();
  segments->starts = new_array<int32_t>(starts.size());
  std::ranges::copy(starts, segments->starts);
  segments->lens = new_array<int32_t>(lengths.size());
  std::ranges::copy(lengths, segments->lens);
  segments->strands = new_array<uint8_t>(starts.size());
  for (size_t i = 0; i < starts.size(); ++i) {
    // Even places belong to the master, so master_strand turns that row alone and the other row
    // stays plus.
    segments->strands[i] = i % 2 ? uint8_t{STRAND_PLUS} : master_strand;
  }
  Owned<SeqAlign, SeqAlignFree> alignment(SeqAlignNew());
  alignment->type = ALIGN_PARTIAL;
  alignment->segtype = SEGS_DENSEG;
  alignment->dim = 2;
  alignment->segs = segments;
  return alignment;
}

// Standard segments of a master protein and a translated sequence.
Owned<SeqAlign, SeqAlignFree> translated(
    const std::vector<std::pair<OwnedLocation, OwnedLocation>>& segments) {
  Owned<SeqAlign, SeqAlignFree> alignment(SeqAlignNew());
  alignment->type = ALIGN_PARTIAL;
  alignment->segtype = SEGS_STD;
  // link points at the place where the next segment must be stored, first segs and then the last
  // segment's next, so appending needs no special case for the first one.
  void** link = &alignment->segs;
  for (const auto& [own, other] : segments) {
    StdSeg* segment = StdSegNew();
    segment->dim = 2;
    // The locations are copied, so the caller's list keeps its own and may be cleared or reused
    // while the alignment lives.
    segment->loc = SeqLocCopy(own.get());
    segment->loc->next = SeqLocCopy(other.get());
    *link = segment;
    link = reinterpret_cast<void**>(&segment->next);
  }
  return alignment;
}

// "row:start-stop strand [kind display start-stop]...", one line for each row.
std::string rows(const OwnedLocation& master, const Owned<SeqAlign, SeqAlignFree>& alignment,
                 bool other_rows_only = false, int32_t shift = 0) {
  std::string text_of_rows;
  AlignData* data = gather_align_data(master.get(), alignment.get(), shift, true, other_rows_only);
  auto span = [](int32_t from, int32_t to) {
    return std::to_string(from) + "-" + std::to_string(to);
  };
  for (const AlignData& row : each(data)) {
    text_of_rows += std::to_string(row.order) + ":" + span(row.start, row.stop) +
                    "?+-"[row.strand] + " at " + span(row.extremes.left, row.extremes.right);
    for (const AlignRange& range : each(row.first_range)) {
      // For a gap the last two numbers are no positions: the start is -1 and the stop holds the
      // gap's length, so three missing residues print as "-1-3".
      text_of_rows += " [" + std::to_string(range.kind) + " " +
                      span(range.display.left, range.display.right) + " " +
                      span(range.start, range.stop) + "]";
    }
    text_of_rows += "\n";
  }
  FreeAlignData(data);
  return text_of_rows;
}

TEST(AlignmentRows, AreCutToTheRegion) {
  const auto alignment = dense({100, 10}, {50});
  EXPECT_EQ(rows(place(0, 99), alignment), "");
  // The master covers 100..149 and the region begins at 120, so 20 residues go from both rows: the
  // other one starts at 10 + 20 = 30.
  EXPECT_EQ(rows(place(120, 999), alignment, false, 1000),
            "0:120-149+ at 1000-1029 [2 1000-1029 120-149]\n"
            "1:30-59+ at 1000-1029 [2 1000-1029 30-59]\n");
}

TEST(AlignmentRows, AreCutToBothSidesOfTheOrigin) {
  const OwnedLocation region =
      several(SEQLOC_MIX, interval("lcl|a", 90, 99), interval("lcl|a", 0, 9));
  // The master's 85..99 loses the five residues before 90, and the other row moves from 20 to 25.
  EXPECT_EQ(rows(region, dense({85, 20}, {15})),
            "0:90-99+ at 0-9 [2 0-9 90-99]\n1:25-34+ at 0-9 [2 0-9 25-34]\n");
  // 5..19 lies behind the origin, where column 10 is residue 0. Residue 5 gets column 15, and
  // 10..19 are cut off.
  EXPECT_EQ(rows(region, dense({5, 20}, {15})),
            "0:5-9+ at 15-19 [2 15-19 5-9]\n1:20-24+ at 15-19 [2 15-19 20-24]\n");
}

// What comes first in the alignment is shown behind the origin.
TEST(AlignmentRows, MakeRoomOnBothSidesOfTheOrigin) {
  const OwnedLocation region =
      several(SEQLOC_MIX, interval("lcl|a", 90, 99), interval("lcl|a", 0, 9));
  // The region has 20 residues, and the three letters inserted after residue 4 widen it to 23
  // columns. The two letters inserted before residue 50 lie outside the region and take no room.
  EXPECT_EQ(rows(region, dense({0, 0, -1, 5, 5, 8, -1, 53, 50, 55}, {5, 3, 45, 2, 50})),
            "0:0-99+ at 0-22 [2 0-9 90-99] [2 10-14 0-4] [1 15-17 -1-3] [2 18-22 5-9]\n"
            "1:0-104+ at 0-22 [2 0-9 95-104] [2 10-14 0-4] [2 15-17 5-7] [2 18-22 8-12]\n");
  std::vector<std::pair<OwnedLocation, OwnedLocation>> segments;
  const auto add = [&](OwnedLocation own, int32_t from, int32_t to) {
    segments.emplace_back(std::move(own), OwnedLocation(interval("lcl|b", from, to)));
  };
  OwnedLocation gap(new_record<SeqLoc>());
  // An empty location still carries the identifier of its sequence, so the gap can be assigned to
  // the master.
  gap->choice = SEQLOC_EMPTY;
  gap->data.pointer_value = parse_id("lcl|a").release();
  add(place(0, 4), 0, 4);
  add(std::move(gap), 5, 7);
  add(place(5, 49), 8, 52);
  // There is no second insertion here, so the other row is two letters shorter than above and
  // residue 90 pairs with 93 instead of 95.
  add(place(50, 99), 53, 102);
  EXPECT_EQ(rows(region, translated(segments)),
            "0:0-99+ at 0-22 [4 0-9 90-99] [4 10-14 0-4] [1 15-17 -1-3] [4 18-22 5-9]\n"
            "1:0-102+ at 0-22 [4 0-9 93-102] [4 10-14 0-4] [4 15-17 5-7] [4 18-22 8-12]\n");
}

TEST(AlignmentRows, MakeRoomForWhatTheMasterLacks) {
  const auto alignment = dense({0, 0, -1, 10, 10, 13, 15, -1, 20, 18}, {10, 3, 5, 5, 5});
  // The master's 25 residues and the three letters it lacks make 28 columns, 0 to 27. The gap in
  // the other row takes columns that the master fills anyway.
  EXPECT_EQ(rows(place(0, 99), alignment),
            "0:0-24+ at 0-27 [2 0-9 0-9] [1 10-12 -1-3] [2 13-17 10-14] [2 18-22 15-19] "
            "[2 23-27 20-24]\n"
            "1:0-22+ at 0-27 [2 0-9 0-9] [2 10-12 10-12] [2 13-17 13-17] [1 18-22 -1-5] "
            "[2 23-27 18-22]\n");
  // Without the master's row no room is made. The insertion becomes kind 3, placed at column 10
  // where the next range also starts, and the columns end at 24.
  EXPECT_EQ(rows(place(0, 99), alignment, true),
            "1:0-22+ at 0-24 [2 0-9 0-9] [3 10-12 10-12] [2 10-14 13-17] [1 15-19 -1-5] "
            "[2 20-24 18-22]\n");
}

TEST(AlignmentRows, OfAReversedMasterAreShownFromTheOtherEnd) {
  const auto alignment = dense({20, 0, -1, 10, 10, 13}, {10, 3, 10}, STRAND_MINUS);
  // The master's segments are stored from high to low, so the last one, 10..19, is shown first.
  // The other row is turned along with it and reads minus although it was stored as plus.
  EXPECT_EQ(rows(place(0, 99), alignment),
            "0:10-29+ at 10-32 [2 10-19 10-19] [1 20-22 -1-3] [2 23-32 20-29]\n"
            "1:0-22- at 10-32 [2 10-19 13-22] [2 20-22 10-12] [2 23-32 0-9]\n");
}

TEST(AlignmentRows, OfTranslatedSequencesCountThreeLettersForOne) {
  std::vector<std::pair<OwnedLocation, OwnedLocation>> segments;
  segments.emplace_back(place(10, 19), OwnedLocation(interval("lcl|b", 300, 329)));
  const auto protein = translated(segments);
  // Two amino acids are cut from the master, which takes 2 * 3 = 6 letters from the other row: 300
  // becomes 306. The columns count the master's letters, so there are eight.
  EXPECT_EQ(rows(place(12, 99), protein),
            "0:12-19+ at 0-7 [4 0-7 12-19]\n1:306-329+ at 0-7 [4 0-7 306-329]\n");

  segments.clear();
  // Now the master is the nucleotide sequence. Its letters are the columns, and one amino acid of
  // the other row spans three of them.
  segments.emplace_back(place(300, 329), OwnedLocation(interval("lcl|b", 10, 19)));
  const auto nucleotide = translated(segments);
  // One nucleotide is cut off, so a whole amino acid goes, and two columns stay free.
  EXPECT_EQ(rows(place(301, 328), nucleotide, true), "1:11-18+ at 2-25 [4 2-25 11-18]\n");
  // They stand at the other end on the minus strand.
  EXPECT_EQ(rows(place(301, 329, STRAND_MINUS), nucleotide, true),
            "1:11-19- at 0-26 [4 0-26 11-19]\n");
  // Two letters, 328 and 329, remain of the last three.
  EXPECT_EQ(rows(place(328, 399), nucleotide, true), "") << "no whole amino acid is left";
}

TEST(AlignmentRows, ShowWhatTheMasterLacksBehindItsLettersOnly) {
  std::vector<std::pair<OwnedLocation, OwnedLocation>> segments;
  OwnedLocation gap(new_record<SeqLoc>());
  gap->choice = SEQLOC_EMPTY;
  gap->data.pointer_value = parse_id("lcl|a").release();
  segments.emplace_back(std::move(gap), OwnedLocation(interval("lcl|b", 0, 4)));
  segments.emplace_back(place(0, 9), OwnedLocation(interval("lcl|b", 5, 14)));
  // The five letters come before the master's first residue, so no columns are made for them and
  // the other row begins at 5.
  EXPECT_EQ(rows(place(0, 99), translated(segments)),
            "0:0-9+ at 0-9 [4 0-9 0-9]\n1:5-14+ at 0-9 [4 0-9 5-14]\n");
}

// A gap may not say whose it is.
TEST(AlignmentRows, BeginWithANameOfTheirSequence) {
  std::vector<std::pair<OwnedLocation, OwnedLocation>> segments;
  OwnedLocation gap(new_record<SeqLoc>());
  gap->choice = SEQLOC_NULL;
  segments.emplace_back(place(0, 4), std::move(gap));
  segments.emplace_back(place(5, 9), OwnedLocation(interval("lcl|b", 0, 4)));
  // The first segment gives no name for the second row, so the identifier has to come from a later
  // one. The leading gap is not shown either: the row begins at column 5.
  EXPECT_EQ(rows(place(0, 99), translated(segments), true), "1:0-4+ at 5-9 [4 5-9 0-4]\n");
}

TEST(AlignmentRows, AreThoseThatHavePositions) {
  const auto alignment = dense({0, 10}, {5});
  // One identifier too many, and more columns than can be counted.
  auto& segments = *static_cast<DenseSeg*>(alignment->segs);
  // The dimension stays 2, and the third identifier must not produce a third row.
  segments.ids->next->next = parse_id("lcl|c").release();
  EXPECT_EQ(rows(place(0, 99), alignment),
            "0:0-4+ at 0-4 [2 0-4 0-4]\n1:10-14+ at 0-4 [2 0-4 10-14]\n");
  const auto endless = dense({-1, 5, 0, 10}, {INT32_MAX, 5});
  // The first segment alone is INT32_MAX long, so its end, counted from 5, does not fit into 32
  // bits. The test asks for some rows, not for particular ones.
  EXPECT_NE(rows(place(0, 99), endless), "");
}

TEST(AlignmentRows, FindTheMastersEnds) {
  int32_t start, stop;
  uint8_t strand;
  const auto alignment = dense({-1, 0, 20, 5, 10, 15}, {5, 10, 10}, STRAND_MINUS);
  // The master's stretches are a gap, 20..29 and 10..19. The leading -1 must not be taken for a
  // position, and the ends are the lowest and highest residue whatever the order of the segments.
  EXPECT_TRUE(get_align_ends(alignment.get(), parse_id("lcl|a").get(), &start, &stop, &strand));
  EXPECT_EQ(start, 10);
  EXPECT_EQ(stop, 29);
  EXPECT_EQ(strand, STRAND_MINUS);
  // The identifier belongs to neither row, so there are no ends to report.
  EXPECT_FALSE(get_align_ends(alignment.get(), parse_id("lcl|c").get(), &start, &stop, &strand));
}

}  // namespace
}  // namespace quorl

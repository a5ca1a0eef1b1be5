/*
 * Builds small alignments by hand and checks what the access functions say of their rows, ranges,
 * scores, identifiers and locations, for dense, standard, diagonal and discontinuous segments.
 * Further tests take alignments out of lists, change them within an entry, and write them to a
 * file and read them back. Expected values can be worked out from the start and length tables:
 * starts run segment after segment with one number for each row, and -1 is a gap. Rows count from
 * 0. Owning pointers free the records, so a raw pointer into a list holds only until a call takes
 * that list apart.
 */
#include "align/alignment_access.h"

#include <gtest/gtest.h>

#include "align/alignment_edits.h"
#include "align/edit/cut_and_join.h"
#include "align/edit/diagonals.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "runtime/asn/stream.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

constexpr uint8_t kPlus = STRAND_PLUS, kMinus = STRAND_MINUS;

// The two ends of a row as the access functions give them. They follow the direction of the
// alignment for dense segments, so that start is above stop on the minus strand.
struct Ends {
  int32_t start, stop;
  uint8_t strand;
  bool operator==(const Ends&) const = default;
};
// GoogleTest finds this by its name and argument type, and prints readable ends when a comparison
// fails.
void PrintTo(const Ends& ends, std::ostream* out) {
  *out << ends.start << ".." << ends.stop << " strand " << int(ends.strand);
}
Ends ends_of(const SeqAlign* align, int16_t row) {
  return {SeqAlignStart(align, row), SeqAlignStop(align, row), SeqAlignStrand(align, row)};
}

// Row 0 has 0-9, a gap and 10-14, hence 0 to 14. Row 1 runs down through 100-109 and then 80-99,
// hence 109 to 80. Row 2 has gaps only and gives the same answer as row 4, which does not exist.
// Row 3 has residues in the last segment alone, 7-11.
TEST(AlignmentAccess, RowsOfDenseSegmentsBeginAndEndInTheAlignmentsDirection) {
  const OwnedAlign align(
      make_dense({"a", "b", "gap", "late"},
                 {0, 100, -1, -1,  //
                  -1, 80, -1, -1,  //
                  10, -1, -1, 7},  //
                 {10, 20, 5},      //
                 {kPlus, kMinus, 0, 0, kPlus, kMinus, 0, 0, kPlus, kMinus, 0, 0}));
  EXPECT_EQ(ends_of(align.get(), 0), (Ends{0, 14, kPlus}));
  EXPECT_EQ(ends_of(align.get(), 1), (Ends{109, 80, kMinus}));
  EXPECT_EQ(ends_of(align.get(), 2), (Ends{-1, -1, 0}));
  EXPECT_EQ(ends_of(align.get(), 3), (Ends{7, 11, 0}));
  EXPECT_EQ(ends_of(align.get(), 4), (Ends{-1, -1, 0}));
  // All segments count for the alignment, 10 + 20 + 5, but for one sequence only those where it
  // has residues: b has 10 + 20.
  EXPECT_EQ(SeqAlignLength(align.get()), 35);
  const OwnedId b(local_id_make("b"));
  EXPECT_EQ(SeqAlignLengthForId(align.get(), b.get()), 30);
}

// The start plus 10 residues would overflow 32 bits. The stop is held at INT32_MAX - 1 instead,
// while the other row, 0 to 9, is not affected.
TEST(AlignmentAccess, DamagedRowsEndAtTheLastPositionThereIs) {
  const OwnedAlign align(make_dense({"a", "b"}, {INT32_MAX - 2, 0}, {10}));
  EXPECT_EQ(ends_of(align.get(), 0), (Ends{INT32_MAX - 2, INT32_MAX - 1, 0}));
  EXPECT_EQ(ends_of(align.get(), 1), (Ends{0, 9, 0}));
}

TEST(AlignmentAccess, StandardSegmentsTakeStrandsAndIdentifiersFromTheirLocations) {
  const OwnedAlign align(
      make_standard({{interval("lcl|q", 5, 9), interval("lcl|s", 40, 60)},
                     {interval("lcl|q", 12, 20), interval("lcl|s", 10, 30, kMinus)}}));
  // The start and the strand come from the first segment, 40-60 on plus. The stop comes from the
  // last one, where 10-30 on minus ends at 10.
  EXPECT_EQ(ends_of(align.get(), 1), (Ends{40, 10, kPlus}));
  align->type = ALIGN_DIAGS;
  // With this type the strands of all segments are combined, and plus with minus gives both.
  EXPECT_EQ(SeqAlignStrand(align.get(), 1), STRAND_BOTH);
  EXPECT_EQ(seqid_text(SeqAlignId(align.get(), 1), SEQID_TEXT_FASTA_SHORT), "lcl|s");
  EXPECT_EQ(SeqAlignId(align.get(), 2), nullptr);
  EXPECT_EQ(SeqAlignCountSegs(align.get()), 2);
}

// Row 0 has no location in the first segment and takes its identifier from the second. Row 1 has
// none anywhere, yet still fills a place in the list, or lcl|s would move up from the third place
// to the second.
TEST(AlignmentAccess, RowsThatBeginWithANullGapKeepTheirPlace) {
  const OwnedAlign align(
      make_standard({{null_location(), null_location(), interval("lcl|s", 0, 9)},
                     {interval("lcl|q", 5, 9), null_location(), interval("lcl|s", 10, 14)}}));
  const SeqId* ids = SeqIdPtrFromSeqAlign(align.get());
  EXPECT_EQ(seqid_text(ids, SEQID_TEXT_FASTA_SHORT), "lcl|q");
  EXPECT_EQ(seqid_text(ids->next->next, SEQID_TEXT_FASTA_SHORT), "lcl|s");
  // Asking again must not build another list, as pointers from the first call would then be left
  // behind.
  EXPECT_EQ(SeqIdPtrFromSeqAlign(align.get()), ids) << "the list that callers hold";
}

// The first row has 50-59 in one member, a gap in the next and 20-29 in the last. Its ends span
// them all, 20 to 59, whatever the order of the members, and swap on the minus strand.
TEST(AlignmentAccess, DiscontinuousAlignmentsCombineTheirMembers) {
  for (uint8_t strand : {kPlus, kMinus}) {
    SeqAlign* members =
        SeqAlignLink(make_dense({"a", "b"}, {50, 0}, {10}, {strand, kPlus}),
                     SeqAlignLink(make_dense({"a", "b"}, {-1, 30}, {5}),
                                  make_dense({"a", "b"}, {20, 60}, {10}, {strand, kPlus})));
    const OwnedAlign align(make_align(SEGS_DISC, 2, members));
    const Ends expected = strand == kPlus ? Ends{20, 59, kPlus} : Ends{59, 20, kMinus};
    EXPECT_EQ(ends_of(align.get(), 0), expected);
    // Each member has one segment, and the segments of all three are added up.
    EXPECT_EQ(SeqAlignCountSegs(align.get()), 3);
  }
}

TEST(AlignmentAccess, TwoSequencesFindTheirRows) {
  const OwnedEntry a = make_sequence("lcl|a", "ACGT"), b = make_sequence("lcl|b", "ACGT"),
                   c = make_sequence("lcl|c", "ACGT");
  Bioseq *const A = sequence_of(a), *const B = sequence_of(b), *const C = sequence_of(c);
  const OwnedAlign two(make_dense({"a", "b"}, {0, 0}, {4}));
  // The rows must then be found from the identifiers, without help from the stated dimension.
  two->dim = 0;  // which records may leave out
  const OwnedAlign itself(make_dense({"a", "a"}, {0, 4}, {4}));
  const OwnedAlign three(make_dense({"a", "b", "x"}, {0, 0, 0}, {4}));
  struct Case {
    const SeqAlign* align;
    const Bioseq *first, *second;
    int32_t first_row, second_row;
  };
  // A null sequence leaves its row open: in a pair it gets the row that the other one does not
  // have, and 0 and 1 are the answer if both are null. A sequence aligned with itself gets two
  // different rows. A sequence that is not in the alignment gives -1.
  for (const Case& c : {
           Case{two.get(), nullptr, nullptr, 0, 1},
           Case{two.get(), A, B, 0, 1},
           Case{two.get(), B, A, 1, 0},
           Case{two.get(), nullptr, A, 1, 0},
           Case{two.get(), B, nullptr, 1, 0},
           Case{itself.get(), A, A, 0, 1},
           Case{three.get(), A, C, 0, -1},
           Case{three.get(), nullptr, B, 0, 1},
           Case{nullptr, A, B, -1, -1},
       }) {
    const RowPair rows = SeqAlignBioseqsOrder(c.align, c.first, c.second);
    EXPECT_EQ(rows.first, c.first_row);
    EXPECT_EQ(rows.second, c.second_row);
  }
}

// The lowest and highest residues count, not the first and last segment: c has 30-34, a gap and
// then 5-9, so it spans 5 to 34. The gap's -1 must not become the lowest start.
TEST(AlignmentAccess, RangesOfTwoSequencesSpanAllSegments) {
  const OwnedEntry a = make_sequence("lcl|a", "ACGT"), c = make_sequence("lcl|c", "ACGT");
  const OwnedAlign align(
      make_dense({"a", "b", "c"}, {10, 500, 30, 20, -1, -1, 30, 900, 5}, {5, 5, 5}));
  AlignedRange first, second;
  EXPECT_TRUE(SeqAlignStartStop(&first, &second, align.get(), sequence_of(a), sequence_of(c)));
  EXPECT_EQ(first.start, 10);
  EXPECT_EQ(first.stop, 34);
  EXPECT_EQ(second.start, 5);
  EXPECT_EQ(second.stop, 34);

  // An unknown sequence in more than two rows leaves everything as it was.
  const OwnedEntry other = make_sequence("lcl|other", "ACGT");
  EXPECT_FALSE(SeqAlignStartStop(&first, nullptr, align.get(), nullptr, sequence_of(other)));
  EXPECT_EQ(first.stop, 34);

  uint8_t strand;
  const OwnedId b(local_id_make("b"));
  // The same span for a sequence known by its identifier only: b has 500-504 and 900-904.
  EXPECT_TRUE(SeqAlignStartStopById(align.get(), b.get(), &first, &strand));
  EXPECT_EQ(first.start, 500);
  EXPECT_EQ(first.stop, 904);
}

// A score kept in the segments is found by SeqAlignScorePtrGet, but SeqAlignScoreRead does not
// look there. It reports 0 with an expect value of 2147483647 until the alignment has a score of
// its own.
TEST(AlignmentAccess, ScoresAreReadFromTheAlignmentItself) {
  const OwnedAlign align(make_dense({"a", "b"}, {0, 0}, {4}));
  static_cast<DenseSeg*>(align->segs)->scores = make_score("score", 7);
  EXPECT_EQ(SeqAlignScoreRead(align.get()).score, 0);
  EXPECT_EQ(SeqAlignScoreRead(align.get()).evalue, 2147483647.0);
  EXPECT_EQ(ScoreRead(SeqAlignScorePtrGet(align.get())), 7);
  align->score = make_score("score", 50);
  EXPECT_EQ(SeqAlignScoreRead(align.get()).score, 50);
}

TEST(AlignmentAccess, PairsAreTakenOutOfAListInOrder) {
  SeqAlign* aligns = SeqAlignLink(
      make_dense({"a", "b"}, {1, 0}, {4}),
      SeqAlignLink(make_dense({"a", "c"}, {2, 0}, {4}), make_dense({"a", "b"}, {3, 0}, {4})));
  const OwnedId a(local_id_make("a")), b(local_id_make("b"));
  // The head of the list is itself taken out, so the call gets the address of the pointer and
  // moves it on. The remaining list may be put under an owner only afterwards.
  const OwnedAlign extracted(SeqAlignExtractByIds(&aligns, a.get(), b.get()));
  const OwnedAlign rest(aligns);
  ASSERT_EQ(SeqAlignCount(extracted.get()), 2);
  EXPECT_EQ(SeqAlignStart(extracted.get(), 0), 1);
  EXPECT_EQ(SeqAlignStart(extracted->next, 0), 3);
  EXPECT_EQ(SeqAlignCount(rest.get()), 1);
}

TEST(AlignmentAccess, KindsOfListsAreToldApart) {
  const OwnedAlign list(
      SeqAlignLink(make_dense({"a", "b"}, {0, 0}, {4}), make_dense({"a", "c"}, {0, 0}, {4})));
  EXPECT_TRUE(is_dim2seqalign(list.get()));
  // The last member by itself is a list of one, which does not count.
  EXPECT_FALSE(is_dim2seqalign(list->next));
  EXPECT_FALSE(is_dim1seqalign(list.get()));
  const OwnedAlign single(make_dense({"a"}, {0}, {4}));
  EXPECT_TRUE(is_dim1seqalign(single.get()));
  // Gaps at an end are allowed: b and c stop after the first segment. In the next alignment b has
  // a gap between two segments with residues, and that is refused.
  const OwnedAlign ends(make_dense({"a", "b", "c"}, {0, 0, 0, 4, -1, -1}, {4, 4}));
  EXPECT_TRUE(is_fasta_seqalign(ends.get()));
  const OwnedAlign inside(make_dense({"a", "b", "c"}, {0, 0, 0, 4, -1, 4, 8, 4, 8}, {4, 4, 4}));
  EXPECT_FALSE(is_fasta_seqalign(inside.get()));
}

// Row b begins at 20 and has 5 residues, hence 20 to 24. A sequence without a row gives null
// instead of an empty location.
TEST(AlignmentAccess, RowsBecomeIntervals) {
  const OwnedAlign align(make_dense({"a", "b"}, {3, 20}, {5}, {kPlus, kPlus}));
  const OwnedId b(local_id_make("b")), c(local_id_make("c"));
  const OwnedLocation location(SeqLocFromSeqAlign(align.get(), b.get()));
  ASSERT_NE(location, nullptr);
  EXPECT_EQ(SeqLocStart(location.get()), 20);
  EXPECT_EQ(SeqLocStop(location.get()), 24);
  EXPECT_EQ(SeqLocFromSeqAlign(align.get(), c.get()), nullptr);
  ValNode* list = SeqLocListFromSeqAlign(align.get());
  EXPECT_EQ(ValNodeLen(list), 2);
  EXPECT_TRUE(SeqAlignSeqLocComp(align.get(), list));
  // The caller owns the locations as well as the nodes, and must free the locations while the
  // nodes still lead to them.
  for (ValNode& node : each(list)) SeqLocFree(record_of<SeqLoc>(&node));
  ValNodeFree(list);
}

// An alignment holds identifiers only, so the entries have to live while it is asked. A sequence
// that cannot be found has no say, but DNA beside a protein gives 0.
TEST(AlignmentAccess, MoleculesMustAgree) {
  const OwnedEntry a = make_sequence("lcl|a", "ACGT"), b = make_sequence("lcl|b", "MKV", false);
  const OwnedAlign same(make_dense({"a", "missing"}, {0, 0}, {3}));
  EXPECT_EQ(SeqAlignMolType(same.get()), MOL_DNA);
  const OwnedAlign mixed(make_dense({"a", "b"}, {0, 0}, {3}));
  EXPECT_EQ(SeqAlignMolType(mixed.get()), 0);
}

TEST(AlignmentAccess, OneIdentifierIsReplaced) {
  const OwnedAlign align(make_dense({"a", "b", "c"}, {0, 0, 0}, {4}));
  const OwnedId x(local_id_make("x")), expected(ids_of({"a", "x", "c"}));
  // The test still owns x and passes it twice, so the alignment must not take it over.
  SeqAlignIdReplace(align.get(), 1, x.get());
  SeqAlignIdReplace(align.get(), 3, x.get());  // there is none
  const SeqId* ids = SeqIdPtrFromSeqAlign(align.get());
  for (const SeqId& id : each(expected.get())) {
    EXPECT_TRUE(SeqIdMatch(ids, &id));
    ids = ids->next;
  }
  // Both lists have to end together; a leftover identifier would show here.
  EXPECT_EQ(ids, nullptr);
}

// The entry already has a feature table, behind which the alignments must be added. Three shapes
// then lose sequence b: a pair, which goes as a whole, three rows, which become two, and a set,
// which keeps its member of a and c.
TEST(AlignmentAccess, EntriesTakeAlignmentsAndLoseRows) {
  const OwnedEntry entry = make_sequence("lcl|a", "ACGT");
  SeqAnnot* features = sequence_of(entry)->annot = SeqAnnotNew();
  features->type = ANNOT_FTABLE;
  SeqAlign* aligns = make_dense({"a", "b"}, {0, 0}, {4});
  aligns->next = make_dense({"a", "b", "c"}, {0, 0, 0}, {4});
  aligns->next->next =
      set_of({make_dense({"a", "b"}, {0, 0}, {4}), make_dense({"a", "c"}, {0, 0}, {4})}).release();
  SeqAnnot* annotation = SeqAnnotForSeqAlign(aligns);
  SeqAlignAddInSeqEntry(entry.get(), annotation);
  EXPECT_EQ(features->next, annotation);
  EXPECT_EQ(is_salp_in_sap(features, ANNOT_ALIGN), aligns);
  const OwnedId b(local_id_make("b"));
  SeqAlignBioseqDeleteByIdFromSeqEntry(entry.get(), b.get());
  // Read from the annotation again, because the first alignment of the old list is gone and its
  // pointer must not be used.
  const auto* left = static_cast<const SeqAlign*>(annotation->data);
  ASSERT_EQ(SeqAlignCount(left), 2);
  EXPECT_EQ(left->dim, 2);
  EXPECT_EQ(SeqAlignCount(static_cast<const SeqAlign*>(left->next->segs)), 1)
      << "of a set, the members without it";
}

class AlignmentFiles : public InTestDirectory {};

TEST_F(AlignmentFiles, HoldWholeLists) {
  const OwnedAlign aligns(make_dense({"a", "b"}, {3, 7}, {4}));
  aligns->next = make_dense({"a", "b"}, {30, 70}, {4});
  ASSERT_TRUE(SeqAlignWrite(aligns.get(), "aligns.asn"));
  AsnIo* stream = AsnIoOpen("aligns.asn", "r");
  ASSERT_NE(stream, nullptr);
  const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotAsnRead(stream, nullptr));
  // Closed before the assertion, which would leave the test with the stream still open.
  AsnIoClose(stream);
  ASSERT_NE(annotation, nullptr);
  const auto* first = static_cast<const SeqAlign*>(annotation->data);
  ASSERT_EQ(SeqAlignCount(first), 2);
  // The second row of the second alignment shows that the list was written to its end. A directory
  // that does not exist makes writing fail with false.
  EXPECT_EQ(SeqAlignStart(first->next, 1), 70);
  EXPECT_FALSE(SeqAlignWrite(aligns.get(), "no/such/place.asn"));
}

// Here the start stays below the stop even on minus, 50 to 54, unlike in dense segments. Reversing
// turns the order of the diagonals as well as their strands, so that the second one, 9-16 and
// 30-37, now answers.
TEST(AlignmentAccess, OfDiagonalsTheFirstOneAnswers) {
  const OwnedId ids(ids_of({"a", "b"}));
  DenseDiag* first = DenseDiagCreate(ids.get(), {0, 50}, 5, {kPlus, kMinus});
  first->next = DenseDiagCreate(ids.get(), {9, 30}, 8, {kPlus, kMinus});
  const OwnedAlign align(make_align(SEGS_DENDIAG, 2, first));
  EXPECT_EQ(ends_of(align.get(), 0), (Ends{0, 4, kPlus}));
  EXPECT_EQ(ends_of(align.get(), 1), (Ends{50, 54, kMinus}));
  EXPECT_TRUE(SeqIdMatch(SeqAlignId(align.get(), 1), ids->next));
  SeqAlignListReverseStrand(align.get());
  EXPECT_EQ(ends_of(align.get(), 0), (Ends{9, 16, kMinus}));
  EXPECT_EQ(ends_of(align.get(), 1), (Ends{30, 37, kPlus}));
  const Owned<DenseDiag, DenseDiagFree> copy(
      DenseDiagDup(static_cast<const DenseDiag*>(align->segs)));
  EXPECT_EQ(copy->len, 8);
  // Only the one diagonal is copied, although the source has another behind it.
  EXPECT_EQ(copy->next, nullptr);
}

}  // namespace
}  // namespace quorl

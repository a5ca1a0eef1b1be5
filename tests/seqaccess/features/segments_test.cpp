/*
 * Tests features and locations on sequences that are built from stretches of others. Records are
 * put together in memory, make_segmented() turns a plain sequence into one made of segments, and
 * index() then places on the whole what is annotated on its parts. A position becomes the
 * segment's offset plus its distance from the segment's start, or from its end if the segment is
 * on the minus strand. Segments, features and topology are set before index() runs; printed
 * locations count from 1, the code from 0.
 */
#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "objects/residue_data.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/location_text.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

// Gives the sequence the list inside the joined location and uses up the location. The length
// isn't computed, so the caller must pass the sum of the segments.
void make_segmented(Bioseq* sequence, SeqLoc* segments, int32_t length) {
  sequence->seq_data = Qel_BSFree(static_cast<ByteStore*>(sequence->seq_data));
  sequence->repr = REPR_SEG;
  sequence->seq_ext_type = SEQEXT_SEG;
  // The list is taken out and null left in its place, so that SeqLocFree() below doesn't free the
  // segments now in use.
  sequence->seq_ext = std::exchange(segments->data.pointer_value, nullptr);
  sequence->length = length;
  SeqLocFree(segments);
}

// "whole" is built of a, 10 bases that nobody knows, and the other strand of b; a and b are its
// parts.
class SegmentedSet : public testing::Test {
 protected:
  void SetUp() override {
    SeqEntryLoad();
    parts_ = BioseqSetNew();
    parts_->class_ = SETCLASS_PARTS;
    SeqEntry* parts = SeqEntryNew();
    parts->choice = ENTRY_SET;
    parts->data.pointer_value = parts_;
    SeqMgrSeqEntry(OBJ_BIOSEQSET, parts_, parts);
    record_.set()->seq_set->next = parts;
    ObjMgrConnect(OBJ_BIOSEQSET, parts_, OBJ_BIOSEQSET, record_.set());
    SeqEntry* a = make_sequence("lcl|a", std::string(100, 'A')).release();
    a->next = make_sequence("lcl|b", std::string(50, 'C')).release();
    parts_->seq_set = a;
    for (SeqEntry& member : each(a)) {
      ObjMgrConnect(OBJ_BIOSEQ, member.data.pointer_value, OBJ_BIOSEQSET, parts_);
    }
    a_ = record_of<Bioseq>(a);
    b_ = record_of<Bioseq>(a->next);
    // On the whole, a is at 0..99, the unknown stretch at 100..109 and b, reversed, at 110..159,
    // so position p of b is at 159 - p.
    make_segmented(record_.dna,
                   joined(interval("lcl|a", 0, 99), interval("lcl|unknown", 0, 9),
                          interval("lcl|b", 0, 49, STRAND_MINUS)),
                   160);
  }

  AnnotatedRecord record_{10, false, SETCLASS_SEGSET};
  BioseqSet* parts_;
  Bioseq *a_, *b_;
};

TEST_F(SegmentedSet, FeaturesOfPartsLieOnTheWhole) {
  SeqFeat* gene = AnnotatedRecord::add(b_, SEQFEAT_GENE, GeneRefNew(), interval("lcl|b", 5, 9));
  // b's 49 down to 40 becomes 110..119, so this gene runs upwards on the whole, from 90 to 119,
  // across the unknown stretch.
  SeqFeat* spanning = AnnotatedRecord::add(
      a_, SEQFEAT_GENE, GeneRefNew(),
      joined(interval("lcl|a", 90, 99), interval("lcl|b", 40, 49, STRAND_MINUS)));
  record_.index();
  Bioseq* whole = record_.dna;
  FeatureIndexContext context;
  // Order is by place on the whole: 90 comes before 150 though the other gene was added first.
  EXPECT_EQ(SeqMgrGetNextFeature(whole, nullptr, 0, 0, &context), spanning);
  EXPECT_EQ(context.left, 90);
  EXPECT_EQ(context.right, 119);
  EXPECT_EQ(context.strand, STRAND_PLUS);
  EXPECT_EQ(SeqMgrGetNextFeature(whole, spanning, 0, 0, &context), gene);
  EXPECT_EQ(context.left, 150);
  EXPECT_EQ(context.intervals[0], 154);
  EXPECT_EQ(context.strand, STRAND_MINUS);

  const OwnedLocation within(interval("lcl|b", 6, 7));
  EXPECT_EQ(SeqMgrGetOverlappingGene(within.get(), nullptr), gene);
  EXPECT_EQ(BioseqFindFromSeqLoc(within.get()), whole);
}

// The whole reads "b" backwards.
TEST_F(SegmentedSet, FeaturesOverTheOriginOfACircularWholeBeginBeforeIt) {
  record_.dna->topology = TOPOLOGY_CIRCULAR;
  const auto gene = [&](SeqLoc* location) {
    return AnnotatedRecord::add(a_, SEQFEAT_GENE, GeneRefNew(), location);
  };
  SeqFeat* on_one = gene(interval("lcl|b", 5, 9));
  SeqFeat* over_origin =
      gene(joined(interval("lcl|b", 0, 9, STRAND_MINUS), interval("lcl|a", 0, 4)));
  // Minus on a and plus on b are both minus on the whole, which is read from 4 to 0 and then from
  // 159 to 150. Counted through the origin that is -10..4, as for the gene before it.
  SeqFeat* backwards = gene(joined(interval("lcl|a", 0, 4, STRAND_MINUS), interval("lcl|b", 0, 9)));
  record_.index();
  struct Case {
    SeqFeat* gene;
    int32_t left, right;
  };
  for (const Case& test :
       {Case{on_one, 150, 154}, Case{over_origin, -10, 4}, Case{backwards, -10, 4}}) {
    FeatureIndexContext context;
    SeqMgrGetDesiredFeature(0, record_.dna, 0, 0, test.gene, &context);
    EXPECT_EQ(context.left, test.left);
    EXPECT_EQ(context.right, test.right);
  }
  // b's 2..3 is 156..157 on the minus strand of the whole: past on_one, which ends at 154, and on
  // the wrong strand for over_origin.
  const OwnedLocation at_end(interval("lcl|b", 2, 3)), elsewhere(interval("lcl|a", 50, 60));
  EXPECT_EQ(SeqMgrGetOverlappingGene(at_end.get(), nullptr), backwards);
  EXPECT_EQ(SeqMgrGetOverlappingGene(elsewhere.get(), nullptr), nullptr);
}

// A feature must end on its sequence; what lies between may be elsewhere.
TEST_F(SegmentedSet, FeaturesThatEndElsewhereAreLeftOut) {
  Bioseq* other = record_.add_sequence("lcl|other", 50, true);
  const auto here = [] { return interval("lcl|a", 10, 19); };
  const auto there = [] { return interval("lcl|other", 0, 9); };
  for (SeqLoc* location : {joined(here(), there()), joined(there(), here()),
                           joined(here(), there(), interval("lcl|a", 30, 39))}) {
    AnnotatedRecord::add(other, SEQFEAT_GENE, GeneRefNew(), location);
  }
  // Has to exist before index() to catch its messages. Two are expected, matching the two genes
  // with an end on lcl|other; the third has only its middle there and stays.
  const CollectedPosts posts;
  record_.index();
  EXPECT_EQ(posts.texts().size(), 2u);
  FeatureIndexContext context;
  EXPECT_TRUE(SeqMgrGetNextFeature(record_.dna, nullptr, 0, 0, &context));
  EXPECT_EQ(context.left, 10);
  EXPECT_EQ(context.right, 39);
}

// The whole takes only a stretch of each part.
TEST_F(SegmentedSet, FeaturesAreCutToTheUsedStretch) {
  // make_segmented() overwrites seq_ext without freeing it, so the list from SetUp() has to go
  // first.
  SeqLocSetFree(static_cast<SeqLoc*>(record_.dna->seq_ext));
  // Now a's 20..79 is at 0..59 and b's 10..29, reversed, at 60..79.
  make_segmented(record_.dna,
                 joined(interval("lcl|a", 20, 79), interval("lcl|b", 10, 29, STRAND_MINUS)), 80);
  struct Case {
    SeqLoc* location;
    int32_t left, right;
    bool partial5, partial3;
    const char* text;
    SeqFeat* gene = nullptr;
  };
  // The first gene, a's 10..39, keeps 20..39 and so lies at 0..19, printed as 1..20 with a mark
  // for the lost start. The gene at b's 20..39 keeps 20..29, which reversed is 60..69 on minus,
  // with its lost end on the low side.
  Case cases[] = {
      {interval("lcl|a", 10, 39), 0, 19, true, false, "<1..20"},
      {interval("lcl|a", 70, 99, STRAND_MINUS), 50, 59, true, false, "complement(51..>60)"},
      {whole_location(a_->id), 0, 59, true, true, "<1..>60"},
      {interval("lcl|b", 20, 39), 60, 69, false, true, "complement(<61..70)"},
      // Of three exons the last one is cut, or the first one isn't there.
      {joined(interval("lcl|a", 30, 39), interval("lcl|a", 50, 59), interval("lcl|a", 70, 89)), 10,
       59, false, true, "join(11..20,31..40,51..>60)"},
      {joined(interval("lcl|a", 0, 9), interval("lcl|a", 50, 59)), 30, 39, true, false, "<31..40"},
  };
  for (Case& test : cases) {
    test.gene = AnnotatedRecord::add(a_, SEQFEAT_GENE, GeneRefNew(), test.location);
  }
  SeqFeat* unused = AnnotatedRecord::add(a_, SEQFEAT_GENE, GeneRefNew(), interval("lcl|a", 0, 9));
  record_.index();
  for (const Case& test : cases) {
    SCOPED_TRACE(test.text);
    FeatureIndexContext context;
    ASSERT_EQ(SeqMgrGetDesiredFeature(0, record_.dna, 0, 0, test.gene, &context), test.gene);
    EXPECT_EQ(context.left, test.left);
    EXPECT_EQ(context.right, test.right);
    // Left means the start in reading direction: a's 70..99 on minus loses 80..99, its start,
    // though on the whole the cut is at the high end, 59.
    EXPECT_EQ(context.partial_left, test.partial5);
    EXPECT_EQ(context.partial_right, test.partial3);
    EXPECT_EQ(FFFlatLoc(record_.dna, test.location, true, nullptr), test.text);
  }
  EXPECT_EQ(SeqMgrGetDesiredFeature(0, record_.dna, 0, 0, unused, nullptr), nullptr);
  // Cut to 20..30 this lies at 0..10, inside the first gene and the one over all of a; the shorter
  // is expected.
  const OwnedLocation exon(interval("lcl|a", 12, 30));
  EXPECT_EQ(SeqMgrGetOverlappingGene(exon.get(), nullptr), cases[0].gene);
}

TEST_F(SegmentedSet, PositionsAreMappedBetweenPartsAndTheWhole) {
  record_.index();
  Bioseq* whole = record_.dna;
  SegmentIndexContext context;
  EXPECT_EQ(SeqMgrGetParentOfPart(b_, &context), whole);
  EXPECT_EQ(context.offset, 110);
  EXPECT_EQ(context.position, 3);
  EXPECT_EQ(SeqMgrGetParentOfPart(whole, &context), nullptr);
  EXPECT_EQ(SeqMgrMapPartToSegmentedBioseq(whole, 99, a_, nullptr), 99);
  EXPECT_EQ(SeqMgrMapPartToSegmentedBioseq(whole, 0, nullptr, b_->id), 159);
  EXPECT_EQ(SeqMgrMapPartToSegmentedBioseq(whole, 50, b_, nullptr), -1);
  // The ends may come in either order. 49 is b's last base, so 60 to 49 touches it and 50 to 60
  // doesn't.
  EXPECT_TRUE(GenomePartToSegmentMap(whole, b_, 60, 49, &context));
  EXPECT_EQ(context.offset, 110);
  EXPECT_FALSE(GenomePartToSegmentMap(whole, b_, 50, 60, &context));

  // The callback adds up 100 + 10 + 50; the unknown stretch counts with the length of its
  // interval.
  int32_t length = 0;
  EXPECT_EQ(SeqMgrExploreSegments(whole, &length,
                                  [](const SeqLoc* segment, SegmentIndexContext* found) {
                                    *static_cast<int32_t*>(found->user_data) += SeqLocLen(segment);
                                    return true;
                                  }),
            3);
  EXPECT_EQ(length, 160);
}

TEST(Segments, ClipALocationOnTheirParts) {
  const OwnedEntry part = make_sequence("lcl|part", std::string(100, 'A'));
  const AnnotatedRecord record(10);
  make_segmented(record.dna, joined(interval("lcl|part", 0, 49), interval("lcl|part", 50, 99)),
                 100);
  record.index();
  struct Case {
    int32_t from, to;
    uint8_t strand;
    const char* trimmed;
    bool left, right;
  };
  // Positions 30..70 lie on both segments and come back as two pieces. Both flags are set, since
  // 31-50 is cut at its end and 51-71 at its start. On minus, dropping what lies past the part
  // takes away the start, hence the left flag.
  const Case cases[] = {
      {30, 70, STRAND_PLUS, "(lcl|part:31-50, 51-71)", true, true},
      {60, 70, STRAND_PLUS, "lcl|part:61-71", false, false},
      {60, 120, STRAND_PLUS, "lcl|part:61-100", false, true},
      {60, 120, STRAND_MINUS, "lcl|part:c100-61", true, false},
      {99, 120, STRAND_MINUS, "lcl|part:c100-100", true, false},
  };
  for (const Case& test : cases) {
    const OwnedLocation location(interval("lcl|part", test.from, test.to, test.strand));
    bool left = false, right = false;
    const OwnedLocation trimmed(TrimLocInSegment(record.dna, location.get(), &left, &right));
    const Owned<char> text(SeqLocPrint(trimmed.get()));
    EXPECT_STREQ(text.get(), test.trimmed);
    EXPECT_EQ(left, test.left) << test.trimmed;
    EXPECT_EQ(right, test.right) << test.trimmed;
  }
}

TEST(Segments, OfOneSequenceAreFoundByWhatTheyTakeOfIt) {
  const AnnotatedRecord record(10);
  make_segmented(
      record.dna,
      joined(interval("lcl|far", 50, 59), interval("lcl|far", 0, 19), interval("lcl|far", 10, 39),
             interval("lcl|far", 55, 56), interval("lcl|far", 5, 79), interval("lcl|far", 70, 89)),
      157);
  record.index();
  const OwnedId far = parse_id("lcl|far");
  for (int32_t position = 0; position < 100; ++position) {
    // Segments are tried in their order on the whole, and the first that holds the position wins:
    // 15 is in the second, which starts at 10, and gives 25. Positions from 90 on are in none and
    // stay -1.
    int32_t offset = 0, first = -1;
    for (const SeqLoc& segment : each(sequence_segments(record.dna))) {
      const int32_t from = SeqLocStart(&segment), to = SeqLocStop(&segment);
      if (first < 0 && from <= position && position <= to) first = offset + position - from;
      offset += to - from + 1;
    }
    EXPECT_EQ(SeqMgrMapPartToSegmentedBioseq(record.dna, position, nullptr, far.get()), first)
        << position;
  }
  // Four of the six stretches share bases with 15..52, and each gives its own piece in segment
  // order, even where they repeat.
  const OwnedLocation location(interval("lcl|far", 15, 52));
  const OwnedLocation trimmed(TrimLocInSegment(record.dna, location.get(), nullptr, nullptr));
  EXPECT_EQ(location_text(trimmed.get()), "(lcl|far:51-53, 16-20, 16-40, 16-53)");
}

// As the first feature does that lies on one of its stretches.
TEST(Segments, NameTheCodingRegionOfAProteinWithoutFeatures) {
  AnnotatedRecord record(1000);
  make_segmented(record.add_sequence("lcl|chain", 20, false),
                 joined(interval("lcl|a", 0, 9), interval("lcl|b", 10, 19)), 20);
  record.coding(on_dna(100, 399), "lcl|chain");
  // b is added before a and supplies the name, so order in the record counts and not that of the
  // segments. Its first feature starts at 20, just past the used 10..19, while 15..30 shares
  // 15..19 with it.
  Bioseq* b = record.add_sequence("lcl|b", 50, false);
  AnnotatedRecord::protein_name(b, interval("lcl|b", 20, 30), "beyond");
  AnnotatedRecord::protein_name(b, interval("lcl|b", 15, 30), "second part");
  AnnotatedRecord::protein_name(record.add_sequence("lcl|a", 50, false), interval("lcl|a", 0, 9),
                                "first part");
  record.index();
  FeatureIndexContext context;
  EXPECT_TRUE(SeqMgrGetDesiredFeature(0, record.dna, 1, 0, nullptr, &context));
  EXPECT_STREQ(context.label, "second part");
}

// A delta sequence has its own residues under names that no other sequence has.
TEST(Segments, OfADeltaSequenceCountItsLiterals) {
  const AnnotatedRecord record(10);
  Bioseq* delta = record.dna;
  delta->seq_data = Qel_BSFree(static_cast<ByteStore*>(delta->seq_data));
  delta->repr = REPR_DELTA;
  delta->seq_ext_type = SEQEXT_DELTA;
  ListBuilder<ValNodeFree> pieces;
  // The empty literal takes up a number but no bases: it isn't visited, and the next one is named
  // 3 and starts at 4.
  for (const int32_t length : {4, 0, 6}) {
    auto* literal = SeqLitNew();
    literal->length = length;
    pieces.add(DELTA_LITERAL, literal);
  }
  delta->seq_ext = pieces.release();
  record.index();
  std::string text;
  SeqMgrExploreSegments(delta, &text, [](const SeqLoc* segment, SegmentIndexContext* context) {
    const Owned<char> printed(SeqLocPrint(segment));
    *static_cast<std::string*>(context->user_data) +=
        std::string(printed.get()) + " at " + std::to_string(context->offset) + "\n";
    return true;
  });
  EXPECT_EQ(text, "gnl|SeqLit|1:1-4 at 0\ngnl|SeqLit|3:1-6 at 4\n");
}

TEST(Segments, OfRecordsThatAreBuiltOfEachOtherEnd) {
  AnnotatedRecord record(10);
  Bioseq* other = record.add_sequence("lcl|other", 10, true);
  // Each record holds the other twice and itself once, 10 + 5 + 10 bases, so unfolding the
  // segments without a limit would never end.
  const auto twice_and_itself = [](const char* id, const char* self) {
    return joined(interval(id, 0, 9), interval(id, 5, 9), interval(self, 0, 9));
  };
  make_segmented(record.dna, twice_and_itself("lcl|other", "lcl|dna"), 25);
  make_segmented(other, twice_and_itself("lcl|dna", "lcl|other"), 25);
  record.gene(interval("lcl|other", 1, 3), "a");
  record.gene(joined(on_dna(1, 3), interval("lcl|other", 1, 3)), "b");
  // Where the genes land is left open; index() has to return, and with something other than 0.
  EXPECT_NE(record.index(), 0);
}

}  // namespace
}  // namespace quorl

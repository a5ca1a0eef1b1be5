/*
 * Checks how features move from one sequence to another through an alignment, and how typed
 * letters become sequence data. The fixture holds two plain sequences and builds an alignment with
 * a hole of three bases, on either strand. Its tests lay a location across that alignment, copy
 * the feature and compare places, ends, frame, product and inner locations with numbers worked out
 * by hand. Copies come back as raw pointers and go straight into owners; null means that nothing
 * could be copied. The InsertedLetters tests work without an alignment, on letters and entries
 * alone.
 */
#include <gtest/gtest.h>

#include "align/edit/copy_feature.h"
#include "align/edit/insert_letters.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "seqaccess/records/placeholder_product.h"
#include "seqaccess/records/sequence_edit.h"
#include "tests/align/random_alignments.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedFeature = Owned<SeqFeat, SeqFeatFree>;

class FeatureCopies : public ::testing::Test {
 protected:
  // Bases 10 to 29 and 33 to 52 of one sequence, with 100 to 139 of the other.
  OwnedAlign aligned(uint8_t strand) {
    const bool minus = strand == STRAND_MINUS;
    // Bases 30 to 32 of the first row have no partner, hence the middle segment. On the minus
    // strand the two starts of the second row change places, so base 10 pairs with 139, 29 with
    // 120, 33 with 119 and 52 with 100.
    return OwnedAlign(make_dense({"from", "to"},
                                 {10, minus ? 120 : 100, 30, -1, 33, minus ? 100 : 120},
                                 {20, 3, 20}, {1, strand, 1, strand, 1, strand}));
  }
  // The feature takes over location, so callers hand in a fresh interval and do not free it.
  static OwnedFeature feature(uint8_t kind, SeqLoc* location) {
    OwnedFeature feature(SeqFeatNew());
    feature->data.choice = kind;
    feature->location = location;
    return feature;
  }
  // Writes one entry for each interval, strand sign first, so pieces that failed to join show up
  // as two entries.
  static std::string places(const SeqFeat* feature) {
    std::string text;
    for (const SeqLoc& part : parts_of(feature->location)) {
      text += (is_minus(SeqLocStrand(&part)) ? "-" : "+") + std::to_string(SeqLocStart(&part)) +
              ".." + std::to_string(SeqLocStop(&part)) + " ";
    }
    return text;
  }
  const OwnedEntry from_ = make_sequence("lcl|from", std::string(100, 'A'));
  const OwnedEntry to_ = make_sequence("lcl|to", std::string(200, 'A'));
  const OwnedId from_id_ = parse_id("lcl|from"), to_id_ = parse_id("lcl|to");
};

TEST_F(FeatureCopies, FollowTheAlignmentOnBothStrands) {
  OwnedFeature source = feature(SEQFEAT_COMMENT, interval("lcl|from", 5, 40));
  const FeatureCopy options{.mark_partial = true};
  const auto copy = [&](uint8_t strand) {
    return OwnedFeature(
        CopyFeatureFromAlign(source.get(), to_id_.get(), nullptr, aligned(strand).get(), options));
  };
  // Of bases 5 to 40, 10 to 29 become 100 to 119 and 33 to 40 become 120 to 127.
  OwnedFeature copied = copy(STRAND_PLUS);
  ASSERT_NE(copied, nullptr);
  EXPECT_EQ(places(copied.get()), "+100..127 ");  // the gap joins
  bool partial5, partial3;
  CheckSeqLocForPartial(copied->location, &partial5, &partial3);
  // Bases 5 to 9 lie before the alignment, so the 5' end is cut, while base 40 still has a
  // partner.
  EXPECT_TRUE(partial5);
  EXPECT_FALSE(partial3);
  copied = copy(STRAND_MINUS);
  // Base 10 now pairs with 139 and base 40 with 112. The cut 5' end is the high end of the copy,
  // so the flags read as on the plus strand.
  EXPECT_EQ(places(copied.get()), "-112..139 ");
  CheckSeqLocForPartial(copied->location, &partial5, &partial3);
  EXPECT_TRUE(partial5);
  EXPECT_FALSE(partial3);

  source = feature(SEQFEAT_COMMENT, interval("lcl|from", 12, 15));
  // Nothing is cut here: the mark comes from the source and must stay at the 3' end when the copy
  // changes strand.
  SetSeqLocPartial(source->location, false, true);
  copied = copy(STRAND_MINUS);
  CheckSeqLocForPartial(copied->location, &partial5, &partial3);
  EXPECT_FALSE(partial5);
  EXPECT_TRUE(partial3);

  // This starts behind 52, the last aligned base.
  source = feature(SEQFEAT_COMMENT, interval("lcl|from", 60, 70));
  EXPECT_EQ(copy(STRAND_PLUS), nullptr);
}

TEST_F(FeatureCopies, MapSingleIntervals) {
  const Owned<SeqLoc, SeqLocSetFree> part(interval("lcl|from", 25, 60));
  // Besides 30 to 32 of the first row, 120 to 149 of the second are left out, so the two mapped
  // pieces do not touch and stay apart unless one interval is asked for.
  const OwnedAlign apart(make_dense({"from", "to"}, {10, 100, 33, 150}, {20, 20}));
  Span covered;
  const auto map = [&](const SeqAlign* align, bool one_interval) {
    const Owned<SeqLoc, SeqLocSetFree> mapped(
        map_one_location(part.get(), align, to_id_.get(), one_interval, &covered));
    std::string text;
    for (const SeqLoc& one : each(mapped.get())) {
      text += std::to_string(SeqLocStart(&one)) + ".." + std::to_string(SeqLocStop(&one)) + " ";
    }
    return text;
  };
  EXPECT_EQ(map(apart.get(), false), "115..119 150..169 ");
  // The covered span is counted on the source: from the first to the last base that found a place,
  // hole included.
  EXPECT_EQ(covered, (Span{25, 52}));
  EXPECT_EQ(map(apart.get(), true), "115..169 ");
  // This ends at base 19, before the location begins. The span must be emptied, not keep 25 to 52
  // from the earlier calls.
  const OwnedAlign elsewhere(make_dense({"from", "to"}, {0, 0}, {20}));
  EXPECT_EQ(map(elsewhere.get(), false), "");
  EXPECT_TRUE(covered.empty());
}

TEST_F(FeatureCopies, GoThroughSetsOfAlignments) {
  const OwnedAlign set(make_align(SEGS_DISC, 2, aligned(STRAND_PLUS).release()));
  const OwnedFeature source = feature(SEQFEAT_COMMENT, interval("lcl|from", 12, 15));
  const OwnedFeature copied(
      CopyFeatureFromAlign(source.get(), to_id_.get(), nullptr, set.get(), {}));
  ASSERT_NE(copied, nullptr);
  EXPECT_EQ(places(copied.get()), "+102..105 ");
}

TEST_F(FeatureCopies, NeedAnIdentifierForEachRow) {
  const OwnedAlign align(make_dense({"other", "from", "to"}, {0, 10, 50, 60}, {20, 20}));
  // With two rows the four starts read as two segments, but the list still has three identifiers.
  // "to" is the third and has no row, so no copy can be made.
  static_cast<DenseSeg*>(align->segs)->dim = 2;
  const OwnedFeature source = feature(SEQFEAT_COMMENT, interval("lcl|from", 12, 15));
  EXPECT_EQ(CopyFeatureFromAlign(source.get(), to_id_.get(), nullptr, align.get(), {}), nullptr);
}

// A protein of one residue; the alignment begins with the stop codon.
TEST_F(FeatureCopies, OfAStopCodonNameTheLastResidue) {
  const OwnedEntry protein = make_sequence("lcl|protein", "M", false);
  // Bases 7 to 9 code for the only residue and are not aligned. What is left, 10 to 12, would be
  // residue 1, one beyond the protein, so the product has to fall back to residue 0.
  const OwnedFeature source = feature(SEQFEAT_CDREGION, interval("lcl|from", 7, 12));
  source->data.value.pointer_value = CdRegionNew();
  source->product = interval("lcl|protein", 0, 0);
  const OwnedFeature copied(
      CopyFeatureFromAlign(source.get(), to_id_.get(), nullptr, aligned(STRAND_PLUS).get(), {}));
  ASSERT_NE(copied, nullptr);
  EXPECT_EQ(SeqLocStart(copied->product), 0);
  EXPECT_EQ(SeqLocStop(copied->product), 0);
}

TEST_F(FeatureCopies, CodingRegionsKeepTheirFrame) {
  // The alignment begins at base 10. From 9, one base is lost and the next codon begins at 12, the
  // third base left: frame 3. From 8, it begins at 11: frame 2. From 7, a whole codon goes and the
  // frame stays 1.
  for (const auto& [start, frame] : {std::pair{10, 1}, {9, 3}, {8, 2}, {7, 1}}) {
    const OwnedFeature source = feature(SEQFEAT_CDREGION, interval("lcl|from", start, 28));
    source->data.value.pointer_value = CdRegionNew();
    source->product = interval("lcl|protein", 0, 5);
    const OwnedFeature copied(CopyFeatureFromAlign(source.get(), to_id_.get(), from_id_.get(),
                                                   aligned(STRAND_PLUS).get(), {}));
    ASSERT_NE(copied, nullptr);
    EXPECT_EQ(record_of<CdRegion>(copied->data)->frame, frame);
    EXPECT_TRUE(IS_BOGO_Product(copied->ext));
    make_bogo_product(&copied->ext);
    ASSERT_NE(copied->ext, nullptr);
    EXPECT_EQ(copied->ext->next, nullptr);  // one mark is enough
    DeleteBogoProduct(&copied->ext);
    EXPECT_EQ(copied->ext, nullptr);
  }
}

TEST_F(FeatureCopies, KnowStopCodons) {
  const OwnedEntry protein = make_sequence("lcl|protein", "MKV", false);
  // Bases 0 to 11 make four codons for three residues, so the last is a stop; 0 to 8 make just
  // three. The length is that of the protein in both cases.
  for (const auto& [end, has_stop] : {std::pair{11, true}, {8, false}}) {
    const OwnedFeature coding = feature(SEQFEAT_CDREGION, interval("lcl|from", 0, end));
    coding->data.value.pointer_value = CdRegionNew();
    coding->product = interval("lcl|protein", 0, 2);
    int32_t length;
    EXPECT_EQ(CDS_HAS_STOP_CODON(coding.get(), &length), has_stop);
    EXPECT_EQ(length, 3);
  }
}

TEST(InsertedLetters, BecomePartOfTheSequence) {
  const OwnedEntry entry = make_sequence("lcl|target", "AAAAAA");
  const OwnedId id = parse_id("lcl|target");
  EXPECT_TRUE(insertchar("cgu", 2, id.get(), MOL_DNA, false));
  EXPECT_TRUE(insertchar("g", kBehindLast, id.get(), MOL_DNA, false));
  // Empty text is refused and adds nothing, so the length is 6 + 3 + 1.
  EXPECT_FALSE(insertchar("", 2, id.get(), MOL_DNA, false));
  EXPECT_EQ(sequence_of(entry)->length, 10);
  EXPECT_EQ(char_to_insert("ACGT", MOL_DNA), "acgt");
  EXPECT_EQ(char_to_insert("acx", MOL_DNA), std::nullopt);
  EXPECT_EQ(char_to_insert("acgj", MOL_AA), std::nullopt);

  const OwnedEntry made(StringToSeqEntry("acgux;gg", parse_id("lcl|made").get(), MOL_DNA));
  ASSERT_NE(made, nullptr);
  const auto& content = static_cast<const ByteStore*>(sequence_of(made)->seq_data)->content;
  // U is stored as T, the x becomes N, and nothing from the semicolon on is taken.
  EXPECT_EQ(std::string(content.begin(), content.end()), "ACGTN");
  EXPECT_EQ(StringToSeqEntry("--", parse_id("lcl|made").get(), MOL_AA), nullptr);
}

TEST_F(FeatureCopies, TakeWhatTheirDataPointsAt) {
  const OwnedFeature transfer = feature(SEQFEAT_RNA, interval("lcl|from", 10, 50));
  RnaRef* rna = RnaRefNew();
  rna->ext.choice = RNAEXT_TRNA;
  auto* extension = new_record<TrnaExt>();
  rna->ext.value.pointer_value = extension;
  // Bases 28 and 29 map to 118 and 119, 33 and 34 to 120 and 121; the hole between them leaves no
  // trace.
  extension->anticodon = interval("lcl|from", 28, 34);
  transfer->data.value.pointer_value = rna;
  const auto copy = [&](const SeqFeat* source, bool one_interval) {
    return OwnedFeature(CopyFeatureFromAlign(
        source, to_id_.get(), nullptr, aligned(STRAND_PLUS).get(), {.one_interval = one_interval}));
  };
  const OwnedFeature copied = copy(transfer.get(), true);
  ASSERT_NE(copied, nullptr);
  const SeqLoc* anticodon = record_of<TrnaExt>(record_of<RnaRef>(copied->data)->ext)->anticodon;
  EXPECT_EQ(std::pair(SeqLocStart(anticodon), SeqLocStop(anticodon)), std::pair(118, 121));
  EXPECT_TRUE(SeqIdMatch(SeqLocId(anticodon), to_id_.get()));

  const OwnedFeature coding = feature(SEQFEAT_CDREGION, interval("lcl|from", 10, 50));
  CdRegion* region = CdRegionNew();
  coding->data.value.pointer_value = region;
  for (const int32_t start : {13, 60}) {  // the second one is not aligned
    CodeBreak* exception = CodeBreakNew();
    exception->loc = interval("lcl|from", start, start + 2);
    exception->aa.choice = CODEBREAK_ZORVEAA;
    exception->aa.value.int_value = 'U';
    // Each exception goes in front, so the unaligned one heads the chain. Dropping it means that
    // the copy's chain must begin with the second.
    exception->next = region->code_break;
    region->code_break = exception;
  }
  const OwnedFeature copied_region = copy(coding.get(), false);
  const CodeBreak* left = record_of<CdRegion>(copied_region->data)->code_break;
  ASSERT_NE(left, nullptr);
  EXPECT_EQ(SeqLocStart(left->loc), 103);
  EXPECT_EQ(left->next, nullptr);
}

TEST(InsertedLetters, GoIntoTheFirstSequenceOfTheirKind) {
  AnnotatedRecord record(30);
  record.add_sequence("lcl|protein", 9, false);
  SeqEntry* dna = record.set()->seq_set;
  EXPECT_EQ(getfirst_sep(record.top(), MOL_RNA), dna);
  EXPECT_EQ(getfirst_sep(record.top(), MOL_AA), dna->next);
  // The search stays within the entry it is given: the protein is the next entry in the set, not a
  // part of this one.
  EXPECT_EQ(getfirst_sep(dna, MOL_AA), nullptr);
}

}  // namespace
}  // namespace quorl

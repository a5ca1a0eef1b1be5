// Tests that compare places of features: each row is a list of features on one sequence.
#include <gtest/gtest.h>

#include <string>

#include "discrepancy/collect.h"
#include "discrepancy/end_extension.h"
#include "objects/sequence.h"
#include "seqaccess/locations/seqloc.h"
#include "tests/discrepancy/one_gene_record.h"

namespace quorl {
namespace {

// "gene 1 100 +", with the rest of the feature's record behind it. Positions are 1-based.
struct Feature {
  const char* data;
  int from, to;
  char strand = '+';
  // Goes inside the location, behind the id, and so has to begin with a comma.
  const char* more = "";
};

// Turns the 1-based positions of a row into the 0-based ones of a record, both ends included: 100
// to 400 is written as from 99, to 399.
std::string place(const Feature& one) {
  return "location int { from " + std::to_string(one.from - 1) + ", to " +
         std::to_string(one.to - 1) + ", strand " + (one.strand == '-' ? "minus" : "plus") +
         ", id local str \"dna\"" + one.more + " }";
}

constexpr const char* kBacteria =
    "source { org { taxname \"A b\", orgname { lineage \"Bacteria\" } } }, "
    "molinfo { biomol genomic }";
constexpr const char* kMitochondrion =
    "source { genome mitochondrion, org { taxname \"A b\", orgname { lineage \"Eukaryota\" } } }";

// The lines of one test, with those below them.
std::string found(DiscrepancyType type, const std::string& text) {
  const TextRecord record(text);
  SeqEntry* entry = record.entry();
  TestSwitches switches{};
  switches[type] = true;
  std::string lines;
  // Calls itself through its first parameter, since a lambda has no name to use inside; the
  // written return type is needed for that recursion. Each description comes before those of its
  // subcategories and ends in a bar.
  const auto add = [&](const auto& self, const ItemList& items) -> void {
    for (const ClickableItem& item : items) {
      lines += item.description + "|";
      self(self, item.subcategories);
    }
  };
  add(add, CollectDiscrepancies(&switches, Entries(&entry, 1)));
  return lines;
}
// Puts the features, separated by commas, on a sequence of 2000 bases. The tests of open right
// ends rely on that length.
std::string found(DiscrepancyType type, const std::vector<Feature>& features,
                  const char* descriptors = kBacteria) {
  std::string text;
  for (const Feature& one : features) {
    text +=
        (text.empty() ? "{ data " : ", { data ") + std::string(one.data) + ", " + place(one) + " }";
  }
  return found(type, sequence_text("dna", "dna", 2000, descriptors,
                                   ", annot { { data ftable { " + text + " } } }"));
}

constexpr const char *kGene = "gene { locus \"abc\" }", *kOther = "gene { locus \"xyz\" }",
                     *kCds = "cdregion { }", *kRna = "rna { type rRNA, ext name \"16S\" }";

TEST(FeaturePlaces, GenesMayBeginBeforeTheirCodingRegionOnlyWithABindingSite) {
  const Feature cds{kCds, 100, 400}, site{"imp { key \"RBS\" }", 90, 99};
  const auto conflicts = [&](std::vector<Feature> features) {
    return found(FEATURE_LOCATION_CONFLICT, features) != "";
  };
  EXPECT_FALSE(conflicts({{kGene, 100, 400}, cds}));
  EXPECT_FALSE(conflicts({{kGene, 90, 400}, cds, site}));
  EXPECT_TRUE(conflicts({{kGene, 90, 400}, cds}));
  // The site accounts for the ten bases in front, 90 to 99; the ten behind the coding region, 401
  // to 410, still make a conflict.
  EXPECT_TRUE(conflicts({{kGene, 90, 410}, cds, site}));
  // On the minus strand the beginning is the high end, so 401 to 410 now lie in front of the
  // coding region, and a site there settles the matter.
  EXPECT_TRUE(conflicts({{kGene, 100, 410, '-'}, {kCds, 100, 400, '-'}}));
  EXPECT_FALSE(conflicts(
      {{kGene, 100, 410, '-'}, {kCds, 100, 400, '-'}, {"imp { key \"RBS\" }", 401, 410, '-'}}));
}

TEST(FeaturePlaces, OverlapsAreFoundByStrandAndKind) {
  EXPECT_EQ(found(OVERLAPPING_GENES, {{kGene, 1, 100}, {kOther, 90, 200}, {kOther, 300, 400}}),
            "2 genes overlap another gene on the same strand.|");
  EXPECT_EQ(found(OVERLAPPING_GENES, {{kGene, 1, 100}, {kOther, 90, 200, '-'}}), "");
  // Both the container, 1 to 900, and the contained region, 90 to 200, are counted. The region 850
  // to 1000 sticks out and isn't.
  EXPECT_EQ(found(CONTAINED_CDS, {{kCds, 1, 900}, {kCds, 90, 200}, {kCds, 850, 1000}}),
            "2 coding regions are completely contained in another coding region.|");
  // The one coding region is counted once for each RNA that it meets, which makes 2 in the first
  // line.
  EXPECT_EQ(found(RNA_CDS_OVERLAP, {{kCds, 1, 100}, {kRna, 1, 100}, {kRna, 90, 200, '-'}}),
            "2 coding regions overlap RNA features|"
            "1 coding region locations exactly match an RNA location|"
            "1 coding regions overlap RNAs (no containment)|"
            "1 coding regions overlap RNAs on the opposite strand (no containment)|");
}

// Plant mitochondria splice exons from anywhere on their circle.
TEST(FeaturePlaces, PartsOutOfOrderTouchWhatLiesOnThem) {
  const auto part = [](int from, int to) {
    return "int { from " + std::to_string(from) + ", to " + std::to_string(to) +
           ", strand plus, id local str \"dna\" }";
  };
  // From the start of the first part to the end of the last is 100 to 399, which misses the RNA at
  // 1410. That lies on the middle part, so a look at the outer ends in their listed order wouldn't
  // find it.
  const std::string record =
      sequence_text("dna", "dna", 2000, kMitochondrion,
                    ", annot { { data ftable { { data cdregion { }, except TRUE, location mix { " +
                        part(100, 199) + ", " + part(1400, 1499) + ", " + part(300, 399) +
                        " }, except-text \"trans-splicing\" }, { data " + kRna + ", location " +
                        part(1410, 1420) + " } } } }");
  EXPECT_EQ(
      found(RNA_CDS_OVERLAP, with_change(record, "length 2000", "length 2000, topology circular")),
      "1 coding regions overlap RNA features|1 coding regions completely contain RNAs|");
}

TEST(FeaturePlaces, ExonsAndIntronsAbut) {
  const auto conflicts = [](int from, int to) {
    return found(DISC_EXON_INTRON_CONFLICT, {{"imp { key \"exon\" }", 1, 100},
                                             {"imp { key \"exon\" }", 201, 300},
                                             {"imp { key \"intron\" }", from, to}});
  };
  EXPECT_EQ(conflicts(101, 200), "");
  // A gap of one base, 101, involves the intron and the first exon. With 199 as the end, below,
  // the second exon joins them and the count is 3.
  EXPECT_EQ(conflicts(102, 200),
            "2 introns and exons are incorrectly positioned|"
            "2 introns and exons have location conflicts on dna|");
  EXPECT_EQ(conflicts(102, 199),
            "3 introns and exons are incorrectly positioned|"
            "3 introns and exons have location conflicts on dna|");
  EXPECT_NE(conflicts(301, 400), conflicts(302, 400));
}

TEST(FeaturePlaces, ShortIntronsAreFoundUnlessCutOff) {
  const auto is_found = [](const Feature& intron) {
    return found(DISC_SHORT_INTRON, {intron}) != "";
  };
  constexpr const char* kIntron = "imp { key \"intron\" }";
  // 101 to 110 are ten bases and count as short; eleven don't. An open end excuses an intron only
  // where it lies at the end of the sequence: at base 1, but not at base 2.
  EXPECT_TRUE(is_found({kIntron, 101, 110}));
  EXPECT_FALSE(is_found({kIntron, 101, 111}));
  EXPECT_FALSE(is_found({kIntron, 1, 8, '+', ", fuzz-from lim lt"}));
  EXPECT_TRUE(is_found({kIntron, 2, 8, '+', ", fuzz-from lim lt"}));
}

TEST(FeaturePlaces, ShortIntronsMayLieOverTheOrigin) {
  // Positions are 0-based here, as they go into the record unchanged. On the circle of 2000 the
  // gap between the parts has 1999 - last_before + first_behind bases: 1995 and 5 give 9, which is
  // found, and 1995 and 6 give 10, which isn't. With 1999 and 0 there is no gap and so no intron.
  const auto is_found = [](int last_before, int first_behind, const std::string& strand,
                           const char* topology = "circular") {
    const auto part = [&](int from, int to) {
      return "int { from " + std::to_string(from) + ", to " + std::to_string(to) + ", strand " +
             strand + ", id local str \"dna\" }";
    };
    std::string first = part(1500, last_before), second = part(first_behind, 299);
    // Parts are listed in the direction of reading, so on the minus strand the one behind the
    // origin comes first.
    if (strand == "minus") std::swap(first, second);
    const std::string record =
        sequence_text("dna", "dna", 2000, kMitochondrion,
                      ", annot { { data ftable { { data cdregion { }, location mix { " + first +
                          ", " + second + " } } } } }");
    return found(DISC_SHORT_INTRON,
                 with_change(record, "length 2000",
                             std::string("length 2000, topology ") + topology)) != "";
  };
  for (const char* strand : {"plus", "minus"}) {
    EXPECT_FALSE(is_found(1999, 0, strand));
    EXPECT_TRUE(is_found(1999, 1, strand));
    EXPECT_TRUE(is_found(1995, 5, strand));
    EXPECT_FALSE(is_found(1995, 6, strand));
    EXPECT_FALSE(is_found(1995, 5, strand, "linear"));
  }
}

TEST(FeaturePlaces, PartialEndsCanBeExtendedByTwoBases) {
  const auto ends = [](int from, int to) {
    std::string kinds;
    const Feature cds{kCds, from, to, '+', from > 500 ? ", fuzz-to lim gt" : ", fuzz-from lim lt"};
    if (found(DISC_PARTIAL_PROBLEMS, {cds}) != "") kinds += "extendable";
    if (found(DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_PROBLEMS, {cds}) != "") kinds += "not";
    return kinds;
  };
  EXPECT_EQ(ends(1, 900), "");
  // Starting at base 3 leaves two bases to take in; starting at 4 leaves three, which is too many.
  // On the right, ends at 1998 and 1997 leave the same numbers.
  EXPECT_EQ(ends(3, 900), "extendable");
  EXPECT_EQ(ends(4, 900), "not");
  EXPECT_EQ(ends(1001, 2000), "");
  EXPECT_EQ(ends(1001, 1998), "extendable");
  EXPECT_EQ(ends(1001, 1997), "not");
}

TEST(FeaturePlaces, EndsRunToTheNextGapOrTheEndOfTheSequence) {
  // A gap from 100 to 199 and one at the very end.
  const TextRecord record(
      "seq { id { local str \"dna\" }, inst { repr delta, mol dna, length 310, ext delta { "
      "literal { length 100, seq-data iupacna \"" +
      std::string(100, 'A') +
      "\" }, "
      "literal { length 100 }, literal { length 100, seq-data iupacna \"" +
      std::string(100, 'C') + "\" }, literal { length 10 } } } }");
  const auto* sequence = record_of<Bioseq>(record.entry());
  struct Case {
    uint8_t strand;
    int32_t from, to;
    bool at_5_end;
    int32_t moved;
  };
  // The bases lie at 0 to 99 and 200 to 299. From 230 the start can move 30 down to 200, and from
  // 250 the end 49 up to 299; on the minus strand the 5' end is the upper one. The last row
  // already touches the gap and moves by 0.
  for (const Case& one : {Case{STRAND_PLUS, 230, 250, true, 30},
                          {STRAND_PLUS, 230, 250, false, 49},
                          {STRAND_MINUS, 230, 250, true, 49},
                          {STRAND_PLUS, 40, 60, true, 40},
                          {STRAND_PLUS, 200, 250, true, 0}}) {
    const Owned<SeqLoc, SeqLocFree> location(
        SeqLocIntNew(one.from, one.to, one.strand, sequence->id));
    EXPECT_EQ(ExtendSeqLocToEndOrGap(location.get(), sequence, one.at_5_end), 0);  // complete
    SetSeqLocPartial(location.get(), true, true);
    EXPECT_EQ(ExtendSeqLocToEndOrGap(location.get(), sequence, one.at_5_end), one.moved);
    // The call moves the end in the location itself, and the length shows that the other end, open
    // as well, stayed put.
    EXPECT_EQ(SeqLocLen(location.get()), one.to - one.from + 1 + one.moved);
  }
}

TEST(FeaturePlaces, GeneAndFeatureAgreeOnStrandsAndPartialEnds) {
  // Of the two regions on the other strand, only the one that begins with the gene at base 1 is
  // reported; 2 to 9 lies inside without touching an end.
  EXPECT_EQ(found(DISC_BAD_GENE_STRAND, {{kGene, 1, 900}, {kCds, 1, 300, '-'}, {kCds, 2, 9, '-'}}),
            "1 feature locations conflict with gene location strands|"
            "Gene and feature strands conflict|");
  EXPECT_EQ(found(DISC_GENE_PARTIAL_CONFLICT,
                  {{kGene, 1, 900}, {kCds, 1, 900, '+', ", fuzz-from lim lt"}}),
            "1 feature locations conflict with partialness of overlapping gene|"
            "1 coding region locations conflict with partialness of overlapping gene|"
            "coding region feature partialness conflicts with gene on 5' end|");
  // Over the origin of a circle.
  const auto conflicts = [](int from) {
    // The gene runs from 1900 over the origin to 99. A region that starts with it at 1900 and is
    // open there disagrees with the gene's complete end, while one from 1950 starts inside the
    // gene and gives no conflict.
    const auto over_origin = [](const std::string& data, int start, const std::string& more) {
      const std::string id = ", strand plus, id local str \"dna\"";
      return "{ data " + data + ", location mix { int { from " + std::to_string(start) +
             ", to 1999" + id + more + " }, int { from 0, to 99" + id + " } } }";
    };
    const std::string features =
        over_origin(kGene, 1900, "") + ", " + over_origin(kCds, from, ", fuzz-from lim lt");
    const std::string record = sequence_text("dna", "dna", 2000, kBacteria,
                                             ", annot { { data ftable { " + features + " } } }");
    return found(DISC_GENE_PARTIAL_CONFLICT,
                 with_change(record, "length 2000", "length 2000, topology circular"));
  };
  EXPECT_NE(conflicts(1900), "");
  EXPECT_EQ(conflicts(1950), "");
}

// A stop codon that lacks bases is completed behind the coding region's end, and a note says so.
TEST(TranslationExceptions, OfShortenedStopsHaveANote) {
  const auto lines = [](int to, int first, int last, const char* frame = "one") {
    // The first eight characters, "location", become "loc", the name under which a code-break
    // holds its place.
    const std::string data = "cdregion { frame " + std::string(frame) + ", code-break { { " +
                             place({"", first, last}).replace(0, 8, "loc") +
                             ", aa zorveaa 42 } } }";
    std::string text;
    for (const DiscrepancyType type : {TRANSL_NO_NOTE, TRANSL_TOO_LONG}) {
      text += found(type, {{data.c_str(), 1, to}});
    }
    return text;
  };
  const std::string no_note = "1 features have a translation exception but no note|";
  // 100 bases are 33 codons and one base, so an exception at 100 lies on a shortened stop and
  // needs a note. With 101 bases it covers the two left over.
  EXPECT_EQ(lines(100, 100, 100), no_note);
  EXPECT_EQ(lines(101, 100, 101), no_note);
  EXPECT_EQ(lines(99, 99, 99), "");  // whole codons
  // 97 belongs to the last whole codon, 97 to 99. From 97 to 100 the exception has four bases, one
  // more than a codon.
  EXPECT_EQ(lines(100, 97, 97), "");
  EXPECT_EQ(lines(100, 97, 100), "1 features have translation exceptions longer than 3 bp|");
  // place takes 1 off, which gives -2147483648, the lowest 32-bit number. Taking anything more
  // from it in 32 bits, for the frame or a length, would overflow.
  EXPECT_EQ(lines(-2147483647, 1, 1, "three"), "");  // a damaged record
}

TEST(OrganelleRNAs, AreCountedAndCompared) {
  EXPECT_EQ(found(COUNT_RRNAS, {{kRna, 1, 100}, {kRna, 200, 300}}, kMitochondrion),
            "1 sequences have 2 rRNA features|2 rRNA features found on dna|");
  EXPECT_EQ(found(FIND_DUP_RRNAS, {{kRna, 1, 100}, {kRna, 200, 300}}, kMitochondrion),
            "2 rRNA features on dna have the same name (16S)|");
  EXPECT_EQ(found(COUNT_RRNAS, {{kRna, 1, 100}}), "");
  constexpr const char* kTrna = "rna { type tRNA, ext tRNA { aa zorveaa 65 } }";
  EXPECT_EQ(found(FIND_STRAND_TRNAS, {{kTrna, 1, 70, '-'}, {kTrna, 101, 170, '-'}}, kMitochondrion),
            "2 tRNAs on minus strand|");
  // One tRNA on each strand is no finding; the row above has both on the same one.
  EXPECT_EQ(found(FIND_STRAND_TRNAS, {{kTrna, 1, 70}, {kTrna, 101, 170, '-'}}, kMitochondrion), "");
  EXPECT_EQ(found(FIND_BADLEN_TRNAS, {{kTrna, 1, 49}, {kTrna, 101, 191}}),
            "1 tRNAs are too short|1 tRNAs are too long|");
}

}  // namespace
}  // namespace quorl

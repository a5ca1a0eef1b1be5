// The tests of the report that look at one thing each: a record that has it, and the line that says
// so.
#include <gtest/gtest.h>

#include <string>

#include "discrepancy/collect.h"
#include "tests/record_utils/small_records.h"

namespace quorl {
namespace {

// Each check here writes a record as text, runs the discrepancy report over it with a single test
// switched on, and compares the description of the first item with an exact sentence. The texts
// are built from the inside out: qualifier lists go into a source, a source into a sequence, and
// two sequences into a set where members are compared. A report without items comes back as the
// empty string, so a row that expects "" asserts that the test stays silent. Items behind the
// first are not looked at.
std::string first_line(DiscrepancyType type, const std::string& record) {
  const TextRecord read(record);
  SeqEntry* entry = read.entry();
  TestSwitches switches{};
  switches[type] = true;
  const ItemList items = CollectDiscrepancies(&switches, Entries(&entry, 1));
  return items.empty() ? "" : items[0].description;
}

// A member of a set, or a record: its source by lineage, organism and what else the source has.
struct Source {
  // With these defaults a row names just what it changes, and {} gives a genomic Escherichia coli
  // of the lineage Bacteria. Rows use designated initializers, which must follow the order of the
  // fields, so moving a field can stop rows from compiling.
  const char *lineage = "Bacteria", *taxname = "Escherichia coli";
  std::string modifiers = {};   // "strain x"
  std::string subsources = {};  // "map 1q"
  const char* genome = "genomic";
};
// Turns the short form of a row into the list that the record wants. Parts are separated by '|',
// and the first blank of a part divides the subtype from its value: "strain K" with "mod" and
// "subname" gives mod { { subtype strain, subname "K" } }. Later blanks belong to the value, as in
// "isolate DGGE gel band 3". Each part needs a blank even when its value is empty, which is why a
// row writes "metagenomic " with one at its end.
std::string list_of(const char* member, const char* value_name, const std::string& values) {
  std::string list;
  for (size_t at = 0; at < values.size();) {
    // The last part has no '|' behind it, so the size of the text serves as its end. In "strain
    // K|specimen-voucher X:1" the first round finds blank 6 and end 8, and the second starts at 9
    // with blank 25 and end 29.
    const size_t end = std::min(values.find('|', at), values.size()), blank = values.find(' ', at);
    list += (list.empty() ? "{ subtype " : ", { subtype ") + values.substr(at, blank - at) + ", " +
            value_name + " \"" + values.substr(blank + 1, end - blank - 1) + "\" }";
    // Steps over the separator. Behind the last part this is one more than the size, which ends
    // the loop.
    at = end + 1;
  }
  // Without values there is no list at all, not one with empty braces; source() tests for the
  // empty text to leave out the comma too.
  return list.empty() ? "" : std::string(member) + " { " + list + " }";
}
// The modifiers stand inside orgname, ahead of the lineage, while the subsources follow the closed
// org block. A comma is written only next to a list that has text.
std::string source(const Source& of) {
  const std::string modifiers = list_of("mod", "subname", of.modifiers),
                    subsources = list_of("subtype", "name", of.subsources);
  return std::string("source { genome ") + of.genome + ", org { taxname \"" + of.taxname +
         "\", orgname { " + modifiers + (modifiers.empty() ? "" : ", ") + "lineage \"" +
         of.lineage + "\", div \"BCT\" } }" + (subsources.empty() ? "" : ", ") + subsources + " }";
}

TEST(DiscrepancyRows, FindWhatSourcesLackOrContradict) {
  struct Row {
    DiscrepancyType type;
    Source source;
    const char* expected;
  };
  // Several tests have a pair of rows that differ in one detail, the second showing what keeps the
  // test silent. The year 1976 in the influenza name conflicts with a collection date in 1977 but
  // not with one in 1976, and a map without a chromosome is accepted once the genome is
  // mitochondrion.
  const Row rows[] = {
      {DISC_BACTERIA_SHOULD_NOT_HAVE_ISOLATE,
       {.modifiers = "isolate i1"},
       "1 bacterial biosources have isolate"},
      {DISC_BACTERIA_SHOULD_NOT_HAVE_ISOLATE, {.modifiers = "isolate DGGE gel band 3"}, ""},
      {DISC_METAGENOMIC, {.subsources = "metagenomic "}, "1 biosources have metagenomic qualifier"},
      {DISC_METAGENOME_SOURCE,
       {.modifiers = "metagenome-source soil"},
       "1 biosources have metagenome_source qualifier"},
      {ONCALLER_CHECK_AUTHORITY, {.modifiers = "authority Escherichia coli Name 1990"}, ""},
      {ONCALLER_CHECK_AUTHORITY,
       {.modifiers = "authority E. coli Name 1990"},
       "1 biosources have taxname/authority conflict"},
      {ONCALLER_MULTIPLE_CULTURE_COLLECTION,
       {.modifiers = "culture-collection A:1|culture-collection B:1"},
       "1 organisms have multiple culture-collection qualifiers"},
      {DISC_MAP_CHROMOSOME_CONFLICT,
       {.lineage = "Eukaryota", .subsources = "map 1q"},
       "1 sources on eukaryotic sequences have map but not chromosome"},
      {DISC_MAP_CHROMOSOME_CONFLICT,
       {.lineage = "Eukaryota", .subsources = "map 1q", .genome = "mitochondrion"},
       ""},
      {DISC_RETROVIRIDAE_DNA,
       {.lineage = "Viruses; Retroviridae"},
       "1 Retroviridae biosources on DNA sequences are not proviral"},
      {DISC_RETROVIRIDAE_DNA, {.lineage = "Viruses; Retroviridae", .genome = "proviral"}, ""},
      {DISC_INFLUENZA_DATE_MISMATCH,
       {.lineage = "Viruses",
        .taxname = "Influenza A virus (A/duck/Alberta/35/1976(H1N1))",
        .subsources = "collection-date 12-Mar-1977"},
       "1 influenza strains conflict with collection date"},
      {DISC_INFLUENZA_DATE_MISMATCH,
       {.lineage = "Viruses",
        .taxname = "Influenza A virus (A/duck/Alberta/35/1976(H1N1))",
        .subsources = "collection-date 12-Mar-1976"},
       ""},
      {NO_ANNOTATION, {}, "1 bioseqs have no features"},
  };
  // The sequence gets a source but no feature table, so the NO_ANNOTATION row needs nothing of its
  // own.
  for (const Row& row : rows) {
    EXPECT_EQ(first_line(row.type, sequence_text("dna", "dna", 2000, source(row.source))),
              row.expected)
        << GetDiscrepancyTestSettingName(row.type) << " " << source(row.source);
  }
}

TEST(DiscrepancyRows, FindWhatIsWrongWithFeatures) {
  struct Row {
    DiscrepancyType type;
    const char* features;  // LOC stands for a place of 600 bases, NEXT for the one behind it
    Source source;
    const char* expected;
  };
  // These two differ in the genome alone, so the pair of D-loop rows shows that it decides the
  // outcome, not the lineage or the name.
  const Source cat = {.lineage = "Eukaryota", .taxname = "Felis catus"};
  const Source mitochondrion = {
      .lineage = "Eukaryota", .taxname = "Felis catus", .genome = "mitochondrion"};
  // The place of each feature matters as much as its text. The RBS at NEXT lies outside the gene
  // at LOC and is reported, yet the same RBS in a record without genes is not. The loci "a" and
  // "A" count as the same, and the comments "x;y" and "y;x" match although their parts are in
  // another order.
  const Row rows[] = {
      {NON_GENE_LOCUS_TAG,
       "{ data imp { key \"exon\" }, LOC, qual { { qual \"locus_tag\", val \"T_1\" } } }",
       {},
       "1 non-gene features have locus tags."},
      {DUPLICATE_GENE_LOCUS,
       "{ data gene { locus \"a\" }, LOC }, { data gene { locus \"A\" }, NEXT }",
       {},
       "2 genes have the same locus as another gene on the same Bioseq."},
      {ADJACENT_PSEUDOGENES,
       "{ data gene { locus \"a\" }, comment \"x;y\", LOC, pseudo TRUE }, "
       "{ data gene { locus \"b\" }, comment \"y;x\", NEXT, pseudo TRUE }",
       {},
       "1 pseudogenes match an adjacent pseudogene's text"},
      {RNA_NO_PRODUCT,
       "{ data rna { type rRNA }, LOC }",
       {},
       "1 RNA features have no product and are not pseudo"},
      {DISC_RBS_WITHOUT_GENE,
       "{ data gene { locus \"a\" }, LOC }, { data imp { key \"RBS\" }, NEXT }",
       {},
       "1 RBS features do not have overlapping genes"},
      {DISC_RBS_WITHOUT_GENE, "{ data imp { key \"RBS\" }, NEXT }", {}, ""},
      {DISC_SHORT_RRNA,
       "{ data rna { type rRNA, ext name \"16S ribosomal RNA\" }, LOC }",
       {},
       "1 rRNA features are too short"},
      {DISC_SUSPECT_RRNA_PRODUCTS,
       "{ data rna { type rRNA, ext name \"16S partial\" }, LOC }",
       {},
       "1 rRNA product names contain 'suspect phrase'"},
      {DISC_INTERNAL_TRANSCRIBED_SPACER_RRNA,
       "{ data rna { type rRNA, ext name \"a spacer\" }, LOC }",
       {},
       "1 rRNA feature products contain 'internal', 'transcribed', or 'spacer'"},
      {DISC_CHECK_RNA_PRODUCTS_AND_COMMENTS,
       "{ data rna { type rRNA, ext name \"16S\" }, comment \"the gene\", LOC }",
       {},
       "1 RNA product_name or comments contain 'suspect phrase'"},
      {DISC_SUSPECT_MISC_FEATURES,
       "{ data imp { key \"misc_feature\" }, comment \"catalytic intron\", LOC }",
       {},
       "1 misc_feature comments contain 'suspect phrase'"},
      {DISC_MICROSATELLITE_REPEAT_TYPE,
       "{ data imp { key \"repeat_region\" }, LOC, "
       "qual { { qual \"satellite\", val \"MICROSATELLITE:x\" } } }",
       {},
       "1 microsatellites do not have a repeat type of tandem"},
      {DISC_BACTERIA_SHOULD_NOT_HAVE_MRNA,
       "{ data rna { type mRNA, ext name \"x\" }, LOC }",
       {},
       "1 bacterial sequences have mRNA features"},
      {DISC_CDS_HAS_NEW_EXCEPTION,
       "{ data cdregion { }, except TRUE, LOC, except-text \"Low-quality sequence region\" }",
       {},
       "1 coding regions have new exceptions"},
      {DISC_MITOCHONDRION_REQUIRED, "{ data imp { key \"D-loop\" }, LOC }", cat,
       "1 bioseqs have D-loop or control region misc_feature, but are do not have mitochondrial "
       "source"},
      {DISC_MITOCHONDRION_REQUIRED, "{ data imp { key \"D-loop\" }, LOC }", mitochondrion, ""},
      {COUNT_TRNAS, "{ data rna { type tRNA, ext tRNA { aa zorveaa 65 } }, LOC }", mitochondrion,
       "1 sequences have 1 tRNA features"},
      {CDS_TRNA_OVERLAP,
       "{ data rna { type tRNA, ext tRNA { aa zorveaa 65 } }, LOC }, { data cdregion { }, LOC }",
       mitochondrion, "1 Bioseqs have coding regions that overlap tRNAs"},
      {NOTE_NO_TRANSL,
       "{ data cdregion { }, comment \"TAA stop codon is completed by the addition of 3' A "
       "residues to the mRNA\", LOC }",
       mitochondrion, "1 features have a note but not translation exception"},
  };
  // Both ends belong to the interval, so 100 gives 100 to 699 and 800 gives 800 to 1399: the two
  // places never overlap and both fit into 2000 bases. The id has to be the one handed to
  // sequence_text below.
  const auto place = [](int from) {
    return "location int { from " + std::to_string(from) + ", to " + std::to_string(from + 599) +
           ", strand plus, id local str \"dna\" }";
  };
  for (const Row& row : rows) {
    std::string features = row.features;
    for (const auto& [name, from] : {std::pair{"LOC", 100}, {"NEXT", 800}}) {
      // The search goes on from the start of the text just put in, which contains neither
      // placeholder, so the loop ends. A row may use one placeholder twice, as the coding region
      // over a tRNA does, but must not have these capitals in any other text.
      for (size_t at = 0; (at = features.find(name, at)) != features.npos;) {
        features.replace(at, std::string(name).size(), place(from));
      }
    }
    const std::string record =
        sequence_text("dna", "dna", 2000, source(row.source) + ", molinfo { biomol genomic }",
                      ", annot { { data ftable { " + features + " } } }");
    EXPECT_EQ(first_line(row.type, record), row.expected) << features;
  }
}

TEST(DiscrepancyRows, CompareTheMembersOfASet) {
  // Takes the complete descriptor text of each member, so a caller can append further descriptors
  // to a source. The members have different ids but equal lengths.
  const auto set_of = [](const char* set_class, const std::string& a, const std::string& b) {
    return std::string("set { class ") + set_class + ", seq-set { " +
           sequence_text("a", "dna", 2000, a) + ", " + sequence_text("b", "dna", 2000, b) + " } }";
  };
  // Strain and voucher agree while the taxname differs, so this one pair serves both mismatch
  // tests. The lineage stays at its default, Bacteria.
  const std::string cat = source(
                        {.taxname = "Felis catus", .modifiers = "strain K|specimen-voucher X:1"}),
                    dog = source(
                        {.taxname = "Canis lupus", .modifiers = "strain K|specimen-voucher X:1"});
  EXPECT_EQ(first_line(DISC_STRAIN_TAXNAME_MISMATCH, set_of("pop-set", cat, dog)),
            "2 biosources have strain K but do not have the same taxnames");
  // A strain shared under one taxname is no mismatch.
  EXPECT_EQ(first_line(DISC_STRAIN_TAXNAME_MISMATCH, set_of("pop-set", cat, cat)), "");
  EXPECT_EQ(first_line(DISC_SPECVOUCHER_TAXNAME_MISMATCH, set_of("pop-set", cat, dog)),
            "2 biosources have specimen voucher X:1 but do not have the same taxnames");
  EXPECT_EQ(first_line(DISC_NONWGS_SETS_PRESENT, set_of("pop-set", cat, cat)),
            "1 sets are of type eco, mut, phy or pop");
  // The members are those of the check above; the class of the set alone makes the difference.
  EXPECT_EQ(first_line(DISC_NONWGS_SETS_PRESENT, set_of("wgs-set", cat, cat)), "");
  EXPECT_EQ(first_line(DISC_SEGSETS_PRESENT, set_of("segset", cat, cat)), "1 segsets are present");
  // The sources are identical, so the added comments are what differs. This description carries no
  // count.
  EXPECT_EQ(first_line(DISC_MISMATCHED_COMMENTS,
                       set_of("pop-set", cat + ", comment \"one\"", cat + ", comment \"two\"")),
            "Mismatched comments were found");
}

}  // namespace
}  // namespace quorl

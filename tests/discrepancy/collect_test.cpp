// What each group of tests finds, and what fixes leave behind.
#include <gtest/gtest.h>

#include <array>
#include <set>
#include <string>

#include "discrepancy/collect.h"
#include "objects/features/feature.h"
#include "objects/visitors.h"
#include "record_utils/feature_terms.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/seqloc.h"
#include "tests/discrepancy/one_gene_record.h"

namespace quorl {
namespace {

using Lines = std::multiset<std::string>;

// The null switch pointer stands for no selection of tests, so their findings come together in one
// report. Callers may pass a temporary record, as in lines_of(findings(TextRecord(text))), because
// it lives until the end of that full expression and the items are read within it.
ItemList findings(const TextRecord& record) {
  SeqEntry* entry = record.entry();
  return CollectDiscrepancies(nullptr, Entries(&entry, 1));
}

// Joins the setting name and the description of each top-level item; subcategories are left out. A
// multiset makes comparisons independent of the report's order and still tells one line from two
// equal ones.
Lines lines_of(const ItemList& items) {
  Lines lines;
  for (const ClickableItem& item : items) {
    lines.insert(std::string(GetDiscrepancyTestSettingName(item.item_type)) + ": " +
                 item.description);
  }
  return lines;
}

// The lines that a record gives beyond those of the clean one.
Lines new_lines(const std::string& text) {
  static const Lines usual = lines_of(findings(TextRecord(one_gene_record())));
  Lines lines;
  for (const std::string& line : lines_of(findings(TextRecord(text)))) {
    // Only additions count. A usual line that a change removes goes unnoticed, whereas one whose
    // number changes has a new text and comes out as new.
    if (!usual.contains(line)) lines.insert(line);
  }
  return lines;
}

TEST(Discrepancies, ACleanRecordOnlyGivesCounts) {
  EXPECT_EQ(
      lines_of(findings(TextRecord(one_gene_record()))),
      (Lines{"DISC_COUNT_NUCLEOTIDES: 1 nucleotide Bioseqs are present",
             "COUNT_PROTEINS: 1 protein sequences in record",
             "DISC_SRC_QUAL_PROBLEM: Source Qualifier Report", "DISC_FEATURE_COUNT: Feature Counts",
             "DISC_DUP_DEFLINE: All deflines are unique",
             "DISC_INCONSISTENT_MOLTYPES: Moltypes are consistent",
             "DISC_SOURCE_QUALS_KELVASK: Source Qualifier Report",
             "DISC_QUALITY_SCORES: Quality scores are missing on all sequences.",
             "DISC_FEATURE_LIST: Feature List"}));
}

struct Change {
  const char *from, *to;
  Lines lines;
};

// Each row starts from a fresh one_gene_record(), so changes never add up. Its lines are the
// complete set that the change adds, and an empty set says that it must add none. Where one change
// sets off two tests, both lines are listed, as for the name Felix sp. F2.
TEST(Discrepancies, OneChangeGivesTheLineThatNamesIt) {
  // The rows append the organism's name and a period. The title is searched with regard to case:
  // one that begins with "felix lactis" doesn't count as naming Felix lactis.
  const std::string no_taxname =
      "INCONSISTENT_SOURCE_DEFLINE: Organism description not found in definition line: ";
  // The texts to replace have to match the record to the letter, down to spaces and quotes. Some
  // are longer than the part that changes so that they meet the intended place: with the quote and
  // orgname behind it, Felix lactis is the taxname and not the start of the title, where F1
  // follows.
  const Change changes[] = {
      // Genes and their names.
      {"{ data gene { locus \"abc\", locus-tag \"FL_0001\" }",
       "{ data region \"x\"",
       {"MISSING_GENES: 1 features have no genes."}},
      {"locus-tag \"FL_0001\"",
       "locus-tag \"FL0001\"",
       {"BAD_LOCUS_TAG_FORMAT: 1 locus tags are incorrectly formatted."}},
      {"locus-tag \"FL_0001\"", "locus-tag \"\"", {}},  // no other gene has one
      {"locus \"abc\"",
       "locus \"Abc\"",
       {"DISC_BAD_BACTERIAL_GENE_NAME: 1 genes do not start with lowercase letters"}},
      {"str \"dna\" } } } } }",
       "str \"dna\" }, pseudo TRUE } } } }",
       {"PSEUDO_MISMATCH: 2 CDSs, RNAs, and genes have mismatching pseudos."}},
      {"general { db \"lab\", tag str \"FL_0001\" }",
       "kx 5",
       {"MISSING_PROTEIN_ID: 1 proteins have invalid IDs."}},
      // Names and notes.
      {"{ frame one, code { id 11 } }",
       "{ frame one, code { id 11 } }, comment \"E-value 1\"",
       {"SUSPECT_PHRASES: 1 cds comments or protein descriptions contain 'suspect phrases'"}},
      {"{ frame one, code { id 11 } }",
       "{ frame one, code { id 11 } }, comment \"EC 3.4.21.5\"",
       {"EC_NUMBER_NOTE: 1 features have EC numbers in notes or products."}},
      {"felicin synthase", "felicin synthase 3.4.21.5", {}},  // no note is there to mend
      {"felicin synthase",
       "felicin protien",
       {"SUSPECT_PRODUCT_NAMES: 1 product_names contain 'suspect phrase or characters'",
        "DISC_FLATFILE_FIND_ONCALLER: 1 objects contain protien"}},
      {"felicin synthase",
       "felicin-like",
       {"SUSPECT_PRODUCT_NAMES: 1 product_names contain 'suspect phrase or characters'",
        "DISC_CDS_PRODUCT_FIND: 1 coding region products contain 'suspect phrase or characters'"}},
      {"felicin synthase\" }",
       "hypothetical protein\" }, ec { \"1.1.1.1\" }",
       {"EC_NUMBER_ON_UNKNOWN_PROTEIN: 1 protein features have an EC number and a protein name of "
        "'unknown protein' or 'hypothetical protein'"}},
      // Sequences.
      {"ACGTTGCAACGTTGCAACGT",
       "NNNNNNNNNNNNNNNNNNNN",
       {"N_RUNS: 1 sequences have runs of 20 or more Ns"}},
      {"Felix lactis F1, one gene", "felix lactis F1, one gene", {no_taxname + "Felix lactis."}},
      {"title \"Felix lactis F1, one gene\", ",
       "",
       {"DISC_MISSING_DEFLINES: 1 bioseqs have no definition line"}},
      // Sources.
      {"\"cow\"", "\"human, male\"", {"DISC_HUMAN_HOST: 1 organisms have 'human' host qualifiers"}},
      {"subname \"F1\"",
       "subname \"ATCC 12\"",
       {"DUP_DISC_ATCC_CULTURE_CONFLICT: 1 biosources have conflicting ATCC strain and culture "
        "collection values"}},
      {"subname \"F1\"",
       "subname \"F1; F2\"",
       {"ONCALLER_MULTISRC: 1 organisms have comma or semicolon in strain or isolate"}},
      {"Felix lactis\", orgname",
       "Felix sp. F2\", orgname",
       {no_taxname + "Felix sp. F2.",
        "DISC_BACTERIA_MISSING_STRAIN: 1 bacterial biosources have taxname 'Genus sp. strain' but "
        "no strain"}},
      {"Felix lactis\", orgname",
       "Felix lactis subsp. parvus\", orgname",
       {no_taxname + "Felix lactis subsp. parvus.",
        "DISC_TRINOMIAL_SHOULD_HAVE_QUALIFIER: 1 trinomial sources lack corresponding qualifier"}},
      {"Felix lactis\", orgname",
       "uncultured Felix lactis\", orgname",
       {no_taxname + "uncultured Felix lactis.",
        "DISC_REQUIRED_CLONE: 1 biosources are missing required clone value"}},
      {"lineage \"Bacteria; Felicia\"",
       "lineage \"Viruses\"",
       {"DISC_MISSING_VIRAL_QUALS: 1 virus organisms are missing required qualifiers"}},
      {"lineage \"Bacteria; Felicia\"",
       "lineage \"Eukaryota\"",
       {"DISC_CDS_WITHOUT_MRNA: 1 coding regions do not have an mRNA"}},
      // Submitters.
      {"sub \"NY\"",
       "sub \"New York\"",
       {"DISC_USA_STATE: 1 cit-subs are missing state abbreviations"}},
      {"affil \"Institute\", ", "", {"DISC_MISSING_AFFIL: 1 citsubs are missing affiliation"}},
      {"last \"Doe\"",
       "last \"doe\"",
       {"DISC_CHECK_AUTH_CAPS: 1 pubs have incorrect author capitalization"}},
      {"name name { last \"Doe\", initials \"J.\" }",
       "name consortium \"All\"",
       {"ONCALLER_CONSORTIUM: 1 publications/submitter blocks have consortium"}},
  };
  for (const Change& change : changes) {
    EXPECT_EQ(new_lines(with_change(one_gene_record(), change.from, change.to)), change.lines)
        << change.to;
  }
}

// Texts of users are no formats.
TEST(Discrepancies, PercentSignsOfARecordAreShownAsTheyStand) {
  // The new name is missing from the title, so the source test quotes it in a description. Were
  // that text used as a printf format, %s and %d would read arguments that nobody passed, and %n
  // would even write through one. The expected line has all three unchanged.
  const std::string text =
      with_change(one_gene_record(), "Felix lactis\", orgname", "Felix %s%n%d\", orgname");
  EXPECT_EQ(new_lines(text), (Lines{"INCONSISTENT_SOURCE_DEFLINE: Organism description not found "
                                    "in definition line: Felix %s%n%d."}));
}

// Switches have to act on each finding and not just on the function that produces it. With only
// MISSING_LOCUS_TAGS on, the badly formatted FL0001 must not show; turning on BAD_LOCUS_TAG_FORMAT
// as well adds exactly one item.
TEST(Discrepancies, SwitchedOffRowsKeepTheirItemsOut) {
  const TextRecord record(with_change(one_gene_record(), "FL_0001", "FL0001"));
  SeqEntry* entry = record.entry();
  TestSwitches switches{};
  switches[MISSING_LOCUS_TAGS] = true;  // the same function finds bad formats
  EXPECT_TRUE(CollectDiscrepancies(&switches, Entries(&entry, 1)).empty());
  switches[BAD_LOCUS_TAG_FORMAT] = true;
  EXPECT_EQ(CollectDiscrepancies(&switches, Entries(&entry, 1)).size(), 1u);
}

// ---- Fixes

void fix_everything(const TextRecord& record) {
  // Passing true applies the fixes although no item has been marked as chosen. The items are
  // collected anew at each call, so a second call shows whether a fix still finds work in its own
  // result.
  AutofixDiscrepancies(findings(record), true, nullptr);
}

// Each row breaks one place of the clean record, fixes it and compares the whole text, so a change
// anywhere else fails too. McDonald shows what is left alone: it keeps its inner capital while
// jane beside it becomes Jane.
TEST(DiscrepancyFixes, ChangeWhatIsWrongAndNothingElse) {
  // A null right marks the row whose fix alters another place than the one made wrong: the added
  // D-loop stays, and the genome of the source goes from genomic to mitochondrion.
  struct Fix {
    const char *from, *wrong, *right;
  };
  const std::string doe = "{ name name { last \"Doe\", initials \"J.\" } }";
  const auto with_jane = [&](const char* jane, const char* roe) {
    return doe + ", { name name { " + jane + " } }, { name name { last \"" + roe + "\" } }";
  };
  // The rows keep pointers from c_str(), so these strings need names and must stay unchanged until
  // the end of the test; a temporary would leave a row pointing to freed memory.
  const std::string capitals = with_jane("last \"DOE\", first \"JANE\"", "roe"),
                    right_names = with_jane("last \"Doe\", first \"Jane\"", "Roe");
  const std::string with_consortium = "{ name consortium \"All\" }, " + doe;
  // Within one value each mention is mended: "human, Human" gives Homo sapiens twice. The strain
  // "ATCC 12; X" stays as it is, and a culture-collection ATCC:12 is added behind the last
  // qualifier. Of two differing comments, the first replaces the second.
  const Fix fixes[] = {
      {"\"cow\"", "\"human, Human\"", "\"Homo sapiens, Homo sapiens\""},
      {"sub \"NY\"", "sub \"new york\"", "sub \"NY\""},
      {"last \"Doe\"", "last \"doe\"", "last \"Doe\""},
      {"last \"Doe\", initials", "last \"McDonald\", first \"jane\", initials",
       "last \"McDonald\", first \"Jane\", initials"},
      {doe.c_str(), with_consortium.c_str(), doe.c_str()},
      {doe.c_str(), capitals.c_str(), right_names.c_str()},
      {"F1\" }, { subtype nat-host, subname \"cow\" }",
       "ATCC 12; X\" }, { subtype nat-host, subname \"cow\" }",
       "ATCC 12; X\" }, { subtype nat-host, subname \"cow\" }, "
       "{ subtype culture-collection, subname \"ATCC:12\" }"},
      {"one gene", "one homologue", "one homolog"},
      {"title \"Felix", "comment \"a\", comment \"b\", title \"Felix",
       "comment \"a\", comment \"a\", title \"Felix"},
      {"{ data gene { locus",
       "{ data imp { key \"D-loop\" }, location whole local str \"dna\" }, "
       "{ data gene { locus",
       nullptr},
  };
  for (const Fix& fix : fixes) {
    const TextRecord record(with_change(one_gene_record(), fix.from, fix.wrong));
    fix_everything(record);
    // The D-loop changes the source, elsewhere in the record.
    const std::string right = fix.right
                                  ? with_change(one_gene_record(), fix.from, fix.right)
                                  : with_change(with_change(one_gene_record(), fix.from, fix.wrong),
                                                "genome genomic", "genome mitochondrion");
    EXPECT_EQ(record.text(), TextRecord(right).text()) << fix.wrong;
    fix_everything(record);
    EXPECT_EQ(record.text(), TextRecord(right).text()) << "again: " << fix.wrong;
  }
}

TEST(DiscrepancyFixes, AddOneMissingmRNAWithTheUntranslatedRegions) {
  // Positions in the record's text count from 0, those of location_text from 1. This region, 50 to
  // 99, ends right before the coding region at 100, so the new mRNA begins with it at 51. No such
  // region follows the coding region, which leaves the right end open, hence the > before 400.
  const std::string utr =
      "{ data imp { key \"5'UTR\" }, location int { from 50, to 99, strand "
      "plus, id local str \"dna\" } }, { data gene { locus";
  std::string text = with_change(one_gene_record(), "Bacteria; Felicia", "Eukaryota");
  text = with_change(text, "{ data gene { locus", utr);
  const TextRecord record(text);
  fix_everything(record);
  // The second round must recognise the mRNA of the first, or the count below would be 2.
  fix_everything(record);
  int count = 0;
  each_feature_in(record.entry(), [&](SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_RNA) return;
    ++count;
    EXPECT_EQ(location_text(feature.location), "lcl|dna:51->400");
    EXPECT_EQ(GetRNAProductString(&feature), "felicin synthase");
  });
  EXPECT_EQ(count, 1);
}

// They lie around each other's coding regions.
TEST(DiscrepancyFixes, LeaveAlternativeTranscriptsAsTheyAre) {
  const auto at = [](int from, int to) {
    return "int { from " + std::to_string(from) + ", to " + std::to_string(to) +
           ", strand plus, id local str \"dna\" }";
  };
  // Each mRNA spans 100 to 599 and so encloses both coding regions, which run from 130 to 549. The
  // pairs are told apart by the middle exon, 300 to 399, and by the number in names that are
  // otherwise unlike: transcript variant 2 against isoform 2.
  std::string features;
  for (const std::string variant : {"1", "2"}) {
    const std::string exon = variant == "1" ? "" : ", " + at(300, 399);  // of the longer one
    features += std::string(features.empty() ? "" : ", ") +
                "{ data rna { type mRNA, ext name \"catalase, transcript variant " + variant +
                "\" }, location mix { " + at(100, 199) + exon + ", " + at(500, 599) +
                " } }, { data cdregion { }, location mix { " + at(130, 199) + exon + ", " +
                at(500, 549) + " }, xref { { data prot { name { \"catalase, isoform " + variant +
                "\" } } } } }";
  }
  const TextRecord record(
      sequence_text("dna", "dna", 900,
                    "source { org { taxname \"A b\", orgname { lineage \"Eukaryota\" } } }, "
                    "molinfo { biomol genomic }",
                    ", annot { { data ftable { " + features + " } } }"));
  fix_everything(record);
  int count = 0;
  each_feature_in(record.entry(),
                  [&](const SeqFeat& feature) { count += feature.data.choice == SEQFEAT_RNA; });
  EXPECT_EQ(count, 2);
}

// Whatever names the coding region, its new mRNA has the same name.
TEST(DiscrepancyFixes, AddOneMissingmRNAHoweverTheProteinIsNamed) {
  const std::string place =
      ", location int { from 100, to 399, strand plus, id local str \"dna\" }";
  // With no product, the name comes from the coding region's own reference, so the protein called
  // "other" in its row has no say.
  const std::string by_itself =
      "{ data cdregion { }" + place + ", xref { { data prot { name { \"catalase\" } } } } }";
  // With a product, the name is that of the protein's feature, or its description if there is no
  // name. An empty name stays empty.
  const std::string by_protein =
      "{ data cdregion { }, product whole local str \"prot\"" + place + " }";
  const auto protein = [](const std::string& data) {
    return "{ data prot { " + data + " }, location whole local str \"prot\" }";
  };
  const std::array<std::string, 3> rows[] = {
      {by_itself, protein("name { \"other\" }"), "catalase"},
      {by_protein, protein("name { \"catalase\" }"), "catalase"},
      {by_protein, protein("desc \"breaks peroxide\""), "breaks peroxide"},
      {by_protein, protein("name { \"\" }"), ""}};
  for (const auto& [coding_region, protein_feature, name] : rows) {
    const TextRecord record(
        "set { class nuc-prot, seq-set { " +
        sequence_text("dna", "dna", 900,
                      "source { org { taxname \"A b\", orgname { lineage \"Eukaryota\" } } }, "
                      "molinfo { biomol genomic }",
                      ", annot { { data ftable { " + coding_region + " } } }") +
        ", " +
        sequence_text("prot", "aa", 99, "",
                      ", annot { { data ftable { " + protein_feature + " } } }") +
        " } }");
    fix_everything(record);
    fix_everything(record);
    // Brackets make the number of mRNAs visible: one with an empty name gives [], none gives an
    // empty string, and two would give two pairs.
    std::string names;
    each_feature_in(record.entry(), [&](SeqFeat& feature) {
      if (feature.data.choice == SEQFEAT_RNA) names += "[" + GetRNAProductString(&feature) + "]";
    });
    EXPECT_EQ(names, "[" + name + "]") << coding_region;
  }
}

TEST(DiscrepancyFixes, ExtendPartialEndsWithTheFrameAndTheProtein) {
  // The coding region and its gene begin at the third base, and are open there.
  std::string text = one_gene_record();
  // Position 2 leaves two bases before the start, and lim lt marks that end as open. The change is
  // made twice because each call replaces one place: one is the gene's location, the other the
  // coding region's.
  const std::string open = "from 2, to 399, strand plus, id local str \"dna\", fuzz-from lim lt";
  for (int i = 0; i < 2; ++i) {
    text = with_change(text, "from 100, to 399, strand plus, id local str \"dna\"", open);
  }
  const TextRecord record(text);
  fix_everything(record);
  each_feature_in(record.entry(), [&](SeqFeat& feature) {
    if (feature.data.choice == SEQFEAT_PROT) return;
    EXPECT_EQ(location_text(feature.location), "lcl|dna:<1-400");
    if (feature.data.choice == SEQFEAT_CDREGION) {
      // Two bases have come in front of the first codon and reading must skip them, so the frame
      // is 3 and the codons stay the same.
      EXPECT_EQ(record_of<CdRegion>(feature.data)->frame, 3);
    }
  });
  EXPECT_EQ(
      lines_of(findings(record))
          .count("DISC_PARTIAL_PROBLEMS: 1 features have partial ends that do not abut the end of "
                 "the sequence or a gap, but could be extended by 3 or fewer nucleotides to do so"),
      0u);
}

TEST(DiscrepancyFixes, GiveExtendedCodingRegionsTheProteinThatTheyLack) {
  // Starts at the second base, open there with one base left to take in, and names no product. The
  // record holds it twice, so the second copy must get a protein of its own even though an equal
  // one has just been made.
  const std::string coding_region =
      "{ data cdregion { }, location int { from 1, to 99, strand plus, id local str \"dna\", "
      "fuzz-from lim lt } }";
  const TextRecord record(sequence_text(
      "dna", "dna", 900, "",
      ", annot { { data ftable { " + coding_region + ", " + coding_region + " } } }"));
  fix_everything(record);
  int proteins = 0, extended = 0;
  walk_entry(
      record.entry(), [](BioseqSet&) {}, [&](Bioseq& one) { proteins += one.mol == MOL_AA; });
  each_feature_in(record.entry(), [&](SeqFeat& feature) {
    extended += location_text(feature.location) == "lcl|dna:<1-100" && feature.product;
  });
  EXPECT_EQ(proteins, 2);
  EXPECT_EQ(extended, 2);
}

TEST(DiscrepancyFixes, PutTheMembersOfPopulationSetsIntoTheirParent) {
  const auto sequence = [](const char* id) { return sequence_text(id, "dna", 300); };
  const TextRecord record("set { class mardeck, seq-set { set { class pop-set, seq-set { " +
                          sequence("a") + ", " + sequence("b") + " } }, " + sequence("c") + " } }");
  fix_everything(record);
  std::string ids;
  auto* set = record_of<BioseqSet>(record.entry());
  for (SeqEntry& member : each(set->seq_set)) {
    // Stops the test at a member that is still a set, before record_of would read it as a
    // sequence.
    ASSERT_EQ(member.choice, ENTRY_SEQ);
    ids += location_text(
        Owned<SeqLoc, SeqLocFree>(whole_location(record_of<Bioseq>(&member)->id)).get());
  }
  // The members of the inner set go behind those that the parent already has, so a and b end up
  // after c.
  EXPECT_EQ(ids, "lcl|clcl|alcl|b");
}

}  // namespace
}  // namespace quorl

// Features and their neighbours: duplicates, untranslated regions, transcripts, genes, gaps.
#include <cstring>
#include <string>

#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// Stands for a feature whose kind is of no importance to the row, and is also the kind that may
// lie inside a gap.
constexpr char kMisc[] = R"(imp { key "misc_feature" })";
// The gene exactly as it is written in the clean record, with the same line break and indentation,
// so that it can be found there and replaced by other features.
constexpr char kGene[] = R"({ data gene { locus "abcD" , locus-tag "EC_001" } ,
            location int { from 20 , to 67 , strand plus , id local str "dna" } })";

std::string named_gene(const char* name) { return std::string("gene { locus \"") + name + "\" }"; }

// Keeps the local id and adds another behind it, so locations that name "dna" still lead to this
// sequence.
Change with_accession(const std::string& id) {
  return {R"(id { local str "dna" })", R"(id { local str "dna" , )" + id + " }"};
}
// These three changes differ in their effect on duplicates: kMardeck raises the number before the
// finding from 2 to 3, kChromosome does not, and kFly together with kMardeck brings it back to 2.
const Change kMardeck = with_accession(R"(mardeck { accession "AB123456" , version 1 })");
const Change kChromosome = with_accession(R"(other { accession "NC_123456" , version 1 })");
const Change kFly = {R"(taxname "Escherichia coli")", R"(taxname "Drosophila melanogaster")"};

// Two features on the same interval are duplicates if their contents agree, and otherwise features
// whose labels differ. A different strand or end makes them two places, and nothing is reported.
TEST(FeaturesAtOnePlace, AreDuplicatesOrDiffer) {
  const std::string gene = feature(named_gene("a"));
  // Written out because a comment stands before the location in the order of the fields, where the
  // text that feature appends cannot go.
  const auto commented = [](const char* comment) {
    return "{ data " + std::string(kMisc) + " , comment \"" + comment + "\" , location " +
           at(70, 80) + " }";
  };
  // Comments "a" and "A" count as the same, so capitals make no difference here. Two regions with
  // different names are reported, but pass when their dbxref tags differ as well (1 and 2). Equal
  // genes give a second finding, since their names collide too.
  expect_findings(
      kCleanRecord,
      {
          {{with_features({gene, gene})},
           "2 FeatContentDup: Duplicate feature\n"
           "1 MultiplyAnnotatedGenes: Colliding names in gene features, but feature locations are "
           "identical\n"},
          {{with_features({gene, gene}), kMardeck},
           "3 FeatContentDup: Duplicate feature\n"
           "1 MultiplyAnnotatedGenes: Colliding names in gene features, but feature locations are "
           "identical\n"},
          {{with_features({gene, gene}), kChromosome},
           "2 FeatContentDup: Duplicate feature\n"
           "1 MultiplyAnnotatedGenes: Colliding names in gene features, but feature locations are "
           "identical\n"},
          {{with_features({gene, gene}), kMardeck, kFly},
           "2 FeatContentDup: Duplicate feature\n"
           "1 MultiplyAnnotatedGenes: Colliding names in gene features, but feature locations are "
           "identical\n"},
          {{with_features({commented("a"), commented("b")})},
           "2 DuplicateFeat: Features have identical intervals, but labels differ\n"},
          {{with_features({commented("a"), commented("A")})},
           "2 FeatContentDup: Duplicate feature\n"},
          // Qualifiers that only one of them has are no difference.
          {{with_features({gene, feature(named_gene("a"), at(70, 80),
                                         R"( , qual { { qual "gen_map" , val "x" } })")})},
           "2 FeatContentDup: Duplicate feature\n"
           "1 MultiplyAnnotatedGenes: Colliding names in gene features, but feature locations are "
           "identical\n"},
          {{with_features({feature(kMisc), feature(kMisc, at(70, 80, "minus"))})}, ""},
          {{with_features({feature(kMisc), feature(kMisc, at(70, 81))})}, ""},
          {{with_features({feature(R"(region "a")"), feature(R"(region "b")")})},
           "2 DuplicateFeat: Features have identical intervals, but labels differ\n"},
          {{with_features(
               {feature(R"(region "a")", at(70, 80), R"( , dbxref { { db "PELMAX" , tag id 1 } })"),
                feature(R"(region "b")", at(70, 80),
                        R"( , dbxref { { db "PELMAX" , tag id 2 } })")})},
           ""},
      });
}

// The protein is cut into a signal peptide and a mature peptide. They may touch but not share a
// residue, unless an exception explains it.
TEST(Peptides, DoNotOverlap) {
  // The argument more does two things: it is written behind the location, and if it is not empty
  // it also puts except TRUE before the location, so flag and text cannot be given one without the
  // other. The result ends with a comma because another feature has to follow.
  const auto peptide = [](const char* kind, int from, int to, const char* more = "") {
    return "{ data prot { name { \"" + std::string(kind) + "\" } , processed " + kind + " } , " +
           (*more ? "except TRUE , " : "") + "location " + at(from, to, "plus", "", "protein") +
           more + " } , ";
  };
  // The beginning of the protein's own feature. The peptides are put in front of it and the text
  // is written again behind them, so that feature itself stays unchanged.
  const std::string protein = R"({ data prot { name { "shining)";
  // The protein has residues 0 to 14. Peptides at 0 to 5 and 6 to 14 meet without sharing one;
  // with 5 to 14 both contain residue 5.
  expect_findings(
      kCleanRecord,
      {
          {{{protein, peptide("signal-peptide", 0, 5) + peptide("mature", 6, 14) + protein}}, ""},
          {{{protein, peptide("signal-peptide", 0, 5) + peptide("mature", 5, 14) + protein}},
           "2 OverlappingPeptideFeat: Signal, Transit, or Mature peptide features overlap (parent "
           "CDS is on lcl|dna)\n"},
          {{{protein, peptide("signal-peptide", 0, 5) +
                          peptide("mature", 5, 14, " , except-text \"alternative processing\"") +
                          protein}},
           ""},
      });
}

// The coding region takes up 20 to 67 of 90 bases, so a 5'UTR has to end at 19 and a 3'UTR has to
// begin at 68.
TEST(UntranslatedRegions, TouchTheCodingRegion) {
  constexpr char kFive[] = R"(imp { key "5'UTR" })", kThree[] = R"(imp { key "3'UTR" })";
  // To make the record a messenger RNA, both the description of the molecule and the type of the
  // sequence are changed, and the rows use the two together.
  const Change messenger = {"molinfo { biomol genomic }", "molinfo { biomol mRNA }"},
               rna = {"mol dna", "mol rna"};
  // The 5'UTR 0 to 18 leaves base 19 uncovered and the 3'UTR 69 to 89 leaves base 68, so each is
  // reported. A 3'UTR that stops at 88 is one base short of the end, which matters on an mRNA but
  // not on genomic DNA.
  expect_findings(
      kCleanRecord,
      {
          {{with_features({feature(kFive, at(0, 19)), feature(kThree, at(68, 89))})}, ""},
          {{with_features({feature(kFive, at(0, 18)), feature(kThree, at(69, 89))})},
           "2 UTRdoesNotAbutCDS: 5'UTR does not abut CDS\n"
           "2 UTRdoesNotAbutCDS: CDS does not abut 3'UTR\n"},
          {{with_feature(kFive, at(0, 19, "minus"))},
           "2 UTRdoesNotAbutCDS: 5'UTR is not on plus strand\n"},
          {{with_feature(kThree, at(68, 88))}, ""},
          {{with_feature(kThree, at(68, 88)), messenger, rna},
           "2 UTRdoesNotExtendToEnd: 3'UTR does not extend to end of mRNA\n"},
          {{with_feature(kThree, at(68, 89)), messenger, rna}, ""},
      });
}

// The pieces have to follow in the order 18S, first spacer, 5.8S, second spacer, 28S, and a spacer
// has to touch its neighbour without overlapping it.
TEST(RibosomalRnas, FollowEachOtherInTheirOrder) {
  // The type comes from the name: one that contains "rRNA" becomes an rRNA and the spacers become
  // miscRNA. A new name without those letters would change the type as well.
  const auto rna = [](const char* name, int from, int to, const char* strand = "plus") {
    return feature(std::string("rna { type ") + (std::strstr(name, "rRNA") ? "rRNA" : "miscRNA") +
                       " , ext name \"" + name + "\" }",
                   at(from, to, strand));
  };
  const char *small = "18S ribosomal rRNA", *first = "internal transcribed spacer 1",
             *middle = "5.8S ribosomal rRNA";
  const char *second = "internal transcribed spacer 2", *large = "28S ribosomal rRNA";
  // On a sequence without other features.
  const auto only = [](std::initializer_list<std::string> features) {
    std::string all;
    // The comma goes in front of a feature once there is something before it, so the text fits
    // where the single gene stood.
    for (const std::string& one : features) all += (all.empty() ? "" : " ,\n") + one;
    return std::vector<Change>{{kGene, all}};
  };
  // The pieces lie between 0 and 18, before the coding region at 20. A spacer at 3 to 7 shares
  // base 3 with the 18S at 0 to 3, and one at 7 to 9 leaves 4 to 6 open. The minus strand is read
  // from the right, so a first spacer at 0 to 3 rightly follows the 18S at 4 to 7; the same places
  // on the plus strand are in the wrong order. The 5S and 28S may lie apart.
  expect_findings(kCleanRecord,
                  {
                      {only({rna(small, 0, 3), rna(first, 4, 7), rna(middle, 8, 10),
                             rna(second, 11, 14), rna(large, 15, 18)}),
                       ""},
                      {only({rna(small, 0, 3), rna(second, 4, 7)}),
                       "2 BadRRNAcomponentOrder: Problem with order of abutting rRNA components\n"},
                      {only({rna(small, 0, 3), rna(first, 3, 7)}),
                       "2 BadRRNAcomponentOverlap: ITS overlaps adjacent rRNA component\n"},
                      {only({rna(small, 0, 3), rna(first, 7, 9)}),
                       "2 ITSdoesNotAbutRRNA: ITS does not abut adjacent rRNA component\n"},
                      {only({rna(first, 0, 3, "minus"), rna(small, 4, 7, "minus")}), ""},
                      {only({rna(first, 0, 3, "plus"), rna(small, 4, 7, "plus")}),
                       "2 BadRRNAcomponentOrder: Problem with order of abutting rRNA components\n"},
                      {only({rna("5S ribosomal rRNA", 0, 3), rna(large, 6, 9)}), ""},
                  });
}

// A name or a locus_tag should belong to one gene. If two genes with the same name are also at the
// same place, the finding is a milder one, with a 1 in front.
TEST(GeneNames, BelongToOneGene) {
  // The extra text goes inside the gene's braces, directly behind the locus, so it must begin with
  // a comma.
  const auto gene = [](const char* name, int from, int to, const char* more = "") {
    return feature("gene { locus \"" + std::string(name) + "\"" + more + " }", at(from, to));
  };
  // Names that differ just in capitals still collide, with a message that says so. In the third
  // row the two descriptions differ, and the genes count as duplicates all the same. One gene
  // inside another passes, while three inside the gene at 68 to 89 are reported.
  expect_findings(kCleanRecord,
                  {
                      {{with_features({gene("a", 0, 5), gene("a", 70, 80)})},
                       "2 CollidingGeneNames: Colliding names in gene features\n"},
                      {{with_features({gene("a", 0, 5), gene("A", 70, 80)})},
                       "2 CollidingGeneNames: Colliding names (with different capitalization) in "
                       "gene features\n"},
                      {{with_features({gene("a", 70, 80, " , desc \"x\""),
                                       gene("A", 70, 80, " , desc \"y\"")})},
                       "2 FeatContentDup: Duplicate feature\n"
                       "1 MultiplyAnnotatedGenes: Colliding names (with different capitalization) "
                       "in gene features, but feature locations are identical\n"},
                      {{with_features({gene("a", 0, 5, " , locus-tag \"EC_2\""),
                                       gene("b", 70, 80, " , locus-tag \"EC_2\"")})},
                       "3 CollidingLocusTags: Colliding locus_tags in gene features\n"},
                      {{with_features({gene("a", 68, 89), gene("b", 69, 75)})}, ""},
                      {{with_features({gene("a", 68, 89), gene("b", 69, 70), gene("c", 72, 75),
                                       gene("d", 76, 79)})},
                       "2 MultipleGeneOverlap: Gene contains 3 other genes\n"},
                  });
}

// An mRNA has to contain its coding region completely, and the number of mRNAs is compared with
// the number of coding regions of the same gene.
TEST(Transcripts, CoverTheirCodingRegions) {
  // The product, if there is one, brings its own comma because it stands between the data and the
  // location.
  const auto mrna = [](int from, int to, const std::string& name = "a",
                       const std::string& product = "") {
    return "{ data rna { type mRNA , ext name \"" + name + "\" } , " + product + " location " +
           at(from, to) + " }";
  };
  // Widens the gene to 10 to 75, so that an mRNA at 19 to 68, one base longer on either side than
  // the coding region, still lies within it.
  const Change wide = {"location int { from 20 , to 67", "location int { from 10 , to 75"};
  // An mRNA with the same interval as the coding region is enough. With two mRNAs the count does
  // not fit, whether or not they name products. In the row with EC_9 the second mRNA belongs to no
  // gene, so the finding on the count is absent, though it still overlaps the coding region. An
  // mRNA from 21 misses the first base, 20, and does not count as covering it.
  expect_findings(
      kCleanRecord,
      {
          {{with_features({mrna(20, 67)})}, ""},
          {{with_features({mrna(20, 67), mrna(19, 68, "b")}), wide},
           "2 CDSmRNAmismatch: mRNA count (2) does not match CDS (1) count for gene\n"
           "1 CDSwithMultipleMRNAs: CDS overlapped by 2 mRNAs, but product locations are unique\n"},
          {{with_features({mrna(20, 67, "a", "product whole local str \"p\" ,"),
                           mrna(19, 68, "b", "product whole local str \"q\" ,")}),
            wide},
           "2 CDSmRNAmismatch: mRNA count (2) does not match CDS (1) count for gene\n"
           "1 CDSwithMultipleMRNAs: CDS overlapped by 2 mRNAs, but product locations are unique\n"},
          // A name that no gene has leads nowhere, whatever else is said.
          {{with_features({mrna(20, 67), feature("rna { type mRNA , ext name \"b\" }", at(19, 68),
                                                 " , xref { { data gene { locus \"abcD\" , "
                                                 "locus-tag \"EC_9\" } } }")}),
            wide},
           "2 GeneXrefWithoutGene: Feature has gene locus_tag cross-reference but no equivalent "
           "gene "
           "feature exists\n"
           "2 UnnecessaryGeneXref: Unnecessary gene cross-reference abcD\n"
           "1 CDSwithMultipleMRNAs: CDS overlapped by 2 mRNAs, but product locations are unique\n"},
          // On the minus strand, what is cut off is the right end.
          {{with_features({feature("rna { type mRNA , ext name \"a\" } , partial TRUE",
                                   at(70, 85, "minus", " , fuzz-to lim gt")),
                           feature("imp { key \"exon\" } , partial TRUE",
                                   at(75, 85, "minus", " , fuzz-to lim gt"))})},
           "2 PartialProblem: PartialLocation: Start does not include first/last residue of "
           "sequence\n"
           "2 CDSwithNoMRNAOverlap: CDS overlapped by 0 mRNAs\n"},
          {{with_features({mrna(21, 67)})},
           "2 CDSmRNArange: mRNA overlaps or contains CDS but does not completely contain "
           "intervals\n"
           "2 CDSwithNoMRNAOverlap: CDS overlapped by 0 mRNAs\n"},
      });
}

// An exon needs splice sites just where its transcript continues. Here exon and mRNA have the same
// ends, so it depends on the mRNA being cut off there.
TEST(Exons, HaveSitesWhereTheirTranscriptGoesOn) {
  // Takes the partial ends of the mRNA; the exon's own ends stay complete. Returns the first
  // message that begins with "Splice ", up to the end of its line, or an empty string if there is
  // none, so other findings do not disturb the comparison.
  const auto problems = [](const std::string& ends) {
    std::string text = kCleanRecord;
    const Change change = with_features(
        {feature("rna { type mRNA , ext name \"a\" } , partial TRUE", at(70, 85, "minus", ends)),
         feature("imp { key \"exon\" }", at(70, 85, "minus"))});
    text.replace(text.find(change.from), change.from.size(), change.to);
    const OwnedEntry entry = read_entry(text);
    const OwnedState state(ValidStructNew());
    // Switches on the check of exons that this test is about; it has to be set before findings
    // runs.
    state->validateExons = true;
    const std::string all = findings(state.get(), entry.get());
    const size_t place = all.find("Splice ");
    return place == all.npos ? "" : all.substr(place, all.find('\n', place) - place);
  };
  EXPECT_EQ(problems(""), "");
  // On the minus strand the exon begins at its right end, 85, which is position 86 in the message.
  // Since the transcript goes on beyond it, an acceptor AG is expected before the exon.
  EXPECT_EQ(problems(" , fuzz-to lim gt"),
            "Splice acceptor consensus (AG) not found before exon starting at position 86 of "
            "lcl|dna");
  // The left end, 70 or position 71, is where an exon on the minus strand stops, so here a donor
  // GT is expected after it.
  EXPECT_EQ(problems(" , fuzz-from lim lt"),
            "Splice donor consensus (GT) not found after exon ending at position 71 of lcl|dna");
}

// The clean record with its nucleotides in two parts of 45 bases, and other features.
std::string in_two_parts(const std::string& features, const std::string& cds) {
  // Gives one part its own id and description. The length is fixed at 45, so the bases handed over
  // must be that many.
  const auto part = [](const std::string& id, const std::string& bases) {
    return "seq { id { local str \"" + id + "\" } , descr { molinfo { biomol genomic } } ,\n" +
           "inst { repr raw , mol dna , length 45 , seq-data iupacna \"" + bases + "\" } }";
  };
  std::string text = kCleanRecord;
  // The search texts include the record's line break and indentation. From here to the start of
  // the protein lies the whole nucleotide sequence with its gene, and that stretch is replaced.
  const size_t start = text.find("seq {\n      id { local str \"dna\" }");
  // The 9 is the length of the text searched for, from the i of iupacna to the opening quote, so
  // this is the position of the first base.
  const size_t bases = text.find("iupacna \"") + 9,
               end = text.find("seq {\n      id { local str \"protein");
  // Copied before the replacement, after which these positions no longer point to the bases.
  const std::string letters = text.substr(bases, 90);
  // The new "dna" has no bases of its own and is made of all of "a" and then all of "b", so base
  // 45 of the whole is base 0 of "b". It keeps its id and its length of 90.
  text.replace(start, end - start,
               R"(set { class segset , seq-set {
    seq { id { local str "dna" } , descr { title "Escherichia coli gene" , molinfo { biomol genomic } } ,
      inst { repr seg , mol dna , length 90 , ext seg { whole local str "a" , whole local str "b" } } ,
      annot { { data ftable { )" +
                   features + R"( } } } } ,
    set { class parts , seq-set { )" +
                   part("a", letters.substr(0, 45)) + " ,\n" + part("b", letters.substr(45)) +
                   " } } } } , ");
  const std::string location = at(20, 67);
  // The search runs from the end because the coding region stands behind the nucleotides, where
  // the given features may contain the same location. The text in cds may go on with further
  // fields after the location.
  return text.replace(text.rfind(location), location.size(), cds);
}
// Runs from a base of "a" to its last one, 44, and from the first base of "b" to the given one.
// For 20 and 22 that is 25 + 23 = 48 bases, the same stretch as 20 to 67 on the whole sequence.
// The argument end marks the last interval as cut off.
std::string on_parts(int from, int to, const std::string& end = "") {
  return "mix { " + at(from, 44, "plus", "", "a") + " , " + at(0, to, "plus", end, "b") + " }";
}

// Features may be placed on the parts or on the whole sequence. The checks have to treat both as
// one place, with one strand and one end.
TEST(SegmentedSequences, AreOnePlaceForTheirFeatures) {
  // Tells whether a piece of text occurs among the findings. The rest is ignored, since a record
  // in parts may have other findings that do not matter here.
  const auto says = [](const std::string& text, const char* what) {
    const OwnedEntry entry = read_entry(text);
    const OwnedState state(ValidStructNew());
    state->validateExons = true;
    return findings(state.get(), entry.get()).find(what) != std::string::npos;
  };
  // A gene on both parts has a strand, too.
  const auto strands_differ = [&](const char* strand) {
    const std::string features = feature(named_gene("abcD"), on_parts(20, 22)) + " , " +
                                 feature("comment NULL", at(30, 40, strand, "", "a"),
                                         " , xref { { data gene { locus \"abcD\" } } }");
    return says(in_two_parts(features, on_parts(20, 22)), "GeneXrefStrandProblem");
  };
  EXPECT_FALSE(strands_differ("plus"));
  EXPECT_TRUE(strands_differ("minus"));

  // The last exon of a complete transcript ends with it.
  const auto goes_on = [&](int last) {
    const std::string features = feature("rna { type mRNA , ext name \"a\" }", on_parts(20, 30)) +
                                 " , " +
                                 feature("imp { key \"exon\" }", at(10, last, "plus", "", "b"));
    return says(in_two_parts(features, on_parts(20, 22)), "NotSpliceConsensusDonor");
  };
  EXPECT_FALSE(goes_on(30));
  EXPECT_TRUE(goes_on(29));

  // Where the parts meet there is no intron, whose sites could be in order.
  const std::string slips = on_parts(20, 22) + " , except-text \"ribosomal slippage\"";
  std::string text = in_two_parts(feature(kMisc, at(1, 9, "plus", "", "a")), slips);
  const std::string product = "product whole local str \"protein\"";
  // A length of 0 makes this an insertion: the flag goes in front of the product, and the
  // exception's text already stands behind the location.
  text.replace(text.find(product), 0, "except TRUE , ");
  EXPECT_FALSE(says(text, "UnnecessaryException"));

  // A coding region may be cut off where its last part ends.
  const auto is_error = [&](int last) {
    std::string text = in_two_parts(feature(kMisc, at(1, 9, "plus", "", "a")),
                                    on_parts(20, last, " , fuzz-to lim gt"));
    const std::string tech = "tech concept-trans";
    text.replace(text.find(tech), tech.size(), tech + " , completeness no-left");
    // The leading 3 is part of the text searched for, so the same words with another number in
    // front do not count as an error.
    return says(text, "3 PartialProblem: CDS is 3' partial but protein is NH2 partial");
  };
  EXPECT_FALSE(is_error(44));
  EXPECT_TRUE(is_error(43));
}

// 40 bases, a gap of 50, 40 bases, a gap of unknown length, bases with 60 Ns among them.
std::string with_gaps(const std::string& features) {
  const std::string bases = "ACGTACGTACGTACGTACGTACGTACGTACGTACGTACGT", ns(60, 'N');
  return R"(Seq-entry ::= seq { id { local str "dna" } , descr { title "Escherichia coli gene" ,
  molinfo { biomol genomic } ,
  source { org { taxname "Escherichia coli" , db { { db "taxon" , tag id 562 } } ,
    orgname { lineage "Bacteria; Proteobacteria" , gcode 11 , div "BCT" } } } ,
  pub { pub { gen { cit "Unpublished" ,
    authors { names std { { name name { last "Hansen" , initials "L." } } } } , title "A gene" } } } } ,
inst { repr delta , mol dna , length 300 , ext delta {
  literal { length 40 , seq-data iupacna ")" +
         bases + R"(" } ,
  literal { length 50 } ,
  literal { length 40 , seq-data iupacna ")" +
         bases + R"(" } ,
  literal { length 30 , fuzz lim unk } ,
  literal { length 140 , seq-data iupacna ")" +
         bases + ns + bases + R"(" } } } ,
annot { { data ftable { )" +
         features + " } } } }\n";
}

// Gap features have to agree with the sequence beneath them; other features are judged by whether
// they lie inside a gap, end in one or run across one.
TEST(Gaps, AreNoPlaceForFeatures) {
  struct Row {
    std::string feature, expected;
  };
  // The length is passed as text because "unknown" is a value as well as a number.
  const auto gap = [](int from, int to, const char* length) {
    return feature(
        "imp { key \"gap\" }", at(from, to),
        " , qual { { qual \"estimated_length\" , val \"" + std::string(length) + "\" } }");
  };
  const std::string rna = R"(rna { type other , ext name "x" })";
  // The gap feature 39 to 88 takes in base 39, the last real one, and 195 to 219 takes in 5 real
  // bases and 20 Ns. The gene at 200 to 259 consists of Ns alone and is reported, while one that
  // begins at 199 has a real base and passes. An RNA from 30 to 100 may cross the gap of known
  // length; from 100 to 170 it crosses the unknown one.
  const Row rows[] = {
      {gap(40, 89, "50"), ""},
      {gap(39, 88, "50"), "3 GapFeatureProblem: Gap feature over 1 real bases\n"},
      {gap(40, 89, "49"),
       "3 GapFeatureProblem: Gap feature estimated_length 49 does not match 50 feature length\n"},
      {gap(200, 219, "unknown"), "3 GapFeatureProblem: Gap feature over 20 Ns\n"},
      {gap(195, 219, "unknown"), "3 GapFeatureProblem: Gap feature over 5 real bases and 20 Ns\n"},
      {feature(kMisc, at(40, 89)), ""},
      {feature(R"(imp { key "repeat_region" })", at(40, 89)),
       "2 FeatureInsideGap: Feature inside sequence gap\n"},
      {feature(named_gene("a"), at(200, 259)), "2 FeatureInsideGap: Feature inside gap of Ns\n"},
      {feature(named_gene("a"), at(200, 248)), ""},
      {feature(named_gene("a"), at(199, 259)), ""},
      {feature(rna, at(30, 50)), "2 FeatureBeginsOrEndsInGap: Feature begins or ends in gap\n"},
      {feature(rna, at(30, 100)), ""},
      {feature(rna, at(100, 170)), "2 FeatureCrossesGap: Feature crosses gap of unknown length\n"},
  };
  // The feature is printed when a row fails, since the rows have no names of their own.
  for (const Row& row : rows) {
    EXPECT_EQ(findings_after(with_gaps(row.feature), {}), row.expected) << row.feature;
  }
}

}  // namespace
}  // namespace quorl

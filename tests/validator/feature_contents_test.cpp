// What a feature says of itself, and how it fits the gene, the protein and the bases it names.
#include <cstring>
#include <string>

#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// Coding region of the clean record, letter for letter, with its line breaks and blanks, because
// it serves as the text to be replaced in a Change. Positions count from 0: 20 to 67 is 48 bases,
// which make 15 residues and a stop codon. Messages count from 1, so a codon at 41 to 43 is
// reported as 42-44. If the record's layout changes, this text must change with it.
constexpr char kCoding[] = R"({ data cdregion { frame one , code { id 11 } } ,
        product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } })";

// Gives just the data part of an import feature; the location and what follows it are added by
// feature or with_feature.
std::string key(const std::string& name) { return "imp { key \"" + name + "\" }"; }
// Starts with a comma because it is put behind a location that is already written. It makes a
// whole qual list with one entry, so two of them cannot be joined on one feature.
std::string qualifier(const std::string& name, const std::string& value) {
  return " , qual { { qual \"" + name + "\" , val \"" + value + "\" } }";
}
// Adds an accession beside the local id, which stays because the features' locations name "dna".
// With it a polyA_site finding starts with 3 instead of 2, and findings on gene synonyms appear
// that the plain record does not give.
const Change kCurated = {R"(id { local str "dna" })",
                         R"(id { local str "dna" , other { accession "NG_123456" , version 1 } })"};

// Covers three kinds of trouble: a value that is wrong for its qualifier, a qualifier that does
// not belong to the feature, and a qualifier that is not known. The rows with misc_feature and
// rpt_type "odd" show that the first two are reported together: a misplaced qualifier still has
// its value checked.
TEST(ImportFeatures, HaveKnownKeysAndValues) {
  // Puts the feature at 70 to 80, clear of the gene and the coding region at 20 to 67, so that a
  // row shows what the qualifier alone brings about.
  const auto with = [](const char* name, const char* qual, const char* value) {
    return with_feature(key(name), at(70, 80), qualifier(qual, value));
  };
  // A row holds the changes to the record and then the whole text that is expected, so an empty
  // string means that nothing at all may be reported. Pairs of rows mark a limit: 70 to 70 is a
  // point and 70 to 71 is not; "(tandem,inverted)" passes and the same list with a blank fails.
  // The range 1..10 lies within the 90 bases but outside the feature, and is refused although the
  // message speaks of sequence length.
  expect_findings(
      kCleanRecord,
      {
          {{with_feature(key("-"))}, ""},
          {{with_feature(key("polyA_site"), at(70, 70))}, ""},
          {{with_feature(key("polyA_site"), at(70, 71))},
           "2 PolyAsiteNotPoint: PolyA_site should be a single point\n"},
          {{with_feature(key("polyA_site"), at(70, 71)), kCurated},
           "3 PolyAsiteNotPoint: PolyA_site should be a single point\n"},
          {{with_features(
               {feature(R"(gene { locus "b" })", at(68, 89), " , pseudo TRUE"),
                feature(key("CDS"), at(70, 80), R"( , xref { { data gene { locus "abcD" } } })")})},
           ""},
          {{with("variation", "replace", "acgt")}, ""},
          {{with("variation", "replace", "ACGT")},
           "3 InvalidQualifierValue: ACGT is not a legal value for qualifier replace - should only "
           "be composed of acgt unambiguous nucleotide bases\n"},
          {{with("repeat_region", "rpt_type", "(tandem,inverted)")}, ""},
          {{with("repeat_region", "rpt_type", "(tandem, inverted)")},
           "3 InvalidQualifierValue: (tandem, inverted) is not a legal value for qualifier "
           "rpt_type\n"},
          {{with("repeat_region", "rpt_type", "(tandem)odd")},
           "3 InvalidQualifierValue: (tandem)odd is not a legal value for qualifier rpt_type\n"},
          {{with("repeat_region", "rpt_unit_range", "72..75")}, ""},
          {{with("repeat_region", "rpt_unit_range", "1..10")},
           "2 InvalidQualifierValue: /rpt_unit_range is not within sequence length\n"},
          {{with("repeat_region", "rpt_unit_range", "72")},
           "2 InvalidQualifierValue: /rpt_unit_range is not a base range\n"},
          {{with("repeat_region", "mobile_element", "transposon:Tn5")}, ""},
          {{with("repeat_region", "mobile_element", "transposon")}, ""},
          {{with("repeat_region", "mobile_element", "transposon Tn5")},
           "2 InvalidQualifierValue: transposon Tn5 is not a legal value for qualifier "
           "mobile_element\n"},
          {{with("repeat_region", "mobile_element", "other")},
           "2 InvalidQualifierValue: other is not a legal value for qualifier mobile_element\n"},
          {{with("misc_feature", "label", "a1")}, ""},
          {{with("misc_feature", "label", "12")},
           "3 InvalidQualifierValue: Illegal value for qualifier label\n"},
          {{with("misc_difference", "compare", "AB123456.1")}, ""},
          {{with("misc_difference", "compare", "AB123456")},
           "3 InvalidQualifierValue: AB123456 accession missing version for qualifier compare\n"},
          {{with("misc_feature", "colour", "red")},
           "2 UnknownImpFeatQual: Unknown qualifier colour\n"},
          {{with("misc_feature", "rpt_type", "odd")},
           "2 WrongQualOnImpFeat: Wrong qualifier rpt_type for feature misc_feature\n"
           "3 InvalidQualifierValue: odd is not a legal value for qualifier rpt_type\n"},
          {{with_feature(R"(region "x")", at(70, 80), qualifier("gen_map", "1"))},
           "2 UnknownFeatureQual: Unknown qualifier gen_map\n"},
          {{with_feature(key("misc_feature"), at(70, 80),
                         R"( , dbxref { { db "taxon" , tag id 1 } })")},
           "2 IllegalDbXref: db_xref type taxon should only be used on an OrgRef\n"},
          {{with_feature(key("misc_feature"), at(70, 80),
                         R"( , dbxref { { db "TAXON" , tag id 1 } })")},
           "2 IllegalDbXref: Illegal db_xref type TAXON, legal capitalization is taxon, but should "
           "only be used on an OrgRef\n"},
      });
}

// Compares the names that a gene carries with one another: locus, locus_tag, old_locus_tag and
// synonyms. Whether capitals matter differs from check to check, so the rows vary them on purpose.
TEST(Genes, HaveOneNameOfTheirOwn) {
  // Replaces everything between the gene's braces, so a text without a locus-tag also takes EC_001
  // away.
  const auto gene = [](const std::string& text) {
    return Change{R"(gene { locus "abcD" , locus-tag "EC_001" })", "gene { " + text + " }"};
  };
  // The six closing braces end the interval, the feature, the table, the annotation, the list of
  // annotations and the sequence. That run singles out the gene, the last feature in its
  // sequence's table. The new text closes the interval with the first brace, adds the qualifier
  // while the feature is still open, and then writes the other five.
  const auto old_tag = [](const char* value) {
    return Change{R"(strand plus , id local str "dna" } } } } } } ,)",
                  R"(strand plus , id local str "dna" })" + qualifier("old_locus_tag", value) +
                      " } } } } } ,"};
  };
  // Locus "EC_1" and locus_tag "ec_1" count as a match in spite of the capitals. For old_locus_tag
  // there are two checks: "EC_001" sets off both, while "ec_001" sets off just RedundantFields,
  // which ignores capitals. The synonym "Unknown Protein" is passed over in the plain record and
  // reported once kCurated is added.
  expect_findings(kCleanRecord,
                  {
                      {{gene(R"(locus "EC_1" , locus-tag "ec_1")")},
                       "3 LocusTagProblem: Gene locus and locus_tag 'EC_1' match\n"},
                      {{old_tag("EC_001")},
                       "3 LocusTagProblem: Gene locus_tag and old_locus_tag 'EC_001' match\n"
                       "2 RedundantFields: old_locus_tag has same value as gene locus_tag\n"},
                      {{old_tag("ec_001")},
                       "2 RedundantFields: old_locus_tag has same value as gene locus_tag\n"},
                      {{old_tag("EC_002")}, ""},
                      {{gene(R"(locus "abcD" , syn { "Unknown Protein" })")}, ""},
                      {{gene(R"(locus "abcD" , syn { "Unknown Protein" })"), kCurated},
                       "2 UndesiredGeneSynonym: Uninformative gene synonym 'Unknown Protein'\n"},
                      {{gene(R"(locus "abcD" , syn { "abcD" })"), kCurated},
                       "2 UndesiredGeneSynonym: gene synonym has same value as gene locus\n"},
                  });
}

// Checks the protein's name for words that tell nothing, for endings that look like remains of
// something else, and for being absent altogether.
TEST(Proteins, HaveTellingNames) {
  // Replaces the whole name clause and not just the words in it. A row can therefore add an ec
  // list behind the name, or pass an empty text and leave the protein with no fields.
  const auto named = [](const std::string& text) {
    return Change{"name { \"shining enzyme\" }", text};
  };
  // The accession goes on the protein here, not on the nucleotide as in kCurated, because it is
  // the protein's own name that is judged.
  const Change curated = {
      R"(id { local str "protein" })",
      R"(id { local str "protein" , other { accession "NP_123456" , version 1 } })"};
  // An ending in brackets is not wrong in itself: "[NAD(P)]" passes, but "[coli]" could be an
  // organism. The doubled quote in the expected text is the message's own quote followed by the
  // one that begins the name. In the last row a second protein feature has no name and still
  // passes, since it is marked as a signal peptide; it covers residues 0 to 4 of the protein.
  expect_findings(
      kCleanRecord,
      {
          {{named(R"(name { "hypothetical protein" } , ec { "1.1.1.1" })")},
           "2 BadProteinName: Unknown or hypothetical protein should not have EC number\n"},
          {{named(R"(name { "'hypothetical protein" })")}, ""},
          {{named(R"(name { "'hypothetical protein" })"), curated},
           "2 UndesiredProteinName: Uninformative protein name ''hypothetical protein'\n"},
          {{named(R"(name { "shining enzyme [NAD(P)]" })")}, ""},
          {{named(R"(name { "shining enzyme [coli]" })")},
           "2 ProteinNameEndsInBracket: Protein name ends with bracket and may contain organism "
           "name\n"},
          {{named(R"(name { "shining_" })")},
           "2 BadTrailingCharacter: Protein name ends with undesired character\n"},
          {{named(R"(name { "alpha-" })")}, "2 BadTrailingHyphen: Protein name ends with hyphen\n"},
          {{named("")},
           "2 ProtRefHasNoData: There is a protein feature where all fields are empty\n"
           "2 NoNameForProtein: Protein feature has no name\n"},
          {{{"{ data prot { name", "{ data prot { processed signal-peptide } , location " +
                                       at(0, 4, "plus", "", "protein") +
                                       " } , { data prot { name"}},
           ""},
      });
}

// Checks that the amino acid, the codon and the anticodon of a tRNA agree under genetic code 11. A
// codon number is 16 times the first base plus 4 times the second plus the third, with T 0, C 1, A
// 2 and G 3: TGA gives 0 + 12 + 2 = 14.
TEST(TransferRnas, FitTheGeneticCode) {
  // The argument is the inside of the tRNA extension, so a row can leave out the codon or the
  // anticodon and test one without the other.
  const auto rna = [](const std::string& ext) {
    return with_feature("rna { type tRNA , ext tRNA { " + ext + " } }");
  };
  // Written out by hand because ASN.1 text keeps the fields of a feature in their defined order:
  // except stands before location and except-text after it. The helpers that append text behind a
  // location could supply just the second of these.
  const auto excepted = [](const std::string& ext, const std::string& text) {
    return with_features({"{ data rna { type tRNA , ext tRNA { " + ext +
                          " } } , except TRUE , location " + at(70, 80) + " , except-text \"" +
                          text + "\" }"});
  };
  // Codons count T, C, A, G: TTC is 1, TGA is 14; amino acids are letters: C 67, F 70, L 76, U 85.
  expect_findings(
      kCleanRecord,
      {
          {{rna("aa zorveaa 70 , codon { 1 }")}, ""},
          {{rna("aa zorveaa 85 , codon { 14 }")}, ""},
          {{rna("aa zorveaa 67 , codon { 14 }")},
           "3 TrnaCodonWrong: Codon recognized by tRNA (UGA) does not match amino acid (C/Cys) "
           "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"},
          {{rna("aa zorveaa 79 , codon { 1 }")},
           "2 TrnaCodonWrong: Codon recognized by tRNA (UUC) does not match amino acid (O/Pyl) "
           "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"},
          {{rna("aa zorveaa 42 , codon { 1 }")},
           "3 TrnaCodonWrong: Codon recognized by tRNA (UUC) does not match amino acid (*/TERM) "
           "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"},
          {{excepted("aa zorveaa 67 , codon { 14 }", "RNA editing")}, ""},
          {{excepted("aa zorveaa 67 , codon { 14 }", "RNA editing, reasons given in citation")},
           "3 TrnaCodonWrong: Codon recognized by tRNA (UGA) does not match amino acid (C/Cys) "
           "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"
           "2 ExceptionProblem: Reasons given in citation exception does not have the required "
           "citation\n"},
          {{rna("aa zorveaa 70 , codon { 1 } , anticodon " + at(72, 74, "minus"))},
           "3 BadAnticodonStrand: Anticodon should be on plus strand\n"
           "2 BadAnticodonAA: Codons predicted from anticodon (GUA) cannot produce amino acid "
           "(F/Phe)\n"
           "2 BadAnticodonCodon: Codon recognized cannot be produced from anticodon (GUA)\n"},
          {{rna("aa zorveaa 70 , anticodon " + at(72, 75))},
           "2 Range: Anticodon is not 3 bases in length\n"},
          {{rna("aa zorveaa 70 , anticodon " + at(79, 81))},
           "3 Range: Anticodon location not in tRNA\n"
           "2 BadAnticodonAA: Codons predicted from anticodon (AAU) cannot produce amino acid "
           "(F/Phe)\n"},
          {{rna("aa zorveaa 70 , anticodon mix { " + at(81, 81) + " , " + at(83, 84) + " }")},
           "3 Range: Anticodon location not in tRNA\n"
           "2 BadAnticodonAA: Codons predicted from anticodon (UGG) cannot produce amino acid "
           "(F/Phe)\n"},
          {{rna("aa zorveaa 33 , codon { 1 }")},
           "3 TrnaCodonWrong: Codon recognized by tRNA (UUC) does not match amino acid (!/OTHER) "
           "specified by genetic code (11/Bacterial, Archaeal and Plant Plastid)\n"
           "3 BadTrnaAA: Invalid tRNA amino acid\n"},
          {{with_feature("rna { type tRNA }")},
           "2 MissingTrnaAA: Missing encoded amino acid qualifier in tRNA\n"},
          {{with_feature("rna { type rRNA }")}, "2 InvalidQualifierValue: rRNA has no name\n"},
          {{with_feature("rna { type rRNA }", at(70, 80), " , pseudo TRUE")}, ""},
      });
}

// Changes the coding region while the bases stay as they are, and looks at what it says about its
// genetic code, code-breaks, comment and product.
TEST(CodingRegions, FitTheirProteinAndSource) {
  const std::string coding = kCoding;
  // Edits a copy of the coding region but returns a Change for the whole feature. Short pieces
  // such as the end of a location also occur in the gene, and a Change made from such a piece
  // alone could hit the wrong feature.
  const auto replaced = [&](const std::string& from, const std::string& to) {
    std::string text = coding;
    // EXPECT_NE does not end the test, but it prints the text that was not found; the replace that
    // follows would then throw std::out_of_range, which says nothing of the text.
    EXPECT_NE(text.find(from), text.npos) << from;
    text.replace(text.find(from), from.size(), to);
    return Change{coding, text};
  };
  // The code-break list goes behind the genetic code, inside the cdregion. The argument may hold
  // several entries with commas between them.
  const auto breaks = [&](const char* all) {
    return replaced("code { id 11 }", "code { id 11 } , code-break { " + std::string(all) + " }");
  };
  // Both name the codon at 41 to 43. It is the eighth, since (41 - 20) / 3 = 7 codons come before
  // it. The bases already give W there, so one (87, W) adds nothing, while other (70, F) makes the
  // translation differ from the protein.
  const std::string one = "{ loc " + at(41, 43) + " , aa zorveaa 87 }",
                    other = "{ loc " + at(41, 43) + " , aa zorveaa 70 }";
  // Without a code the coding region counts as code 0, which conflicts with the 11 of the
  // bacterial source; with the chloroplast genome the 11 comes from that instead, and the message
  // says so. An EC number in the comment is reported while the protein has none, and passes once
  // the protein carries it in its ec list. Doubling the whole coding region gives two findings,
  // one for the shared product and one for the duplicate.
  expect_findings(
      kCleanRecord,
      {
          {{replaced("frame one , code { id 11 }", "frame one")},
           "2 GenCodeMismatch: Genetic code conflict between CDS (code 0) and BioSource (code "
           "11)\n"},
          {{replaced("frame one , code { id 11 }", "frame one"),
            {"genome genomic", "genome chloroplast"}},
           "2 BioSourceInconsistency: Bacterial source should not have organelle location\n"
           "2 GenCodeMismatch: Genetic code conflict between CDS (code 0) and BioSource.genome "
           "biological context (chloroplast) (uses code 11)\n"},
          {{breaks(one.c_str())},
           "2 UnnecessaryTranslExcept: Unnecessary transl_except W at position 8\n"},
          {{breaks((one + " , " + one).c_str())},
           "2 UnnecessaryTranslExcept: Unnecessary transl_except W at position 8\n"
           "3 DuplicateTranslExcept: Multiple code-breaks at same location [lcl|dna:42-44]\n"},
          {{breaks(other.c_str())},
           "3 MisMatchAA: Residue 8 in protein [W] != translation [F] at lcl|dna:42-44\n"},
          {{replaced(R"(product whole local str "protein" ,)",
                     R"(comment "as 1.1.1.1" , product whole local str "protein" ,)")},
           "1 EcNumberProblem: Apparent EC number in CDS comment\n"},
          {{replaced(R"(product whole local str "protein" ,)",
                     R"(comment "as 1.1.1.1" , product whole local str "protein" ,)"),
            {R"(name { "shining enzyme" })", R"(name { "shining enzyme" } , ec { "1.1.1.1" })"}},
           ""},
          {{{coding, coding + " ,\n" + coding}},
           "4 MultipleCDSproducts: Same product Bioseq from multiple CDS features\n"
           "2 FeatContentDup: Duplicate feature\n"},
          {{replaced(R"("dna" } })", R"("dna" } , pseudo TRUE })")},
           "3 PseudoCdsHasProduct: A pseudo coding region should not have a product\n"},
      });
}

// Breaks the agreement from either side, by changing the protein, the bases or the interval, and
// checks which residue and which bases are named.
TEST(Translations, AgreeWithTheProtein) {
  // The change begins at the product's name because the gene has the same interval. With the
  // interval alone it would not be clear which of the two features is moved.
  const auto moved = [](const std::string& from, const std::string& to) {
    return Change{"\"protein\" ,\n        location int { from 20 , to 67",
                  "\"protein\" ,\n        location int { from " + from + " , to " + to};
  };
  // A longer protein needs three changes at once: its length, its letters and the end of its own
  // feature. The interval 20 to 68 has 49 bases, 16 codons and 1 over; the gene is widened too, so
  // that it still covers the coding region. At 20 to 64 the 45 bases make 15 codons and the stop
  // is lost. Starting at 23 shifts the residues by one; those up to residue 10 are listed and one
  // line stands for the rest. GTG passes as a start because code 11 allows it.
  expect_findings(
      kCleanRecord,
      {
          {{{"MAKLERTWG", "MAKLERTVG"}},
           "3 MisMatchAA: Residue 8 in protein [V] != translation [W] at lcl|dna:42-44\n"},
          {{{"length 15", "length 16"}, {"HINDP\"", "HINDPK\""}, {"to 14", "to 15"}},
           "3 MisMatchAA: Residue 16 in protein [K] != translation [*] at lcl|dna:66-68\n"},
          {{moved("20", "68"), {"from 20 , to 67", "from 20 , to 68"}},
           "3 TransLen: Coding region extends 1 base(s) past stop codon\n"},
          {{moved("20", "64")}, "3 NoStop: Missing stop codon\n"},
          {{moved("23", "67")},
           "3 StartCodon: Illegal start codon used. Wrong genetic code [11] or protein should be "
           "partial\n"
           "3 MisMatchAA: Residue 2 in protein [A] != translation [K] at lcl|dna:27-29\n"
           "3 MisMatchAA: Residue 3 in protein [K] != translation [L] at lcl|dna:30-32\n"
           "3 MisMatchAA: Residue 4 in protein [L] != translation [E] at lcl|dna:33-35\n"
           "3 MisMatchAA: Residue 5 in protein [E] != translation [R] at lcl|dna:36-38\n"
           "3 MisMatchAA: Residue 6 in protein [R] != translation [T] at lcl|dna:39-41\n"
           "3 MisMatchAA: Residue 7 in protein [T] != translation [W] at lcl|dna:42-44\n"
           "3 MisMatchAA: Residue 8 in protein [W] != translation [G] at lcl|dna:45-47\n"
           "3 MisMatchAA: Residue 9 in protein [G] != translation [F] at lcl|dna:48-50\n"
           "3 MisMatchAA: Residue 10 in protein [F] != translation [H] at lcl|dna:51-53\n"
           "3 MisMatchAA: More than 10 mismatches. Genetic code [11]\n"},
          // A stop within, then a bad start as well.
          {{{"GAACGTACC", "TAACGTACC"}},
           "3 InternalStop: 1 internal stops. Genetic code [11]\n"
           "3 MisMatchAA: Residue 5 in protein [E] != translation [*] at lcl|dna:33-35\n"},
          {{{"GAACGTACC", "TAACGTACC"}, {"CTATGGCT", "CTACGGCT"}},
           "3 StartCodon: Illegal start codon (and 1 internal stops). Probably wrong genetic code "
           "[11]\n"
           "3 InternalStop: 1 internal stops (and illegal start codon). Genetic code [11]\n"
           "3 MisMatchAA: Residue 5 in protein [E] != translation [*] at lcl|dna:33-35\n"},
          {{{"CTATGGCT", "CTGTGGCT"}}, ""},
      });
}

// Names a product that the record does not contain. The validator should then say that it cannot
// get the protein, not compare the translation with something else.
TEST(Translations, AreNotComparedWithAProteinThatIsElsewhere) {
  // Eighty letters are more than the message has room for, so the test also covers how a long id
  // is shortened.
  const std::string name(80, 'x');
  std::string text = kCleanRecord;
  const std::string product = "product whole local str \"protein\"";
  text.replace(text.find(product), product.size(), "product whole local str \"" + name + "\"");
  const OwnedState state(ValidStructNew());
  // Set before the validation runs, as it decides how a product outside the record is treated.
  state->farFetchCDSproducts = true;
  // The entry that read_entry returns is a temporary; it lives until the end of this statement,
  // long enough for findings to use it and hand back its text.
  const std::string lines = findings(state.get(), read_entry(text).get());
  const std::string cut = "lcl|" + name.substr(0, 60);  // 64 letters
  // Looks for this one message and not for the whole text. The quote right behind the cut name
  // shows where the id ends: a 61st x would make the search fail.
  EXPECT_NE(lines.find("Unable to fetch CDS product '" + cut + "'\n"), lines.npos) << lines;
}

// An exception has to be needed, and its reason has to be one that is known and fits the record.
// Rows with and without a real mismatch keep these two demands apart.
TEST(Exceptions, NameAKnownReason) {
  // Writes the coding region anew, because except has to stand before the product and except-text
  // behind the location.
  const auto excepted = [](const std::string& text) {
    return Change{kCoding, R"({ data cdregion { frame one , code { id 11 } } , except TRUE ,
        product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } , except-text ")" +
                               text + "\" }"};
  };
  // Puts V where the bases give W at residue 8, so that the exception has something to excuse.
  const Change other_residue = {"MAKLERTWG", "MAKLERTVG"};
  // "RNA editing" hides the mismatch, but without a mismatch it is reported as unnecessary itself;
  // "heterogeneous population sequenced" is not. "mismatches in translation" is no legal reason in
  // the plain record. With kCurated it is accepted as a reason, but not together with another one.
  expect_findings(
      kCleanRecord,
      {
          {{excepted("RNA editing"), other_residue}, ""},
          {{excepted("RNA editing")},
           "2 UnnecessaryException: CDS has exception but passes translation test\n"},
          {{excepted("heterogeneous population sequenced")}, ""},
          {{excepted("RNA editing, reasons given in citation"), other_residue},
           "2 ExceptionProblem: Reasons given in citation exception does not have the required "
           "citation\n"},
          {{excepted("mismatches in translation"), other_residue},
           "3 ExceptionProblem: mismatches in translation is not a legal exception explanation\n"},
          {{excepted("mismatches in translation, RNA editing"), other_residue, kCurated},
           "2 ExceptionProblem: Genome processing exception should not be combined with other "
           "explanations\n"},
          {{excepted("unclassified translation discrepancy"), other_residue, kCurated}, ""},
          {{excepted("")},
           "2 ExceptInconsistent: Exception flag is set, but exception text is empty\n"},
      });
}

// A cross-reference to a gene is unnecessary while one gene covers the feature, and missing when
// two genes of the same extent do. The rows also compare operon and allele qualifiers with the
// gene around them.
TEST(Features, NameTheGeneThatTheyNeed) {
  const auto with_xref = [](const std::string& gene) {
    const std::string coding = kCoding;
    // Cuts off the last brace, which closes the feature, adds the xref and closes the feature
    // again. This depends on kCoding ending with that brace and nothing after it.
    return Change{coding, coding.substr(0, coding.size() - 1) + ", xref { { data gene { " + gene +
                              " } } } }"};
  };
  const auto gene = [](const char* text, int from, int to) {
    return feature("gene { " + std::string(text) + " }", at(from, to));
  };
  // A second gene at 20 to 67 makes the cross-reference useful, so that finding goes away and just
  // the identical intervals of the two genes remain. Operon "ABCD" equals gene abcD without regard
  // to capitals. A different allele is reported on misc_feature but accepted on variation; both
  // lie at 30 to 40, inside the gene.
  expect_findings(
      kCleanRecord,
      {
          {{with_xref(R"(locus "abcD")")},
           "2 UnnecessaryGeneXref: Unnecessary gene cross-reference abcD\n"},
          {{with_xref(R"(locus "abcD")"), with_features({gene(R"(locus "b")", 20, 67)})},
           "2 DuplicateFeat: Features have identical intervals, but labels differ (packaged in "
           "different feature table)\n"},
          {{with_xref(R"(locus-tag "EC_001")")},
           "2 GeneXrefWithoutLocus: Feature has Gene Xref with locus_tag but no locus, gene with "
           "locus_tag and locus exists\n"
           "2 UnnecessaryGeneXref: Unnecessary gene cross-reference EC_001\n"},
          {{with_features({gene(R"(locus "b" , locus-tag "EC_002")", 20, 67)})},
           "2 MissingGeneXref: Feature overlapped by 2 identical-length genes but has no "
           "cross-reference\n"
           "2 DuplicateFeat: Features have identical intervals, but labels differ (packaged in "
           "different feature table)\n"},
          {{with_feature("imp { key \"operon\" }", at(10, 80), qualifier("operon", "ABCD"))},
           "2 InvalidQualifierValue: Operon is same as gene - ABCD\n"},
          {{with_feature("imp { key \"operon\" }", at(10, 80), qualifier("operon", "abc"))}, ""},
          {{{"locus \"abcD\" ,", "locus \"abcD\" , allele \"x\" ,"},
            with_feature(key("misc_feature"), at(30, 40), qualifier("allele", "y"))},
           "2 InvalidQualifierValue: Mismatched allele qualifier on gene (x) and feature (y)\n"},
          {{{"locus \"abcD\" ,", "locus \"abcD\" , allele \"x\" ,"},
            with_feature(key("variation"), at(30, 40), qualifier("allele", "y"))},
           ""},
      });
}

// Features can point at one another by local id. A link has to lead to a feature that exists, come
// back from there, and join a coding region with an mRNA.
TEST(CrossReferences, JoinCodingRegionsAndTranscripts) {
  // Takes the feature's own id first and then the id it points to. Equal numbers make it point to
  // itself.
  const auto linked = [](const std::string& data, int id, int other, int from, int to) {
    return "{ id local id " + std::to_string(id) + " , data " + data + " , location " +
           at(from, to) + " , xref { { id local id " + std::to_string(other) + " } } }";
  };
  // Ids 1 and 2 point at each other, so just the kind of feature is wrong, and this is said once
  // for each. Id 3 belongs to nothing. In the last row two features share id 1, which adds a
  // finding for the collision to those for the links.
  expect_findings(
      kCleanRecord,
      {
          {{with_features({linked(key("misc_feature"), 1, 2, 70, 75),
                           linked(key("misc_feature"), 2, 1, 76, 80)})},
           "2 SeqFeatXrefProblem: Cross-references are not between CDS and mRNA pair\n"
           "2 SeqFeatXrefProblem: Cross-references are not between CDS and mRNA pair\n"},
          {{with_features({linked(key("misc_feature"), 1, 3, 70, 75)})},
           "2 SeqFeatXrefFeatureMissing: Cross-referenced feature cannot be found\n"},
          {{with_features({linked(key("misc_feature"), 1, 1, 70, 75),
                           linked(key("misc_feature"), 1, 1, 76, 80)})},
           "2 SeqFeatXrefNotReciprocal: Cross-referenced feature does not link reciprocally\n"
           "2 SeqFeatXrefProblem: Cross-references are not between CDS and mRNA pair\n"
           "4 CollidingFeatureIDs: Colliding feature ID 1\n"},
      });
}

// Checks how the intervals of one location follow each other: their order, strands, repeats and
// nesting.
TEST(Locations, RunAlongTheSequence) {
  // Returns a location itself, so a mix can be put into another mix, as the row for nesting does.
  const auto mix = [](std::initializer_list<std::string> parts) {
    std::string all;
    for (const std::string& one : parts) all += (all.empty() ? "" : " ,\n") + one;
    return "mix { " + all + " }";
  };
  const auto misc = [](const std::string& location) {
    return with_feature(key("misc_feature"), location);
  };
  // On a circular sequence a location may run over the end and go on at the start, so the order
  // and the touching of intervals that are reported on a linear one are accepted.
  const Change circular = {"mol dna , length 90", "mol dna , length 90 , topology circular"};
  // Intervals 70 to 74 and 75 to 80 touch, while 70 to 72 leaves a gap before 75. On the minus
  // strand the higher interval comes first, so 75 to 80 before 70 to 72 is in order. Three equal
  // intervals give two findings, one for each repeat. Plus and minus together are reported as
  // mixed and also as out of order, but primer_bind may have both.
  expect_findings(
      kCleanRecord,
      {
          {{misc(mix({at(70, 72), at(75, 80)}))}, ""},
          {{misc(mix({at(70, 74), at(75, 80)}))},
           "3 AbuttingIntervals: Location: Adjacent intervals in SeqLoc [(lcl|dna:71-75, "
           "76-81)]\n"},
          {{misc(mix({at(70, 74), at(75, 80)})), circular}, ""},
          {{misc(mix({at(75, 80), at(70, 72)}))},
           "3 SeqLocOrder: Location: Intervals out of order in SeqLoc [(lcl|dna:76-81, 71-73)]\n"},
          {{misc(mix({at(75, 80), at(70, 72)})), circular}, ""},
          {{misc(mix({at(75, 80, "minus"), at(70, 72, "minus")}))}, ""},
          {{misc(mix({at(70, 72), at(70, 72), at(70, 72)}))},
           "3 DuplicateInterval: Duplicate exons in location\n"
           "3 DuplicateInterval: Duplicate exons in location\n"},
          {{misc(mix({at(70, 72), mix({at(75, 76), at(78, 80)})}))},
           "3 NestedSeqLocMix: Location: SeqLoc [(lcl|dna:71-73, (76-77, 79-81))] has nested "
           "SEQLOC_MIX elements\n"},
          {{misc(mix({at(70, 72), at(75, 80, "unknown")}))},
           "2 MixedStrand: Location: Mixed plus and unknown strands in SeqLoc [(lcl|dna:71-73, "
           "76-81)]\n"},
          {{misc(mix({at(70, 72), at(75, 80, "minus")}))},
           "3 MixedStrand: Location: Mixed strands in SeqLoc [(lcl|dna:71-73, c81-76)]\n"
           "3 SeqLocOrder: Location: Intervals out of order in SeqLoc [(lcl|dna:71-73, c81-76)]\n"},
          {{with_feature(key("primer_bind"), mix({at(70, 72), at(75, 80, "minus")}))}, ""},
          {{misc(mix({at(70, 72), "int { from 5 , to 8 , id kx 0 }"}))},
           "4 FeatureLocationIsKx0: Feature has 1 kx|0 location on Bioseq ?\n"
           "2 FarLocation: Feature has 'far' location - accession not packaged in record\n"},
      });
}

// Puts extreme numbers into positions and into the length. What matters is that validation comes
// to an end and reports something, not which findings these are.
TEST(Locations, SurviveNumbersThatNoSequenceHas) {
  // Two intervals with a gap between them, used for three kinds of feature, with an intron over
  // the whole stretch, so that one bad number reaches the checks of several kinds at once.
  const std::string parts = "mix { " + at(70, 72) + " ,\n" + at(75, 80) + " }";
  const std::string record = "\n" + feature(key("misc_feature"), parts) + " ,\n" +
                             feature("rna { type mRNA }", parts) + " ,\n" +
                             feature(key("intron"), at(70, 80)) + " ,\n" +
                             feature("cdregion { frame one , code { id 11 } }", parts);
  // Minus one and the two ends of the 32-bit signed range, where adding or subtracting 1 would
  // overflow.
  for (const char* number : {"-1", "2147483647", "-2147483648"}) {
    for (const char* field : {"from 70", "to 72", "from 75", "to 80", "length 90"}) {
      std::string all = kCleanRecord;
      // The new features go in front of the coding region, in the same table; the comma after them
      // joins them to it.
      all.insert(all.find("{ data cdregion"), record + " ,\n");
      // Takes the word and the blank behind it: for "from 70" strcspn gives 4, so 5 characters are
      // kept and the new number follows them.
      const std::string name(field, std::strcspn(field, " ") + 1);
      // Replaces every occurrence, so the intron's ends change together with those of the other
      // features. The search goes on one character further each time and ends when nothing more is
      // found.
      for (size_t i = 0; (i = all.find(field, i)) != all.npos; ++i) {
        all.replace(i, std::strlen(field), name + number);
      }
      EXPECT_NE(findings_after(all, {}), "") << name << number;
    }
  }
}

}  // namespace
}  // namespace quorl

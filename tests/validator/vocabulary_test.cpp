// Values that must come from lists or fit together: terms of the Gene Ontology, specimens in
// collections.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "runtime/settings/config_values.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"
#include "validator/data_files.h"

namespace quorl {
namespace {

// A feature with terms of the category "Process", each given by its fields.
std::string findings_on_terms(std::initializer_list<const char*> terms) {
  std::string all;
  for (const char* term : terms) {
    // Only the first term finds the string empty, so the separator stands between terms and never
    // before the first or after the last.
    all +=
        std::string(all.empty() ? "" : " ,\n") + "{ label id 0 , data fields {\n" + term + " } }";
  }
  // The new feature goes in front of the coding region: the text searched for is repeated at the
  // end of the replacement, so the region itself stays. The five closing braces after the terms
  // end the field list, the category, the extension's data, the extension and the feature.
  return findings_after(kCleanRecord, {{"{ data cdregion", R"({ data imp { key "misc_feature" } ,
        location int { from 70 , to 80 , strand plus , id local str "dna" } ,
        ext { type str "GeneOntology" , data { { label str "Process" , data fields {
)" + all + " } } } } } ,\n{ data cdregion"}});
}

TEST(GeneOntologyTerms, HaveANumberAndOneText) {
  // This term and the next share the number 0001 but differ in text, which is what makes them
  // inconsistent when they stand together.
  constexpr char kCell[] = R"({ label str "text string" , data str "cell" } ,
    { label str "go id" , data str "0001" } , { label str "evidence" , data str "IEA" })";
  constexpr char kWall[] = R"({ label str "text string" , data str "wall" } ,
    { label str "go id" , data str "0001" } , { label str "evidence" , data str "EXP" })";
  EXPECT_EQ(findings_on_terms({kCell}), "");
  EXPECT_EQ(findings_on_terms({kCell, kCell}),
            "1 DuplicateGeneOntologyTerm: Duplicate GO term on feature\n");
  EXPECT_EQ(findings_on_terms({kCell, kWall}),
            "2 InconsistentGeneOntologyTermAndId: Inconsistent GO terms for GO ID 0001\n");
  // Terms that differ only in case stand together as their sort leaves them.
  constexpr char kCellInCapitals[] = R"({ label str "text string" , data str "CELL" } ,
    { label str "go id" , data str "0001" } , { label str "evidence" , data str "IEA" })";
  // Capitals are overlooked when duplicates are sought, so three terms give two of them. They
  // still count as a difference of text: the shared number is reported as inconsistent, which two
  // identical terms above are not.
  EXPECT_EQ(findings_on_terms({kCell, kCellInCapitals, kCell}),
            "1 DuplicateGeneOntologyTerm: Duplicate GO term on feature\n"
            "1 DuplicateGeneOntologyTerm: Duplicate GO term on feature\n"
            "2 InconsistentGeneOntologyTermAndId: Inconsistent GO terms for GO ID 0001\n");
  constexpr char kCellOnly[] = R"({ label str "text string" , data str "cell" })";
  constexpr char kWallOnly[] = R"({ label str "text string" , data str "wall" })";
  // Reported once for each term without a number. Two such terms with different texts add nothing
  // more, as they have no number in common to disagree about.
  const std::string missing =
      "2 GeneOntologyTermMissingGOID: GO term does not have GO identifier\n";
  EXPECT_EQ(findings_on_terms({kCellOnly}), missing);
  EXPECT_EQ(findings_on_terms({kCellOnly, kWallOnly}), missing + missing);
  // The number may be an integer as well as a string, so the only finding concerns the other
  // qualifier. A known label is reported under its short name, an unknown one, as in the next
  // case, just as it was written.
  EXPECT_EQ(findings_on_terms({R"({ label str "go id" , data int 1 } ,
              { label str "lumedo id" , data str "x" })"}),
            "2 BadGeneOntologyFormat: Bad data format for GO term qualifier LMID\n");
  EXPECT_EQ(findings_on_terms({R"({ label str "go id" , data int 1 } ,
              { label str "colour" , data str "red" })"}),
            "2 BadGeneOntologyFormat: Unrecognized label on GO term qualifier field colour\n");
}

TEST(Vouchers, NameInstitutionsOfTheList) {
  // The process number keeps runs that go on at the same time out of each other's directory.
  const std::string directory = testing::TempDir() + "vouchers_test." + std::to_string(getpid());
  std::filesystem::create_directory(directory);
  // Each line holds a code, a letter for the kind of collection and a name, parted by tabs. The
  // unnamed stream closes at the end of the statement, so the file is complete before anything
  // reads it.
  std::ofstream(directory + "/institution_codes.txt")
      << "ATCC\tc\tcultures\nUAM\ts\tAlaska\nUAM:Mamm\ts\tmammals\nBANK\tb\tseeds\n"
         "XYZ<USA>\ts\tone of two\nMacb\ts\tan herbarium\nMACB\ts\tanother\n";
  // The setting must point to the new directory before the lists are dropped and read again.
  Qel_TransientSetAppParam("zorv", "zorv", "data", directory.c_str());
  ECNumberFSAFreeAll();

  struct Row {
    const char *kind, *voucher, *expected;
  };
  // An empty expectation means no finding. "Macb" and "MACB" are both listed, so each matches
  // exactly and neither is blamed for its capitals, whereas "Atcc" matches only "ATCC". "XYZ" is
  // listed only as "XYZ<USA>", hence the call for a country. A bare "12345" will do for a specimen
  // but not for a culture. "UAM:DNA" is told to be bio_material although the list has no such
  // entry, and "ABC:" is reported for its missing identifier alone, though ABC is not listed
  // either.
  const Row rows[] = {
      {"culture-collection", "ATCC:12345", ""},
      {"specimen-voucher", "UAM:Mamm:52179", ""},
      {"specimen-voucher", "personal:Smith 12", ""},
      {"specimen-voucher", "MACB:7", ""},
      {"specimen-voucher", "Macb:7", ""},
      {"specimen-voucher", "12345", ""},
      {"culture-collection", "12345",
       "3 UnstructuredVoucher: Culture_collection should be structured, but is not\n"},
      {"culture-collection", "BANK:1",
       "1 WrongVoucherType: Institution code BANK should be bio_material\n"},
      {"culture-collection", "Atcc:12345",
       "2 BadCollectionCode: Institution code Atcc exists, but correct capitalization is ATCC\n"},
      {"specimen-voucher", "XYZ:123",
       "2 BadInstitutionCode: Institution code XYZ needs to be qualified with a <COUNTRY> "
       "designation\n"},
      {"specimen-voucher", "UAM:Fern:1",
       "2 BadCollectionCode: Institution code UAM exists, but collection UAM:Fern is not in "
       "list\n"},
      {"specimen-voucher", "UAM:DNA:1", "2 WrongVoucherType: DNA should be bio_material\n"},
      {"specimen-voucher", "NONE:1",
       "2 BadInstitutionCode: Institution code NONE is not in list\n"},
      {"specimen-voucher", ":123", "2 BadInstitutionCode: Voucher is missing institution code\n"},
      {"specimen-voucher", "ABC:", "2 BadVoucherID: Voucher is missing specific identifier\n"},
  };
  for (const Row& row : rows) {
    // The replacement closes the "K-12" entry and opens a second one, whose final brace takes the
    // place of the brace that was matched.
    const std::string more = std::string(R"(subname "K-12" } , { subtype )") + row.kind +
                             " , subname \"" + row.voucher + "\" }";
    EXPECT_EQ(findings_after(kCleanRecord, {{R"(subname "K-12" })", more}}), row.expected)
        << row.voucher;
  }
  // Undone in this order so that later tests neither look in the removed directory nor keep lists
  // read from it.
  Qel_TransientSetAppParam("zorv", "zorv", nullptr, nullptr);
  ECNumberFSAFreeAll();
  std::filesystem::remove_all(directory);
}

TEST(EnzymeLists, AreComparedOnceUntilTheyAreReadAgain) {
  const std::string directory = testing::TempDir() + "enzymes_test." + std::to_string(getpid());
  std::filesystem::create_directory(directory);
  // The three lists contradict each other on purpose; validation compares them with one another as
  // well as with the record.
  std::ofstream(directory + "/ecnum_specific.txt") << "1.1.1.1\tlive\n2.2.2.2\tlive\n";
  std::ofstream(directory + "/ecnum_replaced.txt") << "1.1.1.1\t2.2.2.2\n3.3.3.3\t4.4.4.4\n";
  std::ofstream(directory + "/ecnum_deleted.txt") << "2.2.2.2\n5.5.5.5\n";
  Qel_TransientSetAppParam("zorv", "zorv", "data", directory.c_str());
  const std::string faults =
      "2 EcNumberProblem: Replaced EC number 1.1.1.1 still in live list\n"
      "2 EcNumberProblem: Replacement EC number 2.2.2.2 in deleted list\n"
      "2 EcNumberProblem: Replacement EC number 4.4.4.4 not in live list\n"
      "2 EcNumberProblem: Deleted EC number 2.2.2.2 still in live list\n";
  // Without changes the record has no findings of its own, so whatever appears comes from the
  // lists.
  const std::vector<Change> none;
  ECNumberFSAFreeAll();
  EXPECT_EQ(findings_after(kCleanRecord, none), faults);
  // The second run is silent because the comparison was already made; dropping the lists brings
  // the same four lines back.
  EXPECT_EQ(findings_after(kCleanRecord, none), "");
  ECNumberFSAFreeAll();
  // This run also uses up the report, so the cases below show only what concerns their own number.
  EXPECT_EQ(findings_after(kCleanRecord, none), faults);

  // Adds an enzyme number behind the protein's name, which the replacement repeats to keep it.
  const auto numbered = [](const char* number) {
    return std::vector<Change>{
        {"name { \"shining enzyme\" }",
         "name { \"shining enzyme\" } , ec { \"" + std::string(number) + "\" }"}};
  };
  expect_findings(
      kCleanRecord,
      {
          {numbered("1.1.1.1"), ""},
          {numbered("EC 1.1.1.1"), ""},
          {numbered("3.3.3.3"),
           "2 BadEcNumberValue: EC_number 3.3.3.3 was transferred and is no longer valid\n"},
          {numbered("5.5.5.5"), "2 BadEcNumberValue: EC_number 5.5.5.5 was deleted\n"},
          {numbered("6.6.6.6"),
           "2 BadEcNumberValue: 6.6.6.6 is not a legal value for qualifier EC_number\n"},
      });
  Qel_TransientSetAppParam("zorv", "zorv", nullptr, nullptr);
  ECNumberFSAFreeAll();
  std::filesystem::remove_all(directory);
}

}  // namespace
}  // namespace quorl

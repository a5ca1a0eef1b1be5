// What single lines of the older generator's pages say.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/features/check.h"
#include "flatfile/legacy/print_run.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/collected_posts.h"
#include "tests/flatfile/legacy/reports.h"

namespace quorl {
namespace {

struct Case {
  std::string old_text, new_text;  // a change of the record
  std::vector<std::string> with;   // what its page then has ...
  std::vector<std::string> without = {};
  uint8_t format = FMT_NUCLEOTIDE;
};

// Each case starts afresh from the cat record with one text replaced, so no change carries over to
// the next. Texts are searched for as plain substrings: one that spans a line break also fixes
// which line follows.
void check(const std::vector<Case>& cases) {
  for (const Case& one : cases) {
    const CollectedPosts posts;
    const std::string page = report(cat_record_with(one.old_text, one.new_text), one.format);
    for (const std::string& text : one.with) {
      EXPECT_NE(page.find(text), std::string::npos) << text << "\n" << one.new_text << "\n" << page;
    }
    for (const std::string& text : one.without) {
      EXPECT_EQ(page.find(text), std::string::npos) << text << "\n" << page;
    }
  }
}

const std::string kOwnId = "id mardeck { accession \"AB123456\" , version 2 }";
// An interval of the nucleotides, counted from 0 with both ends included, and without a strand.
// Pages count from 1, so at(50, 55) is printed as 51..56.
std::string at(int from, int to) {
  return "location int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , " +
         kOwnId + " }";
}
// One more feature of the nucleotides.
const std::string kFirstFeature = "{ data gene { locus \"catA\"";
// Replaces the opening of the gene by a new feature followed by that same opening, so the gene
// stays whole and the new feature stands before it. The argument holds all that follows the word
// data, the location too, but not the closing brace, which is added here.
std::string with_feature(const std::string& feature) {
  return "{ data " + feature + " } , " + kFirstFeature;
}
// One more descriptor.
const std::string kComment = "comment \"Grown in the dark.\"";
// Works like with_feature(): the comment that is replaced comes back behind the new descriptor.
std::string with_descriptor(const std::string& descriptor) { return kComment + " , " + descriptor; }

// The start of the coding region up to the comma behind its data. Cases cut it off
// kWholeCodingRegion by its length to put other data there, so the longer text has to begin with
// it.
const std::string kCodingRegion = "{ frame one , code { id 2 } } ,";
// Reaches to the end of the location but not to the brace that closes the feature, so further
// fields can be added behind it. It is text to be found in the record, so its line break and
// blanks belong to it. The location from 2 to 13 is printed as 3..14.
const std::string kWholeCodingRegion = kCodingRegion +
                                       " product whole mardeck { accession \"BAA00001\" , version "
                                       "1 } ,\n      location int { from 2 , "
                                       "to 13 , strand plus , " +
                                       kOwnId + " }";
const std::string kProteinFeature = "{ data prot { name { \"purr protein\" }";

// Asks twice for the division of the nucleotide sequence, with the last argument true and then
// false. The two ways differ where several descriptors apply: with a second molinfo of tech est
// the first still gives MAM and the second EST; with added sources of ROD and PRI the first gives
// ROD and the second PRI.
TEST(OlderFlatFile, KnowsTheDivisionOfASequence) {
  const struct {
    const char *old_text, *new_text, *by_index, *by_all, *message;
  } rows[] = {
      {"", "", "MAM", "MAM", ""},
      {"molinfo { biomol genomic }", "molinfo { biomol genomic , tech sts }", "STS", "STS", ""},
      {"update-date std", "molinfo { biomol genomic , tech est } , update-date std", "MAM", "EST",
       ""},
      {"Seq-entry ::= set { class nuc-prot ,\n  descr {",
       "Seq-entry ::= set { class nuc-prot ,\n  descr { mardeck { div \"ROD\" } ,", "MAM", "MAM",
       ""},
      {"title \"Felis catus genes\" ,",
       "title \"Felis catus genes\" , source { org { taxname \"Mus\" , orgname { name virus \"x\" "
       ", "
       "div \"ROD\" } } } ,",
       "ROD", "ROD", "Different Taxonomy divisions in one entry: ROD|MAM"},
      {"title \"Felis catus genes\" ,",
       "source { org { taxname \"Mus\" , orgname { name virus \"x\" , div \"ROD\" } } } , "
       "source { org { taxname \"Pan\" , orgname { name virus \"x\" , div \"PRI\" } } } ,",
       "ROD", "PRI", "Different Taxonomy divisions in one entry: PRI|ROD"},
  };
  for (const auto& row : rows) {
    const OwnedEntry record = read_record(cat_record_with(row.old_text, row.new_text));
    Bioseq* sequence = FindNucBioseq(record.get());
    EXPECT_EQ(BioseqGetVQDivCodeEx(sequence, true, true).code, row.by_index) << row.new_text;
    // Made after the first call, so that what it holds comes from the second one.
    const CollectedPosts posts;
    const VQDivision division = BioseqGetVQDivCodeEx(sequence, true, false);
    EXPECT_EQ(division.code, row.by_all) << row.new_text;
    EXPECT_EQ(division.is_disputed, *row.message != 0);
    EXPECT_NE(posts.lines().find(row.message), std::string::npos) << posts.lines();
  }
}

// Several lines in one text fix their order and that nothing stands between them: a repeat_region
// followed at once by its note has no /gene, though the gene big at 1..46 encloses it. The coding
// region lies in both genes and takes the shorter one, catA at 3..14.
TEST(OlderFlatFile, GivesFeaturesTheirGenesAndQualifiers) {
  // A database match in the form of a feature extension, beginning with a comma to go behind a
  // location. On a coding region it gives a note with P12345; on a misc_feature no Swiss-Prot text
  // may appear.
  const std::string match =
      " , ext { class \"VQ-Select\" , type str \"SPmatch\" , data { { label id 2 , data str "
      "\"P12345\" } , { label id 3 , data int 1 } } }";
  const std::string twin = "imp { key \"misc_feature\" } , comment \"twin\" , " + at(50, 55);
  // Positions on the protein are carried to the nucleotides by three bases a residue: residues 1
  // to 2, counted from 0, of a coding region that begins at base 2 cover 2 + 3*1 = 5 to 2 + 3*3 -
  // 1 = 10, printed as 6..11. A code break from 2 to 4 is printed as pos:3..5, and an anticodon
  // from 50 to 52 as pos:51..53. The bounds of a percentage are cut to whole numbers, so 48.5 and
  // 51.5 become (48.51).
  check({
      // The closest gene around a feature counts, and repeats have none.
      {kFirstFeature,
       with_feature("gene { locus \"big\" } , " + at(0, 45)),
       {"     CDS             3..14\n                     /gene=\"catA\"\n",
        "     repeat_region   complement(join(20..25,30..40))\n                     /note="}},
      // Copies of an imported feature mean nothing.
      {kFirstFeature,
       with_feature(twin + " } , { data " + twin),
       {"     misc_feature    51..56\n                     /note=\"twin\"\nBASE COUNT"}},
      {kCodingRegion,
       kCodingRegion + " except TRUE ,",
       {"/exception=\"No explanation supplied\"\n"}},
      // Some exceptions are remarks only.
      {kWholeCodingRegion,
       kCodingRegion + " except TRUE ," + kWholeCodingRegion.substr(kCodingRegion.size()) +
           " , except-text \"ribosomal slippage\"",
       {"/note=\"ribosomal slippage\"\n"},
       {"/exception"}},
      {kCodingRegion, "{ frame two , code { id 1 } } ,", {"/codon_start=2\n"}, {"/transl_table"}},
      // Only coding regions match entries of the protein database.
      {kWholeCodingRegion,
       kWholeCodingRegion + match,
       {"/note=\"Identical to Swiss-Prot Accession Number P12345\"\n"}},
      {kFirstFeature,
       with_feature("imp { key \"misc_feature\" } , comment \"x\" , " + at(50, 55) + match),
       {"/note=\"x\"\n"},
       {"Swiss-Prot"}},
      // A qualifier tells the genetic code only when the coding region doesn't.
      {kWholeCodingRegion,
       kWholeCodingRegion + " , qual { { qual \"transl_table\" , val \"4\" } }",
       {"/transl_table=2\n"},
       {"/transl_table=4"}},
      {kWholeCodingRegion,
       "{ frame one } ," + kWholeCodingRegion.substr(kCodingRegion.size()) +
           " , qual { { qual \"transl_table\" , val \"4\" } }",
       {"/transl_table=4\n"}},
      {kCodingRegion,
       "{ frame one , code-break { { loc int { from 2 , to 4 , " + kOwnId +
           " } , aa zorveaa 85 } } } ,",
       {"/transl_except=(pos:3..5,aa:Sec)\n", "/note=\"selenocysteine\"\n"}},
      // A piece of the protein lies on the nucleotides, too.
      {kProteinFeature,
       "{ data prot { name { \"purr\" } , processed mature } , location int { from 1 , to 2 , id "
       "mardeck { accession \"BAA00001\" , version 1 } } } , " +
           kProteinFeature,
       {"     mat_peptide     6..11\n                     /gene=\"catA\"\n",
        "/product=\"purr\"\n"}},
      // It may name another gene than the one around it.
      {kProteinFeature,
       "{ data prot { name { \"purr\" } , processed mature } , location int { from 1 , to 2 , id "
       "mardeck { accession \"BAA00001\" , version 1 } } , xref { { data gene { locus \"purX\" } } "
       "} } , " +
           kProteinFeature,
       {"     mat_peptide     6..11\n                     /gene=\"purX\"\n"}},
      {kFirstFeature,
       with_feature(
           "rna { type tRNA , ext tRNA { aa zorveaa 70 , anticodon int { from 50 , to 52 , " +
           kOwnId + " } } } , " + at(45, 60)),
       {"     tRNA            46..61\n", "/product=\"tRNA-Phe\"\n",
        "/anticodon=(pos:51..53,aa:Phe)\n"}},
      // An anticodon of one stretch lies there whatever its strand.
      {kFirstFeature,
       with_feature(
           "rna { type tRNA , ext tRNA { aa zorveaa 70 , anticodon int { from 50 , to 52 , strand "
           "minus , " +
           kOwnId + " } } } , " + at(45, 60)),
       {"/anticodon=(pos:51..53,aa:Phe)\n"}},
      // The name is the product; another one becomes a note.
      {kFirstFeature,
       with_feature("rna { type rRNA , ext name \"16S\" } , " + at(45, 60) +
                    " , qual { { qual \"product\" , val \"small subunit\" } }"),
       {"/note=\"small subunit\"\n                     /product=\"16S\"\n"}},
      {kFirstFeature,
       with_feature("rna { type premsg , ext tRNA { aa zorveaa 70 } } , " + at(45, 60)),
       {"     precursor_RNA   46..61\n                     /product=\"tRNA-Phe\"\n"}},
      // Numbers of proteins share a name, but not those of genes.
      {kFirstFeature,
       with_feature("gene { locus \"x\" , db { { db \"PIDe\" , tag id 12 } } } , " + at(45, 60)),
       {"/db_xref=\"PIDe:12\"\n"}},
      {kWholeCodingRegion,
       kWholeCodingRegion + " , dbxref { { db \"PIDe\" , tag id 12 } }",
       {"/db_xref=\"PID:e12\"\n"}},
      // What points to another record tells so; the archives' are secondary accessions.
      {kFirstFeature,
       with_feature("seq whole local str \"other\" , " + at(0, 69)),
       {"     misc_feature    1..70\n                     /note=\"Cross-reference: lcl|other\"\n"}},
      {kFirstFeature,
       with_feature("seq whole embl { accession \"X12345\" } , " + at(0, 69)),
       {"ACCESSION   AB123456 X12345\n"},
       {"Cross-reference"}},
      // A quote would open a text that never ends.
      {kFirstFeature,
       with_feature("imp { key \"misc_feature\" } , " + at(50, 55) +
                    " , qual { { qual \"label\" , val \"x\"\"y\" } }"),
       {"/label=x'y\n"}},
      // A codon has its own.
      {kFirstFeature,
       with_feature(
           "imp { key \"CDS\" } , " + at(50, 55) +
           " , qual { { qual \"codon\" , val \"(seq:\"\"cug\"\",aa:Ser)\" } } , pseudo TRUE"),
       {"/codon=(seq:\"cug\",aa:Ser)\n"}},
      {kWholeCodingRegion,
       kCodingRegion + " except TRUE ," + kWholeCodingRegion.substr(kCodingRegion.size()) +
           " , pseudo TRUE , except-text \"odd\"",
       {"/pseudo\n                     /exception=\"odd\"\n"}},
      // Evidence keeps its place among the qualifiers.
      {kFirstFeature,
       with_feature("imp { key \"misc_feature\" } , " + at(50, 55) +
                    " , qual { { qual \"evidence\" , val \"\" } , { qual \"phenotype\" , val "
                    "\"fat\" } } , exp-ev experimental"),
       {"/evidence=experimental\n                     /phenotype=\"fat\"\n"}},
      // What a work says of a protein.
      {"descr { molinfo { biomol peptide , tech concept-trans } }",
       "descr { molinfo { biomol peptide , tech concept-trans } , pub { pub { lmid 5 } , fig "
       "\"Fig. 1\" , comment \"a tom\" } }",
       {"/note=\"This sequence comes from a tom\"\n"}},
      // Three percent around base 50: from 48.5 to 51.5.
      {kFirstFeature,
       with_feature(
           "imp { key \"misc_feature\" } , comment \"x\" , location int { from 49 , to 54 , " +
           kOwnId + " , fuzz-from pct 30 }"),
       {"     misc_feature    (48.51)..55\n"}},
      // A protein is one, whether or not its descriptors say so.
      {"descr { molinfo { biomol peptide , tech concept-trans } } ,",
       "",
       {"ID   BAA00001         standard; AA; MAM; 3 RS.\n"},
       {},
       FMT_EMBL_PROTEIN},
  });
}

// On a protein's page the coding region has a qualifier /coded_by with its place on the
// nucleotides, 3..14 of AB123456.2, and no /protein_id.
TEST(OlderFlatFile, ShowsProteinsByTheirOwnData) {
  const std::string table = "molinfo { biomol peptide , tech concept-trans }";
  // The imported feature lies at 1 to 2, which would give 2..3, but its own text (1.2)..3 is
  // printed instead. In the last case the source's modifier has subtype 0 and is no strain any
  // more: its name goes into the note, in front of the host.
  check({
      {table,
       table,
       {"/coded_by=\"AB123456.2:3..14\"\n"},
       {"/protein_id", "/partial"},
       FMT_PROTEIN},
      {table, table + " , modif { partial }", {"/partial\n"}, {}, FMT_PROTEIN},
      // Imported features keep the text of their location.
      {kProteinFeature,
       "{ data imp { key \"misc_feature\" , loc \"(1.2)..3\" } , location int { from 1 , to 2 , id "
       "kx 78 } } , " +
           kProteinFeature,
       {"     misc_feature    (1.2)..3\n"},
       {},
       FMT_PROTEIN},
      {"mod { { subtype strain , subname \"Tom\" }",
       "mod { { subtype 0 , subname \"Old Tom\" }",
       {"/note=\"Old Tom; specific_host: none\"\n"}},
  });
}

// Ends with the brace that closes the whole publication. Cases take off the last two characters, a
// blank and that brace, add a comment and close it again.
const std::string kPub =
    "date std { year 2001 , month 3 } , volume \"7\" , pages \"123-45\" } } } } }";

TEST(OlderFlatFile, TellsWhichPartsAReferenceIsAbout) {
  const std::string other =
      "pub { pub { gen { cit \"Unpublished\" , authors { names str { \"Fox A.\" , \"et al.\" } } , "
      "title \"Parts\" } } }";
  // Two intervals from 9 to 19 and from 29 to 39 give bases 10 to 20; 30 to 40, while a single
  // point leaves the line without bases. The remark "full automatic" isn't printed, "Seen twice"
  // is. The last feature cites the article of the record's own publication, so it points to
  // reference 1.
  check({
      {kPub, kPub.substr(0, kPub.size() - 2) + " , comment \"full automatic\" }", {}, {"REMARK"}},
      {kPub,
       kPub.substr(0, kPub.size() - 2) + " , comment \"Seen twice\" }",
       {"  REMARK    Seen twice\n"}},
      {kFirstFeature,
       with_feature(other + " , location mix { int { from 9 , to 19 , " + kOwnId +
                    " } , int { from 29 , to 39 , " + kOwnId + " } }"),
       {"REFERENCE   2  (bases 10 to 20; 30 to 40)\n  AUTHORS   Fox A. et al.\n  TITLE     Parts\n"
        "  JOURNAL   Unpublished\n"}},
      {kFirstFeature,
       with_feature(other + " , location pnt { point 9 , " + kOwnId + " }"),
       {"REFERENCE   2\n  AUTHORS   Fox A. et al.\n"}},
      {kFirstFeature,
       with_feature(
           "imp { key \"misc_feature\" } , comment \"cites\" , " + at(50, 55) +
           " , cit pub { article { title { name \"On cats\" } , authors { names std { { name "
           "name { last \"Smith\" , initials \"J.R.\" } } } } , from journal { title { iso-jta "
           "\"J. Cats\" } , imp { date std { year 2001 , month 3 } , volume \"7\" , pages "
           "\"123-45\" } } } }"),
       {"/citation=[1]\n"}},
  });
}

TEST(OlderFlatFile, FindsTheWorkThatAFeatureCitesWithoutItsNumber) {
  const std::string work = cat_record_with("", "");
  // Cuts the article with its closing brace out of the unchanged record: the text that marks the
  // end starts with the two braces that close what is around it.
  const size_t start = work.find("article {"), end = work.find(" } } ,\n    update-date");
  const std::string article = work.substr(start, end - start);
  std::string record = cat_record_with(
      kFirstFeature, with_feature("imp { key \"misc_feature\" } , comment \"cites\" , " +
                                  at(50, 55) + " , cit pub { " + article + " }"));
  // find() gives the first article, which is the publication in the descriptors, as they stand
  // before the features. So the publication gets the number and the citation stays without, and
  // the two have to be matched by their content.
  record.insert(record.find("article {"), "lmid 5 , ");
  const std::string page = report(record, FMT_NUCLEOTIDE);
  EXPECT_NE(page.find("/note=\"cites\"\n                     /citation=[1]\n"), std::string::npos)
      << page;
}

TEST(OlderFlatFile, TellsWhereAWorkWasPublished) {
  const std::string journal =
      "from journal { title { iso-jta \"J. Cats\" } ,\n"
      "        imp { date std { year 2001 , month 3 } , volume \"7\" , pages \"123-45\" } } } } }";
  // The journal up to its date. When a case adds the pages but no volume, the line reads J. Cats,
  // 123-145 (2001), with the last page filled up from 45 to 145.
  const std::string article = journal.substr(0, journal.find("volume"));
  const std::string first_pub = "pub { pub { article {";
  // Writes a complete publication and then opens the record's own one again, whose start it has
  // replaced.
  const auto another = [&](const std::string& citation) {
    return "pub { pub { " + citation + " } } , " + first_pub;
  };
  const std::string authors = "authors { names str { \"Fox A.\" } } ";
  // A thesis with the school as its publisher. Cat School is printed behind the year, while Oslo
  // is left out.
  const auto thesis = [&](const std::string& school) {
    return another("man { cit { title { name \"Cats\" } , " + authors +
                   ", imp { date str \"1999\" , pub str \"" + school + "\" } } , type thesis }");
  };
  check({
      {journal, article + "pages \"123-45\" } } } } }", {"  JOURNAL   J. Cats, 123-145 (2001)\n"}},
      {first_pub,
       another("gen { cit \"Journal=\"\"Paws\"\" Title=\"\"One cat = two eyes\"\"\" , " + authors +
               "}"),
       {"  TITLE     One cat = two eyes\n  JOURNAL   Paws\n"}},
      {journal,
       "from book { title { name \"Paws\" } , authors { names std { { name name { last \"Fox\" , "
       "initials \"A.\" } } , { name name { last \"Owl\" , initials \"B.\" } } } } , imp { date "
       "str "
       "\"1999\" } } } } }",
       {"RL   (in) Fox A. and Owl B. (Eds.);\nRL   PAWS;\nRL   (1999).\n"},
       {},
       FMT_EMBL},
      {first_pub, thesis("Oslo"), {"  JOURNAL   Thesis (1999)\n"}},
      {first_pub, thesis("Cat School"), {"  JOURNAL   Thesis (1999) Cat School\n"}},
      {first_pub,
       another("patent { title \"Cats\" , authors { names str { \"Fox A.\" } , affil std { affil "
               "\"Purr "
               "Ltd\" , city \"Oslo\" , country \"Norway\" , street \"1 Main St\" } } , country "
               "\"EP\" , "
               "doc-type \"A\" , number \"5\" , date-issue str \"Not given\" }"),
       {"  JOURNAL   Patent: EP 5-A ;\n            Purr Ltd;\n            1 Main St;\n            "
        "Oslo;\n            Norway;\n"}},
      {first_pub,
       another("sub { " + authors + ", date std { year 2000 , month 2 , day 3 } , descr \"a~b\" }"),
       {"  REMARK    a~b\n"}},
      {first_pub,
       another("sub { " + authors + ", date std { year 0 , month 2 } }"),
       {"  JOURNAL   Submitted (\?\?-FEB-\?\?\?\?)\n"}},
  });
}

// A publication in the feature table becomes a reference of its own, except in a partial report;
// the one among the descriptors stays in both modes.
TEST(OlderFlatFile, LeavesReferencesOfFeaturesOutOfPartialReports) {
  const std::string record = cat_record_with(
      kFirstFeature, with_feature("pub { pub { gen { cit \"Unpublished\" , authors { names str { "
                                  "\"Fox A.\" } } , title \"Parts\" } } } , " +
                                  at(9, 19)));
  for (const uint8_t mode : {MODE_STRICT, MODE_PARTIAL_REPORT}) {
    const std::string page = report(record, FMT_NUCLEOTIDE, mode);
    EXPECT_NE(page.find("REFERENCE   1  (bases 1 to "), std::string::npos) << page;
    EXPECT_EQ(page.find("REFERENCE   2  (bases 10 to 20)") == std::string::npos,
              mode == MODE_PARTIAL_REPORT)
        << page;
  }
}

TEST(OlderFlatFile, TellsWhichCitationsItCannotPrint) {
  const CollectedPosts posts;
  // The page is dropped, since only the posts count here. A book with a meeting makes a
  // publication of the kind that the message calls type 8.
  report(
      cat_record_with(kFirstFeature,
                      with_feature("pub { pub { proc { book { title { name \"Cats\" } , authors { "
                                   "names str { \"Fox A.\" } } , imp { date str \"2001\" } } , "
                                   "meet { number \"1\" , date str \"2001\" } } } } , " +
                                   at(9, 19))),
      FMT_NUCLEOTIDE);
  EXPECT_TRUE(CollectedPosts::lines().starts_with("FlatRefBest: Unimplemented pub type = 8\n|||\n"))
      << CollectedPosts::lines();
}

// Where two mol-types replace the molinfo, the first one, mRNA, is printed. A mol-type beside a
// molinfo does not count: the added tRNA leaves the molecule DNA.
TEST(OlderFlatFile, ReadsTheHeaderFromWhereItIsTold) {
  const std::string molecule = "molinfo { biomol genomic }";
  // Both identifiers, so that a case can replace the accession and keep the number 77. The page
  // has to show the new accession and not the number.
  const std::string id = "id { mardeck { accession \"AB123456\" , version 2 } , kx 77 }";
  check({
      // Older records tell the molecule on the sequence; the first one counts.
      {molecule, "mol-type mRNA , mol-type tRNA", {" mRNA    linear "}},
      {"update-date std", "mol-type tRNA , update-date std", {" DNA     linear "}},
      // An accession of the newer kinds is no reason to print a number in its place.
      {id, "id { other { accession \"NM_0012345678\" } , kx 77 }", {"ACCESSION   NM_0012345678\n"}},
      // Names without letters are none.
      {"common \"cat\" ,", "common \" \" ,", {"SOURCE      Felis catus.\n"}},
      {"common \"cat\" ,", "common \"\" ,", {"OS   Felis catus\n"}, {}, FMT_EMBL},
      {kComment,
       with_descriptor("region \"\" , maploc { db \"\" , tag str \"\" }"),
       {},
       {"Region", "Map location"}},
      // The lineage is that of the organism above it.
      {"title \"Felis catus genes\" ,",
       "source { org { taxname \"Mus\" , orgname { name virus \"x\" , lineage \"Rodentia\" } } } ,",
       {"OS   Felis catus (cat)\nOC   Eukaryota; Metazoa.\nXX\nOS   Mus\n"},
       {},
       FMT_EMBL},
  });
}

TEST(OlderFlatFile, NamesTheDatabaseNumbersOfAPharlitEntry) {
  const std::string article = "pub { pub { article {", end = "pages \"123-45\" } } } } }";
  // Opens one brace more than the text it replaces, as the article now lies in a cit inside the
  // pharlit entry.
  std::string record =
      cat_record_with(article, "pub { pub { pharlit { uid 12 , em std { year 2001 } , cit {");
  // Three braces close imp, journal and cit; lmid 34 then stands in the pharlit entry, beside its
  // uid 12, and three more close the rest. The text replaced has five braces and this one six, to
  // match the one opened above.
  record.replace(record.find(end), end.size(), "pages \"123-45\" } } } , lmid 34 } } }");
  EXPECT_NE(report(record, FMT_NUCLEOTIDE).find("  PHARLIT   12\n   LUMEDO   34\n"),
            std::string::npos)
      << report(record, FMT_NUCLEOTIDE);
}

TEST(OlderFlatFile, CommentsOnTheHistoryAndStateOfARecord) {
  const std::string ids = "kx 77 }";
  // Two descriptors added together come out as two lines of the comment. The tracking data hold
  // one group of fields for each accession; X1 and X2 are gathered from them in order into one
  // sentence.
  check({
      {ids, "kx 77 , general { db \"GSDB\" , tag id 12 } }", {"COMMENT     GSDB:S:12.\n"}},
      {kComment,
       with_descriptor("maploc { db \"GDB\" , tag id 7 } , region \"tail\""),
       {"            Map location: (Database GDB; id # 7).\n            Region: tail.\n"}},
      {kComment,
       with_descriptor(
           "user { type str \"PellorinTracking\" , data { { label str \"Status\" , data "
           "str \"Reviewed\" } , { label str \"Assembly\" , data fields { { label id 0 , "
           "data fields { { label str \"accession\" , data str \"X1\" } } } , { label id 0 "
           ", data fields { { label str \"accession\" , data str \"X2\" } } } } } } }"),
       {"COMMENT     REVIEWED TOVLITH: This record has been curated by ZORV staff. The\n"
        "            reference sequence was derived from X1, X2.\n"}},
  });
}

TEST(OlderFlatFile, CountsTheContigsOfADraft) {
  std::string record =
      cat_record_with("molinfo { biomol genomic }", "molinfo { biomol genomic , tech htgs-1 }");
  // The end is searched for from the start on, so that it is the close of this sequence's inst and
  // not an earlier brace. What lies between is replaced, the length staying 70.
  const size_t start = record.find("repr raw"), end = record.find("} ,\n      annot", start);
  // Of three pieces two are gaps, so that one contig is left.
  record.replace(start, end - start,
                 "repr delta , mol dna , length 70 , ext delta { literal { length 20 } , "
                 "literal { length 30 , seq-data iupacna \"ACGTACGTACGTACGTACGTACGTACGTAC\" } , "
                 "literal { length 20 } } ");
  const std::string page = report(record, FMT_NUCLEOTIDE);
  EXPECT_NE(page.find("            * consists of 1 contigs. The true order of the pieces\n"),
            std::string::npos)
      << page;
  // The gap before the contig takes bases 1 to 20, so its 30 bases are 21 to 50, and the last gap
  // fills up to 70.
  EXPECT_NE(page.find("            *       21       50: contig of 30 bp in length\n"),
            std::string::npos);
}

TEST(OlderFlatFile, QuotesTheBlockOfAProteinDatabase) {
  // The argument goes between the class and the creation date; it has to be empty or end with a
  // comma, or the record can't be parsed.
  const auto page = [](const std::string& references) {
    return report(R"asn(Seq-entry ::= seq {
    id { swissprot { name "CAT_FELCA" , accession "P12345" } } ,
    descr { title "Cat protein" , sp { class standard , )asn" +
                      references + R"asn( created std { year 1990 , month 2 , day 3 } } } ,
    inst { repr raw , mol aa , length 3 , seq-data iupacaa "MKL" } })asn",
                  FMT_PROTEIN);
  };
  const std::string block = R"(DBSOURCE    UniProtKB: locus CAT_FELCA, accession P12345;
            class: standard.
            created: Feb 3, 1990.
)";
  EXPECT_NE(page("").find(block + "KEYWORDS"), std::string::npos) << page("");
  // The local identifier prints no text but keeps its place, hence the empty spot between the
  // commas. References to other databases than those of sequences get a line of their own.
  const std::string with_references = page(
      "seqref { embl { accession \"X1\" } , local id 1 , kx 5 } , dbref { { db \"MIM\" , tag id 6 "
      "} } ,");
  EXPECT_NE(with_references.find(block + R"(            xrefs: embl accession X1, , kx: 5
            xrefs (non-sequence databases): MIM 6
)"),
            std::string::npos)
      << with_references;
}

TEST(OlderFlatFile, JoinsSeveralBlocksOfAProteinDatabase) {
  const auto page = [](const std::string& id, const std::string& blocks) {
    return report("Seq-entry ::= seq { id { " + id + " } , descr { title \"Cat protein\"" + blocks +
                      " } , inst { repr raw , mol aa , length 3 , seq-data iupacaa \"MKL\" } }",
                  FMT_PROTEIN, MODE_ALL_ENTRIES);
  };
  // The first block goes under the locus; the second is set off by a line NewPIRblock. The date is
  // given in the second block, and its line stands there too.
  EXPECT_NE(
      page("pir { name \"CAT\" }", " , pir { host \"cat\" } , pir { host \"dog\" , date \"1990\" }")
          .find("DBSOURCE    UniProtKB: locus CAT;\n            host:cat;\n            "
                "NewPIRblock:\n            host:dog;\n            PIR dates: 1990.\n"),
      std::string::npos);
  // A protein that nothing here codes for, and whose own identifier isn't printed.
  EXPECT_NE(page("general { db \"PIDe\" , tag id 5 }", "").find("DBSOURCE    UNKNOWN\n"),
            std::string::npos);
}

TEST(OlderFlatFile, CanNameEntriesByTheirKxNumbers) {
  // Gives accession, locus and division of the first entry. The argument replaces the end of the
  // identifiers, with the kx number or without it.
  const auto names = [](const std::string& id) {
    const CollectedPosts posts;
    const OwnedEntry entry = read_record(cat_record_with("version 2 } , kx 77 }", id));
    Awp run(*Doz2azJobCreate(entry.get(), nullptr, nullptr, nullptr, FMT_NUCLEOTIDE, MODE_STRICT));
    // Fills run.entries; UseKXforLocus() changes the names in there, so it has to come second.
    SeqToAwp(run);
    UseKXforLocus(run);
    const VQEntry& first = *run.entries.at(0);
    return first.accession + "|" + first.locus + "|" + first.division;
  };
  // The number stands in both places, in the locus padded with blanks. Without a number, as below,
  // both are blanks and don't fall back on the record's accession.
  EXPECT_EQ(names("version 2 } , kx 77 }"), "77|77        |MAM");
  EXPECT_EQ(names("version 2 } }"), "          |          |MAM");
}

TEST(OlderFlatFile, TellsWhichFeaturesCanBePrinted) {
  const auto is_legal = [](const std::string& data, const std::string& more = "") {
    const CollectedPosts posts;
    const OwnedEntry entry =
        read_record(cat_record_with(kFirstFeature, with_feature(data + " , " + at(50, 55) + more)));
    const auto job =
        Doz2azJobCreate(entry.get(), nullptr, nullptr, nullptr, FMT_NUCLEOTIDE, MODE_STRICT);
    Awp run(*job);
    SeqToAwp(run);
    // The tested feature was put before the gene, so the first one of the table is the one to
    // check.
    const SeqAnnot* table = run.entries.at(0)->sequence->annot;
    return CheckNAFeat(run, *run.entries[0], *static_cast<const SeqFeat*>(table->data));
  };
  EXPECT_TRUE(is_legal("gene { locus \"x\" }"));
  EXPECT_TRUE(is_legal("imp { key \"misc_feature\" } , comment \"here\""));
  EXPECT_FALSE(is_legal("imp { key \"misc_feature\" }"));  // it says nothing
  EXPECT_FALSE(is_legal("imp { key \"no_such_key\" } , comment \"here\""));
  // What doesn't belong there can go, if enough is left.
  const std::string other = "{ qual \"codon_start\" , val \"1\" }";
  // Without codon_start nothing is left here, and a modified_base without a mod_base isn't
  // printed; the next feature has one and stays.
  EXPECT_FALSE(is_legal("imp { key \"modified_base\" }", " , qual { " + other + " }"));
  EXPECT_TRUE(is_legal("imp { key \"modified_base\" }",
                       " , qual { { qual \"mod_base\" , val \"m5c\" } , " + other + " }"));
  EXPECT_FALSE(is_legal("rna { type unknown }"));
}

}  // namespace
}  // namespace quorl

// What meets on a page from several places: features of components and of proteins, genes that
// others name, values that decide for their neighbours.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>

#include "objects/exchange/flat_record.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objmgr/bioseq_index.h"
#include "runtime/settings/config_values.h"
#include "seqaccess/ids/accession_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {
namespace {

// Reads records from text, prints them with the options made here and looks for pieces of the
// page. The texts are written out in full or made from the common cat record by replacing a piece
// of it. Records count positions from 0 and pages from 1, so most expected numbers are one higher
// than those in the text, after any shift or turn. Sequences are found by id among the records
// that are loaded, so each record has to live until its page is printed. The last test also
// changes settings of the program and resets them at its end.
FFOptions in(int32_t format, int32_t mode = FLATMODE_TOOL, int32_t style = FLATSTYLE_NORMAL) {
  FFOptions options;
  options.format = format;
  options.mode = mode;
  options.style = style;
  return options;
}

// The lines of a page from the first feature on, without the blanks in front.
std::string features_of(const std::string& page) {
  // The heading with its line end is 20 characters long, so the text starts with the line of the
  // first feature.
  std::string text = page.substr(page.find("Location/Qualifiers\n") + 20);
  // Either word may be missing from a page: npos is the greatest size_t, so min takes the one that
  // is there. With neither, resize throws.
  text.resize(std::min(text.find("ORIGIN"), text.find("BASE COUNT")));
  // The search goes on from the same place after each erased blank, so a run of any length shrinks
  // to a single one. That is why the expected lines begin with one blank and have one between key
  // and location.
  for (size_t at = 0; (at = text.find("  ", at)) != std::string::npos;) text.erase(at, 1);
  return text;
}

std::string with_feature(const std::string& feature) {
  // The text that is replaced comes back at the end, which keeps the list of features well formed.
  // The new feature may itself be several, joined by " , ".
  return cat_record_with("{ data gene {", feature + " , { data gene {");
}

TEST(FlatFilePlaces, FeaturesOfFarComponentsStandAmongThoseOfTheirRecord) {
  // Nothing names this variable again, but it has to stay: the second record holds only the id of
  // this sequence, and its bases and features come from here.
  const OwnedEntry component = read_record(
      "Seq-entry ::= seq { id { mardeck { accession \"AC000001\" , version 1 } } ,"
      " inst { repr raw , mol dna , length 12 , seq-data iupacna \"ACGTACGTACGT\" } ,"
      " annot { { data ftable {"
      " { data gene { locus \"far\" } , location int { from 0 , to 7 , strand plus ,"
      " id mardeck { accession \"AC000001\" , version 1 } } } ,"
      " { data imp { key \"exon\" } , location int { from 4 , to 6 , strand plus ,"
      " id mardeck { accession \"AC000001\" , version 1 } } } } } } }");
  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { mardeck { accession \"AC000002\" , version 1 } } ,"
      " inst { repr delta , mol dna , length 14 , ext delta {"
      " literal { length 4 , seq-data iupacna \"ACGT\" } ,"
      " loc int { from 2 , to 11 , strand minus ,"
      " id mardeck { accession \"AC000001\" , version 1 } } } } }");
  FFOptions options = in(FLAT_MARDECK, FLATMODE_TOOL, FLATSTYLE_MASTER);
  options.flags = FLAT_CONTIG_FEATURES;
  const std::string features = features_of(printed(record.get(), options));
  // The component's bases 2 to 11 lie backwards behind four literal ones, so its position p
  // becomes 4 + 11 - p. The gene's end 7 becomes 8, printed as 9. Its start 0 lies outside the
  // piece, so the gene stops at the last base, 14, with the sign for a cut end. The exon 4 to 6
  // becomes 9 to 11, printed as 10..12.
  EXPECT_NE(features.find(" gene complement(9..>14)\n /gene=\"far\"\n"), features.npos) << features;
  EXPECT_NE(features.find(" exon complement(10..12)\n /gene=\"far\"\n"), features.npos) << features;

  // The other way round, what was complement isn't, and only what is cut off is missing.
  const Owned<SeqLoc, SeqLocFree> turned(
      SeqLocIntNew(9, 13, STRAND_MINUS, record_of<Bioseq>(record.get())->id));
  const std::string stretch = features_of(printed(record.get(), options, turned.get()));
  // Position q of the whole is now 13 - q, so the exon's 9 to 11 become 2 to 4, printed as 3..5.
  // The gene reaches from 8 to 13 and beyond the component's piece, so the stretch 9 to 13 cuts it
  // at both ends.
  EXPECT_NE(stretch.find(" exon 3..5\n"), stretch.npos) << stretch;
  EXPECT_NE(stretch.find(" gene <1..>5\n /gene=\"far\"\n"), stretch.npos) << stretch;
}

TEST(FlatFilePlaces, SitesOfTheProteinsOfFarComponentsAreShown) {
  // The site is put on the protein, at its second residue, and not on the bases, so the page has
  // to go from the far component to its protein and back through the coding region.
  const OwnedEntry component = read_record(
      cat_record_with("{ data prot {",
                      "{ data site active ,\n location pnt { point 1 ,"
                      " id mardeck { accession \"BAA00001\" , version 1 } } } ,\n { data prot {"));
  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { mardeck { accession \"AC000002\" , version 1 } } ,"
      " inst { repr delta , mol dna , length 20 , ext delta {"
      " loc int { from 0 , to 19 , strand plus ,"
      " id mardeck { accession \"AB123456\" , version 2 } } } } }");
  FFOptions options = in(FLAT_MARDECK, FLATMODE_TOOL, FLATSTYLE_MASTER);
  options.flags = FLAT_CONTIG_FEATURES;
  const std::string features = features_of(printed(record.get(), options));
  // The component is taken whole and forwards, so positions stay as they are. A second residue has
  // bases 4 to 6 of its coding region; that region begins at base 3 of the sequence, which gives
  // 6..8.
  EXPECT_NE(features.find(" misc_feature 6..8\n /gene=\"catA\"\n"), features.npos) << features;
}

// The second part lies the other way round in the whole, with what lies between its bases.
TEST(FlatFilePlaces, APlaceBetweenTwoBasesStaysBetweenThem) {
  const auto part = [](const std::string& id) {
    return "seq { id { local str \"" + id +
           "\" } , inst { repr raw , mol dna , length 10 , seq-data iupacna \"ACGTACGTAC\" } }";
  };
  // Both features stand at point 3 of "b" and differ in the fuzz alone: "lim tr" means the space
  // to the right of the point, the range a space somewhere between 3 and 6.
  const auto at = [](const std::string& fuzz) {
    return "{ data imp { key \"variation\" } , location pnt { point 3 , strand plus ,"
           " id local str \"b\" , fuzz " +
           fuzz + " } }";
  };
  const OwnedEntry record = read_record(
      "Seq-entry ::= set { class segset , seq-set {"
      " seq { id { local str \"ab\" } , inst { repr seg , mol dna , length 20 , ext seg {\n"
      " int { from 0 , to 9 , strand plus , id local str \"a\" } ,"
      " int { from 0 , to 9 , strand minus , id local str \"b\" } } } } ,\n"
      " set { class parts , seq-set { " +
      part("a") + " ,\n" + part("b") + " } } } ,\n annot { { data ftable { " + at("lim tr") +
      " ,\n" + at("range { max 6 , min 3 }") + " } } } }");
  const std::string page =
      features_of(printed(record.get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLATSTYLE_MASTER)));
  // "b" takes the places 10 to 19 backwards, so its position p becomes 10 + 9 - p. Point 3 becomes
  // 16, printed as 17, and its right neighbour 4 becomes 15, printed as 16: hence 16^17. The range
  // 3 to 6 becomes 16 to 13, hence 14^17. The lower number has to come first again after the turn.
  EXPECT_NE(page.find(" variation complement(16^17)\n variation complement(14^17)\n"), page.npos)
      << page;
  const std::string table = printed(record.get(), in(FLAT_TABLE));
  EXPECT_NE(table.find("16^\t17\tvariation\n"), table.npos) << table;
}

TEST(FlatFilePlaces, WhatLiesBeforeAPointLiesBehindItOnTheOtherStrand) {
  const OwnedEntry record = read_record(
      with_feature("{ data imp { key \"variation\" } , partial TRUE , location pnt { point 4 ,"
                   " strand plus ,\n id mardeck { accession \"AB123456\" } , fuzz lim lt } }"));
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(0, 9, STRAND_MINUS, FindNucBioseq(record.get())->id));
  // No entry is given, so the sequence is found through the id in the stretch alone.
  const std::string page = features_of(printed(nullptr, in(FLAT_MARDECK), stretch.get()));
  // The stretch 0 to 9 is read backwards, so point 4 becomes 9 - 4 = 5, printed as 6. "Less than"
  // has to turn with it into "greater than".
  EXPECT_NE(page.find(" variation complement(>6)\n"), page.npos) << page;
}

// Two parts, and a coding region on both whose first peptide lies on the first.
constexpr char kParts[] = R"asn(Seq-entry ::= set { class nuc-prot , seq-set {
  set { class segset ,
    descr { source { org { taxname "Felis catus" } } , source { org { taxname "Felis rex" } } } ,
    seq-set {
    seq { id { mardeck { accession "AC000010" , version 1 } } ,
      inst { repr seg , mol dna , length 18 , ext seg {
        whole mardeck { accession "AC000011" , version 1 } ,
        whole mardeck { accession "AC000012" , version 1 } } } } ,
    set { class parts , seq-set {
      seq { id { mardeck { accession "AC000011" , version 1 } } ,
        inst { repr raw , mol dna , length 9 , seq-data iupacna "ATGAAACTT" } } ,
      seq { id { mardeck { accession "AC000012" , version 1 } } ,
        inst { repr raw , mol dna , length 9 , seq-data iupacna "ATGAAACTT" } } } } } } ,
  seq { id { mardeck { accession "BAC00010" , version 1 } } ,
    inst { repr raw , mol aa , length 6 , seq-data zorveaa "MKLMKL" } ,
    annot { { data ftable { { data prot { name { "purr" } , processed mature } ,
      location int { from 0 , to 1 , id mardeck { accession "BAC00010" , version 1 } } } } } } } } ,
  annot { { data ftable { { data biosrc { org { taxname "Felis bex" } } , location
      int { from 2 , to 4 , id mardeck { accession "AC000011" , version 1 } } } ,
    { data cdregion { frame one } ,
    product whole mardeck { accession "BAC00010" , version 1 } , location mix {
      int { from 0 , to 8 , strand plus , id mardeck { accession "AC000011" , version 1 } } ,
      int { from 0 , to 8 , strand plus , id mardeck { accession "AC000012" , version 1 } } } } } } } })asn";

TEST(FlatFilePlaces, APartShowsAPeptideOnce) {
  const OwnedEntry record = read_record(kParts);
  const Owned<SeqId, SeqIdSetFree> id(SeqIdFromAccessionDotVersion("AC000011.1"));
  std::string page;
  FFExtra extra;
  extra.callback_data = &page;
  // The page is asked for without a file, so its text arrives here piece by piece. The data
  // pointer is the one set above as callback_data, and page must outlive the printing.
  extra.callback = [](const char* text, void* data, int32_t, uint16_t, uint16_t, uint32_t) {
    *static_cast<std::string*>(data) += text;
  };
  FFOptions options = in(FLAT_MARDECK);
  options.extra = &extra;
  ASSERT_TRUE(BioseqToVqbk(BioseqFind(id.get()), nullptr, options, nullptr));
  const size_t first = page.find("mat_peptide");
  // This has to stop the test: with first at npos, first + 1 would be 0, and the next check would
  // pass on a page that has no peptide at all.
  ASSERT_NE(first, page.npos) << page;
  EXPECT_EQ(page.find("mat_peptide", first + 1), page.npos) << page;
}

// The genome's coding region has the same protein as the transcript's.
TEST(FlatFilePlaces, APeptideLiesOnTheGenomeAndOnItsTranscript) {
  // Twelve bases, ATG AAA CTT TAA, are the three residues MKL and a stop. Both coding regions name
  // the same product, so the peptide on that protein has two places to go.
  const auto coding = [](const char* accession, int from) {
    return "annot { { data ftable { { data cdregion { } ,"
           " product whole other { accession \"NP_000001\" } , location int { from " +
           std::to_string(from) + " , to " + std::to_string(from + 11) +
           " , id other { accession \"" + accession + "\" } } } } } }";
  };
  const OwnedEntry record = read_record(
      "Seq-entry ::= set { class gen-prod-set , seq-set {"
      " seq { id { other { accession \"NC_000001\" } } ,"
      " inst { repr raw , mol dna , length 18 , seq-data iupacna \"CCCCCCATGAAACTTTAA\" } , " +
      coding("NC_000001", 6) +
      " } , set { class nuc-prot , seq-set {"
      " seq { id { other { accession \"NM_000001\" } } ,"
      " inst { repr raw , mol rna , length 12 , seq-data iupacna \"ATGAAACTTTAA\" } } ,"
      " seq { id { other { accession \"NP_000001\" } } ,"
      " inst { repr raw , mol aa , length 3 , seq-data zorveaa \"MKL\" } ,"
      " annot { { data ftable { { data prot { name { \"purr\" } , processed mature } ,"
      " location int { from 1 , to 2 , id other { accession \"NP_000001\" } } } } } } } } , " +
      coding("NM_000001", 0) + " } } }");
  const std::string pages = printed(record.get(), in(FLAT_MARDECK));
  const size_t second = pages.find("\nLOCUS");
  // Residues 1 and 2 take the bases 3 to 8 of a coding region. On the genome that begins at 6,
  // which gives 9 to 14, printed as 10..15; on the transcript it begins at 0, which gives 4..9. If
  // there were only one page, second would be npos and the search from there would fail the next
  // check.
  EXPECT_LT(pages.find("     mat_peptide     10..15\n"), second) << pages;
  EXPECT_NE(pages.find("     mat_peptide     4..9\n", second), pages.npos) << pages;
}

TEST(FlatFilePlaces, TheSourceOfTheWholeIsThatOfItsParts) {
  const std::string page =
      printed(read_record(kParts).get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLATSTYLE_MASTER));
  // The set that holds the whole and its parts has two sources among its descriptors, and only the
  // first is shown. The third source is a feature on the first part, and the page of the whole has
  // to show it exactly once.
  EXPECT_NE(page.find("/organism=\"Felis catus\""), page.npos);
  EXPECT_EQ(page.find("/organism=\"Felis rex\""), page.npos) << page;
  const size_t feature = page.find("/organism=\"Felis bex\"");
  EXPECT_NE(feature, page.npos) << page;
  EXPECT_EQ(page.find("/organism=\"Felis bex\"", feature + 1), page.npos) << page;
}

TEST(FlatFilePlaces, AStretchOfTheWholeHasTheSourcesOfThePartsThere) {
  std::string text = kParts;
  const auto give_source = [&](const std::string& accession, const std::string& name) {
    // The search goes first to the start of the part's own entry, since the same accession also
    // stands in the list of segments and in locations. The descriptors then go in front of its
    // "inst".
    text.insert(text.find("inst", text.find("seq { id { mardeck { accession \"" + accession)),
                "descr { source { org { taxname \"" + name + "\" } } } ,\n");
  };
  give_source("AC000011", "Felis one");
  give_source("AC000012", "Felis two");
  const OwnedEntry record = read_record(text);
  const auto features_from = [&](int32_t from, int32_t to) {
    const Owned<SeqLoc, SeqLocFree> stretch(
        SeqLocIntNew(from, to, STRAND_MINUS, FindNucBioseq(record.get())->id));
    return features_of(printed(nullptr, in(FLAT_MARDECK), stretch.get()));
  };
  std::string features = features_from(3, 11);
  // Position q of the whole becomes 11 - q. The first part holds 3 to 8 of the stretch, which
  // become 3 to 8 again, printed as 4..9; the second holds 9 to 11, which become 0 to 2, printed
  // as 1..3. The source feature on 2 to 4 still reaches into the stretch with two bases.
  EXPECT_NE(features.find(" source 4..9\n /organism=\"Felis one\"\n"), features.npos) << features;
  EXPECT_NE(features.find(" source 1..3\n /organism=\"Felis two\"\n"), features.npos) << features;
  EXPECT_NE(features.find("/organism=\"Felis bex\"\n"), features.npos) << features;
  // From 11 on there is nothing but the second part, so the first part's source must be gone, and
  // the five bases are all of the other.
  features = features_from(11, 15);
  EXPECT_EQ(features.find("/organism=\"Felis one\"\n"), features.npos) << features;
  EXPECT_NE(features.find(" source 1..5\n /organism=\"Felis two\"\n"), features.npos) << features;
}

// In the same positions as their text, for the programs that get a record of the page.
TEST(FlatFilePlaces, TheIntervalsOfAFeatureAreThoseOfItsLocation) {
  const OwnedEntry record = read_record(kParts);
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(2, 11, STRAND_PLUS, FindNucBioseq(record.get())->id));
  const auto coding_region = [&](const SeqLoc* location) {
    const Owned<VQSeq, VQSeqFree> exchange(VQSeqNew());
    FFExtra extra;
    extra.exchange_record = exchange.get();
    FFOptions options = in(FLAT_MARDECK, FLATMODE_TOOL, FLATSTYLE_MASTER);
    options.extra = &extra;
    // The job is declared last and so is gone before the options, the extra and the exchange
    // record that it was set up with.
    const auto job = asn2vqbk_setup(nullptr, record_of<BioseqSet>(record.get()), location, options);
    // The texts are dropped; the exchange record is read only once every paragraph has been
    // formatted.
    for (int32_t i = 0; i < paragraph_count(*job); ++i) asn2vqbk_format(*job, i);
    for (const VQFeature& feature : each(exchange->feature_table)) {
      // The intervals are checked before the first of them is read. If no coding region has one,
      // the empty string at the end fails the comparison.
      if (feature.key != std::string("CDS") || !feature.intervals) continue;
      const VQInterval& interval = *feature.intervals;
      return std::string(feature.location) + " is " + interval.accession + " " +
             std::to_string(interval.from) + " " + std::to_string(interval.to);
    }
    return std::string();
  };
  // The two segments of nine bases touch, so they make one interval from 1 to 18. The stretch 2 to
  // 11 leaves ten bases and cuts both ends: the location's text tells so with its signs, while the
  // interval has the bare numbers 1 and 10.
  EXPECT_EQ(coding_region(nullptr), "1..18 is AC000010.1 1 18");
  EXPECT_EQ(coding_region(stretch.get()), "<1..>10 is AC000010.1 1 10");
}

TEST(FlatFilePlaces, AFeatureMayCiteAnArticleInFull) {
  const std::string article =
      "article { title { name \"Purr\" } , authors { names str { \"Tom\" } } ,\n"
      " from journal { title { iso-jta \"J. Cats\" } , imp { date std { year 2001 } } } ,"
      " ids { lumedo 12 } }";
  std::string record = with_feature(
      "{ data imp { key \"exon\" } , location int { from 40 , to 45 ,"
      " id mardeck { accession \"AB123456\" } } ,\n cit pub { " +
      article + " } }");
  // The article also has to be one of the record's publications, or there would be no reference
  // whose number the citation could take. It goes in front of the one that is there.
  record.insert(record.find("pub { pub {"), "pub { pub { " + article + " } } ,\n");
  const std::string page = printed(read_record(record).get(), in(FLAT_MARDECK));
  const size_t title = page.find("TITLE     Purr\n");
  ASSERT_NE(title, page.npos) << page;
  // The test doesn't fix which number the article gets. It goes back from the title to the nearest
  // "REFERENCE" and takes the character behind that word and its three blanks, so the number has
  // to have a single digit.
  const char number = page[page.rfind("REFERENCE   ", title) + 12];
  EXPECT_NE(page.find(std::string("/citation=[") + number + "]\n"), page.npos) << page;
}

TEST(FlatFilePlaces, AProteinPageTellsOfTheGeneThatItsCodingRegionNames) {
  std::string record = cat_record_with("syn { \"tomA\" , \"tomB\" }", "locus-tag \"CAT_1\"");
  // The cross-reference has to stand right behind the location of the coding region. rfind takes
  // the last location in the record that ends like this.
  const std::string end =
      "to 13 , strand plus , id mardeck { accession \"AB123456\" , version 2 } }";
  record.insert(record.rfind(end) + end.size(),
                " , xref { { data gene { locus-tag \"CAT_1\" } } }");
  const std::string page = printed(read_record(record).get(), in(FLAT_PELGRITH));
  EXPECT_NE(features_of(page).find(" CDS 1..3\n /gene=\"catA\"\n /locus_tag=\"CAT_1\"\n"),
            page.npos)
      << page;
}

TEST(FlatFilePlaces, ValuesReadAsTheRecordHasThem) {
  // Printed as 51..61, which serves below as the mark by which the new feature is found.
  const std::string at = " , location int { from 50 , to 60 , id kx 77 }";
  const auto imported = [&](const std::string& key, const std::string& qualifiers) {
    return "{ data imp { key \"" + key + "\" }" + at + " , qual { " + qualifiers + " } }";
  };
  // A row has the rule it shows, the feature put into the record, the mode, and the whole text
  // from the location to the end of the features. So a row also tells what must be missing: behind
  // the label "12" the label "b" is gone too, and the tRNA has no line but its location.
  const struct {
    const char* what;
    std::string feature;
    int32_t mode;
    const char* expected;
  } rows[] = {
      {"the first number decides for all",
       imported("exon", "{ qual \"number\" , val \"1\" } , { qual \"number\" , val \"2 a\" }"),
       FLATMODE_RELEASE, "51..61\n /number=1\n /number=2 a\n"},
      {"behind a label that is none, none is shown",
       imported("exon",
                "{ qual \"label\" , val \"a\" } , { qual \"label\" , val \"12\" } ,"
                " { qual \"label\" , val \"b\" }"),
       FLATMODE_RELEASE, "51..61\n /label=a\n"},
      {"a gap of the alphabet is carried by no tRNA",
       "{ data rna { type tRNA , ext tRNA { aa zorveaa 45 } }" + at + " }", FLATMODE_TOOL,
       "51..61\n"},
      {"a replacement keeps its blanks", imported("variation", "{ qual \"replace\" , val \" a\" }"),
       FLATMODE_RELEASE, "51..61\n /replace=\" a\"\n"},
      {"the gene's name, in other letters, is no comment",
       "{ data gene { syn { \"abc\" , \"def\" } } , comment \"ABC\"" + at + " }", FLATMODE_TOOL,
       "51..61\n /gene=\"abc\"\n /gene_synonym=\"def\"\n"},
      {"a region is told beside a comment of the same words",
       "{ data region \"abc\" , comment \"Region: abc\"" + at + " }", FLATMODE_TOOL,
       "51..61\n /note=\"Region: abc; Region: abc\"\n"},
      {"a conflict is told of a protein that is elsewhere",
       "{ data cdregion { frame one , conflict TRUE } , product int { from 0 , to 2 , id mardeck {"
       " accession \"BAA00009\" , version 1 } }" +
           at + " }",
       FLATMODE_TOOL,
       "51..61\n /note=\"Protein sequence is in conflict with the conceptual\n translation\"\n"
       " /codon_start=1\n /protein_id=\"BAA00009.1\"\n"},
      {"numbers of nothing leave the sequences that are listed",
       "{ data rna { type mRNA }" + at +
           " , ext { type str \"ModelEvidence\" , data { { label str \"EST\" , data objects { {"
           " type str \"x\" , data { { label str \"accession\" , data str \"AA1\" } } } } } , {"
           " label str \"Counts\" , data fields { { label str \"EST\" , data int 0 } } } } } }",
       FLATMODE_TOOL,
       "51..61\n /note=\"Derived by automated computational analysis.\n Supporting evidence"
       " includes similarity to: 1 EST\"\n"},
      {"a domain may be defined among several objects",
       "{ data region \"abc\"" + at +
           " , exts { { type str \"pelmaxScoreData\" , data { { label str \"definition\" ,"
           " data str \"def\" } } } } }",
       FLATMODE_TOOL, "51..61\n /note=\"Region: abc; def\"\n"},
  };
  for (const auto& row : rows) {
    const std::string page =
        printed(read_record(with_feature(row.feature)).get(), in(FLAT_MARDECK, row.mode));
    const std::string features = features_of(page);  // the new one is the last
    // A page without the feature gives npos, for which substr would throw; with the size instead,
    // it gives an empty text and the row fails with its name.
    EXPECT_EQ(features.substr(std::min(features.find("51..61\n"), features.size())), row.expected)
        << row.what;
  }
}

TEST(FlatFilePlaces, AnEnzymeNumberMayStandInQuotes) {
  // Inside a quoted string of a record, two quotes stand for one, so the number is read with a
  // quote at either end. The page has single ones in their place, as a double one would end the
  // qualifier.
  const std::string record = cat_record_with("ec { \"1.1.1.1\" }", "ec { \"\"\"1.1.1.1\"\"\" }");
  const std::string page = printed(read_record(record).get(), in(FLAT_MARDECK, FLATMODE_RELEASE));
  EXPECT_NE(page.find("/EC_number=\"'1.1.1.1'\"\n"), page.npos) << page;
}

TEST(FlatFilePlaces, AStretchShowsItsSourcesInTheirOrder) {
  const auto source = [](const char* name, int from, int to) {
    return "{ data biosrc { org { taxname \"" + std::string(name) +
           "\" } } , location int { from " + std::to_string(from) + " , to " + std::to_string(to) +
           " , id kx 77 } }";
  };
  // The sources meet between 29 and 30, and the stretch from 20 to 39 takes ten bases of each.
  const OwnedEntry record =
      read_record(with_feature(source("Felis rex", 0, 29) + " , " + source("Felis bex", 30, 69)));
  const auto& sequences = *record_of<BioseqSet>(record.get())->seq_set;
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(20, 39, STRAND_PLUS, record_of<Bioseq>(&sequences)->id));
  const std::string page = printed(record.get(), in(FLAT_MARDECK), stretch.get());
  ASSERT_NE(page.find("Felis rex"), page.npos) << page;
  EXPECT_LT(page.find("Felis rex"), page.find("Felis bex")) << page;
}

TEST(FlatFilePlaces, SourcesTellWhatHasNoNameAndLeaveOutWhatIsTooLong) {
  const std::string record =
      cat_record_with("{ subtype country , name \"Norway\" }",
                      "{ subtype metagenomic , name \"\" } , { subtype other , name \"Wet.\" } ,"
                      " { subtype 0 , name \"odd\" }");
  std::string features =
      features_of(printed(read_record(record).get(), in(FLAT_MARDECK, FLATMODE_RELEASE)));
  // The value without a name is told by its kind, "metagenomic", and the one whose kind is 0 gets
  // a question mark for it. The full stop behind "Wet" stands without a semicolon after it.
  EXPECT_NE(features.find("/note=\"Wet.\n metagenomic; ?: odd\"\n"), features.npos) << features;
  // A tag of 75 characters is too long to be shown, and the whole cross-reference goes with it,
  // not just its end.
  const std::string cross_reference = "db \"taxon\" , tag str \"" + std::string(75, '1') + "\"";
  features = features_of(
      printed(read_record(cat_record_with("db \"taxon\" , tag id 9685", cross_reference)).get(),
              in(FLAT_MARDECK)));
  EXPECT_EQ(features.find("taxon"), features.npos) << features;
}

TEST(FlatFilePlaces, CommentsKeepTheirWords) {
  const auto page = [](const char* old_text, const char* new_text) {
    return printed(read_record(cat_record_with(old_text, new_text)).get(), in(FLAT_MARDECK));
  };
  // A region that is nothing but a full stop is still told, and its stop is neither dropped nor
  // doubled.
  EXPECT_NE(page("comment \"Grown in the dark.\"", "region \".\"").find("COMMENT     Region: .\n"),
            std::string::npos);
  // An object of the same type without any fields follows the filled one, and must not keep the
  // page from telling of the first.
  std::string project = cat_record_with(
      "comment \"Grown in the dark.\"",
      "user { type str \"WGSProjects\" , data { { label str \"WGS_accession_first\" , data str "
      "\"AAAA01000001\" } } } , user { type str \"WGSProjects\" , data { } }");
  const std::string id = "mardeck { accession \"AB123456\" , version 2 }",
                    master = "tpe { name \"AAAA01000000\" , accession \"AAAA00000000\" }";
  // Each search starts at the front again. It comes to an end because the new id doesn't contain
  // the old one.
  for (size_t at; (at = project.find(id)) != project.npos;) project.replace(at, id.size(), master);
  // The 14 characters are "biomol genomic" itself, which is written back with the technique behind
  // it.
  project.replace(project.find("biomol genomic"), 14, "biomol genomic , tech wgs");
  const std::string told = printed(read_record(project).get(), in(FLAT_MARDECK));
  // The first number is the name in the new id, not its accession. Only a first sequence is given
  // and no last, so the text speaks of one sequence and not of a range.
  EXPECT_NE(told.find("number AAAA01000000, and consists of sequence\n            AAAA01000001."),
            told.npos)
      << told;
  // Only the object's own names count, whatever is written like them.
  const std::string tracked =
      page("comment \"Grown in the dark.\"",
           "user { type str \"PellorinTracking\" , data { { label str \"Status\" , data str "
           "\"Validated\" } , { label str \"collaborator\" , data str \"Rex\" } } }");
  EXPECT_NE(tracked.find("COMMENT     VALIDATED TOVLITH: This record has undergone"), tracked.npos);
  EXPECT_EQ(tracked.find("Rex"), tracked.npos) << tracked;
}

TEST(FlatFilePlaces, PredictionsLeadToTheRecordThatTheyRestOn) {
  const auto set = [](const char* section, const char* key, const char* value) {
    // These settings belong to the program and not to one page, so they have to be there before
    // the first page is printed and are reset at the end.
    Qel_TransientSetAppParam("zorv", section, key, value);
  };
  set("WWWOSTREL", "ZORV_URL_BASE", "http://site");
  set("LINKS", "REFERENCE_COLLECTION", "http://collection");
  const auto page = [](const std::string& accession, const std::string& object) {
    std::string record = cat_record_with("comment \"Grown in the dark.\"", object);
    // The piece ends before the version, so ids with and without one are both found, and a version
    // that follows stays in place.
    const std::string id = "mardeck { accession \"AB123456\"";
    for (size_t at; (at = record.find(id)) != record.npos;) {
      record.replace(at, id.size(), "other { accession \"" + accession + "\"");
    }
    FFOptions options = in(FLAT_MARDECK);
    options.flags = FLAT_HTML;
    return printed(read_record(record).get(), options);
  };
  // Naming the type of the first pair is enough for the second. The prefix of the accession
  // decides the place in the address: NT_ leads to "ravovav", NP_ to "protein".
  for (const auto& [contig, place] :
       {std::pair{"NT_000001.1", "ravovav"}, {"NP_000001.1", "protein"}}) {
    const std::string text =
        page("XM_000001",
             "user { type str \"ModelEvidence\" , data { { label str \"Contig Name\" ,"
             " data str \"" +
                 std::string(contig) + "\" } } }");
    const std::string address =
        "http://site/" + std::string(place) + "/" + contig + "?report=graph";
    EXPECT_NE(text.find(address), text.npos) << text;
  }
  const std::string blank = page("XM_000001",
                                 "user { type str \"ModelEvidence\" , data { { label str \"Contig "
                                 "Name\" , data str \" \" } } }");
  // A name of blanks counts as none, and then the whole comment is left out, not only its link.
  EXPECT_EQ(blank.find("MODEL"), blank.npos) << blank;
  // The type of the object is enough for this comment; it has no data at all.
  const std::string encode = page("NT_000001", "user { type str \"ENCODE\" , data { } }");
  EXPECT_NE(encode.find("COMMENT     TOVLITH:  This record was provided"), encode.npos) << encode;
  // Later tests in the same program would otherwise print with these addresses. The checks above
  // are EXPECTs, so a failed one still gets here; an ASSERT in their place would leave the
  // settings behind.
  for (const char* section : {"WWWOSTREL", "LINKS"}) set(section, nullptr, nullptr);
}

}  // namespace
}  // namespace quorl

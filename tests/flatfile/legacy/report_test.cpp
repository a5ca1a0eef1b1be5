/*
 * Prints small records, written here as text, with the older generator and compares the pages,
 * whole or by the lines in question. Plain cases go through report(); others make a job from an
 * entry, a submission or a stretch, set its fields before AjpToStrArray() prints it, and keep the
 * record alive meanwhile. Locations in the records count from 0 and those on the pages from 1, so
 * expected numbers are one higher. HTML is a setting shared by the printing functions, which
 * HtmlReport switches on for a scope.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <string>

#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/print_run.h"
#include "objects/exchange/submission.h"
#include "objects/ids/seqid.h"
#include "runtime/byte_store.h"
#include "runtime/files/printed.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/locations/seqloc.h"
#include "tests/collected_posts.h"
#include "tests/flatfile/legacy/reports.h"

namespace quorl {
namespace {

// The report of a job that has some options of its own.
template <class Change>
std::string report_with(const std::string& record, uint8_t format, Change change) {
  // Declared before the job, so that it is destroyed after it; the job is made from its pointer.
  const OwnedEntry entry = read_record(record);
  auto job = Doz2azJobCreate(entry.get(), nullptr, nullptr, nullptr, format, MODE_STRICT);
  if (!job) return "(no job)";
  // Options have to be set here, between making the job and printing it.
  change(*job);
  return joined(AjpToStrArray(*job));
}

// The lines between two, without them.
std::string between(const std::string& text, const std::string& first, const std::string& last) {
  // Needs the first text to be there. The last is searched for behind it, and when it is missing
  // the rest of the text is returned.
  const size_t start = text.find(first) + first.size();
  return text.substr(start, text.find(last, start) - start);
}

TEST(OlderFlatFile, PrintsANucleotide) {
  // The whole page has to agree, the blanks behind ORIGIN included. The coding region at 3..14 has
  // twelve bases, atg aaa ctt taa, which give MKL and a stop. The counts add up to the length, 20
  // + 15 + 16 + 17 + 2 = 70. The pages of the reference are written 123-45 in the record and come
  // out as 123-145.
  EXPECT_EQ(report(kCatRecord, FMT_NUCLEOTIDE),
            R"(LOCUS       AB123456                  70 bp    DNA     linear   MAM 05-MAR-2001
DEFINITION  Felis catus genes.
ACCESSION   AB123456
KEYWORDS    .
SOURCE      cat.
  ORGANISM  Mitochondrion Felis catus
            Eukaryota; Metazoa.
REFERENCE   1  (bases 1 to 70)
  AUTHORS   Smith,J.R., Miller,A. and Jones,B. Jr.
  TITLE     On cats
  JOURNAL   J. Cats 7, 123-145 (2001)
COMMENT     Grown in the dark.
FEATURES             Location/Qualifiers
     source          1..70
                     /organism="Felis catus"
                     /organelle="mitochondrion"
                     /strain="Tom"
                     /strain="Kitty"
                     /db_xref="taxon:9685"
                     /country="Norway"
                     /note="specific_host: none"
     gene            3..14
                     /gene="catA"
                     /note="tomA; tomB"
     CDS             3..14
                     /gene="catA"
                     /EC_number="1.1.1.1"
                     /codon_start=1
                     /transl_table=2
                     /product="purr protein"
                     /protein_id="BAA00001.1"
                     /translation="MKL"
     repeat_region   complement(join(20..25,30..40))
                     /note="first of two"
                     /rpt_type=tandem
                     /rpt_type=inverted
BASE COUNT       20 a     15 c     16 g     17 t      2 others
ORIGIN      
        1 acatgaaact ttaaggacgt acgtacgtac gtacgtacgt acgtacgtac gtacgtacgt
       61 acgtnnacgt
//
)");
}

TEST(OlderFlatFile, PrintsTheLinesOfTheEuropeanLayout) {
  const std::string page = report(kCatRecord, FMT_EMBL);
  EXPECT_TRUE(page.starts_with(R"(ID   AB123456         standard; DNA; MAM; 70 BP.
XX
AC   AB123456
XX
NI   v77
XX
DT   01-JAN-1900
DT   05-MAR-2001
XX
DE   Felis catus genes.
XX
KW   .
XX
OS   Felis catus (cat)
OC   Eukaryota; Metazoa.
XX
OG   Mitochondrion
XX
RN   [1]
RP   1-70
RA   Smith J.R., Miller A., Jones B. Jr.;
RT   "On cats";
RL   J. Cats 7:123-145 (2001).
XX
CC   Grown in the dark.
XX
FH   Key             Location/Qualifiers
FH
FT   source          1..70
)")) << page;
  // The number at the end of each line of sequence counts the bases so far: 60, then 70.
  EXPECT_TRUE(page.ends_with(R"(
FT                   /rpt_type=inverted
XX
SQ   Sequence 70 BP; 20 A; 15 C; 16 G; 17 T; 2 other;
     acatgaaact ttaaggacgt acgtacgtac gtacgtacgt acgtacgtac gtacgtacgt        60
     acgtnnacgt                                                               70
//
)")) << page;
  EXPECT_TRUE(report(kCatRecord, FMT_EMBL_VARIANT)
                  .starts_with("ID   AB123456         standard; DNA ; MAM; 70 BP.\n"));
}

TEST(OlderFlatFile, TellsWhereAProteinComesFrom) {
  // The protein has positions of its own: its coding region covers residues 1..3 there, and
  // /coded_by keeps the bases 3..14. DBSOURCE names the nucleotide without a version, /coded_by
  // with one.
  const std::string page = report(kCatRecord, FMT_PROTEIN);
  EXPECT_TRUE(page.starts_with(
      "LOCUS       BAA00001                   3 aa            linear   MAM 05-MAR-2001\n"));
  EXPECT_NE(page.find("DBSOURCE    accession AB123456\n"), std::string::npos) << page;
  EXPECT_NE(page.find("     CDS             1..3\n"), std::string::npos);
  EXPECT_NE(page.find("/coded_by=\"AB123456.2:3..14\"\n"), std::string::npos);
}

TEST(OlderFlatFile, CallsAProteinOfAKnownStructureByItsName) {
  const std::string page = report(R"asn(Seq-entry ::= seq { id { pdb { mol "1CAT" } , kx 79 } ,
    inst { repr raw , mol aa , length 3 , seq-data iupacaa "MKL" } })asn",
                                  FMT_PROTEIN);
  // The name of the molecule stands in both lines, not the number 79 beside it.
  EXPECT_TRUE(page.starts_with("LOCUS       1CAT  ")) << page;
  EXPECT_NE(page.find("\nACCESSION   1CAT\n"), std::string::npos) << page;
}

// Two segments; the second lies on the other strand, and has a feature.
constexpr char kSegments[] = R"asn(Seq-entry ::= set { class segset ,
  descr { update-date std { year 1995 , month 2 , day 7 } } ,
  seq-set {
    seq { id { mardeck { name "SEG_HSGLOB01" , accession "X00000" } } , descr { title "Globin" } ,
      inst { repr seg , mol dna , length 30 , ext seg {
        int { from 0 , to 9 , id mardeck { accession "X00001" } } ,
        int { from 0 , to 19 , strand minus , id mardeck { accession "X00002" } } } } } ,
    set { class parts , seq-set {
      seq { id { mardeck { name "HSGLOB01" , accession "X00001" , version 1 } } ,
        inst { repr raw , mol dna , length 10 , seq-data iupacna "ACGTACGTAC" } } ,
      seq { id { mardeck { name "HSGLOB02" , accession "X00002" , version 1 } } ,
        inst { repr raw , mol dna , length 20 , seq-data iupacna "TTTTTTTTTTCCCCCCCCCC" } ,
        annot { { data ftable {
          { data imp { key "misc_feature" } , comment "here" ,
            location int { from 2 , to 12 , id mardeck { accession "X00002" } } } } } } } } } } }
)asn";

TEST(OlderFlatFile, NamesThePeptidesOfAProtein) {
  // The peptide goes from 1 to 2 on the protein, printed as 2..3. Its first name is the product
  // and the second becomes a note, which comes behind the EC number.
  const std::string page = report(
      cat_record_with("{ data prot { name { \"purr protein\" }",
                      "{ data prot { name { \"purr peptide\" , \"purrin\" } , ec { \"2.2.2.2\" } ,"
                      " processed mature } , location int { from 1 , to 2 , id kx 78 } } ,"
                      "{ data prot { name { \"purr protein\" }"),
      FMT_PROTEIN);
  EXPECT_NE(page.find(R"(     mat_peptide     2..3
                     /product="purr peptide"
                     /EC_number="2.2.2.2"
                     /note="purrin"
)"),
            std::string::npos)
      << page;
}

// Each output has words of its own for some kinds of sites.
TEST(OlderFlatFile, NamesSitesInItsOwnWords) {
  struct Site {
    const char *kind, *in_table, *on_page, *on_older_page;
  };
  // The same site is printed three ways: as a feature table, on a page of the newer generator and
  // on one of the older. Here nitrosylation and other are unclassified only in the last.
  constexpr Site kSites[] = {{"active", "active", "active", "active"},
                             {"inhibit", "inhibit", "inhibition", "inhibit"},
                             {"nitrosylation", "nitrosylation", "nitrosylation", "unclassified"},
                             {"other", "other", "other", "unclassified"}};
  for (const Site& site : kSites) {
    // Puts the site before the record's imported feature, whose opening is written again at the
    // end.
    const std::string record = cat_record_with(
        "{ data imp {", std::string("{ data site ") + site.kind +
                            " , location int { from 1 , to 1 , id kx 77 } } , { data imp {");
    const auto page = [&](int32_t format) {
      FFOptions options;
      options.format = format;
      return printed(read_record(record).get(), options);
    };
    const auto note = [](const char* words) {
      return std::string("/note=\"") + words + " site\"\n";
    };
    EXPECT_NE(page(FLAT_TABLE).find(std::string("\tsite_type\t") + site.in_table + "\n"),
              std::string::npos);
    EXPECT_NE(page(FLAT_MARDECK).find(note(site.on_page)), std::string::npos) << site.kind;
    EXPECT_NE(report(record, FMT_NUCLEOTIDE).find(note(site.on_older_page)), std::string::npos)
        << site.kind;
  }
}

TEST(OlderFlatFile, PrintsTheSegmentsOfASequenceOneByOne) {
  const std::string pages = report(kSegments, FMT_NUCLEOTIDE);
  // The record calls the parts HSGLOB01 and HSGLOB02; the pages write the common name and the
  // plain number of the segment.
  EXPECT_NE(pages.find("LOCUS       HSGLOB1 "), std::string::npos) << pages;
  EXPECT_NE(pages.find("LOCUS       HSGLOB2 "), std::string::npos);
  EXPECT_NE(pages.find("SEGMENT     2 of 2\n"), std::string::npos);
  // The end of the first page. The feature of the second part may not appear before it, and must
  // appear behind it in the part's own numbers, 2 to 12 printed as 3..13.
  const size_t second = pages.find("//\n");
  EXPECT_EQ(pages.substr(0, second).find("misc_feature"), std::string::npos);
  EXPECT_NE(pages.find("misc_feature    3..13\n", second), std::string::npos);
  // The same when each part is asked for.
  EXPECT_NE(report(kSegments, FMT_NUCLEOTIDE, MODE_SEGMENT_PARTS).find("SEGMENT     2 of 2\n"),
            std::string::npos);
}

TEST(OlderFlatFile, PrintsASegmentedSequenceAsAWhole) {
  const auto as_whole = [](Doz2azJob& job) { job.whole_view = job.features_from_parts = true; };
  const std::string whole = report_with(kSegments, FMT_NUCLEOTIDE, as_whole);
  // The second segment follows the ten bases of the first and lies reversed, so its base p,
  // counted from 0, comes to 10 + 19 - p. The feature from 2 to 12 thus covers 17 to 27, printed
  // as 18..28 on the other strand.
  EXPECT_NE(whole.find("     misc_feature    complement(18..28)\n"), std::string::npos) << whole;
  EXPECT_NE(whole.find("        1 acgtacgtac gggggggggg aaaaaaaaaa\n//\n"), std::string::npos);

  // The same with pieces in place of segments.
  std::string assembled = kSegments;
  // Changes the first place that has the text. If there is none, std::string::replace() throws, so
  // the test can't pass with a record that was left unchanged.
  const auto replace = [&](std::string_view from, std::string_view to) {
    assembled.replace(assembled.find(from), from.size(), to);
  };
  // Each interval of a delta needs a loc before it; the first gets it together with ext delta, the
  // second is found by its strand.
  replace("repr seg", "repr delta");
  replace("ext seg {\n        int", "ext delta { loc int");
  replace("int { from 0 , to 19 , strand minus", "loc int { from 0 , to 19 , strand minus");
  EXPECT_NE(report_with(assembled, FMT_NUCLEOTIDE, as_whole)
                .find("     misc_feature    complement(18..28)\n"),
            std::string::npos);

  // As a genome view the page has the division CON and ends with a CONTIG line in place of the
  // bases. The second segment is named there with its own numbers, 1..20, inside complement().
  const std::string genome = report_with(kSegments, FMT_NUCLEOTIDE, [&](Doz2azJob& job) {
    as_whole(job);
    job.genome_view = true;
  });
  EXPECT_NE(genome.find(" CON 07-FEB-1995\n"), std::string::npos) << genome;
  EXPECT_TRUE(genome.ends_with("CONTIG      join(X00001:1..10,complement(X00002:1..20))\n//\n"));
}

TEST(OlderFlatFile, NamesSegmentsByTheirAccessionsWhenNoneHasAName) {
  std::string record = kSegments;
  // Each text includes the quote before the name, so erasing HSGLOB01 can't hit SEG_HSGLOB01.
  for (const char* name :
       {"name \"SEG_HSGLOB01\" , ", "name \"HSGLOB01\" , ", "name \"HSGLOB02\" , "}) {
    record.erase(record.find(name), std::string_view(name).size());
  }
  EXPECT_NE(report(record, FMT_NUCLEOTIDE).find("LOCUS       X00002 "), std::string::npos);
}

// A segmented sequence with a publication about a stretch of its second part, and a protein.
std::string segments_with_protein() {
  std::string record = kSegments;
  const std::string feature = "{ data imp { key \"misc_feature\" }";
  // The publication goes before the imported feature and covers the same bases of the second part,
  // 2 to 12.
  record.insert(
      record.find(feature),
      "{ data pub { pub { gen { cit \"Unpublished\" , authors { names str { \"Fox A.\" } } , "
      "title \"Parts\" } } } , location int { from 2 , to 12 , id mardeck { accession "
      "\"X00002\" } } } , ");
  // The set of segments without its opening words, to become the first member of the set around
  // it, with the protein as the second.
  const size_t start = record.find("set {");
  return "Seq-entry ::= set { class nuc-prot , seq-set { " + record.substr(start) +
         " , seq { id { mardeck { accession \"BAA00001\" } } , inst { repr raw , mol aa , length 3 "
         ", "
         "seq-data iupacaa \"MKL\" } } } }";
}

TEST(OlderFlatFile, TellsWhereAReferenceToAPartLiesInTheWhole) {
  const std::string record = segments_with_protein();
  // On the page of the part the reference has the part's numbers; in the whole, below, it comes to
  // 18 to 28 in the same way as the feature of kSegments.
  EXPECT_NE(report(record, FMT_NUCLEOTIDE).find("REFERENCE   1  (bases 3 to 13)\n"),
            std::string::npos);
  const auto whole = [&](uint8_t format) {
    return report_with(record, format, [](Doz2azJob& job) { job.whole_view = true; });
  };
  EXPECT_NE(whole(FMT_NUCLEOTIDE).find("REFERENCE   1  (bases 18 to 28)\n"), std::string::npos);
  EXPECT_NE(whole(FMT_EMBL).find("\nRP   18-28\n"), std::string::npos);
  // No line below uses it, but it holds the record in which the sequence of the stretch is found.
  const OwnedEntry entry = read_record(record);
  const Owned<SeqId, SeqIdSetFree> id(SeqIdParse("vq|X00000"));
  // Tells whether the report of a stretch has the reference, whose bases are counted along the
  // whole sequence and not from the start of the stretch.
  const auto has_reference = [&](int32_t from, int32_t to) {
    const Owned<SeqLoc, SeqLocFree> stretch(SeqLocIntNew(from, to, STRAND_PLUS, id.get()));
    const auto job =
        Doz2azJobCreate(nullptr, nullptr, stretch.get(), nullptr, FMT_NUCLEOTIDE, MODE_STRICT);
    return joined(AjpToStrArray(*job)).find("(bases 18 to 28)") != std::string::npos;
  };
  // The reference begins at 17, counted from 0. A stretch up to 17 shares one base with it, one up
  // to 16 none.
  EXPECT_TRUE(has_reference(2, 17));
  EXPECT_FALSE(has_reference(2, 16));
  // The nucleotides are none of a protein report's.
  EXPECT_TRUE(whole(FMT_PROTEIN).starts_with("LOCUS       BAA00001 ")) << whole(FMT_PROTEIN);
}

TEST(OlderFlatFile, PrintsThePartsOfTheSequenceThatIsAskedFor) {
  const OwnedEntry entry = read_record(segments_with_protein());
  const Owned<SeqId, SeqIdSetFree> id(SeqIdParse("vq|X00000"));
  // The segmented sequence is chosen by its identifier. With FlatView::entries its parts are
  // printed as segments, with FlatView::whole the page has the accession of the sequence itself.
  const auto page = [&](FlatView view) {
    return printed([&](std::FILE* file) {
      EXPECT_TRUE(SeqEntryToFlatEx(entry.get(), file, FMT_NUCLEOTIDE, MODE_STRICT, id.get(), view));
    });
  };
  EXPECT_NE(page(FlatView::entries).find("SEGMENT     2 of 2\n"), std::string::npos);
  EXPECT_NE(page(FlatView::whole).find("ACCESSION   X00000\n"), std::string::npos);
}

TEST(OlderFlatFile, CountsNoTranscriptAmongTheSegments) {
  const std::string record = kSegments;
  // Cuts out the set of segments and puts a transcript beside it. The count has to stay 2 of 2,
  // and the transcript still gets a page with its accession.
  const std::string pages = report(
      "Seq-entry ::= set { class gen-prod-set , seq-set { " + record.substr(record.find("set {")) +
          " , seq { id { other { accession \"NM_0123456789\" } } , inst { "
          "repr raw , mol rna , length 4 , "
          "seq-data iupacna \"ACGT\" } } } }",
      FMT_NUCLEOTIDE);
  EXPECT_NE(pages.find("SEGMENT     2 of 2\n"), std::string::npos) << pages;
  EXPECT_NE(pages.find("\nACCESSION   NM_0123456789\n"), std::string::npos);
}

TEST(OlderFlatFile, NamesASegmentedSequenceBesideItsParts) {
  // With genome_view but not whole_view the segmented sequence has the first page and its parts
  // follow; it isn't counted as a segment 0.
  const std::string pages =
      report_with(kSegments, FMT_NUCLEOTIDE, [](Doz2azJob& job) { job.genome_view = true; });
  EXPECT_TRUE(pages.starts_with("LOCUS       SEG_HSGLOB01 ")) << pages;
  EXPECT_EQ(pages.find("SEGMENT     0"), std::string::npos);
  EXPECT_NE(pages.find("LOCUS       HSGLOB2 "), std::string::npos);
}

TEST(OlderFlatFile, LinksPartsFromClusterDatabasesByTheirNumbers) {
  std::string record = kSegments;
  for (const auto& [accession, tag] : {std::pair("X00001", "FlyBase"), {"X00002", "Other"}}) {
    const std::string id = "id mardeck { accession \"" + std::string(accession) + "\" }";
    // The first place is the one in the list of segments, as it stands before the parts and their
    // features; these keep their accessions.
    record.replace(record.find(id), id.size(),
                   "id general { db \"" + std::string(tag) + "\" , tag id 42 }");
  }
  const HtmlReport html(true);
  const std::string page = report_with(record, FMT_NUCLEOTIDE, [](Doz2azJob& job) {
    job.whole_view = job.features_from_parts = job.genome_view = true;
  });
  // The part from FlyBase shows its number 42 and links to 2000042. The one from the database
  // Other has the same number and no link.
  EXPECT_NE(page.find("join(<a href=\"/ostrel/viewer.fcgi?val=2000042\">42</a>:1..10,"
                      "complement(42:1..20))\n"),
            std::string::npos)
      << page;
}

TEST(OlderFlatFile, KeepsALongLocusLineTogether) {
  const std::string page =
      report_with(cat_record_with("mardeck { accession \"AB123456\" , version 2 } , kx 77",
                                  "local str \"a_name_that_takes_more_than_its_room\""),
                  FMT_NUCLEOTIDE, [](Doz2azJob& job) {
                    job.mode = MODE_ALL_ENTRIES;
                    job.whole_view = true;  // names are not cut there
                  });
  // The long name moves the rest of the line to the right; neither is the name cut nor the line
  // broken.
  EXPECT_TRUE(page.starts_with(
      "LOCUS       a_name_that_takes_more_than_its_room          70 bp    DNA     linear   MAM "
      "05-MAR-2001\n"))
      << page;
}

TEST(OlderFlatFile, PrintsAStretchInItsOwnCoordinates) {
  const OwnedEntry entry = read_record(kCatRecord);
  const Owned<SeqId, SeqIdSetFree> id(SeqIdParse("vq|AB123456"));
  // These are 41 bases read backwards: base b of the record becomes 46 - b. The pieces 30..40 and
  // 20..25 of the repeat become 6..16 and 21..26, in plain direction as both strands are turned.
  // Of the gene 3..14, base 14 becomes 32 and base 5 becomes 41; its bases 3 and 4 lie outside, so
  // the mark of a cut stands at 41.
  const Owned<SeqLoc, SeqLocFree> stretch(SeqLocIntNew(4, 44, STRAND_MINUS, id.get()));
  const auto job =
      Doz2azJobCreate(nullptr, nullptr, stretch.get(), nullptr, FMT_NUCLEOTIDE, MODE_STRICT);
  ASSERT_TRUE(job);
  const std::string page = joined(AjpToStrArray(*job));
  EXPECT_NE(page.find("ACCESSION   AB123456 REGION: complement(5..45)\n"), std::string::npos);
  EXPECT_EQ(between(page, "Location/Qualifiers\n", "\n"),
            "     repeat_region   join(6..16,21..26)");
  // Cut off where the stretch ends, not where it begins.
  EXPECT_NE(page.find("     gene            complement(32..>41)\n"), std::string::npos) << page;
  // The first base is the complement of base 45 and the last that of base 5.
  EXPECT_EQ(between(page, "ORIGIN      \n", "//"),
            "        1 tacgtacgta cgtacgtacg tacgtacgtc cttaaagttt c\n");
}

// From a place on a circle of 70 bases to one behind its origin.
Owned<SeqLoc, SeqLocFree> over_origin(int32_t from, int32_t to) {
  const Owned<SeqId, SeqIdSetFree> id(SeqIdParse("vq|AB123456"));
  Owned<SeqLoc, SeqLocFree> stretch(new_record<SeqLoc>());
  stretch->choice = SEQLOC_MIX;
  SeqLoc* end = SeqLocIntNew(from, 69, STRAND_PLUS, id.get());
  // The order of the chain is the order of reading, so the part before the origin has to be the
  // first.
  end->next = SeqLocIntNew(0, to, STRAND_PLUS, id.get());
  stretch->data.pointer_value = end;
  return stretch;
}

TEST(OlderFlatFile, PrintsAStretchOverTheOrigin) {
  const OwnedEntry entry =
      read_record(cat_record_with("length 70 ,", "length 70 , topology circular ,"));
  // Bases 51..70 and then 1..25. Region and reference have to name both pieces in this order, not
  // sorted by number.
  const auto stretch = over_origin(50, 24);
  const auto job =
      Doz2azJobCreate(nullptr, nullptr, stretch.get(), nullptr, FMT_NUCLEOTIDE, MODE_STRICT);
  ASSERT_TRUE(job);
  const std::string page = joined(AjpToStrArray(*job));
  EXPECT_NE(page.find("REGION: join(51..70,1..25)\n"), std::string::npos) << page;
  EXPECT_NE(page.find("REFERENCE   1  (bases 51 to 70; 1 to 25)\n"), std::string::npos);
}

// The page of a stretch, counted from 0.
std::string stretch_of(const std::string& record, const char* name, int32_t from, int32_t to,
                       uint8_t format) {
  // Has to live until the report is made, since the job gets just the stretch and finds the
  // sequence by its identifier.
  const OwnedEntry entry = read_record(record);
  const Owned<SeqId, SeqIdSetFree> id(SeqIdParse(name));
  const Owned<SeqLoc, SeqLocFree> stretch(SeqLocIntNew(from, to, STRAND_PLUS, id.get()));
  const auto job = Doz2azJobCreate(nullptr, nullptr, stretch.get(), nullptr, format, MODE_STRICT);
  return job ? joined(AjpToStrArray(*job)) : "(no job)";
}

TEST(OlderFlatFile, TellsOfAStretchOnlyWhatLiesThere) {
  const auto at = [](int from) {
    return "int { from " + std::to_string(from) + " , to " + std::to_string(from + 2) +
           " , id kx 77 }";
  };
  // The first of two unusual residues lies before the stretch, as does an anticodon.
  std::string record = cat_record_with(
      "code { id 2 } }", "code { id 2 } , code-break { { loc " + at(2) +
                             " , aa zorveaa 85 } , { loc " + at(8) + " , aa zorveaa 77 } } }");
  const std::string first = "{ data imp { key \"repeat_region\" }";
  // A tRNA that encloses the stretch, with its anticodon at 3 to 5 outside of it.
  record.insert(record.find(first),
                "{ data rna { type tRNA , ext tRNA { aa zorveaa 70 , anticodon " + at(3) +
                    " } } , location int { from 1 , to 18 , id kx 77 } } ,\n");
  // The stretch has bases 8..17. The code break at 9..11 becomes 2..4; the one at 3..5 and the
  // anticodon at 4..6 are left out, while the product of the tRNA stays.
  const std::string page = stretch_of(record, "vq|AB123456", 7, 16, FMT_NUCLEOTIDE);
  EXPECT_NE(page.find("/transl_except=(pos:2..4,aa:Met)\n"), std::string::npos) << page;
  EXPECT_EQ(page.find("aa:Sec"), std::string::npos);
  EXPECT_NE(page.find("/product=\"tRNA-Phe\"\n"), std::string::npos);
  EXPECT_EQ(page.find("/anticodon"), std::string::npos);

  // Residues 2 and 3 of the protein. The coding region begins one residue earlier, hence the mark
  // of a cut before the 1.
  const std::string protein = stretch_of(record, "vq|BAA00001", 1, 2, FMT_PROTEIN);
  EXPECT_NE(protein.find("     CDS             <1..2\n"), std::string::npos) << protein;
}

TEST(OlderFlatFile, SortsFeaturesOverTheOriginByWhereTheyBegin) {
  std::string record = cat_record_with("length 70 ,", "length 70 , topology circular ,");
  // Goes from 60 to 69 and on from 0 to 1. It has to be sorted by its beginning at 61, although it
  // also holds base 1.
  record.insert(
      record.find("{ data imp { key \"repeat_region\" }"),
      "{ data imp { key \"D-loop\" } , location mix { int { from 60 , to 69 , strand plus , "
      "id kx 77 } , int { from 0 , to 1 , strand plus , id kx 77 } } } ,\n");
  const std::string page = report(record, FMT_NUCLEOTIDE);
  const size_t loop = page.find("     D-loop          join(61..70,1..2)\n");
  // A missing D-loop would pass here, npos being greater than all positions, so the next line asks
  // for it by itself.
  EXPECT_LT(page.find("     repeat_region "), loop) << page;
  EXPECT_NE(loop, std::string::npos);
}

TEST(OlderFlatFile, CutsWhatLiesWhereACircleNowBegins) {
  const OwnedEntry entry =
      read_record(cat_record_with("length 70 ,", "length 70 , topology circular ,"));
  // All 70 bases, beginning with base 11: those from 11 on lose 10 and the first ten gain 60. The
  // gene 3..14 thus splits into 63..70 and 1..4.
  const auto circle = over_origin(10, 9);
  const auto job =
      Doz2azJobCreate(nullptr, nullptr, circle.get(), nullptr, FMT_NUCLEOTIDE, MODE_STRICT);
  ASSERT_TRUE(job);
  const std::string gene = "     gene            join(63..70,1..4)\n";
  const std::string page = joined(AjpToStrArray(*job));
  EXPECT_NE(page.find(gene), std::string::npos) << page;
  const std::string newer = printed(entry.get(), {}, circle.get());
  EXPECT_NE(newer.find(gene), std::string::npos) << newer;
}

TEST(OlderFlatFile, GivesATranscriptItsGene) {
  // The gene lies on the other strand of the genome, and along its transcript.
  const std::string page = report(R"asn(Seq-entry ::= set { class gen-prod-set , seq-set {
    seq { id { mardeck { accession "AB000001" } } , descr { molinfo { biomol genomic } } ,
      inst { repr raw , mol dna , length 9 , seq-data iupacna "ACGTACGTA" } ,
      annot { { data ftable {
        { data gene { locus "catA" } ,
          location int { from 0 , to 8 , strand minus , id mardeck { accession "AB000001" } } } ,
        { data rna { type mRNA } , product whole mardeck { accession "AB000002" } ,
          location int { from 1 , to 6 , strand minus , id mardeck { accession "AB000001" } } } } } } } ,
    seq { id { mardeck { accession "AB000002" } } , descr { molinfo { biomol mRNA } } ,
      inst { repr raw , mol rna , length 6 , seq-data iupacna "GTACGT" } ,
      annot { { data ftable { { data cdregion { } ,
          location int { from 0 , to 5 , id mardeck { accession "AB000002" } } } } } } } } })asn",
                                  FMT_NUCLEOTIDE, MODE_ALL_ENTRIES);
  // The gene stands in the table of the genome alone. Its bases 1..9 enclose those of the
  // transcript, 2..7, so along the transcript it covers all of 1..6, and in plain direction.
  EXPECT_NE(page.find(R"(     gene            1..6
                     /gene="catA"
     CDS             1..6
                     /gene="catA"
)"),
            std::string::npos)
      << page;
}

TEST(OlderFlatFile, NamesOtherSequencesInFull) {
  // Moves one piece of the repeat to another sequence and off the minus strand. complement() then
  // holds the remaining piece alone, and the foreign one gets the name of its sequence,
  // unshortened.
  const std::string record = cat_record_with(
      "int { from 19 , to 24 , strand minus , id mardeck { accession \"AB123456\" , "
      "version 2 } }",
      "int { from 19 , to 24 , id local str \"a_name_of_its_own\" }");
  EXPECT_NE(report(record, FMT_NUCLEOTIDE, MODE_ALL_ENTRIES)
                .find("join(complement(30..40),a_name_of_its_own:20..25)\n"),
            std::string::npos);
}

TEST(OlderFlatFile, NamesTheSequenceOfASiteByItsBestIdentifier) {
  const std::string inst =
      " inst { repr raw , mol dna , length 9 , seq-data iupacna \"ACGTACGTA\" }";
  // Point 4 with lim tr is the site between bases 5 and 6, printed as 5^6 and named by accession
  // and version. The plain point 6 on the same sequence keeps the name mine that the location
  // uses, and point 0 on the sequence itself needs no name.
  const std::string page = report(
      "Seq-entry ::= set { class other , seq-set { seq { id { local str \"a\" } ," + inst +
          " , annot { { data ftable { { data imp { key \"exon\" } , location mix {"
          " pnt { point 4 , id local str \"mine\" , fuzz lim tr } ,\n"
          " pnt { point 6 , id local str \"mine\" } , pnt { point 0 , id local str \"a\" } } } } } "
          "} } ,"
          " seq { id { local str \"mine\" , mardeck { accession \"AB000009\" , version 1 } } ," +
          inst + " } } }",
      FMT_NUCLEOTIDE, MODE_ALL_ENTRIES);
  EXPECT_NE(page.find("join(AB000009.1:5^6,mine:7,1)\n"), page.npos) << page;
}

TEST(OlderFlatFile, NamesAProteinByItsNumberWhenItHasNoAccession) {
  std::string record = kCatRecord;
  const std::string id = "mardeck { accession \"BAA00001\" , version 1 }";
  record.replace(record.find(id), id.size() + 2, "");  // with the comma behind it
  // The remaining places refer to the protein and have to follow its identifier. The loop ends
  // because the new text doesn't contain the old one.
  for (size_t at; (at = record.find(id)) != record.npos;) record.replace(at, id.size(), "kx 78");
  const std::string page = report(record, FMT_NUCLEOTIDE);
  EXPECT_NE(page.find("/protein_id=\"78\"\n"), page.npos) << page;
}

// Whatever else begins there, and in any order of the record.
TEST(OlderFlatFile, PutsAGeneBeforeItsCodingRegion) {
  const std::string at = " , location int { from 2 , to 13 , strand plus , id kx 77 } }";
  std::vector<std::string> features = {"{ data cdregion { }" + at,
                                       "{ data gene { locus \"a\" }" + at,
                                       "{ data imp { key \"misc_feature\" } , comment \"x\"" + at,
                                       "{ data imp { key \"sig_peptide\" }" + at};
  // next_permutation() goes through all orders only when it starts from the sorted one: here 4! =
  // 24.
  std::ranges::sort(features);
  do {
    std::string table;
    for (const std::string& one : features) table += (table.empty() ? "" : " , ") + one;
    const std::string page = report(
        "Seq-entry ::= seq { id { kx 77 } , inst { repr raw , mol dna , length 20 , seq-data "
        "iupacna \"ACGTACGTACGTACGTACGT\" } , annot { { data ftable { " +
            table + " } } } }",
        FMT_NUCLEOTIDE, MODE_ALL_ENTRIES);
    // The line break and the blanks find the key at the start of a feature, not the qualifier
    // /gene.
    const size_t gene = page.find("\n     gene "), coding_region = page.find("\n     CDS ");
    EXPECT_LT(gene, coding_region) << page;
    // A missing gene would fail above and a missing coding region here, as npos is greater than
    // any position.
    EXPECT_LT(coding_region,
              std::min(page.find("\n     misc_feature "), page.find("\n     sig_peptide ")))
        << page;
  } while (std::ranges::next_permutation(features).found);
}

TEST(OlderFlatFile, ASequenceOfOneBaseHasOneEnd) {
  const std::string page = report(
      "Seq-entry ::= seq { id { local str \"x\" } , inst { repr raw , mol dna , length 1 , "
      "seq-data "
      "iupacna \"A\" } , annot { { data ftable { { data imp { key \"exon\" } , location whole "
      "local "
      "str \"x\" } } } } }",
      FMT_NUCLEOTIDE, MODE_ALL_ENTRIES);
  EXPECT_NE(page.find("     exon            1\n"), page.npos) << page;
}

TEST(OlderFlatFile, HoldsWhatARecordSaysAsTextInHtml) {
  const std::string record = cat_record_with("first of two", "<b>&</b> kx");
  const OwnedEntry entry = read_record(record);
  // The 0 chooses no single sequence, and true asks for HTML.
  const auto html = SeqEntryToStrArrayEx(entry.get(), FMT_NUCLEOTIDE, 0, true);
  ASSERT_TRUE(html);
  const std::string page = joined(*html);
  EXPECT_NE(page.find("/note=\"&lt;b&gt;&amp;&lt;/b&gt; kx\"\n"), std::string::npos) << page;
  EXPECT_NE(page.find("ridive.cgi?id=9685\">Felis catus</a>\n"), std::string::npos);
  // The next report is plain again, and has as many lines.
  EXPECT_FALSE(get_www());
  const std::string plain = report(record, FMT_NUCLEOTIDE);
  EXPECT_NE(plain.find("/note=\"<b>&</b> kx\"\n"), std::string::npos);
  EXPECT_EQ(std::ranges::count(plain, '\n'), std::ranges::count(page, '\n'));
}

TEST(OlderFlatFile, MarksUpTheGenomeReportEvenWithoutLinks) {
  // The line breaks are markup and the record's angle brackets are escaped, though no HtmlReport
  // is made here.
  const std::string page =
      report(cat_record_with("Eukaryota; Metazoa", "A <b>; C"), FMT_GENOME_REPORT);
  EXPECT_NE(page.find("            <BR>Lineage: A &lt;b&gt;; C.<BR>\n"), std::string::npos) << page;
}

TEST(OlderFlatFile, TellsTheCodeOfAnOrganelle) {
  for (const char* organelle :
       {"source { genome mitochondrion ,", "modif { mitochondrial } , org {"}) {
    // Gives the organism two different codes, so that the page shows which one was taken: the 2 of
    // mgcode, not the 1 of gcode.
    std::string record = cat_record_with("div \"MAM\"", "gcode 1 , mgcode 2 , div \"MAM\"");
    // The first letter tells the two ways apart. The source is in the record already; for modif it
    // has to be rewritten.
    if (organelle[0] == 'm') {
      const size_t start = record.find("source {"), org = record.find("org {", start);
      record.replace(start, org + 5 - start, organelle);
      // Cuts the list of subtypes that belonged to the source, up to the publication, so that org
      // stands as a descriptor by itself.
      const size_t end = record.find(" } ,\n      subtype");
      record.replace(end, record.find("pub {", end) - end, " } ,\n    ");
    }
    EXPECT_TRUE(report(record, FMT_GENOME_REPORT)
                    .starts_with("  Mitochondrion <BR>Organism: Felis catus\n"
                                 "            <BR>Genetic Code: 2\n"))
        << report(record, FMT_GENOME_REPORT);
  }
}

TEST(OlderFlatFile, JoinsTheNotesOfASource) {
  const auto source = [](uint8_t format, uint8_t mode) {
    const std::string page =
        report(cat_record_with("{ subtype strain , subname \"Kitty\" }",
                               "{ subtype authority , subname \"L.\" } , { subtype other , subname "
                               "\"a~b\" } "),
               format, mode);
    return between(page, "/country=\"Norway\"\n", "     gene");
  };
  // The text of subtype other comes first, with its tilde kept, and the rest begins a new line.
  // With all entries, below, the same note has no specific_host.
  EXPECT_EQ(source(FMT_NUCLEOTIDE, MODE_STRICT),
            R"(                     /note="a~b
                     specific_host: none; authority: L."
)");
  EXPECT_EQ(source(FMT_NUCLEOTIDE, MODE_ALL_ENTRIES),
            R"(                     /note="a~b
                     authority: L."
)");
}

TEST(OlderFlatFile, LinksCrossReferencesToTheirRecords) {
  // The functions write into the printer's buffer, so they have to run between start and end; the
  // merged text is then owned here.
  const auto written = [](auto write) {
    ff_StartPrint(0, 0, 0, nullptr);
    write();
    ff_EndPrint();
    const Owned<char> text(ff_MergeString());
    return std::string(text.get());
  };
  const HtmlReport html(true);
  const std::string viewer = "<a href=\"/ostrel/viewer.fcgi?val=";
  EXPECT_EQ(written([] { www_pelgrith_kx("kx|77|vq|X1"); }), "kx|" + viewer + "77\">77</a>|vq|X1");
  EXPECT_EQ(written([] { www_pelgrith_kx("vq|X1"); }), "vq|X1");
  // The dot stays in the text and is left out of the link.
  EXPECT_EQ(written([] { www_xref("X1.", SEQID_MARDECK); }), viewer + "X1\">X1.</a>");
  EXPECT_EQ(written([] { www_xref("<X1>", SEQID_PRF); }), "&lt;X1&gt;");
  EXPECT_EQ(written([] { www_map("3q21"); }), "3q21");  // the address is a setting
  // What follows the names of flies has links of its own.
  EXPECT_EQ(written([] { www_db_xref("FLYBASE:FBgn1;MIM:12"); }),
            "FLYBASE:FBgn1;MIM:<a href=\"/ostrel/dispomim.cgi?id=12\">12</a>");
  EXPECT_EQ(written([] { www_note_kx("FlyBase: FBgn1; ZORV kx: 5, Jendral:7"); }),
            "FlyBase: FBgn1; ZORV kx: " + viewer + "5\">5</a>, Jendral:7");
  const auto contig = [] {
    www_StartBlock("<b>", "CONTIG");
    ff_AddString("join()");
  };
  // Three fixed blanks and three plain ones fill CONTIG up to 12 columns.
  EXPECT_EQ(written(contig), "<b>CONTIG</b>&nbsp;&nbsp;&nbsp;   join()");
  const auto button = [](uint8_t kind, uint8_t from) {
    return printed([&](std::FILE* file) { www_xref_button(file, "X1.", kind, from); });
  };
  const std::string image = "\"><img src=\"/cgi-bin/gorf/butt?X1.\" align=middle border=0></a>";
  // With kAnySequence the link goes without the dot, while the image keeps it; with SEQID_MARDECK,
  // below, it stays in both. The last button asks for SEQID_PRF with an identifier of SEQID_EMBL,
  // and nothing is written.
  EXPECT_EQ(button(kAnySequence, SEQID_EMBL), viewer + "X1" + image);
  EXPECT_EQ(button(SEQID_MARDECK, SEQID_PIR), viewer + "X1." + image);
  EXPECT_EQ(button(SEQID_PRF, SEQID_EMBL), "");
}

TEST(OlderFlatFile, ChoosesOneSequenceByItsNumber) {
  const OwnedEntry entry = read_record(kCatRecord);
  const auto protein = SeqEntryToStrArrayEx(entry.get(), FMT_PROTEIN, 78, false);
  ASSERT_TRUE(protein);
  EXPECT_TRUE(joined(*protein).starts_with("LOCUS       BAA00001")) << joined(*protein);
  // For an unknown number there is a post and no page; the collector is made before the call that
  // posts.
  const CollectedPosts posts;
  EXPECT_FALSE(SeqEntryToStrArrayEx(entry.get(), FMT_PROTEIN, 12345, false));
  EXPECT_NE(posts.lines().find("BioseqFind failed for 12345"), std::string::npos);
}

TEST(OlderFlatFile, HasNothingForAnUnknownFormat) {
  EXPECT_EQ(report(kCatRecord, 6), "");
  EXPECT_EQ(report(kCatRecord, FMT_NUCLEOTIDE_VARIANT), report(kCatRecord, FMT_NUCLEOTIDE));
}

TEST(OlderFlatFile, FailsWhenItCannotBeWritten) {
  const OwnedEntry entry = read_record(kCatRecord);
  // This device can be opened but refuses writes. As output is buffered, the error may show only
  // when the buffer is flushed, so a check of the single writes alone could miss it.
  std::FILE* full = std::fopen("/dev/full", "w");
  ASSERT_TRUE(full);
  EXPECT_FALSE(SeqEntryToFlat(entry.get(), full, FMT_NUCLEOTIDE, MODE_STRICT));
  std::fclose(full);
}

TEST(OlderFlatFile, PrintsAllEntriesOfASubmissionBehindItsBlock) {
  SubmitAsnLoad();
  std::string text = R"asn(Seq-submit ::= {
    sub { contact { name "A" , address { "B" } } , cit { authors { names str { "Miller A." } } ,
          date str "today" } , hup TRUE } ,
    data entrys {
      seq { id { local str "one" } , inst { repr raw , mol dna , length 4 , seq-data iupacna "ACGT" } } ,
      seq { id { local str "two" } , inst { repr raw , mol dna , length 4 , seq-data iupacna "ACGT" } ,
        annot { { data ftable { { data imp { key "misc_feature" } , comment "here" ,
          location int { from 1 , to 2 , id local str "two" } } } } } } } })asn";
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  const Owned<SeqSubmit, SeqSubmitFree> submission(SeqSubmitAsnRead(in->stream, nullptr));
  AsnIoMemClose(in);
  ASSERT_TRUE(submission);

  std::FILE* output = std::tmpfile();
  EXPECT_TRUE(SeqSubmitToFlat(submission.get(), output, MODE_ALL_ENTRIES, FMT_EMBL));
  std::string pages(4000, '\0');
  std::rewind(output);
  // Shortens the buffer to what was read; pages beyond 4000 characters would be cut off here.
  pages.resize(std::fread(pages.data(), 1, pages.size(), output));
  std::fclose(output);
  EXPECT_TRUE(pages.starts_with("Submit-block ::= {")) << pages;
  // The block is printed once, before the first entry, and not again before the second.
  EXPECT_EQ(pages.find("Submit-block", 1), std::string::npos);
  EXPECT_NE(pages.find("ID   one              confidential; DNA; UNA; 4 BP.\nXX\nAC   ;\n"),
            std::string::npos);
  EXPECT_EQ(pages.find("\nDT   "), std::string::npos);
  EXPECT_NE(pages.find("RA   Miller A.;\n"), std::string::npos);
  EXPECT_NE(pages.find("ID   two "), std::string::npos);
  EXPECT_NE(pages.find("FT   misc_feature    2..3\n"), std::string::npos);

  // A job can also be made straight from the submission, and its pages reach the second entry as
  // well.
  const auto job = Doz2azJobCreate(nullptr, submission.get(), nullptr, nullptr, FMT_NUCLEOTIDE,
                                   MODE_ALL_ENTRIES);
  ASSERT_TRUE(job);
  EXPECT_NE(joined(AjpToStrArray(*job)).find("LOCUS       two "), std::string::npos);
}

TEST(OlderFlatFile, SucceedsWhenSomeMembersOfASetHaveNothingToPrint) {
  const std::string record = kCatRecord;
  // The first member has no protein, so a protein report finds nothing to print in it; that alone
  // may not make the whole report fail.
  const OwnedEntry entry = read_record(
      "Seq-entry ::= set { class mardeck , seq-set { seq { id { mardeck { accession \"U12345\" } } "
      ", "
      "inst { repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\" } } , " +
      record.substr(record.find("set {")) + " } }");
  ASSERT_TRUE(entry);
  std::FILE* output = std::tmpfile();
  EXPECT_TRUE(SeqEntryToFlat(entry.get(), output, FMT_PROTEIN, MODE_STRICT));
  std::fclose(output);
}

struct Case {
  const char *old_text, *new_text, *expected;  // a part of the record, and a line of its page
};

// An update of 2001 lies before the creation on 12 April 2002, so the creation is printed; a date
// given as text loses what follows the year. A name of 18 letters loses its first two and keeps
// 16. The extra accession "bad" is dropped. With tech est the keyword STS goes and EST stays.
// Without a taxname the organism is called Felis sp. in both places.
TEST(OlderFlatFile, ReadsEachLineFromWhatTheRecordTells) {
  for (const Case& one : {
           // Dates: the latest, but never one before the creation; a text when there is no other.
           Case{"update-date std { year 2001 , month 3 , day 5 }",
                "update-date std { year 2001 } , create-date std { year 2002 , month 4 , day 12 }",
                "12-APR-2002\n"},
           Case{"update-date std { year 2001 , month 3 , day 5 }",
                "update-date str \"31-DEC-1999 ?\"", "31-DEC-1999\n"},
           Case{"update-date std { year 2001 , month 3 , day 5 }", "comment \"x\"",
                "01-JAN-1900\n"},
           // Names
           Case{"mardeck { accession \"AB123456\" , version 2 } , kx 77",
                "mardeck { name \"ABCDEFGHIJKLMNOPQR\" , accession \"AB123456\" , version 2 }",
                "LOCUS       CDEFGHIJKLMNOPQR"},
           Case{"molinfo { biomol genomic }",
                "mardeck { extra-accessions { \"U00001\" , \"bad\" } }",
                "ACCESSION   AB123456 U00001\n"},
           // Divisions
           Case{"molinfo { biomol genomic }", "molinfo { biomol mRNA , tech est }",
                "EST 05-MAR-2001"},
           Case{"genome mitochondrion ,", "origin synthetic ,", "SYN 05-MAR-2001"},
           // Keywords that the technique contradicts
           Case{"molinfo { biomol genomic }",
                "molinfo { biomol mRNA , tech est } , mardeck { keywords { \"STS\" , \"EST\" } }",
                "KEYWORDS    EST.\n"},
           // An organism that only has a common name
           Case{"taxname \"Felis catus\" , common \"cat\" ,", "common \"cat\" ,",
                "  ORGANISM  Mitochondrion Felis sp.\n"},
           Case{"taxname \"Felis catus\" , common \"cat\" ,", "common \"cat\" ,",
                "/organism=\"Felis sp.\"\n"},
       }) {
    const CollectedPosts posts;
    const std::string page = report(cat_record_with(one.old_text, one.new_text), FMT_NUCLEOTIDE);
    EXPECT_NE(page.find(one.expected), std::string::npos) << one.new_text << "\n" << page;
  }
}

}  // namespace
}  // namespace quorl

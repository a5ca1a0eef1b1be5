/*
 * Checks the pages that records are printed as: for nucleotides and proteins, in the European
 * style, as a table of features, and as ASN.1 or XML for other programs. A test usually changes a
 * few words in the text of a shared record, parses it, prints it with options from in() and looks
 * for the lines that should follow. Pages come whole from printed(), or block by block from a job
 * that asn2vqbk_setup makes. Reports for other programs are written to a temporary file and read
 * back from it. Hooks and settings that a test needs are its own to put in place and to remove.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <sstream>
#include <string>
#include <vector>

#include "align/rename_sequence.h"
#include "flatfile/blocks.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/lumedo_entry.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/exchange/flat_record.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "record_utils/publication_list.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/files/printed.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/flatfile/printed_pages.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

// Whatever isn't named here keeps the default of FFOptions; a test that needs a style, custom
// flags or extras sets them on the result.
FFOptions in(int32_t format, int32_t mode = FLATMODE_TOOL, uint32_t flags = 0) {
  FFOptions options;
  options.format = format;
  options.mode = mode;
  options.flags = flags;
  return options;
}

std::string cat_page(const FFOptions& options) {
  return printed(read_record(kCatRecord).get(), options);
}

using OwnedSubmission = Parsed<SeqSubmit, SeqSubmitFree>;
// The entries become members of a list, so they must come without the heading "Seq-entry ::= ".
// That is why callers cut off what stands before "set {".
OwnedSubmission submission_of(const std::string& entries) {
  SubmitAsnLoad();
  return {SeqSubmitAsnRead,
          "Seq-submit ::= { sub { contact { contact { name str \"A\" } } ,\n"
          "cit { authors { names str { \"A\" } } , date str \"2001\" } } , data entrys {\n" +
              entries + " } }"};
}

// The last of its entries is printed as it would be alone, with genes, products and gaps.
TEST(FlatFile, KnowsWhereInASubmissionAnEntryStands) {
  // Turns the plain sequence of 70 bases into one of two literals: the same 70 letters, and 20
  // positions without letters, 90 in all. The second literal is what prints as a gap. This needs
  // two replacements, one before the letters and one behind them.
  std::string cat = cat_record_with("repr raw , mol dna , length 70 , seq-data",
                                    "repr delta , mol dna , length 90 , ext delta {\n"
                                    "literal { length 70 , seq-data");
  const std::string end = "NNACGT\" }";
  cat.replace(cat.find(end), end.size(), end + " , literal { length 20 } } }");
  cat.erase(0, cat.find("set {"));
  const auto last_page = [](const std::string& entries) {
    const OwnedSubmission submission = submission_of(entries);
    // The data of a submission of entries is a chain linked by `next`, and the entry under test is
    // at its end.
    auto* entry = static_cast<SeqEntry*>(submission->data);
    while (entry->next) entry = entry->next;
    return printed(entry, in(FLAT_MARDECK));
  };
  const std::string alone = last_page(cat);
  // The page printed alone is the measure for the other one, so it has to show a gene, a product
  // and a gap. Otherwise two equally poor pages would pass as equal.
  for (const std::string part : {"/gene=\"catA\"", "/translation=\"MKL\"", "gap    "}) {
    EXPECT_NE(alone.find(part), alone.npos) << alone;
  }
  EXPECT_EQ(last_page("seq { id { local str \"x\" } , inst { repr virtual , mol dna } } ,\n" + cat),
            alone);
}

TEST(FlatFile, ATableNamesReferencesByTheirNumbers) {
  // Gives the article a number, which is what the table prints in place of authors and title.
  std::string cat = cat_record_with("pub { pub { article {", "pub { pub { lmid 5 , article {");
  cat.erase(0, cat.find("set {"));
  const OwnedSubmission submission = submission_of(cat);
  FFOptions options = in(FLAT_TABLE);
  // Asks for the references. The one found covers the whole sequence, 1 to 70, and stands before
  // the features.
  options.custom = FLATTABLE_REFERENCES;
  const std::string table = printed(static_cast<SeqEntry*>(submission->data), options);
  EXPECT_NE(table.find("\n1\t70\tREFERENCE\n\t\t\tlmid\t5\n3\t14\tgene\n"), table.npos) << table;
}

TEST(FlatFile, PrintsANucleotideAsBiologistsKnowIt) {
  // Positions in records count from 0 and on pages from 1, so the gene from 2 to 13 prints as
  // 3..14. Those twelve bases read atg aaa ctt taa, which gives MKL and a stop. The base counts
  // add up to the length: 20 + 15 + 16 + 17 + 2 = 70. The spaces behind ORIGIN belong to the
  // expected text, so an editor that trims line ends would break this test.
  EXPECT_EQ(cat_page(in(FLAT_MARDECK)),
            R"(LOCUS       AB123456                  70 bp    DNA     linear   MAM 05-MAR-2001
DEFINITION  Felis catus genes.
ACCESSION   AB123456
VERSION     AB123456.2  KX:77
KEYWORDS    .
SOURCE      mitochondrion Felis catus (cat)
  ORGANISM  Felis catus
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
                     /mol_type="genomic DNA"
                     /strain="Tom"
                     /strain="Kitty"
                     /host="none"
                     /db_xref="taxon:9685"
                     /country="Norway"
     gene            3..14
                     /gene="catA"
                     /gene_synonym="tomA"
                     /gene_synonym="tomB"
     CDS             3..14
                     /gene="catA"
                     /gene_synonym="tomA"
                     /gene_synonym="tomB"
                     /EC_number="1.1.1.1"
                     /codon_start=1
                     /transl_table=2
                     /product="purr protein"
                     /protein_id="BAA00001.1"
                     /db_xref="KX:78"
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

TEST(FlatFile, PrintsTheSameInTheEuropeanStyle) {
  // The count at the end of a line of bases tells how many have been shown, 60 and then 70, where
  // the other style numbers the first base of a line, 1 and 61. Authors lose the comma behind the
  // surname, and the organelle moves from the source to a line of its own.
  EXPECT_EQ(cat_page(in(FLAT_EMBL)), R"(ID   AB123456; SV 2; linear; genomic DNA; STD; MAM; 70 BP.
XX
AC   AB123456;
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
FT                   /organism="Felis catus"
FT                   /organelle="mitochondrion"
FT                   /mol_type="genomic DNA"
FT                   /strain="Tom"
FT                   /strain="Kitty"
FT                   /host="none"
FT                   /db_xref="taxon:9685"
FT                   /country="Norway"
FT   gene            3..14
FT                   /gene="catA"
FT                   /gene_synonym="tomA"
FT                   /gene_synonym="tomB"
FT   CDS             3..14
FT                   /gene="catA"
FT                   /gene_synonym="tomA"
FT                   /gene_synonym="tomB"
FT                   /EC_number="1.1.1.1"
FT                   /codon_start=1
FT                   /transl_table=2
FT                   /product="purr protein"
FT                   /protein_id="BAA00001.1"
FT                   /db_xref="KX:78"
FT                   /translation="MKL"
FT   repeat_region   complement(join(20..25,30..40))
FT                   /note="first of two"
FT                   /rpt_type=tandem
FT                   /rpt_type=inverted
XX
SQ   Sequence 70 BP; 20 A; 15 C; 16 G; 17 T; 2 other;
     acatgaaact ttaaggacgt acgtacgtac gtacgtacgt acgtacgtac gtacgtacgt        60
     acgtnnacgt                                                               70
//
)");
}

TEST(FlatFile, PrintsAProteinWithWhatCodesForIt) {
  // Positions are those of the protein: the twelve bases of the coding region are three residues
  // and a stop, so the feature prints as 1..3, and its place on the nucleotides is kept in
  // /coded_by. The gene has no feature here and is told by the coding region.
  EXPECT_EQ(cat_page(in(FLAT_PELGRITH)),
            R"(LOCUS       BAA00001                   3 aa            linear   MAM 05-MAR-2001
DEFINITION  purr protein [Felis catus].
ACCESSION   BAA00001
VERSION     BAA00001.1  KX:78
DBSOURCE    accession AB123456.2
KEYWORDS    .
SOURCE      mitochondrion Felis catus (cat)
  ORGANISM  Felis catus
            Eukaryota; Metazoa.
REFERENCE   1  (residues 1 to 3)
  AUTHORS   Smith,J.R., Miller,A. and Jones,B. Jr.
  TITLE     On cats
  JOURNAL   J. Cats 7, 123-145 (2001)
COMMENT     Method: conceptual translation.
FEATURES             Location/Qualifiers
     source          1..3
                     /organism="Felis catus"
                     /organelle="mitochondrion"
                     /strain="Tom"
                     /strain="Kitty"
                     /host="none"
                     /db_xref="taxon:9685"
                     /country="Norway"
     Protein         1..3
                     /product="purr protein"
                     /EC_number="1.1.1.1"
     CDS             1..3
                     /gene="catA"
                     /gene_synonym="tomA"
                     /gene_synonym="tomB"
                     /coded_by="AB123456.2:3..14"
                     /transl_table=2
ORIGIN      
        1 mkl
//
)");
}

// The cell cuts a signal peptide off, or else the first methionine.
TEST(FlatFile, WeighsTheProteinsOfCuratedRecords) {
  // Gives the weight that the protein's page prints, or "none". Further features go in front of
  // the protein feature of the record.
  const auto weight = [](const char* more_features) {
    std::string record =
        cat_record_with("{ data prot { name { \"purr protein\" }",
                        std::string(more_features) + "{ data prot { name { \"purr protein\" }");
    // The accession is changed wherever it occurs, because the product and the locations of the
    // features must still lead to the protein. The new text doesn't contain the old one, so the
    // loop comes to an end without stepping on.
    const std::string old_id = "mardeck { accession \"BAA00001\"";
    for (size_t at = 0; (at = record.find(old_id, at)) != record.npos;) {
      record.replace(at, old_id.size(), "other { accession \"NP_000001\"");
    }
    const std::string page = printed(read_record(record).get(), in(FLAT_PELGRITH));
    const size_t at = page.find("/calculated_mol_wt=");
    // 19 is the length of "/calculated_mol_wt=", so what is left is the number up to the end of
    // the line.
    return at == page.npos ? "none" : page.substr(at + 19, page.find('\n', at) - at - 19);
  };
  // MKL loses its M. K and L weigh about 146.2 and 131.2, less 18.0 for the water that their bond
  // sets free, which makes 259.
  EXPECT_EQ(weight(""), "259");  // KL
  // The signal peptide covers the residues 0 and 1, M and K, so a single L of about 131.2 is left.
  EXPECT_EQ(weight("{ data prot { processed signal-peptide } , location int { from 0 , to 1 , "
                   "id other { accession \"NP_000001\" , version 1 } } } , "),
            "131");  // L
  // The record as it is has a protein feature on its page, too, but no weight: that is kept for
  // the ids changed above.
  EXPECT_NE(cat_page(in(FLAT_PELGRITH)).find("Protein"), std::string::npos);
  EXPECT_EQ(cat_page(in(FLAT_PELGRITH)).find("mol_wt"), std::string::npos);
}

TEST(FlatFile, PrintsATableOfFeatures) {
  // Columns are parted by tabs. On the minus strand the first number is the larger one and the
  // pieces come in reading order, so complement(join(20..25,30..40)) becomes 40 30 and then 25 20.
  // The value (tandem,inverted) stays in one piece here, while the page makes two qualifiers of
  // it.
  EXPECT_EQ(cat_page(in(FLAT_TABLE, FLATMODE_DUMP)), R"(>Feature vq|AB123456.2|
1	70	source
			organism	Felis catus
			strain	Tom
			nat_host	none
			strain	Kitty
			country	Norway
3	14	gene
			gene	catA
			gene_syn	tomA
			gene_syn	tomB
3	14	CDS
			product	purr protein
			EC_number	1.1.1.1
			protein_id	vq|BAA00001.1|
40	30	repeat_region
25	20
			note	first of two
			rpt_type	(tandem,inverted)
)");
}

// Each format and mode, from the stream and block by block, in any order.
TEST(FlatFile, BlocksSayWhatTheStreamSays) {
  const OwnedEntry record = read_record(kCatRecord);
  // The hash over the written record, taken again at the end, shows that printing in any format or
  // mode leaves the record as it was.
  const uint32_t before = AsnIoHash<SeqEntry>(record.get(), SeqEntryAsnWrite);
  // Both loops count on the constants being consecutive. A format or mode added behind the last
  // one isn't covered until the bound is moved.
  for (int32_t format = FLAT_MARDECK; format <= FLAT_TABLE; ++format) {
    for (int32_t mode = FLATMODE_RELEASE; mode <= FLATMODE_DUMP; ++mode) {
      SCOPED_TRACE("format " + std::to_string(format) + " mode " + std::to_string(mode));
      const auto job =
          asn2vqbk_setup(nullptr, record_of<BioseqSet>(record.get()), nullptr, in(format, mode));
      ASSERT_TRUE(job);
      std::string blocks;
      // Blocks are asked for from last to first and put together from the front, so a block that
      // depended on an earlier one having been formatted would differ from the stream.
      for (auto i = paragraph_count(*job); i-- > 0;) {
        blocks.insert(0, *asn2vqbk_format(*job, i));
      }
      // One past the last block there is no text, and that is told by an empty result.
      EXPECT_FALSE(asn2vqbk_format(*job, paragraph_count(*job)));
      EXPECT_EQ(blocks, printed(record.get(), in(format, mode)));
    }
  }
  EXPECT_EQ(AsnIoHash<SeqEntry>(record.get(), SeqEntryAsnWrite), before);
}

TEST(FlatFile, AnItemLeadsToWhatWasMadeFromIt) {
  const OwnedEntry record = read_record(kCatRecord);
  const auto job =
      asn2vqbk_setup(nullptr, record_of<BioseqSet>(record.get()), nullptr, in(FLAT_MARDECK));
  ASSERT_TRUE(job);
  int coding_regions = 0;
  for (int32_t i = 0; i < paragraph_count(*job); ++i) {
    const ItemRef item = paragraph_info(*job, i).item;
    // The way back from paragraph_info: a paragraph must be found among those of its own item,
    // exactly once, and the list is in the order of the page.
    const std::vector<int32_t> found = paragraphs_of(*job, item);
    EXPECT_TRUE(std::ranges::is_sorted(found));
    EXPECT_EQ(std::ranges::count(found, i), 1);
    if (!asn2vqbk_format(*job, i)->starts_with("     CDS ")) continue;
    // The coding region makes a single paragraph, so its item leads to that one alone.
    EXPECT_EQ(found, std::vector<int32_t>{i});
    ++coding_regions;
    // An item number that the record doesn't have leads nowhere.
    EXPECT_TRUE(paragraphs_of(*job, {item.entity_id, item.item_type, 99}).empty());
  }
  // Without this the checks inside the loop could be skipped and the test still pass.
  EXPECT_EQ(coding_regions, 1);
}

TEST(FlatFile, ShowsAStretchInItsOwnCoordinates) {
  const OwnedEntry record = read_record(kCatRecord);
  const Bioseq* sequence = FindNucBioseq(record.get());
  // The stretch is 10 to 35 in page positions, 26 bases read backwards, so base p prints as 36 -
  // p. The repeat on 20..25 becomes 11..16, and of 30..40 only 30..35 is left, which becomes
  // <1..6. Since it lay on the other strand, it now loses its complement. The gene on 3..14 keeps
  // 10..14, becomes 22..26 on the complement, and has its mark at 26, where it was cut.
  const Owned<SeqLoc, SeqLocFree> stretch(SeqLocIntNew(9, 34, STRAND_MINUS, sequence->id));
  const std::string page = printed(nullptr, in(FLAT_MARDECK), stretch.get());
  for (const char* line : {
           "LOCUS       AB123456                  26 bp",
           "ACCESSION   AB123456 REGION: complement(10..35)\n",
           "     repeat_region   join(<1..6,11..16)\n",
           "     gene            complement(22..>26)\n",
           "        1 cgtacgtacg tacgtacgtc cttaaa\n//\n",
       }) {
    EXPECT_NE(page.find(line), page.npos) << line << page;
  }
  // The whole sequence, forwards, is no different from a page without a stretch, down to the
  // ACCESSION line.
  const Owned<SeqLoc, SeqLocFree> whole(SeqLocIntNew(0, 69, STRAND_PLUS, sequence->id));
  EXPECT_EQ(printed(nullptr, in(FLAT_MARDECK), whole.get()), cat_page(in(FLAT_MARDECK)));
}

TEST(FlatFile, WhatLiesOnBothStrandsIsCutWhereTheStretchBegins) {
  const OwnedEntry record =
      read_record(cat_record_with("to 13 , strand plus", "to 13 , strand both"));
  // Eight bases read backwards: base p becomes 9 - p. Of the gene on 3..14 the part 3..8 is left,
  // which turns into 1..6. The cut was at 8, so the mark comes to stand at 1, and a location on
  // both strands gets no complement.
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(0, 7, STRAND_MINUS, FindNucBioseq(record.get())->id));
  const std::string page = printed(nullptr, in(FLAT_MARDECK), stretch.get());
  EXPECT_NE(page.find("     gene            <1..6\n"), page.npos) << page;
}

TEST(FlatFile, ShowsStretchesOfACircle) {
  const auto interval = [](const std::string& range) {
    return " , location int { " + range + " , id local str \"x\" } ";
  };
  const auto gene = [](const std::string& name) {
    return "{ data gene { locus \"" + name + "\" }";
  };
  // The circle has 40 bases. One gene lies before the origin, one behind it, one runs over it in
  // two intervals, and one lies in neither half of the stretch, in the same place as a
  // publication.
  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { local str \"x\" } , inst { repr raw , mol dna , length 40 ,\n"
      "topology circular , seq-data iupacna \"ACGTACGTACACGTACGTACACGTACGTACACGTACGTAC\" } ,\n"
      "annot { { data ftable {\n" +
      gene("before") + interval("from 32 , to 34") + "} ,\n" + gene("behind") +
      interval("from 4 , to 12") + "} ,\n" + gene("elsewhere") + interval("from 15 , to 20") +
      "} ,\n" + gene("over") +
      " , location packed-int {\n{ from 36 , to 39 , id local str \"x\" } ,\n"
      "{ from 0 , to 1 , id local str \"x\" } } } ,\n"
      "{ data pub { pub { gen { cit \"Unpublished\" , authors { names str { \"A\" } } } } }\n" +
      interval("from 15 , to 20") + "} } } } }");
  const SeqId* id = record_of<Bioseq>(record.get())->id;
  // Ten bases before the origin and ten behind it, in this order. Only the mix is owned here; its
  // intervals hang on it as a chain.
  Owned<SeqLoc, SeqLocFree> over_origin(new_record<SeqLoc>());
  over_origin->choice = SEQLOC_MIX;
  SeqLoc* parts = SeqLocIntNew(30, 39, STRAND_PLUS, id);
  parts->next = SeqLocIntNew(0, 9, STRAND_PLUS, id);
  over_origin->data.pointer_value = parts;
  std::string page = printed(nullptr, in(FLAT_MARDECK), over_origin.get());
  // Bases 31 to 40 become 1 to 10, and 1 to 10 become 11 to 20. The gene at 33..35 thus prints as
  // 3..5. The one over the origin has 7..10 and 11..12, which join to 7..12. The one on 5..13
  // starts at 15 and is cut at 20.
  for (const char* location : {"3..5", "7..12", "15..>20"}) {
    EXPECT_NE(page.find(std::string("     gene            ") + location + "\n"), page.npos)
        << location << page;
  }
  // What lies outside the stretch must be missing, be it a feature or a reference.
  for (const char* other : {"elsewhere", "REFERENCE"})
    EXPECT_EQ(page.find(other), page.npos) << page;
  // Before the origin, of what runs over it.
  const Owned<SeqLoc, SeqLocFree> at_end(SeqLocIntNew(30, 38, STRAND_PLUS, id));
  // This stretch ends one base before the origin, at 39, so the gene that begins at 37 shows 7..9
  // and is marked as going on.
  page = printed(nullptr, in(FLAT_MARDECK), at_end.get());
  EXPECT_NE(page.find("     gene            7..>9\n"), page.npos) << page;
}

// The whole is built from two parts; its gene lies on the second one.
TEST(FlatFile, ShowsWhatLiesOnPartsInPositionsOfTheWhole) {
  // Builds a whole of 20 bases from two parts of 10. The caller says how the whole refers to the
  // parts, so the same record can be tried as a segmented and as a delta sequence. The gene is
  // given on AB000002 only.
  const auto record_of_parts = [](const std::string& whole) {
    const auto part = [](const std::string& accession) {
      return "seq { id { mardeck { accession \"" + accession +
             "\" } } , inst { repr raw , mol dna , length 10 , seq-data iupacna \"ACGTACGTAC\" } }";
    };
    return read_record(
        "Seq-entry ::= set { class segset , seq-set {\n"
        "seq { id { mardeck { accession \"AH000001\" } } , inst {\n" +
        whole + " } } , set { class parts , seq-set {\n" + part("AB000001") + " ,\n" +
        part("AB000002") +
        " } } } ,\n"
        "annot { { data ftable { { data gene { locus \"a\" } ,\n"
        "location int { from 2 , to 5 , id mardeck { accession \"AB000002\" } } } } } } }");
  };
  const std::string first = "int { from 0 , to 9 , id mardeck { accession \"AB000001\" } }",
                    second = "int { from 0 , to 9 , id mardeck { accession \"AB000002\" } }";
  const OwnedEntry segmented = record_of_parts("repr seg , mol dna , length 20 , ext seg { " +
                                               first + " ,\n" + second + " }");
  // Its end is cut off, and that alone.
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(9, 14, STRAND_MINUS, FindNucBioseq(segmented.get())->id));
  // On the whole the gene lies at 13..16. The stretch is 10..15 read backwards, so base p becomes
  // 16 - p: 13..15 turns into 1..3. Base 16 is outside, which puts the mark at 1, while the other
  // end is intact and has none.
  const std::string page = printed(nullptr, in(FLAT_MARDECK), stretch.get());
  EXPECT_NE(page.find("     gene            complement(<1..3)\n"), page.npos) << page;

  // For the delta sequence the features of its parts are asked for by flag and style. The gene at
  // 2 to 5 of the second part moves by the 10 bases of the first, which gives 13..16 on the page.
  FFOptions options = in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_CONTIG_FEATURES);
  options.style = FLATSTYLE_MASTER;
  const OwnedEntry assembled = record_of_parts(
      "repr delta , mol dna , length 20 , ext delta { loc " + first + " ,\nloc " + second + " }");
  const std::string whole = printed(assembled.get(), options);
  EXPECT_NE(whole.find("     gene            13..16\n"), whole.npos) << whole;
}

// What a caller fetches for a protein: a site of it.
ValNode* fetch_site(int32_t number, void* data) {
  // Only 78, the number of the protein, has something to fetch; the nucleotides, 77, get nothing
  // and aren't counted.
  if (number != 78) return nullptr;
  ++*static_cast<int*>(data);
  const Owned<SeqEntry, SeqEntryFree> holder = read_record(R"(Seq-entry ::= seq {
    id { local str "holder" } , inst { repr virtual , mol aa } ,
    annot { { data ftable { { data site active ,
      location pnt { point 1 , id mardeck { accession "BAA00001" , version 1 } } } } } } })");
  Bioseq* sequence = BioseqNew();
  // Moves the annotations over to the new sequence. With a plain copy of the pointer, the holder
  // would free them at the end of this function while the result still used them.
  std::swap(sequence->annot, record_of<Bioseq>(holder.get())->annot);
  return ValNodeAddPointer(nullptr, 0, sequence);
}

TEST(FlatFile, ShowsWhatIsFetchedForAProteinOnItsNucleotides) {
  const OwnedEntry record = read_record(kCatRecord);
  int fetched = 0;
  // The options hold only a pointer to this, and it in turn a pointer to the counter, so both are
  // declared before the report and outlive it.
  FFExtra extra;
  extra.fetch_annotations = fetch_site;
  extra.fetch_data = &fetched;
  FFOptions options = in(FLAT_MARDECK);
  options.extra = &extra;
  const OwnedReport report =
      asn2vqbk_setup(nullptr, record_of<BioseqSet>(record.get()), nullptr, options);
  std::string page;
  for (int32_t i = 0; i < paragraph_count(*report); ++i) page += *asn2vqbk_format(*report, i);
  // The site is at residue 1 counted from 0, the second one. The coding region starts at base 3,
  // so the second codon is 6..8. The feature takes on the gene that lies there, too.
  EXPECT_NE(page.find("     misc_feature    6..8\n"
                      "                     /gene=\"catA\"\n"),
            page.npos)
      << page;
  // One call for the protein has to do, however many blocks are formatted afterwards.
  EXPECT_EQ(fetched, 1);
}

TEST(FlatFile, TextsOfARecordStayTextInHtml) {
  const auto page_with = [](const char* comment) {
    return printed(read_record(cat_record_with("Grown in the dark.", comment)).get(),
                   in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_HTML));
  };
  // The comment brings a link of its own, which must come out as visible text, and a bare address,
  // which the printer may turn into a link.
  std::string page = page_with("a<b & <a href=http://evil/>see</a> http://ok.org/x.");
  EXPECT_EQ(page.find("<a href=http"), page.npos);
  EXPECT_NE(page.find("a&lt;b &amp; &lt;a"), page.npos) << page;
  // The period that ends the sentence is no part of the address and stays behind the link.
  EXPECT_NE(page.find("<a href=\"http://ok.org/x\">http://ok.org/x</a>."), page.npos) << page;
  // A text with script in it has no links at all.
  page = page_with("<Script>x</script> http://ok.org/x.");
  EXPECT_NE(page.find("COMMENT     &lt;Script&gt;x&lt;/script&gt; http://ok.org/x.\n"), page.npos);
  // The table has a way of its own to write values, so escaping is checked there as well.
  const OwnedEntry record = read_record(cat_record_with("purr protein", "<script>purr</script>"));
  page = printed(record.get(), in(FLAT_TABLE, FLATMODE_TOOL, FLAT_HTML));
  EXPECT_NE(page.find("\tproduct\t&lt;script&gt;purr&lt;/script&gt;\n"), page.npos) << page;
}

// The literature database knows one work.
LumedoEntry* fetch_work(int32_t number) {
  // Null says that the database doesn't have the work.
  if (number != 5) return nullptr;
  std::string text = R"(Cit-art ::= { title { name "On fetching" } ,
    authors { names std { { name name { last "Rex" , initials "T." } } } } ,
    from journal { title { iso-jta "J. Dogs" } , imp { date std { year 1999 } , volume "1" } } })";
  objlumdoAsnLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  LumedoEntry* entry = LumedoEntryNew();
  // The article hangs two levels deep, in the `cit` of the inner entry, and the rest of both
  // entries stays as their constructors leave it.
  entry->phrent = PharlitEntryNew();
  entry->phrent->cit = CitArtAsnRead(in->stream, nullptr);
  AsnIoMemClose(in);
  return entry;
}

TEST(FlatFile, TellsOfAWorkThatTheRecordOnlyNumbers) {
  // Puts a publication with nothing but the number 5 in front of the article. Its authors, title
  // and journal can then come only from the fetched work.
  const OwnedEntry record = read_record(
      cat_record_with("pub { pub { article {", "pub { pub { lmid 5 } } ,\n pub { pub { article {"));
  set_lumedo_fetch(fetch_work);
  const std::string page = printed(record.get(), in(FLAT_MARDECK));
  // The hook is shared by the whole program. Left in place, it would serve later tests that use
  // the number 5, too.
  set_lumedo_fetch(nullptr);
  EXPECT_NE(page.find("  AUTHORS   Rex,T.\n"
                      "  TITLE     On fetching\n"
                      "  JOURNAL   J. Dogs 1 (1999)\n"
                      "   LUMEDO   5\n"),
            page.npos)
      << page;
}

// Of a genome with its transcripts and their proteins, each names the others.
TEST(FlatFile, ATableOfAGenomeNamesItsProducts) {
  const OwnedEntry record = read_record(R"(Seq-entry ::= set { class gen-prod-set , seq-set {
    seq { id { other { accession "NC_000001" } } , descr { molinfo { biomol genomic } } ,
      inst { repr raw , mol dna , length 12 , seq-data iupacna "ATGAAACTTTAA" } ,
      annot { { data ftable {
        { data rna { type mRNA } , product whole other { accession "NM_000001" } ,
          location int { from 0 , to 11 , id other { accession "NC_000001" } } } } } } } ,
    set { class nuc-prot , seq-set {
      seq { id { other { accession "NM_000001" } } , descr { molinfo { biomol mRNA } } ,
        inst { repr raw , mol rna , length 12 , seq-data iupacna "ATGAAACTTTAA" } } ,
      seq { id { other { accession "NP_000001" } } , descr { molinfo { biomol peptide } } ,
        inst { repr raw , mol aa , length 3 , seq-data zorveaa "MKL" } } } ,
      annot { { data ftable {
        { data cdregion { } , product whole other { accession "NP_000001" } ,
          location int { from 0 , to 11 , id other { accession "NM_000001" } } } } } } } } })");
  // The feature on the genome names only its transcript. The protein is found one step further on:
  // NM_000001 has a coding region of its own in the inner set, whose product is NP_000001.
  EXPECT_EQ(printed(record.get(), in(FLAT_TABLE)),
            ">Feature tvl|NC_000001|\n1\t12\tmRNA\n"
            "\t\t\ttranscript_id\ttvl|NM_000001|\n"
            "\t\t\tprotein_id\ttvl|NP_000001|\n");
}

// A record whose only reference is with its nucleotides, or another text in its place.
std::string record_with_publication(const std::string& publication) {
  std::string record = kCatRecord;
  // The article belongs to the part of the text that ends at the date, so cutting up to there
  // removes it together with its comma.
  const size_t start = record.find("pub { pub { article {"), end = record.find("update-date");
  record.erase(start, end - start);
  const std::string title = "title \"Felis catus genes\" ,";
  // The new reference goes behind the title of the nucleotides. The comma after it is added here,
  // so the caller gives the publication alone, or another descriptor in its place.
  return record.replace(record.find(title), title.size(), title + "\n" + publication + " ,\n");
}

TEST(FlatFile, AProteinTakesTheReferencesOfItsNucleotides) {
  const std::string page = printed(
      read_record(record_with_publication(
                      "pub { pub { gen { cit \"Unpublished\" , authors { names str { \"Rex\" "
                      "} } } } }"))
          .get(),
      in(FLAT_PELGRITH));
  // The reference is numbered and placed as one of the protein: residues 1 to 3, not bases 1 to
  // 70.
  EXPECT_NE(page.find("\nREFERENCE   1  (residues 1 to 3)\n  AUTHORS   Rex.\n"), page.npos) << page;
}

// On a circle a gene in pieces may begin and end between them, or run over the origin.
TEST(FlatFile, AProteinOfACircleTakesTheReferencesOfEachPieceOfItsGene) {
  // All pieces lie on the minus strand, so the gene is read from high positions to low ones.
  const auto at = [](int from, int to) {
    return "int { from " + std::to_string(from) + " , to " + std::to_string(to) +
           " , strand minus , id local str \"n\" }";
  };
  // A publication about a single base. 5 lies in the piece 4 to 9, 25 in the piece 22 to 27, and
  // 40 in no piece.
  const auto publication = [&](int number, int place) {
    return "{ data pub { pub { lmid " + std::to_string(number) + " } } , location " +
           at(place, place) + " } ,\n";
  };
  // Read backwards, the step from the piece at 4 to the one at 22 leads over the origin of this
  // circle of 71 bases. The second row has only these two pieces; the first has another before
  // them.
  for (const std::string& pieces :
       {at(11, 13) + " , " + at(4, 9) + " , " + at(22, 27), at(4, 9) + " , " + at(22, 27)}) {
    const std::string page = printed(
        read_record("Seq-entry ::= set { class nuc-prot , seq-set { seq { id { local str \"n\" } , "
                    "inst { repr virtual , mol dna , length 71 , topology circular } ,\n"
                    "annot { { data ftable { " +
                    publication(5, 5) + publication(6, 25) + publication(7, 40) +
                    "{ data cdregion { } , product whole local str \"p\" , location mix { " +
                    pieces +
                    " } } } } } } ,\nseq { id { local str \"p\" } , inst { repr virtual , mol aa , "
                    "length 5 } } } }")
            .get(),
        in(FLAT_PELGRITH));
    std::string numbers;
    for (size_t place = 0; (place = page.find("LUMEDO   ", place)) != page.npos; ++place) {
      // 9 is the length of "LUMEDO   ", and two characters are a digit and its line break, so a
      // longer number would spoil the comparison.
      numbers += page.substr(place + 9, 2);
    }
    // Number 7 must be missing. Base 40 lies between the pieces, and one range from the first
    // piece to the last would have taken it in.
    EXPECT_EQ(numbers, "5\n6\n") << page;
  }
}

TEST(FlatFile, OwnersOfAPatentStandBeforeTheirAddress) {
  const std::string page =
      printed(read_record(record_with_publication(R"(pub { pub { patent { title "Cats" ,
          authors { names str { "Smith" } } , country "EP" , doc-type "A" , number "5" ,
          assignees { names std { { name name { last "Rex" } } , { name consortium "Cat Club" } } ,
            affil std { affil "Purr Ltd" , city "Oslo" , street "1 Main St" } } } } })"))
                  .get(),
              in(FLAT_MARDECK));
  // Names are joined by bare semicolons, the parts of the address by a semicolon and a space. The
  // street comes before the city, though the record has them the other way round.
  EXPECT_NE(page.find("\n            Rex;Cat Club;Purr Ltd; 1 Main St; Oslo\n"), page.npos) << page;
}

struct Change {
  const char *old_text, *new_text;
};
// Applies the changes one after the other, so a later one sees the result of the earlier ones.
// Each replaces its text wherever it occurs, and a text that isn't found changes nothing and gives
// no warning. The old text must not be empty, since it would be found for ever.
std::string changed_record(std::initializer_list<Change> changes) {
  std::string record = kCatRecord;
  for (const auto& [old_text, new_text] : changes) {
    // Steps over the new text. Several changes put something in front of a text and repeat that
    // text, which would otherwise be found and replaced again without end.
    for (size_t at = 0; (at = record.find(old_text, at)) != record.npos;
         at += std::strlen(new_text)) {
      record.replace(at, std::strlen(old_text), new_text);
    }
  }
  return record;
}

TEST(FlatFile, OddRecordsReadAsTheirUsersExpect) {
  // Used by two rows that each add one more change: the sequence counts as synthetic in one and as
  // a survey in the other.
  constexpr Change kSurvey = {"molinfo { biomol genomic }",
                              "molinfo { biomol genomic , tech survey }"};
  constexpr Change kCurated = {"mardeck { accession \"AB123456\" , version 2 }",
                               "other { accession \"NM_123456\" , version 2 }"};
  // A row is read as a sentence: what holds, how the record is changed for it, and a piece of the
  // page that proves it. In the row on uncertain points, 50 and 54 are 51 and 55 on the page, and
  // plus or minus 1 makes them (50.52) and (54.56). In the one on primers, "ac::gt" has an empty
  // second place, so the name b, which belongs there, is printed without a sequence between the
  // pairs of a and c.
  const struct {
    const char* what;
    // The arrays behind these lists live as long as the table, since the table is initialised with
    // them directly.
    std::initializer_list<Change> changes;
    FFOptions options;
    // Many of these begin or end with a line break. That is what shows that nothing more stands on
    // the line, or that the next line follows at once.
    const char* expected;
  } rows[] = {
      {"a value of quotes is an empty one",
       {{"\"(tandem,inverted)\" }",
         "\"tandem\" } , { qual \"standard_name\" , val \"\"\"\"\"\" }"}},
       in(FLAT_MARDECK),
       "/standard_name=\"\"\n"},
      {"a codon keeps its quotes",
       {{"\"(tandem,inverted)\" }",
         "\"tandem\" } , { qual \"codon\" , val \"(seq:\"\"cug\"\",aa:Ser)\" }"}},
       in(FLAT_MARDECK),
       "/codon=(seq:\"cug\",aa:Ser)\n"},
      {"what people made is no survey",
       {kSurvey, {"genome mitochondrion ,", "genome mitochondrion , origin synthetic ,"}},
       in(FLAT_MARDECK),
       "linear   SYN 05-MAR-2001\n"},
      {"unless it lives",
       {kSurvey, {"{ subtype country , name \"Norway\" }", "{ subtype transgenic , name \"\" }"}},
       in(FLAT_MARDECK),
       "linear   GSS 05-MAR-2001\n"},
      {"of one work, what is known stands before its number",
       {kCurated,
        {"pub { pub { article {",
         "pub { pub { lmid 5 } } ,\n"
         "pub { pub { gen { cit \"Unpublished\" , title \"On mice\" } , lmid 5 } } ,\n"
         "pub { pub { article {"}},
       in(FLAT_MARDECK),
       "  TITLE     On mice\n  JOURNAL   Unpublished\n   LUMEDO   5\nREFERENCE   3"},
      {"an accession that isn't told leaves its mark",
       {{"mardeck { accession \"AB123456\" , version 2 }", "local str \"cat\""}},
       in(FLAT_EMBL),
       "\nAC   ;\n"},
      {"linked records are told by the first of each list",
       {{"comment \"Grown in the dark.\"",
         "user { type str \"DBLink\" , data { { label str \"Quillory\" , num 3 , data ints { 5 , 0 "
         ", "
         "7 } } , { label str \"Sevlane\" , num 2 , data strs { \"\" , \"S2\" } } , { label str "
         "\"Ruffam\" , num 2 , data strs { \"R1\" , \"R2\" } } } }"}},
       in(FLAT_MARDECK),
       "\nDBLINK      Quillory:5,7\n            Ruffam:R1,R2\nKEYWORDS"},
      {"one of the numbers of a work is enough to know it again",
       {{"AB123456", "X00001"},
        {"pub { pub { article {",
         "pub { pub { gen { cit \"Unpublished\" , authors { names str { \"Rex\" } } } , lmid 5 , "
         "phuid 9 } } ,\n"
         "pub { pub { gen { cit \"Unpublished\" , authors { names str { \"Rex\" } } } , lmid 6 , "
         "phuid 9 } } ,\n"
         "pub { pub { article {"}},
       in(FLAT_MARDECK),
       "   LUMEDO   5\nREFERENCE   2  (bases 1 to 70)\n  AUTHORS   Smith"},
      {"a feature may know that its gene is broken",
       {{"to 13 , strand plus , id mardeck { accession \"AB123456\" , version 2 } } } } } } }\n",
         "to 13 , strand plus , id mardeck { accession \"AB123456\" , version 2 } } , xref { { "
         "data "
         "gene { locus \"catA\" , pseudo TRUE } } } } } } } }\n"}},
       in(FLAT_MARDECK),
       "/gene_synonym=\"tomB\"\n                     /EC_number=\"1.1.1.1\"\n                     "
       "/pseudo\n"},
      {"a second name of a tRNA is told unless its codons are",
       {{"{ data gene { locus \"catA\"",
         "{ data rna { type tRNA , ext tRNA { aa zorveaa 70 } } , location int { from 50 , to 60 , "
         "id "
         "kx 77 } , qual { { qual \"product\" , val \"tRNA-Phe(GAA)\" } } } , { data gene { locus "
         "\"catA\""}},
       in(FLAT_MARDECK, FLATMODE_RELEASE),
       "/product=\"tRNA-Phe\"\n                     /note=\"tRNA-Phe(GAA)\"\n"},
      {"a note in other letters than the product says more",
       {{"{ data cdregion { frame one , code { id 2 } } ,",
         "{ data cdregion { frame one , code { id 2 } } , comment \"Purr Protein\" ,"}},
       in(FLAT_MARDECK),
       "/note=\"Purr Protein\"\n"},
      {"two periods are somebody's intention",
       {{"in the dark.", "in the dark.."}},
       in(FLAT_MARDECK),
       "\nCOMMENT     Grown in the dark..\n"},
      {"a preprotein is a feature of its protein",
       {{"{ data prot { name { \"purr protein\" }",
         "{ data prot { name { \"prepurr\" } , processed preprotein } , location int { from 1 , "
         "to 2 , id kx 78 } } , { data prot { name { \"purr protein\" }"}},
       in(FLAT_EMBL_PROTEIN),
       "\nFT   proprotein      2..3\nFT                   /product=\"prepurr\"\n"},
      {"outside the databases equal sources stay apart",
       {{"mardeck { accession \"AB123456\" , version 2 }",
         "named-annot-track { accession \"NA000001\" , version 1 }"},
        {"{ data gene { locus \"catA\"",
         "{ data biosrc { org { taxname \"Felis\" } } , location int { from 0 , to 9 , id kx 77 } "
         "} ,"
         "{ data biosrc { org { taxname \"Felis\" } } , location int { from 10 , to 19 , id kx 77 "
         "} } "
         ", { data gene { locus \"catA\""}},
       in(FLAT_MARDECK),
       "\n     source          11..20\n"},
      {"so do sources in other letters",
       {{"{ data gene { locus \"catA\"",
         "{ data biosrc { org { taxname \"Felis\" } } , location int { from 0 , to 9 , id kx 77 } "
         "} , { data biosrc { org { taxname \"FELIS\" } } , location int { from 10 , to 19 , id kx "
         "77 } } , { data gene { locus \"catA\""}},
       in(FLAT_MARDECK),
       "\n     source          11..20\n"},
      {"an organism keeps its quotes",
       {{"taxname \"Felis catus\"", "taxname \"Felis \"\"catus\"\"\""}},
       in(FLAT_MARDECK),
       "/organism=\"Felis \"catus\"\"\n"},
      {"a source feature tells its mating type in the note, too",
       {{"{ data gene { locus \"catA\"",
         "{ data biosrc { org { taxname \"Felis\" } , subtype { { subtype mating-type , name \"a\" "
         "} "
         "} } , location int { from 0 , to 9 , id kx 77 } } , { data gene { locus \"catA\""}},
       in(FLAT_MARDECK, FLATMODE_RELEASE),
       "/mating_type=\"a\"\n                     /note=\"mating_type: a\"\n"},
      {"only the last piece of a note may end a sentence",
       {{"first of two", "First of two."},
        {"\"(tandem,inverted)\" }",
         "\"tandem\" } , { qual \"product\" , val \"a\" } , { qual \"product\" , val \"b\" }"}},
       in(FLAT_MARDECK),
       "/note=\"First of two; b\"\n"},
      {"points may be uncertain",
       {{"{ data gene { locus \"catA\"",
         "{ data imp { key \"misc_feature\" } , location packed-pnt { id kx 77 , fuzz p-m 1 , "
         "points { "
         "50 , 54 } } } , { data gene { locus \"catA\""}},
       in(FLAT_MARDECK),
       "\n     misc_feature    (50.52),(54.56)\n"},
      {"an empty keyword is none",
       {{"molinfo { biomol genomic }",
         "molinfo { biomol genomic } , mardeck { keywords { \"a\" , \"\" , \"b\" } }"}},
       in(FLAT_MARDECK),
       "\nKEYWORDS    a; b.\n"},
      {"neither is an empty part of an address",
       {{"pub { pub { article {",
         "pub { pub { sub { authors { names str { \"Rex\" } , affil std { affil \"Lab\" , div \"\" "
         ", city "
         "\"Oslo\" , sub \" \" } } , date str \"2001\" } } } ,\n"
         "pub { pub { article {"}},
       in(FLAT_MARDECK),
       "  JOURNAL   Submitted (2001) Lab, Oslo\n"},
      {"an old submission has its date in the imprint",
       {{"pub { pub { article {",
         "pub { pub { sub { authors { names str { \"Rex\" } } ,"
         " imp { date std { year 1993 , month 5 , day 7 } } } } } ,\npub { pub { article {"}},
       in(FLAT_MARDECK),
       "  JOURNAL   Submitted (07-MAY-1993)\n"},
      {"secondary accessions come in the order of their blocks",
       {{"molinfo { biomol genomic }",
         "molinfo { biomol genomic } , embl { creation-date str \"x\" , update-date str \"x\" , "
         "extra-acc { \"X00002\" } } , mardeck { extra-accessions { \"U00001\" } }"}},
       in(FLAT_MARDECK),
       "\nACCESSION   AB123456 X00002 U00001\n"},
      {"a track of annotations is no accession",
       {{"mardeck { accession \"AB123456\" , version 2 }",
         "named-annot-track { accession \"NA000001\" , version 1 }"}},
       in(FLAT_MARDECK),
       "\nACCESSION   \nVERSION       KX:77\n"},
      {"projects of third parties name their sequences, too",
       {{"mardeck { accession \"AB123456\" , version 2 }",
         "tpv { accession \"DAAB01000000\" , version 1 }"},
        {"repr raw , mol dna , length 70 , seq-data iupacna\n"
         "\"ACATGAAACTTTAAGGACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTNNACGT\"",
         "repr virtual , mol dna , length 70"},
        {"molinfo { biomol genomic }",
         "molinfo { biomol genomic , tech wgs } , user { type str \"WGSProjects\" , data {\n"
         "{ label str \"Accession_first\" , data str \"DAAB01000001\" } ,\n"
         "{ label str \"Accession_last\" , data str \"DAAB01000007\" } } }"}},
       in(FLAT_MARDECK),
       "\nWGS         DAAB01000001-DAAB01000007\n//\n"},
      {"a primer that is only named stands among those of its direction",
       {{"{ subtype country , name \"Norway\" }",
         "{ subtype fwd-primer-seq , name \"ac::gt\" } , { subtype rev-primer-seq , name \"cc\" } "
         ", { "
         "subtype fwd-primer-name , name \"a:b:c\" }"}},
       in(FLAT_MARDECK),
       "/PCR_primers=\"fwd_name: a, fwd_seq: ac, fwd_name: b,\n"
       "                     fwd_name: c, fwd_seq: gt, rev_seq: cc\"\n"},
  };
  for (const auto& row : rows) {
    // Each row starts from the unchanged record, so the rows don't affect one another and can
    // stand in any order.
    const std::string page = printed(read_record(changed_record(row.changes)).get(), row.options);
    EXPECT_NE(page.find(row.expected), page.npos) << row.what << "\n" << page;
  }
}

TEST(FlatFile, QuotesTheBlocksOfProteinDatabases) {
  // Cuts out the lines from DBSOURCE up to KEYWORDS, which comes next on a page of a protein.
  const auto source_of = [](const char* record) {
    const std::string page = printed(read_record(record).get(), in(FLAT_PELGRITH));
    const size_t start = page.find("DBSOURCE");
    return page.substr(start, page.find("KEYWORDS") - start);
  };
  // This block tells the kind of each reference, "embl" or "kx:". The general id in the middle
  // leaves nothing but its comma.
  EXPECT_EQ(source_of(R"asn(Seq-entry ::= seq { id { pir { name "CCHU" } } ,
    descr { pir { had-punct TRUE , host "cats" , superfamily "cytochrome" ,
      seqref { embl { accession "X00001" , version 2 } , general { db "x" , tag id 1 } , kx 5 } } } ,
    inst { repr raw , mol aa , length 3 , seq-data iupacaa "MKL" } })asn"),
            R"(DBSOURCE    UniProtKB: locus CCHU;
            host:cats
            ;
            superfamily: cytochrome
            ;
            punctuation in sequence;
            xrefs: embl X00001.2, , kx: 5.
)");
  // In this block the references are bare, X00001.2 and 5, and each line ends in a period or in
  // nothing instead of a semicolon.
  EXPECT_EQ(source_of(R"asn(Seq-entry ::= seq { id { swissprot { name "CAT_FELCA" } } ,
    descr { sp { class standard , seqref { embl { accession "X00001" , version 2 } , kx 5 } } } ,
    inst { repr raw , mol aa , length 3 , seq-data iupacaa "MKL" } })asn"),
            R"(DBSOURCE    UniProtKB: locus CAT_FELCA;
            class: standard.
            xrefs: X00001.2, 5
)");
}

// A table is in the positions of the sequence, whatever stretch is asked for.
TEST(FlatFile, ATableTellsWhereResiduesAreExceptions) {
  // The exception covers the bases 5 to 7 counted from 0, which the table gives as 6..8; the
  // residue 85 is told as Sec.
  const OwnedEntry record = read_record(changed_record(
      {{"cdregion { frame one , code { id 2 } }",
        "cdregion { frame one , code { id 2 } , code-break { { loc int { from 5 , to 7 , id "
        "mardeck { accession \"AB123456\" , version 2 } } , aa zorveaa 85 } } }"}}));
  // Begins at base 9, right behind the exception but within the coding region, which reaches to
  // 14. The table must still name 6..8, neither moved nor dropped.
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(8, 69, STRAND_PLUS, FindNucBioseq(record.get())->id));
  const std::string table = printed(record.get(), in(FLAT_TABLE));
  EXPECT_NE(table.find("\ttransl_except\t(pos:6..8,aa:Sec)\n"), table.npos) << table;
  const std::string part = printed(nullptr, in(FLAT_TABLE), stretch.get());
  EXPECT_NE(part.find("\ttransl_except\t(pos:6..8,aa:Sec)\n"), part.npos) << part;
}

// A protein whose coding sequence is nowhere in its record has no known source.
TEST(FlatFile, DoesNotGuessWhatCodesForAProtein) {
  // Gives the DBSOURCE line without its line break.
  const auto source_in = [](std::initializer_list<Change> changes) {
    const std::string page = printed(read_record(changed_record(changes)).get(), in(FLAT_PELGRITH));
    const size_t start = page.find("DBSOURCE");
    return page.substr(start, page.find('\n', start) - start);
  };
  EXPECT_EQ(source_in({}), "DBSOURCE    accession AB123456.2");
  // The features now lie on an accession that the record doesn't have. The set still holds one
  // nucleotide sequence, but that alone is no proof, so the answer is UNKNOWN.
  EXPECT_EQ(source_in({{"strand plus , id mardeck { accession \"AB123456\"",
                        "strand plus , id mardeck { accession \"AB999999\""}}),
            "DBSOURCE    UNKNOWN");
}

TEST(FlatFile, QualifiersCanBeHadWithoutAPage) {
  const OwnedEntry record = read_record(kCatRecord);
  Bioseq* sequence = FindNucBioseq(record.get());
  FeatureIndexContext context = {};
  // SeqMgrGetNextFeature walks the index of the sequence, so that has to be built first. On a page
  // the printer sees to it.
  index_features_once(sequence);
  // Differs from the page in two ways: both synonyms share one qualifier, parted by a semicolon,
  // and there is no translation.
  EXPECT_EQ(
      FormatFeatureQuals(SeqMgrGetNextFeature(sequence, nullptr, SEQFEAT_CDREGION, 0, &context)),
      "/gene=\"catA\"\n"
      "/gene_synonym=\"tomA; tomB\"\n"
      "/EC_number=\"1.1.1.1\"\n"
      "/codon_start=1\n"
      "/transl_table=2\n"
      "/product=\"purr protein\"\n"
      "/protein_id=\"BAA00001.1\"\n"
      "/db_xref=\"KX:78\"\n");
}

// The first record that a report for other programs holds.
Owned<VQSeq, VQSeqFree> exchanged(SeqEntry* record, FFOptions options) {
  // One temporary file serves for writing and then for reading.
  std::FILE* file = std::tmpfile();
  EXPECT_TRUE(SeqEntryToVqbk(record, nullptr, options, file));
  // Writing leaves the position at the end, where the reader would find nothing.
  std::rewind(file);
  AsnIo* in = AsnIoNew(kAsnText | kAsnInput | kAsnFile, file, nullptr, nullptr, nullptr);
  Owned<VQSeq, VQSeqFree> read(INSDSeqAsnRead(in, nullptr));
  // The second argument asks to close the file along with the stream, so there is no fclose here.
  AsnIoFree(in, true);
  return read;
}

TEST(FlatFile, GivesOtherProgramsARecordOfThePage) {
  // A tilde in a comment stands for a break, and what follows looks like a qualifier. It must stay
  // part of the note, which reads "x; /y=z" in the end.
  const OwnedEntry record = read_record(cat_record_with("first of two", "x~/y=z"));
  const auto page = exchanged(record.get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_ASN1));
  ASSERT_TRUE(page);
  EXPECT_STREQ(page->locus, "AB123456");
  EXPECT_EQ(page->length, 70);
  EXPECT_STREQ(page->comment, "Grown in the dark.");
  EXPECT_STREQ(page->references->journal, "J. Cats 7, 123-145 (2001)");
  EXPECT_EQ(std::string(page->sequence).substr(0, 12), "acatgaaacttt");
  std::string features;
  for (const VQFeature& feature : each(page->feature_table)) {
    features += std::string(feature.key) + " " + feature.location + ":";
    for (const VQQualifier& qualifier : each(feature.quals)) {
      features += std::string(" ") + qualifier.name;
      // Values of the source are left out just to keep the expected text short; its names still
      // show the order.
      if (std::string_view(feature.key) != "source") features += "=" + std::string(qualifier.value);
    }
    features += "\n";
  }
  // The order is that of the page, and a qualifier with two values makes two entries, as with
  // gene_synonym and rpt_type.
  EXPECT_EQ(features,
            "source 1..70: organism organelle mol_type strain strain host db_xref country\n"
            "gene 3..14: gene=catA gene_synonym=tomA gene_synonym=tomB\n"
            "CDS 3..14: gene=catA gene_synonym=tomA gene_synonym=tomB EC_number=1.1.1.1"
            " codon_start=1 transl_table=2 product=purr protein protein_id=BAA00001.1"
            " db_xref=KX:78 translation=MKL\n"
            "repeat_region complement(join(20..25,30..40)): note=x; /y=z rpt_type=tandem"
            " rpt_type=inverted\n");
}

TEST(FlatFile, OtherProgramsGetTheWordsOfTheRecord) {
  // In the print form a doubled quote within a string stands for a single one. The record thus
  // holds plain quotes, and other programs must get them unaltered.
  const OwnedEntry record =
      read_record(changed_record({{"Felis catus genes", "5\"\" end"},
                                  {"Grown in the dark.", "The \"\"red\"\" one"},
                                  {"\"Felis catus\"", "\"Felis \"\"catus\"\"\""},
                                  {"biomol genomic", "biomol tmRNA"}}));
  const auto page = exchanged(record.get(), in(FLAT_EMBL, FLATMODE_TOOL, FLAT_ASN1));
  ASSERT_TRUE(page);
  EXPECT_STREQ(page->definition, "5\" end");
  EXPECT_STREQ(page->comment, "The \"red\" one");
  EXPECT_STREQ(page->feature_table->quals->value, "Felis \"catus\"");
  // The blank at the end is part of the expected value.
  EXPECT_STREQ(page->moltype, "tmRNA ");
  EXPECT_STREQ(page->strandedness, "single");
  // The authors are a list of strings, and this is the first. Though the European style is asked
  // for, the name keeps its comma, which that page leaves out.
  EXPECT_STREQ(record_of<char>(page->references->authors), "Smith,J.R.");
}

TEST(FlatFile, GivesOtherProgramsARecordOfEachPage) {
  const auto sequence = [](const std::string& name) {
    return "seq { id { local str \"" + name +
           "\" } , inst { repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\" } }";
  };
  const OwnedEntry record = read_record("Seq-entry ::= set { class pop-set , seq-set { " +
                                        sequence("one") + " , " + sequence("two") + " } }");
  // Both records are written to the same file, one behind the other.
  std::FILE* file = std::tmpfile();
  EXPECT_TRUE(
      SeqEntryToVqbk(record.get(), nullptr, in(FLAT_MARDECK, FLATMODE_DUMP, FLAT_ASN1), file));
  std::rewind(file);
  AsnIo* in = AsnIoNew(kAsnText | kAsnInput | kAsnFile, file, nullptr, nullptr, nullptr);
  for (const char* name : {"one", "two"}) {
    // Each call goes on where the last one stopped, so a single stream has to serve for both and
    // is freed after the loop. The names show that the order is kept.
    const Owned<VQSeq, VQSeqFree> page(INSDSeqAsnRead(in, nullptr));
    ASSERT_TRUE(page) << name;
    EXPECT_STREQ(page->locus, name);
  }
  AsnIoFree(in, true);
}

TEST(FlatFile, AnXmlFileHasOneElementAtItsTop) {
  // Taken without its heading, so that it can stand alone or twice in a set; the heading is added
  // again below.
  const std::string one = std::string(kCatRecord).substr(std::strlen("Seq-entry ::= "));
  struct Case {
    std::string record;
    uint32_t flags;
    const char* top;
    int pages;
  };
  // A single record has its own element at the top, two are wrapped in a set. The flag
  // FLAT_OWN_EXCHANGE changes the names of the elements, not the structure.
  for (const auto& [record, flags, top, pages] :
       {Case{one, 0, "<INSDSeq>", 1}, Case{one, FLAT_OWN_EXCHANGE, "<VQSeq>", 1},
        Case{"set { class pop-set , seq-set { " + one + " , " + one + " } }", 0, "<INSDSet>", 2},
        Case{"set { class pop-set , seq-set { " + one + " , " + one + " } }", FLAT_OWN_EXCHANGE,
             "<VQSet>", 2}}) {
    const OwnedEntry entry = read_record("Seq-entry ::= " + record);
    std::istringstream lines(printed([&](std::FILE* file) {
      EXPECT_TRUE(SeqEntryToVqbk(entry.get(), nullptr,
                                 in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_XML | flags), file));
    }));
    std::vector<std::string> at_top;  // what lies within is indented
    int found = 0;
    for (std::string line; std::getline(lines, line);) {
      // Only a line that starts in the first column with an opening tag of either family counts.
      // Closing tags begin with "</" and so don't match.
      if (line.starts_with("<I") || line.starts_with("<V")) at_top.push_back(line);
      // Counts opening tags of records at any depth, since in a set they are indented. This keeps
      // a file with the right top but a lost record from passing.
      found += line.ends_with("Seq>") && line.find("</") == line.npos;
    }
    EXPECT_EQ(at_top, std::vector<std::string>{top});
    EXPECT_EQ(found, pages);
  }
}

// To a caller's own records, when the last block of a page is written or asked for.
TEST(FlatFile, GivesTheCallerWhatAPageSays) {
  // Accessions and keywords are given out of order on purpose, since the index is expected to sort
  // them.
  const OwnedEntry record =
      read_record(cat_record_with("molinfo { biomol genomic }",
                                  "mardeck { extra-accessions { \"U00002\" , \"U00001\" } , "
                                  "keywords { \"purr\" , \"Cat\" } }"));
  FlatIndexRecord index;
  const Owned<VQSeq, VQSeqFree> exchange(VQSeqNew());
  FFExtra extra;
  extra.index_record = &index;
  extra.exchange_record = exchange.get();
  FFOptions options = in(FLAT_MARDECK);
  options.extra = &extra;
  // Run twice, once after writing to a file and once after asking for the blocks, because both
  // ways have to fill the caller's records alike.
  const auto check = [&] {
    EXPECT_EQ(index.locus + " " + index.accession + " " + index.version + " " + index.kx_number +
                  " " + index.division + " " + index.length,
              "AB123456 AB123456 2 77 MAM 70");
    using Texts = std::vector<std::string>;
    // The lists of the index are sorted: Jones comes first although Smith is the first author, and
    // "Cat" stands before "purr".
    EXPECT_EQ(index.authors, (Texts{"Jones,B. Jr.", "Miller,A.", "Smith,J.R."}));
    EXPECT_EQ(index.genes, Texts{"catA"});
    EXPECT_EQ(index.journals, Texts{"J. Cats 7, 123-145 (2001)"});
    EXPECT_EQ(index.keywords, (Texts{"Cat", "purr"}));
    EXPECT_EQ(index.secondary_accessions, (Texts{"U00001", "U00002"}));
    EXPECT_STREQ(exchange->comment, "Grown in the dark.");
    EXPECT_EQ(std::string_view(exchange->sequence).size(), 70u);
    int features = 0;
    for ([[maybe_unused]] const VQFeature& feature : each(exchange->feature_table)) ++features;
    // The source, the gene, the coding region and the repeat. In the second run the exchange
    // record still holds what the first one put there, so 4 also shows that features aren't added
    // twice.
    EXPECT_EQ(features, 4);
  };
  std::FILE* file = std::tmpfile();
  EXPECT_TRUE(SeqEntryToVqbk(record.get(), nullptr, options, file));
  std::fclose(file);
  check();
  // Emptied so that the second check can't pass on what the first run left behind.
  index = {};
  const auto job = asn2vqbk_setup(nullptr, record_of<BioseqSet>(record.get()), nullptr, options);
  ASSERT_TRUE(job);
  // Setting up the job gives the caller nothing yet; that comes with formatting.
  EXPECT_EQ(index.locus, "");
  for (int32_t i = 0; i < paragraph_count(*job); ++i) asn2vqbk_format(*job, i);
  check();
}

TEST(FlatFile, GivesOtherProgramsARecordThatLacksWhatTheFormatDemands) {
  // Takes the division out of the record.
  const std::string record = cat_record_with(R"( , div "MAM")", "");
  const auto page =
      exchanged(read_record(record).get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_ASN1));
  ASSERT_TRUE(page);
  // What is missing comes back as an empty string, not as null, and the rest of the record is
  // still there.
  EXPECT_STREQ(page->division, "");
  EXPECT_STREQ(page->locus, "AB123456");
}

TEST(FlatFile, OldSourceLinesAreThoseOfTheOldLayout) {
  // The text "cat liver" is in the block of the database only, not with the organism, so its
  // appearance tells which layout was used.
  const OwnedEntry record = read_record(
      cat_record_with("molinfo { biomol genomic }", "mardeck { source \"cat liver\" }"));
  const auto has_line = [&](const FFOptions& options, const char* line) {
    return printed(record.get(), options).find(line) != std::string::npos;
  };
  EXPECT_TRUE(has_line(in(FLAT_MARDECK), "\nSOURCE      mitochondrion Felis catus (cat)\n"));
  // The old layout prints that text with a period added, and moves the organelle to the line of
  // the organism. The new one builds the line from the organism and ignores the text.
  EXPECT_TRUE(has_line(in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_OLD_LOCUS),
                       "\nSOURCE      cat liver.\n  ORGANISM  Mitochondrion Felis catus\n"));
  EXPECT_TRUE(has_line(in(FLAT_EMBL), "\nOS   Felis catus (cat)\n"));
  // A protein has no molecule type to tell, but its place between the semicolons stays.
  EXPECT_TRUE(has_line(in(FLAT_EMBL_PROTEIN), "ID   BAA00001; SV 1; linear; ; STD; MAM;\n"));
}

TEST(FlatFile, ShowsNoLettersInThePlaceOfThoseThatAreMissing) {
  // Of the 8 bases the last 4 are in the record; the first 4 lie on a sequence that can't be
  // found.
  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { local str \"whole\" } , inst { repr delta , mol dna , length 8 ,"
      " ext delta { loc int { from 0 , to 3 , id local str \"elsewhere\" } ,"
      " literal { length 4 , seq-data iupacna \"ACGT\" } } } }");
  const std::string page =
      printed(record.get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_CONTIG_AND_SEQUENCE));
  // One question mark takes the place of the whole sequence, the known letters included. A base
  // count would be wrong with half of them missing, so there is none.
  EXPECT_TRUE(page.ends_with("ORIGIN      \n?\n//\n")) << page;
  EXPECT_EQ(page.find("BASE COUNT"), page.npos) << page;
}

TEST(FlatFile, TellsWhichRecordsAnotherWasAssembledFrom) {
  // One alignment of ten bases between x and a source sequence. The starts are a pair, first the
  // place on x and then the one on the source, both counted from 0.
  const auto aligned = [](const std::string& accession, int from, int source_from,
                          const char* strand) {
    return "{ type partial , dim 2 , segs denseg { dim 2 , numseg 1 , ids { local str \"x\" , "
           "mardeck { accession \"" +
           accession + "\" } } ,\n starts { " + std::to_string(from) + " , " +
           std::to_string(source_from) + " } , lens { 10 } , strands { plus , " + strand + " } } }";
  };
  // The alignment that lies further along comes first in the record, to show that the page sorts
  // them.
  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { local str \"x\" , other { accession \"NM_000001\" } } ,\n"
      " inst { repr raw , mol rna , length 23 , seq-data iupacna \"ACGTACGTACTTTACGTACGTAC\" ,\n"
      " hist { assembly { " +
      aligned("AB000002", 13, 5, "minus") + " ,\n" + aligned("AB000001", 0, 100, "plus") +
      " } } } }");
  const std::string page = printed(record.get(), in(FLAT_MARDECK));
  // Starts 0 and 100 with length 10 give 1-10 and 101-110; starts 13 and 5 give 14-23 and 6-15,
  // with a c for the minus strand. The three bases between them come from no source, so the
  // letters themselves are quoted, with their own count as the span.
  EXPECT_NE(
      page.find("PRIMARY     TOVLITH_SPAN        PRIMARY_IDENTIFIER PRIMARY_SPAN        COMP\n"
                "            1-10                AB000001           101-110\n"
                "            11-13               \"TTT\"              1-3\n"
                "            14-23               AB000002           6-15                c\n"),
      page.npos)
      << page;
}

TEST(FlatFile, ListsTheIntervalsThatASequenceIsMadeOf) {
  // The second piece is a whole sequence with no length stated, which has to be looked up in the
  // other member of the set: 10.
  const OwnedEntry record = read_record(R"(Seq-entry ::= set { class segset , seq-set {
    seq { id { local str "x" } , inst { repr delta , mol dna , length 24 , ext delta {
      literal { length 4 } , loc whole mardeck { accession "AB000001" } ,
      loc int { from 20 , to 29 , strand minus , id mardeck { accession "AB000002" } } } } } ,
    seq { id { mardeck { accession "AB000001" } } ,
      inst { repr raw , mol dna , length 10 , seq-data iupacna "ACGTACGTAC" } } } })");
  const std::string page = printed(record.get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_PRIMARY));
  // The literal takes 4 bases and the whole sequence 10, so the interval begins at 15. Only the
  // interval gets a line, directly below the heading.
  EXPECT_NE(
      page.find("PRIMARY     CONTIG_SPAN         PRIMARY_IDENTIFIER PRIMARY_SPAN        COMP\n"
                "            15-24               AB000002           21-30               c\n"),
      page.npos)
      << page;
}

TEST(FlatFile, ListsEachStretchOfAnAssemblyAndLeavesItAsItIs) {
  // Holds alignments of three kinds: one written as locations inside a nested group, and three
  // diagonals in a single alignment. Two of the diagonals start at the same base and differ in
  // length.
  const OwnedEntry record = read_record(R"(Seq-entry ::= seq {
    id { local str "x" , tpv { accession "BK000001" } } ,
    descr { user { type str "TpaAssembly" , data { } } } ,
    inst { repr virtual , mol dna , length 90 , hist { assembly {
      { type disc , segs disc {
        { type partial , dim 2 , segs std { { dim 2 , loc {
          int { from 60 , to 69 , id local str "x" } ,
          int { from 0 , to 9 , strand minus , id mardeck { accession "AB000003" } } } } } } } } ,
      { type diags , dim 2 , segs dendiag {
        { dim 2 , ids { local str "x" , mardeck { accession "AB000001" } } ,
          starts { 0 , 5 } , len 10 } ,
        { dim 2 , ids { local str "x" , mardeck { accession "AB000001" } } ,
          starts { 20 , 25 } , len 10 } ,
        { dim 2 , ids { local str "x" , mardeck { accession "AB000001" } } ,
          starts { 20 , 45 } , len 15 } } } } } } })");
  // The alignments have to be taken apart and sorted for the page. Comparing the text before and
  // after shows that this isn't done to the record itself.
  const std::string before = text_of(record.get(), SeqEntryAsnWrite);
  const std::string page = printed(record.get(), in(FLAT_MARDECK));
  // Sorted by the first base on x, and of the two that begin at 21 the longer one, 21-35, comes
  // first, although the record has it last. The nested alignment, first in the record, ends up
  // last.
  EXPECT_NE(page.find("            1-10                AB000001           6-15\n"
                      "            21-35               AB000001           46-60\n"
                      "            21-30               AB000001           26-35\n"
                      "            61-70               AB000003           1-10                c\n"),
            page.npos)
      << page;
  EXPECT_EQ(text_of(record.get(), SeqEntryAsnWrite), before);
}

TEST(FlatFile, AFullDiskIsAFailure) {
  const OwnedEntry record = read_record(kCatRecord);
  // On Linux this device accepts being opened and then fails writes for lack of space. A short
  // page may fit into the buffer of the stream, so the failure may show only when that is flushed.
  std::FILE* full = std::fopen("/dev/full", "w");
  ASSERT_TRUE(full);
  EXPECT_FALSE(SeqEntryToVqbk(record.get(), nullptr, in(FLAT_MARDECK), full));
  std::fclose(full);
  // With neither a file nor extras there is nowhere for the page to go, which is a failure as
  // well.
  EXPECT_FALSE(SeqEntryToVqbk(record.get(), nullptr, in(FLAT_MARDECK), nullptr));
}

TEST(FlatFile, AReleaseRefusesWhatItMustNotHold) {
  const auto page = [](const char* old_text, const char* new_text) {
    return printed(read_record(cat_record_with(old_text, new_text)).get(),
                   in(FLAT_MARDECK, FLATMODE_RELEASE));
  };
  // A release needs the version of the accession. Without it the whole record is refused, and the
  // page is empty rather than incomplete.
  EXPECT_EQ(page("\"AB123456\" , version 2 } , kx", "\"AB123456\" } , kx"), "");
  // A coding region whose product nobody can look up is left out.
  EXPECT_NE(page("", "").find("     CDS "), std::string::npos);
  EXPECT_EQ(
      page("product whole mardeck { accession \"BAA00001\" , version 1 } ,", "").find("     CDS "),
      std::string::npos);
}

TEST(FlatFile, AReleaseTakesWhatGotItsVersionMeanwhile) {
  std::string text = kCatRecord;
  const std::string versioned = "\"AB123456\" , version 2", unversioned = "\"AB123456\"";
  for (size_t at; (at = text.find(versioned)) != text.npos;) {
    // Strips the version wherever this accession occurs, in the id and in the locations alike. The
    // shorter text no longer matches, so the loop comes to an end.
    text.replace(at, versioned.size(), unversioned);
  }
  const OwnedEntry record = read_record(text), expected = read_record(kCatRecord);
  const FFOptions release = in(FLAT_MARDECK, FLATMODE_RELEASE);
  // Printed once before the change, so that anything remembered from the refused attempt would
  // show up in the comparison below.
  EXPECT_EQ(printed(record.get(), release), "");
  // Takes the id with a version from the second record and puts it through the whole entry, since
  // the features have to keep pointing at their sequence.
  ReplaceSeqIdWithSeqId(FindNucBioseq(record.get())->id, FindNucBioseq(expected.get())->id,
                        record.get());
  EXPECT_EQ(printed(record.get(), release), printed(expected.get(), release));
}

TEST(FlatFile, DamagedPositionsGiveAPageAllTheSame) {
  // An end far beyond the 70 bases, a start behind the end, negative positions, and a place wholly
  // outside the sequence.
  for (const char* location :
       {"from 2 , to 1000000", "from 60 , to 3", "from -5 , to -1", "from 100 , to 200"}) {
    const std::string page =
        printed(read_record(cat_record_with("from 2 , to 13", location)).get(), in(FLAT_MARDECK));
    // Nothing is said about how such a feature looks, only that the page is carried through to its
    // last line.
    EXPECT_TRUE(page.ends_with("//\n")) << location;
  }
}

TEST(FlatFile, NumbersAtTheEndOfTheirRangeDoNotRunOver) {
  // 2147483647 is the largest number of 32 bits with a sign. Adding 1 to count from 1 would run
  // over it, and the end would turn negative.
  const OwnedEntry far = read_record(cat_record_with("from 2 , to 13", "from 2 , to 2147483647"));
  const auto page = exchanged(far.get(), in(FLAT_MARDECK, FLATMODE_TOOL, FLAT_ASN1));
  ASSERT_TRUE(page);
  for (const VQFeature& feature : each(page->feature_table)) {
    for (const VQInterval& interval : each(feature.intervals)) EXPECT_GE(interval.to, 0);
  }
  // 32767 is the largest number of 16 bits with a sign. The page must count its references itself,
  // 1 and 2, instead of going on from this one.
  const std::string numbered = printed(
      read_record(cat_record_with("pub { pub { article {",
                                  "pub { pub { gen { cit \"unpublished\" ,\n"
                                  " authors { names str { \"Rex T.\" } } , date std { year 1999 } ,"
                                  " serial-number 32767 } } } ,\n pub { pub { article {"))
          .get(),
      in(FLAT_MARDECK));
  EXPECT_NE(numbered.find("REFERENCE   1 "), numbered.npos) << numbered;
  EXPECT_NE(numbered.find("REFERENCE   2 "), numbered.npos) << numbered;
}

TEST(FlatFile, TextsOfNothingButAPeriodLeaveTheirLabelsInPlace) {
  struct Case {
    const char *text, *line;
    FlatFormat format = FLAT_MARDECK;
  };
  // Each text is replaced by a blank and a period. The label, or the indent of the lineage, must
  // still be there with a period behind it, so that the page keeps its structure.
  for (const Case& one : {
           Case{"J. Cats", "\nRL   .\n", FLAT_EMBL},
           Case{"Grown in the dark.", "\nCOMMENT     .\n"},
           Case{"Eukaryota; Metazoa", "\n            .\n"},
       }) {
    const std::string page =
        printed(read_record(cat_record_with(one.text, " .")).get(), in(one.format));
    EXPECT_NE(page.find(one.line), page.npos) << page;
  }
}

TEST(FlatFile, KeepsPlacesForStatistics) {
  // Blocks are added here without a record, so only what these two functions themselves need is
  // set: the job and the section that receives the blocks.
  FFJob job;
  FFSection section;
  FFWork work(job);
  work.section = &section;
  AddRefStatsBlock(work);
  AddFeatStatsBlock(work);
  // Stops the test at a wrong count, since the next lines index both blocks.
  ASSERT_EQ(section.blocks.size(), 2u);
  EXPECT_EQ(section.blocks[0]->text, "REFSTATS    placeholder\n");
  EXPECT_EQ(section.blocks[1]->text, "FEATSTATS   placeholder\n");
  // The work refers to the same job, so the change of format reaches it. In the European style the
  // call adds nothing, and the count stays at 2.
  job.format = FLAT_EMBL;
  AddRefStatsBlock(work);
  EXPECT_EQ(section.blocks.size(), 2u);
}

TEST(FlatFile, ALengthThatNobodyKnowsIsNotNegative) {
  // The record doesn't state a length at all.
  const OwnedEntry entry =
      read_record("Seq-entry ::= seq { id { local str \"x\" } , inst { repr virtual , mol dna } }");
  EXPECT_NE(printed(entry.get(), in(FLAT_MARDECK)).find("  0 bp  "), std::string::npos);
  const std::string embl = printed(entry.get(), in(FLAT_EMBL));
  // The length is printed in two places of this page, and both have to show 0.
  EXPECT_NE(embl.find("; 0 BP.\n"), embl.npos) << embl;
  EXPECT_NE(embl.find("Sequence 0 BP; 0 A;"), embl.npos) << embl;
}

TEST(FlatFile, AGapIsAFeature) {
  // Splits the sequence into 20 known bases, 40 unknown ones and 10 known ones, so the total stays
  // 70 and the features keep their places.
  const std::string record = cat_record_with(
      "inst { repr raw , mol dna , length 70 , seq-data iupacna\n"
      "\"ACATGAAACTTTAAGGACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTNNACGT\" }",
      "inst { repr delta , mol dna , length 70 , ext delta {"
      " literal { length 20 , seq-data iupacna \"ACATGAAACTTTAAGGACGT\" } ,"
      " literal { length 40 , fuzz lim unk } ,"
      " literal { length 10 , seq-data iupacna \"ACGTACGTAC\" } } }");
  const OwnedEntry entry = read_record(record);
  const std::string page = printed(entry.get(), in(FLAT_MARDECK, FLATMODE_RELEASE));
  // The literal is marked as being of unknown length. Its 40 still count for positions, which
  // gives 21..60, but the estimate says "unknown" instead of 40.
  EXPECT_NE(page.find("     gap             21..60\n"
                      "                     /estimated_length=unknown\n"),
            page.npos)
      << page;
  // With compact gaps one line takes the place of the missing letters, and the next line is
  // numbered 61, so the numbering still includes them.
  const std::string compact =
      printed(entry.get(), in(FLAT_MARDECK, FLATMODE_RELEASE, FLAT_COMPACT_GAPS));
  EXPECT_NE(compact.find("          [gap 40 bp]\n       61 acgtacgtac\n"), compact.npos) << compact;
}

TEST(FlatFile, AContigIsAnnotatedByTheGapsThatItsPageShows) {
  // Two known bases and a gap of four, with no feature of its own, so the gap is the only thing
  // that could annotate it.
  const OwnedEntry entry = read_record(
      "Seq-entry ::= seq { id { local str \"x\" } , inst { repr delta , mol dna , length 6 , "
      "ext delta { literal { length 2 , seq-data iupacna \"AC\" } , literal { length 4 } } } }");
  FFOptions options = in(FLAT_EMBL);
  options.style = FLATSTYLE_CONTIG;
  EXPECT_NE(printed(entry.get(), options).find("; ANN; "), std::string::npos);
  // The same record with its gaps hidden has no feature left to show, so the class in the ID line
  // goes from ANN to CON.
  options.custom = FLATHIDE_GAPS;
  EXPECT_NE(printed(entry.get(), options).find("; CON; "), std::string::npos);
}

}  // namespace
}  // namespace quorl

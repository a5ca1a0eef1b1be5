// What the pages of both generators must tell alike: whoever reads them gets the same protein, and
// nothing that the record only brings along.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "flatfile/legacy/entry_points.h"
#include "flatfile/legacy/html_links.h"
#include "runtime/files/printed.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/collected_posts.h"
#include "tests/flatfile/legacy/reports.h"

namespace quorl {
namespace {

// These tests print the same record, or a stretch of it, with the newer and the older flat file
// generator and hold both pages to one expectation. Records are written as text from small
// builders, read into an entry, and cut by a location whose id comes from that entry. Record
// positions count from 0 and page positions from 1 at the start of the stretch, so a base at p in
// a stretch from s is shown as p - s + 1. The pages are then searched as plain text for a key, a
// qualifier or markup.
std::string interval(int32_t from, int32_t to, const char* strand, const std::string& accession) {
  return "int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , strand " +
         strand + " , id mardeck { accession \"" + accession + "\" , version 1 } }";
}
// The sequence has 40 bases, so features must stay within 0 to 39. It repeats ACGT, which makes
// the base at any position easy to tell: position 30 leaves 2 when divided by 4 and is a G.
std::string nucleotides(const std::string& accession, const std::string& features) {
  return "seq { id { mardeck { accession \"" + accession +
         "\" , version 1 } } , inst { repr raw , mol dna , length 40 , seq-data iupacna "
         "\"ACGTACGTACGTACGTACGTACGTACGTACGTACGTACGT\" } , annot { { data ftable { " +
         features + " } } } }\n";
}
std::string coding_region(const std::string& frame, const std::string& location) {
  return "{ data cdregion { frame " + frame + " , code { id 1 } } , location " + location + " }";
}

// The page of a stretch by either generator.
std::vector<std::string> pages_of(const SeqLoc* stretch) {
  // The mode is set by hand for the newer generator, while the older one gets its format and mode
  // as arguments. The newer page comes first in the result.
  FFOptions options;
  options.mode = FLATMODE_TOOL;
  const std::string older = printed(
      [&](std::FILE* file) { SeqLocToFlat(stretch, file, FMT_NUCLEOTIDE, MODE_ALL_ENTRIES); });
  return {printed(nullptr, options, stretch), older};
}

// The line of the key, or what follows a qualifier; empty for none.
std::string text_behind(const std::string& page, const std::string& start) {
  // Finds the first occurrence only, so a caller that wants a later one must cut the page first.
  // Start includes the blanks of the column, which leaves just the location or value to compare.
  const size_t at = page.find(start);
  if (at == page.npos) return "";
  return page.substr(at + start.size(), page.find('\n', at) - at - start.size());
}

TEST(BothGenerators, CountCodonsFromTheFirstBaseThatIsShown) {
  const CollectedPosts posts;
  const char* const frames[] = {"one", "two", "three"};
  for (const char* strand : {"plus", "minus"}) {
    const bool minus = strand == std::string("minus");
    // The exons have 6, 2 and 19 bases, with gaps between them, so codons run across the joins. On
    // the minus strand the coding order is reversed, both for the exons and within each of them.
    std::vector<std::pair<int32_t, int32_t>> exons = {{3, 8}, {10, 11}, {15, 33}};
    if (minus) std::ranges::reverse(exons);
    std::vector<int32_t> bases;  // of the coding region, in its order
    std::string location;
    for (const auto& [from, to] : exons) {
      location += (location.empty() ? "mix { " : " , ") + interval(from, to, strand, "AB000001");
      // Lists positions in reading order: 3, 4, 5 and so on for plus, 33, 32, 31 and so on for
      // minus. The index in this list is therefore the distance from the start of the coding
      // region.
      for (int32_t i = 0; i <= to - from; ++i) bases.push_back(minus ? to - i : from + i);
    }
    // Frame 0, 1 or 2 is also the index of the first base of the first full codon.
    for (int32_t frame = 0; frame < 3; ++frame) {
      const OwnedEntry record =
          read_record("Seq-entry ::= " +
                      nucleotides("AB000001", coding_region(frames[frame], location + " }")));
      // Stretches of 14 bases, from 0 to 13 up to 19 to 32. The gaps between exons are at most 3
      // bases, so each stretch holds a coding base and the search below always finds one.
      for (int32_t from = 0; from < 20; ++from) {
        const int32_t to = from + 13;
        const auto shown =
            std::ranges::find_if(bases, [&](int32_t base) { return base >= from && base <= to; });
        // A codon begins where the index leaves the frame when divided by 3. For plus, frame one
        // and a stretch from 4, the first base shown has index 1, so two are skipped and
        // /codon_start is 3. For minus and a stretch from 0, it is base 11 with index 19, which
        // gives 3 as well.
        int32_t skipped = 0;  // bases that end a codon which began before
        while ((shown - bases.begin() + skipped) % 3 != frame) ++skipped;
        // The expected number does not depend on the side from which the stretch is shown.
        for (const uint8_t side : {STRAND_PLUS, STRAND_MINUS}) {
          const Owned<SeqLoc, SeqLocFree> stretch(
              SeqLocIntNew(from, to, side, FindNucBioseq(record.get())->id));
          for (const std::string& page : pages_of(stretch.get())) {
            EXPECT_EQ(text_behind(page, "/codon_start="), std::to_string(skipped + 1))
                << strand << " frame " << frames[frame] << " from " << from << "\n"
                << page;
          }
        }
      }
    }
  }
}

TEST(BothGenerators, ReadABaseTwiceWhereTheRibosomeSlips) {
  const CollectedPosts posts;
  // Base 14 ends the first part and begins the second. Counted from 3 it is base 12, which must
  // appear in both parts and not be merged into 1..20.
  const OwnedEntry record = read_record(
      "Seq-entry ::= " +
      nucleotides("AB000001",
                  coding_region("one", "mix { " + interval(3, 14, "plus", "AB000001") + " , " +
                                           interval(14, 22, "plus", "AB000001") + " }")));
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(3, 39, STRAND_PLUS, FindNucBioseq(record.get())->id));
  for (const std::string& page : pages_of(stretch.get())) {
    EXPECT_EQ(text_behind(page, "     CDS             "), "join(1..12,12..20)") << page;
  }
}

// With as much of it as there is.
TEST(BothGenerators, EndAStretchWithTheSequence) {
  const CollectedPosts posts;
  const OwnedEntry record =
      read_record("Seq-entry ::= " +
                  nucleotides("AB000001", "{ data imp { key \"exon\" } , location mix { " +
                                              interval(35, 37, "plus", "AB000001") + " } }"));
  // The stretch asks for 160 bases, but the sequence ends at 39, so 10 are left. Length, region
  // and sequence lines must all follow the shortened stretch.
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(30, 189, STRAND_PLUS, FindNucBioseq(record.get())->id));
  for (const std::string& page : pages_of(stretch.get())) {
    EXPECT_EQ(text_behind(page, "LOCUS       AB000001                  "),
              "10 bp    DNA     linear       01-JAN-1900");
    EXPECT_EQ(text_behind(page, "REGION: "), "31..40");
    EXPECT_EQ(text_behind(page, "     exon            "), "6..8") << page;  // a join of one part
    EXPECT_EQ(text_behind(page, "        1 "), "gtacgtacgt") << page;
  }
}

// An imported feature may come with the text of its location, which is that of the whole page.
TEST(BothGenerators, NumberAllFeaturesOfAStretchFromItsStart) {
  const CollectedPosts posts;
  // The text "11..20" fits the whole sequence. In a stretch from 5 the feature at 10 to 19 must
  // read 6..15, so the pages have to number it from its location and not copy the text.
  const OwnedEntry record = read_record(
      "Seq-entry ::= " +
      nucleotides("AB000001", "{ data imp { key \"exon\" , loc \"11..20\" } , location " +
                                  interval(10, 19, "plus", "AB000001") + " }"));
  const Owned<SeqLoc, SeqLocFree> stretch(
      SeqLocIntNew(5, 39, STRAND_PLUS, FindNucBioseq(record.get())->id));
  for (const std::string& page : pages_of(stretch.get())) {
    EXPECT_EQ(text_behind(page, "     exon            "), "6..15") << page;
  }
}

// Markup in any text of a record, one at a time.
TEST(BothGenerators, TextsOfARecordStayTextForTheBrowser) {
  const CollectedPosts posts;
  // The second text keeps the location and adds a feature with a comment and a qualifier, so that
  // those texts are tried as well.
  const std::string record =
      cat_record_with("location whole mardeck { accession \"BAA00001\" , version 1 } } } } } } } ,",
                      "location whole mardeck { accession \"BAA00001\" , version 1 } } ,\n"
                      "{ data imp { key \"misc_feature\" } , comment \"soft\" ,\n"
                      "location whole mardeck { accession \"BAA00001\" , version 1 } ,\n"
                      "qual { { qual \"number\" , val \"1\" } } } } } } } } ,");
  const HtmlReport links(true);
  FFOptions options;
  options.flags = FLAT_HTML;
  // Walks over the quoted texts of the record: start is behind an opening quote, and at moves to
  // the closing one, from which the next search goes on. This relies on the record having no
  // doubled quotes of its own.
  for (size_t at = record.find('"'); at != record.npos; at = record.find('"', at + 1)) {
    const size_t start = at + 1;
    at = record.find('"', start);
    const std::string text = record.substr(start, at - start);
    // The markup goes in at the front of a single text, and the original stays as it was for the
    // next round, so a failure points to the text at fault. Quotes are doubled because that is how
    // the record's notation writes a quote within a text.
    const OwnedEntry entry =
        read_record(record.substr(0, start) + "<b x=\"\"y\"\">" + record.substr(start));
    for (const FlatFormat format :
         {FLAT_MARDECK, FLAT_EMBL, FLAT_PELGRITH, FLAT_EMBL_PROTEIN, FLAT_TABLE}) {
      options.format = format;
      EXPECT_EQ(printed(entry.get(), options).find("<b x"), std::string::npos)
          << text << " in format " << format;
    }
    for (const uint8_t format :
         {FMT_NUCLEOTIDE, FMT_EMBL, FMT_PROTEIN, FMT_EMBL_PROTEIN, FMT_GENOME_REPORT}) {
      const std::string page = joined(SeqEntryToStrArray(entry.get(), format, MODE_ALL_ENTRIES));
      // The format is a uint8_t, which a stream would write as a character; the cast makes it a
      // number.
      EXPECT_EQ(page.find("<b x"), page.npos) << text << " in older format " << int(format);
    }
  }
}

TEST(BothGenerators, ShowAFeatureOfSeveralSequencesWhereItEnds) {
  const CollectedPosts posts;
  // One part lies on each sequence, in the same order for either strand.
  const auto spliced = [](const char* strand) {
    return "mix { " + interval(3, 9, strand, "AB000001") + " , " +
           interval(5, 20, strand, "AB000002") + " }";
  };
  // The features that span both sequences are in the table of the set, while a, b and c are in the
  // tables of their own sequences.
  const std::string record =
      "Seq-entry ::= set { class other , seq-set { " +
      nucleotides("AB000001", "{ data gene { locus \"a\" } , location " +
                                  interval(0, 5, "plus", "AB000001") + " }") +
      " , " +
      nucleotides("AB000002", "{ data gene { locus \"b\" } , location " +
                                  interval(0, 5, "plus", "AB000002") +
                                  " } , { data gene { locus \"c\" } , location " +
                                  interval(8, 12, "plus", "AB000002") + " }") +
      " } , annot { { data ftable { " + coding_region("one", spliced("plus")) +
      " , { data gene { locus \"split\" } , location " + spliced("plus") +
      " } , { data imp { key \"exon\" } , location " + spliced("minus") + " } } } } }";
  FFOptions options;
  options.mode = FLATMODE_TOOL;
  for (const std::string& page : {printed(read_record(record).get(), options),
                                  report(record, FMT_NUCLEOTIDE, MODE_ALL_ENTRIES)}) {
    std::string keys;
    // A feature key follows exactly five blanks. Qualifiers and continued locations are indented
    // further, so their sixth character is a blank and they are dropped, as are the source
    // features.
    for (size_t at = 0; (at = page.find("\n     ", at)) != page.npos; ++at) {
      const std::string line = page.substr(at + 6, page.find('\n', at + 1) - at - 6);
      if (line[0] != ' ' && !line.starts_with("source")) keys += line + "\n";
    }
    // The first two lines come from the page of AB000001, the rest from that of AB000002. The
    // spliced gene and CDS on plus are listed with their last part and the exon on minus with its
    // first; the part on the other sequence carries an accession. On the second page they stand
    // between b and c because 6 lies between 1 and 9.
    EXPECT_EQ(keys,
              "gene            1..6\n"
              "exon            join(complement(4..10),complement(AB000002.1:6..21))\n"
              "gene            1..6\n"
              "gene            join(AB000001.1:4..10,6..21)\n"
              "CDS             join(AB000001.1:4..10,6..21)\n"
              "gene            9..13\n")
        << page;
    // Cutting the page at the CDS skips the /gene of the features before it. The CDS must name the
    // gene that spans both sequences as it does, not b or c, which lie on this sequence alone.
    EXPECT_EQ(text_behind(page.substr(page.find("     CDS ")), "/gene="), "\"split\"") << page;
  }
}

}  // namespace
}  // namespace quorl

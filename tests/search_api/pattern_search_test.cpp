/*
 * Runs a pattern search all the way from the FASTA text of a small database to the finished report
 * and compares that report letter by letter. The fixture writes two proteins and formats them as a
 * database; the test then makes a query and options, searches, hands the results to the formatter
 * and reads back the file it wrote. Each step uses what the one before it made, so the calls that
 * fill in a pointer are asserted rather than expected.
 */
#include "search_api/pattern_search.h"

#include <gtest/gtest.h>

#include "search_api/genetic_codes.h"
#include "search_api/report/report_driver.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "seqaccess/records/location_records.h"
#include "seqdb/write/sequence_input.h"
#include "seqdb/write/writer.h"
#include "tests/seqaccess/records.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

class PatternReport : public InTestDirectory {
 protected:
  void SetUp() override {
    GeneticCodeSingletonInit();
    // The first sequence is the query's first 44 letters, with its HGAC at 18, and so gives a
    // perfect hit. The second has no H followed by G, so the pattern cannot occur in it.
    write("in.fa",
          ">first here\nMKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE\n"
          ">other\nDTHKSEIAHRFKDLGEEHFKGLVLIAFSQYLQ\n");
    auto options =
        SDMOptionsNew({.input = "in.fa", .title = "two", .base_name = "db", .parse_ids = true});
    FastaToQuorlDB(&*options);
  }
  void TearDown() override { GeneticCodeSingletonFini(); }
};

TEST_F(PatternReport, HasATableAndAlignmentsForEachOccurrence) {
  // The pattern fits this query twice: HGAC at 18 and HGYC at 48, both with no letter for x(0,1).
  const OwnedEntry entry =
      make_sequence("lcl|q", "MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEENFKHGYCALVLIAF", false);
  const Owned<SeqLoc, SeqLocFree> query(whole_location(sequence_of(entry)->id));
  const Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary(Quorl_SummaryReturnNew());
  SQuorlOptions* made = nullptr;
  ASSERT_EQ(SQuorlOptionsNew("phiquorlp", &made, summary.get()), 0);
  const Owned<SQuorlOptions, SQuorlOptionsFree> options(made);
  options->lookup_options->pattern = core_text("H-G-x(0,1)-[AY]-C");
  ValNode* found = nullptr;
  // The message guards against a null error because a failing search need not have left one in the
  // summary.
  ASSERT_EQ(
      PHIQuorlRunSearch(query.get(), "db", nullptr, options.get(), &found, nullptr, summary.get()),
      0)
      << (summary->error ? summary->error->text : "");
  const Owned<ValNode, PHIQuorlResultsFree> results(found);
  QuorlFormattingInfo* report = nullptr;
  ASSERT_EQ(
      QuorlFormattingInfoNew(kViewPairwise, options.get(), "phiquorlp", "db", "report", &report),
      0);
  EXPECT_EQ(PHIQuorlFormatResults(results.get(), query.get(), report, summary.get()), 0);
  // The report is freed before its file is read back, so whatever it still writes on being freed
  // is part of the comparison.
  EXPECT_TRUE(QuorlFormattingInfoFree(report));
  std::stringstream text;
  text << std::ifstream("report").rdbuf();
  // The second occurrence keeps its headings though no sequence stands under them. The
  // lengthXprobability is the product of the two lines above it: 68 times 3.4e-06 is about
  // 2.3e-04.
  EXPECT_EQ(text.str(), R"(
2 occurrence(s) of pattern in query

 pattern H-G-x(0,1)-[AY]-C
 at position 18 of query sequence
effective database length=6.8e+01
 pattern probability=3.4e-06
lengthXprobability=2.3e-04

 pattern H-G-x(0,1)-[AY]-C
 at position 48 of query sequence
effective database length=6.8e+01
 pattern probability=3.4e-06
lengthXprobability=2.3e-04

Number of occurrences of pattern in the database is 1
WARNING: There may be more matching sequences with e-values below the threshold of 10.000000

                                                                   Score     E
                                                                   (bits)  Value

Significant matches for pattern occurrence 1 at position 18



first here                                                             76   2e-23


Significant matches for pattern occurrence 2 at position 48





Significant alignments for pattern occurrence 1 at position 18

>first here
          Length = 44
 Score = 76.2 bits (208), Expect = 2e-23
 Identities = 44/44 (100%), Positives = 44/44 (100%)

Query:  1  MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE 44
pattern 18                  ****
           MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE
Sbjct:  1  MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE 44



Significant alignments for pattern occurrence 2 at position 48

)");
}

}  // namespace
}  // namespace quorl

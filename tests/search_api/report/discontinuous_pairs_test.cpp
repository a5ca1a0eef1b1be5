/*
 * Checks how pairwise alignments are displayed when parts of them were declined, have gaps or lie
 * on the minus strand. The fixture keeps two protein records and one discontinuous alignment
 * between them, and each test prints this alignment as text, as browser markup or as a table row.
 * The nucleotide tests use a helper that makes its own records. Alignments name their sequences by
 * identifier only, so the records have to be alive during the display.
 */
#include "search_api/report/display/discontinuous_pairs.h"

#include <gtest/gtest.h>

#include "runtime/files/printed.h"
#include "search_api/report/report_options.h"
#include "search_api/report/tabular_report.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// A pair in two parts with two declined columns between them, and a gap behind these.
class DiscontinuousPairs : public ::testing::Test {
 protected:
  DiscontinuousPairs() {
    // Starts alternate between query and subject, one pair for each length. The first part ends at
    // query 16 and subject 10 and the next begins at 19 and 13, so query 17-18 (KV) and subject
    // 11-12 (SE) belong to neither. The -1 leaves the subject's G at 17 without a partner.
    SeqAlign* parts = part({10, 4}, {7});
    parts->next = part({19, 13, -1, 17, 23, 18}, {4, 1, 3});
    pair_.reset(make_align(SEGS_DISC, 2, parts));
    pair_->score = make_score("score", 70);
  }
  static SeqAlign* part(std::vector<int32_t> starts, std::vector<int32_t> lengths) {
    // Strands run parallel to the starts, one for each row of each segment, so their number
    // follows from the starts.
    const std::vector<uint8_t> strands(starts.size(), STRAND_UNKNOWN);
    return make_dense({"query", "subject"}, std::move(starts), std::move(lengths), strands);
  }
  std::string shown(uint8_t view, const ValNode* masks = nullptr) {
    return printed([&](std::FILE* file) {
      EXPECT_TRUE(OVR_DisplayQuorlPairList(pair_.get(), masks, file, false, 0, view));
    });
  }

  const OwnedEntry query_ = make_sequence(
      "lcl|query", std::string(10, 'G') + "MKVLAAGKVTWYHLLQ" + std::string(100, 'G'), false);
  const OwnedEntry subject_ = make_sequence("lcl|subject", "PPPPMKILAAGSETWYHGLLQPP", false);
  OwnedAlign pair_;
};

TEST_F(DiscontinuousPairs, LeaveWhatWasDeclinedInLowerCase) {
  const std::string text = shown(kTextView);
  // The declined columns count as gaps.
  EXPECT_NE(text.find("          Length = 23\n"), std::string::npos) << text;
  EXPECT_NE(text.find(" Identities = 13/17 (76%), Positives = 14/17 (82%), Gaps = 3/17 (17%)\n"),
            std::string::npos)
      << text;
  EXPECT_TRUE(
      text.ends_with("\n\n"
                     "Query:  11   MKVLAAGkvTWYH-LLQ  26\n"
                     "             MK+LAAG  TWYH LLQ\n"
                     "Sbjct:  5    MKILAAGseTWYHgLLQ  21\n\n"))
      << text;
  // The alignment itself goes on to the next round as it was.
  EXPECT_EQ(pair_->type, ALIGN_PARTIAL);
  EXPECT_EQ(pair_->saip, nullptr);
}

TEST_F(DiscontinuousPairs, ShowMatchesAndMasksInColor) {
  ValNode mask{};
  // The mask covers query offsets 0 to 11, and the alignment begins at 10, so just its first two
  // letters, M and K, turn to lower case. The node borrows the location, which has to outlive the
  // display.
  const OwnedLocation masked(interval("lcl|query", 0, 11));
  mask.data.pointer_value = masked.get();
  const std::string text = shown(kBrowserView, &mask);
  EXPECT_NE(
      text.find("Query:  11   <B><FONT COLOR=#ff6600>mk</FONT></B><FONT COLOR=#0000ff>V</FONT>"
                "<B><FONT COLOR=#ff6600>LAAG</FONT></B><I><FONT COLOR=#000000>kv</FONT></I>"),
      std::string::npos)
      << text;
  // The subject's unpaired G stays a capital here, whereas the text view prints it as g.
  EXPECT_NE(text.find("<FONT COLOR=#000000>G</FONT>"), std::string::npos) << text;
}

TEST_F(DiscontinuousPairs, HaveOneLineInTables) {
  const std::string text = printed([&](std::FILE* file) {
    QuorlPrintTabularResults(pair_.get(), static_cast<Bioseq*>(query_->data.pointer_value),
                             {.subjects = 1, .believe_query = true}, file);
  });
  // The fields agree with the text view: 13/17 is 76.47%, and 17 - 13 - 3 leaves 1 mismatch. The
  // declined stretch and the single G count as one gap opening each, which makes 2.
  EXPECT_TRUE(text.starts_with("query\tsubject\t76.47\t17\t1\t2\t11\t26\t5\t21\t")) << text;
}

TEST_F(DiscontinuousPairs, StopAtASubjectThatIsNotThere) {
  const OwnedAlign lost(make_dense({"query", "nobody"}, {0, 0}, {5}));
  printed([&](std::FILE* file) {
    EXPECT_FALSE(OVR_DisplayQuorlPairList(lost.get(), nullptr, file, false, 0, kTextView));
  });
}

// The display of ACGTACGTAC against another nucleotide.
std::string nucleotides(const char* letters, SeqAlign* aligned) {
  // Takes over the alignment at once, so callers can pass a new one without keeping it.
  const OwnedAlign align(aligned);
  const OwnedEntry query = make_sequence("lcl|query", "ACGTACGTAC"),
                   subject = make_sequence("lcl|subject", letters);
  return printed([&](std::FILE* file) {
    EXPECT_TRUE(OVR_DisplayQuorlPairList(align.get(), nullptr, file, true, 0, kTextView));
  });
}

TEST(DiscontinuousNucleotides, HaveBarsBetweenEqualLetters) {
  const std::string text =
      nucleotides("ACGAACGTAC", make_dense({"query", "subject"}, {0, 0}, {10}, {1, 1}));
  EXPECT_TRUE(
      text.ends_with("Query:  1   ACGTACGTAC  10\n"
                     "            ||| ||||||\n"
                     "Sbjct:  1   ACGAACGTAC  10\n\n"))
      << text;
}

TEST(DiscontinuousNucleotides, AreReadOnTheirStrand) {
  // On the minus strand a start is still the lowest offset of its segment. The first segment takes
  // subject 4-8, TACGT, which reads ACGTA in reverse complement, and the last takes 0-3. The
  // subject's numbers therefore run down from 9 to 1, and query offset 5 has no partner.
  const std::string text = nucleotides(
      "GTACTACGT",
      make_dense({"query", "subject"}, {0, 4, 5, -1, 6, 0}, {5, 1, 4}, {1, 2, 1, 2, 1, 2}));
  EXPECT_TRUE(
      text.ends_with("Query:  1   ACGTAcGTAC  10\n"
                     "            ||||| ||||\n"
                     "Sbjct:  9   ACGTA-GTAC  1\n\n"))
      << text;
}

}  // namespace
}  // namespace quorl

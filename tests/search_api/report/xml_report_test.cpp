#include "search_api/report/xml_report.h"

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "search_api/report/xml_objects.h"
#include "search_api/search_summary.h"
#include "tests/objects/record_streams.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using XmlReport = RecordTest;

// What stands between the tags of an element, of all elements with that name.
std::string values(const std::string& xml, const std::string& element) {
  const std::string open = "<" + element + ">", close = "</" + element + ">";
  std::string all;
  for (size_t at = 0; (at = xml.find(open, at)) != xml.npos;) {
    at += open.size();
    all += (all.empty() ? "" : "|") + xml.substr(at, xml.find(close, at) - at);
  }
  return all;
}

std::string hits_xml(const std::string& aligns, const ValNode* masks = nullptr) {
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(
      SeqAnnotAsnRead, "Seq-annot ::= { data align { " + aligns + " } }");
  Iteration* iteration = IterationNew();
  iteration->iter_num = 1;
  iteration->hits = QXMLSeqAlignToHits(static_cast<SeqAlign*>(annotation->data), masks);
  const std::string xml =
      written_by([&](AsnIo* out) { return IterationAsnWrite(iteration, out, nullptr); }, "wx");
  IterationFree(iteration);
  return xml;
}

TEST_F(XmlReport, OptionalNumbersAreWrittenWhenTheyAreSet) {
  Hsp* hsp = HspNew();
  hsp->num = 1;
  hsp->qseq = Qel_StringSave("A");
  hsp->hseq = Qel_StringSave("C");
  auto xml = [&] {
    return written_by([&](AsnIo* out) { return HspAsnWrite(hsp, out, nullptr); }, "wx");
  };
  EXPECT_EQ(xml().find("Hsp_identity"), std::string::npos);
  hsp->present_bits = 1 << 4;
  EXPECT_EQ(values(xml(), "Hsp_identity"), "0");
  EXPECT_EQ(xml().find("Hsp_positive"), std::string::npos);
  HspFree(hsp);

  Iteration* iteration = IterationNew();
  iteration->iter_num = 3;
  const std::string plain =
      written_by([&](AsnIo* out) { return IterationAsnWrite(iteration, out, nullptr); }, "wx");
  EXPECT_EQ(plain.substr(plain.find("<Iteration>")),
            "<Iteration>\n  <Iteration_iter-num>3</Iteration_iter-num>\n</Iteration>\n");
  IterationFree(iteration);
}

TEST_F(XmlReport, RecordsComeBackFromTextAndBinary) {
  const std::string text = R"(QuorlOutput ::= { program "quorlp", version "1", reference "r",
    db "d", query-ID "q", query-def "t", query-len 7,
    param { expect { 5, 10, -1 }, include { 0, 10, 0 }, gap-open 11, gap-extend 1 },
    iterations { { iter-num 1, query-len 0, hits { { num 1, id "i", def "d", accession "a", len 9,
      hsps { { num 1, bit-score { 125, 10, -1 }, score { 2, 10, 1 }, evalue { 25, 10, -2 }, query-from 1, query-to 3, hit-from 4,
        hit-to 6, gaps 0, qseq "MKV", hseq "MKV" } } } },
      stat { db-num 2, db-len 5000000000, hsp-len 3, eff-space { 8, 10, 0 }, kappa { 5, 10, -1 }, lambda { 25, 10, -2 },
        entropy { 125, 10, -3 } } } } })";
  const Parsed<QuorlOutput, QuorlOutputFree> report(QuorlOutputAsnRead, text);
  ASSERT_TRUE(report) << messages();
  EXPECT_EQ(report->iterations->stat->db_len, 5000000000);
  const std::string again = text_of(report.get(), QuorlOutputAsnWrite);
  const std::string binary =
      written_by([&](AsnIo* out) { return QuorlOutputAsnWrite(report.get(), out, nullptr); }, "wb");
  QuorlOutput* from_binary = read_from(
      binary, [](AsnIo* in) { return QuorlOutputAsnRead(in, nullptr); }, "rb");
  ASSERT_TRUE(from_binary) << messages();
  EXPECT_EQ(text_of(from_binary, QuorlOutputAsnWrite), again);
  QuorlOutputFree(from_binary);
}

TEST_F(XmlReport, GroupsTheSegmentsOfEachSubject) {
  const OwnedEntry query = make_sequence("lcl|q", "MKVLAAGW", false);
  const OwnedEntry first = make_sequence("kx|7|vq|X1.1|", "MKVWAAGW", false);
  const OwnedEntry second = make_sequence("lcl|s", "GMRVAAGW", false);
  // Ungapped hits of one subject in two alignments, a subject that can't be had, and a gap in
  // front.
  const std::string xml = hits_xml(R"(
    { type diags, segs dendiag {
      { dim 2, ids { local str "q", kx 7 }, starts { 0, 0 }, len 3,
        scores { { id str "score", value int 9 } } },
      { dim 2, ids { local str "q", kx 7 }, starts { 4, 4 }, len 4,
        scores { { id str "score", value int 8 } } } } },
    { type diags, segs dendiag {
      { dim 2, ids { local str "q", kx 7 }, starts { 2, 2 }, len 2,
        scores { { id str "score", value int 7 } } } } },
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "q", local str "gone" },
        starts { 0, 0 }, lens { 3 }, scores { { id str "score", value int 6 } } } },
    { type partial, score { { id str "score", value int 5 } , { id str "sum_e", value real { 5, 10, -1 } } },
      segs denseg { dim 2, numseg 2, ids { local str "q", local str "s" },
        starts { -1, 0, 0, 1 }, lens { 1, 3 } } })");
  EXPECT_EQ(values(xml, "Hit_num"), "1|2");
  EXPECT_EQ(values(xml, "Hit_accession"), "X1|s");
  EXPECT_EQ(values(xml, "Hit_def"), "No definition line found|No definition line found");
  EXPECT_EQ(values(xml, "Hsp_num"), "1|2|3|1");
  EXPECT_EQ(values(xml, "Hsp_score"), "9|8|7|5");
  EXPECT_EQ(values(xml, "Hsp_query-from"), "1|5|3|1");
  EXPECT_EQ(values(xml, "Hsp_hit-to"), "3|8|4|4");
  EXPECT_EQ(values(xml, "Hsp_qseq"), "MKV|AAGW|VL|-MKV");
  EXPECT_EQ(values(xml, "Hsp_midline"), "MKV|AAGW|V | M+V");
  EXPECT_EQ(values(xml, "Hsp_evalue"), "0|0|0|0.5");
}

// The records show nucleotides as the search found them: a query on its minus strand runs down.
TEST_F(XmlReport, ShowsBothStrands) {
  const OwnedEntry query = make_sequence("lcl|q", "AACCGTTT");
  const OwnedEntry subject = make_sequence("lcl|s", "GGAACGTT");
  const std::string xml = hits_xml(R"(
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "q", local str "s" },
        starts { 2, 2 }, lens { 5 }, strands { minus, plus },
        scores { { id str "score", value int 4 } } } })");
  EXPECT_EQ(values(xml, "Hsp_query-from"), "7");
  EXPECT_EQ(values(xml, "Hsp_query-to"), "3");
  EXPECT_EQ(values(xml, "Hsp_hit-from"), "3");
  EXPECT_EQ(values(xml, "Hsp_query-frame"), "1");
  EXPECT_EQ(values(xml, "Hsp_hit-frame"), "-1");
  EXPECT_EQ(values(xml, "Hsp_qseq"), "AACGG");
  EXPECT_EQ(values(xml, "Hsp_hseq"), "AACGT");
  EXPECT_EQ(values(xml, "Hsp_midline"), "|||| ");
  EXPECT_EQ(values(xml, "Hsp_identity"), "4");
}

}  // namespace
}  // namespace quorl

/*
 * Checks the XML report from its single records up to whole outputs for one or several queries.
 * Alignments are parsed from ASN.1 text, turned into hits with their segments, put into an
 * iteration and written as XML, from which values() picks the elements to compare. One group of
 * tests needs the sequences as records for letters and midlines, while another shows what can be
 * told from the alignments alone. Records made by hand are freed by hand, and freeing an iteration
 * also frees its hits.
 */
#include "search_api/report/xml_report.h"

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "search_api/report/xml_hits.h"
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
  // The search goes on behind each opening tag, so the values come in document order, joined with
  // bars, whichever hit they belong to. If there is no such element, the result is empty.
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
  // The alignments stay with the annotation, which lives until the XML has been written, while the
  // hits go to the iteration.
  iteration->hits =
      QXMLSeqAlignToHits(static_cast<SeqAlign*>(annotation->data), masks, load_default_matrix());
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
  // The record is captured by reference, so each call writes its state at that moment.
  auto xml = [&] {
    return written_by([&](AsnIo* out) { return HspAsnWrite(hsp, out, nullptr); }, "wx");
  };
  EXPECT_EQ(xml().find("Hsp_identity"), std::string::npos);
  // A zero alone can't tell whether a number was set, so the bit decides. Bit 4 brings out the
  // identity as 0, while the positives, whose bit is clear, stay away.
  hsp->present_bits = 1 << 4;
  EXPECT_EQ(values(xml(), "Hsp_identity"), "0");
  EXPECT_EQ(xml().find("Hsp_positive"), std::string::npos);
  HspFree(hsp);

  Iteration* iteration = IterationNew();
  iteration->iter_num = 3;
  const std::string plain =
      written_by([&](AsnIo* out) { return IterationAsnWrite(iteration, out, nullptr); }, "wx");
  // Missing hits and statistics leave no empty elements behind.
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
  // This length doesn't fit into 32 bits, so it shows that the field is read in full.
  EXPECT_EQ(report->iterations->stat->db_len, 5000000000);
  // The first text is not compared itself, since its layout is free. What was read from it is
  // written once as text and once as binary, and the binary has to lead to the same text again.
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
  // The subject without a record is skipped and uses up no number, so the next one is hit 2.
  EXPECT_EQ(values(xml, "Hit_num"), "1|2");
  EXPECT_EQ(values(xml, "Hit_accession"), "X1|s");
  EXPECT_EQ(values(xml, "Hit_def"), "No definition line found|No definition line found");
  // The three ungapped segments of kx 7 are numbered through although they come from two
  // alignments; the count starts again with the next subject.
  EXPECT_EQ(values(xml, "Hsp_num"), "1|2|3|1");
  EXPECT_EQ(values(xml, "Hsp_score"), "9|8|7|5");
  EXPECT_EQ(values(xml, "Hsp_query-from"), "1|5|3|1");
  EXPECT_EQ(values(xml, "Hsp_hit-to"), "3|8|4|4");
  EXPECT_EQ(values(xml, "Hsp_qseq"), "MKV|AAGW|VL|-MKV");
  // Equal letters are repeated, similar ones such as K and R give a plus, and others give a blank,
  // as does the gap in front.
  EXPECT_EQ(values(xml, "Hsp_midline"), "MKV|AAGW|V | M+V");
  // A segment without an e-value gets 0. The last one has only a "sum_e" of 0.5, which is taken in
  // its place.
  EXPECT_EQ(values(xml, "Hsp_evalue"), "0|0|0|0.5");
}

TEST_F(XmlReport, TellsAlignmentsWithoutTheirSequences) {
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotAsnRead, R"(Seq-annot ::= { data align {
    { type partial, score { { id str "SCORE", value int 5 }, { id str "num_ident", value int 4 } },
      segs denseg { dim 2, numseg 3, ids { local str "q", local str "s" },
        starts { 10, 30, 15, -1, 18, 25 }, lens { 5, 3, 5 },
        strands { plus, minus, plus, minus, plus, minus } } },
    { type partial, segs std {
      { dim 2, loc { int { from 0, to 29, id local str "q" }, int { from 5, to 14, id local str "s" } } },
      { dim 2, loc { empty local str "q", int { from 15, to 16, id local str "s" } } },
      { dim 2, loc { int { from 30, to 38, id local str "q" }, int { from 17, to 19, id local str "s" } } } } },
    { type diags, segs dendiag {
      { dim 2, ids { local str "q", kx 7 }, starts { 0, 2 }, len 3 } } } } })");
  Iteration* iteration = IterationNew();
  iteration->hits = SeqAlignToHits(static_cast<SeqAlign*>(annotation->data));
  const std::string xml =
      written_by([&](AsnIo* out) { return IterationAsnWrite(iteration, out, nullptr); }, "wx");
  IterationFree(iteration);
  // The first hit written has the number 2 and the second has 1. Both alignments with s fall into
  // one hit, so three segments are spread over two hits.
  EXPECT_EQ(values(xml, "Hit_num"), "2|1") << messages() << xml;
  // The middle bar comes from values(); the identifiers are lcl|s and kx|7.
  EXPECT_EQ(values(xml, "Hit_id"), "lcl|s|kx|7");
  EXPECT_EQ(values(xml, "Hit_accession"), "s|7");
  EXPECT_EQ(values(xml, "Hsp_query-from"), "11|1|1");
  EXPECT_EQ(values(xml, "Hsp_query-to"), "23|39|3");
  // The first subject lies on the minus strand over offsets 25-34, so it runs from 35 down to 26.
  EXPECT_EQ(values(xml, "Hsp_hit-from"), "35|6|3");
  EXPECT_EQ(values(xml, "Hsp_hit-to"), "26|20|5");
  // The second alignment sets 30 and 9 query letters against 10 and 3 subject letters. Its length
  // is counted on the subject, including the 2 unpaired letters: 10 + 2 + 3 = 15.
  EXPECT_EQ(values(xml, "Hsp_align-len"), "13|15|3");
  // Gaps are counted as segments, not columns: the first one is 3 columns long and still counts as
  // 1.
  EXPECT_EQ(values(xml, "Hsp_gaps"), "1|1");
  // Identities can't be counted without letters, so they appear only where the alignment has a
  // num_ident.
  EXPECT_EQ(values(xml, "Hsp_identity"), "4");
}

TEST_F(XmlReport, CanBeWrittenAtOnce) {
  const OwnedEntry queries[] = {make_sequence("lcl|a", "MKVLAAGW", false),
                                make_sequence("lcl|b", "MKVLAAGW", false),
                                make_sequence("lcl|c", "MKVLAAGW", false)};
  const OwnedEntry subject = make_sequence("lcl|s", "MKVLAAGW", false);
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotAsnRead, R"(Seq-annot ::= { data align {
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "a", local str "s" },
        starts { 0, 0 }, lens { 3 }, scores { { id str "score", value int 6 } } } },
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "c", local str "s" },
        starts { 4, 0 }, lens { 4 }, scores { { id str "score", value int 5 } } } } } })");
  auto* aligns = static_cast<SeqAlign*>(annotation->data);
  // One location of 8 letters for each query, in the order a, b, c. The chain owns all three,
  // while the head below only borrows it along with the summary, so these have to outlive both
  // outputs.
  const Owned<SeqLoc, SeqLocSetFree> locations(SeqLocIntNew(0, 7, 0, sequence_of(queries[0])->id));
  locations->next = SeqLocIntNew(0, 7, 0, sequence_of(queries[1])->id);
  locations->next->next = SeqLocIntNew(0, 7, 0, sequence_of(queries[2])->id);
  QuorlDatabaseStats database{};
  database.dbnum = 17;
  Quorl_SummaryReturn summary{};
  QuorlSearchParameters parameters{};
  summary.db_stats = &database;
  summary.search_params = &parameters;
  XmlReportHead head{.program = "quorlp",
                     .database = "db",
                     .query = locations.get(),
                     .summary = &summary,
                     .with_letters = true};
  const std::string several = written_by(
      [&](AsnIo* out) {
        return QXMLPrintMultiQueryOutput(out, head, aligns, nullptr, &summary, false);
      },
      "wx");
  EXPECT_EQ(values(several, "QuorlOutput_query-seq"), "MKVLAAGW") << messages() << several;
  // Numbers follow the place of the query, counted from 0. The second query has no alignments and
  // gets no iteration, so 1 is left out.
  EXPECT_EQ(values(several, "Iteration_iter-num"), "0|2");
  EXPECT_EQ(values(several, "Iteration_query-ID"), "lcl|a|lcl|c");
  EXPECT_EQ(values(several, "Hsp_qseq"), "MKV|AAGW");
  EXPECT_EQ(values(several, "Statistics_db-num"), "17");
  // Both alignments are still linked after the output, although each was reported under its own
  // query.
  ASSERT_NE(aligns->next, nullptr);

  // The output for a single query gets one query's alignments, so the one of c is removed first.
  aligns->next = SeqAlignFree(aligns->next);
  head.with_letters = false;
  const std::string one =
      written_by([&](AsnIo* out) { return QXMLPrintOutput(out, head, {.aligns = aligns}); }, "wx");
  // Without letters the sequence is left out, but its length is still told.
  EXPECT_EQ(values(one, "QuorlOutput_query-seq"), "");
  EXPECT_EQ(values(one, "QuorlOutput_query-len"), "8");
  EXPECT_EQ(values(one, "Hsp_qseq"), "MKV");
}

// The records show nucleotides as the search found them: a query on its minus strand runs down.
TEST_F(XmlReport, ShowsBothStrands) {
  const OwnedEntry query = make_sequence("lcl|q", "AACCGTTT");
  const OwnedEntry subject = make_sequence("lcl|s", "GGAACGTT");
  // Query offsets 2-6 are CCGTT, which reads AACGG on the minus strand, against AACGT of the
  // subject. Four of the five letters agree, and the midline marks these with bars.
  const std::string xml = hits_xml(R"(
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "q", local str "s" },
        starts { 2, 2 }, lens { 5 }, strands { minus, plus },
        scores { { id str "score", value int 4 } } } })");
  EXPECT_EQ(values(xml, "Hsp_query-from"), "7");
  EXPECT_EQ(values(xml, "Hsp_query-to"), "3");
  EXPECT_EQ(values(xml, "Hsp_hit-from"), "3");
  // The query's positions run down from 7 to 3, yet its frame is 1 and the minus sign stands at
  // the subject. Only the two together tell that the strands are opposite.
  EXPECT_EQ(values(xml, "Hsp_query-frame"), "1");
  EXPECT_EQ(values(xml, "Hsp_hit-frame"), "-1");
  EXPECT_EQ(values(xml, "Hsp_qseq"), "AACGG");
  EXPECT_EQ(values(xml, "Hsp_hseq"), "AACGT");
  EXPECT_EQ(values(xml, "Hsp_midline"), "|||| ");
  EXPECT_EQ(values(xml, "Hsp_identity"), "4");
}

}  // namespace
}  // namespace quorl

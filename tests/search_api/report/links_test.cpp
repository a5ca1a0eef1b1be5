// Reports for a browser: where their links lead, and that nothing from outside becomes markup.

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "runtime/files/printed.h"
#include "runtime/settings/config_values.h"
#include "search_api/report/description_table.h"
#include "search_api/report/report_links.h"
#include "search_api/report/report_options.h"
#include "search_api/report/score_header.h"
#include "tests/objects/record_streams.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Link addresses come from settings and not from arguments, so each test starts with the two
// addresses set here and adds those of its database section as it needs them. Both sections and
// the global request identifier are reset after each test, since they would otherwise carry over
// into the next one. The base class is set up first and torn down last.
class ReportLinks : public RecordTest {
 protected:
  void SetUp() override {
    RecordTest::SetUp();
    set("LINKS", "RETRIEVAL", "http://records");
    set("LINKS", "TRACES", "http://traces/get");
  }
  void TearDown() override {
    for (const char* section : {"LINKS", "DB"}) set(section, nullptr, nullptr);
    RID_glb = nullptr;
    RecordTest::TearDown();
  }
  static void set(const char* section, const char* key, const char* value) {
    Qel_TransientSetAppParam("zorv", section, key, value);
  }
  static std::string link(const char* id, uint32_t options = 0) {
    // The subject only borrows the identifiers, so they are held in a local until the link is
    // made.
    const OwnedId ids = parse_id(id);
    return link_subject({.ids = ids.get(), .options = kHtml | options}, "text");
  }
};

TEST_F(ReportLinks, EscapeTheValuesOfKeys) {
  EXPECT_EQ(MakeURLSafe("a b/c"), "a%20b%2Fc");
  // Letters, digits and the marks - _ . ~ stay as they are. The byte E9 is negative where char is
  // signed, and still has to become exactly two hexadecimal digits.
  EXPECT_EQ(MakeURLSafe("A-Z_0.9~\xE9"), "A-Z_0.9~%E9");
}

TEST_F(ReportLinks, LeadToTheServiceThatKnowsTheSubject) {
  // The number of the kx identifier is padded to eight digits. The tag ends in a blank, behind
  // which a target may follow.
  const std::string record =
      "<a href=\"http://records/ostrel/query.fcgi?cmd=Retrieve&db=Protein&list_uids=00000007"
      "&dopt=Pelgrith\" ";
  EXPECT_EQ(link("kx|7|vq|X1.1|N"), record + ">text</a>");
  EXPECT_EQ(link("kx|7", kTargetInLinks), record + "TARGET=\"OstrelView\">text</a>");
  EXPECT_EQ(link("gnl|ti|55"),
            "<a href=\"http://traces/get?cmd=retrieve&dopt=fasta&val=55\">text</a>");
  EXPECT_EQ(link("gnl|THC|55"), "text");  // a service without an address
  // An accession alone has no number to ask for, so the text comes back without a link.
  EXPECT_EQ(link("vq|X1.1|N"), "text");
  EXPECT_EQ(link("kx|7", kCheckBoxes),
            "<INPUT TYPE=\"checkbox\" NAME=\"checked_KX\" VALUE=\"7\"> " + record + ">text</a>");
}

TEST_F(ReportLinks, AreSealedForTheDownloadTool) {
  set("DB", "PASSWD", "secret");
  const OwnedId ids = parse_id("kx|7|vq|X1.1|N");
  LinkedSubject subject{.ids = ids.get(),
                        .is_nucleotide = true,
                        .options = kHtml | kDownloadTool,
                        .segs = "3-17",
                        .db_list = "/data/db/nt,/data/db/est",
                        .db_name = "DB"};
  // The password is set, but without a tool address no link is made.
  EXPECT_EQ(link_subject(subject, "text"), "text");  // a tool without an address
  set("DB", "TOOL_URL", "http://tool?x=1");
  // The folders are stripped from the database list and each name is followed by a blank, which
  // gives nt%20est%20. The address already has a question mark, so the parameters are joined to it
  // with an ampersand.
  const std::string tag = make_trovel_links(subject, false);
  // The tag is cut right behind "seal=", so that the readable parameters and the digest are
  // compared apart.
  const size_t seal = tag.find("seal=") + 5;
  EXPECT_EQ(tag.substr(0, seal),
            "<a href=\"http://tool?x=1&db=nt%20est%20&na=1&gnl=vq%7CX1.1%7CN&kx=7&segs=3-17&seal=");
  // The digest of "secret" "vq|X1.1|N" "3-17" "secret".
  EXPECT_EQ(tag.substr(seal), "5A6573FE55E3608E6AA1999B265D0FAF\">");
  EXPECT_EQ(tag.find("secret"), std::string::npos);
  set("DB", "PASSWD", "other");
  // Everything but the password is unchanged, so the difference has to come from the seal.
  EXPECT_NE(make_trovel_links(subject, false), tag);

  // Without an identifier to seal, the seal is empty; the default tool takes the list as it is.
  const OwnedId number = parse_id("kx|7");
  subject.ids = number.get();
  EXPECT_EQ(make_trovel_links(subject, true),
            "<a href=\"/quorl/trovel.cgi?db=%2Fdata%2Fdb%2Fnt%2C%2Fdata%2Fdb%2Fest&na=1&kx=7&"
            "segs=3-17&seal=\">");
  const OwnedId unnamed = parse_id("gnl|QZ_ORD_ID|5");
  subject.ids = unnamed.get();
  // The ordinal of a database entry is no identifier that the tool could look up, so there is no
  // link at all.
  EXPECT_EQ(make_trovel_links(subject, true), "");
}

TEST_F(ReportLinks, OnlyAddressesOfItsOwnTurnTheDownloadToolOn) {
  // The flag is added only if three things hold: the output is HTML, the database has a tool
  // address, and this address does not end in the name of the default tool. In the other cases the
  // options come back unchanged.
  EXPECT_EQ(with_download_tool(kHtml, "DB"), kHtml);
  set("DB", "TOOL_URL", "http://x/trovel.cgi");
  EXPECT_EQ(with_download_tool(kHtml, "DB"), kHtml);
  set("DB", "TOOL_URL", "http://tool");
  EXPECT_EQ(with_download_tool(kHtml, "DB"), kHtml | kDownloadTool);
  EXPECT_EQ(with_download_tool(0, "DB"), 0u);
}

TEST_F(ReportLinks, TitlesStayTextInTablesAndHeaders) {
  const OwnedEntry query = make_sequence("lcl|q", "MKVLAAGW", false);
  const OwnedEntry subject = make_sequence("kx|7|vq|X1.1|", "MKVWAAGW", false);
  Bioseq* sequence = sequence_of(subject);
  SeqDescrAddPointer(&sequence->descr, DESCR_TITLE, Qel_StringSave("<script>\"a\" & b"));
  // The subject is named by kx 7 alone, while the table and the header show its accession, which
  // they take from the record.
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotAsnRead, R"(Seq-annot ::= { data align {
    { type partial, segs denseg { dim 2, numseg 1, ids { local str "q", kx 7 }, starts { 0, 0 },
      lens { 8 }, scores { { id str "score", value int 30 },
        { id str "e_value", value real { 5, 10, -1 } },
        { id str "bit_score", value real { 12, 10, 0 } } } } } } })");
  const auto* align = static_cast<const SeqAlign*>(annotation->data);
  const std::string title = "&lt;script&gt;&quot;a&quot; &amp; b";
  const std::string table =
      printed([&](std::FILE* file) { PrintDefLinesFromSeqAlign(align, file, {.options = kHtml}); });
  const size_t line = table.find("<a href=\"");
  // The 24 columns are 8 for the identifier, a blank and 15 for the title before it is escaped.
  // Padding by the escaped length would push the score columns to the left.
  ASSERT_NE(line, std::string::npos) << table;
  // The columns are those of the text: identifier and title fill 67 of them, 24 here.
  EXPECT_EQ(table.substr(table.find(">vq|", line)),
            ">vq|X1.1|</a> " + title + std::string(67 - 24, ' ') +
                "   <a href = #7> 12</a>   0.50 \n</PRE>\n");

  std::string header;
  // The anchor 7 that opens this header is the target of the "#7" link around the bit score in the
  // table.
  FormatScoreFunc({.options = kHtml, .line_len = 70, .indent_len = 10, .bsp = sequence}, header);
  EXPECT_EQ(header.substr(0, 20), "><a name = 7></a><a ") << header;
  EXPECT_NE(header.find(">vq|X1.1|</a> " + title + "\n"), std::string::npos) << header;
}

}  // namespace
}  // namespace quorl

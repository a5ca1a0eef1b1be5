/*
 * Checks the tab-separated report: how a chain of alignments is split by query and limited by
 * subject, how gaps are counted, and what the comment lines look like. The alignments are parsed
 * from ASN.1 text and name records that are made beforehand, because identities are counted from
 * the letters. Output is caught in a string and compared with the expected fields.
 */
#include "search_api/report/tabular_report.h"

#include <gtest/gtest.h>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "runtime/files/printed.h"
#include "search_api/report/subject_pruning.h"
#include "tests/objects/record_streams.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using TabularReport = RecordTest;

TEST_F(TabularReport, TellsTheQueriesOfAChainApart) {
  const OwnedEntry queries[] = {make_sequence("lcl|a", "MKVLAAGW", false),
                                make_sequence("lcl|b", "MKVLAAGW", false)};
  const OwnedEntry subjects[] = {make_sequence("lcl|s", "MKVWAAGW", false),
                                 make_sequence("lcl|t", "MKVWAAGW", false)};
  std::string aligns;
  // Each pair names a query and a subject. Subject s comes back at the end, apart from its first
  // run.
  for (const char* pair : {"as", "as", "at", "bt", "bs"}) {
    aligns += aligns.empty() ? "" : ",\n";
    aligns += std::string("{ type partial, segs denseg { dim 2, numseg 1, ids { local str \"") +
              pair[0] + "\", local str \"" + pair[1] +
              "\" }, starts { 0, 0 }, lens { 8 }, scores { { id str \"score\", value int 6 }, "
              "{ id str \"e_value\", value real { 1, 10, 0 } }, "
              "{ id str \"bit_score\", value real { 20, 10, 0 } } } } }";
  }
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(
      SeqAnnotAsnRead, "Seq-annot ::= { data align { " + aligns + " } }");
  ASSERT_TRUE(annotation) << messages();
  auto* chain = static_cast<SeqAlign*>(annotation->data);
  // Runs of the same subject are counted, whatever the query: as as, at bt and bs make 3.
  EXPECT_EQ(GetSeqAlignCount(chain), 3);
  int32_t count = 0;
  const std::string lines = printed([&](std::FILE* file) {
    count = QuorlPrintTabulatedResults(chain, {.subjects = 1}, true, file);
  });
  // The result is the number of queries. With one subject allowed for each, a keeps both
  // alignments with s and loses t, while b keeps t and loses s.
  EXPECT_EQ(count, 2);
  const std::string fields =
      "# Fields: Query id, Subject id, % identity, alignment length, mismatches, gap openings, "
      "q. start, q. end, s. start, s. end, e-value, bit score\n";
  // One letter of 8 differs, L against W, so 7/8 is 87.50%.
  const std::string numbers = "\t87.50\t8\t1\t0\t1\t8\t1\t8\t1.0\t20.0\n";
  EXPECT_EQ(lines, "# Query: a\n" + fields + "a\ts" + numbers + "a\ts" + numbers + "# Query: b\n" +
                       fields + "b\tt" + numbers);
  EXPECT_EQ(GetSeqAlignCount(chain), 3);  // whole again
  int32_t copied = 0;
  // The limit counts subjects, not alignments. Asking for 9 gives the 3 there are, and the copy is
  // freed apart from the chain.
  for (const auto& [wanted, given] : {std::pair(2, 2), std::pair(9, 3)}) {
    const Owned<SeqAlign, SeqAlignSetFree> first(GetPrivateSeqAlign(chain, wanted, &copied));
    EXPECT_EQ(copied, given);
    EXPECT_EQ(GetSeqAlignCount(first.get()), given);
  }
}

// Each gap has cost its opening, also where it continues another one.
TEST_F(TabularReport, CountsTheGapsOfAnAlignment) {
  const OwnedEntry query = make_sequence("lcl|a", "MKVLAAGW", false),
                   subject = make_sequence("lcl|s", "MKVCCCLAAGW", false);
  const Parsed<SeqAnnot, SeqAnnotFree> annotation(
      SeqAnnotAsnRead,
      "Seq-annot ::= { data align { { type partial, segs denseg { dim 2, numseg 4, "
      "ids { local str \"a\", local str \"s\" }, starts { 0, 0, -1, 3, -1, 5, 3, 6 }, "
      "lens { 3, 2, 1, 5 }, scores { { id str \"score\", value int 6 }, "
      "{ id str \"e_value\", value real { 1, 10, 0 } } } } } } }");
  ASSERT_TRUE(annotation) << messages();
  const std::string line = printed([&](std::FILE* file) {
    QuorlPrintTabulatedResults(static_cast<SeqAlign*>(annotation->data), {.subjects = 1}, false,
                               file);
  });
  // The gap of 3 columns is stored as two segments of 2 and 1, and each counts as an opening. The
  // 8 identities in 11 columns are 72.73%.
  EXPECT_TRUE(line.starts_with("a\ts\t72.73\t11\t0\t2\t1\t8\t1\t11\t")) << line;
}

TEST_F(TabularReport, HeadersHaveNoLineThatIsNoComment) {
  std::string databases;
  while (databases.size() < 1000) databases += "folder/database ";
  // The list of databases grows to 1008 characters and has to stay on one line, since a wrapped
  // rest would lack the leading # and be read as data. The program name is printed in capitals and
  // the iteration with a comma.
  const std::string header = printed([&](std::FILE* file) {
    PrintTabularOutputHeader(databases.c_str(), nullptr, nullptr, "quorlp", 12345, false, file);
  });
  EXPECT_TRUE(header.starts_with(
      "# QUORLP 2.2.22 [Sep-27-2009]\n# Iteration: 12,345\n# Database: " + databases +
      "\n# Fields: "))
      << header;
}

}  // namespace
}  // namespace quorl

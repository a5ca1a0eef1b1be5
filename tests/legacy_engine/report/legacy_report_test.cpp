/*
 * Checks how a report in XML gathers several queries and where one document ends and the next
 * begins. The fixture compares a random protein with a mutated copy of itself and keeps the
 * alignments and statistics. The test adds these to one report in turn, ends the document halfway,
 * and then counts tags in each half of the file.
 */
#include "legacy_engine/report/legacy_report.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/two_sequences.h"
#include "objects/alignment.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class LegacyReports : public InTestDirectory {
 protected:
  LegacyReports() {
    aligns_.reset(QuorlTwoSequences(sequence_of(query_), sequence_of(subject_), "quorlp",
                                    options_.get(), &returns_));
  }

  // Goes on one character after each find, so overlapping occurrences would count too.
  static int count(const std::string& text, const std::string& part) {
    int found = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; ++at) ++found;
    return found;
  }

  // Members are made in this order: the letters need the generator, and the sequences need the
  // letters. The constructor's body then finds them all ready.
  testing::RandomSequences random_;
  const std::string letters_ = random_.protein(120);
  const OwnedEntry query_ = make_sequence("lcl|query", letters_, false);
  const OwnedEntry subject_ = make_sequence("lcl|subject", random_.mutate(letters_, 20), false);
  const OwnedOptions options_{QUORLOptionNew("quorlp", true)};
  std::unique_ptr<QuorlOtherReturns> returns_;
  Owned<SeqAlign, SeqAlignSetFree> aligns_;
};

// Programs that search many queries or rounds put them into one document.
TEST_F(LegacyReports, XmlDocumentsHoldAllThatIsAddedUntilTheyEnd) {
  ASSERT_TRUE(aligns_ && returns_);
  LegacyReport report({.program = "quorlp", .options = options_.get(), .view = kViewXml});
  ASSERT_TRUE(report.open("report.xml", "hits.asn"));
  report.add({.query = sequence_of(query_), .aligns = aligns_.get(), .query_number = 2});
  // Without alignments the query still gets its own iteration, with the "No hits found" message
  // and no Hsp.
  report.add({.query = sequence_of(subject_), .query_number = 5});
  // The statistics given here go to the end of the first document. The next add() begins a second
  // one.
  report.end_document(returns_.get());
  // Here the number of the iteration comes from the round, and the statistics stand within the
  // iteration. close() is given none, so this document has no closing statistics.
  report.add({.query = sequence_of(query_), .returns = returns_.get(), .round = 3});
  EXPECT_TRUE(report.close());

  const std::string text = read("report.xml");
  // Begins behind the start of the first declaration, so it finds the second one.
  const size_t second = text.find("<?xml", 9);
  ASSERT_NE(second, text.npos) << text;
  const std::string all = text.substr(0, second), last = text.substr(second);
  EXPECT_EQ(count(all, "<Iteration>"), 2) << all;
  EXPECT_EQ(count(all, "<Iteration_iter-num>5<"), 1) << all;
  EXPECT_EQ(count(all, "<Iteration_query-ID>lcl|subject<"), 1) << all;
  EXPECT_EQ(count(all, "<Hsp>"), 1) << all;
  EXPECT_EQ(count(all, "No hits found"), 1) << all;
  EXPECT_EQ(count(all, "<QuorlOutput_qgstat>"), 1) << all;
  EXPECT_EQ(count(last, "<Iteration_iter-num>3<"), 1) << last;
  EXPECT_EQ(count(last, "<Iteration_stat>"), 1) << last;
  EXPECT_EQ(count(last, "<QuorlOutput_qgstat>"), 0) << last;
  // Only the first add() brought alignments, so there is one annotation.
  EXPECT_EQ(count(read("hits.asn"), "Seq-annot ::= {"), 1);
}

}  // namespace
}  // namespace quorl

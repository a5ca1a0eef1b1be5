/*
 * Feeds made-up alignments to the vector screen and reads its results back as text. screen turns
 * each Hit into an alignment on a query of 1000 bases and gets one location for each kind of
 * match, in the order strong, moderate, weak, suspect. screened prints these with bars between
 * them, so a test states all four kinds in one string. The reports are then checked on the same
 * kind of result.
 */
#include "legacy_engine/filter/vector_screen.h"

#include <gtest/gtest.h>

#include "legacy_engine/filter/vector_report.h"
#include "objects/descriptor.h"
#include "runtime/files/printed.h"
#include "search_api/hit_alignments.h"
#include "tests/align/alignments.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

struct Hit {
  int32_t from, to;  // 1-based
  int32_t score;
};

// On a query of 1000 bases.
VectorMatches screen(const std::vector<Hit>& hits, std::vector<int32_t>* kept_scores = nullptr) {
  ListBuilder<SeqAlignSetFree, SeqAlign> aligns;
  for (const Hit& hit : hits) {
    // Positions become 0-based here; the start of 7 on the vector has no bearing on the expected
    // results.
    SeqAlign* align = make_dense({"q", "vector"}, {hit.from - 1, 7}, {hit.to - hit.from + 1});
    // This score has to be made first, because the loop over the kept alignments reads the first
    // entry of the score list.
    MakeQuorlScore(&align->score, "score", 0, hit.score);
    MakeQuorlScore(&align->score, "e_value", 1e-9, 0);
    aligns.append(align);
  }
  SeqAlign* chain = aligns.release();
  VectorMatches matches = ZELPHMakeCombinedSeqLoc(&chain, 1000, {});
  // The call may change which alignment heads the chain, so ownership is taken only after it.
  const Owned<SeqAlign, SeqAlignSetFree> kept(chain);
  for (const SeqAlign& align : each(kept_scores ? chain : nullptr)) {
    kept_scores->push_back(align.score->value.int_value);
  }
  return matches;
}

// The matches of each kind: " 1-100 250-300 | | | 101-120 ".
std::string screened(const std::vector<Hit>& hits) {
  std::string text;
  for (const auto& match : screen(hits)) {
    if (!text.empty()) text += '|';
    // This blank also makes the text non-empty when the first kind has no match, so the next bar
    // is not left out.
    text += ' ';
    for (const SeqLoc& part : parts_of(match.get())) {
      text += std::to_string(SeqLocStart(&part) + 1) + '-' + std::to_string(SeqLocStop(&part) + 1) +
              ' ';
    }
  }
  return text;
}

TEST(VectorScreen, RatesMatchesByScoreAndPlace) {
  struct Case {
    int32_t score;
    const char *at_the_end, *inside;
  };
  // A match near an end needs less: 24 is strong there but weak inside, and 16 still counts as
  // weak. The 10 bases before 11-50 are suspect as long as the match counts at all; with a score
  // of 15 both vanish.
  const Case cases[] = {
      {30, " 11-50 | | | 1-10 ", " 401-440 | | | "},
      {25, " 11-50 | | | 1-10 ", " | 401-440 | | "},
      {24, " 11-50 | | | 1-10 ", " | | 401-440 | "},
      {23, " | 11-50 | | 1-10 ", " | | 401-440 | "},
      {19, " | 11-50 | | 1-10 ", " | | | "},
      {16, " | | 11-50 | 1-10 ", " | | | "},
      {15, " | | | ", " | | | "},
  };
  for (const Case& expected : cases) {
    EXPECT_EQ(screened({{11, 50, expected.score}}), expected.at_the_end) << expected.score;
    EXPECT_EQ(screened({{401, 440, expected.score}}), expected.inside) << expected.score;
  }
}

TEST(VectorScreen, KeepsTheAlignmentsOfMatches) {
  std::vector<int32_t> scores;
  screen({{401, 440, 24}, {501, 540, 12}, {601, 640, 40}, {701, 740, 27}}, &scores);
  // The alignment with 12 is dropped. The others come back strongest first, not in their order on
  // the query.
  EXPECT_EQ(scores, (std::vector<int32_t>{40, 27, 24}));
}

TEST(VectorScreen, SuspectsShortStretchesBetweenMatches) {
  // The 29 bases between the matches are suspect, while the 59 in the next case are not. Towards
  // the end of the query, 30 bases are suspect and 50 are not.
  EXPECT_EQ(screened({{1, 100, 50}, {130, 300, 50}}), " 1-100 130-300 | | | 101-129 ");
  EXPECT_EQ(screened({{1, 100, 50}, {160, 300, 50}}), " 1-100 160-300 | | | ");
  EXPECT_EQ(screened({{1, 970, 50}}), " 1-970 | | | 971-1000 ");
  EXPECT_EQ(screened({{1, 950, 50}}), " 1-950 | | | ");
  // A moderate match inside a strong one tells nothing, and what a weak one covers is no suspect.
  EXPECT_EQ(screened({{201, 300, 50}, {211, 250, 26}, {101, 400, 23}}), " 201-300 | | 101-400 | ");
}

TEST(VectorReport, NamesTheMatchesOfEachKind) {
  const VectorMatches matches = screen({{1, 100, 50}, {130, 300, 50}, {501, 700, 26}});
  // Kinds without a match get no heading, so nothing is printed for weak ones.
  EXPECT_EQ(printed([&](FILE* file) { ZELPHPrintListFromSeqLocs(matches, file); }),
            "Strong match\n1\t100\n130\t300\nModerate match\n501\t700\nSuspect origin\n101\t129\n");
  // Positions are scaled to a picture 600 wide, so base 500 of 1000 falls on 300 and base 700 on
  // 420. Each takes two digits of base 62: 300 = 4 * 62 + 52 and 420 = 6 * 62 + 48.
  EXPECT_EQ(Print62Notation(matches[kModerateMatch].get(), 1000), "4q6m");  // 300 to 420 of 600
  const std::string page = printed(
      [&](FILE* file) { ZELPHPrintOverviewFromSeqLocs(matches, 1000, "http://host", file); });
  EXPECT_NE(page.find("gun2.cgi?0M(009g)FF00FF(4q6m)FF0000("), std::string::npos);
  EXPECT_NE(page.find("Strong match</A>:   1-100, 130-300\n"), std::string::npos);

  const OwnedEntry entry = make_sequence("lcl|q", "ACGT");
  // Only the quoted part of the title is expected in the line, without the blanks before it. The
  // missing database name is printed as unknown.
  ValNodeCopyStr(&sequence_of(entry)->descr, DESCR_TITLE, "  \"clone 7\" of a plate");
  EXPECT_EQ(printed([&](FILE* file) {
              ZELPHPrintListIdLine(sequence_of(entry), "daily", nullptr, file);
            }),
            ">Vector clone 7 Screen: daily Database: unknown\n");
}

}  // namespace
}  // namespace quorl

// Alignments go on over gaps, introns and frame shifts, whichever engine and method makes them.
#include <algorithm>
#include <sstream>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

using testing::GapCosts;

// Searches random queries against subjects made from them with a stretch put in or left out, and
// checks that the programs' alignments get across it or stop where they should. `make_database`
// gives both sequences of a pair the same number as their name, by which the tests tell a query's
// own subject from the others. It must run before any search, and a second call in a test replaces
// the files of the first. Expected scores come from `exhaustive_score`, worked out on the same
// sequences, so no test depends on what the random letters are.
class LongGaps : public ProgramTest {
 protected:
  using Pairs = std::vector<std::pair<std::string, std::string>>;  // a query and its subject

  void make_database(const Pairs& pairs, bool is_protein) {
    std::string queries, subjects;
    for (size_t i = 0; i < pairs.size(); ++i) {
      queries += ">" + std::to_string(i) + "\n" + pairs[i].first + "\n";
      subjects += ">" + std::to_string(i) + "\n" + pairs[i].second + "\n";
    }
    write("queries.fa", queries);
    write("subjects.fa", subjects);
    const char* type = is_protein ? "T" : "F";
    // A failed assertion leaves only this function, and the test that called it goes on.
    ASSERT_EQ(run(std::string("seqdbmake -i subjects.fa -p ") + type).status, 0);
  }

  // The best score of each pair.
  std::vector<int> best_scores(const std::string& command, size_t count) {
    const Outcome outcome = run(command + " -F F -e 1e-5 -d subjects.fa -i queries.fa");
    EXPECT_EQ(outcome.status, 0) << outcome.err;
    std::vector<int> best(count);
    for (const ReportedHit& hit : read_hits(outcome.out)) {
      // The query's name serves as an index without a check of its range, so the report must come
      // from a database of `count` pairs. A pair without a hit of its own keeps the score 0.
      int& score = best[std::stoul(hit.query)];
      if (hit.query == hit.subject) score = std::max(score, hit.score);
    }
    return best;
  }

  // The letters in the middle of the sequence.
  std::string insert(const std::string& sequence, const std::string& letters) {
    const size_t middle = sequence.size() / 2;
    return sequence.substr(0, middle) + letters + sequence.substr(middle);
  }

  testing::RandomSequences random_;
};

TEST_F(LongGaps, OfNucleotidesAreFollowedOnEveryRoad) {
  struct Road {
    const char* command;
    int match, mismatch;
    GapCosts gap;
    // With whole numbers a gap cost of 3.5 a letter can't be written. The road with scale 2
    // therefore has all its scores doubled, 2, -6 and 7 for 1, -3 and 3.5, and the result is
    // divided by 2, which drops a half.
    int scale = 1;  // of these scores
  };
  Pairs pairs;
  for (const int gap : {7, 9, 12, 13}) {
    const std::string query = random_.dna(600);
    pairs.emplace_back(query, insert(random_.mutate(query, 4), random_.dna(gap)));
  }
  make_database(pairs, false);
  for (const Road& road : {Road{"qmain -p quorln -V T", 1, -3, {5, 2}},
                           {"qgreedy -V T", 2, -6, {0, 7}, 2},
                           {"qgreedy -V T -n T -G 5 -E 2", 1, -3, {5, 2}},
                           {"qgreedy -r 4 -q -5 -G 12 -E 8", 4, -5, {12, 8}},
                           {"qgreedy -V T -r 4 -q -5 -G 12 -E 8", 4, -5, {12, 8}}}) {
    std::vector<int> expected;
    for (const auto& [query, subject] : pairs) {
      const auto pair = [&](char a, char b) { return a == b ? road.match : road.mismatch; };
      expected.push_back(testing::exhaustive_score(query, subject, pair, road.gap) / road.scale);
    }
    EXPECT_EQ(best_scores(road.command, pairs.size()), expected) << road.command;
  }
  // A line for each alignment.
  for (const char* options : {"-D 0", "-D 0 -n T -G 5 -E 2", "-V T -D 3"}) {
    const Outcome outcome =
        run(std::string("qgreedy -F F -e 1e-5 -d subjects.fa -i queries.fa ") + options);
    std::istringstream lines(outcome.out);
    size_t count = 0;
    for (std::string line; std::getline(lines, line);) count += !line.starts_with("#");
    // Four pairs must give four lines. An alignment that broke off at the gap could show up as two
    // hits of one pair and raise the count.
    EXPECT_EQ(count, pairs.size()) << options << "\n" << outcome.out;
  }
}

TEST_F(LongGaps, AreFollowedUntilTheOptimalAlignmentIsReached) {
  Pairs pairs;
  // The longest stretch, of 600 letters, is longer than the whole query of 500.
  for (const int gap : {30, 300, 600}) {
    const std::string query = random_.protein(500);
    pairs.emplace_back(query, insert(random_.mutate(query, 20), random_.protein(gap)));
  }
  make_database(pairs, true);
  std::vector<int> expected;
  for (const auto& [query, subject] : pairs) {
    expected.push_back(testing::exhaustive_score(query, subject, testing::blosum62, {11, 1}));
  }
  for (const char* command : {"qmain -p quorlp -V T -s T -C F", "qprofile -s T -t F"}) {
    EXPECT_EQ(best_scores(command, pairs.size()), expected) << command;
  }
}

// Over the gap the short piece would get to the end of the long one, with a lower score than that.
TEST_F(LongGaps, LeaveAHitBesideABetterOne) {
  // By BLOSUM62 the piece scores 8+11+9+5+6+5+7+6 = 57 against itself. A gap of 48 letters costs
  // 11+48 = 59, so joining the piece to the long one would lose 2.
  const std::string piece = "HWCKDMYF", longer = random_.protein(200), gap = random_.protein(48);
  // The piece stands before the gap in one pair and after it in the other, so both directions of
  // extension are tried.
  Pairs pairs = {{piece + gap + longer, piece + longer}, {longer + gap + piece, longer + piece}};
  const auto expect_all_pieces = [&](const std::string& command) {
    const std::string report = run(command + " -F F -e 0.01 -d subjects.fa -i queries.fa").out;
    const auto is_own = [](const ReportedHit& hit) { return hit.query == hit.subject; };
    // Each of the two pairs must show two hits, the piece and the long one. Both pairs share these
    // sequences, so hits between different pairs are to be expected and are left out.
    EXPECT_EQ(std::ranges::count_if(read_hits(report), is_own), 4) << command << "\n" << report;
  };
  make_database(pairs, true);
  expect_all_pieces("qmain -p quorlp -C F");
  expect_all_pieces("qmain -p quorlp -C F -V T");
  expect_all_pieces("qprofile -t F");
  // The queries stay proteins; only the subjects turn into DNA, with the coding part behind 3000
  // random bases.
  for (auto& [query, subject] : pairs) subject = random_.dna(3000) + testing::coding_dna(subject);
  make_database(pairs, false);
  expect_all_pieces("qmain -p tquorln -C F -V T");
}

TEST_F(LongGaps, FramesMayShiftWhereAHitBegins) {
  // This must equal the value of "-w" in the command below.
  constexpr int kShift = 8;
  Pairs pairs;
  std::vector<int> expected;
  for (int i = 0; i < 6; ++i) {
    const std::string protein = random_.protein(120 + i);
    std::string gene = testing::coding_dna(protein);
    // The extra base goes between two codons, after codon 40 in the first gene and 90 in the last.
    // No codon is broken, so the whole protein still matches and only the shift is taken off its
    // score.
    gene.insert(size_t(3 * (40 + 10 * i)), random_.dna(1));
    // Every second gene is turned round, so that shifts are tested on both strands.
    pairs.emplace_back(i % 2 == 0 ? gene : testing::reverse_complement(gene), protein);
    const int whole = testing::exhaustive_score(protein, protein, testing::blosum62, {11, 1});
    expected.push_back(whole - kShift);
  }
  make_database(pairs, true);
  EXPECT_EQ(best_scores("qmain -p quorlx -V T -w 8", pairs.size()), expected);
}

TEST_F(LongGaps, ExonsOfAllFramesCountTogether) {
  const std::string first = random_.protein(30), second = random_.protein(30);
  // The first exon starts at base 50 and the second at 50+90+100 = 240. These leave 2 and 0 when
  // divided by 3, so the exons lie in different frames.
  const std::string gene =
      testing::coding_dna(first) + random_.dna(100) + testing::coding_dna(second);
  make_database({{random_.dna(50) + gene, first + second}}, true);
  const std::string search = "qmain -p quorlx -F F -m 8 -d subjects.fa -i queries.fa -e 1e-5 -V ";
  const std::string found = run(search + "T").out;
  EXPECT_EQ(found, run(search + "F").out);
  // One line for each exon. Both values of "-V" must also give the same text, E values included.
  EXPECT_EQ(std::ranges::count(found, '\n'), 2) << found;
}

}  // namespace
}  // namespace quorl

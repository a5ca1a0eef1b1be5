/*
 * Runs the motifseed program on small files and compares output, messages and exit status with
 * answers worked out by hand or by brute force. The fixture writes a query, three subjects and two
 * patterns, and formats the subjects as database db, anew for each test. The first tests list
 * where patterns occur, the later ones search from those places, restrict the database or give bad
 * options. Files must be written, and databases made from them, before motifseed runs.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <set>
#include <sstream>

#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

class Motifseed : public ProgramTest {
 protected:
  Motifseed() {
    write("q.fa", ">q\nMKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEENFKHGYCALVLIAF\n");
    write("in.fa",
          ">lcl|near first\nMKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE\n"
          ">lcl|far\nDTHKSEIAHRFKDLGEEHFKGLVLIAFSQYLQ\n"
          ">lcl|twice\nAAHGYCAAHGACAA\n");
    // Neither the query nor a subject has two tryptophans in a row, so ABSENT must leave no trace
    // in the listings.
    write("patterns", "ID  TURN\nPA  H-G-[AY]-C.\n/\nID  ABSENT\nPA  W-W.\n/\n");
    EXPECT_EQ(run("seqdbmake -i in.fa -n db -o T").status, 0);
  }
};

TEST_F(Motifseed, ListsTheOccurrencesInTheQuery) {
  const Outcome result = run("motifseed -i q.fa -k patterns");
  EXPECT_EQ(result.status, 0) << result.err;
  EXPECT_EQ(result.out,
            "Name   TURN\nPattern H-G-[AY]-C. At position 18 of query sequence\n"
            "Name   TURN\nPattern H-G-[AY]-C. At position 48 of query sequence\n");
}

TEST_F(Motifseed, ListsTheOccurrencesInTheDatabase) {
  const Outcome result = run("motifseed -p patternp -d db -k patterns");
  EXPECT_EQ(result.status, 0) << result.err;
  // Sequences count from 0, residues from 1, and both ends belong to the place: in twice, HGYC
  // fills 3 to 6. Number 1, far, has no occurrence and gets no entry.
  EXPECT_EQ(result.out,
            "seqno=0\tlcl|near\n\nID   TURN\nPA  H-G-[AY]-C.\nHI (18 21)\n"
            "seqno=2\tlcl|twice\n\nID   TURN\nPA  H-G-[AY]-C.\nHI (3 6)\nHI (9 12)\n");
}

TEST_F(Motifseed, FindsWhatRegularExpressionsFind) {
  const std::string letters = testing::RandomSequences().dna(600);  // residues as well
  write("letters.fa", ">letters\n" + letters + "\n");
  EXPECT_EQ(
      run("seqdbmake -i letters.fa -n proteins && seqdbmake -i letters.fa -n bases -p F").status,
      0);
  struct Case {
    const char *pattern, *expression;
    // Fewest and most letters of a match: the first pattern has four fixed letters and 2 to 4 free
    // ones, so 6 to 8.
    size_t shortest, longest;
  };
  for (const Case& c : {
           Case{"A-x(2,4)-[CG]-{T}-C", "A.{2,4}[CG][^T]C", 6, 8},
           // Its forms take more than one word, those of the next one are too many to write out.
           Case{"A-x(0,3)-C-x(1,3)-G-[AT](2)-x-T", "A.{0,3}C.{1,3}G[AT]{2}.T", 8, 13},
           Case{"A-C-x(0,9)-G-T-x(0,9)-C-A", "AC.{0,9}GT.{0,9}CA", 6, 24},
       }) {
    // Matches of different lengths may end at the same letter, so the ends are compared; the
    // printed start is checked on its own below.
    std::set<size_t> ends;  // of all matches
    const std::regex expression(c.expression);
    const auto matches = [&](size_t from, size_t to) {
      return std::regex_match(letters.begin() + from, letters.begin() + to, expression);
    };
    for (size_t end = c.shortest; end <= letters.size(); ++end) {
      // The cap at end keeps the unsigned end - length from wrapping below 0.
      for (size_t length = c.shortest; length <= std::min(c.longest, end); ++length) {
        if (matches(end - length, end)) ends.insert(end);
      }
    }
    ASSERT_FALSE(ends.empty());
    write("patterns", std::string("PA  ") + c.pattern + "\n");
    for (const char* program : {"patternp -d proteins", "pattern -d bases"}) {
      std::istringstream lines(run(std::string("motifseed -k patterns -p ") + program).out);
      std::set<size_t> found;
      for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("HI (")) continue;
        const size_t from = std::stoul(line.substr(4)),
                     end = std::stoul(line.substr(line.rfind(' ')));
        // The printed place counts from 1 with its end included, so (18 21) becomes the half-open
        // range 17 to 21.
        EXPECT_TRUE(matches(from - 1, end)) << c.pattern << line;
        found.insert(end);
      }
      EXPECT_EQ(found, ends) << c.pattern << program;
    }
  }
}

TEST_F(Motifseed, FindsSubjectsThatHaveThePatternToo) {
  // near is the first 44 residues of the query and scores 235 with itself. The pattern's HGAC
  // brings 8 + 6 + 4 + 9 = 27 of that, which leaves 208 outside.
  const std::string near =
      "0\tlcl|near\n6.99e-23 Total Score 235 Outside Pattern Score 208 Match start in db seq 18\n"
      "       Extent in query seq 1 44 Extent in db seq 1 44\n";
  const Outcome found = run("motifseed -p patseedp -i q.fa -d db -k patterns -e 1e-3");
  EXPECT_EQ(found.status, 0) << found.err;
  EXPECT_NE(found.out.find("Number of occurrences of pattern in the database is 3\n" + near),
            std::string::npos)
      << found.out;

  // A hit file names the places to search with.
  write("hits", "ID  TURN\nPA  H-G-[AY]-C\nHI (18 21)\n");
  const Outcome placed = run("motifseed -p seedp -i q.fa -d db -k hits -e 1e-3");
  EXPECT_NE(placed.out.find("lcl|near"), std::string::npos);
  EXPECT_EQ(placed.out.find("At position 48"), std::string::npos);
  write("hits", "ID  TURN\nPA  H-G-[AY]-C\nHI (0 21)\n");
  EXPECT_EQ(run("motifseed -p seedp -i q.fa -d db -k hits").status, 1);
}

TEST_F(Motifseed, SearchesNucleotides) {
  write("n.fa", ">a\nACGTTGCATGAATTCAGGCTAGGCTA\n>b\nTTTTTTTTTTTTTTTTTTTTT\n");
  write("sites", "PA  G-A-A-T-T-C\n/\n");
  EXPECT_EQ(run("seqdbmake -i n.fa -n ndb -p F").status, 0);
  const Outcome result = run("motifseed -p patseed -i n.fa -d ndb -k sites -S 100");
  EXPECT_EQ(result.status, 0) << result.err;
  // All 26 bases match at 10 points each; the site takes 6 of them, from base 10 on, which leaves
  // 20 bases and 200 points outside.
  EXPECT_NE(result.out.find("Total Score 260 Outside Pattern Score 200 Match start in db seq 10"),
            std::string::npos)
      << result.out;
}

TEST_F(Motifseed, SearchesOnlyWhatAListOfTheDatabaseAllows) {
  write("kx.fa", ">kx|7|vq|AB000001.1| a\nAAHGYCAA\n>kx|8|vq|AB000002.1| b\nAAAHGYCAA\n");
  EXPECT_EQ(run("seqdbmake -i kx.fa -n all -o T").status, 0);
  write("some", "8\n");
  write("part.pal", "TITLE part\nDBLIST all\nKXLIST some\n");
  const Outcome result = run("motifseed -p patternp -d part -k patterns");
  EXPECT_EQ(result.status, 0) << result.err;
  // Both sequences have the pattern, but the list names only 8, the second one. It keeps its
  // number in the whole database.
  EXPECT_TRUE(result.out.starts_with("seqno=1\t")) << result.out;
}

TEST_F(Motifseed, RefusesWhatItCannotDo) {
  for (const auto& [options, message] : std::vector<std::pair<std::string, std::string>>{
           {"-i none -k patterns", "seed: Unable to open input file none"},
           {"-i q.fa -k none", "seed: Unable to open pattern file none"},
           {"-i q.fa -k patterns -o q.fa", "would replace"},
           {"-i q.fa -k patterns -p seeds", "name of program not recognized seeds"},
           {"-i q.fa -k patterns -e 1000.5", "E-value threshold is too high"},
           {"-i q.fa -k patterns -K 0", "is larger then hitsArray size"},
           {"-i q.fa -k patterns -p patseedp -d none", "Unable to find or open database none"}}) {
    const Outcome result = run("motifseed " + options);
    EXPECT_EQ(result.status, 1) << options;
    EXPECT_NE(result.err.find(message), std::string::npos) << options << "\n" << result.err;
  }
  // 1000 itself is still allowed, unlike the 1000.5 above.
  EXPECT_EQ(run("motifseed -i q.fa -k patterns -e 1000").status, 0);
  EXPECT_NE(run("motifseed -i q.fa -k patterns > /dev/full").status, 0);
}

}  // namespace
}  // namespace quorl

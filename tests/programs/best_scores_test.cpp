// Strong hits have the scores of an exhaustive search through all local alignments.
#include <algorithm>
#include <map>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

// Ten matches and one mismatch make 10 - 3 = 7. The comparison holds only while the nucleotide
// program scores letters in the same way.
int base_pair(char a, char b) { return a == b ? 1 : -3; }

class BestScores : public ProgramTest {
 protected:
  // Ancestors and their relatives, each family a database entry for each distance.
  void check(bool is_protein, testing::GapCosts gap, const std::string& options) {
    // Kept by name, since a reported hit tells the names of its two sequences but not their
    // letters.
    std::map<std::string, std::string> sequences;
    std::string queries, subjects;
    for (int family = 0; family < 6; ++family) {
      const std::string name = "family" + std::to_string(family);
      const std::string ancestor = is_protein ? random_.protein(300) : random_.dna(900);
      queries += ">" + name + "\n" + (sequences[name] = ancestor) + "\n";
      for (const int percent : {5, 15, 30}) {
        const std::string relative = name + "_" + std::to_string(percent);
        const std::string around = is_protein ? random_.protein(80) : random_.dna(80);
        // The same 80 unrelated letters stand on both sides, so the best alignment has to find its
        // ends inside the entry. The last argument is 1, 3 or 7 for 5, 15 and 30 percent.
        sequences[relative] = around + random_.mutate(ancestor, percent, percent / 4) + around;
        subjects += ">" + relative + "\n" + sequences[relative] + "\n";
      }
    }
    write("queries.fa", queries);
    write("subjects.fa", subjects);
    ASSERT_EQ(run(std::string("seqdbmake -i subjects.fa -p ") + (is_protein ? "T" : "F")).status,
              0);
    const Outcome outcome = run("qmain -d subjects.fa -i queries.fa -F F -e 1e-10 " + options);
    ASSERT_EQ(outcome.status, 0) << outcome.err;
    std::map<std::pair<std::string, std::string>, int> best;
    for (const ReportedHit& hit : read_hits(outcome.out)) {
      // A new pair starts with score 0. A pair may have several hits, of which the best is kept.
      int& score = best[{hit.query, hit.subject}];
      score = std::max(score, hit.score);
    }
    // Six ancestors with three relatives each make 18 pairs. A missed relative or a hit between
    // families changes the count.
    EXPECT_EQ(best.size(), 18u) << options;
    for (const auto& [names, score] : best) {
      EXPECT_EQ(score, testing::exhaustive_score(sequences[names.first], sequences[names.second],
                                                 is_protein ? testing::blosum62 : base_pair, gap))
          << options << " " << names.first << " " << names.second;
    }
  }

 private:
  testing::RandomSequences random_;
};

TEST_F(BestScores, AreThoseOfExhaustiveAlignment) {
  // The gap costs are given twice, to the exhaustive search and in the options. Without -G and -E
  // the program's defaults must equal the first argument.
  check(true, {11, 1}, "-p quorlp -C F");
  check(true, {9, 2}, "-p quorlp -C F -G 9 -E 2");
  check(false, {5, 2}, "-p quorln");
}

}  // namespace
}  // namespace quorl

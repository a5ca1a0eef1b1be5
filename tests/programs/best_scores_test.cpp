// Strong hits have the scores of an exhaustive search through all local alignments.
#include <algorithm>
#include <map>
#include <vector>

#include "search_core/stats/standard_matrices.h"
#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"

namespace quorl {
namespace {

struct Scoring {
  int gap_open, gap_extend;
  int (*pair)(char a, char b);
};

// Smith and Waterman with Gotoh's gaps.
int best_local_score(const std::string& a, const std::string& b, const Scoring& scoring) {
  constexpr int kNever = -1000000;
  const int first_gap = scoring.gap_open + scoring.gap_extend;
  std::vector<int> row(b.size() + 1, 0), gap_in_b(b.size() + 1, kNever);
  int best = 0;
  for (const char letter : a) {
    int diagonal = 0, gap_in_a = kNever;
    for (size_t j = 1; j <= b.size(); ++j) {
      gap_in_b[j] = std::max(gap_in_b[j] - scoring.gap_extend, row[j] - first_gap);
      gap_in_a = std::max(gap_in_a - scoring.gap_extend, row[j - 1] - first_gap);
      const int aligned = diagonal + scoring.pair(letter, b[j - 1]);
      diagonal = row[j];
      row[j] = std::max({0, aligned, gap_in_a, gap_in_b[j]});
      best = std::max(best, row[j]);
    }
  }
  return best;
}

class BestScores : public ProgramTest {
 protected:
  // Ancestors and their relatives, each family a database entry for each distance.
  void check(bool is_protein, const Scoring& scoring, const std::string& options) {
    std::map<std::string, std::string> sequences;
    std::string queries, subjects;
    for (int family = 0; family < 6; ++family) {
      const std::string name = "family" + std::to_string(family);
      const std::string ancestor = is_protein ? random_.protein(300) : random_.dna(900);
      queries += ">" + name + "\n" + (sequences[name] = ancestor) + "\n";
      for (const int percent : {5, 15, 30}) {
        const std::string relative = name + "_" + std::to_string(percent);
        const std::string around = is_protein ? random_.protein(80) : random_.dna(80);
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
      int& score = best[{hit.query, hit.subject}];
      score = std::max(score, hit.score);
    }
    EXPECT_EQ(best.size(), 18u) << options;
    for (const auto& [names, score] : best) {
      EXPECT_EQ(score, best_local_score(sequences[names.first], sequences[names.second], scoring))
          << options << " " << names.first << " " << names.second;
    }
  }

 private:
  testing::RandomSequences random_;
};

TEST_F(BestScores, AreThoseOfExhaustiveAlignment) {
  const auto protein_pair = [](char a, char b) { return ZORVSM_GetScore(&ZORVSM_Blosum62, a, b); };
  const auto base_pair = [](char a, char b) { return a == b ? 1 : -3; };
  check(true, {11, 1, protein_pair}, "-p quorlp -C F");
  check(true, {9, 2, protein_pair}, "-p quorlp -C F -G 9 -E 2");
  check(false, {5, 2, base_pair}, "-p quorln");
}

}  // namespace
}  // namespace quorl

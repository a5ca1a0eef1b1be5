// Quality values of the bases, as a program that reads sequencer traces gives them.
#include <string>

#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// These 90 letters must equal the bases in kCleanRecord, because the test of delta sequences
// searches the record for them to replace them.
constexpr char kBases[] =
    "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAACGATTACGGTCAATCGGCTAAC";

// Both ends count from 0 and are included. Explicit values need two hexadecimal digits for each
// base, and an empty location stands for the plain interval between the two ends.
struct Graph {
  int from, to;
  std::string values = {};  // in hexadecimal; empty for 40 everywhere
  int min = 0, max = 40;
  std::string title = "Phrap Quality", location = {};
};
std::string repeated(int count, const char* text) {
  std::string all;
  for (int i = 0; i < count; ++i) all += text;
  return all;
}
// Puts a single annotation with all the graphs in front of the feature table. Its numval follows
// from the two ends even when values or a location are given: 0 to 44 makes 45.
Change with_graphs(const std::vector<Graph>& graphs) {
  std::string all;
  for (const Graph& one : graphs) {
    const int count = one.to - one.from + 1;
    all += (all.empty() ? "{ title \"" : " ,\n{ title \"") + one.title + "\" , loc " +
           (one.location.empty() ? at(one.from, one.to) : one.location) + " , numval " +
           std::to_string(count) + " , graph byte { max " + std::to_string(one.max) + " , min " +
           std::to_string(one.min) + " , axis 0 , values '" +
           (one.values.empty() ? repeated(count, "28") : one.values) + "'H } }";
  }
  // The replacement ends with the text that it replaced, so the feature table stays and a later
  // change can still find it.
  return {"{ data ftable", "{ data graph { " + all + " } } , { data ftable"};
}

// The graphs 0-44 and 44-88 share base 44 but have 90 values together, so the overlap is reported
// without a length mismatch. Half a sequence under the title "Other" passes, where "Phrap Quality"
// does not. Positions in messages count from 1: 82 good values put the first zero at 83. Eight
// zeros of 90 (8.89%) give one kind of message, nine (10.00%) the other. In the last row both
// final bases are N, and just the one with value 01 is reported.
TEST(Graphs, GiveEachBaseOneValue) {
  expect_findings(
      kCleanRecord,
      {
          {{with_graphs({{0, 89}})}, ""},
          {{with_graphs({{0, 44}, {45, 89}})}, ""},
          {{with_graphs({{45, 89}, {0, 44}})},
           "2 GraphOutOfOrder: Graph components are out of order - may be a software bug\n"},
          {{with_graphs({{0, 44}, {44, 88}})},
           "3 GraphOverlap: Graph components overlap, with multiple scores for a single base\n"},
          {{with_graphs({{0, 44}})},
           "3 GraphBioseqLen: SeqGraph (45) and Bioseq (90) length mismatch\n"},
          {{with_graphs({{0, 44, "", 0, 40, "Other"}})}, ""},
          {{with_graphs({{0, 89, "", -1, 0}})},
           "2 GraphMin: Graph min (-1) out of range\n"
           "3 GraphMax: Graph max (0) out of range\n"
           "2 GraphAbove: 90 quality scores have values above the reported maximum or 100\n"},
          {{with_graphs({{0, 89, "", 101, 101}})},
           "2 GraphMin: Graph min (101) out of range\n"
           "2 GraphMax: Graph max (101) out of range\n"
           "2 GraphBelow: 90 quality scores have values below the reported minimum or 0\n"},
          {{with_graphs({{0, 89, "", 0, 40, "Phrap Quality", at(0, 89, "minus")}})},
           "3 GraphLocInvalid: SeqGraph location (lcl|dna:c90-1) is invalid\n"},
          {{with_graphs({{0, 89, "", 0, 40, "Phrap Quality", at(0, 89, "plus", "", "else")}})},
           "4 GraphPackagingProblem: There is 1 mispackaged graph in this record.\n"
           "2 GraphBioseqId: Bioseq not found for Graph location lcl|else\n"},
          {{with_graphs({{0, 89, repeated(82, "28") + repeated(8, "00")}})},
           "2 GraphACGTScore: 8 ACGT bases have zero score value - first one at position 83\n"},
          {{with_graphs({{0, 89, repeated(81, "28") + repeated(9, "00")}})},
           "2 GraphACGTScoreMany: 9 ACGT bases (10.00%) have zero score value - first one at "
           "position 82\n"},
          {{{"GGCTAAC\"", "GGCTANN\""}, with_graphs({{0, 89, repeated(88, "28") + "0001"}})},
           "2 TerminalNs: N at end of sequence\n"
           "2 GraphNScore: 1 N bases have positive score value - first one at position 90\n"},
      });
}

TEST(Graphs, FollowThePiecesOfDeltaSequences) {
  const std::string bases = kBases;
  // The pieces are 10 + 58 + 12 + 10 = 90 long. The third has no letters and so is the gap, at 68
  // to 79, which is why the last piece takes its letters from 80 on.
  const Change delta = {
      "repr raw , mol dna , length 90 ,\n        seq-data iupacna \"" + bases + "\"",
      "repr delta , mol dna , length 90 , ext delta {\nliteral { length 10 , seq-data iupacna \"" +
          bases.substr(0, 10) + "\" } ,\nliteral { length 58 , seq-data iupacna \"" +
          bases.substr(10, 58) +
          "\" } ,\nliteral { length 12 } ,\nliteral { length 10 , seq-data iupacna \"" +
          bases.substr(80) + "\" } }"};
  // The two pieces before the gap count as one of 68, so 68 + 10 = 78 values are expected. Graphs
  // and pieces are compared in order: with three graphs, 0-9 meets the piece 0-67, 10-67 meets
  // 80-89, and the third has no partner. The graph 79-88 has the right length but is shifted by
  // one, so its start, its stop and one gap base are reported. A graph over all 90 bases brings up
  // just the 12 gap bases.
  expect_findings(
      kCleanRecord,
      {
          {{delta, with_graphs({{0, 67}, {80, 89}})}, ""},
          {{delta, with_graphs({{0, 67}, {81, 89}})},
           "3 GraphBioseqLen: SeqGraph (77) and Bioseq (78) length mismatch\n"
           "3 GraphSeqLitLen: SeqGraph (9) and SeqLit (10) length mismatch\n"
           "3 GraphStartPhase: SeqGraph (81) and SeqLit (80) start do not coincide\n"},
          {{delta, with_graphs({{0, 67}, {79, 88}})},
           "3 GraphStartPhase: SeqGraph (79) and SeqLit (80) start do not coincide\n"
           "3 GraphStopPhase: SeqGraph (88) and SeqLit (89) stop do not coincide\n"
           "3 GraphGapScore: 1 gap bases have positive score value\n"},
          {{delta, with_graphs({{0, 9}, {10, 67}, {80, 89}})},
           "3 GraphSeqLitLen: SeqGraph (10) and SeqLit (68) length mismatch\n"
           "3 GraphStopPhase: SeqGraph (9) and SeqLit (67) stop do not coincide\n"
           "3 GraphSeqLitLen: SeqGraph (58) and SeqLit (10) length mismatch\n"
           "3 GraphStartPhase: SeqGraph (10) and SeqLit (80) start do not coincide\n"
           "3 GraphStopPhase: SeqGraph (67) and SeqLit (89) stop do not coincide\n"
           "3 GraphDiffNumber: Different number of SeqGraph (3) and SeqLit (2) components\n"},
          {{delta, with_graphs({{0, 89}})},
           "3 GraphGapScore: 12 gap bases have positive score value\n"},
      });
}

}  // namespace
}  // namespace quorl

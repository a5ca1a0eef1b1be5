// One query against many subjects without a database.
#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/two_sequences.h"
#include "legacy_engine/results/hit_extent.h"
#include "objects/alignment.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/records/align_scores.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using Hit = std::tuple<int32_t, int32_t, int32_t, int32_t, int32_t, double>;

// Place, score and e-value of each alignment.
std::vector<Hit> hits_of(const Owned<SeqAlign, SeqAlignSetFree>& chain) {
  // An empty chain gives an empty list, so two searches that find nothing compare equal.
  std::vector<Hit> hits;
  for (SeqAlign& align : each(chain.get())) {
    const HitExtent extent = QUORLHSPSegmentFromSeqAlign(align);
    int32_t score = 0, number = 0;
    double bits = 0, evalue = 0;
    // Bits and number have to be passed but are left out of the comparison.
    GetScoreAndEvalue(&align, &score, &bits, &evalue, &number);
    hits.emplace_back(extent.query_from, extent.query_to, extent.subject_from, extent.subject_to,
                      score, evalue);
  }
  return hits;
}

struct Kind {
  const char *name, *program;
  bool gapped, greedy;
};
// GoogleTest finds this overload by the argument's namespace and prints the name of a failing kind
// instead of its bytes.
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

class OnTheFly : public ::testing::TestWithParam<Kind> {};

TEST_P(OnTheFly, EachSubjectHasTheAlignmentsThatItHasAlone) {
  const auto [name, program, gapped, greedy] = GetParam();
  const bool nucleotides = std::string(program) == "quorln";
  testing::RandomSequences random;
  const std::string letters = nucleotides ? random.dna(400) : random.protein(300);
  const OwnedEntry query = make_sequence("lcl|query", letters, nucleotides);
  const OwnedOptions options(QUORLOptionNewEx(program, gapped, greedy));
  options->filter_spec = Qel_StringSave("T");  // or a pair's shorter sequence is the query
  // Fixed database figures give both ways of searching the same basis for their e-values, which
  // are compared exactly.
  options->db_length_override = 5000;
  options->db_count_override = 1;
  // Set up once, before the loop, and used for all four subjects.
  const auto search = QuorlQuerySequenceSetUp(sequence_of(query), options.get());
  ASSERT_TRUE(search);
  // The unrelated subject stands between relatives, so anything that one search left in the shared
  // setup could show up as a difference in the next.
  for (const int32_t percent : {4, 99, 8, 0}) {  // the second one is no relative
    const std::string name = "lcl|subject" + std::to_string(percent);
    // Relatives come from a stretch of 200 letters that starts at ten times the percentage, so 8
    // takes the one from 80 on; the unrelated subject is 90 random letters.
    const OwnedEntry subject =
        make_sequence(name.c_str(),
                      percent == 99 ? (nucleotides ? random.dna(90) : random.protein(90))
                                    : random.mutate(letters.substr(percent * 10, 200), percent, 1),
                      nucleotides);
    const Owned<SeqAlign, SeqAlignSetFree> alone(
        QuorlTwoSequences(sequence_of(query), sequence_of(subject), program, options.get()));
    const Owned<SeqAlign, SeqAlignSetFree> found(
        QuorlSequencesOnTheFly(search.get(), sequence_of(subject), *options));
    // Finding nothing must be a null chain, and only for the unrelated subject.
    EXPECT_EQ(found == nullptr, percent == 99);
    EXPECT_EQ(hits_of(found), hits_of(alone)) << percent;
  }
}

// The last argument names each case; GoogleTest allows only letters, digits and underscores there,
// and the names must differ.
INSTANTIATE_TEST_SUITE_P(All, OnTheFly,
                         ::testing::Values(Kind{"Proteins", "quorlp", true, false},
                                           Kind{"UngappedProteins", "quorlp", false, false},
                                           Kind{"Nucleotides", "quorln", true, false},
                                           Kind{"GreedyNucleotides", "quorln", true, true}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(OnTheFlySearches, OfOtherKindsFindNothing) {
  testing::RandomSequences random;
  const std::string letters = random.dna(300);
  const OwnedEntry query = make_sequence("lcl|query", letters);
  const OwnedOptions options(QUORLOptionNew("tquorlx", false));
  const auto search = QuorlQuerySequenceSetUp(sequence_of(query), options.get());
  // The query itself is the subject, so null here comes from the kind of program and not from a
  // lack of likeness.
  EXPECT_EQ(QuorlSequencesOnTheFly(search.get(), sequence_of(query), *options), nullptr);
}

}  // namespace
}  // namespace quorl

/*
 * Searches a query of two halves against five subjects pair by pair, chains the alignments into
 * one list and has that list clustered. The joined text of subject names shows which subjects
 * share a cluster and in which order the clusters come. The input list must come out unchanged,
 * and an empty list gives null.
 */
#include "legacy_engine/front/hit_clusters.h"

#include <gtest/gtest.h>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/two_sequences.h"
#include "objects/alignment.h"
#include "seqaccess/records/align_scores.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Subjects of two families, which the query meets in the same place, and one that it meets
// elsewhere.
TEST(HitClusters, JoinSubjectsThatAreAlikeWhereTheQueryMeetsThem) {
  testing::RandomSequences random;
  const std::string left = random.protein(120), right = random.protein(120);
  const std::string a = random.mutate(left, 40), b = random.mutate(left, 40);
  std::vector<OwnedEntry> entries;
  entries.push_back(make_sequence("lcl|query", left + right, false));
  int number = 0;
  for (const std::string& letters :
       {a, b, random.mutate(a, 10), random.mutate(right, 40), random.mutate(b, 10)}) {
    entries.push_back(make_sequence(("lcl|" + std::to_string(++number)).c_str(), letters, false));
  }
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  options->expect_value = 1e-9;
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (size_t i = 1; i < entries.size(); ++i) {
    // Each search works on its own copy, so that nothing it writes to its options can reach the
    // next search or the clustering.
    const OwnedOptions own(QUORLOptionCopy(*options));
    ASSERT_TRUE(chain.append(
        QuorlTwoSequences(sequence_of(entries[0]), sequence_of(entries[i]), "quorlp", own.get())));
  }

  const auto subjects = [](const SeqAlign* aligns) {
    std::string names;
    for (const SeqAlign& align : each(aligns)) {
      if (!names.empty()) names += " ";
      // Names within a cluster run together and clusters are parted by a space: "13 25 4" puts 1
      // with 3 and 2 with 5, and leaves 4, the relative of the right half, alone.
      for (const SeqId& id : each(TxGetSubjectIdFromSeqAlign(&align))) {
        names += seqid_text(&id, SEQID_TEXT_LOCUS);
      }
    }
    return names;
  };
  const std::string before = subjects(chain.head());
  const Owned<SeqAlign, SeqAlignSetFree> clusters(
      QuorlClusterHitsFromSeqAlign(chain.head(), "quorlp", nullptr, *options));
  EXPECT_EQ(subjects(clusters.get()), "13 25 4");
  EXPECT_EQ(subjects(chain.head()), before);
  EXPECT_EQ(QuorlClusterHitsFromSeqAlign(nullptr, "quorlp", nullptr, *options), nullptr);
}

}  // namespace
}  // namespace quorl

// Searches whose hits are aligned again with composition-adjusted scores.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "tests/search_core/exhaustive_score.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::MemoryDatabase;
using testing::reverse_complement;
using testing::SearchOptions;
using testing::SearchOutcome;

// Families of proteins and unrelated ones.
struct Families {
  // Builds six queries of 150 to 350 residues. Each family adds 15 subjects that hold its query
  // changed by 5 to 75 percent, then 20 unrelated ones, 210 subjects in all. The order matters to
  // the test that reverses it: the closest relatives of the first query stand at the front.
  Families() {
    testing::RandomSequences random;
    for (int family = 0; family < 6; ++family) {
      queries.push_back(random.protein(150 + 40 * family));
      for (int percent = 5; percent < 80; percent += 5) {
        // The random flanks make the related part start at residue 30 of the subject, so hits do
        // not lie on the main diagonal.
        subjects.push_back(random.protein(30) + random.mutate(queries.back(), percent) +
                           random.protein(50));
      }
      for (int i = 0; i < 20; ++i) subjects.push_back(random.protein(300));
    }
  }
  std::vector<std::string> queries;
  std::vector<std::string> subjects;
};

TEST(CompositionRescoring, ResultsDoNotDependOnThreads) {
  const Families families;
  MemoryDatabase database(families.subjects, true);
  for (int32_t mode : {1, 2, 3}) {
    SearchOptions options(kQuorlp);
    options.ext->composition_mode = mode;
    const std::string one = testing::search(families.queries, database, options).describe();
    // Keeps the comparison below from passing on two empty or nearly empty reports.
    EXPECT_GT(std::ranges::count(one, '\n'), 50);
    options.threads = 5;
    EXPECT_EQ(testing::search(families.queries, database, options).describe(), one);
  }
}

TEST(CompositionRescoring, ABetterSubjectLaterInTheDatabaseIsNotMissed) {
  // Best last: reading in database order would fill the short hit list with the others.
  Families families;
  // Now the subject mutated by 5 percent, the closest one to queries[0], comes last.
  std::ranges::reverse(families.subjects);
  MemoryDatabase database(families.subjects, true);
  SearchOptions options(kQuorlp);
  options.ext->composition_mode = 2;
  // This run is the reference, so it has to happen before hit_list_size is cut to 3 in the same
  // options.
  const auto all = testing::search({families.queries[0]}, database, options);
  options.hit->hit_list_size = 3;
  const auto few = testing::search({families.queries[0]}, database, options);
  ASSERT_EQ(few.lists().size(), 3u);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(few.lists()[i]->oid, all.lists()[i]->oid);
    EXPECT_EQ(few.lists()[i]->lowest_evalue, all.lists()[i]->lowest_evalue);
  }
}

TEST(CompositionRescoring, ReportsUnscaledScoresAndIdentities) {
  const std::string query = testing::RandomSequences().protein(200);
  std::string subject = query;
  subject[100] = 'U';  // scored like X
  MemoryDatabase database({subject}, true);
  for (int32_t method : {kExtendDynamicProgramming, kExtendSmithWaterman}) {
    SearchOptions options(kQuorlp);
    options.ext->composition_mode = 2;
    options.ext->traceback_method = method;
    ::testing::internal::CaptureStderr();
    const auto outcome = testing::search({query}, database, options);
    EXPECT_EQ(::testing::internal::GetCapturedStderr(), "");
    const auto hsps = outcome.hsps();
    ASSERT_EQ(hsps.size(), 1u);
    EXPECT_EQ(hsps[0]->query.end - hsps[0]->query.offset, 200);
    // The U at position 100 is paired with a different letter, which leaves 199 identities among
    // 200 aligned pairs.
    EXPECT_EQ(hsps[0]->identities, 199);
    // For 200 pairs the bounds allow 4 to 7 points each, so a score still multiplied by a large
    // scaling factor would lie above them.
    EXPECT_GT(hsps[0]->score, 800);
    EXPECT_LT(hsps[0]->score, 1400);
    // Bits are (lambda * score - ln K) / ln 2: a score of 1000 would give (267 + 3.19) / 0.693,
    // about 389.8. The tight tolerance ties the bits to the very score that is reported.
    EXPECT_NEAR(hsps[0]->bit_score, (0.267 * hsps[0]->score - std::log(0.041)) / std::log(2), 1e-9);
  }
}

// With a gap that no drop-off allows at first, and with a repeat that only compositions would mask.
TEST(CompositionRescoring, SmithWatermanAlignsAsWellAsPossible) {
  testing::RandomSequences random;
  const std::string left = random.protein(150), right = random.protein(150);
  const std::string repeat(40, 'Q');
  const struct {
    std::string query, subject;
  } cases[] = {{left + right, left + random.protein(500) + right},
               {left + repeat + right, left + repeat + right}};
  for (const auto& [query, subject] : cases) {
    MemoryDatabase database({subject}, true);
    SearchOptions options(kQuorlp);
    options.ext->traceback_method = kExtendSmithWaterman;
    const auto outcome = testing::search({query}, database, options);
    ASSERT_FALSE(outcome.hsps().empty());
    // The reference uses plain BLOSUM62, so the first hit has to reach the optimum of the
    // unadjusted matrix. In the first case that means joining both halves across the 500 extra
    // residues.
    EXPECT_EQ(outcome.hsps()[0]->score,
              testing::exhaustive_score(query, subject, testing::blosum62, {11, 1}));
  }
}

TEST(CompositionRescoring, FindsProteinsInEveryFrameOfASubject) {
  testing::RandomSequences random;
  const std::string query = random.protein(120);
  const std::string gene = coding_dna(query);
  const std::string spacer = coding_dna(random.protein(400));
  std::vector<std::string> subjects;
  for (int shift = 0; shift < 3; ++shift) {
    // The constructor takes the first shift letters of "ACG", so "", "A" or "AC" moves the gene
    // through the three forward frames. The reverse complement of each subject then covers the
    // minus frames.
    const std::string forward = spacer + std::string("ACG", shift) + gene + spacer;
    subjects.push_back(forward);
    subjects.push_back(reverse_complement(forward));
  }
  MemoryDatabase database(subjects, false);
  SearchOptions options(kTquorln);
  options.ext->composition_mode = 2;
  const auto outcome = testing::search({query}, database, options);
  ASSERT_EQ(outcome.lists().size(), 6u);
  std::vector<int> frames;
  for (const Quorl_HSPList* list : outcome.lists()) {
    const Quorl_HSP& best = *list->hsps[0];
    EXPECT_EQ(best.identities, 120);
    // Subject offsets count residues of the translated frame, not bases, or the length would be
    // 360.
    EXPECT_EQ(best.subject.end - best.subject.offset, 120);
    frames.push_back(best.subject.frame);
  }
  // The lists come in the order of the results, not of the frames, so the frames are sorted before
  // checking that each occurs once.
  std::ranges::sort(frames);
  EXPECT_EQ(frames, (std::vector<int>{-3, -2, -1, 1, 2, 3}));
}

}  // namespace
}  // namespace quorl

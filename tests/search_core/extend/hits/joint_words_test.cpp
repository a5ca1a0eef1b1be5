#include "search_core/extend/hits/joint_words.h"

#include <gtest/gtest.h>

#include <deque>

#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/hits/same_hits.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

// Three searches with queries and cutoffs of their own.
struct Searches {
  explicit Searches(RandomLetters* random) {
    for (int32_t i = 0; i < 3; ++i) {
      queries.push_back({random->sequence(300 + 100 * i), random->sequence(150)});
      WordSearch& search = all.emplace_back(true, queries.back());
      search.cutoff = 15 + 5 * i;
      search.xdrop = 12 + 3 * i;
      search.masked = {{20, 40}};
      search.build();
    }
  }
  std::deque<WordSearch> all;
  std::vector<std::vector<Letters>> queries;
};

TEST(JointWords, GiveEachSearchWhatItFindsAlone) {
  RandomLetters random(true, 7);
  Searches searches(&random);
  const int32_t window = searches.all[0].word.window;

  // Relatives of the queries, and ends of a query in front of the next search's beginning. However
  // far these are from each other, their words are no pair.
  std::vector<Letters> subjects = {{}, random.sequence(2), random.sequence(500)};
  const auto add = [](Letters* to, const Letters& from) {
    to->insert(to->end(), from.begin(), from.end());
  };
  for (const auto& queries : searches.queries) {
    subjects.push_back(random.relative(queries[0], 10, 250, 3));
    add(&subjects.back(), random.relative(queries[1], 0, 150, 4));
  }
  for (int32_t gap = 0; gap <= window + 3; ++gap) {
    Letters subject = random.relative(searches.queries[0][1], 100, 50, 100);
    add(&subject, random.sequence(gap));
    add(&subject, random.relative(searches.queries[1][0], 0, 20, 100));
    subjects.push_back(subject);
  }

  with_each_form([&] {
    std::vector<JointPart> parts;
    std::vector<const QuorlInitialWordParameters*> parameters;
    std::vector<QuorlSeqLoc*> segments;
    for (const WordSearch& search : searches.all) {
      QuorlSeqLoc*& own = segments.emplace_back();
      for (const SSeqRange& range : search.unmasked())
        QuorlSeqLocNew(&own, range.left, range.right);
      parts.push_back({&search.query(), &search.query_info(), own});
      parameters.push_back(&search.parameters());
    }
    const WordSearch& first = searches.all[0];
    const JointWords words(parts, &first.lookup, nullptr, window, &first.score_block());
    JointWordFinder finder(words, parameters, first.matrix());
    size_t found = 0;
    for (const Letters& letters : subjects) {
      Letters framed = {kProtSentinel};
      add(&framed, letters);
      framed.push_back(kProtSentinel);
      QuorlSequenceBlk subject = {};
      subject.sequence = framed.data() + 1;
      subject.length = static_cast<int32_t>(letters.size());
      QuorlUngappedStats joint = {}, alone = {};
      finder.find(&subject, &joint);
      for (size_t i = 0; i < parts.size(); ++i) {
        WordOutcome expected = searches.all[i].find(letters);
        alone.lookup_hits += expected.stats.lookup_hits;
        alone.extensions += expected.stats.extensions;
        QuorlInitHitList hits;
        finder.get_hits(i, &hits);
        found += hits.hits.size();
        expect_same_hits({hits.hits, expected.stats}, expected);
      }
      EXPECT_EQ(joint.lookup_hits, alone.lookup_hits);
      EXPECT_EQ(joint.extensions, alone.extensions);
    }
    EXPECT_GT(found, 20u);
    for (QuorlSeqLoc* own : segments) QuorlSeqLocFree(own);
  });
}

}  // namespace
}  // namespace quorl::testing

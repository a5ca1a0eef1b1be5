/*
 * Checks which subjects a result list of limited size keeps when several searches save into it.
 * Random subjects are saved through hand-made searches, and the ids left are compared with an
 * answer worked out the slow way, by sorting everything. This is done without culling and with it,
 * and for several orders of arrival, which must not matter. The last test looks at how HSPs of the
 * minus strand are numbered.
 */
#include "legacy_engine/scan/result_lists.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/legacy_engine/hand_made_search.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;

struct Hit {
  double evalue;
  int32_t score, from, to;  // both inclusive
  bool minus = false;
};
// A subject needs at least one hit. Its best e-value and its best score may come from different
// hits.
struct Subject {
  int32_t id;
  std::vector<Hit> hits;
  double evalue() const { return std::ranges::min_element(hits, {}, &Hit::evalue)->evalue; }
  int32_t score() const { return std::ranges::max_element(hits, {}, &Hit::score)->score; }
};

// Few values, so that many are equal.
std::vector<Subject> random_subjects(std::mt19937* random, int32_t count) {
  const auto below = [random](int32_t limit) {
    return static_cast<int32_t>((*random)() % static_cast<uint32_t>(limit));
  };
  std::vector<Subject> subjects;
  for (int32_t id = 0; id < count; ++id) {
    Subject& subject = subjects.emplace_back(Subject{id, {}});
    // Counting down to 0 gives one to three hits, never none. Ranges begin at 0 to 89 and are cut
    // at 99, the last letter of the query.
    for (int32_t i = below(3); i >= 0; --i) {
      const int32_t from = below(90);
      subject.hits.push_back({std::pow(10, -below(8)), 50 + below(4), from,
                              std::min(from + below(40), 99), below(2) == 0});
    }
  }
  return subjects;
}

// The lower e-value comes first, then the higher score, then the higher id: of subjects 3 and 7
// with equal values, 7 leads.
bool ranks_first(const Subject& a, const Subject& b) {
  return std::tuple(a.evalue(), -a.score(), -a.id) < std::tuple(b.evalue(), -b.score(), -b.id);
}

std::vector<int32_t> ids(const std::vector<Subject>& subjects) {
  std::vector<int32_t> ids;
  for (const Subject& subject : subjects) ids.push_back(subject.id);
  return ids;
}

// Saves the subjects, each in the search of one of three threads.
std::vector<int32_t> save(const std::vector<Subject>& subjects, int32_t size, int32_t culling) {
  const auto results = std::make_shared<QUORLResultsStruct>(size, culling);
  std::vector<std::unique_ptr<HandMadeSearch>> searches;
  for (int i = 0; i < 3; ++i) {
    searches.push_back(std::make_unique<HandMadeSearch>(kLegacyQuorln, 100));
    searches.back()->results = results;
  }
  for (size_t i = 0; i < subjects.size(); ++i) {
    HandMadeSearch& search = *searches[i * i % 3];
    // The search is used again for later subjects, so the HSPs of its last one must go before new
    // ones are added.
    QuorlHitListPurge(search.hit_list.get());
    search.subject_oid = subjects[i].id;
    for (const Hit& hit : subjects[i].hits) {
      // The minus strand follows the plus strand and a sentinel.
      const int32_t offset = hit.minus ? 101 + 99 - hit.to : hit.from;
      search.add(hit.score, {offset, offset + hit.to - hit.from + 1, 1}, {7, 9, 1})->evalue =
          hit.evalue;
    }
    QuorlSaveCurrentHitlist(&search);
  }
  std::vector<int32_t> kept;
  for (const auto& result : results->results) kept.push_back(result->subject_id);
  return kept;
}

TEST(ResultLists, HoldTheBestSubjectsWhateverTheirOrderOfArrival) {
  std::mt19937 random(2);
  for (int round = 0; round < 50; ++round) {
    std::vector<Subject> subjects = random_subjects(&random, 60);
    std::vector<Subject> sorted = subjects;
    std::ranges::sort(sorted, ranks_first);
    // The sizes are below, at and above the 60 subjects, and a list that is too large simply holds
    // them all.
    for (const int32_t size : {1, 20, 60, 80}) {
      std::vector<int32_t> best = ids(sorted);
      best.resize(static_cast<size_t>(std::min(size, 60)));
      ASSERT_EQ(save(subjects, size, 0), best);
      std::ranges::shuffle(subjects, random);
      ASSERT_EQ(save(subjects, size, 0), best);
    }
  }
}

// A subject stays when, for any letter of the query, one of its hits is among the best that cover
// it.
TEST(ResultLists, CullingKeepsTheBestHitsToEachLetterOfTheQuery) {
  std::mt19937 random(3);
  size_t culled = 0;
  for (int round = 0; round < 100; ++round) {
    const size_t per_letter = 1 + random() % 4;
    std::vector<Subject> subjects = random_subjects(&random, 60);
    std::vector<bool> stays(subjects.size(), false);
    for (int32_t letter = 0; letter < 100; ++letter) {
      // Negated scores and ids give single hits the order that ranks_first gives subjects. Two
      // hits of one subject take up two of the places at a letter.
      std::vector<std::tuple<double, int32_t, int32_t>> covering;
      for (const Subject& subject : subjects) {
        for (const Hit& hit : subject.hits) {
          if (hit.from <= letter && letter <= hit.to) {
            covering.emplace_back(hit.evalue, -hit.score, -subject.id);
          }
        }
      }
      std::ranges::sort(covering);
      for (size_t i = 0; i < std::min(per_letter, covering.size()); ++i) {
        stays[static_cast<size_t>(-std::get<2>(covering[i]))] = true;
      }
    }
    std::vector<Subject> kept;
    for (const Subject& subject : subjects) {
      if (stays[static_cast<size_t>(subject.id)]) kept.push_back(subject);
    }
    culled += subjects.size() - kept.size();
    std::ranges::sort(kept, ranks_first);
    for (const size_t size : {5, 100}) {
      std::vector<int32_t> best = ids(kept);
      // The size limit applies to what culling has left, so a culled subject takes no place from
      // another.
      best.resize(std::min(size, best.size()));
      for (int order = 0; order < 3; ++order) {
        ASSERT_EQ(save(subjects, static_cast<int32_t>(size), static_cast<int32_t>(per_letter)),
                  best);
        std::ranges::shuffle(subjects, random);
      }
    }
  }
  // Of 6000 subjects in all, enough must have been culled for the comparison to mean something.
  EXPECT_GT(culled, 1000);
}

TEST(ResultLists, HspsOfTheMinusStrandHaveAContextOfTheirOwn) {
  HandMadeSearch search(kLegacyQuorln, 100);
  search.results = std::make_shared<QUORLResultsStruct>(10);
  // This HSP ends right at the sentinel and the next one starts right behind it, at letter 0 of
  // the minus strand. Their offsets must therefore come out as 90 in context 0 and 0 in context 1.
  search.add(50, {90, 100, 1}, {7, 17, 1})->start_of_chain = true;
  search.add(60, {101, 111, 1}, {7, 17, 1})->start_of_chain = true;
  QuorlSaveCurrentHitlist(&search);
  ASSERT_EQ(search.results->hitlist_count(), 1);
  const QUORLResultHitlist& result = *search.results->results[0];
  EXPECT_EQ(result.high_score, 60);
  const QUORLResultHsp &minus = result.hsp_array[0], &plus = result.hsp_array[1];  // by score
  EXPECT_EQ(minus.context, 1);
  EXPECT_EQ(minus.query_frame, -1);
  EXPECT_EQ(minus.query_offset, 0);
  EXPECT_EQ(minus.query_gapped_start, 0);
  // Each HSP starts a chain. The sets are counted from 0 in the order in which the HSPs were
  // added, although the list is sorted by score.
  EXPECT_EQ(minus.hspset_cnt, 1);
  EXPECT_EQ(plus.context, 0);
  EXPECT_EQ(plus.query_offset, 90);
  EXPECT_EQ(plus.hspset_cnt, 0);
}

}  // namespace
}  // namespace quorl

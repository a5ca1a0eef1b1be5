// The protein word finder against a plain version that follows the rules word by word.
#include <gtest/gtest.h>

#include <map>

#include "search_core/extend/hits/joined_subjects.h"
#include "search_core/lookup/protein_words.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/hits/same_hits.h"
#include "tests/search_core/long_alignments.h"
#include "tests/search_core/memory_search.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

class PlainSearch {
 public:
  PlainSearch(const WordSearch& search, const Letters& subject)
      : search_(search), subject_(subject) {}

  WordOutcome run() {
    const int32_t length = static_cast<int32_t>(subject_.size());
    const int32_t word_length = search_.lookup.word_size;
    if (length < 2 * word_length - 1) return outcome_;
    for (int32_t s = 0; s + word_length <= length; ++s) {
      xdrop_ = search_.xdrop - search_.xdrop_step;
      for (const QuorlContextInfo& context : search_.contexts()) {
        xdrop_ += search_.xdrop_step;
        const int32_t last = context.query_offset + context.query_length - word_length;
        for (int32_t q = context.query_offset; q <= last; ++q) {
          if (!is_word_hit(q, s)) continue;
          ++outcome_.stats.lookup_hits;
          if (search_.word.window > 0) {
            two_hit(q, s);
          } else {
            one_hit(q, s);
          }
        }
      }
    }
    outcome_.stats.good_extensions = static_cast<int32_t>(outcome_.hits.size());
    std::stable_sort(outcome_.hits.begin(), outcome_.hits.end(),
                     [](const auto& a, const auto& b) { return score_compare_match(a, b) < 0; });
    return outcome_;
  }

 private:
  int32_t score(int32_t q, int32_t s) const {
    return search_.matrix()[search_.query().sequence[q]][subject_[s]];
  }

  bool is_word_hit(int32_t q, int32_t s) const {
    bool equal = true;
    int32_t sum = 0;
    for (int32_t i = 0; i < search_.lookup.word_size; ++i) {
      equal = equal && search_.query().sequence[q + i] == subject_[s + i];
      sum += score(q + i, s + i);
    }
    return equal || (search_.lookup.threshold > 0 && sum >= search_.lookup.threshold);
  }

  void two_hit(int32_t q, int32_t s) {
    const int32_t word_length = search_.lookup.word_size;
    auto [entry, is_new] = diagonals_.try_emplace(q - s, State{-1000, false});
    State& state = entry->second;
    if (state.extended) {
      if (s >= state.position) state = {s, false};
      return;
    }
    const int32_t distance = s - state.position;
    if (distance >= search_.word.window) {
      state = {s, false};
      return;
    }
    if (distance < word_length) return;

    const int32_t first_end = state.position + word_length;
    const bool is_pair = q - distance >= search_.query_around(q).first;
    int32_t best = 0, sum = 0, seed = 0;
    for (int32_t i = 0; i < word_length; ++i) {
      sum += score(q + i, s + i);
      if (sum > best) best = sum, seed = i + 1;
    }
    int32_t left = 0, right = 0, stop = 0;
    int32_t total = extend_left(q + seed, s + seed, 0, &left);
    state = {s, false};
    if (left >= s + seed - first_end) {
      total = extend_right(q + seed, s + seed, total, &right, &stop);
      state = {stop - word_length + 1, true};
    }
    if (is_pair) {
      save(q, s, {q + seed - left, s + seed - left, left + right, total});
    } else {
      ++outcome_.stats.extensions;
    }
  }

  void one_hit(int32_t q, int32_t s) {
    const int32_t word_length = search_.lookup.word_size;
    auto [entry, is_new] = diagonals_.try_emplace(q - s, State{-1000, false});
    if (s < entry->second.position) return;
    int32_t best = 0, sum = 0, candidate = 0, first = 0, last = word_length;
    for (int32_t i = 0; i < word_length; ++i) {
      sum += score(q + i, s + i);
      if (sum > best) {
        best = sum, first = candidate, last = i;
      } else if (sum <= 0) {
        sum = 0, candidate = i + 1;
      }
    }
    int32_t left = 0, right = 0, stop = 0;
    int32_t total = extend_left(q + first, s + first, best, &left);
    total = extend_right(q + last + 1, s + last + 1, total, &right, &stop);
    entry->second.position = stop - word_length + 1;
    save(q, s, {q + first - left, s + first - left, last - first + 1 + left + right, total});
  }

  int32_t extend_left(int32_t q, int32_t s, int32_t best, int32_t* length) const {
    for (int32_t i = 1, sum = best; i <= std::min(q, s); ++i) {
      sum += score(q - i, s - i);
      if (sum > best) best = sum, *length = i;
      if (best - sum >= xdrop_) break;
    }
    return best;
  }

  int32_t extend_right(int32_t q, int32_t s, int32_t best, int32_t* length, int32_t* stop) const {
    const int32_t subject_length = static_cast<int32_t>(subject_.size());
    int32_t i = 0;
    for (int32_t sum = best; i < std::min(search_.query().length - q, subject_length - s); ++i) {
      sum += score(q + i, s + i);
      if (sum > best) best = sum, *length = i + 1;
      if (sum <= 0 || best - sum >= xdrop_) break;
    }
    *stop = s + i;
    return best;
  }

  void save(int32_t q, int32_t s, const QuorlUngappedHit& hit) {
    ++outcome_.stats.extensions;
    if (hit.score >= search_.cutoff) outcome_.hits.push_back({q, s, hit});
  }

  struct State {
    int32_t position;
    bool extended;
  };
  const WordSearch& search_;
  const Letters& subject_;
  int32_t xdrop_ = 0;  // of the context that is searched
  std::map<int32_t, State> diagonals_;
  WordOutcome outcome_ = {};
};

void expect_same_as_plain(WordSearch& search, const Letters& subject) {
  const WordOutcome expected = PlainSearch(search, subject).run();
  with_each_form([&] {
    const WordOutcome found = search.find(subject);
    expect_same_hits(found, expected);
    EXPECT_EQ(found.stats.good_extensions, expected.stats.good_extensions);
  });
}

struct Case {
  const char* name;
  std::vector<int32_t> query_lengths;
  int32_t word_size;
  double threshold;
  int32_t window;
  int32_t xdrop;
  int32_t cutoff;
  int32_t xdrop_step = 0;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class ProteinWordFinder : public ::testing::TestWithParam<Case> {};

// Subjects hold relatives of the queries, repeats that hit everywhere, and borders in every place.
TEST_P(ProteinWordFinder, FindsWhatThePlainRulesFind) {
  const Case& c = GetParam();
  RandomLetters random(true, 7);
  std::vector<Letters> queries;
  for (const int32_t length : c.query_lengths) queries.push_back(random.sequence(length));
  WordSearch search(true, queries);
  search.lookup.word_size = c.word_size;
  search.lookup.threshold = c.threshold;
  search.word.window = c.window;
  search.xdrop = c.xdrop;
  search.xdrop_step = c.xdrop_step;
  search.cutoff = c.cutoff;
  search.build();

  for (int32_t round = 0; round < 60; ++round) {
    Letters subject = random.sequence(round < 10 ? round : random.below(500));
    for (int32_t i = random.below(4); i > 0; --i) {
      const Letters& query = queries[random.below(static_cast<int32_t>(queries.size()))];
      const int32_t start = random.below(static_cast<int32_t>(query.size()));
      const int32_t length = 1 + random.below(static_cast<int32_t>(query.size()) - start);
      const Letters piece = random.relative(query, start, length, 2 + random.below(6));
      subject.insert(subject.end(), piece.begin(), piece.end());
    }
    if (round % 8 == 2 && queries.size() > 1) {  // words of two queries, as near as in their row
      const Letters &first = queries[0], &second = queries[1];
      subject.insert(subject.end(), first.end() - std::min<ptrdiff_t>(std::ssize(first), 30),
                     first.end());
      subject.push_back(first[0]);
      subject.insert(subject.end(), second.begin(),
                     second.begin() + std::min<ptrdiff_t>(std::ssize(second), 30));
    }
    if (round % 8 == 0) subject.insert(subject.end(), 70, queries[0][0]);
    if (round % 8 == 1) {
      for (int32_t i = 0; i < 90; ++i) subject.push_back(queries[0][i % 4]);
    }
    SCOPED_TRACE(round);
    expect_same_as_plain(search, subject);
    if (HasFatalFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(
    All, ProteinWordFinder,
    ::testing::Values(
        Case{"OneQuery", {300}, 3, 11, 40, 16, 25}, Case{"ShortQuery", {20}, 3, 11, 40, 16, 20},
        Case{"QueryOf600", {600}, 3, 11, 40, 16, 41},
        Case{"ManyQueries", {80, 5, 411, 2, 90, 700, 61}, 3, 11, 40, 16, 25},
        Case{"ManyQueriesWithWeakHits", {80, 90, 411, 61}, 3, 11, 40, 16, 12},
        Case{"LongBatch", {900, 1500, 80, 2000}, 3, 11, 40, 16, 41},
        Case{"QueriesWithXDropsOfTheirOwn", {80, 5, 411, 2, 90, 700, 61}, 3, 11, 40, 8, 25, 3},
        Case{"ExactWordsOnly", {300}, 3, 0, 40, 16, 10},
        Case{"HighThreshold", {300}, 3, 16, 40, 16, 20},
        Case{"SmallWindow", {300}, 3, 11, 15, 16, 25},
        Case{"LargeWindow", {300}, 3, 11, 90, 30, 25}, Case{"OneHit", {300}, 3, 13, 0, 16, 25},
        Case{"WordsOfTwo", {150}, 2, 9, 40, 16, 25}, Case{"WordsOfFour", {300}, 4, 15, 40, 16, 25},
        Case{"WordsOfFiveWithAllNeighbours", {300, 80}, 5, 11, 40, 16, 25},
        // Many hits a word.
        Case{"ManyHits", {300, 41, 600}, 2, 6, 40, 16, 25},
        Case{"ManyHitsAndNoWindow", {900}, 2, 6, 2, 16, 25},
        Case{"ManyHitsInALargeWindow", {900}, 2, 7, 150, 40, 60},
        Case{"ManyHitsAndALargeDrop", {900}, 2, 8, 40, 120, 130}),
    [](const auto& info) { return std::string(info.param.name); });

// Subjects that end within an alignment stand beside each other, and equal ones too.
TEST(ProteinSubjectsInARow, HaveTheHitsThatEachHasAlone) {
  RandomLetters random(true, 9);
  for (const std::vector<int32_t>& lengths : {std::vector{300}, {2500, 1800}, {9000, 400, 12000}}) {
    std::vector<Letters> queries, subjects;
    for (const int32_t length : lengths) queries.push_back(random.sequence(length));
    for (int32_t i = 0; i < 60; ++i) {
      const int32_t start = random.below(200);
      subjects.push_back(i % 7 == 3 ? subjects.back()
                                    : random.relative(queries[0], start, random.below(90), 4));
    }
    WordSearch search(true, queries);
    search.cutoff = 25;
    search.build();
    JoinedSubjects joined(search.word.window);
    for (size_t i = 0; i < subjects.size(); ++i) {
      QuorlSequenceBlk block = {};
      block.sequence = subjects[i].data();
      block.length = static_cast<int32_t>(subjects[i].size());
      block.ordinal_id = static_cast<int32_t>(i);
      joined.add(block);
    }
    int32_t forms = 0;
    with_each_form([&] {
      QuorlInitHitList found;
      WordHitCounts counts;
      if (!search.find_in_row(joined.row(), &found, &counts)) return;
      ++forms;
      QuorlUngappedStats stats = {};
      joined.visit(found, [&](int32_t i, const JoinedSubjects::Hits& hits) {
        const WordOutcome alone = search.find(subjects[i]);
        stats.lookup_hits += alone.stats.lookup_hits;
        stats.extensions += alone.stats.extensions;
        stats.subjects_with_hits += alone.stats.subjects_with_hits;
        expect_same_hits({hits[0].hits, alone.stats}, alone);
        return int16_t{0};
      });
      EXPECT_EQ(counts.found, stats.lookup_hits);
      EXPECT_EQ(counts.extended, stats.extensions);
      EXPECT_EQ(counts.stretches, stats.subjects_with_hits);
    });
    EXPECT_TRUE(forms > 0 || usable_instructions < Instructions::kAvx2);
  }
}

// The query is a piece of the third frame of the minus strand of one of them.
TEST(TranslatedSubjectsInARow, HaveTheHitsThatEachFrameHasAlone) {
  const std::vector<uint8_t> code = standard_genetic_code();
  RandomLetters random(false, 5);
  std::vector<Letters> packed;
  const std::vector<int32_t> lengths = {5, 900, 0, 301, 1400, 302};
  for (const int32_t length : lengths) packed.push_back(WordSearch::pack(random.sequence(length)));
  FrameTranslator frames;
  const auto translate = [&](int32_t i) {
    frames.translate(packed[i].data(), lengths[i], code.data());
    std::vector<Letters> all;
    for (int32_t c = 0; c < kFrameCount; ++c) {
      all.emplace_back(frames.frame(c).begin(), frames.frame(c).end());
    }
    return all;
  };
  const Letters related = translate(4)[5];
  WordSearch search(true, {Letters(related.begin() + 50, related.begin() + 150)});
  search.cutoff = 20;
  search.build();
  JoinedSubjects joined(search.word.window);
  for (int32_t i = 0; i < static_cast<int32_t>(lengths.size()); ++i) {
    translate(i);
    joined.add(i, frames);
  }
  size_t found_in_related = 0;
  with_each_form([&] {
    QuorlInitHitList found;
    WordHitCounts counts;
    if (!search.find_in_row(joined.row(), &found, &counts)) return;
    joined.visit(found, [&](int32_t i, const JoinedSubjects::Hits& hits) {
      const std::vector<Letters> alone = translate(i);
      for (int32_t c = 0; c < kFrameCount; ++c) {
        const WordOutcome expected = search.find(alone[c]);
        expect_same_hits({hits[c].hits, expected.stats}, expected);
      }
      if (i == 4) found_in_related += hits[5].hits.size();
      return int16_t{0};
    });
  });
  EXPECT_TRUE(found_in_related > 0 || usable_instructions < Instructions::kAvx2);
}

// A long query is gone through stretch by stretch. Here its end and its start are found on
// diagonals that share an entry of their table, which has almost no room to spare.
TEST(ProteinWordFinderInLongQueries, FindsWhatThePlainRulesFind) {
  constexpr int32_t kDiagonals = 1 << 18;
  constexpr int32_t kSpare = 44;
  RandomLetters random(true, 8);
  const Letters query = random.sequence(kDiagonals - kSpare);
  WordSearch search(true, {query});
  search.lookup.threshold = 13;
  search.build();
  Letters subject = random.relative(query, kDiagonals - kSpare - 60, 60, 5);
  for (const Letters& piece : {random.sequence(kSpare), random.relative(query, 0, 60, 5)}) {
    subject.insert(subject.end(), piece.begin(), piece.end());
  }
  expect_same_as_plain(search, subject);
  expect_same_as_plain(search, random.relative(query, StretchLists::kLetters - 30, 60, 5));
}

TEST(ProteinWordFinderOfLongSubjects, FindsTheSameWithManyThreads) {
  const LongAlignments sequences;
  WordSearch search(true, {sequences.query});
  search.build();
  const WordOutcome alone = search.find(sequences.subject);
  EXPECT_GT(alone.hits.size(), 100U);
  search.threads = 4;
  expect_same_hits(search.find(sequences.subject), alone);
}

}  // namespace
}  // namespace quorl::testing

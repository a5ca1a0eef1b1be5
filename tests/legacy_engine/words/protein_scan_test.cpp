// The protein word finders against a plain version that follows the rules word by word.
#include <gtest/gtest.h>

#include <map>

#include "tests/legacy_engine/words/search_fixture.h"
#include "tests/search_core/long_alignments.h"

namespace quorl::testing {
namespace {

// Cases name only the fields they change, so a new default here reaches each case that leaves the
// field out. Their designated initializers must follow the order of these fields.
struct Rules {
  int32_t word_size = 3;
  int32_t threshold = 11;
  int32_t window = 40;
  bool two_hits = true;
  int32_t xdrop = 16;
  int32_t cutoff = 25;
  bool by_position = false;
  bool as_query = false;  // by position, but with masks and the query's own words
  bool first_pass = false;
};

// Positions are those of a word's last letter.
class PlainFinder {
 public:
  // Keeps references only, so the search, the rules and the subject must outlive the finder.
  PlainFinder(const QuorlSearchBlk& search, const Rules& rules, const Letters& subject)
      : search_(search), rules_(rules), subject_(subject) {}

  // Walks the subject outermost, then the contexts, then the query positions. HSPs are compared as
  // ordered lists, so another nesting would fail even with the same HSPs in it. Diagonals and
  // counts are not cleared, so a finder serves for one run.
  Findings run() {
    for (int32_t s = rules_.word_size - 1; s < static_cast<int32_t>(subject_.size()); ++s) {
      for (int16_t context = 0; context <= search_.last_context; ++context) {
        context_ = context;
        query_ = search_.contexts[context].query.get();
        for (int32_t q = rules_.word_size - 1; q < query_->length; ++q) {
          // With a list of all words a word can count several times, and each time is a hit of its
          // own.
          for (int32_t i = times_found(q, s); i > 0; --i) {
            ++findings_.word_hits;
            rules_.two_hits ? two_hit(q, s) : one_hit(q, s);
            // A first pass ends with its first HSP, so the counts stop at the hit that gave it.
            if (rules_.first_pass && !findings_.hsps.empty()) return findings_;
          }
        }
      }
    }
    return findings_;
  }

 private:
  // Kept for each context and each difference s - q, so hits in different contexts do not pair up.
  struct Diagonal {
    int32_t last_hit = kNone;
    int32_t level = 0;  // behind the last HSP
  };
  // Lies so far below any position that the distance to it exceeds the window, which makes the
  // next hit a first one. As a distance given to extend() it stands for a single hit.
  static constexpr int32_t kNone = -1000000;

  // A profile has a row for each query position, while the matrix has one for each query letter.
  int32_t score(int32_t q, int32_t s) const {
    return rules_.by_position ? search_.score_block->pssm->pssm[q][subject_[s]]
                              : search_.score_block->matrix[query_->sequence[q]][subject_[s]];
  }

  // How often the words ending at q and s count as a hit: 0 or 1 by score, or the number of equal
  // entries when the search lists all words.
  int32_t times_found(int32_t q, int32_t s) const {
    // Offset of the word's first letter from its last, -2 for words of three.
    const int32_t first = 1 - rules_.word_size;
    int32_t sum = 0;
    // Starts false for a plain profile search, where an identical word gets no exemption from the
    // threshold.
    bool equal = !rules_.by_position || rules_.as_query;
    bool allowed = !search_.contexts[context_].lookup_masked || search_.all_words;
    for (const SSeqRange& range : search_.contexts[context_].indexed) {
      // The whole word must lie in one range, and both ends of a range belong to it. The range 60
      // to 61 thus admits no word of three.
      allowed = allowed || (range.left <= q + first && q <= range.right);
    }
    for (int32_t i = first; i <= 0; ++i) {
      sum += score(q + i, s + i);
      equal = equal && query_->sequence[q + i] == subject_[s + i];
      // Only in searches by position does a subject letter with a code from 26 up rule the word
      // out.
      if (rules_.by_position && subject_[s + i] >= 26) return 0;
    }
    // An identical word counts below the threshold too if its score is positive: AAA against
    // itself scores 12 and is a hit even at threshold 16.
    if (!allowed || (sum < rules_.threshold && !(equal && sum > 0))) return 0;
    if (!search_.all_words) return 1;
    // The list holds a pointer to the first letter of each word, so the letters are compared and
    // repeats add up.
    return static_cast<int32_t>(
        std::ranges::count_if(search_.all_words->words, [&](const uint8_t* word) {
          return std::equal(word, word + rules_.word_size, &subject_[s + first]);
        }));
  }

  void one_hit(int32_t q, int32_t s) {
    Diagonal& diagonal = diagonals_[{context_, s - q}];
    // Hits that end before the level lie in a stretch already extended and are skipped. The level
    // starts at 0, so the first hit on a diagonal passes.
    if (s >= diagonal.level) extend(q, s, kNone, &diagonal);
  }

  void two_hit(int32_t q, int32_t s) {
    Diagonal& diagonal = diagonals_[{context_, s - q}];
    // With a window of 40, words of three and a last hit at 10, a hit at 12 overlaps and changes
    // nothing, hits from 13 to 49 make a pair, and one at 50 becomes a new first hit.
    const int32_t distance = s - diagonal.last_hit;
    if (distance >= rules_.window) {
      diagonal.last_hit = s;
    } else if (distance >= rules_.word_size) {
      if (s < diagonal.level) {
        // The second hit lies within the last extension, so the pair is dropped and the next hit
        // starts a new one.
        diagonal.last_hit = kNone;
      } else {
        // After an extension to the left alone, this hit stays as the first of a possible next
        // pair.
        diagonal.last_hit = extend(q, s, distance, &diagonal) ? kNone : s;
      }
    }
  }

  // True when the extension went to the right.
  bool extend(int32_t q, int32_t s, int32_t distance, Diagonal* diagonal) {
    // Takes the best segment inside the word, stretches it to the left and then perhaps to the
    // right. The offsets left and right count back from the word's last letter, while end counts
    // forward from it.
    ++findings_.extensions;
    int32_t best = 0, sum = 0, last = 0, left = 0, right = 0;
    // Scans the word backwards for the segment with the highest sum, starting again when the sum
    // falls to 0 or less. Scores of 5, -6 and 7 from the last letter back give best 7 with left
    // and right both 2. Of equal segments the one nearest the word's end stays, as only a higher
    // sum replaces it.
    for (int32_t i = 0; i < rules_.word_size; ++i) {
      sum += score(q - i, s - i);
      if (sum > best) {
        best = sum;
        left = i;
        right = last;
      } else if (sum <= 0) {
        sum = 0;
        last = i + 1;
      }
    }
    sum = 0;
    // Starts next to the best segment, which may still be inside the word. The sum is what was
    // gained or lost since the best end, and it joins the score only when positive.
    for (int32_t i = left + 1; i <= std::min(q, s); ++i) {
      sum += score(q - i, s - i);
      if (sum > 0) {
        best += sum;
        sum = 0;
        left = i;
      } else if (sum <= -rules_.xdrop) {
        break;
      }
    }
    int32_t end = 1 - right;  // behind the last letter
    // A pair goes to the right only if the left part reached the last letter of the earlier hit.
    // At distance 10, left must be at least 10.
    const bool to_the_right = distance == kNone || left >= distance;
    if (to_the_right) {
      sum = 0;
      // Offsets below this stay inside both sequences.
      const int32_t room = std::min(query_->length - q, static_cast<int32_t>(subject_.size()) - s);
      for (int32_t i = end; i < room; ++i) {
        sum += score(q + i, s + i);
        if (sum > 0) {
          best += sum;
          sum = 0;
          end = i + 1;
        } else if (sum <= std::max(-rules_.xdrop, -best)) {
          // To the right the drop may not use up the whole score either: with a drop of 16 and a
          // best of 12, the extension ends at -12.
          break;
        }
      }
    }
    // Moves with each extension, even one whose score misses the cutoff.
    diagonal->level = s + end;
    if (best >= rules_.cutoff) {
      ++findings_.good_extensions;
      // The segment covers offsets -left to end - 1, so its length is left + end: 12 and 6 give 18
      // letters. Its first letter also serves as the gapped start.
      findings_.hsps.push_back(
          {best, q - left, s - left, left + end, context_, q - left, s - left});
    }
    return to_the_right;
  }

  const QuorlSearchBlk& search_;
  const Rules& rules_;
  const Letters& subject_;
  // Set by run() before each scan of a query; the scoring and the diagonals depend on it.
  int16_t context_ = 0;
  const QUORL_SequenceBlk* query_ = nullptr;
  std::map<std::pair<int16_t, int32_t>, Diagonal> diagonals_;
  Findings findings_;
};

// Sets the search up with the rules and its current words.
void index(QuorlSearchBlk* search, const Rules& rules) {
  QUORL_ParameterBlk& parameters = search->parameters;
  parameters.window_size = rules.window;
  // The parameters hold the drop as a negative number.
  parameters.dropoff_first = parameters.dropoff_second = -rules.xdrop;
  parameters.cutoff_s2_max = rules.cutoff;
  parameters.cutoff_s2_set = true;
  parameters.gapped = true;
  search->position_based = rules.by_position;
  search->first_pass_running = rules.first_pass;
  // Both passes get the new finder, so the same words serve whichever pass runs, and words of an
  // earlier call are left behind.
  search->first_pass_finder = search->second_pass_finder =
      QUORL_WordFinderNew(kAminoAcidCodes, rules.word_size, 1, false);
  search->current_finder = search->first_pass_finder.get();
  for (int32_t i = 0; i <= search->last_context; ++i) {
    const int32_t length = search->contexts[i].query->length;
    const auto find_words = !rules.by_position ? QuorlFindWords
                            : rules.as_query   ? QuorlNewFindWords_Old
                                               : QuorlNewFindWords;
    // Each context adds its words to the same table under its own number.
    find_words(search, 0, length, rules.threshold, i);
  }
  // Comes after the words of all contexts are in, and before the table is searched.
  EXPECT_TRUE(lookup_position_aux_destruct(search->current_finder->lookup.get()));
}

void expect_same_as_plain(QuorlSearchBlk* search, const Rules& rules, const Letters& subject) {
  // Worked out once, so each form is held against the same result.
  const Findings expected = PlainFinder(*search, rules, subject).run();
  with_each_form([&] {
    expect_same(find_words(search, subject, static_cast<int32_t>(subject.size()), rules.two_hits),
                expected);
  });
}

// A subject that shares some stretches with the queries, and sometimes a simple repeat.
Letters related_subject(RandomLetters* random, const std::vector<Letters>& queries, int32_t round) {
  // The first ten rounds start from 0 to 9 letters, which covers subjects shorter than a word.
  Letters subject = random->sequence(round < 10 ? round : random->below(400));
  for (int32_t i = random->below(4); i > 0; --i) {
    const Letters& query = queries[random->below(static_cast<int32_t>(queries.size()))];
    const int32_t start = random->below(static_cast<int32_t>(query.size()));
    // Gives at least one letter and stays within the query: from the last letter, only a length of
    // 1 is possible.
    const int32_t length = 1 + random->below(static_cast<int32_t>(query.size()) - start);
    const Letters piece = random->relative(query, start, length, 2 + random->below(6));
    subject.insert(subject.end(), piece.begin(), piece.end());
  }
  // A run of one letter, or in the next round a period of four, makes hits crowd on many
  // neighbouring diagonals. The first query needs at least four letters for this.
  if (round % 8 == 0) subject.insert(subject.end(), 70, queries[0][0]);
  if (round % 8 == 1) {
    for (int32_t i = 0; i < 90; ++i) subject.push_back(queries[0][i % 4]);
  }
  return subject;
}

// A profile of the first query, whose scores differ a little from those of the matrix.
void add_profile(QuorlSearchBlk* search, RandomLetters* random) {
  const QUORL_SequenceBlk& query = *search->contexts[0].query;
  // One row more than the query has letters; the loop leaves the last one as it was made.
  SQuorlScoreMatrix& rows = search->score_block->pssm.emplace(query.length + 1).pssm;
  for (int32_t i = 0; i < query.length; ++i) {
    for (int32_t letter = 0; letter < kAminoAcidCodes; ++letter) {
      const int32_t score = search->score_block->matrix[query.sequence[i]][letter];
      // The change is -1, 0 or 1, so a matrix score of 4 becomes 3, 4 or 5. Very low scores are
      // first raised to -100.
      rows[i][letter] = std::max(score, -100) + random->below(3) - 1;
    }
  }
}

struct Case {
  const char* name;
  std::vector<int32_t> lengths;  // of the contexts
  Rules rules;
};
// Lets GoogleTest show a case by its name instead of its bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class LegacyProteinFinder : public ::testing::TestWithParam<Case> {};

TEST_P(LegacyProteinFinder, FindsWhatThePlainRulesFind) {
  const auto& [name, lengths, rules] = GetParam();
  // The fixed seed gives each run of a case the same queries and subjects.
  RandomLetters random(true, 11);
  std::vector<Letters> queries;
  for (const int32_t length : lengths) queries.push_back(random.sequence(length));
  const auto search = make_search(queries.size() == 1 ? kLegacyQuorlp : kLegacyQuorlx, queries);
  if (rules.by_position) add_profile(search.get(), &random);
  index(search.get(), rules);
  // All rounds share one search, so anything left over from one subject would show up in the next.
  for (int32_t round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    expect_same_as_plain(search.get(), rules, related_subject(&random, queries, round));
    // A fatal failure in a helper only leaves that helper, so the rounds have to be ended here.
    if (HasFatalFailure()) return;
  }
}

// Names become part of the test names, where GoogleTest takes letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    All, LegacyProteinFinder,
    ::testing::Values(Case{"OneQuery", {300}, {}}, Case{"ShortQuery", {20}, {.cutoff = 20}},
                      Case{"SixFrames", {100, 99, 98, 100, 99, 98}, {}},
                      Case{"LongFrames", {900, 900, 900, 900, 899, 899}, {.cutoff = 41}},
                      Case{"HighThreshold", {300}, {.threshold = 16, .cutoff = 20}},
                      Case{"SmallWindow", {300}, {.window = 15}},
                      Case{"LargeWindow", {300}, {.window = 90, .xdrop = 30}},
                      Case{"SmallDrop", {300}, {.xdrop = 4, .cutoff = 18}},
                      Case{"NoDrop", {300}, {.threshold = 8, .xdrop = 0, .cutoff = 10}},
                      Case{"WordsOfTwo", {300}, {.word_size = 2, .threshold = 8}},
                      Case{"ManyHits", {600, 41}, {.word_size = 2, .threshold = 6}},
                      // Words with two best segments.
                      Case{"LowThreshold", {900}, {.threshold = 3, .xdrop = 4, .cutoff = 20}},
                      Case{"OneHit", {300}, {.threshold = 13, .two_hits = false}},
                      Case{"OneHitInFrames", {90, 90, 89}, {.threshold = 12, .two_hits = false}},
                      Case{"Profile", {300}, {.by_position = true}},
                      Case{"ProfileManyHits", {900}, {.threshold = 5, .by_position = true}},
                      Case{"ProfileOneHit", {300}, {.two_hits = false, .by_position = true}},
                      Case{"FirstPass", {300}, {.cutoff = 22, .first_pass = true}}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(LegacyProteinFinderOfLongSubjects, FindsTheSameWithManyThreads) {
  const LongAlignments sequences;
  const auto search = make_search(kLegacyQuorlp, {sequences.query});
  index(search.get(), {});
  const auto length = static_cast<int32_t>(sequences.subject.size());
  const Findings alone = find_words(search.get(), sequences.subject, length, true);
  // Makes sure that the comparison below has many HSPs to disagree on.
  EXPECT_GT(alone.hsps.size(), 100U);
  search->subject_threads = 4;
  expect_same(find_words(search.get(), sequences.subject, length, true), alone);
}

// The words of a single subject stand in the table as often as in the subject, and each hit counts.
TEST(LegacyWordsOfOneSubject, CountWithTheirRepeats) {
  RandomLetters random(true, 12);
  const std::vector<Letters> queries = {random.sequence(200)};
  for (int32_t round = 2; round < 30; ++round) {
    SCOPED_TRACE(round);
    const Letters subject = related_subject(&random, queries, round);
    // The word list belongs to one subject, so each round needs a search of its own.
    const auto search = make_search(kLegacyQuorlp, queries);
    search->all_words = std::make_unique<QuorlAllWord>();
    search->all_words->wordsize = 3;
    // Adding 3 to i, rather than subtracting it from the size, keeps the test right for subjects
    // of two letters.
    for (size_t i = 0; i + 3 <= subject.size(); ++i) {
      // Points into the subject, which must not change or go away while the search uses the list.
      search->all_words->words.push_back(&subject[i]);
    }
    const Rules rules;
    index(search.get(), rules);
    expect_same_as_plain(search.get(), rules, subject);
    if (HasFatalFailure()) return;
  }
}

TEST(LegacyQueryWords, LieInTheIndexedStretches) {
  RandomLetters random(true, 13);
  const std::vector<Letters> queries = {random.sequence(200)};
  const auto search = make_search(kLegacyQuorlp, queries);
  search->contexts[0].lookup_masked = true;
  // The middle stretch is too short for a word of three, and the last one ends at the query's last
  // letter.
  search->contexts[0].indexed = {{0, 50}, {60, 61}, {90, 199}};
  add_profile(search.get(), &random);
  for (const Rules& rules :
       {Rules{}, Rules{.threshold = 14, .by_position = true, .as_query = true}}) {
    index(search.get(), rules);
    // With the query as its own subject, each word meets its copy, which also tries the rule for
    // identical words.
    expect_same_as_plain(search.get(), rules, queries[0]);
  }
}

TEST(LegacyQueryWords, TellWhenThereAreNone) {
  const auto words_of = [](const char* text, std::vector<SSeqRange> indexed) {
    const Letters query = encode_letters(text, true);
    const auto search = make_search(kLegacyQuorlp, {query});
    search->contexts[0].lookup_masked = true;
    search->contexts[0].indexed = std::move(indexed);
    // No finder is set yet, and the call is expected to say so with -2.
    EXPECT_EQ(QuorlFindWords(search.get(), 0, 10, 11, 0), -2);
    search->second_pass_finder = QUORL_WordFinderNew(kAminoAcidCodes, 3, 1, false);
    search->current_finder = search->second_pass_finder.get();
    return QuorlFindWords(search.get(), 0, static_cast<int32_t>(query.size()), 11, 0);
  };
  EXPECT_EQ(words_of("MKVLAW", {{0, 5}}), 0);
  EXPECT_EQ(words_of("MKVLAW", {}), 1);
  // Four letters are indexed, but neither stretch holds three in a row.
  EXPECT_EQ(words_of("MKVLAW", {{0, 1}, {3, 4}}), 1);
  // X scores -1 against itself in BLOSUM62, so even the identical word stays below 0.
  EXPECT_EQ(words_of("XXXXXX", {{0, 5}}), 1);
  EXPECT_EQ(words_of("MK", {{0, 1}}), 1);
  EXPECT_EQ(words_of("AAA", {{0, 2}}), 0);  // scores 12
}

}  // namespace
}  // namespace quorl::testing

// Each way to index the query's words leads to the same strong hits.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::exhaustive_score;
using testing::reverse_complement;
using testing::SearchOptions;

// One search per case runs over the same random data, so the cases differ in word size, threshold
// and window alone, and each must reach the scores that exhaustive_score gives for the pair.
TEST(WordTables, ProteinWordsOfAllSizesFindTheSameRelatives) {
  testing::RandomSequences random;
  const std::vector<std::string> queries = {random.protein(250), random.protein(90)};
  std::vector<std::string> subjects;
  for (int i = 0; i < 100; ++i) subjects.push_back(random.protein(100 + random.below(300)));
  // Ten subjects get a mutated copy, alternating between the queries: i = 0, 20, 40, 60, 80 take
  // queries[0] and i = 10, 30, 50, 70, 90 take queries[1]. These are the five lists per query
  // expected below.
  for (size_t i = 0; i < 100; i += 10) {
    subjects[i] += random.mutate(queries[i / 10 % 2], 25, 5) + random.protein(40);
  }
  testing::MemoryDatabase database(subjects, true);
  struct Case {
    int32_t word_size;
    double threshold;
    int32_t window;
  };
  // The first entry names Case so that the type of the braced list can be deduced. No three
  // letters reach the threshold of 100, since the highest BLOSUM62 score is 11 and three give at
  // most 33, yet the same relatives must be found.
  for (const Case& c : {Case{2, 8, 40},
                        {3, 11, 40},
                        {3, 13, 0},
                        {3, 100, 0},
                        {4, 16, 40},
                        {5, 22, 0},
                        {6, 21, 0},
                        {7, 21, 0}}) {
    SearchOptions options(kQuorlp);
    QUORL_FillLookupTableOptions(options.lookup, kQuorlp, false, c.threshold, c.word_size);
    options.word->window = c.window;
    // Has to be strict enough to keep the 90 unrelated subjects out, because the number of lists
    // is compared for equality.
    options.hit->expect_value = 1e-6;
    const testing::SearchOutcome found = testing::search(queries, database, options);
    ASSERT_EQ(found.status, 0) << c.word_size << found.message;
    for (int32_t query = 0; query < 2; ++query) {
      EXPECT_EQ(found.lists(query).size(), 5u) << c.word_size;
      for (const Quorl_HSPList* list : found.lists(query)) {
        // Equality asks for the optimal score, not merely for a hit. The costs 11 and 1 must agree
        // with what SearchOptions sets for kQuorlp, as this test leaves the gap costs alone.
        EXPECT_EQ(list->hsps[0]->score,
                  exhaustive_score(queries[static_cast<size_t>(query)], database.letters(list->oid),
                                   testing::blosum62, {11, 1}))
            << c.word_size;
      }
    }
  }
}

TEST(WordTables, NucleotideWordsAndExtensionsOfAllKindsFindTheSameRelatives) {
  testing::RandomSequences random;
  const std::string query = random.dna(700);
  std::vector<std::string> subjects;
  for (int i = 0; i < 40; ++i) subjects.push_back(random.dna(1000 + random.below(3000)));
  // Eight subjects, i = 0, 5, ..., 35, receive a relative. The even ones carry it forward and the
  // odd ones as its reverse complement, so both strands have to be searched.
  for (size_t i = 0; i < 40; i += 5) {
    const std::string relative = random.mutate(query, 2, 3);
    subjects[i].insert(500 + i, i % 2 == 0 ? relative : reverse_complement(relative));
  }
  testing::MemoryDatabase database(subjects, false);
  struct Case {
    int32_t word_size;
    bool greedy;
    int32_t gap_open, gap_extend;
    int32_t window = 0;
  };
  for (const Case& c : {Case{4, false, 5, 2},
                        {7, false, 5, 2},
                        {11, false, 5, 2},
                        {11, false, 5, 2, 40},
                        {12, false, 2, 2},
                        {16, false, 5, 2},
                        {28, false, 5, 2},
                        {11, true, 5, 2},
                        {16, true, 2, 1},
                        {28, true, 5, 2},
                        {28, true, 0, 0}}) {
    SCOPED_TRACE(std::to_string(c.word_size) + (c.greedy ? " greedy " : " ") +
                 std::to_string(c.gap_open));
    SearchOptions options(kQuorln);
    QUORL_FillLookupTableOptions(options.lookup, kQuorln, c.greedy, 0, c.word_size);
    QUORL_FillExtensionOptions(options.ext, kQuorln, c.greedy, 0, 0);
    options.score->gap_open = c.gap_open;
    options.score->gap_extend = c.gap_extend;
    options.word->window = c.window;
    options.hit->expect_value = 1e-20;
    const testing::SearchOutcome found = testing::search({query}, database, options);
    ASSERT_EQ(found.status, 0) << found.message;
    EXPECT_EQ(found.lists().size(), 8u);
    for (const Quorl_HSPList* list : found.lists()) {
      const std::string strand = list->hsps[0]->context == 0 ? query : reverse_complement(query);
      // Without gap costs a gap of n letters costs n times a mismatch and half a match.
      const int factor = c.gap_open + c.gap_extend == 0 ? 2 : 1;
      // With match 1 and mismatch -3 a gap letter costs 3 + 0.5 = 3.5. Doubling makes this whole:
      // match 2, mismatch -6, gap letter 7. The division by factor below returns to the scale of
      // the search.
      const testing::GapCosts gap =
          factor == 2 ? testing::GapCosts{0, 7} : testing::GapCosts{c.gap_open, c.gap_extend};
      const auto pair = [&](char a, char b) { return a == b ? factor : -3 * factor; };
      EXPECT_EQ(list->hsps[0]->score,
                exhaustive_score(strand, database.letters(list->oid), pair, gap) / factor)
          << list->oid;
    }
  }
}

// A spaced word form. Each window has length characters and word_size X marks: XX-XX-XX-XX-XX-X
// has 11 of them in 16. Where a form has two windows, a match of either one is a hit.
struct Template {
  int32_t word_size, length, type;
  std::vector<const char*> windows;  // X for each base that is compared
  // Holds if one of the windows has a dash at every third position: X-XX-XX--X-XX-XX-X skips 1, 4,
  // 7, 10, 13 and 16. XXX--X-XX-XX-XXX compares the first three bases and so meets a changed one
  // wherever it is placed.
  bool passes_over_thirds = true;    // every third base may differ
};
std::string name_of(const Template& words) {
  return "Word" + std::to_string(words.word_size) + "Of" + std::to_string(words.length) + "Type" +
         std::to_string(words.type);
}
// gtest finds this function by argument-dependent lookup, so it must stay in the namespace of
// Template.
void PrintTo(const Template& words, std::ostream* out) { *out << name_of(words); }

class TemplateWords : public ::testing::TestWithParam<Template> {};

TEST_P(TemplateWords, FindRelativesThatShareNoWord) {
  const Template& words = GetParam();
  testing::RandomSequences random;
  const std::string query = random.dna(900);
  // Every third base differs, as between genes of one protein.
  std::string relative = query;
  for (size_t i = 2; i < relative.size(); i += 3) {
    // Shifts the base by one place in ACGT, A to C and T to A, so the new base never equals the
    // old one. Of 900 bases 300 change, and no more than two in a row stay equal.
    relative[i] = "CGTA"[std::string_view("ACGT").find(relative[i])];
  }
  const std::vector<std::string> subjects = {random.dna(2000), random.dna(501) + relative,
                                             reverse_complement(relative) + random.dna(333)};
  testing::MemoryDatabase database(subjects, false);
  SearchOptions options(kQuorln);
  QUORL_FillLookupTableOptions(options.lookup, kQuorln, true, 0, words.word_size);
  options.lookup->template_length = words.length;
  options.lookup->template_type = words.type;
  // Two matches and a mismatch give 1 + 1 - 1 = 1, so the relative scores about 600 - 300 = 300
  // along its length. With a penalty of -3 the same three bases would lose 1.
  options.score->reward = 1;
  options.score->penalty = -1;
  options.score->gap_open = 4;
  options.score->gap_extend = 2;
  options.hit->expect_value = 1e-5;
  const testing::SearchOutcome found = testing::search({query}, database, options);
  ASSERT_EQ(found.status, 0) << found.message;

  // Counts the matching window positions by brute force on both strands. Where both windows of a
  // form fit the same pair of positions, that pair counts twice.
  int64_t shared = 0;
  for (const std::string& strand : {query, reverse_complement(query)}) {
    for (const std::string& subject : subjects) {
      for (const char* window : words.windows) {
        const size_t length = static_cast<size_t>(words.length);
        for (size_t q = 0; q + length <= strand.size(); ++q) {
          for (size_t s = 0; s + length <= subject.size(); ++s) {
            size_t i = 0;
            while (i < length && (window[i] == '-' || strand[q + i] == subject[s + i])) ++i;
            shared += i == length;
          }
        }
      }
    }
  }
  EXPECT_EQ(found.diagnostics->ungapped_stats->lookup_hits, shared);
  // A form that can't pass over thirds finds neither relative, but its hit count above must still
  // be exact.
  ASSERT_EQ(found.lists().size(), words.passes_over_thirds ? 2u : 0u);
  for (const Quorl_HSPList* list : found.lists()) {
    EXPECT_NE(list->oid, 0);
    const auto pair = [](char a, char b) { return a == b ? 1 : -1; };
    const std::string strand = list->oid == 1 ? query : reverse_complement(query);
    EXPECT_EQ(list->hsps[0]->score,
              exhaustive_score(strand, subjects[static_cast<size_t>(list->oid)], pair, {4, 2}));
  }

  // Without a template a word needs an unbroken run of 11 or 12 equal bases, which the relatives
  // were built to lack.
  options.lookup->template_length = 0;
  EXPECT_TRUE(testing::search({query}, database, options).lists().empty());
}

INSTANTIATE_TEST_SUITE_P(
    AllForms, TemplateWords,
    ::testing::Values(Template{11, 16, 0, {"XX-XX-XX-XX-XX-X"}},
                      Template{11, 16, 1, {"XXX--X-XX-XX-XXX"}, false},
                      Template{12, 16, 2, {"XXXXX-XX-XX-XX-X", "XXX-XX-XX-XX-XXX"}, false},
                      Template{11, 18, 0, {"X-XX-XX--X-XX-XX-X"}},
                      Template{12, 18, 1, {"XXX-X-XX--X-XX-XXX"}, false},
                      Template{11, 21, 0, {"X--X-XX--X-XX--X-XX-X"}},
                      Template{12, 21, 2, {"X--X-XX-XX-XX--X-XX-X", "XXX-X--X-XX--X--X-XXX"}}),
    [](const auto& info) { return name_of(info.param); });

}  // namespace
}  // namespace quorl

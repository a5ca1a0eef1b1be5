// Searches for alignments that contain a pattern, from end to end.
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <regex>

#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::exhaustive_score;

struct Occurrence {
  size_t start, length;
};

// Anchors the expression at every start in turn, so overlapping occurrences are found as well,
// with at most one per start.
std::vector<Occurrence> occurrences(const std::string& text, const std::regex& pattern) {
  std::vector<Occurrence> found;
  for (size_t start = 0; start < text.size(); ++start) {
    std::smatch match;
    if (std::regex_search(text.begin() + static_cast<ptrdiff_t>(start), text.end(), match, pattern,
                          std::regex_constants::match_continuous)) {
      found.push_back({start, static_cast<size_t>(match.length())});
    }
  }
  return found;
}

// What the letters on both sides of two occurrences score.
int flank_score(const std::string& query, Occurrence q, const std::string& subject, Occurrence s) {
  const auto before = [](const std::string& text, size_t end) {
    return std::string(text.rend() - static_cast<ptrdiff_t>(end), text.rend());
  };
  const auto extension = [](const std::string& a, const std::string& b) {
    return exhaustive_score(a, b, testing::blosum62, {11, 1}, testing::Alignment::kExtension);
  };
  return extension(before(query, q.start), before(subject, s.start)) +
         extension(query.substr(q.start + q.length), subject.substr(s.start + s.length));
}

TEST(PatternSearch, FindsTheAlignmentsAroundThePattern) {
  struct Case {
    const char* pattern;
    const char* expression;
    const char* example;
  };
  for (const Case& c :
       {Case{"[ST]-x(2)-[DE]", "[ST]..[DE]", "SGAD"}, {"H-x-{P}-C", "H.[^P]C", "HGAC"}}) {
    SCOPED_TRACE(c.pattern);
    testing::RandomSequences random;
    const std::regex expression(c.expression);
    const std::string left = random.protein(70), right = random.protein(80);
    const std::string query = left + c.example + right;
    std::vector<std::string> subjects;
    for (int i = 0; i < 120; ++i) {
      subjects.push_back(random.protein(100 + random.below(200)));
      // Twelve of the 120 subjects get a related copy with the pattern intact, which is where the
      // lower limit of 12 lists comes from.
      if (i % 10 == 0) {
        subjects.back() += random.mutate(left, 35) + c.example + random.mutate(right, 35);
      }
    }
    const std::vector<Occurrence> in_query = occurrences(query, expression);
    // Occurrences that lie close together count once.
    int independent = 0;
    double last = -1e9;
    for (const Occurrence& one : in_query) {
      // Starts up to 2 apart count as one, measured from the last one counted: of 10, 12 and 13,
      // the 12 is dropped and the 13 counts again.
      if (2 * (static_cast<double>(one.start) - last) <= 4) continue;
      last = static_cast<double>(one.start);
      ++independent;
    }
    size_t in_database = 0;
    std::map<int32_t, int> best;  // by subject
    for (size_t i = 0; i < subjects.size(); ++i) {
      const auto in_subject = occurrences(subjects[i], expression);
      in_database += in_subject.size();
      for (const Occurrence& s : in_subject) {
        for (const Occurrence& q : in_query) {
          // The entry starts at 0 and exists only for subjects that contain the pattern; the
          // others must not be reported at all.
          int& score = best[static_cast<int32_t>(i)];
          score = std::max(score, flank_score(query, q, subjects[i], s));
        }
      }
    }

    testing::MemoryDatabase database(subjects, true);
    std::string expected;
    // The plain run on one thread has to come first, because it sets the description that the
    // staged and threaded runs must repeat.
    for (const auto& [threads, in_stages] : {std::pair{1, false}, {1, true}, {4, true}}) {
      testing::SearchOptions options(kPhiQuorlp);
      options.lookup->pattern = core_text(c.pattern);
      options.threads = threads;
      options.in_stages = in_stages;
      options.hit->expect_value = 0.01;
      const testing::SearchOutcome found = testing::search({query}, database, options);
      ASSERT_EQ(found.status, 0) << found.message;
      EXPECT_EQ(found.diagnostics->ungapped_stats->lookup_hits, int64_t(in_database));
      EXPECT_GE(found.lists().size(), 12u);
      size_t significant = 0;
      for (const auto& [oid, score] : best) {
        const double scaled = 0.27 * score;
        // Besides the score, only the numbers of occurrences matter, not the lengths of the
        // sequences. With one independent occurrence and 400 in the database, a score of 60 gives
        // about 0.0003 and is reported, while 40 gives about 0.05 and is not.
        const double evalue =
            0.5 * (scaled + 1) * std::exp(-scaled) * independent * double(in_database);
        const auto lists = found.lists();
        const auto list = std::ranges::find(lists, oid, &Quorl_HSPList::oid);
        // Works both ways: a subject below the limit must be listed, and one above it must not.
        EXPECT_EQ(list != lists.end(), evalue <= 0.01) << oid << " " << score;
        if (list == lists.end()) continue;
        ++significant;
        EXPECT_EQ((*list)->hsps[0]->score, score) << oid;
        EXPECT_NEAR((*list)->hsps[0]->evalue / evalue, 1, 1e-9) << oid;
      }
      // Equal counts mean that no list belongs to a subject without the pattern.
      EXPECT_EQ(significant, found.lists().size());
      if (!in_stages) expected = found.describe();
      EXPECT_EQ(found.describe(), expected);
    }
  }
}

TEST(PatternSearch, LooksAtTheFirstQueryOnly) {
  testing::RandomSequences random;
  const std::string query = random.protein(60) + "HGAC" + random.protein(60);
  // The appended HGAC guarantees an occurrence even if the mutations destroy the one in the
  // middle.
  testing::MemoryDatabase database({random.mutate(query, 20) + "HGAC", query}, true);
  testing::SearchOptions options(kPhiQuorlp);
  options.lookup->pattern = core_text("H-G-A-C");
  const testing::SearchOutcome alone = testing::search({query}, database, options);
  // Without this, two empty results would pass as equal.
  ASSERT_FALSE(alone.hsps().empty()) << alone.message;
  EXPECT_EQ(testing::search({query, query}, database, options).describe(), alone.describe());
}

TEST(PatternSearch, SaysWhyAPatternCannotBeSearched) {
  testing::RandomSequences random;
  testing::MemoryDatabase database({random.protein(100)}, true);
  struct Case {
    const char* pattern;
    const char* matrix;
    int32_t gap_open;
    const char* message;
  };
  // The query has 8 letters, and x(4)-A-C-D-E takes up all of them. A-C does occur in it, so the
  // two cases with that pattern can fail only because of the matrix and gap costs.
  for (const Case& c : {Case{"W-W-W-W", "BLOSUM62", 11, "was not found in the query"},
                        {"x(4)-A-C-D-E", "BLOSUM62", 11, "may not cover the entire query"},
                        {"A-C", "BLOSUM62", 13, "is not supported in PHI-QUORL with matrix"},
                        {"A-C", "PAM250", 14, "not allowed in PHI-QUORL"},
                        {"A-[C", "BLOSUM62", 11, "non-alphabetic"}}) {
    testing::SearchOptions options(kPhiQuorlp);
    options.lookup->pattern = core_text(c.pattern);
    QuorlScoringOptionsSetMatrix(options.score, c.matrix);
    options.score->gap_open = c.gap_open;
    // The PAM250 case, recognised by its gap_open of 14, also needs its own gap_extend.
    if (c.gap_open == 14) options.score->gap_extend = 2;
    const testing::SearchOutcome found = testing::search({"MKVLACDE"}, database, options);
    EXPECT_NE(found.status, 0) << c.pattern;
    EXPECT_NE(found.message.find(c.message), std::string::npos) << c.pattern << found.message;
  }
}

}  // namespace
}  // namespace quorl

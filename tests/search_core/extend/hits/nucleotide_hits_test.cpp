// The nucleotide word finder against a plain version that follows the rules base by base.
#include <gtest/gtest.h>

#include <map>

#include "search_core/lookup/large_words.h"
#include "search_core/lookup/subject_index.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/extend/hits/same_hits.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

class PlainSearch {
 public:
  PlainSearch(const WordSearch& search, const Letters& subject)
      : search_(search), subject_(subject), query_(search.query().sequence) {}

  WordOutcome run() {
    const NucleotideTable& table = nucleotide_table(search_.table());
    length_ = table.word_length;
    uint32_t care = (1u << table.table_word_length) - 1;
    bool second_template = false;
    if (search_.table()->kind == eLargeWordNaTable) {
      const auto& large = *lookup_table<QuorlQGLookupTable>(search_.table());
      if (large.discontiguous) {
        length_ = large.template_length;
        care = kWordTemplates[large.template_type].care;
        second_template = large.two_templates;
        discontiguous_ = true;
      }
    }
    const int32_t table_length = discontiguous_ ? length_ : table.table_word_length;
    const int32_t last = static_cast<int32_t>(subject_.size()) - table_length;
    // Standard and 12-base tables look up the last word wherever the steps end.
    const bool also_last = table.scan_step % 4 != 0 &&
                           (search_.table()->kind == eStandardNaTable ||
                            (search_.table()->kind == eLargeWordNaTable && table_length == 12));
    for (int32_t s = 0; s <= last; s += table.scan_step) {
      look_up(s, table_length, care);
      if (second_template) {
        const auto& large = *lookup_table<QuorlQGLookupTable>(search_.table());
        look_up(s, table_length, kWordTemplates[large.template_type + 1].care);
      }
      if (also_last && s != last && s + table.scan_step > last) look_up(last, table_length, care);
    }
    outcome_.stats.good_extensions = static_cast<int32_t>(outcome_.hits.size());
    std::stable_sort(outcome_.hits.begin(), outcome_.hits.end(),
                     [](const auto& a, const auto& b) { return score_compare_match(a, b) < 0; });
    return outcome_;
  }

 private:
  // Words are indexed in unmasked stretches that are long enough for a match.
  bool indexed(int32_t q, int32_t length) const {
    for (const QuorlContextInfo& context : search_.contexts()) {
      int32_t start = context.query_offset;
      int32_t end = start + context.query_length;
      if (q < start || q + length > end) continue;
      for (const SSeqRange& range : search_.masked) {
        if (q <= range.right && q + length > range.left) return false;
        if (range.right < q) start = std::max(start, range.right + 1);
        if (range.left > q) end = std::min(end, range.left);
      }
      return discontiguous_ || end - start >= length_;
    }
    return false;
  }

  void look_up(int32_t s, int32_t table_length, uint32_t care) {
    for (int32_t q = 0; q + table_length <= search_.query().length; ++q) {
      bool match = indexed(q, table_length);
      for (int32_t i = 0; i < table_length && match; ++i) {
        match = query_[q + i] < 4 &&
                (query_[q + i] == subject_[s + i] || !(care >> (table_length - 1 - i) & 1));
      }
      if (!match) continue;
      ++outcome_.stats.lookup_hits;
      verify(q, s, table_length);
    }
  }

  // An ambiguity code matches nothing, whatever table suits all queries together.
  bool same(int32_t q, int32_t s) const {
    return q >= 0 && s >= 0 && q < search_.query().length && s < size() && query_[q] == subject_[s];
  }

  void verify(int32_t q, int32_t s, int32_t table_length) {
    int32_t before = 0, after = 0;
    while (before < length_ - table_length && same(q - before - 1, s - before - 1)) ++before;
    while (before + table_length + after < length_ &&
           same(q + table_length + after, s + table_length + after)) {
      ++after;
    }
    if (before + table_length + after < length_) return;
    if (!is_masked(q - before, s - before)) decide(q - before, s - before);
  }

  int32_t exact_matches(int32_t q, int32_t s, int32_t most) const {
    int32_t count = 0;
    while (count < most && q + count < search_.query().length && s + count < size() &&
           query_[q + count] == subject_[s + count]) {
      ++count;
    }
    return count;
  }

  bool is_masked(int32_t q, int32_t s) const {
    if (nucleotide_table(search_.table()).table_word_length == length_) return false;
    const std::vector<SSeqRange>& masked = nucleotide_table(search_.table()).masked_locations;
    for (const SSeqRange& range : masked) {
      if (range.left <= q + length_ - 1 && q + length_ - 1 <= range.right) return true;
    }
    for (const SSeqRange& range : masked) {
      if (q < range.left || q > range.right) continue;
      const int32_t needed = range.right + 1 - q;
      if (exact_matches(q + length_, s + length_, needed) < needed) return true;
      for (int32_t i = 0; i < needed; ++i) {
        for (const SSeqRange& other : masked) {
          if (q + length_ + i >= other.left && q + length_ + i <= other.right) return true;
        }
      }
    }
    return false;
  }

  struct State {
    int32_t end = -1000;
    bool saved = false;
    int32_t unsaved_length = 0;
  };
  State state_of(int32_t diagonal) const {
    const auto found = diagonals_.find(diagonal);
    return found == diagonals_.end() ? State{} : found->second;
  }

  void decide(int32_t q, int32_t s) {
    const int32_t window = search_.word.window;
    const State last = state_of(s - q);
    if (s < last.end) return;
    int32_t end = s + length_;
    const auto [query_start, query_end] = search_.query_around(q);
    const auto is_own = [&](const State& state, int32_t diagonal) {
      return state.end - diagonal > query_start;
    };
    bool extend = window == 0 || (!last.saved && end <= last.end + window && is_own(last, s - q));
    bool keep = false;
    if (!extend && !discontiguous_) {
      const int32_t more = exact_matches(q + length_, end, length_);
      end += more;
      extend = more == length_;
    }
    for (int32_t i = 1; i <= std::min(window - length_, search_.word.off_diagonal_range); ++i) {
      if (extend || keep) break;
      const State above = state_of(s - q + i), below = state_of(s - q - i);
      const int32_t earliest = s + length_ - window, latest = end - 2 * length_;
      keep = (above.unsaved_length && above.end - i >= earliest &&
              above.end - above.unsaved_length <= latest && is_own(above, s - q + i)) ||
             (below.unsaved_length && below.end >= earliest &&
              below.end - below.unsaved_length + i <= latest && is_own(below, s - q - i));
    }
    if (extend || keep) {
      const QuorlUngappedHit hit = ungapped(q, s, end);
      if (keep || hit.score >= search_.cutoff) {
        ++outcome_.stats.extensions;
        outcome_.hits.push_back({q, s, hit});
        diagonals_[s - q] = {hit.subject_start + hit.length, true, 0};
        return;
      }
    }
    diagonals_[s - q] = {end, false, end - s};
  }

  // One direction: `step` bases at a time, scored by `score`. Returns the steps kept.
  template <class Score>
  int32_t extend(int32_t steps, int32_t* total, const Score& score) const {
    int32_t kept = 0;
    for (int32_t i = 0, sum = 0; i < steps; ++i) {
      sum += score(i);
      if (sum > 0) {
        *total += sum, sum = 0, kept = i + 1;
      } else if (sum < -search_.xdrop) {
        break;
      }
    }
    return kept;
  }

  QuorlUngappedHit ungapped(int32_t q, int32_t s, int32_t word_end) const {
    const auto four = [&](int32_t q, int32_t s) {
      int32_t sum = 0;
      for (int32_t i = 0; i < 4; ++i) sum += (query_[q + i] & 3) == subject_[s + i] ? 1 : -3;
      return sum;
    };
    const int32_t to_byte = (4 - s % 4) % 4;
    const int32_t mq = q + to_byte, ms = s + to_byte;
    const auto [query_start, query_end] = search_.query_around(q);
    int32_t total = 0;
    const int32_t left = extend(std::min(mq - query_start, ms) / 4, &total,
                                [&](int32_t i) { return four(mq - 4 * i - 4, ms - 4 * i - 4); });
    const int32_t right = extend(std::min(query_end - mq, size() - ms) / 4, &total,
                                 [&](int32_t i) { return four(mq + 4 * i, ms + 4 * i); });
    if (total < static_cast<int32_t>(0.6 * search_.cutoff)) {
      const int32_t start = mq - 4 * left;
      const int32_t last = right > 0 ? mq + 4 * right - 1 : mq;
      return {start, start + s - q, std::max(last - start + 1, word_end - (start + s - q)), total};
    }
    total = 0;
    const auto pair = [&](int32_t q, int32_t s) {
      return search_.matrix()[query_[q]][subject_[s]];
    };
    const int32_t before =
        extend(std::min(q, s), &total, [&](int32_t i) { return pair(q - i - 1, s - i - 1); });
    const int32_t after = extend(std::min(search_.query().length - q, size() - s), &total,
                                 [&](int32_t i) { return pair(q + i, s + i); });
    return {q - before, s - before, before + after, total};
  }

  int32_t size() const { return static_cast<int32_t>(subject_.size()); }

  const WordSearch& search_;
  const Letters& subject_;
  const uint8_t* query_;
  int32_t length_ = 0;  // of a match
  bool discontiguous_ = false;
  std::map<int32_t, State> diagonals_;
  WordOutcome outcome_ = {};
};

void expect_same_as_plain(WordSearch& search, const Letters& subject) {
  const WordOutcome expected = PlainSearch(search, subject).run();
  expect_same_hits(search.find(subject), expected);
}

struct Case {
  const char* name;
  ELookupKind kind;
  int32_t query_length;
  int32_t word_size;
  int32_t template_length = 0;
  int32_t template_type = 0;
  int32_t window = 0;
  int32_t off_diagonal_range = 0;
  bool masked = false;
  int32_t cutoff = 15;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class NucleotideWordFinder : public ::testing::TestWithParam<Case> {};

TEST_P(NucleotideWordFinder, FindsWhatThePlainRulesFind) {
  const Case& c = GetParam();
  RandomLetters random(false, 11);
  std::vector<Letters> queries = {random.sequence(c.query_length), random.sequence(90)};
  for (Letters& query : queries) {
    for (int32_t i = 0; i < 4; ++i)
      query[random.below(static_cast<int32_t>(query.size()))] = kBaseN;
  }
  WordSearch search(false, queries);
  search.lookup.word_size = c.word_size;
  search.lookup.template_length = c.template_length;
  search.lookup.template_type = c.template_type;
  search.word.window = c.window;
  search.word.off_diagonal_range = c.off_diagonal_range;
  search.cutoff = c.cutoff;
  if (c.masked) search.masked = {{100, 140}, {143, 150}, {160, 190}, {230, 238}};
  SubjectIndexes indexes;
  if (c.kind == eLargeWordNaTable && c.window == 0) {
    while (!indexes.suit(c.query_length, 1)) continue;
    search.subject_indexes = &indexes;
  }
  search.build();
  ASSERT_EQ(search.table()->kind, c.kind);

  int64_t kept = 0;
  for (int32_t round = 0; round < 40; ++round) {
    if (round == 20 && c.kind == eLargeWordNaTable && c.template_length == 0) {
      auto* const table = lookup_table<QuorlQGLookupTable>(search.table());
      fill_late(table);
      count_hits(table, INT32_MAX);
      ASSERT_NE(table->flanks.load(), nullptr);
    }
    search.use_diagonal_hash(round % 2 == 1);
    Letters subject = random.sequence(round < 20 ? round : random.below(300));
    for (int32_t i = random.below(5); i > 0; --i) {
      Letters query = queries[random.below(2)];
      if (random.below(2) == 0) query = reverse_complement(query);
      const int32_t start = random.below(static_cast<int32_t>(query.size()));
      const int32_t length =
          std::min(1 + random.below(300), static_cast<int32_t>(query.size()) - start);
      for (int32_t copies = round % 8 == 5 ? 12 : 1; copies > 0; --copies) {
        Letters piece = random.relative(query, start, length, 10 + random.below(40));
        for (uint8_t& base : piece) base &= 3;
        subject.insert(subject.end(), piece.begin(), piece.end());
      }
      if (random.below(3) == 0) subject.resize(subject.size() + random.below(5), 2);
    }
    if (round % 4 == 1) {  // the end of a query and the start of the next one, as in their row
      const uint8_t* const border = search.query().sequence + search.contexts()[2].query_offset;
      for (const uint8_t* base = border - 20; base != border + 9; ++base) {
        subject.push_back(*base & 3);
      }
    }
    if (round % 10 == 9) subject.insert(subject.end(), 80, queries[0][0]);
    search.threads = round % 3 == 2 ? 3 : 1;
    indexes.shortest_subject = round % 4 < 2 ? 0 : INT32_MAX;  // the others are scanned
    SCOPED_TRACE(round);
    with_each_form([&] { expect_same_as_plain(search, subject); });
    if (HasFatalFailure()) return;
    kept += search.find(subject).stats.good_extensions;
  }
  EXPECT_GT(kept, 5);
}

INSTANTIATE_TEST_SUITE_P(
    All, NucleotideWordFinder,
    ::testing::Values(
        Case{"Words11", eSmallNaTable, 400, 11}, Case{"Words28", eSmallNaTable, 400, 28},
        Case{"Words64", eSmallNaTable, 400, 64}, Case{"Words7", eSmallNaTable, 100, 7},
        Case{"WeakWords7", eSmallNaTable, 100, 7, 0, 0, 0, 0, false, 9},
        Case{"Words4", eSmallNaTable, 60, 4}, Case{"Words9", eSmallNaTable, 300, 9},
        Case{"Words10OfSeven", eSmallNaTable, 300, 10}, Case{"Words10", eSmallNaTable, 800, 10},
        Case{"Words12", eSmallNaTable, 400, 12},
        Case{"Masked", eSmallNaTable, 400, 11, 0, 0, 0, 0, true},
        Case{"TwoHits", eSmallNaTable, 400, 11, 0, 0, 40},
        Case{"TwoHitsNearby", eSmallNaTable, 400, 11, 0, 0, 60, 5},
        Case{"LongQueryWords9", eLargeWordNaTable, 10600, 9},
        Case{"LongQueryWords10", eLargeWordNaTable, 5000, 10},
        Case{"LongQueryWords11", eLargeWordNaTable, 6100, 11},
        Case{"LongQueryWords12", eLargeWordNaTable, 4300, 12},
        Case{"LongQueryWords28", eLargeWordNaTable, 4300, 28},
        Case{"LongQueryMasked", eLargeWordNaTable, 4300, 28, 0, 0, 0, 0, true},
        Case{"Template", eLargeWordNaTable, 300, 11, 18, 0, 50},
        Case{"OptimalTemplate", eLargeWordNaTable, 300, 12, 21, 1},
        Case{"TwoTemplates", eLargeWordNaTable, 300, 11, 16, 2, 50, 3}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace quorl::testing

// The nucleotide word finders against a plain version that follows the rules word by word.
#include <gtest/gtest.h>

#include <map>

#include "legacy_engine/words/indexed_scan.h"
#include "legacy_engine/words/word_tables.h"
#include "tests/legacy_engine/words/search_fixture.h"

namespace quorl::testing {
namespace {

// What a word finder is told to do. index() hands the same values to the real finder that
// PlainFinder works with, so the two have to agree.
struct Rules {
  int32_t word_size = 11;
  int32_t window = 0;  // above 0 two hits are needed
  // Positive here; the search parameters want it negative.
  int32_t xdrop = 20;
  int32_t cutoff = 14;
};

// Goes through the subject byte by byte. Words are those that end before a byte.
class PlainFinder {
 public:
  // Keeps references to its arguments, which have to outlive it.
  PlainFinder(const QuorlSearchBlk& search, const Rules& rules, const Letters& subject)
      : search_(search),
        rules_(rules),
        subject_(subject),
        query_(search.contexts[0].query->buffer),
        length_(static_cast<int32_t>(subject.size())) {}

  // Tries each pair of a subject byte boundary s and a query position q as the end of a word, in
  // rising order of s. The order matters, as the state of a diagonal depends on the hits before.
  Findings run() {
    if (length_ < rules_.word_size) return findings_;
    const bool two_hits = rules_.window > 0;
    // Wherever a word starts, up to 3 of its letters can lie before the first byte boundary. A
    // word of 11 is thus sure to cover (11 - 3) / 4 = 2 whole bytes. With two hits the words start
    // on a boundary, and a length of 17 counts as 4 bytes.
    const int32_t whole_bytes = (rules_.word_size - (two_hits ? 0 : 3)) / 4;
    // With one hit the table takes 2 bytes at most; one_hit compares the others.
    const int32_t table_bytes = two_hits ? whole_bytes : std::min(whole_bytes, 2);
    for (int32_t s = 4 * table_bytes; s <= length_ / 4 * 4; s += 4) {
      for (int32_t q = 4 * table_bytes; q <= static_cast<int32_t>(query_.size()); ++q) {
        if (!is_indexed(q - 4 * table_bytes, 4 * whole_bytes)) continue;
        if (matches(q - 4 * table_bytes, s - 4 * table_bytes, 1) < 4 * table_bytes) continue;
        two_hits ? two_hit(q, s, 4 * table_bytes) : one_hit(q, s, 4 * table_bytes, 4 * whole_bytes);
      }
    }
    return findings_;
  }

 private:
  struct Diagonal {
    // So far back that the first hit on a diagonal is outside the window and can't complete a
    // pair.
    int32_t last_hit = -1000000;
    int32_t level = 0;  // behind the last extension
  };

  bool is_indexed(int32_t start, int32_t length) const {
    const QUORLContext& context = search_.contexts[0];
    // The last letter of the buffer is a sentinel, and no word may reach it.
    const int32_t last = static_cast<int32_t>(query_.size()) - 1 - length;
    if (start > last) return false;
    if (!context.lookup_masked) return true;
    return std::ranges::any_of(context.indexed, [&](const SSeqRange& range) {
      // The letter at the right end of a range belongs to no word, unless the range goes up to the
      // last letter before the sentinel. With 8 letters and a range from 0 to 40 the last word
      // starts at 32 and ends with letter 39.
      const bool at_end = range.right >= static_cast<int32_t>(query_.size()) - 2;
      return start >= range.left && (at_end || start + length <= range.right);
    });
  }

  // How many bases match in a row from here on, or before here.
  int32_t matches(int32_t q, int32_t s, int32_t step) const {
    // Going back, the first letter compared is the one before the position.
    if (step < 0) --q, --s;
    int32_t count = 0;
    for (; q >= 0 && s >= 0 && q < static_cast<int32_t>(query_.size()) && s < length_ &&
           query_[q] == subject_[s];
         q += step, s += step) {
      ++count;
    }
    return count;
  }

  // Both positions are the end of the table word. The letters of the further whole bytes must
  // match too; for a word size of 16 that is 12 exact letters, 8 from the table and 4 more.
  void one_hit(int32_t q, int32_t s, int32_t table_word, int32_t exact) {
    const int32_t more = exact - table_word;
    const int32_t right = matches(q, s, 1) - more;
    if (right < 0) return;
    const int32_t left = matches(q - table_word, s - table_word, -1);
    // The rest of the word has to come from the letters on both sides, at most 3 before and 4
    // behind. A word of 11 needs 11 - 8 = 3 of them, a word of 14 needs 6.
    if (std::min(left, 3) + std::min(right, 4) < rules_.word_size - exact) return;
    Diagonal& diagonal = diagonals_[s - q];
    // The last extension on this diagonal already went past this word.
    if (diagonal.level >= s) return;
    ++findings_.word_hits;
    extend(q, s, &diagonal);
  }

  // Hits closer than a word to the last one overlap it and are dropped without moving it. Hits at
  // the window or beyond start a new pair. With a word of 8 and a window of 40, distances from 8
  // to 39 make a second hit.
  void two_hit(int32_t q, int32_t s, int32_t word) {
    Diagonal& diagonal = diagonals_[s - q];
    const int32_t distance = s - diagonal.last_hit;
    if (distance >= rules_.window) {
      diagonal.last_hit = s;
    } else if (distance >= word) {
      ++findings_.word_hits;
      const size_t saved = findings_.hsps.size();
      // The first byte of the word must not end before the place the last extension reached;
      // otherwise the hit counts but is not extended.
      if (s - word + 4 >= diagonal.level) extend(q, s, &diagonal);
      // After a saved pair the diagonal starts afresh with two new hits. Otherwise this hit can be
      // the first of the next pair.
      diagonal.last_hit = findings_.hsps.size() == saved ? s : -1000000;
    }
  }

  // Extends to the left of the word's end and then to the right. The sum is the distance from the
  // best score so far: above 0 it is added to the score and starts again, below -xdrop the
  // direction is given up.
  void extend(int32_t q, int32_t s, Diagonal* diagonal) {
    ++findings_.extensions;
    int32_t score = 0, left = 0, right = 0;
    for (int32_t i = 1, sum = 0; i <= std::min(q, s) && sum >= -rules_.xdrop; ++i) {
      sum += search_.score_block->matrix[query_[q - i]][subject_[s - i]];
      if (sum > 0) score += sum, sum = 0, left = i;
    }
    const int32_t room = std::min(static_cast<int32_t>(query_.size()) - q, length_ - s);
    for (int32_t i = 0, sum = 0; i < room && sum >= -rules_.xdrop; ++i) {
      sum += search_.score_block->matrix[query_[q + i]][subject_[s + i]];
      if (sum > 0) score += sum, sum = 0, right = i + 1;
    }
    // Also set for pairs below the cutoff, so that the same stretch isn't extended again.
    diagonal->level = s + right;
    if (score < rules_.cutoff) return;
    ++findings_.good_extensions;
    // The last two values are a place 5 letters before the end of the word, or 1 letter if one of
    // the sequences has fewer than 5 before it.
    const int32_t back = std::min(q, s) < 5 ? 1 : 5;
    findings_.hsps.push_back({score, q - left, s - left, left + right, 0, q - back, s - back});
  }

  const QuorlSearchBlk& search_;
  const Rules& rules_;
  const Letters& subject_;
  const Letters& query_;
  int32_t length_;
  // Keyed by s - q; a diagonal comes into being with its defaults at its first hit.
  std::map<int32_t, Diagonal> diagonals_;
  Findings findings_;
};

// Both strands between sentinels.
Letters both_strands(const Letters& query) {
  Letters row = query;
  row.push_back(kNuclSentinel);
  const Letters other = reverse_complement(query);
  row.insert(row.end(), other.begin(), other.end());
  row.push_back(kNuclSentinel);
  return row;
}

// Builds the word table for the query. Ranges of a masked query must be set before, as they decide
// which words go in.
void index(QuorlSearchBlk* search, const Rules& rules) {
  QUORL_ParameterBlk& parameters = search->parameters;
  parameters.window_size = rules.window;
  parameters.dropoff_second = -rules.xdrop;
  // Pairs are kept from the second limit on. This one is 5 higher, so a finder that used it would
  // lose pairs that the plain rules keep.
  parameters.cutoff_s2_max = rules.cutoff + 5;
  parameters.cutoff_s2_second_limit = rules.cutoff;
  parameters.gapped = true;
  search->second_pass_finder = QUORL_WordFinderNew(256, rules.word_size, 4, rules.window == 0);
  search->current_finder = search->second_pass_finder.get();
  EXPECT_EQ(QuorlNtFindWords(search, 0, search->contexts[0].query->length, 0), 0);
  EXPECT_TRUE(lookup_position_aux_destruct(search->current_finder->lookup.get()));
}

// Compares the scan of the packed subject with the plain rules, and for single hits also the
// search through an index of the subject, in each of its forms.
void expect_same_as_plain(QuorlSearchBlk* search, const Rules& rules, const Letters& subject) {
  const Letters packed = WordSearch::pack(subject);
  const auto length = static_cast<int32_t>(subject.size());
  const Findings plain = PlainFinder(*search, rules, subject).run();
  expect_same(find_words(search, packed, length, rules.window > 0), plain);

  const auto& table = std::get<ByteWordTable>(search->second_pass_finder->lookup->words);
  if (rules.window > 0 || !has_indexed_words(table) || length < rules.word_size) return;
  const SubjectIndex index({packed.data(), length}, kIndexedWords);
  const FlankScores scores(1, -3, rules.xdrop);
  const IndexedSubject indexed = {{{0, &index}}, &scores};
  search->indexed_subject = &indexed;
  with_each_form([&] { expect_same(find_words(search, packed, length, false), plain); });
  // The index and the scores end with this function, and the search is used again for the next
  // subject.
  search->indexed_subject = nullptr;
}

struct Case {
  const char* name;
  int32_t length;
  Rules rules;
};
// Lets GoogleTest show the name of a case in its messages and not its bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class LegacyNucleotideFinder : public ::testing::TestWithParam<Case> {};

TEST_P(LegacyNucleotideFinder, FindsWhatThePlainRulesFind) {
  const auto& [name, length, rules] = GetParam();
  RandomLetters random(false, 21);
  Letters query = random.sequence(length);
  for (int32_t i = 0; i < length / 100; ++i) query[random.below(length)] = kBaseN;
  const auto search = make_search(kLegacyQuorln, {both_strands(query)});
  // An odd length stands for a masked query. For 401 letters the ranges are 0 to 40, 60 to 391 and
  // 421 to 802; the last one lies in the second strand and reaches its final letter, so the rule
  // for the end of the query is tried too.
  if (length % 2 != 0) {
    search->contexts[0].lookup_masked = true;
    search->contexts[0].indexed = {{0, 40}, {60, length - 10}, {length + 20, 2 * length}};
  }
  index(search.get(), rules);
  const Letters other = reverse_complement(query);
  for (int32_t round = 0; round < 100; ++round) {
    // Early rounds begin with fewer than 30 letters, so that subjects shorter than a word occur as
    // well.
    Letters subject = random.sequence(random.below(round < 30 ? 30 : 600));
    for (int32_t i = random.below(5); i > 0; --i) {
      const int32_t start = random.below(length);
      const int32_t end = start + 1 + random.below(length - start);
      // Pieces come from both strands in turn.
      Letters piece =
          random.relative(i % 2 == 0 ? query : other, start, end - start, 4 + random.below(40));
      // A packed base has two bits. An N taken over from the query must become a plain base here,
      // or the packed and the unpacked subject would differ.
      for (uint8_t& base : piece) base &= 3;
      subject.insert(subject.end(), piece.begin(), piece.end());
    }
    SCOPED_TRACE(round);
    expect_same_as_plain(search.get(), rules, subject);
    // A fatal failure in a helper only leaves that helper, so the loop has to stop by itself.
    if (HasFatalFailure()) return;
  }
}

// With single hits, sizes 7 and 9 have one whole byte, 11 to 14 have two, and 16 and 28 have three
// and six, more than the table takes. With two hits, 7, 11, 13 and 17 give one to four bytes.
INSTANTIATE_TEST_SUITE_P(
    All, LegacyNucleotideFinder,
    ::testing::Values(
        Case{"Usual", 400, {}}, Case{"Masked", 401, {}}, Case{"WordsOf7", 300, {.word_size = 7}},
        Case{"WordsOf9", 300, {.word_size = 9, .cutoff = 9}},
        Case{"WordsOf12", 400, {.word_size = 12}}, Case{"WordsOf13", 400, {.word_size = 13}},
        Case{"WordsOf14", 401, {.word_size = 14}}, Case{"WordsOf16", 400, {.word_size = 16}},
        Case{"WordsOf28", 600, {.word_size = 28}},
        Case{"SmallDrop", 400, {.xdrop = 3, .cutoff = 12}}, Case{"TwoHits", 400, {.window = 40}},
        Case{"TwoHitsMasked", 401, {.window = 40, .xdrop = 5}},
        Case{"TwoHitsOf7", 300, {.word_size = 7, .window = 30}},
        Case{"TwoHitsOf13", 400, {.word_size = 13, .window = 40}},
        Case{"TwoHitsOf17", 400, {.word_size = 17, .window = 60}}),
    [](const auto& info) { return std::string(info.param.name); });

// Each of their words stands in many places of the subject.
TEST(LegacyNucleotideFinderOfRepeats, FindsWhatThePlainRulesFind) {
  RandomLetters random(false, 23);
  // A unit of 1 or 4 makes all bytes within the repeat the same, a unit of 3 makes them come back
  // after three bytes, and 50 after 25.
  for (const int32_t unit_length : {1, 3, 4, 50}) {
    const Letters unit = random.sequence(unit_length);
    Letters query = random.sequence(30), subject = random.sequence(50);
    for (int32_t i = 0; i < 60; ++i) query.push_back(unit[i % unit_length]);
    for (int32_t i = 0; i < 1001; ++i) subject.push_back(unit[i % unit_length]);
    const auto search = make_search(kLegacyQuorln, {both_strands(query)});
    index(search.get(), {});
    SCOPED_TRACE(unit_length);
    expect_same_as_plain(search.get(), {}, subject);
  }
}

TEST(LegacyNucleotideFinderOfLongSubjects, FindsTheSameWithManyThreads) {
  RandomLetters random(false, 22);
  const Letters query = random.sequence(2000);
  const Letters subject = random.sequence(3000000);
  for (const int32_t word_size : {11, 20}) {
    const auto search = make_search(kLegacyQuorln, {both_strands(query)});
    index(search.get(), {.word_size = word_size});
    Letters related = subject;
    // Puts 150 relatives of the query into the subject, one every 20000 letters, so that there are
    // pairs all along it.
    for (int32_t place = 0; place + 2000 < 3000000; place += 20000) {
      std::ranges::copy(random.relative(query, 0, 2000, 20), related.begin() + place);
    }
    const Letters packed = WordSearch::pack(related);
    const Findings alone = find_words(search.get(), packed, 3000000, false);
    EXPECT_GT(alone.hsps.size(), 100U);
    // The same search block is used again with only the number of threads changed; the findings
    // must be the same as before.
    search->subject_threads = 4;
    expect_same(find_words(search.get(), packed, 3000000, false), alone);
  }
}

// The query stands in the subject 3 letters further on. All of its 20 letters match, which scores
// 20 from the start, the middle or the end: not below a cutoff of 20, but below 21.
TEST(LegacyUngappedExtension, TellsWhetherAPairIsBelowTheCutoff) {
  const Letters query = encode_letters("ACGTTGCAACGGTACCATGA", false);
  const auto search = make_search(kLegacyQuorln, {both_strands(query)});
  search->parameters.dropoff = -20;
  const Letters packed = WordSearch::pack(encode_letters("TTTACGTTGCAACGGTACCATGATT", false));
  search->subject.sequence = packed.data();
  search->subject.length = 25;
  for (const int32_t q : {0, 9, 20}) {
    EXPECT_FALSE(QuorlNtWordUngappedExtend(search.get(), q, q + 3, 20));
    EXPECT_TRUE(QuorlNtWordUngappedExtend(search.get(), q, q + 3, 21));
  }
}

// With two hits the whole word goes into the table: 19 letters are 4 bytes, while 20 would be 5,
// and then the finder has no table. With single hits even 64 letters will do, as the table holds
// only a part of the word.
TEST(LegacyNucleotideTable, RefusesWordsThatAreTooLong) {
  EXPECT_EQ(QUORL_WordFinderNew(256, 20, 4, false)->lookup, nullptr);
  EXPECT_NE(QUORL_WordFinderNew(256, 19, 4, false)->lookup, nullptr);
  EXPECT_NE(QUORL_WordFinderNew(256, 64, 4, true)->lookup, nullptr);
}

}  // namespace
}  // namespace quorl::testing

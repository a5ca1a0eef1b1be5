// What the protein tables hold, and that a scan may stop anywhere.
#include <gtest/gtest.h>

#include "search_core/lookup/compressed_words.h"
#include "search_core/lookup/protein_words.h"
#include "search_core/stats/compressed_alphabet.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

using Hits = std::vector<std::pair<int32_t, int32_t>>;  // subject offset, query offset

// The block points to the letters and does not own them, so they must outlive it and must not be
// resized while it is in use.
QuorlSequenceBlk subject_block(Letters* subject) {
  QuorlSequenceBlk block = {};
  block.sequence = subject->data();
  block.length = static_cast<int32_t>(subject->size());
  return block;
}

// All hits in the order of the scan, with an output buffer that holds `room` hits more than it
// must.
Hits scan(const WordSearch& search, ProteinScanRoutine routine, QuorlSequenceBlk block,
          int32_t room) {
  // Taking the margin away from the usual size leaves the longest chain. A scan also needs
  // kOffsetsCopied beyond that, so a `room` of 0 is the tightest buffer that is allowed.
  std::vector<QuorlWordHit> pairs(GetOffsetArraySize(search.table()) - HIT_BUFFER_MARGIN +
                                  kOffsetsCopied + room);
  Hits hits;
  // The last offset at which a word fits. For a subject shorter than a word it is negative, and
  // the scan returns no hits.
  const int32_t end = block.length - search.lookup.word_size;
  for (int32_t offset = 0; offset <= end;) {
    // The routine moves `offset` on by itself, to where the next call must begin. The loop ends
    // when that lies beyond the last word.
    const int32_t count =
        routine(search.table(), &block, &offset, pairs.data(), static_cast<int32_t>(pairs.size()));
    for (int32_t i = 0; i < count; ++i) {
      hits.push_back({pairs[i].subject_offset, pairs[i].query_offset});
    }
  }
  return hits;
}

Hits sorted(Hits hits) {
  std::sort(hits.begin(), hits.end());
  return hits;
}

TEST(ProteinWords, ScansFindTheSameWhereverTheyStop) {
  RandomLetters random(true, 3);
  for (const int32_t word_size : {2, 3, 4}) {
    WordSearch search(true, {random.sequence(200)});
    search.lookup.word_size = word_size;
    search.lookup.threshold = 4 * word_size;
    search.build();
    const ProteinScanRoutine routine =
        lookup_table<QuorlAaLookupTable>(search.table())->scan_routine;
    Letters subject = random.sequence(700);
    // The buffer with the full margin gives the list to compare with; the smaller ones make the
    // routine stop at other places and must not lose, repeat or reorder a hit.
    const Hits all = scan(search, routine, subject_block(&subject), HIT_BUFFER_MARGIN);
    EXPECT_GT(all.size(), 15u);
    for (const int32_t room : {0, 7, 50}) {
      EXPECT_EQ(scan(search, routine, subject_block(&subject), room), all) << word_size;
    }
  }
}

TEST(ProteinWords, HitsOfAWordKeepTheOrderOfTheQuery) {
  const Letters word = encode_letters("WWW", true);
  Letters query(60, encode_letters("G", true)[0]);
  // The copies do not touch each other, so the word WWW stands at exactly these four offsets among
  // the G.
  for (const int32_t offset : {5, 9, 20, 40}) std::copy(word.begin(), word.end(), &query[offset]);
  WordSearch search(true, {query});
  search.lookup.threshold = 30;
  search.build();
  const auto& table = *lookup_table<QuorlAaLookupTable>(search.table());
  Letters subject = encode_letters("AAAAAWWW", true);
  // The first five subject words contain an A and find nothing; the word at 5 finds all four
  // copies. The hits are not sorted here, so this also checks that the scan gives the query
  // offsets in rising order.
  EXPECT_EQ(scan(search, table.scan_routine, subject_block(&subject), 0),
            (Hits{{5, 5}, {5, 9}, {5, 20}, {5, 40}}));
  EXPECT_EQ(GetOffsetArraySize(search.table()), table.longest_chain + HIT_BUFFER_MARGIN);
}

TEST(ProteinWords, LongQueriesHaveWideCells) {
  RandomLetters random(true, 4);
  // The two lengths stand on the two sides of the limit: a query of 65533 letters still has narrow
  // cells, and one letter more makes them wide.
  for (const int32_t length : {65533, 65534}) {
    WordSearch search(true, {random.sequence(length)});
    search.lookup.threshold = 0;
    search.build();
    const auto& table = *lookup_table<QuorlAaLookupTable>(search.table());
    EXPECT_EQ(table.cell_width, length == 65533 ? eNarrowCells : eWideCells);
    // Every word of the end finds itself.
    Letters subject(search.query().sequence + length - 8, search.query().sequence + length);
    const Hits hits = scan(search, table.scan_routine, subject_block(&subject), 0);
    // Eight letters hold six words of three. The word at s must be found at length - 8 + s, where
    // the offsets are at their largest and cells that are too narrow would show.
    for (int32_t s = 0; s <= 5; ++s) {
      EXPECT_TRUE(std::find(hits.begin(), hits.end(), std::pair(s, length - 8 + s)) != hits.end());
    }
  }
}

TEST(ProteinWords, SubjectRangesAreLeftOut) {
  Letters subject = encode_letters("WCWCWCWCWCWCWCWCWCWCWCWCWCWC", true);
  WordSearch search(true, {subject});
  search.lookup.threshold = 0;
  search.build();
  SSeqRange ranges[] = {{7, 12}, {16, 18}};  // the stretch between them is too short
  QuorlSequenceBlk block = subject_block(&subject);
  block.ranges = ranges;
  block.range_count = 2;
  const ProteinScanRoutine routine = lookup_table<QuorlAaLookupTable>(search.table())->scan_routine;
  std::vector<int32_t> places;
  for (const auto& [s, q] : scan(search, routine, block, 0)) {
    // The query repeats two letters, so a subject word has many hits. They come together, and
    // comparing with the last place is enough to keep each place once.
    if (places.empty() || places.back() != s) places.push_back(s);
  }
  // The word at 4 ends at 6, just before the first range. Place 18, the right end of the second
  // range, is open again, and 25 = 28 - 3 is the last place for a word. Nothing comes from between
  // the ranges.
  EXPECT_EQ(places, (std::vector<int32_t>{0, 1, 2, 3, 4, 18, 19, 20, 21, 22, 23, 24, 25}));
}

// Compressed words against a comparison of every subject word with every query word.
TEST(CompressedWords, HoldTheNeighboursOfEachQueryWord) {
  RandomLetters random(true, 5);
  for (const int32_t word_size : {6, 7}) {
    WordSearch search(true, {random.sequence(120)});
    search.lookup.table_kind = eCompressedProteinTable;
    search.lookup.word_size = word_size;
    search.lookup.threshold = 14;
    search.build();
    const auto& table = *lookup_table<QuorlCompressedAaLookupTable>(search.table());
    // The alphabet has 15 groups for words of 6 and 10 for words of 7. Its matrix is scaled by
    // 100, so the threshold of 14 appears below as 1400.
    const std::optional<SCompressedAlphabet> alphabet =
        SCompressedAlphabetNew("BLOSUM62", word_size == 6 ? 15 : 10, 100);
    Letters subject = random.sequence(300);
    // Random words seldom come near a query word of this size, so a changed copy of a large part
    // of the query is added to the subject.
    const Letters piece = random.relative(
        Letters(search.query().sequence, search.query().sequence + 120), 10, 100, 8);
    subject.insert(subject.end(), piece.begin(), piece.end());

    Hits expected;
    for (int32_t s = 0; s + word_size <= static_cast<int32_t>(subject.size()); ++s) {
      for (int32_t q = 0; q + word_size <= 120; ++q) {
        int32_t score = 0, self_score = 0;
        bool usable = true, same = true;
        for (int32_t i = 0; i < word_size; ++i) {
          const uint8_t a = search.query().sequence[q + i];
          const int32_t group = alphabet->compress_table[subject[s + i]];
          const int32_t own_group = alphabet->compress_table[a];
          // A letter that belongs to no group has a number beyond the last one. Such a word is not
          // indexed, and the loop must end before the number is used in the matrix.
          usable = usable && group < alphabet->compressed_alphabet_size &&
                   own_group < alphabet->compressed_alphabet_size;
          if (!usable) break;
          score += alphabet->matrix[a][group];
          self_score += alphabet->matrix[a][own_group];
          same = same && group == own_group;
        }
        // A subject word is expected if it reaches the threshold, or if its groups are those of
        // the query word although that word does not reach the threshold even against itself. Weak
        // query words are therefore still found by exact matches.
        if (usable && (score >= 1400 || (same && self_score < 1400))) expected.push_back({s, q});
      }
    }
    EXPECT_GT(expected.size(), 20u);
    // The expected pairs are made in rising subject and query order, and the scan is compared as
    // it comes, so its order is checked too.
    EXPECT_EQ(scan(search, table.scan_routine, subject_block(&subject), 0), sorted(expected));
  }
}

TEST(LookupTable, HelpersAtTheirEdges) {
  EXPECT_EQ(iexp(0, 0), 1);
  EXPECT_EQ(iexp(0, 3), 0);
  EXPECT_EQ(iexp(10, 6), 1000000);
  EXPECT_EQ(iexp(15, 6), 11390625);
  EXPECT_EQ(ilog2(0), 0);
  EXPECT_EQ(ilog2(1), 0);
  EXPECT_EQ(ilog2(2097152), 21);
  uint8_t sequence[8];
  debruijn(3, 2, sequence, nullptr);
  // As a ring, the 2 * 2 * 2 = 8 numbers hold each word of three bits once; the last words run
  // over the end to the beginning. Without an alphabet the numbers themselves are written.
  EXPECT_EQ(std::vector<uint8_t>(sequence, sequence + 8),
            (std::vector<uint8_t>{0, 0, 0, 1, 0, 1, 1, 1}));
  uint8_t letters[10];
  debruijn(2, 3, letters, reinterpret_cast<const uint8_t*>("xyz"));
  // Three letters in words of two give 3 * 3 = 9 letters. Each pair occurs once, and the pair zx
  // is made by the last letter and the first.
  EXPECT_EQ(std::string(letters, letters + 9), "xxyxzyyzz");
}

}  // namespace
}  // namespace quorl::testing

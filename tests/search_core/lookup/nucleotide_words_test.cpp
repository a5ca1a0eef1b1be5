// Which nucleotide table is chosen, what it holds, and that a scan may stop anywhere.
#include <gtest/gtest.h>

#include "search_core/lookup/large_words.h"
#include "search_core/lookup/nucleotide_scan.h"
#include "tests/search_core/word_search.h"

namespace quorl::testing {
namespace {

TEST(NucleotideWords, TableFollowsWordSizeAndQuery) {
  struct Case {
    int32_t word_size, entries, last_offset, width;
    ELookupKind kind;
  };
  // Neighbouring cases stand on the two sides of a limit. With words of 4, 32766 entries still get
  // the small table and 32767 the standard one; with words of 11 and 11999 entries, a last offset
  // of 40000 instead of 12000 makes the same change. Where the kind stays the same, it is the
  // width that moves, as from 6 to 7 between 249 and 250 entries.
  for (const Case& c : std::initializer_list<Case>{{4, 32766, 100, 4, eSmallNaTable},
                                                   {4, 32767, 100, 4, eStandardNaTable},
                                                   {7, 249, 100, 6, eSmallNaTable},
                                                   {7, 250, 100, 7, eSmallNaTable},
                                                   {8, 8499, 32767, 7, eSmallNaTable},
                                                   {8, 8500, 32768, 8, eStandardNaTable},
                                                   {9, 21000, 100, 9, eLargeWordNaTable},
                                                   {10, 17999, 100, 9, eLargeWordNaTable},
                                                   {11, 11999, 12000, 8, eSmallNaTable},
                                                   {11, 11999, 40000, 8, eStandardNaTable},
                                                   {11, 12000, 12000, 10, eLargeWordNaTable},
                                                   {11, 180000, 12000, 11, eLargeWordNaTable},
                                                   {12, 900000, 12000, 12, eLargeWordNaTable},
                                                   {28, 8499, 8499, 8, eSmallNaTable},
                                                   {28, 8500, 8500, 11, eLargeWordNaTable},
                                                   {28, 300000, 8500, 12, eLargeWordNaTable}}) {
    LookupTableOptions options = {};
    options.word_size = c.word_size;
    int32_t width;
    EXPECT_EQ(QuorlChooseNaLookupTable(&options, c.entries, c.last_offset, &width), c.kind);
    EXPECT_EQ(width, c.width) << c.word_size << " " << c.entries;
  }
}

TEST(NucleotideWords, QueriesWithManyRepeatsGetTheStandardTable) {
  // Each word recurs, which takes more list entries than 15 bits can count.
  Letters query = RandomLetters(false, 1).sequence(8000);
  query.insert(query.end(), query.begin(), query.begin() + 8000);
  WordSearch search(false, {query});
  search.lookup.word_size = 8;
  search.build();
  EXPECT_EQ(search.table()->kind, eStandardNaTable);
  // These 40 bases stand in the query at 100 and, since the second half repeats the first 8000,
  // again at 8100. Both must be found, the earlier one first.
  const WordOutcome found = search.find(Letters(query.begin() + 100, query.begin() + 140));
  ASSERT_GE(found.hits.size(), 2u);
  EXPECT_EQ(found.hits[0].ungapped->query_start, 100);
  EXPECT_EQ(found.hits[1].ungapped->query_start, 8100);
}

TEST(NucleotideWords, MaskedRangesAreTheGapsThatMatter) {
  RandomLetters random(false, 1);
  WordSearch search(false, {random.sequence(300)});
  // Both ends of a range belong to it, so {100, 102} covers three bases and {201, 299} runs to the
  // last base of the plus strand.
  search.masked = {{0, 9}, {100, 102}, {201, 299}};
  search.build();
  const std::vector<SSeqRange>& masked = nucleotide_table(search.table()).masked_locations;
  ASSERT_EQ(masked.size(), 2u);  // a gap of three bases counts for nothing
  EXPECT_EQ(masked[0].left, 0);
  EXPECT_EQ(masked[0].right, 9);
  EXPECT_EQ(masked[1].left, 201);
  EXPECT_EQ(masked[1].right, 300);  // with the sentinel between the strands
}

TEST(NucleotideWords, WhollyMaskedQueriesFindNothing) {
  RandomLetters random(false, 1);
  // The query is its own subject below, so without the mask its words would be hit along its whole
  // length.
  const Letters query = random.sequence(300);
  for (const int32_t template_length : {0, 18}) {
    WordSearch search(false, {query});
    // The plus strand takes places 0 to 299 and the minus strand 301 to 600; place 300 between
    // them is the sentinel.
    search.masked = {{0, 299}, {301, 600}};
    search.lookup.template_length = template_length;
    search.build();
    EXPECT_EQ(search.find(query).stats.lookup_hits, 0);
  }
}

TEST(NucleotideWords, LargeWordsFindTheLastOffsetFirst) {
  Letters query = RandomLetters(false, 2).sequence(6100);
  const Letters word(query.begin() + 3, query.begin() + 13);
  // The ten bases from place 3 now stand at 50 and 900 as well, so one table word has three query
  // offsets.
  for (const int32_t place : {50, 900}) std::copy(word.begin(), word.end(), query.begin() + place);
  WordSearch search(false, {query});
  search.build();
  ASSERT_EQ(search.table()->kind, eLargeWordNaTable);
  const Letters packed = WordSearch::pack(word);
  std::vector<QuorlWordHit> pairs(GetOffsetArraySize(search.table()));
  int32_t end = 0;
  // The scan begins at offset 0 and `end` also allows no later one, so just the single word of the
  // ten packed bases is looked up.
  const int32_t count = nucleotide_table(search.table())
                            .scan_routine(search.table(), {packed.data(), 10}, 0, pairs.data(),
                                          static_cast<int32_t>(pairs.size()), &end);
  std::vector<int32_t> offsets;
  for (int32_t i = 0; i < count; ++i) offsets.push_back(pairs[i].query_offset);
  EXPECT_EQ(offsets, (std::vector<int32_t>{900, 50, 3}));
}

TEST(NucleotideWords, TemplatesPackTheComparedBases) {
  uint64_t window = 0;
  // Base i has the code i & 3 and the first base ends up in the highest bits. The 18 bases take 36
  // bits, which is why the window is 64 bits wide.
  for (int32_t i = 0; i < 18; ++i) window = window << 2 | (i & 3);
  uint32_t expected = 0;
  // These are the eleven places that the template compares. Their codes are joined in the same
  // order, without the bases between them: places 0, 2 and 3 give 0, 2 and 3, which makes 11 after
  // three steps.
  for (const uint32_t i : {0, 2, 3, 5, 6, 9, 11, 12, 14, 15, 17})
    expected = expected << 2 | (i & 3);
  EXPECT_EQ(template_word<kWordTemplates[5].care>(window), expected);
  EXPECT_EQ(s_GetDiscTemplateType(11, 18, 0), 5);
  EXPECT_EQ(s_GetDiscTemplateType(12, 21, 2), 11);
  EXPECT_EQ(s_GetDiscTemplateType(12, 21, 1), 12);
  // There is no template for this word size and length, and the answer for that is 0.
  EXPECT_EQ(s_GetDiscTemplateType(12, 20, 1), 0);
  // Each compared base has one bit in `care`, so the number of set bits must be the word size.
  for (const WordTemplate& t : kWordTemplates) EXPECT_EQ(std::popcount(t.care), t.word_size);
}

TEST(NucleotideWords, ScansFindTheSameWhereverTheyStop) {
  struct Case {
    int32_t query_length, word_size, template_length;
  };
  for (const Case& c : {Case{400, 11, 0}, Case{400, 8, 0}, Case{3000, 7, 0}, Case{7000, 11, 0},
                        Case{5000, 12, 0}, Case{400, 11, 16}}) {
    RandomLetters random(false, 6);
    const Letters query = random.sequence(c.query_length);
    WordSearch search(false, {query});
    search.lookup.word_size = c.word_size;
    search.lookup.template_length = c.template_length;
    search.lookup.template_type = 2;
    search.build();
    const Letters subject = random.sequence(4000);
    Letters packed = WordSearch::pack(subject);
    const PackedBases bases = {packed.data(), 4000};
    const NucleotideTable& table = nucleotide_table(search.table());
    // The last offset at which a whole table word, or a whole template, still fits into the 4000
    // bases: with a template of 16 it is 3984.
    const int32_t last =
        4000 - (c.template_length > 0 ? c.template_length : table.table_word_length);
    const auto scan = [&](int32_t room) {
      // The longest chain is the least that the buffer must hold, as the hits of one word are
      // written together. With no room beyond that, the scan has to stop and be taken up again
      // more often.
      std::vector<QuorlWordHit> pairs(table.longest_chain + room);
      std::vector<std::pair<int32_t, int32_t>> hits;
      for (int32_t offset = 0; offset <= last;) {
        // `end` goes in as the last offset to look at and comes back as the offset where the next
        // call must go on. After the final stretch it has to lie beyond `last`, or the loop would
        // not end.
        int32_t end = last;
        const int32_t count = table.scan_routine(search.table(), bases, offset, pairs.data(),
                                                 static_cast<int32_t>(pairs.size()), &end);
        for (int32_t i = 0; i < count; ++i) {
          hits.push_back({pairs[i].subject_offset, pairs[i].query_offset});
        }
        offset = end;
      }
      return hits;
    };
    const auto all = scan(HIT_BUFFER_MARGIN);
    // Equal lists would prove little if they were almost empty.
    EXPECT_GT(all.size(), 2u);
    EXPECT_EQ(scan(0), all);
    EXPECT_EQ(scan(5), all);
  }
}

}  // namespace
}  // namespace quorl::testing

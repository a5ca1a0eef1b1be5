/*
 * Compiles short pattern strings and checks which stretches of a sequence the result finds. A test
 * first calls the fixture's compile, which returns 0 or -1, and then reads the compiled form
 * through blk or scans with find or FindPatternHits, so a later compile in the same test changes
 * what these use. Hits are pairs of first and last index, both inclusive. Fixed texts pin down
 * single rules, while random ones are compared with a recursive matcher or with the same bases
 * unpacked.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>

#include "search_core/engine/locations.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "tests/search_core/pattern/pattern_fixture.h"

namespace quorl {
namespace {

using testing::PatternTest;
using Hits = std::vector<std::pair<int32_t, int32_t>>;

TEST_F(PatternTest, PatternsCompileToPositionsAndProbability) {
  ASSERT_EQ(compile("a-[ST]-x(2)-{P}"), 0);
  EXPECT_EQ(blk->kind, kPatternOneWord);
  EXPECT_EQ(blk->positions.size(), 5u);
  EXPECT_EQ(blk->min_match_length, 5);
  // The chances of the fixed positions multiply and a wildcard counts as 1: A, then S or T, then
  // anything but P, about 0.0095 in all.
  EXPECT_NEAR(blk->probability, 0.078 * (0.071 + 0.058) * (1 - 0.052), 0.0005);
  EXPECT_EQ(find("AASGGGTAAPP"), (Hits{{1, 5}}));

  // One, none and two more wildcards, in this order.
  ASSERT_EQ(compile("Cx(2,4)H"), 0);
  EXPECT_EQ(blk->positions.size(), 15u);
  // Each variant marks its last position with a bit. The variants take 5, 4 and 6 positions, so
  // they end at 4, 8 and 14.
  EXPECT_EQ(blk->one_word->final_mask, 1u << 4 | 1u << 8 | 1u << 14);
  EXPECT_EQ(blk->min_match_length, 4);
  // The C at 15 is missing from the hits because five letters stand before its H, one more than
  // the range allows.
  EXPECT_EQ(find("CGGHCGGGHCGGGGHCGGGGGH"), (Hits{{0, 3}, {4, 8}, {9, 14}}));

  ASSERT_EQ(compile("AGx(1,3)"), 0);
  // A range at the end counts at its smallest: AG and two letters would also fit 0 to 3, but the
  // expected hits end one letter after each AG.
  EXPECT_EQ(find("AGAGG"), (Hits{{0, 2}, {2, 4}}));
}

TEST_F(PatternTest, BadPatternsAreRefused) {
  const std::string longest(330, 'A');
  // 4294967297 is 2^32 + 1, which would shrink to a plausible 1 if it were cut to 32 bits.
  for (const char* pattern : {"[1]", "A[ST", "A{P", "Ax(3", "A(400)", "A(4294967297)",
                              "x(400,500)A", "", " - ", longest.c_str()}) {
    EXPECT_EQ(compile(pattern), -1) << pattern;
    EXPECT_FALSE(message.empty()) << pattern;
  }
  EXPECT_EQ(compile(longest.c_str()), -1);
  EXPECT_EQ(message, "Pattern is too long (330 but only 330 supported)");
}

// An element of a pattern as a person reads it.
struct Element {
  // The letters allowed here, so {A} in a text made of A, C, D and E is written CDE.
  std::string letters;
  int fewest = 1;
  int most = 1;
};

// True if the elements from `from` on use up the whole text. Each element takes letters one by one
// and, once it has its fewest, lets the rest try what remains. For A, x(0,3), C on AEC, the
// wildcard fails with no letter, because C meets E, and succeeds with one.
bool matches(const std::vector<Element>& elements, std::string_view text, size_t from = 0) {
  if (from == elements.size()) return text.empty();
  const Element& element = elements[from];
  for (int taken = 0;; ++taken) {
    if (taken >= element.fewest && matches(elements, text.substr(taken), from + 1)) return true;
    // The end of the text has to be tested before text[taken] is read.
    if (taken == element.most || static_cast<size_t>(taken) == text.size() ||
        element.letters.find(text[taken]) == std::string::npos) {
      return false;
    }
  }
}

TEST_F(PatternTest, AllFormsFindWhatAPlainSearchFinds) {
  const std::string any = "ACDE";
  struct Case {
    const char* pattern;
    int32_t kind;
    std::vector<Element> elements;
  };
  const Case cases[] = {
      {"A", kPatternOneWord, {{"A"}}},
      {"[AC]-x-D", kPatternOneWord, {{"AC"}, {any}, {"D"}}},
      {"A-x(0,3)-C-x(1,2)-D", kPatternMultiWord, {{"A"}, {any, 0, 3}, {"C"}, {any, 1, 2}, {"D"}}},
      {"[ACD](8)-x(3,9)-{A}(3)", kPatternMultiWord, {{"ACD", 8, 8}, {any, 3, 9}, {"CDE", 3, 3}}},
      {"A-C-x(0,30)-[AD]-D-x(0,25)-C-C-x(0,9)-E",
       kPatternVeryLong,
       {{"A"}, {"C"}, {any, 0, 30}, {"AD"}, {"D"}, {any, 0, 25}, {"C"}, {"C"}, {any, 0, 9}, {"E"}}},
  };
  for (const Case& c : cases) {
    ASSERT_EQ(compile(c.pattern), 0);
    EXPECT_EQ(blk->kind, c.kind) << c.pattern;
    size_t found = 0;
    for (int round = 0; round < 20; ++round) {
      std::string text;
      for (int i = 0; i < 100; ++i) text += any[static_cast<size_t>(random(0, 3))];
      const auto occurs = [&](size_t start, size_t end) {
        return matches(c.elements, std::string_view(text).substr(start, end - start + 1));
      };
      // Compared by end, since one end can belong to several starts and a scan need not name each
      // of them.
      std::vector<bool> ends(text.size());
      for (const auto& [start, end] : find(text)) {
        ++found;
        ends[static_cast<size_t>(end)] = true;
        ASSERT_TRUE(occurs(static_cast<size_t>(start), static_cast<size_t>(end)));
      }
      // In the very long form every hit has to be real, but an end that is not reported does not
      // fail the test.
      if (c.kind == kPatternVeryLong) continue;
      for (size_t end = 0; end < text.size(); ++end) {
        bool expected = false;
        for (size_t start = 0; start <= end; ++start) expected = expected || occurs(start, end);
        ASSERT_EQ(ends[end], expected) << c.pattern << " in " << text;
      }
    }
    EXPECT_GT(found, 0u) << c.pattern;
  }
}

TEST_F(PatternTest, NucleotidePatternsReadPackedBases) {
  ASSERT_EQ(compile("GAR(1)N-T", true), 0);
  // GAGCT, GACCT and GAAAT, with A, C, G, T as 0 to 3. The middle one has C where R takes A or G,
  // so only the outer two match.
  const testing::Letters bases{2, 0, 2, 1, 3, 2, 0, 1, 1, 3, 2, 0, 0, 0, 3};
  testing::Letters packed(4);
  // The first base of a byte sits in its highest two bits: 2, 0, 2, 1 become 10 00 10 01. The
  // bytes must start as zero because the bases are or-ed in.
  for (size_t i = 0; i < bases.size(); ++i) packed[i / 4] |= bases[i] << (6 - 2 * (i % 4));
  std::vector<PatternHit> hits;
  FindPatternHits(hits, packed.data(), 15, true, blk);
  ASSERT_EQ(hits.size(), 2u);
  EXPECT_EQ(hits[0].start, 0);
  EXPECT_EQ(hits[1].end, 14);
}

TEST_F(PatternTest, PackedBasesHaveTheOccurrencesThatLettersHave) {
  for (const char* pattern : {"A", "R-Y", "G-x-T", "A-x(0,2)-C", "G(2)-x(3)-[AC](4)-N-T",
                              "A(2)-x(0,20)-[CG]-T-x(0,20)-A(2)"}) {
    ASSERT_EQ(compile(pattern, true), 0);
    size_t found = 0;
    // Runs through no bases at all and through every remainder of a division by four, so partly
    // filled last bytes are covered.
    for (int32_t length = 0; length < 150; ++length) {
      testing::Letters bases(static_cast<size_t>(length));
      testing::Letters packed(static_cast<size_t>(length) / 4 + 1);
      for (size_t i = 0; i < bases.size(); ++i) {
        bases[i] = static_cast<uint8_t>(random(0, 3));
        packed[i / 4] |= bases[i] << (6 - 2 * (i % 4));
      }
      std::vector<PatternHit> expected, hits;
      FindPatternHits(expected, bases.data(), length, false, blk);
      FindPatternHits(hits, packed.data(), length, true, blk);
      ASSERT_EQ(hits, expected) << pattern << " in " << length << " bases";
      found += hits.size();
    }
    EXPECT_GT(found, 0u) << pattern;
  }
}

TEST_F(PatternTest, HitsInOneSequenceAreBounded) {
  ASSERT_EQ(compile("A"), 0);
  // Every letter is a hit; the list stops at the bound instead of the scan failing.
  EXPECT_EQ(find(std::string(20001, 'A')).size(), kMaxPatternHits);
}

TEST_F(PatternTest, OccurrencesInTheQueryAreKept) {
  ASSERT_EQ(compile("C-x-C"), 0);
  testing::Letters query = encode("ACACAAACGC");
  QuorlSequenceBlk block{};
  block.sequence = query.data();
  block.length = 10;
  QuorlQueryInfo* info = QuorlQueryInfoNew(kPhiQuorlp, 1);
  info->contexts[0].query_length = 10;
  info->pattern_info = SPHIQueryInfoNew();
  QuorlSeqLoc* locations = nullptr;
  QuorlSeqLocNew(&locations, 0, 4);
  QuorlSeqLocNew(&locations, 6, 9);
  EXPECT_EQ(PHIGetPatternOccurrences(blk, &block, locations, false, info), 2);
  EXPECT_EQ(info->pattern_info->occurrences[0].offset, 1);
  // Offsets count from the start of the query, not of the location: this one lies 1 into the
  // location that begins at 6.
  EXPECT_EQ(info->pattern_info->occurrences[1].offset, 7);
  EXPECT_EQ(info->pattern_info->occurrences[1].length, 3);
  // Ten positions, from the A at 0 to the C at 9, which leaves no letter of the query outside the
  // pattern.
  ASSERT_EQ(compile("A-x(8)-C"), 0);
  locations->range = {0, 9};
  EXPECT_EQ(PHIGetPatternOccurrences(blk, &block, locations, false, info), kPatternCoversQuery);
  QuorlSeqLocFree(locations);
  QuorlQueryInfoFree(info);
}

}  // namespace
}  // namespace quorl

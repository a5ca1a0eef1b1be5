#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>

#include "search_core/engine/messages.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/mask/mask_locations.h"
#include "search_core/pattern/align.h"
#include "search_core/pattern/match.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/pattern/region.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

class PatternTest : public testing::AlignmentTest {
 protected:
  ~PatternTest() override { SPHIPatternSearchBlkFree(blk); }

  int16_t compile(const char* pattern, bool nucleotide = false) {
    SPHIPatternSearchBlkFree(blk);
    Quorl_Message* messages = nullptr;
    const int16_t status = SPHIPatternSearchBlkNew(
        pattern, nucleotide, nucleotide ? &nucleotides : &proteins, &blk, &messages);
    message = messages ? messages->message : "";
    Quorl_MessageFree(messages);
    return status;
  }
  static testing::Letters encode(const std::string& text) {
    testing::Letters letters;
    for (const char c : text) letters.push_back(AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(c)]);
    return letters;
  }
  // Starts and ends, both inclusive.
  std::vector<std::pair<int32_t, int32_t>> find(const std::string& text) {
    const testing::Letters letters = encode(text);
    std::vector<PatternHit> hits;
    FindPatternHits(hits, letters.data(), static_cast<int32_t>(letters.size()), false, blk);
    std::vector<std::pair<int32_t, int32_t>> result;
    for (const PatternHit& hit : hits) result.emplace_back(hit.start, hit.end);
    return result;
  }

  SPHIPatternSearchBlk* blk = nullptr;
  std::string message;
};

using Hits = std::vector<std::pair<int32_t, int32_t>>;

TEST_F(PatternTest, PatternsCompileToPositionsAndProbability) {
  ASSERT_EQ(compile("a-[ST]-x(2)-{P}"), 0);
  EXPECT_EQ(blk->kind, kPatternOneWord);
  EXPECT_EQ(blk->positions.size(), 5u);
  EXPECT_EQ(blk->min_match_length, 5);
  EXPECT_NEAR(blk->probability, 0.078 * (0.071 + 0.058) * (1 - 0.052), 0.0005);
  EXPECT_EQ(find("AASGGGTAAPP"), (Hits{{1, 5}}));

  // One, none and two more wildcards, in this order.
  ASSERT_EQ(compile("Cx(2,4)H"), 0);
  EXPECT_EQ(blk->positions.size(), 15u);
  EXPECT_EQ(blk->one_word->final_mask, 1u << 4 | 1u << 8 | 1u << 14);
  EXPECT_EQ(blk->min_match_length, 4);
  EXPECT_EQ(find("CGGHCGGGHCGGGGHCGGGGGH"), (Hits{{0, 3}, {4, 8}, {9, 14}}));

  ASSERT_EQ(compile("AGx(1,3)"), 0);
  EXPECT_EQ(find("AGAGG"), (Hits{{0, 2}, {2, 4}}));
}

TEST_F(PatternTest, BadPatternsAreRefused) {
  const std::string longest(330, 'A');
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
  std::string letters;
  int fewest = 1;
  int most = 1;
};

bool matches(const std::vector<Element>& elements, std::string_view text, size_t from = 0) {
  if (from == elements.size()) return text.empty();
  const Element& element = elements[from];
  for (int taken = 0;; ++taken) {
    if (taken >= element.fewest && matches(elements, text.substr(taken), from + 1)) return true;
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
      std::vector<bool> ends(text.size());
      for (const auto& [start, end] : find(text)) {
        ++found;
        ends[static_cast<size_t>(end)] = true;
        ASSERT_TRUE(occurs(static_cast<size_t>(start), static_cast<size_t>(end)));
      }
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
  const testing::Letters bases{2, 0, 2, 1, 3, 2, 0, 1, 1, 3, 2, 0, 0, 0, 3};
  testing::Letters packed(4);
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
  EXPECT_EQ(info->pattern_info->occurrences[1].offset, 7);
  EXPECT_EQ(info->pattern_info->occurrences[1].length, 3);
  ASSERT_EQ(compile("A-x(8)-C"), 0);
  locations->range = {0, 9};
  EXPECT_EQ(PHIGetPatternOccurrences(blk, &block, locations, false, info), kPatternCoversQuery);
  QuorlSeqLocFree(locations);
  QuorlQueryInfoFree(info);
}

TEST_F(PatternTest, AlignmentsRunThroughBothOccurrences) {
  workspace->gap_x_dropoff = 40;
  struct Case {
    const char* pattern;
    const char* query;  // the occurrences, between equal flanks
    const char* subject;
  };
  for (const Case& c : {Case{"C-x(2)-H", "CAAH", "CDDH"},
                        {"C-x(2,6)-H", "CAAH", "CDDDDDH"},
                        {"C-x(0,20)-H-x(0,20)-C-x(0,20)-H", "CAAHCAAAAAH", "CDDDHHCDH"}}) {
    ASSERT_EQ(compile(c.pattern), 0);
    const std::string flank = "WWKLWYFWW";
    const testing::Letters query = encode("-" + flank + c.query + flank + "-");
    const testing::Letters subject = encode("-" + flank + c.subject + flank + "-");
    const auto q_size = static_cast<int32_t>(std::strlen(c.query));
    const auto s_size = static_cast<int32_t>(std::strlen(c.subject));
    ASSERT_EQ(PHIGappedAlignmentWithTraceback(query.data() + 1, subject.data() + 1, workspace,
                                              &score_params, 9, 9, 18 + q_size, 18 + s_size, q_size,
                                              s_size, blk),
              0);
    int32_t flank_score = 0;
    for (const uint8_t letter : encode(flank)) flank_score += proteins.matrix[letter][letter];
    EXPECT_EQ(workspace->score, 2 * flank_score);
    EXPECT_EQ(workspace->query_start, 0);
    EXPECT_EQ(workspace->subject_stop, 18 + s_size);
    int32_t query_end, subject_end;
    script_score(*workspace->edit_script, query, 1, subject, 1, proteins, &query_end, &subject_end);
    EXPECT_EQ(query_end, 1 + 18 + q_size);
    EXPECT_EQ(subject_end, 1 + 18 + s_size);
  }
}

TEST_F(PatternTest, RegionsScoreTheirPairsAndGaps) {
  const auto score = [this](char a, char b) {
    return proteins.matrix[AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(a)]]
                          [AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(b)]];
  };
  const testing::Letters query = encode("WCAACW"), subject = encode("WWCAAACDDDC");
  const PatternOccurrence in_query{query.data(), 6, 1, 4};
  ASSERT_EQ(compile("C-x(2,4)-C"), 0);
  PatternRegion region =
      align_of_pattern(in_query, {subject.data(), 11, 2, 5}, *blk, workspace->scores, {11, 1});
  EXPECT_EQ(region.score, 2 * score('C', 'C') + 2 * score('A', 'A') - 12);
  EXPECT_TRUE(region.free_pairs.empty());

  // A U allows any letter, too, but belongs to the letters of the pattern.
  ASSERT_EQ(compile("C-U-x(1,2)-C"), 0);
  region = align_of_pattern(in_query, {subject.data(), 11, 6, 5}, *blk, workspace->scores, {11, 1});
  ASSERT_EQ(region.free_pairs.size(), 1u);
  EXPECT_EQ(region.free_pairs[0].query, 2);
  EXPECT_EQ(region.free_pairs[0].subject, 7);
  EXPECT_EQ(region.score, 2 * score('C', 'C') + 2 * score('A', 'D') - 12);
}

TEST_F(PatternTest, EveryPairOfOccurrencesIsExtended) {
  workspace->gap_x_dropoff = 40;
  ASSERT_EQ(compile("C-x-H"), 0);
  testing::Letters query = encode("WWWWCAHWWWWKKKKKCDHKKKKK");
  testing::Letters subject = encode("DDDDWWWWCDHWWWWDDDD-");
  QuorlSequenceBlk query_blk{}, subject_blk{};
  query_blk.sequence = query.data();
  query_blk.length = static_cast<int32_t>(query.size());
  subject_blk.sequence = subject.data();
  subject_blk.length = static_cast<int32_t>(subject.size()) - 1;
  QuorlQueryInfo* info = QuorlQueryInfoNew(kPhiQuorlp, 1);
  info->contexts[0].query_length = query_blk.length;
  info->pattern_info = SPHIQueryInfoNew();
  QuorlSeqLoc* whole = QuorlSeqLocNew(nullptr, 0, query_blk.length - 1);
  ASSERT_EQ(PHIGetPatternOccurrences(blk, &query_blk, whole, false, info), 2);

  QuorlInitHitList hits;
  const LookupTableWrap lookup{eProteinPatternTable, blk, nullptr};
  PHIQuorlWordFinder(&subject_blk, &query_blk, info, &lookup, {}, nullptr, nullptr, nullptr, 0,
                     &hits, nullptr);
  ASSERT_EQ(hits.hits.size(), 1u);
  QuorlHitSavingOptions hit_options{};
  QuorlHitSavingParameters hit_params{};
  hit_params.options = &hit_options;
  hit_params.cutoff_min = 50;
  QuorlGappedStats stats{};
  Quorl_HSPList* list = nullptr;
  PHIGetGappedScore(kPhiQuorlp, &query_blk, info, &subject_blk, workspace, &score_params,
                    &ext_params, &hit_params, &hits, &list, &stats, nullptr);
  EXPECT_EQ(stats.gapped_extensions, 2);
  ASSERT_EQ(list->hsp_count, 1);
  EXPECT_EQ(list->hsps[0]->score, 8 * 11);
  EXPECT_EQ(list->hsps[0]->query.end, 11);
  EXPECT_EQ(list->hsps[0]->subject.offset, 4);
  EXPECT_EQ(list->hsps[0]->pattern_info->index, 0);
  EXPECT_EQ(list->hsps[0]->pattern_info->length, 3);
  Quorl_HSPListFree(list);
  QuorlSeqLocFree(whole);
  QuorlQueryInfoFree(info);
}

}  // namespace
}  // namespace quorl

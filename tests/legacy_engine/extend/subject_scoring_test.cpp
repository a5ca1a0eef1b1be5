/*
 * Scores subjects against a search put together by hand, with sequences made so that the right
 * alignment is known. A test fills the hit list, lets the preliminary pass decide whether the
 * subject is worth the work, and then calls the gapped pass, which relies on that decision and
 * replaces the HSPs by their alignments. Proteins, two nucleotide strands and a query in three
 * frames go this way. The remaining tests call the inclusion check, the length ratio and the
 * conversion of hit ranges directly.
 */
#include "legacy_engine/extend/subject_scoring.h"

#include <algorithm>
#include <random>

#include "legacy_engine/extend/frameshift_align.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl {
namespace {

using testing::Letters;

class SubjectScoringTest : public testing::AlignmentTest {
 protected:
  SubjectScoringTest() {
    use_program(kLegacyQuorlp, kZorvstdaa);
    search.score_block->matrix = proteins.matrix;
    search.search_space = 1e9;
    QUORL_ParameterBlk& parameters = search.parameters;
    parameters.gapped = true;
    parameters.gap_open = 11;
    parameters.gap_extend = 1;
    parameters.decline_align = 32767;
    parameters.gap_x_dropoff = 60;
    parameters.gap_trigger = 41;
    parameters.cutoff_s = 70;
    parameters.cutoff_e = 10;
    search.hit_list = std::make_unique<QUORL_HitList>(&search.hsp_pool);
  }
  // Puts a new score block in place, which drops the matrix of the old one, so the matrix has to
  // be set after this call.
  void use_program(uint8_t program, uint8_t alphabet) {
    search.program = program;
    search.score_block = std::make_shared<QUORL_ScoreBlk>(alphabet, 1);
    QUORL_ScoreBlk& block = *search.score_block;
    block.kbp_std = {
        Quorl_KarlinBlk{.Lambda = 1.37, .K = 0.711, .logK = std::log(0.711), .H = 1.31}};
    block.kbp_gap_std = {
        Quorl_KarlinBlk{.Lambda = 0.267, .K = 0.041, .logK = std::log(0.041), .H = 0.14}};
    block.kbp = block.kbp_std;
    block.kbp_gap = block.kbp_gap_std;
  }
  // Keeps the letters, which have a sentinel on both sides.
  void set_query(const Letters& letters, int16_t frame = 0) {
    auto query = std::make_shared<QUORL_SequenceBlk>();
    query->buffer = framed(letters);
    query->sequence = query->buffer.data() + 1;
    query->length = static_cast<int32_t>(letters.size());
    query->frame = frame;
    // Each call adds a context: calls for several frames build contexts 0, 1 and 2, and a test
    // that changes its query has to clear them first.
    search.contexts.push_back({});
    search.contexts.back().query = query;
    search.last_context = static_cast<int16_t>(search.contexts.size() - 1);
  }
  static Letters framed(const Letters& letters) {
    Letters result(letters.size() + 2, 0);
    std::copy(letters.begin(), letters.end(), result.begin() + 1);
    return result;
  }
  QUORL_HSP* add_hsp(int32_t q, int32_t s, int32_t length, int32_t score) {
    QUORL_HSP* hsp = search.hsp_pool.take();
    hsp->score = score;
    hsp->query = {0, q, length, q + length, q};
    hsp->subject = {0, s, length, s + length, s};
    search.hit_list->hsp_array.push_back(hsp);
    return hsp;
  }
  const std::vector<QUORL_HSP*>& hits() const { return search.hit_list->hsp_array; }

  QuorlSearchBlk search;
};

TEST_F(SubjectScoringTest, ThePreliminaryTestTriesHspsUntilOneIsGoodEnough) {
  const Letters query = random_letters(200, 1, 20);
  set_query(query);
  Letters related = query;
  // Behind these 4 letters query 138 pairs with subject 142, so an HSP at 138 on both sides, as
  // the score 69 gives, lies beside the true diagonal.
  related.insert(related.begin() + 100, {1, 2, 3, 4});
  const Letters strange = random_letters(200, 1, 20);

  struct Case {
    const Letters& subject;
    std::vector<int32_t> scores;  // of HSPs at different places
    bool passes;
    int64_t without_gaps, with_gaps, tried;
  };
  // 70 reaches cutoff_s and passes without an extension. 69 and 50 reach the trigger of 41 and are
  // tried until one succeeds, while 40 is not tried at all.
  const Case cases[] = {
      {strange, {}, false, 0, 0, 0},           {strange, {70}, true, 1, 0, 0},
      {strange, {69, 50, 40}, false, 0, 0, 2}, {related, {69, 50}, true, 0, 1, 1},
      {related, {40}, false, 0, 0, 0},
  };
  for (const Case& c : cases) {
    QuorlHitListPurge(search.hit_list.get());
    search.counters = {};
    for (const int32_t score : c.scores) add_hsp(2 * score, 2 * score, 11, score);
    const Letters subject = framed(c.subject);
    const auto length = static_cast<int32_t>(c.subject.size());
    EXPECT_EQ(QuorlPreliminaryGappedScore(&search, subject.data() + 1, length, 0), c.passes);
    EXPECT_EQ(search.hit_list->further_process, c.passes);
    EXPECT_EQ(search.counters.prelim_gap_no_contest, c.without_gaps);
    EXPECT_EQ(search.counters.prelim_gap_passed, c.with_gaps);
    EXPECT_EQ(search.counters.prelim_gap_attempts, c.tried);
    // After a failed test this pass has to leave the list empty.
    QuorlGetGappedScore(&search, length, subject.data() + 1, 0);
    EXPECT_TRUE(c.passes || hits().empty());
  }
}

TEST_F(SubjectScoringTest, HspsOfOneAlignmentBecomeOneWithItsExhaustiveScore) {
  for (int round = 0; round < 50; ++round) {
    const Letters query = random_letters(300, 1, 20);
    search.contexts.clear();
    set_query(query);
    Letters letters = query;
    // The subject loses 3 letters and then gains 2, which leaves 299. The query's place is the
    // subject's plus 3 behind the first change and plus 1 behind the second, and so the HSPs at
    // 124 and 121 and at 210 and 209 lie on the alignment.
    letters.erase(letters.begin() + 120, letters.begin() + 123);
    letters.insert(letters.begin() + 200, {5, 5});
    const Letters subject = framed(letters);
    const auto length = static_cast<int32_t>(letters.size());

    QuorlHitListPurge(search.hit_list.get());
    search.counters = {};
    add_hsp(124, 121, 40, 200);  // behind the first gap
    add_hsp(20, 20, 40, 190);
    add_hsp(210, 209, 40, 180);
    ASSERT_TRUE(QuorlPreliminaryGappedScore(&search, subject.data() + 1, length, 0));
    QuorlGetGappedScore(&search, length, subject.data() + 1, 0);
    ASSERT_EQ(hits().size(), 1u);
    const QUORL_HSP& hsp = *hits()[0];
    EXPECT_EQ(hsp.score, exhaustive_score(query, letters, proteins, true));
    EXPECT_EQ(hsp.query.offset, 0);
    EXPECT_EQ(hsp.query.end, 300);
    EXPECT_EQ(hsp.subject.length, length);
    // The E-value is K * space * exp(-Lambda * score). Logarithms are compared because the value
    // itself is tiny.
    EXPECT_NEAR(std::log(hsp.evalue), std::log(0.041 * 1e9) - 0.267 * hsp.score, 1e-9);
    // The alignment of the best HSP covers the other two, so one extension is enough.
    EXPECT_EQ(search.counters.real_gap_number, 1);
  }
}

// HSPs that reach out of an alignment are extended on their own, and may end up as the same.
TEST_F(SubjectScoringTest, EqualAlignmentsAndWeakOnesAreDropped) {
  const Letters query = random_letters(200, 1, 20);
  set_query(query);
  Letters letters = random_letters(200, 1, 20);
  // The letters from 20 to 79 are the related ones. The second HSP goes on to 122, so it reaches
  // out of the first alignment and is extended as well, only to end up as the same.
  std::copy_n(query.begin() + 20, 60, letters.begin() + 20);
  const Letters subject = framed(letters);
  add_hsp(30, 30, 50, 200);
  add_hsp(32, 32, 90, 190);
  // With K 0.041 and a space of 1e9, a gapped score below 58 has an E-value above the cutoff_e of
  // 10, so an unrelated place like this one falls.
  add_hsp(150, 20, 40, 60);
  ASSERT_TRUE(QuorlPreliminaryGappedScore(&search, subject.data() + 1, 200, 0));
  QuorlGetGappedScore(&search, 200, subject.data() + 1, 0);
  ASSERT_EQ(hits().size(), 1u);
  EXPECT_LE(hits()[0]->query.offset, 20);
  EXPECT_EQ(search.counters.real_gap_number, 3);
}

TEST_F(SubjectScoringTest, NucleotideHspsStayOnTheirStrand) {
  use_program(kLegacyQuorln, kQuorlna);
  search.score_block->matrix = nucleotides.matrix;
  search.parameters.gap_open = 5;
  search.parameters.gap_extend = 2;
  search.parameters.gap_trigger = 10;
  search.parameters.cutoff_e = 1e-5;
  // Both strands of the query with sentinels, and a subject with both of them.
  constexpr uint8_t kSentinel = 15;
  const Letters plus = random_letters(99, 0, 3), minus = random_letters(99, 0, 3);
  Letters query = plus;
  query.push_back(kSentinel);
  query.insert(query.end(), minus.begin(), minus.end());
  query.push_back(kSentinel);
  set_query(query);
  search.query_offsets = {0, 100, 200};
  Letters subject = plus;
  // The inserted letter also moves the minus letters to 100 in the subject, which is their place
  // in the query.
  subject.insert(subject.begin() + 50, 2);
  subject.insert(subject.end(), minus.begin(), minus.end());
  // Makes 200 letters, which fill 50 bytes. With 199 the division below would cut off the last
  // three.
  subject.push_back(0);
  Letters packed(subject.size() / 4);
  for (size_t i = 0; i < packed.size() * 4; ++i) packed[i / 4] |= subject[i] << (6 - 2 * (i % 4));
  const auto length = static_cast<int32_t>(subject.size());

  const auto seed = [](QUORL_HSP* hsp, int32_t q, int32_t s) {
    hsp->query.gapped_start = q;
    hsp->subject.gapped_start = s;
  };
  seed(add_hsp(100, 100, 99, 99), 123, 123);
  seed(add_hsp(0, 0, 50, 50), -1, -1);  // of a word of four letters at the start
  ASSERT_TRUE(QuorlNTPreliminaryGappedScore(&search, packed.data(), length));
  QuorlNTGetGappedScore(&search, length, packed.data());
  ASSERT_EQ(hits().size(), 2u);
  EXPECT_EQ(hits()[0]->query.offset, 100);
  EXPECT_EQ(hits()[0]->query.end, 199);
  EXPECT_EQ(hits()[0]->subject.offset, 100);
  EXPECT_EQ(hits()[0]->score, 99);
  EXPECT_EQ(hits()[1]->query.offset, 0);
  EXPECT_EQ(hits()[1]->query.end, 99);
  EXPECT_EQ(hits()[1]->subject.end, 100);
  // The one gap, of a single letter, costs 5 + 2 = 7.
  EXPECT_EQ(hits()[1]->score, 99 - 7);
}

TEST_F(SubjectScoringTest, AlignmentsCrossTheFramesOfATranslatedQuery) {
  // Set directly, as use_program would drop the protein matrix.
  search.program = kLegacyQuorlx;
  search.parameters.is_ooframe = true;
  search.parameters.shift_pen = 15;
  // Half of the protein stands in frame 1 of the query, the rest in frame 2.
  const Letters protein = random_letters(80, 1, 20);
  // 242 nucleotides hold 80 whole codons in each of the three frames, since frame 3 begins 2
  // letters late.
  constexpr int32_t kNucleotides = 3 * 80 + 2;
  for (const int16_t frame : {1, 2, 3}) {
    Letters letters = random_letters(80, 1, 20);
    if (frame == 1) std::copy_n(protein.begin(), 40, letters.begin());
    if (frame == 2) std::copy_n(protein.begin() + 40, 40, letters.begin() + 40);
    set_query(letters, frame);
  }
  search.query_dnap = QuorlCreateQueryDNAP(search, kNucleotides);
  const uint8_t* strand = search.query_dnap->strand(1);
  EXPECT_EQ(strand[-1], 0);
  // The frames are interleaved: letter i of frame f stands at 3 * i + f - 1, so 15 belongs to
  // frame 1 and 17 to frame 3.
  EXPECT_EQ(strand[3 * 5], search.contexts[0].query->sequence[5]);
  EXPECT_EQ(strand[3 * 5 + 2], search.contexts[2].query->sequence[5]);

  QUORL_HSP* hsp = add_hsp(0, 10, 20, 60);
  hsp->query = {1, 30, 61, 90, 30};
  ASSERT_TRUE(QuorlPreliminaryGappedScore(&search, protein.data(), 80, 0));
  QuorlGetGappedScore(&search, 80, protein.data(), 0);
  ASSERT_EQ(hits().size(), 1u);
  // Going over from frame 1 to frame 2 costs shift_pen once, and all letters of the protein match.
  int32_t expected = -15;
  for (const uint8_t letter : protein) expected += proteins.matrix[letter][letter];
  EXPECT_EQ(hits()[0]->score, expected);
  EXPECT_EQ(hits()[0]->query.offset, 0);
  // The last letter is number 79 of frame 2. It stands at 3 * 79 + 1 = 238 and takes three places,
  // up to 241.
  EXPECT_EQ(hits()[0]->query.end, 3 * 80 + 1);
  EXPECT_EQ(hits()[0]->subject.offset, 0);
  EXPECT_EQ(hits()[0]->subject.end, 80);
}

TEST_F(SubjectScoringTest, HspsInsideOthersOfTheirContextAreDropped) {
  struct Case {
    int32_t q, s, length;
    int16_t context, query_frame;
    bool stays, stays_out_of_frame;
  };
  // The better HSP covers 10 to 100 on both sides. The second case lies inside it but in another
  // frame of the same strand, so it is dropped only out of frame. The third is on the other
  // strand, and the fourth sticks out, as it ends at 105 in the subject.
  const Case cases[] = {
      {20, 20, 10, 0, 1, false, false}, {20, 20, 10, 1, 2, true, false},
      {20, 20, 10, 3, -1, true, true},  {20, 95, 10, 0, 1, true, true},
      {10, 10, 90, 0, 1, false, false},
  };
  for (const Case& c : cases) {
    for (const bool out_of_frame : {false, true}) {
      QuorlHitListPurge(search.hit_list.get());
      add_hsp(10, 10, 90, 100)->query.frame = 1;
      QUORL_HSP* hsp = add_hsp(c.q, c.s, c.length, 50);
      hsp->context = c.context;
      hsp->query.frame = c.query_frame;
      QUORLCheckHSPInclusion(search.hit_list.get(), out_of_frame);
      EXPECT_EQ(hits().size() == 2, out_of_frame ? c.stays_out_of_frame : c.stays);
    }
  }
}

TEST_F(SubjectScoringTest, TheDatabaseIsComparedWithTheSubjectInItsOwnLetters) {
  search.db_length = 1000;
  search.context_factor = 2;
  // 1000 * 2 / 50 = 40: the database length times the context factor, over the subject's length.
  // The other program makes it three times as much.
  EXPECT_EQ(GetDbSubjRatio(search, 50), 40);
  search.program = kLegacyTquorln;  // the database counts in codons
  EXPECT_EQ(GetDbSubjRatio(search, 50), 120);
}

TEST_F(SubjectScoringTest, RangesOfHitsLieOnThePlusStrand) {
  set_query(Letters(100, 1));
  search.contexts[0].query->source_length = 100;
  QUORLResultHitlist result;
  for (const int16_t frame : {1, -1}) {
    QUORLResultHsp& hsp = result.hsp_array.emplace_back();
    hsp.query_frame = frame;
    hsp.query_offset = 10;
    hsp.query_length = 20;
  }
  std::vector<SSeqRange> ranges;
  // A range includes both of its ends, so 20 letters from 10 on end at 29. On the minus strand
  // they count from the other end of the source: 100 - 10 - 20 = 70.
  QuorlHitRangeLoad(search, result, &ranges);
  ASSERT_EQ(ranges.size(), 2u);
  EXPECT_EQ(ranges[0].left, 10);
  EXPECT_EQ(ranges[0].right, 29);
  EXPECT_EQ(ranges[1].left, 70);
  EXPECT_EQ(ranges[1].right, 89);
}

// They are looked for by their place in the subject.
TEST_F(SubjectScoringTest, OfManyHspsThoseInsideBetterOnesAreDropped) {
  std::mt19937 random(1);
  const auto below = [&](uint32_t end) { return static_cast<int32_t>(random() % end); };
  for (int32_t i = 0; i < 1000; ++i) {
    // About one in ten may be up to 49999 long, so an HSP can lie inside one that starts far
    // before it in the subject.
    const int32_t length = below(10) == 0 ? below(50000) : below(500);
    add_hsp(below(2000), below(100000), length, 100);
  }
  // A plain check of each HSP against those kept before it. The scores are equal, so the place in
  // the list decides, and what remains has to keep its order.
  std::vector<QUORL_HSP*> expected;
  for (QUORL_HSP* hsp : hits()) {
    const auto contains = [&](const QUORL_HSP* other) { return lies_within(*hsp, *other); };
    if (std::ranges::none_of(expected, contains)) expected.push_back(hsp);
  }
  ASSERT_LT(expected.size(), 900);
  QUORLCheckHSPInclusion(search.hit_list.get(), false);
  EXPECT_EQ(hits(), expected);
}

}  // namespace
}  // namespace quorl

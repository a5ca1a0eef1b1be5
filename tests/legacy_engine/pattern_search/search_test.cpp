/*
 * Checks a protein search that is seeded by a pattern, from its arithmetic to whole runs against a
 * small database. The plain tests call the e-value fit, the ordering of hits, the counting of
 * places and the reversal of subjects directly. For the others the fixture writes three sequences,
 * builds and opens a database from them, fills the matrix and reads the query, and run() hands
 * these shared members to the engine. Each run starts with an empty report text, but the error
 * list is kept until a test clears it. Locations and alignments count letters from 0, while the
 * report and the places given with a pattern count from 1.
 */
#include <gtest/gtest.h>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/pattern_search/engine.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/matrix_scaling.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/stats/alphabet.h"
#include "seqaccess/records/align_scores.h"
#include "seqdb/write/sequence_input.h"
#include "seqdb/write/writer.h"
#include "tests/seqaccess/records.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

SeedSearchParams protein_params() {
  SeedSearchParams params;
  params.statistics = fillCandLambda("BLOSUM62", 11, 1);
  initProbs(&params);
  init_order(false, &params);
  return params;
}

TEST(SeedScores, FitTheEvalue) {
  const SeedSearchParams params = protein_params();
  const auto evalue = [&](int32_t score) { return e_value(score, 1e6, params, 2, 1e-4); };
  // The fit gives the highest score whose e-value is still above the limit, so the first
  // acceptable score is one more.
  const int32_t cutoff = eValueFit(10, 1e6, params, 2, 1e-4);
  EXPECT_GT(evalue(cutoff), 10);
  EXPECT_LE(evalue(cutoff + 1), 10);
  // Score 0 already has an e-value of only 200, far below 1e9, so no score lies above the limit
  // and the fit ends at 0.
  EXPECT_EQ(eValueFit(1e9, 1e6, params, 2, 1e-4), 0);
  EXPECT_GT(eValueFit(-1, 1e6, params, 2, 1e-4), 1 << 29);  // no score is as good as that
  EXPECT_EQ(evalue(-1), 0);
  // At score 0 only the search space is left: 1e6 x 2 x 1e-4 = 200.
  EXPECT_DOUBLE_EQ(evalue(0), 200);
}

TEST(SeedHits, StandBeforeEqualOnesButForTheFirst) {
  std::vector<SeedHit> hits;
  int32_t number = 0;
  // The fourth hit has a lower score and goes last. Hits 1 and 2 equal the head of the list and
  // are put right behind it, which gives 0, 2, 1. Once hit 4 with score 7 leads, hit 5 may go
  // before all the equal ones, hence 4, 5, 0, 2, 1.
  for (const int32_t score : {5, 5, 5, 3, 7, 5, 3}) {
    SeedHit hit{};
    hit.outside_score = score;
    hit.match_start = number++;
    insert_hit(hit, &hits);
  }
  std::vector<int32_t> order;
  for (const SeedHit& hit : hits) order.push_back(hit.match_start);
  EXPECT_EQ(order, (std::vector<int32_t>{4, 5, 0, 2, 1, 6, 3}));

  // hits[1] has score 5 and hits[0] score 7, so subject 2 leads. Subjects 1 and 3 are equal and
  // come out in reverse order, 3 before 1.
  std::vector<SeedSubjectHits> subjects{{1, {hits[1]}}, {2, {hits[0]}}, {3, {hits[1]}}};
  quicksort_hits(&subjects);
  EXPECT_EQ(subjects[0].ordinal_id, 2);
  EXPECT_EQ(subjects[1].ordinal_id, 3);
}

TEST(SeedPlaces, CountOnceWhenTheyOverlap) {
  CompiledPattern pattern{};
  // With a shortest match of 5, a place 2 letters behind another is the same occurrence, and one 3
  // letters behind is a new one.
  pattern.min_match_length = 5;
  const auto count = [&](std::vector<int32_t> places) {
    return countEffectiveOccurrences(places, pattern);
  };
  EXPECT_EQ(count({}), 0);
  EXPECT_EQ(count({10, 12}), 1);
  EXPECT_EQ(count({10, 13}), 2);
  // Distances are taken from the last place that counted. 12 is dropped because of 10, and 13 is
  // then 3 away from 10; measured from 12 it would be dropped too.
  EXPECT_EQ(count({10, 12, 13}), 2);
}

class PatternSearch : public InTestDirectory {
 protected:
  // The pattern of most tests stands here twice, as HGAC at 17 to 20 and as HGYC at 47 to 50,
  // counted from 0.
  static constexpr const char* kQuery =
      "MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEENFKHGYCALVLIAF";

  void SetUp() override {
    write("in.fa",
          ">near\nMKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE\n"
          ">far\nDTHKSEIAHRFKDLGEEHFKGLVLIAFSQYLQ\n"
          ">shorter\nAAMKWVTFLLFLFSSAYHGYCRGVFRRDAHKSEVAHRFAAAAAAA\n");
    auto options =
        SDMOptionsNew({.input = "in.fa", .title = "three", .base_name = "db", .parse_ids = true});
    FastaToQuorlDB(&*options);
    search.database.reset(readdb_new("db", true));
    search.query_id.reset(SeqIdParse("lcl|q"));
    matrix.matrix_from_file = true;
    QuorlScoreBlkMatFill(&matrix, "BLOSUM62");
    search.gap_align = std::make_unique<GapAlignBlk>();
    search.gap_align->gap_open = 11;
    search.gap_align->gap_extend = 1;
    search.gap_align->decline_align = 32767;
    search.gap_align->x_dropoff = 38;
    search.gap_align->scores = PairScores(&matrix);

    // The entry is freed at the end of SetUp, while the tests go on using the query that was read
    // from it.
    const OwnedEntry entry = make_sequence("lcl|q", kQuery, false);
    query = read_seed_query(sequence_of(entry), "F", params);
  }

  SeedEngineResult run(std::vector<SeedPattern> patterns, SeedMode mode = SeedMode::kSearch) {
    text.clear();
    return seedEngineCore(&search, query, patterns, mode, params, options,
                          {&search.error_list, &text, true});
  }

  QUORL_ScoreBlk matrix{kZorvstdaa, 1};
  QuorlSearchBlk search;
  const SeedSearchParams params = protein_params();
  SeedQuery query;
  SeedEngineOptions options{10, 0, 0.002, 0, {}};
  std::string text;
};

// Rows of the first alignment of a chain, with all letters of both sequences that take part.
std::string segments(const SeqAlign* alignment) {
  std::string text;
  const auto* dense = static_cast<const DenseSeg*>(alignment->segs);
  // starts holds a pair for each segment, the query's first, and -1 marks a gap. "6,-1+2" is two
  // query letters from 6 on that stand against nothing.
  for (int32_t i = 0; i < dense->numseg; ++i) {
    text += std::to_string(dense->starts[2 * i]) + "," + std::to_string(dense->starts[2 * i + 1]) +
            "+" + std::to_string(dense->lens[i]) + " ";
  }
  return text;
}

TEST_F(PatternSearch, AlignsWhatStandsAroundThePattern) {
  const SeedEngineResult result = run({{"p\n", "H-G-x(0,1)-[AY]-C", {}}});
  EXPECT_TRUE(search.error_list.empty());
  ASSERT_EQ(result.alignments.size(), 2u);  // one for each place in the query
  EXPECT_EQ(SeqLocStart(result.places.get()), 17);
  EXPECT_EQ(SeqLocStop(result.places->next), 50);

  const SeqAlign* first = result.alignments[0].get();
  ASSERT_TRUE(first && first->next);
  EXPECT_EQ(segments(first), "0,0+44 ");
  EXPECT_EQ(segments(first->next), "0,2+6 6,-1+2 8,8+30 ");
  EXPECT_FALSE(first->next->next);
  int32_t score = 0, number = 0;
  double bits = 0, evalue = 0;
  EXPECT_TRUE(GetScoreAndEvalue(first, &score, &bits, &evalue, &number));
  // The pattern's letters at 17 to 20 seed the alignment but add nothing to its score. As "near"
  // equals the query here, the rest is a sum of diagonal matrix values.
  int32_t outside = 0;  // all pairs but those of the pattern
  for (int32_t i = 0; i < 44; ++i) {
    const uint8_t letter = query.residues.data()[i];
    if (i < 17 || i > 20) outside += matrix.matrix[letter][letter];
  }
  EXPECT_EQ(score, outside);
  EXPECT_EQ(search.counters.second_pass_hits, 4);
  EXPECT_NE(text.find("2 occurrence(s) of pattern in query"), std::string::npos);
}

// What the reversed database has in reverse is found as it was.
TEST_F(PatternSearch, ReadsSubjectsBackwards) {
  const std::vector<SeedPattern> patterns = {{"p\n", "H-G-x(0,1)-[AY]-C", {}}};
  // The result is a temporary that lives until the end of this statement, long enough for the text
  // to be made from its alignment.
  const std::string expected = segments(run(patterns).alignments[0].get());
  std::string letters = "MKWVTFISLLFLFSSAYHGACRGVFRRDAHKSEVAHRFKDLGEE";
  std::ranges::reverse(letters);
  write("in.fa", ">near\n" + letters + "\n");
  auto data = SDMOptionsNew({.input = "in.fa", .base_name = "reversed", .parse_ids = true});
  FastaToQuorlDB(&*data);
  search.database.reset(readdb_new("reversed", true));
  // The list for a place in the query exists even if no subject was found for it; it is then null.
  EXPECT_FALSE(run(patterns).alignments[0]);
  options.reverse_subjects = true;
  const SeedEngineResult result = run(patterns);
  ASSERT_TRUE(result.alignments[0]);
  EXPECT_EQ(segments(result.alignments[0].get()), expected);
}

TEST(SeedSubjects, AreReversedWhetherPackedOrNot) {
  // Only 6 letters count, so the last two pairs of bits are padding and must not come out in
  // front. ACGTCG read backwards is GCTGCA, that is 2, 1, 3, 2, 1, 0, without complementing.
  const uint8_t packed[] = {0b00011011, 0b01100000};  // ACGT CG
  SeedResidues buffer, bases;
  unpack_dna_seq(reverseSequence({packed, 6}, true, &buffer), &bases);
  EXPECT_EQ(std::vector(bases.data(), bases.data() + 6), (std::vector<uint8_t>{2, 1, 3, 2, 1, 0}));
}

TEST_F(PatternSearch, ResultsDontDependOnTheNumberOfThreads) {
  const SeedEngineResult one = run({{"p\n", "H-x(1,4)-C", {}}, {"q\n", "F-R-R", {}}});
  // A copy is needed because the next run clears the text.
  const std::string report = text;
  search.parameters.number_of_threads = 3;
  const SeedEngineResult three = run({{"p\n", "H-x(1,4)-C", {}}, {"q\n", "F-R-R", {}}});
  EXPECT_EQ(text, report);
  EXPECT_EQ(three.included_subjects, one.included_subjects);
}

TEST_F(PatternSearch, StopsWhereThePatternIsNot) {
  // 18 is right, as HGAC begins at the 18th letter, yet one wrong place beside it stops the whole
  // search. 0 lies before the first letter, 17 is one too low, 59 is one behind the 58 letters,
  // and INT32_MAX would overflow if a length were added to it.
  for (const int32_t place : {0, 17, 59, INT32_MAX}) {
    const SeedEngineResult result = run({{"p\n", "H-G-[AY]-C", {18, place}}}, SeedMode::kHitFile);
    EXPECT_TRUE(result.alignments.empty());
    ASSERT_EQ(search.error_list.size(), 1u);
    EXPECT_EQ(search.error_list[0].msg,
              "seedEngineCore: pattern does not match the query at the place");
    // run() doesn't clear the errors, so the next pass would find two.
    search.error_list.clear();
  }
}

TEST_F(PatternSearch, LeavesOutPatternsThatAreEverywhere) {
  run({{"wide\n", "H-x(0,30)-C", {}}, {"rare\n", "W-V-T-F", {}}});
  EXPECT_NE(text.find("Due to variable wildcards pattern wide\n is likely"), std::string::npos);
  EXPECT_NE(text.find("rare\n pattern W-V-T-F at position 3 "), std::string::npos);
  // The wide pattern would begin at the first H, the 18th letter. Its absence from the report
  // shows that the pattern was left out, not just warned about.
  EXPECT_EQ(text.find("at position 18"), std::string::npos);

  // H-G stands twice in the query, so a limit of 1 leaves one list of alignments instead of two.
  options.max_places = 1;
  EXPECT_EQ(run({{"p\n", "H-G", {}}}).alignments.size(), 1u);
  EXPECT_NE(text.find("sequence 2 exceded limit 1. Processing only 1 occ"), std::string::npos);
}

TEST_F(PatternSearch, KeepsTheFirstSubjectsOfEachList) {
  SeedEngineResult result = run({{"p\n", "H-G-x(0,1)-[AY]-C", {}}});
  SeedPruneHitsFromSeedReturn(&result.alignments, 1);
  EXPECT_TRUE(result.alignments[0]->next);  // as good as no limit
  SeqAlign* third = SeqAlignNew();
  third->segtype = SEGS_DENSEG;
  third->segs = DenseSegNew();
  // Pruning needs to tell subjects apart, and the second identifier of an alignment names its
  // subject.
  static_cast<DenseSeg*>(third->segs)->ids = SeqIdParse("lcl|q");
  static_cast<DenseSeg*>(third->segs)->ids->next = SeqIdParse("lcl|third");
  // The list held two alignments, so nothing is lost by setting this link, and the third is now
  // freed with the list.
  result.alignments[0]->next->next = third;
  SeedPruneHitsFromSeedReturn(&result.alignments, 2);
  EXPECT_TRUE(result.alignments[0]->next);
  EXPECT_FALSE(result.alignments[0]->next->next);
}

}  // namespace
}  // namespace quorl

/*
 * Checks the steps that turn options and queries into the numbers a search runs with. Options are
 * validated first, then a set-up builds the score block, from which cutoffs, X-drops and effective
 * search spaces are derived. Most tests change a few fields of the default options or of the
 * prepared query and compare the results with formulas written out here. The order matters: a
 * score block must exist before any parameters, and hit parameters before word parameters. One
 * test runs a whole search, to see what extreme gap costs do to an alignment.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "search_core/run/effective_lengths.h"
#include "search_core/run/options_check.h"
#include "search_core/stats/parameters.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::SearchOptions;

// Each case starts from the defaults of its program and changes as little as it can. Cases with
// status 0 mark the near side of a limit: word size 6 is refused for quorlp until the compressed
// table is chosen, and template type 3 is refused while 2 passes.
TEST(Options, ContradictionsAreReported) {
  const struct {
    QuorlProgramNumber program;
    std::function<void(SearchOptions&)> change;
    int16_t status;
    const char* message;
  } cases[] = {
      {kQuorlp, [](SearchOptions&) {}, 0, ""},
      {kQuorln, [](SearchOptions&) {}, 0, ""},
      {kTquorlx, [](SearchOptions& o) { o.score->gapped = true; }, 201,
       "Gapped search is not allowed for tquorlx"},
      {kQuorlp, [](SearchOptions& o) { o.lookup->word_size = 6; }, 202,
       "Quorlp, Quorlx or Tquorln with word size > 5 requires a compressed alphabet lookup table"},
      {kQuorlp, [](SearchOptions& o) { o.lookup->word_size = 8; }, 202,
       "Word-size must be less than 8 for a tquorln, quorlp or quorlx search"},
      {kQuorlp,
       [](SearchOptions& o) {
         o.lookup->word_size = 6;
         o.lookup->table_kind = eCompressedProteinTable;
       },
       0, ""},
      {kQuorlp, [](SearchOptions& o) { o.ext->prelim_method = kExtendGreedy; }, 201,
       "Greedy extension only supported for QUORLN"},
      {kQuorlp, [](SearchOptions& o) { o.ext->prelim_method = kExtendSmithWaterman; }, 202,
       "Score-only and traceback Smith-Waterman must both be specified"},
      {kQuorln, [](SearchOptions& o) { o.score->penalty = 2; }, 202,
       "QUORLN penalty must be negative"},
      {kQuorln, [](SearchOptions& o) { o.score->gap_open = o.score->gap_extend = 0; }, 202,
       "Greedy extension must be used if gap existence and extension options are zero"},
      {kQuorln,
       [](SearchOptions& o) { *o.lookup = {0, eLargeWordNaTable, 11, 16, 3, nullptr, kQuorln}; },
       202, "Invalid discontiguous template parameters: template type must be 0, 1, or 2"},
      {kQuorln,
       [](SearchOptions& o) { *o.lookup = {0, eLargeWordNaTable, 11, 16, 2, nullptr, kQuorln}; }, 0,
       ""},
      {kQuorlp, [](SearchOptions& o) { o.hit->intron_max = 100; }, 201,
       "Uneven gap linking of HSPs is allowed for quorlx, tquorln, and psitquorln only"},
      {kQuorlx, [](SearchOptions& o) { o.ext->composition_mode = 2; }, 202,
       "Compositional adjustments are only supported with quorlp or tquorln"},
      {kTquorln,
       [](SearchOptions& o) {
         // Either setting alone is allowed for tquorln; it is the pair that contradicts itself.
         o.score->out_of_frame = true;
         o.ext->composition_mode = 2;
       },
       202,
       "Compositional adjustments and Smith-Waterman alignments are not supported for "
       "out-of-frame searches"},
      {kQuorlp, [](SearchOptions& o) { o.score->out_of_frame = true; }, 201,
       "Out-of-frame only permitted for quorlx and tquorln"},
      {kQuorlp,
       [](SearchOptions& o) {
         o.hit->hsp_filtering = QuorlHSPFilteringOptionsNew();
         auto* best_hit = QuorlHSPBestHitOptionsNew(0.49, 0.5);
         QuorlHSPFilteringOptions_AddBestHit(o.hit->hsp_filtering, &best_hit, 1);
       },
       202, "HSP Filtering options invalid"},
  };
  for (const auto& [program, change, status, message] : cases) {
    SearchOptions o(program);
    change(o);
    Quorl_Message* messages = nullptr;
    EXPECT_EQ(status,
              QUORL_ValidateOptions(program, o.ext, o.score, o.lookup, o.word, o.hit, &messages))
        << message;
    // Options that pass leave the list null, which is read here as the empty message of those
    // cases.
    EXPECT_STREQ(message, messages ? messages->message : "");
    Quorl_MessageFree(messages);
  }
}

// A score block with everything that the parameters are derived from.
struct Prepared {
  // The set-up may fail, and one test wants it to. A constructor cannot use ASSERT, so the status
  // is kept for the test to check before it touches the score block.
  Prepared(const std::vector<std::string>& queries, SearchOptions& options, double scale = 1.0)
      : query(queries, options.program) {
    status = QUORL_MainSetUp(options.program, options.query, options.score, query.block, query.info,
                             scale, nullptr, nullptr, &sbp, &messages, nullptr);
  }
  // The score block and the messages belong to this object, so anything that still uses the block
  // must be finished before the object goes.
  ~Prepared() {
    QuorlScoreBlkFree(sbp);
    Quorl_MessageFree(messages);
  }
  testing::QuerySet query;
  QuorlScoreBlk* sbp = nullptr;
  Quorl_Message* messages = nullptr;
  int16_t status;
};

const std::string kProtein =
    "MKTAYIAKQRQISFVKSHFSRQLEERLGLIEVQAPILSRVGDGTQDNLSGAEKAVQVKVKALPDAQFEVVHSLAKWKRQTLGQHDFSAGEGLYT"
    "HM"
    "KALRPDEDRLSPLHSVYVDQWDWERVMGDGERQFSTLKSTVEAIWAGIKATEAAVSEEFGLAPFLPDQIHFVHSQELLSRYPDLDAKGRERAIA"
    "KDL";

TEST(Parameters, CutoffsFollowFromBitsAndSearchSpace) {
  SearchOptions options(kQuorlp);
  Prepared set({kProtein, kProtein}, options);
  ASSERT_EQ(0, set.status);
  // A round search space makes the cutoff easy to work out by hand. The second context is switched
  // off to show that it gets no cutoff and does not disturb the minimum.
  set.query.info->contexts[0].search_space = 100000000;
  set.query.info->contexts[1].valid = false;

  QuorlHitSavingParameters* hit = nullptr;
  QuorlInitialWordParameters* word = nullptr;
  QuorlExtensionParameters* ext = nullptr;
  ASSERT_EQ(0,
            QuorlHitSavingParametersNew(kQuorlp, options.hit, set.sbp, set.query.info, 300, &hit));
  // The word parameters are derived with the help of the hit parameters, so those must be made
  // first.
  ASSERT_EQ(0, QuorlInitialWordParametersNew(kQuorlp, options.word, hit, nullptr, set.sbp,
                                             set.query.info, 300, &word));
  ASSERT_EQ(0, QuorlExtensionParametersNew(kQuorlp, options.ext, set.sbp, set.query.info, &ext));

  // The lowest score whose e-value is at most 10, with lambda 0.267 and K 0.041.
  const double exact = std::log(0.041 * 1e8 / 10) / 0.267;
  EXPECT_EQ(static_cast<int32_t>(std::ceil(exact)), hit->context_cutoffs[0].cutoff_score);
  EXPECT_EQ(kNoCutoff, hit->context_cutoffs[1].cutoff_score);
  EXPECT_EQ(hit->cutoff_min, hit->context_cutoffs[0].cutoff_score);
  EXPECT_TRUE(hit->restricted_alignment);
  // Bits become a raw score by ln 2 / lambda: 15 * 0.693 / 0.267 = 38.9 and 25 * 0.693 / 0.267 =
  // 64.9, both cut down to whole numbers.
  EXPECT_EQ(38, ext->gap_xdrop);        // 15 bits
  EXPECT_EQ(64, ext->gap_xdrop_final);  // 25 bits
  const Quorl_KarlinBlk& ungapped = set.sbp->kbp_std[0];
  // Words are extended without gaps, so the ungapped block applies here. The formula turns a bit
  // score of 22 back into a raw score, which is why log K is added.
  EXPECT_EQ(static_cast<int32_t>((22 * std::log(2.0) + ungapped.logK) / ungapped.Lambda),
            word->context_cutoffs[0].cutoff_score);
  EXPECT_EQ(16, word->context_cutoffs[0].xdrop);  // 7 bits
  EXPECT_EQ(word->cutoff_min, word->context_cutoffs[0].cutoff_score);

  // A cutoff given by the user replaces the one from the e-value. The update is not handed the
  // options again, so the hit parameters must still refer to them, and the options have to outlive
  // the parameters.
  options.hit->score_cutoff = 70;
  QuorlHitSavingParametersUpdate(kQuorlp, set.sbp, set.query.info, 300, hit);
  EXPECT_EQ(70, hit->context_cutoffs[0].cutoff_score);
  QuorlHitSavingParametersFree(hit);
  QuorlInitialWordParametersFree(word);
  QuorlExtensionParametersFree(ext);
}

// Codes for two bases change the statistics of a query, and so what its X-drops are worth.
TEST(Parameters, XdropsOfAQueryDontDependOnTheOthers) {
  SearchOptions options(kQuorln);
  std::string plain, coded;
  for (int i = 0; i < 60; ++i) {
    plain += "GATTACACGC";
    // R stands for A or G and replaces one A in every ten bases.
    coded += "GATTRCACGC";
  }
  const auto xdrops_of = [&](const std::vector<std::string>& queries) {
    const Prepared set(queries, options);
    QuorlExtensionParameters* ext = nullptr;
    // EXPECT is used because ASSERT cannot leave a function that returns a value.
    EXPECT_EQ(0, QuorlExtensionParametersNew(kQuorln, options.ext, set.sbp, set.query.info, &ext));
    std::vector<std::pair<int32_t, int32_t>> xdrops;
    // A nucleotide query has two contexts, one for each strand.
    for (size_t i = 0; i < 2 * queries.size(); ++i) {
      xdrops.emplace_back(ext->context_xdrops[i].preliminary, ext->context_xdrops[i].final);
    }
    QuorlExtensionParametersFree(ext);
    return xdrops;
  };
  auto one_by_one = xdrops_of({plain});
  const auto of_coded = xdrops_of({coded});
  // If the two queries had the same X-drops, the comparison below would prove nothing.
  EXPECT_NE(one_by_one, of_coded);
  one_by_one.insert(one_by_one.end(), of_coded.begin(), of_coded.end());
  // The contexts of a joint set follow the order of the queries, so its values must be those of
  // the single sets put end to end.
  EXPECT_EQ(xdrops_of({plain, coded}), one_by_one);
}

TEST(Parameters, NucleotideCutoffsFollowFromTheShorterSequence) {
  SearchOptions options(kQuorln);
  Prepared set({std::string(30, 'A') + "CGTTGCATGTCAGTCCATGGCTAGCTAACG" + std::string(40, 'T')},
               options);
  ASSERT_EQ(0, set.status);
  QuorlQueryInfo& info = *set.query.info;
  // The expected word cutoffs below contain only lengths and no search space. A space of 2^50
  // makes the hit cutoffs high, well above what such short sequences need.
  info.contexts[0].search_space = info.contexts[1].search_space = int64_t{1} << 50;
  QuorlHitSavingParameters* hit = nullptr;
  ASSERT_EQ(0, QuorlHitSavingParametersNew(kQuorln, options.hit, set.sbp, &info, 300, &hit));
  const Quorl_KarlinBlk& block = set.sbp->kbp_gap[0];
  // The second number is the smaller of the subject length and 200, which is both strands of the
  // 100 letters in the query. A subject of 150 therefore counts as 150 * 150, and one of 1000 as
  // 1000 * 200.
  for (const auto& [subject_length, other] : {std::pair{150, 150}, {1000, 200}}) {
    QuorlInitialWordParameters* word = nullptr;
    ASSERT_EQ(0, QuorlInitialWordParametersNew(kQuorln, options.word, hit, nullptr, set.sbp, &info,
                                               subject_length, &word));
    const int32_t expected = static_cast<int32_t>(
        std::ceil(std::log(block.K * subject_length * other / 0.05) / block.Lambda));
    EXPECT_EQ(expected, word->context_cutoffs[0].cutoff_score);
    // Whole-number division drops the rest, so cutoffs of 10 and 11 both give 6.
    EXPECT_EQ(expected * 6 / 10, word->context_cutoffs[0].reduced_cutoff);
    EXPECT_EQ(4, word->packed_score_table[0]);
    // The index packs the comparison of four bases, two bits each, where 00 is a match. Here two
    // pairs are 00 and two are not, which gives 2 * 1 - 2 * 3 = -4.
    EXPECT_EQ(2 - 2 * 3, word->packed_score_table[0b01001000]);
    QuorlInitialWordParametersFree(word);
  }
  for (const int32_t end : {8000, 8001}) {
    // Just the recorded length changes, so that the last context ends at 8000 or one letter later.
    // This is the border where the diagonals move to a hash table.
    info.contexts[1].query_length = end - info.contexts[1].query_offset;
    QuorlInitialWordParameters* word = nullptr;
    QuorlInitialWordParametersNew(kQuorln, options.word, hit, nullptr, set.sbp, &info, 300, &word);
    EXPECT_EQ(end > 8000, word->use_diag_hash);
    QuorlInitialWordParametersFree(word);
  }
  QuorlHitSavingParametersFree(hit);
}

TEST(Parameters, IntronsDecideOnLinking) {
  // Introns are given in bases and kept in codons: 302 bases hold 100 whole codons, and 2 bases
  // hold none, which turns linking off. Zero asks for the default of 40. INT32_MIN stands for
  // negative values, where careless arithmetic would overflow.
  const std::pair<int32_t, int32_t> cases[] = {{0, 40}, {302, 100}, {2, -1}, {INT32_MIN, -1}};
  for (const auto& [intron, expected] : cases) {
    SearchOptions options(kQuorlx);
    options.hit->intron_max = intron;
    Prepared set({"ATGAAAACCGCGTATATTGCGAAACAGCGTCAGATTAGCTTTGTGAAAAGCCATTTTAGCCGTCAGCTG"},
                 options);
    ASSERT_EQ(0, set.status);
    QuorlHitSavingParameters* hit = nullptr;
    QuorlHitSavingParametersNew(kQuorlx, options.hit, set.sbp, set.query.info, 300, &hit);
    // The value -1 stands for parameters without linking.
    EXPECT_EQ(expected, hit->link_params ? hit->link_params->intron_max : -1);
    EXPECT_EQ(expected > 0, hit->sum_statistics);
    QuorlHitSavingParametersFree(hit);
  }
}

TEST(Parameters, GapCostsBeyondAnyScoreStillCost) {
  const std::string query = "GATTACAGGCTTAACCGTATCGGATCCTTAGCAAGTCTGA";
  SearchOptions options(kQuorln);
  testing::MemoryDatabase database({query.substr(0, 20) + "T" + query.substr(20)}, false);
  // Added to the cost of opening, this would overflow 32 bits. A sum that became negative would
  // turn every gap into a gain.
  options.score->gap_extend = INT32_MAX;
  const testing::SearchOutcome found = testing::search({query}, database, options);
  ASSERT_FALSE(found.hsps().empty());
  // The inserted T equals letter 20 of the query, so it extends the match of the last 20 letters
  // to 21. Bridging the two halves with a gap would align all 40 letters, so a higher score would
  // mean that the gap came too cheap.
  EXPECT_EQ(found.hsps()[0]->score, 21);  // up to the letter that is too many
}

TEST(EffectiveLengths, AUserDatabaseLengthIsNotAdjusted) {
  SearchOptions options(kQuorlp);
  Prepared set({kProtein, kProtein}, options);
  // Returns the space of the second query, as computed for a database of 1000 sequences.
  const auto space = [&](int64_t db_length, Quorl_Message** messages = nullptr) {
    const QuorlEffectiveLengthsParameters params = {options.eff_len, db_length, 1000};
    QUORL_CalcEffLengths(kQuorlp, options.score, &params, set.sbp, set.query.info, messages);
    return set.query.info->contexts[1].search_space;
  };
  const int64_t adjusted = space(1000000);
  // The length adjustment is filled in by the call above, so it must not be read earlier.
  const QuorlContextInfo& context = set.query.info->contexts[1];
  const int64_t effective_query = context.query_length - context.length_adjustment;
  // The adjustment is taken off the query once and off the database once per sequence. An
  // adjustment of 50 would leave 950,000 of the million letters.
  EXPECT_EQ((1000000 - 1000 * static_cast<int64_t>(context.length_adjustment)) * effective_query,
            adjusted);
  options.eff_len->db_total_length = 1000000;
  // A length set by the user wins over the real one, here 5, and is used in full. The query is
  // still shortened as before.
  EXPECT_EQ(1000000 * effective_query, space(5));

  const int64_t given = 123456;
  // One value is given for two queries. The second query has to share it, which is worth a single
  // warning that names context 1.
  QUORL_FillEffectiveLengthsOptions(options.eff_len, 0, 0, &given, 1);
  Quorl_Message* messages = nullptr;
  EXPECT_EQ(given, space(1000000, &messages));
  EXPECT_STREQ("One search space is being used for multiple sequences", messages->message);
  EXPECT_EQ(1, messages->context);
  EXPECT_EQ(nullptr, messages->next);
  Quorl_MessageFree(messages);
}

TEST(SetUp, FailsWhenNoContextHasStatistics) {
  SearchOptions options(kQuorlp);
  // X carries no composition to compute statistics from. Such a query is passed over when others
  // in the set are good, but here it is alone, so the set-up must fail and say why.
  Prepared set({"XXXXXXXXXXXXXXXXXXXX"}, options);
  EXPECT_NE(0, set.status);
  EXPECT_NE(nullptr, set.messages);
}

}  // namespace
}  // namespace quorl

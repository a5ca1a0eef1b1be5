/*
 * Turns a query, a program name and options into a search block that is ready to run: contexts,
 * score statistics, effective lengths, cutoffs and word tables. The entry points get a block,
 * settle the size of the database or single subject, and pass through finish into
 * QUORLSetUpSearchInternalByLoc. Its steps build on each other: scores come before statistics,
 * statistics before the search space, the search space before cutoffs, and word indexing comes
 * last. Greedy searches branch off early to a shorter path. A failed set-up mostly leaves a block
 * with query_invalid set instead of a null pointer, so callers must look at both.
 * use_position_scores later switches a finished block to position-based scores and indexes its
 * words again.
 */
#include "legacy_engine/front/search_setup.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <thread>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/front/query_contexts.h"
#include "legacy_engine/greedy/query_set_up.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/id_restriction.h"
#include "legacy_engine/stats/cutoffs.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/query_words.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "search_api/genetic_codes.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/options.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/parameters.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr double kLn2 = 0.6931471805599453;
constexpr double kUsualXDrop = 10;    // bits of ungapped extension, when none is given
constexpr int32_t kUsualIntron = 40;  // codons between linked HSPs

void complain(QuorlSearchBlk* search, const char* function, const std::string& text,
              int16_t level = kQuorlError) {
  QuorlConstructErrorMessage(function, text, level, &search->error_list);
}

void complain_of_letters(QuorlSearchBlk* search, const char* function, const std::string& text) {
  complain(search, function, text);
  // The mark goes on the entry that complain has just added, so nothing may be appended between
  // the two steps.
  search->error_list.back().lacks_letters = true;
}

// The residues of a genetic code, 0 for the standard one; null when there is no such code.
const uint8_t* code_table(int32_t code) {
  // Registering comes before the lookup, and a code that can't be registered gives null, which
  // ends the set-up.
  if (code == 0) code = 1;
  return register_genetic_code(code) == 0 ? GenCodeSingletonFind(uint32_t(code)) : nullptr;
}

// The length of the query as the statistics see it.
int32_t statistical_length(uint8_t program, int32_t length) {
  // Whole codons only: 100 nucleotides count as 33.
  return translates_query(program) ? length / 3 : length;
}

// For quorlx with contexts 0 to 5 this gives 6, and for tquorlx with the same contexts 18 * 6 =
// 108. The context range must be settled first, so set_query_contexts runs before it.
int16_t context_factor(const QuorlSearchBlk& search) {
  const int16_t contexts = int16_t(search.last_context - search.first_context + 1);
  switch (search.program) {
    case kLegacyQuorlx:
      return contexts;
    case kLegacyTquorln:
    case kLegacyPsitquorln:
      return 6;
    case kLegacyTquorlx:
      return int16_t(18 * contexts);
    default:
      return 1;
  }
}

bool set_scores(QUORL_ScoreBlk* block, const QUORL_OptionsBlk& options, int32_t query_length,
                QuorlErrorList* errors) {
  // The fill below gets only the block and a name, so residues, penalty, reward and the file flag
  // must all be in the block before it. Without a matrix name a nucleotide block still passes
  // BLOSUM62 along, but matrix_from_file is then false.
  QuorlScoreSetAmbigRes(block, block->is_protein ? 'X' : 'N');
  block->matrix_from_file = block->is_protein || (options.matrix_name && *options.matrix_name);
  block->mismatch_penalty = options.mismatch_score;
  block->match_reward = options.match_score;
  block->query_length = query_length;
  const char* matrix = options.matrix_name ? options.matrix_name : "BLOSUM62";
  if (QuorlScoreBlkMatFill(block, matrix) == 0) return true;
  post_error("", SEV_WARNING, 0, 0, "QuorlScoreBlkMatFill returned non-zero status");
  QuorlConstructErrorMessage(nullptr, std::string("There is no score matrix ") + matrix,
                             kQuorlError, errors);
  return false;
}

// 0, or another status after messages.
int16_t find_gapped_parameters(QUORL_ScoreBlk* block, const QUORL_OptionsBlk& options,
                               const Quorl_KarlinBlk& ungapped, Quorl_KarlinBlk* gapped,
                               QuorlErrorList* errors) {
  // Protein costs are looked up by matrix name, while nucleotide costs depend on match and
  // mismatch scores and on the ungapped parameters, which must therefore be valid by then. The
  // nucleotide call also gets the address of round_down and so can change the block as well as the
  // result.
  if (block->is_protein) {
    return QuorlKarlinBlkGappedCalcEx(gapped, options.gap_open_cost, options.gap_extend_cost,
                                      options.decline_cost, block->matrix_name.c_str(), errors);
  }
  return QuorlKarlinBlkNuclGappedCalc(gapped, options.gap_open_cost, options.gap_extend_cost,
                                      options.match_score, options.mismatch_score, &ungapped,
                                      &block->round_down, errors);
}

// The ungapped parameters of a context. False when its letters have none.
bool set_ungapped_parameters(QuorlSearchBlk* search, int32_t context) {
  const QUORL_SequenceBlk& query = *search->contexts[context].query;
  // Of the joined strands of a nucleotide query the first one is enough.
  const bool joined = search->program == kLegacyQuorln && context < search->last_context;
  // The first context's sequence holds both strands, so its own length would count the letters
  // twice. The next context's length limits the count to one strand. A last context has no
  // successor, which the test for joined rules out.
  const int32_t length = joined ? search->contexts[context + 1].query->length : query.length;
  return QuorlScoreBlkFill(search->score_block.get(), query.sequence, length, context) == 0;
}

bool set_gapped_parameters(QuorlSearchBlk* search, const QUORL_OptionsBlk& options,
                           int32_t context) {
  QUORL_ScoreBlk& block = *search->score_block;
  Quorl_KarlinBlk& gapped = block.kbp_gap_std[context];
  const int16_t status =
      find_gapped_parameters(&block, options, block.kbp_std[context], &gapped, &search->error_list);
  // Proteins keep a second copy among the psi parameters, because use_position_scores later makes
  // kbp_gap_psi the set in use.
  if (block.is_protein) block.kbp_gap_psi[context] = gapped;
  return status == 0;
}

// Lets a reading frame have no hits. Its parameters may be looked at all the same.
void leave_out(QuorlSearchBlk* search, int32_t context) {
  QUORL_ScoreBlk& block = *search->score_block;
  // Standard parameters stand in for the failed ones. The frame left out may be the first context,
  // whose parameters set_search_space and set_gapped_scores read for the whole search.
  block.kbp_std[context] = block.kbp_psi[context] = QuorlKarlinBlkStandardCalcEx(block);
  search->contexts[context].indexed.clear();
  search->contexts[context].lookup_masked = true;
}

// Collects the failed contexts first and judges them afterwards, because whether a failure is
// fatal depends on how many of the others succeeded.
bool set_statistics(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  std::vector<int32_t> failed;
  bool valid = true;
  for (int32_t i = search->first_context; i <= search->last_context; ++i) {
    if (!set_ungapped_parameters(search, i)) failed.push_back(i);
    // The call stands before "&& valid" so that it runs for each context even after one has
    // failed. The other way round, later contexts would keep unfilled gapped parameters and their
    // messages would be missing.
    if (options.gapped) valid = set_gapped_parameters(search, options, i) && valid;
  }
  // Filters often mask one of the frames of a short query. The others are searched.
  const auto contexts = static_cast<size_t>(search->last_context - search->first_context) + 1;
  // If two of six frames fail, they are left out and the search goes on. If all six fail, or the
  // program doesn't translate its query, each failed context adds a message and the result is
  // false.
  const bool has_others = translates_query(search->program) && failed.size() < contexts;
  for (const int32_t context : failed) {
    if (has_others) {
      leave_out(search, context);
    } else {
      complain_of_letters(search, "QUORLSetUpSearch",
                          "Could not calculate extreme-value parameters, check the query sequence");
      valid = false;
    }
  }
  return valid;
}

// The parameters in use, and those of translated queries held to what usual proteins have.
bool choose_statistics(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  QUORL_ScoreBlk& block = *search->score_block;
  // Later steps read the parameters through kbp and kbp_gap. They start as the standard sets, and
  // use_position_scores changes them to the psi sets.
  block.kbp = block.kbp_std;
  block.kbp_gap = block.kbp_gap_std;
  // Nucleotide searches stop here, since the matrix check and the ideal protein parameters below
  // don't concern them.
  if (search->program == kLegacyQuorln) return true;
  if (options.gapped) {
    if (Quorl_GetMatrixValues(block.matrix_name.c_str()).empty()) {
      complain(search, "QUORLSetUpSearch", "matrix " + block.matrix_name + " is not supported\n");
      return false;
    }
    if (!block.kbp_ideal) block.kbp_ideal = QuorlKarlinBlkStandardCalcEx(block);
  }
  if (translates_query(search->program)) {
    QuorlKarlinBlkStandardCalc(&block, search->first_context, search->last_context);
  }
  return true;
}

// How much shorter sequences count, because alignments can't begin at their ends.
int32_t length_adjustment(const QUORL_OptionsBlk& options, uint8_t program, const char* matrix,
                          const Quorl_KarlinBlk& ungapped, const Quorl_KarlinBlk& gapped,
                          int32_t query_length, int64_t db_length, int32_t sequence_count) {
  int32_t adjustment = 0;
  // Both cases use the same formula with a ratio alpha / Lambda and an offset beta. Without gaps
  // alpha is Lambda / H, so the ratio becomes 1 / H and beta is 0.
  if (!options.gapped) {
    QuorlComputeLengthAdjustment(ungapped.K, ungapped.logK, 1 / ungapped.H, 0, query_length,
                                 db_length, sequence_count, &adjustment);
    return adjustment;
  }
  double alpha = 0, beta = 0;
  if (program == kLegacyQuorln) {
    QuorlKarlinGetNuclAlphaBeta(options.match_score, options.mismatch_score, options.gap_open_cost,
                                options.gap_extend_cost, &ungapped, true, &alpha, &beta);
  } else {
    getAlphaBeta(matrix, &alpha, &beta, true, options.gap_open_cost, options.gap_extend_cost);
  }
  QuorlComputeLengthAdjustment(gapped.K, gapped.logK, alpha / gapped.Lambda, beta, query_length,
                               db_length, sequence_count, &adjustment);
  return adjustment;
}

// Example: 1,000 sequences with 1,000,000 letters, a query of 250 and an adjustment of 50 give an
// effective database of 1,000,000 - 50,000 = 950,000, an effective query of 200 and a search space
// of 190,000,000. The first context's parameters serve for all contexts. query_length is in codons
// for translated queries.
void set_search_space(QuorlSearchBlk* search, const QUORL_OptionsBlk& options,
                      int32_t query_length) {
  const QUORL_ScoreBlk& block = *search->score_block;
  const int32_t first = search->first_context;
  const int32_t adjustment = length_adjustment(options, search->program, block.matrix_name.c_str(),
                                               block.kbp[first], block.kbp_gap[first], query_length,
                                               search->db_length, search->db_seq_count);
  search->length_adjustment = std::max(adjustment, 0);
  // A value other than 0 was given by the user as the effective length and is kept as it is.
  if (search->db_length_eff == 0) {
    // The lower limit matters when sequences are shorter than the adjustment. Ten sequences with
    // 300 letters in all and an adjustment of 50 would give 300 - 500 = -200; the result is 10 for
    // proteins and 1 for quorln.
    const int64_t shortest = search->program == kLegacyQuorln ? 1 : search->db_seq_count;
    search->db_length_eff = std::max(
        search->db_length - int64_t(search->db_seq_count) * search->length_adjustment, shortest);
  }
  const int32_t effective_length = std::max(query_length - search->length_adjustment, 1);
  for (int32_t i = first; i <= search->last_context; ++i) {
    search->contexts[i].query->effective_length = effective_length;
  }
  // Only 0 asks for a calculation. override_sizes has already stored a search space given in the
  // options, and that one wins.
  if (search->search_space == 0) {
    search->search_space = double(search->db_length_eff) * effective_length;
  }
}

// The longest gap between linked HSPs of translations, in codons; 0 links none.
int32_t longest_intron(const QUORL_OptionsBlk& options) {
  // A gapped search with 0 gets the usual 40 codons. Otherwise the nucleotides are turned into
  // codons after taking off 2: 122 gives 40, 5 gives 1, and anything below 5 gives 0, which links
  // nothing.
  if (options.gapped && options.max_intron == 0) return kUsualIntron;
  return (std::max(options.max_intron, 2) - 2) / 3;
}

// Two hits lie no further apart than the longest subject is long, and a wider window takes memory
// for each context. Usual ones stay as they are given.
int32_t widest_window(const QuorlSearchBlk& search) {
  constexpr int32_t kUsual = 1000;
  // With a database the limit starts at 1000 and grows to the longest sequence of any volume, so
  // volumes with longest sequences of 600 and 4000 allow 4000, as far as kWidestWindow permits.
  // Without a database kWidestWindow itself is the limit.
  int32_t widest = search.database ? kUsual : kWidestWindow;
  for (const ReadDBFILE& volume : each(search.database.get())) {
    widest = std::max(widest, readdb_get_maxlen(&volume));
  }
  return std::min(widest, kWidestWindow);
}

// Carries the options into the block and settles how they depend on each other. It must run before
// set_gapped_scores, which reads sum_statistics and cutoff_s, and before check_word_length, which
// reads multiple_hits.
void copy_parameters(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  QUORL_ParameterBlk& parameters = search->parameters;
  parameters.filter_string = options.filter_spec ? options.filter_spec : "";
  // Out-of-frame alignment takes effect only when all three conditions hold; otherwise the option
  // is dropped without a message.
  parameters.is_ooframe =
      options.frame_shift_alignment && options.gapped && search->program == kLegacyQuorlx;
  constexpr int32_t kHighestCost = 1 << 24;  // no alignment has a gap of it, and sums still hold
  parameters.shift_pen = std::min(options.frame_shift_cost, kHighestCost);

  parameters.perform_culling = options.cull;
  parameters.hsp_range_max = options.cull_keep;

  parameters.gapped = options.gapped;
  parameters.skip_reevaluation = options.skip_reevaluation;
  parameters.sum_statistics = options.use_sum_statistics;
  // True when exactly one side is translated, as in quorlx and tquorln. With both or neither
  // translated, longest_intron isn't set here.
  if (translates_subject(search->program) != translates_query(search->program)) {
    parameters.longest_intron = longest_intron(options);
    // A gapped search whose intron limit comes out as 0 codons, for example from a max_intron of
    // 3, has nothing to link, so sum statistics are switched off. This also affects the choice of
    // cutoff_s2 in set_gapped_scores.
    if (options.gapped && parameters.longest_intron == 0) parameters.sum_statistics = false;
  }
  parameters.first_db_seq = options.oid_from;
  parameters.final_db_seq = options.oid_to;

  parameters.cutoff_e = options.expect_value;
  // A raw score in the options goes before the E-value, and 0 means that none was given. So
  // exactly one of cutoff_s_set and cutoff_e_set is true, and the same holds for the pair of
  // cutoff_s2 and cutoff_e2. use_position_scores relies on these flags to tell given cutoffs from
  // calculated ones.
  if (options.cutoff_s == 0) parameters.cutoff_e_reported = reported_evalue(options);
  parameters.cutoff_s = options.cutoff_s;
  parameters.cutoff_s_set = options.cutoff_s != 0;
  parameters.cutoff_e_set = options.cutoff_s == 0;
  parameters.cutoff_e2 = options.ungapped_evalue;
  parameters.cutoff_s2 = options.ungapped_cutoff_s;
  parameters.cutoff_s2_set = options.ungapped_cutoff_s != 0;
  parameters.cutoff_e2_set = options.ungapped_cutoff_s == 0;

  parameters.number_of_threads =
      QelThreadsAvailable() ? std::max<int16_t>(options.thread_count, 1) : int16_t(1);
  parameters.gap_decay_rate = options.link_decay;
  parameters.gap_prob = options.link_small_gap_weight;
  parameters.gap_size = options.link_window;
  parameters.number_of_bits = options.first_pass_bits;
  parameters.fixed_second_cutoff = options.linking_option;
  parameters.large_gaps_only = options.param_flag_c;
  parameters.two_pass = options.two_passes;
  parameters.gap_open = std::min(options.gap_open_cost, kHighestCost);
  parameters.gap_extend = std::min(options.gap_extend_cost, kHighestCost);
  parameters.decline_align = options.decline_cost;
  parameters.discontinuous = options.decline_enabled;
  parameters.hsp_num_max = options.max_hsps_per_subject;
  parameters.total_hsp_limit = options.max_aligned_subjects;
  parameters.inclusion_evalue = options.inclusion_evalue;
  parameters.pseudo_count_const = options.pseudocount;
  parameters.pssm_inclusion_flag = options.param_flag_e;
  parameters.compo_flag = options.compo_flag;
  parameters.all_subject_ids = options.all_subject_ids;
  parameters.threshold_second = options.word_threshold;
  // A negative window becomes 0, which turns multiple_hits off below. check_word_length then asks
  // for one word length instead of two.
  parameters.window_size = std::clamp(options.two_hit_window, 0, widest_window(*search));
  // Without a window one hit is enough.
  parameters.multiple_hits = options.two_hit_only && parameters.window_size > 0;
}

// X-drops and trigger of the gapped extension, from bits to raw scores.
void set_gapped_scores(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  QUORL_ParameterBlk& parameters = search->parameters;
  const QUORL_ScoreBlk& block = *search->score_block;
  const Quorl_KarlinBlk& ungapped = block.kbp[search->first_context];
  const bool proteins = options.gapped && search->program != kLegacyQuorln;
  // Gapped protein extensions use the gapped Lambda; nucleotide and ungapped searches use the
  // ungapped one. The trigger below is a score of ungapped hits and so uses ungapped parameters in
  // every case.
  const double lambda = proteins ? block.kbp_gap[search->first_context].Lambda : ungapped.Lambda;
  parameters.gap_x_dropoff = gapped_xdrop_score(options.gapped_xdrop, lambda);
  // The final X-drop is never below the preliminary one, so the last extension doesn't give up
  // earlier than the one that found the alignment.
  parameters.gap_x_dropoff_final =
      std::max(gapped_xdrop_score(options.final_xdrop, lambda), parameters.gap_x_dropoff);
  // A bit score becomes a raw score by (bits * ln 2 + ln K) / Lambda. With 22 bits, Lambda 0.3176
  // and logK -2.01 that is (15.25 - 2.01) / 0.3176 = 41.7, cut to 41.
  parameters.gap_trigger =
      int32_t((options.gap_trigger_bits * kLn2 + ungapped.logK) / ungapped.Lambda);
  // Gapped protein searches replace any cutoff_s2 from the options by the trigger. Other searches
  // take cutoff_s unless sum statistics are on, in which case the value from copy_parameters
  // stays.
  if (proteins) {
    parameters.cutoff_s2 = int32_t(parameters.gap_trigger);
  } else if (!parameters.sum_statistics) {
    parameters.cutoff_s2 = parameters.cutoff_s;
  }
}

// Must run after every step that calculates or compares raw scores, and only once, since each run
// multiplies again. Products are cut towards zero: a cost of 11 becomes 352 with factor 32, and 5
// with factor 0.5. Gap costs were held to 1 << 24 before, which leaves room for factors up to 127
// within 32 bits.
void scale_scores(QUORL_ParameterBlk* parameters, double factor) {
  parameters->scaling_factor = factor;
  for (int32_t* score :
       {&parameters->gap_open, &parameters->gap_extend, &parameters->dropoff_first,
        &parameters->dropoff_second, &parameters->gap_x_dropoff, &parameters->gap_x_dropoff_final,
        &parameters->decline_align, &parameters->cutoff_s, &parameters->cutoff_s_first,
        &parameters->cutoff_s2, &parameters->cutoff_s2_first_limit,
        &parameters->cutoff_s2_second_limit, &parameters->cutoff_s2_max}) {
    *score = int32_t(*score * factor);
  }
  parameters->gap_trigger *= factor;
}

// Good alignments of distant relatives can be made of weak matches alone. So those have a looser
// limit than alignments, and to try which of them gain by gaps costs little.
void admit_weak_matches(QuorlSearchBlk* search) {
  constexpr double kStrictest = 2;
  QUORL_ParameterBlk& parameters = search->parameters;
  // Only gapped, non-greedy nucleotide searches qualify. Cutoffs given by the user stay untouched,
  // and an E-value limit of 2 or more is already as loose as the one tried here.
  if (search->program != kLegacyQuorln || !parameters.gapped || parameters.greedy_params ||
      parameters.cutoff_s_set || parameters.cutoff_s2_set || parameters.cutoff_e >= kStrictest) {
    return;
  }
  // The score starts at its lowest value so that the E-value of 2 decides the cutoff over the
  // whole search space.
  int32_t cutoff = 1;
  double evalue = kStrictest;
  QuorlCutoffs(&cutoff, &evalue, &search->score_block->kbp_gap[search->first_context],
               search->search_space, false, 0);
  // The limit is only ever lowered. If the usual cutoff is 30 and E-value 2 gives 22,
  // cutoff_s2_max becomes 22 and cutoff_without_gaps keeps the 30. If the usual cutoff is 20,
  // nothing changes.
  const int32_t usual = std::min(parameters.cutoff_s2_max, parameters.cutoff_s2_second_limit);
  if (cutoff >= usual) return;
  parameters.cutoff_without_gaps = usual;
  parameters.cutoff_s2_max = cutoff;
}

bool check_word_length(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  // The strands of nucleotides stand behind each other.
  const int32_t length = search->program == kLegacyQuorln ? query.source_length : query.length;
  // Two hits need room for two words side by side: with word length 3 the query must have at least
  // 6 letters.
  if (search->parameters.multiple_hits) {
    if (length >= 2 * options.word_length) return true;
    complain_of_letters(search, "Quorl", "Query must be at least twice wordsize for two hit mode");
  } else {
    if (length >= options.word_length) return true;
    complain_of_letters(search, "Quorl",
                        "Query length " + std::to_string(length) + " is less than wordsize " +
                            std::to_string(options.word_length));
  }
  return false;
}

// Fills the word tables from every context.
bool index_words(QuorlSearchBlk* search) {
  const bool nucleotides = search->program == kLegacyQuorln;
  // The second-pass finder is the one filled. It is null for non-nucleotide blocks that share
  // their words, and then there is nothing to index and the result is success.
  search->current_finder = search->second_pass_finder.get();
  if (!search->current_finder) return true;
  // The first context of a nucleotide query already holds the joined strands, so going on to the
  // next one would index the second strand twice.
  const int32_t last = nucleotides ? search->first_context : search->last_context;
  for (int32_t i = search->first_context; i <= last; ++i) {
    const int32_t length = search->contexts[i].query->length;
    // A negative end means the end of the query. Both limits are held to the length of the
    // context: with 300 letters, a range from 50 to 1000 becomes 50 to 300.
    const bool to_end = search->whole_query || search->required_end < 0;
    const int32_t end = to_end ? length : std::min(search->required_end, length);
    const int32_t start = search->whole_query ? 0 : std::clamp(search->required_start, 0, length);
    const int32_t threshold = search->parameters.threshold_second;
    const int16_t status = nucleotides ? QuorlNtFindWords(search, start, end, i)
                           : search->position_based
                               ? QuorlNewFindWords(search, start, end, threshold, i)
                               : QuorlFindWords(search, start, end, threshold, i);
    if (!report_words(search, i, status)) return false;
  }
  // Comes after the loop because it works on the table that all contexts have filled. Blocks that
  // share their words skip it.
  return search->shares_words || lookup_position_aux_destruct(search->current_finder->lookup.get());
}

// Several queries at once, whose statistics are their own.
bool QgreedySetUpSearchInternalByLoc(QuorlSearchBlk* search, const SeqLoc* queries,
                                     const QUORL_OptionsBlk& options) {
  // Contexts come first because the letter count for the scores is read from the first of them.
  // Statistics and word tables are left to finish_greedy_set_up, so none of the later steps of
  // QUORLSetUpSearchInternalByLoc run for greedy searches.
  set_greedy_contexts(search, queries, options);
  const int32_t letters = search->contexts[search->first_context].query->length;
  if (!set_scores(search->score_block.get(), options, letters, &search->error_list)) return false;
  copy_parameters(search, options);
  return finish_greedy_set_up(search, options);
}

// All that the search needs besides its database. False when it can't run.
bool QUORLSetUpSearchInternalByLoc(QuorlSearchBlk* search, const SeqLoc* query,
                                   QUORL_OptionsBlk* options) {
  if (!query) {
    post_error("", SEV_FATAL, 1, 0, "Query is NULL\n");
    return false;
  }
  if (search->program == 0) {
    post_error("", SEV_FATAL, 1, 0, "Only quorln, quorlp, quorlx, tquorln tquorlx is allowed\n");
    return false;
  }
  // An explicit filter string goes before the filter bits. The string is written into the options
  // themselves, before the greedy branch, so that both paths find it.
  if (!options->filter_spec && options->filter_bits != 0) {
    options->filter_spec = Qel_StringSave(QuorlConstructFilterString(options->filter_bits).c_str());
  }
  if (options->greedy) return QgreedySetUpSearchInternalByLoc(search, query, *options);
  // Both codes must exist as soon as either side is translated, so quorlx also fails on an unknown
  // subject code.
  if (translates_query(search->program) || translates_subject(search->program)) {
    search->query_genetic_code = code_table(options->query_gencode);
    search->db_genetic_code = code_table(options->subject_gencode);
    if (!search->query_genetic_code || !search->db_genetic_code) {
      complain(search, "QUORLSetUpSearch", "There is no such genetic code");
      return false;
    }
  }
  const int32_t query_length = SeqLocLen(query);
  if (!set_query_contexts(search, query, query_length, *options)) return false;
  search->context_factor = context_factor(*search);
  if (!set_scores(search->score_block.get(), *options, query_length, &search->error_list))
    return false;
  copy_parameters(search, *options);
  // The result is held back so that choose_statistics still runs and can add its own message
  // before the set-up ends.
  const bool valid = set_statistics(search, *options);
  if (!choose_statistics(search, *options) || !valid) return false;
  set_search_space(search, *options, statistical_length(search->program, query_length));
  set_gapped_scores(search, *options);
  // The whole query is meant only by the exact pair 0 and -1. index_words reads these three
  // fields, so they must be set before it and stay valid for use_position_scores, which indexes
  // again.
  search->whole_query = options->query_from == 0 && options->query_to == -1;
  search->required_start = options->query_from;
  search->required_end = options->query_to;

  // The usual value is written back to the options. A later use_position_scores with the same
  // options then passes the same X-drops.
  for (double* xdrop : {&options->ungapped_xdrop_first, &options->ungapped_xdrop}) {
    if (*xdrop == 0) *xdrop = kUsualXDrop;
  }
  if (quorl_set_parameters(search, options->ungapped_xdrop_first, options->ungapped_xdrop,
                           s_ComputeAverageLength(*search), search->search_space) != 0) {
    return false;
  }
  // This compares unscaled cutoffs with an unscaled score, so it must stand between
  // quorl_set_parameters and scale_scores.
  admit_weak_matches(search);
  if (options->matrix_scale == 0) options->matrix_scale = 1;
  if (options->matrix_scale != 1) scale_scores(&search->parameters, options->matrix_scale);

  renew_results(search);
  if (!check_word_length(search, *options)) return false;
  // The thread lasts as long as the indexing: the destructor of std::jthread asks it to stop and
  // joins it on return. Without a named variable it would end before index_words starts.
  const std::jthread watcher = start_index_thread(*search);
  return index_words(search);
}

// Limits the search to the subjects that lists allow, and takes the size of what is left. False
// when a list can't be read.
bool restrict_database(QuorlSearchBlk* search, const EngineQuery& what,
                       const QUORL_OptionsBlk& options) {
  uint64_t length = 0;
  readdb_get_totals_ex(search->database.get(), &length, &search->db_seq_count, true);
  search->db_length = int64_t(length);
  if (!options.skip_restriction) {
    // Serves when the caller shares no restriction among several searches, and lasts only for this
    // call.
    SharedRestriction own;
    const std::optional<bool> restricted =
        (what.restriction ? what.restriction : &own)->apply(search, options, what.allowed);
    if (!restricted) return false;
    // An empty intersection isn't a failure of this function. It marks the query invalid and
    // returns true, so the caller still gets a block, and finish skips the set-up.
    if (*restricted && !search->thread_info->kx_list) {
      post_error("", SEV_WARNING, 0, 0, "%s",
                 options.greedy ? "Intersection of kxlist and database IDs is empty"
                                : "Intersection of kxlist and QUORL database ID's empty");
      search->query_invalid = true;
    }
  }
  return true;
}

// What the options say of the database's size goes before its own; translated subjects count
// codons.
void override_sizes(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  // Must follow the step that takes the database's own size, or that would overwrite the
  // overrides. For tquorln an override of 3,000,000 nucleotides becomes 1,000,000 codons, and a
  // given search space is divided by 3 as well. Overrides of 0 or less change nothing, and the
  // search space is then 0, which tells set_search_space to calculate it.
  const int32_t unit = translates_subject(search->program) ? 3 : 1;
  if (options.db_length_override > 0) search->db_length = options.db_length_override;
  if (options.db_count_override > 0) search->db_seq_count = options.db_count_override;
  search->search_space = std::max(options.search_space_override, 0.0) / unit;
  search->db_length /= unit;
}

SearchBlockRequest block_request(const char* program, const SeqLoc* query,
                                 const QUORL_OptionsBlk& options) {
  SearchBlockRequest request;
  request.program = program;
  request.word_size = options.word_length;
  request.query_length = SeqLocLen(query);
  request.multiple_hits = options.two_hit_only;
  request.threshold = options.word_threshold;
  request.result_size = QuorlSingleQueryResultSize(options);
  request.window = options.two_hit_window;
  // Greedy searches take several queries in one location, so their context range is counted by a
  // function of its own.
  if (options.greedy) {
    QgreedyGetFirstAndLastContext(query, options.strands, &request.first_context,
                                  &request.last_context);
  } else {
    QuorlGetFirstAndLastContext(QuorlGetProgramNumber(program), query, options.strands,
                                &request.first_context, &request.last_context);
  }
  return request;
}

void finish(QuorlSearchBlk* search, const SeqLoc* query, QUORL_OptionsBlk* options) {
  // Failure isn't returned but kept in query_invalid. A block that is already invalid skips the
  // set-up and gets no second warning.
  if (search->query_invalid || QUORLSetUpSearchInternalByLoc(search, query, options)) return;
  const bool is_greedy_scan = options->greedy && search->database;
  post_error("", SEV_WARNING, 0, 0,
             is_greedy_scan ? "QgreedySetUpSearch failed." : "SetUpQuorlSearch failed.");
  search->query_invalid = true;
}

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

OwnedLocation whole_sequence(const Bioseq* sequence) {
  return OwnedLocation(whole_location(SeqIdFindBest(sequence->id, SEQID_KX)));
}

// Both take over the location of a query that was given as a whole sequence.
std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchWithReadDbInternalMult(const EngineQuery& what,
                                                                       OwnedLocation own,
                                                                       QUORL_OptionsBlk* options,
                                                                       QuorlTickCallback indexing) {
  // Owns the default options until the function returns; options then merely points at them.
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNew(what.program, true));
    options = usual.get();
  }
  SearchBlockRequest request = block_request(what.program, what.query, *options);
  request.database = what.database;
  request.reader = what.reader;
  auto search = QuorlSearchBlkNewExtra(request);
  if (!search) return nullptr;
  // The block takes over the location, so a query made here from a whole sequence lives as long as
  // the block. It is null when the caller keeps the location.
  search->own_query_location = std::move(own);
  search->shares_words = what.shares_words;
  // Without a second-pass finder index_words returns at once, so no tables are built for words
  // that are shared. Nucleotide searches keep their finder.
  if (what.shares_words && search->program != kLegacyQuorln) search->second_pass_finder = nullptr;
  search->thread_info->index_callback = std::move(indexing);
  if (!restrict_database(search.get(), what, *options)) return nullptr;
  override_sizes(search.get(), *options);
  // What the user says of a database is its effective length.
  if (options->db_length_override > 0) search->db_length_eff = search->db_length;
  finish(search.get(), what.query, options);
  return search;
}

std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchEx(const SeqLoc* query, OwnedLocation own,
                                                   const char* program, int64_t db_length,
                                                   std::unique_ptr<QuorlAllWord> words,
                                                   QUORL_OptionsBlk* options) {
  OwnedOptions usual;
  if (!options) {
    usual.reset(QUORLOptionNew(program, true));
    options = usual.get();
  }
  const int32_t query_length = SeqLocLen(query);
  auto search = QuorlSearchBlkNewExtra(block_request(program, query, *options));
  search->own_query_location = std::move(own);
  search->all_words = std::move(words);
  // Without a database the length stands for the subject, and a length of 0 or less is replaced by
  // that of the query. subject.length is taken before override_sizes, so it isn't divided by 3 for
  // translated subjects.
  search->db_length = db_length > 0 ? db_length : query_length;
  search->subject.length = int32_t(search->db_length);
  // Estimates the count as if subjects were as long as the query: 10,000 letters and a query of
  // 300 give 33. It is at least 1, and an empty query doesn't divide by zero.
  search->db_seq_count =
      int32_t(std::max<int64_t>(search->db_length / std::max(query_length, 1), 1));
  override_sizes(search.get(), *options);
  finish(search.get(), query, options);
  return search;
}

}  // namespace

std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchByLocWithReadDbEx(const EngineQuery& what,
                                                                  QUORL_OptionsBlk* options,
                                                                  QuorlTickCallback indexing) {
  // The null location means that the caller keeps ownership of what.query.
  return QUORLSetUpSearchWithReadDbInternalMult(what, nullptr, options, std::move(indexing));
}

std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchWithReadDb(const Bioseq* query, EngineQuery what,
                                                           QUORL_OptionsBlk* options,
                                                           QuorlTickCallback indexing) {
  if (!query) return nullptr;
  // what.query points to the location that whole owns. Moving whole hands over the same location,
  // so the pointer stays valid for the call.
  OwnedLocation whole = whole_sequence(query);
  what.query = whole.get();
  return QUORLSetUpSearchWithReadDbInternalMult(what, std::move(whole), options,
                                                std::move(indexing));
}

std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearchByLoc(const SeqLoc* query, const char* program,
                                                      int64_t db_length,
                                                      std::unique_ptr<QuorlAllWord> words,
                                                      QUORL_OptionsBlk* options) {
  if (!query) return nullptr;
  return QUORLSetUpSearchEx(query, nullptr, program, db_length, std::move(words), options);
}

std::unique_ptr<QuorlSearchBlk> QUORLSetUpSearch(const Bioseq* query, const char* program,
                                                 int64_t db_length,
                                                 std::unique_ptr<QuorlAllWord> words,
                                                 QUORL_OptionsBlk* options) {
  if (!query) return nullptr;
  OwnedLocation whole = whole_sequence(query);
  // Read before the call because C++ doesn't fix the order in which arguments are evaluated, and
  // whole may already be empty after the move.
  const SeqLoc* location = whole.get();
  return QUORLSetUpSearchEx(location, std::move(whole), program, db_length, std::move(words),
                            options);
}

// Needs the culling parameters, so it must follow copy_parameters. Old results are replaced rather
// than emptied, so anyone who still shares them keeps them unchanged. Only the common results get
// the culling range; those of single queries get just the size.
void renew_results(QuorlSearchBlk* search) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  search->results = std::make_shared<QUORLResultsStruct>(
      search->result_size, parameters.perform_culling ? parameters.hsp_range_max : 0);
  for (auto& results : search->query_results) {
    results = std::make_shared<QUORLResultsStruct>(search->result_size);
  }
}

int32_t QuorlSingleQueryResultSize(const QUORL_OptionsBlk& options) {
  constexpr int32_t kMost = 1 << 28;  // more than any database has
  // The limit is applied before doubling. Even doubled twice, here and below, 1 << 28 becomes 1 <<
  // 30, which still fits in 32 bits.
  const int32_t wanted = std::min(options.max_subjects, kMost) * (options.composition_mode ? 2 : 1);
  const bool traced_back = options.greedy ? options.greedy_output_kind != 0 : options.gapped;
  // Searches with a traceback keep spare subjects, since the order can change there: 500 wanted
  // gives 550, while 10 gives 20 because the reserve is at most the number wanted.
  return traced_back ? std::min(wanted + 50, 2 * wanted) : wanted;
}

// Estimates a search space without setting up a search, using a temporary score block with one
// context. Lengths are taken as given, with no division by 3 for translated programs. 0 means null
// options, a matrix that can't be filled or gap costs without parameters.
double QUORLCalculateSearchSpace(const QUORL_OptionsBlk* options, int32_t sequence_count,
                                 int64_t db_length, int32_t query_length) {
  if (!options) return 0;
  const uint8_t program = QuorlGetProgramNumber(options->program);
  QUORL_ScoreBlk scores(program == kLegacyQuorln ? kQuorlna : kZorvstdaa, 1);
  if (!set_scores(&scores, *options, query_length, nullptr)) return 0;
  // There is no query sequence to derive parameters from, so the standard ones take their place.
  const Quorl_KarlinBlk ungapped = QuorlKarlinBlkStandardCalcEx(scores);
  Quorl_KarlinBlk gapped = {};
  if (options->gapped &&
      find_gapped_parameters(&scores, *options, ungapped, &gapped, nullptr) != 0) {
    return 0;
  }
  const int32_t adjustment =
      length_adjustment(*options, program, scores.matrix_name.c_str(), ungapped, gapped,
                        query_length, db_length, sequence_count);
  return double(query_length - adjustment) *
         double(db_length - int64_t(sequence_count) * adjustment);
}

// Needs a block that is already set up, with its psi parameters filled. position_based must be set
// before index_words, which picks the word search by it. Results found with the earlier scores are
// replaced, and false means that the block isn't ready for a scan.
bool use_position_scores(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  QUORL_ScoreBlk& block = *search->score_block;
  search->position_based = true;
  block.kbp = block.kbp_psi;
  block.kbp_gap = block.kbp_gap_psi;
  renew_results(search);
  if (!search->shares_words) {
    // Both passes use one new finder, so the words found with the ordinary scores don't mix with
    // the new ones.
    search->first_pass_finder = search->second_pass_finder = QUORL_WordFinderNew(
        block.alphabet_size, options.word_length, /*compression=*/1, /*round_down=*/false);
  }
  if (!index_words(search)) return false;
  if (!search->database) return true;  // the cutoffs of a pair hold with either scores
  QUORL_ParameterBlk& parameters = search->parameters;
  // Cutoffs that the options didn't give go back to 0, so that values from the earlier scores
  // don't stay in force. Given ones are kept.
  if (!parameters.cutoff_s_set) parameters.cutoff_s = 0;
  if (!parameters.cutoff_s2_set) parameters.cutoff_s2 = 0;
  return quorl_set_parameters(search, options.ungapped_xdrop_first, options.ungapped_xdrop,
                              s_ComputeAverageLength(*search), search->search_space) == 0;
}

double s_ComputeAverageLength(const QuorlSearchBlk& search) {
  uint64_t length = 0;
  int32_t count = 0;
  if (readdb_get_totals(search.database.get(), &length, &count) && count > 0) {
    // The division is done in whole numbers before the conversion: 1000 letters in 3 sequences
    // give 333.
    return double(int64_t(length) / count);
  }
  // With a single subject its length is the average. A count above 1 without a database is only an
  // estimate from QUORLSetUpSearchEx, so the fixed values below are used then.
  if (!search.database && search.db_length > 0 && search.db_seq_count == 1) {
    return double(search.db_length);
  }
  return search.program == kLegacyQuorln ? 1000 : 300;
}

}  // namespace quorl

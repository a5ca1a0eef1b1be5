/*
 * Derives the score thresholds of a search from its statistics and the user's limits.
 * quorl_set_parameters() works out the score to report first, because the second cutoff and both
 * drop-offs are bounded by it. CalculateSecondCutoffScore() then refines the limits for linking
 * ungapped HSPs, using the length of each subject. Inputs and results share the parameter block,
 * so a second call of the former starts from what the first one derived.
 */
#include "legacy_engine/stats/cutoffs.h"

#include <algorithm>
#include <cmath>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/stats/link_cutoffs.h"

namespace quorl {
namespace {

constexpr double kLn2 = 0.6931471805599453;

// The whole number of a score that may be beyond any, as a logarithm of nothing is.
int32_t whole(double score) {
  // Converting a double outside the range of int32_t is undefined, hence the clamp. Its lower
  // bound is -INT32_MAX, which can still be negated.
  return static_cast<int32_t>(std::clamp<double>(score, -INT32_MAX, INT32_MAX));
}

// Rounds up: 7 bits with a Lambda of 0.3 are 16.2 and give 17.
int32_t raw_xdrop(double bits, double lambda) { return whole(std::ceil(bits * kLn2 / lambda)); }

// What an ungapped alignment must score in the first pass, unless a number of bits says it.
int32_t first_pass_limit(const Quorl_KarlinBlk& karlin, int32_t query_length, int context_factor) {
  constexpr double kUsualSubject = 25000;
  constexpr double kMaxBits = 21;
  const double single = std::min(std::log(karlin.K * kUsualSubject * query_length) / karlin.Lambda,
                                 kMaxBits * kLn2 / karlin.Lambda);
  // Each part is cut to a whole number by itself. With a Lambda of 0.3, the cap of 21 bits gives
  // 48 and a factor of 6 adds 5, so 53, though the sum before cutting is 54.5.
  return whole(single) + whole(std::log(context_factor) / karlin.Lambda);
}

}  // namespace

int16_t quorl_set_parameters(QuorlSearchBlk* search, double first_xdrop, double second_xdrop,
                             int32_t subject_length, double search_space) {
  if (!search || !search->score_block) return 1;
  const QUORL_ScoreBlk& scores = *search->score_block;
  QUORL_ParameterBlk& parameters = search->parameters;
  if (scores.kbp.empty() || (parameters.gapped && scores.kbp_gap.empty())) return 1;
  const int16_t first = search->first_context;
  const Quorl_KarlinBlk& ungapped = scores.kbp[first];
  const Quorl_KarlinBlk& karlin = parameters.gapped ? scores.kbp_gap[first] : ungapped;
  if (ungapped.Lambda <= 0 || karlin.Lambda <= 0) return 1;
  const int32_t query_length = search->contexts[first].query->length;
  const double decay_rate = parameters.gap_decay_rate;

  // What an alignment must score to be reported.
  int32_t cutoff = parameters.cutoff_s;
  // A score given without an e-value counts alone, so the preset e-value must not take part.
  double evalue = parameters.cutoff_s_set && !parameters.cutoff_e_set ? 0 : parameters.cutoff_e;
  if (parameters.greedy_params) {
    QuorlCutoffs(&cutoff, &evalue, &ungapped, search_space, true, decay_rate);
  } else {
    QuorlCutoffs(&cutoff, &evalue, &karlin, search_space, false, 0);
  }

  // What an ungapped one must score for a second look: a score that the user gave, or one that is
  // common enough between two sequences; never more than the first cutoff.
  const bool score_given = parameters.cutoff_s2_set;
  int32_t cutoff2 = parameters.cutoff_s2;
  double evalue2 = score_given ? 0 : parameters.cutoff_e2;
  // With a first cutoff of 60, a given score of 75 becomes 60 at once, while one of 40 goes
  // through QuorlCutoffs(). Without a given score, an e-value of 0 also means the first cutoff.
  if (score_given ? cutoff < cutoff2 : evalue2 == 0) {
    cutoff2 = cutoff;
  } else {
    const double pair =
        static_cast<double>(subject_length) * std::min(subject_length, query_length);
    QuorlCutoffs(&cutoff2, &evalue2, &karlin, pair, true, decay_rate);
    // At least 1, unless the first cutoff is lower still.
    cutoff2 = std::min(cutoff, std::max(1, cutoff2));
  }
  // Stored before the gap trigger may lower cutoff2.
  parameters.cutoff_s2_max = score_given ? cutoff2 : cutoff;
  parameters.cutoff_s_first = parameters.sum_statistics ? cutoff2 : cutoff;
  if (parameters.gapped && search->program != kLegacyQuorln) {
    // The lower of the two wins: a trigger of 41.8 and a cutoff of 38 both become 38, while with a
    // cutoff of 50 the trigger stays and cutoff2 becomes 41.
    parameters.gap_trigger = std::min<double>(parameters.gap_trigger, cutoff2);
    cutoff2 = whole(parameters.gap_trigger);
  }

  const auto xdrop = [&](double bits, double lambda) {
    // Stored as a negative number and never larger in size than the first cutoff: 17 with a cutoff
    // of 12 gives -12.
    return -std::min(cutoff, raw_xdrop(bits, lambda));
  };
  parameters.dropoff_first = xdrop(first_xdrop, ungapped.Lambda);
  parameters.dropoff_second = xdrop(second_xdrop, ungapped.Lambda);

  parameters.cutoff_s = cutoff;
  parameters.cutoff_e = evalue;
  parameters.cutoff_s2 = cutoff2;
  parameters.cutoff_e2 = evalue2;
  parameters.cutoff_s2_first_limit =
      parameters.number_of_bits == 0
          ? first_pass_limit(ungapped, query_length, search->context_factor)
          : whole(parameters.number_of_bits * kLn2 / ungapped.Lambda);
  parameters.cutoff_s2_second_limit = cutoff2;
  if (!parameters.gapped && !parameters.sum_statistics) {
    // Nothing will add to a single ungapped score here, so it has to reach the full cutoff by
    // itself.
    parameters.cutoff_s2 = parameters.cutoff_s2_max = std::max(cutoff, cutoff2);
  }
  return 0;
}

void CalculateSecondCutoffScore(QuorlSearchBlk* search, int32_t subject_length) {
  QUORL_ParameterBlk& parameters = search->parameters;
  if (parameters.fixed_second_cutoff) {
    // Without a fixed cutoff this limit is written anew below on each call.
    parameters.cutoff_s3 = parameters.cutoff_s2_second_limit;
    parameters.ignore_small_gaps = true;
    return;
  }
  constexpr int kTrimmedEnds = 10;  // of two neighbours, by which they may overlap
  const int16_t first = search->first_context;
  const LinkCutoffs cutoffs =
      linking_cutoffs(search->score_block->kbp[first], search->contexts[first].query->length,
                      subject_length, search->db_length, parameters.gap_size + kTrimmedEnds,
                      parameters.gap_prob, parameters.gap_decay_rate);
  parameters.ignore_small_gaps = !cutoffs.small_gaps;
  // When small gaps count, the limit doesn't go below the gap trigger: 35.6 with a trigger of 41.2
  // gives 41.2, which a scaling factor of 1 turns into 41.
  const double small_gap = cutoffs.small_gaps
                               ? std::max<double>(cutoffs.small_gap, parameters.gap_trigger)
                               : cutoffs.small_gap;
  parameters.cutoff_s2_second_limit = whole(small_gap * parameters.scaling_factor);
  parameters.cutoff_s3 = whole(cutoffs.big_gap * parameters.scaling_factor);
}

}  // namespace quorl

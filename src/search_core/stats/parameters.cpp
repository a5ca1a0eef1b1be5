/*
 * Turns the options of a search into the raw scores that its stages compare with: cutoffs and
 * drop-offs of ungapped and gapped extensions, gap costs and the limits for linking alignments.
 * The functions that create word and hit saving parameters allocate them and then call the
 * matching update, which can be called again for another subject length. Hit saving parameters
 * must exist before word parameters, whose cutoffs are capped by cutoff_score_max.
 * CalculateLinkHSPCutoffs comes after both, since it reads the least word cutoff. Karlin blocks,
 * one for each context, supply the statistics throughout.
 */
#include "search_core/stats/parameters.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "search_core/engine/memory.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/link_cutoffs.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr double kLn2 = 0.6931471805599453;
// Compared with the end of the whole query buffer, so many short queries together can exceed it,
// too.
constexpr int32_t kLongestQueryWithDiagTable = 8000;
constexpr int32_t kDefaultIntron = 40;          // amino acids, for gapped searches
constexpr double kRestrictedPassExpect = 10.0;  // higher expect values keep too many weak hits
// So small an e-value that its score normally lies above the gap trigger, which then wins the
// minimum in ungapped_cutoff.
constexpr double kGapTriggerDecides = 1e-300;

// Lambda is a divisor in the conversions from bits to scores, so a block with a zero there must
// not get that far.
bool is_valid(const Quorl_KarlinBlk& block) {
  return block.Lambda > 0 && block.K > 0 && block.H > 0;
}

// The valid block with the smallest lambda, the first of equal ones; null when none is valid.
const Quorl_KarlinBlk* smallest_lambda(std::span<const Quorl_KarlinBlk> blocks,
                                       const QuorlQueryInfo* info) {
  // Scores are bits divided by lambda, so the smallest lambda gives the largest raw drop-off, one
  // that is enough for the other contexts, too.
  const Quorl_KarlinBlk* smallest = nullptr;
  // In an ungapped search kbp_gap is empty, and the loop would index past its end.
  if (blocks.empty()) return nullptr;
  for (int32_t i = info->first_context; i <= info->last_context; ++i) {
    if (is_valid(blocks[i]) && (!smallest || blocks[i].Lambda < smallest->Lambda)) {
      smallest = &blocks[i];
    }
  }
  return smallest;
}

// Taken from the last context alone, which therefore has to be the one that lies furthest back in
// the buffer.
int32_t buffer_end(const QuorlQueryInfo* info) {
  const QuorlContextInfo& last = info->contexts[info->last_context];
  return last.query_offset + last.query_length;
}

// The contexts of one query among others.
struct QueryExtent {
  int32_t letters;  // from the first one's first to the last one's last
  int32_t contexts;

  // Of the query that has this context.
  QueryExtent(const QuorlQueryInfo* info, int32_t context) {
    // The span starts at context 0, so that the indices that come back are valid for
    // info->contexts; both ends are inclusive.
    const auto [first, last] =
        contexts_of_query({info->contexts, static_cast<size_t>(info->last_context) + 1}, context);
    const QuorlContextInfo& end = info->contexts[last];
    // Positions between contexts count as well: two contexts of 100 letters at offsets 0 and 101
    // give 101 + 100 - 0 = 201.
    letters = end.query_offset + end.query_length - info->contexts[first].query_offset;
    contexts = last - first + 1;
  }
};

// QUORL_Cutoffs takes score and e-value by pointer; evalue is a copy here, so nothing written to
// it reaches the caller.
int32_t score_for_evalue(double evalue, const Quorl_KarlinBlk& block, int64_t search_space,
                         bool gap_decay, double decay_rate) {
  int32_t score = 1;
  QUORL_Cutoffs(&score, &evalue, &block, search_space, gap_decay, decay_rate);
  return score;
}

// The e-value behind the ungapped cutoff of an ungapped search.
double ungapped_cutoff_evalue(QuorlProgramNumber program) {
  if (program == kQuorln) return 0.05;
  const bool one_side_translated =
      Quorl_QueryIsTranslated(program) != Quorl_SubjectIsTranslated(program);
  // With both sides translated, or neither, the tiny e-value leaves the decision to the gap
  // trigger.
  return one_side_translated ? 1.0 : kGapTriggerDecides;
}

int32_t gap_trigger_score(double trigger_bits, const Quorl_KarlinBlk& block) {
  // Also keeps a lambda of 0 out of the division below.
  if (!is_valid(block)) return kNoCutoff;
  // Solves bits = (Lambda * score - logK) / ln 2 for the score and cuts the fraction off: 22 bits
  // with Lambda 0.318 and logK -2.01 give (15.25 - 2.01) / 0.318 = 41.6, so 41.
  return static_cast<int32_t>((trigger_bits * kLn2 + block.logK) / block.Lambda);
}

// The unscaled score that an ungapped extension in the context must reach.
int32_t ungapped_cutoff(QuorlProgramNumber program, double trigger_bits, const QuorlScoreBlk* sbp,
                        int32_t context, int64_t query_length, int64_t subject_length,
                        double decay_rate) {
  const bool gapped = !sbp->kbp_gap.empty();
  const Quorl_KarlinBlk& standard = sbp->kbp_std[context];
  if (program == kQuorln) {
    // The query side counts double but never more than the subject: a query of 500 letters and a
    // subject of 10000 give 10000 * 1000. The product needs 64 bits.
    const int64_t space = subject_length * std::min(subject_length, 2 * query_length);
    return score_for_evalue(ungapped_cutoff_evalue(program),
                            gapped ? sbp->kbp_gap[context] : standard, space, true, decay_rate);
  }
  const int32_t trigger = gap_trigger_score(trigger_bits, standard);
  // The ungapped score only has to start a gapped extension here, so the lengths play no part.
  if (gapped) return trigger;
  const int64_t space = subject_length * std::min(subject_length, query_length);
  // The lower one wins, so in a small space the e-value can let through scores below the trigger.
  return std::min(trigger, score_for_evalue(ungapped_cutoff_evalue(program), standard, space, true,
                                            decay_rate));
}

// Of the contexts that the query information names.
QuorlGappedXdrops gapped_xdrops(const QuorlExtensionOptions& options, const QuorlScoreBlk& sbp,
                                const QuorlQueryInfo& query_info) {
  const Quorl_KarlinBlk* const block = smallest_lambda(sbp.kbp_gap, &query_info);
  if (!block) return {};
  // A scale factor below 1 is cut to 0 by the cast and would wipe out both drop-offs.
  const int32_t scale = std::max(static_cast<int32_t>(sbp.scale_factor), 1);
  const int32_t preliminary = gapped_xdrop_score(options.gap_xdrop, block->Lambda);
  const int32_t final = gapped_xdrop_score(options.gap_xdrop_final, block->Lambda);
  // The final drop-off is raised to the preliminary one where it is smaller, so the last pass
  // never gives up earlier than the first.
  return {scale * preliminary, scale * std::max(final, preliminary)};
}

// Bisects for the score at which the expected number of pattern hits drops to the e-value. This
// works because (1 + Lambda * s) * exp(-Lambda * s) falls steadily for s above 0. The result lies
// between 1 and 99, and the statistics are those of context 0 alone.
int32_t pattern_cutoff(double evalue, const QuorlQueryInfo* info, const QuorlScoreBlk* sbp) {
  const Quorl_KarlinBlk& block = sbp->kbp[0];
  const double weight = PhiQuorlGetEffectiveNumberOfPatterns(info) *
                        info->pattern_info->probability *
                        static_cast<double>(info->contexts[0].search_space) * block.paramC;
  int32_t low = 1;
  int32_t high = 100;
  // The distance of 99 at the start shrinks to 1 within 7 halvings, so the limit of 20 is not
  // reached.
  for (int i = 0; i < 20 && high - low > 1; ++i) {
    const int32_t middle = (low + high) / 2;
    // While chance still gives more than the e-value, the score is too low and low moves up;
    // otherwise high moves down.
    const double expected = weight * (1 + block.Lambda * middle) * std::exp(-block.Lambda * middle);
    (evalue < expected ? low : high) = middle;
  }
  return low;
}

}  // namespace

int16_t QuorlInitialWordParametersNew(QuorlProgramNumber program,
                                      const QuorlInitialWordOptions* word_options,
                                      const QuorlHitSavingParameters* hit_params,
                                      const LookupTableWrap*, const QuorlScoreBlk* sbp,
                                      const QuorlQueryInfo* query_info, uint32_t subject_length,
                                      QuorlInitialWordParameters** out) {
  if (!out) return 0;
  // Without a valid block there is no lambda to convert bits with; *out is not written in this
  // case.
  if (!smallest_lambda(sbp->kbp, query_info)) return -1;
  auto* params = *out = core_new<QuorlInitialWordParameters>();
  params->options = word_options;
  params->ungapped_extension = !Quorl_ProgramIsPhiQuorl(program);
  // Indexed by context number from 0, so it needs last_context + 1 entries even if first_context
  // is above 0.
  params->context_cutoffs = core_array<QuorlUngappedCutoffs>(query_info->last_context + 1);
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    if (!query_info->contexts[i].valid) continue;
    constexpr double kHighest = INT32_MAX;  // extensions take its negation, too
    // Rounded up before scaling: 20 bits with Lambda 1.37 are 10.1, so 11, and 11 times the scale
    // factor.
    const double xdrop =
        sbp->scale_factor * std::ceil(word_options->x_dropoff * kLn2 / sbp->kbp[i].Lambda);
    // Clamped while still a double, as converting one beyond the range of int32_t is undefined.
    params->context_cutoffs[i].xdrop_initial =
        static_cast<int32_t>(std::clamp(xdrop, -kHighest, kHighest));
  }
  if (program == kQuorln) {
    params->use_diag_hash = buffer_end(query_info) > kLongestQueryWithDiagTable;
    // An index holds four fields of two bits, and a field of 0 counts as a match, as in the
    // exclusive or of two packed bytes with equal bases. With reward 1 and penalty -3, index 4 has
    // one nonzero field and scores 3 * 1 - 3 = 0. The sums need entries that start at 0.
    for (int bits = 0; bits < 256; ++bits) {
      for (int shift = 0; shift < 8; shift += 2) {
        params->packed_score_table[bits] +=
            bits >> shift & 3 ? sbp->mismatch_penalty : sbp->match_reward;
      }
    }
  }
  // The cutoffs depend on the subject length and are left to the update, which reads the options
  // and xdrop_initial set above.
  return QuorlInitialWordParametersUpdate(program, hit_params, sbp, query_info, subject_length,
                                          params);
}

int16_t QuorlInitialWordParametersUpdate(QuorlProgramNumber program,
                                         const QuorlHitSavingParameters* hit_params,
                                         const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                         uint32_t subject_length,
                                         QuorlInitialWordParameters* params) {
  if (sbp->kbp_gap.empty() && sbp->kbp_std.empty()) return -1;
  // The decay rate belongs to the linking parameters; without linking there is none to apply.
  const double decay_rate = hit_params->link_params ? hit_params->link_params->gap_decay_rate : 0.0;
  const int32_t scale = static_cast<int32_t>(sbp->scale_factor);

  params->cutoff_min = kNoCutoff;
  params->xdrop_of_min_cutoff = 0;
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    QuorlUngappedCutoffs& cutoffs = params->context_cutoffs[i];
    // An invalid context gets a cutoff as well, since the array is indexed by context, but it has
    // no say in cutoff_min.
    if (!context.valid) {
      cutoffs.cutoff_score = kNoCutoff;
      continue;
    }
    // Kept in 64 bits because ungapped_cutoff can return kNoCutoff, which is multiplied by the
    // scale before the minimum is taken.
    const int64_t score = ungapped_cutoff(program, params->options->trigger_bits, sbp, i,
                                          context.query_length, subject_length, decay_rate);
    // The cap is the score that is significant by itself. A higher cutoff would drop alignments
    // here that the later stage would keep.
    cutoffs.cutoff_score = static_cast<int32_t>(
        std::min<int64_t>(score * scale, hit_params->context_cutoffs[i].cutoff_score_max));
    // An initial drop-off of 0 means that the cutoff itself serves as drop-off. Otherwise it is
    // never above the cutoff: 16 stays 16 with a cutoff of 41 and becomes 12 with a cutoff of 12.
    cutoffs.xdrop = cutoffs.xdrop_initial == 0
                        ? cutoffs.cutoff_score
                        : std::min(cutoffs.xdrop_initial, cutoffs.cutoff_score);
    if (program == kQuorln) {
      // The fraction is cut off: a cutoff of 28 gives 16.8, so 16.
      cutoffs.reduced_cutoff = static_cast<int32_t>(0.6 * cutoffs.cutoff_score);
    }
    // Cutoff and drop-off are taken from the same context, the first one among equals. If no
    // context is valid, they stay kNoCutoff and 0.
    if (cutoffs.cutoff_score < params->cutoff_min) {
      params->cutoff_min = cutoffs.cutoff_score;
      params->xdrop_of_min_cutoff = cutoffs.xdrop;
    }
  }
  return 0;
}

QuorlInitialWordParameters* QuorlInitialWordParametersFree(QuorlInitialWordParameters* params) {
  // The array goes first, as its pointer is lost with the structure.
  if (params) __sfree(&params->context_cutoffs);
  __sfree(&params);
  return nullptr;
}

// Negative bits count as 0, and the upper bound keeps huge options from overflowing the result at
// usual lambdas. 15 bits with Lambda 0.267 give 10.4 / 0.267 = 38.9, so 38.
int32_t gapped_xdrop_score(double bits, double lambda) {
  constexpr double kLargest = 1000000;
  return static_cast<int32_t>(std::clamp(bits, 0.0, kLargest) * kLn2 / lambda);
}

int16_t QuorlExtensionParametersNew(QuorlProgramNumber program,
                                    const QuorlExtensionOptions* ext_options,
                                    const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                    QuorlExtensionParameters** out) {
  *out = nullptr;
  if (!smallest_lambda(sbp->kbp, query_info)) return -1;
  auto* params = *out = core_new<QuorlExtensionParameters>();
  params->options = ext_options;
  // Taken over the contexts of all queries, so these are the largest drop-offs that the search
  // needs.
  const QuorlGappedXdrops largest = gapped_xdrops(*ext_options, *sbp, *query_info);
  params->gap_xdrop = largest.preliminary;
  params->gap_xdrop_final = largest.final;
  // Other programs make do with the common drop-offs and get no context_xdrops.
  if (!compares_nucleotides(program)) return 0;

  const int32_t contexts = query_info->last_context + 1;
  params->context_xdrops = core_array<QuorlGappedXdrops>(contexts);
  // Moves on by whole queries: with two contexts for each, the first round fills entries 0 and 1
  // and the next starts at 2.
  for (int32_t i = 0; i < contexts;) {
    // A shallow copy that still shares the contexts array; narrowing its range makes gapped_xdrops
    // look at one query only, so the lambdas of other queries do not change its drop-offs.
    QuorlQueryInfo own_info = *query_info;
    const auto [first, last] =
        contexts_of_query({query_info->contexts, static_cast<size_t>(contexts)}, i);
    own_info.first_context = first;
    own_info.last_context = last;
    const QuorlGappedXdrops own = gapped_xdrops(*ext_options, *sbp, own_info);
    while (i <= last) params->context_xdrops[i++] = own;
  }
  return 0;
}

QuorlExtensionParameters* QuorlExtensionParametersFree(QuorlExtensionParameters* params) {
  if (params) __sfree(&params->context_xdrops);
  __sfree(&params);
  return nullptr;
}

int16_t QuorlScoringParametersNew(const QuorlScoringOptions* score_options,
                                  const QuorlScoreBlk* sbp, QuorlScoringParameters** out) {
  if (!score_options) return 1;
  // The product is formed in 64 bits and capped before it is narrowed. The scale loses its
  // fraction first: a cost of 11 at scale 32 becomes 352.
  const auto raw_cost = [scale = static_cast<int64_t>(sbp->scale_factor)](int32_t cost) {
    constexpr int64_t kLargest = 100000000;  // no gap is worth it, and sums cannot wrap around
    return static_cast<int32_t>(std::min(cost * scale, kLargest));
  };
  auto* params = *out = core_new<QuorlScoringParameters>();
  params->options = score_options;
  // Reward and penalty stay as the options give them; only the costs below are scaled.
  params->reward = score_options->reward;
  params->penalty = score_options->penalty;
  params->gap_open = raw_cost(score_options->gap_open);
  params->gap_extend = raw_cost(score_options->gap_extend);
  params->frame_shift_penalty = raw_cost(score_options->frame_shift_penalty);
  params->scale_factor = sbp->scale_factor;
  return 0;
}

QuorlScoringParameters* QuorlScoringParametersFree(QuorlScoringParameters* params) {
  __sfree(&params);
  return nullptr;
}

int16_t QuorlEffectiveLengthsParametersNew(const QuorlEffectiveLengthsOptions* eff_len_options,
                                           int64_t db_length, int32_t db_sequence_count,
                                           QuorlEffectiveLengthsParameters** out) {
  // Just ties the options to the size of the database; the effective lengths themselves are not
  // computed here.
  auto* params = *out = core_new<QuorlEffectiveLengthsParameters>();
  *params = {eff_len_options, db_length, db_sequence_count};
  return 0;
}

QuorlEffectiveLengthsParameters* QuorlEffectiveLengthsParametersFree(
    QuorlEffectiveLengthsParameters* params) {
  __sfree(&params);
  return nullptr;
}

int16_t QuorlLinkHSPParametersNew(QuorlProgramNumber program, bool gapped,
                                  QuorlLinkHSPParameters** out) {
  if (!out) return -1;
  // Nucleotide searches count as ungapped here even when they allow gaps.
  const bool gapped_protein = gapped && program != kQuorln;
  auto* params = *out = core_new<QuorlLinkHSPParameters>();
  // A first value only: CalculateLinkHSPCutoffs sets gap_prob anew for each pair but keeps the
  // decay rate.
  params->gap_prob = gapped_protein ? 1.0 : 0.5;
  params->gap_decay_rate = gapped_protein ? 0.1 : 0.5;
  // Together with overlap_size and 1 this makes the window of 40 + 9 + 1 = 50 in
  // CalculateLinkHSPCutoffs.
  params->gap_size = 40;
  params->overlap_size = 9;
  return 0;
}

int16_t QuorlLinkHSPParametersUpdate(const QuorlInitialWordParameters* word_params,
                                     QuorlHitSavingParameters* hit_params, bool) {
  if (!word_params || !hit_params) return -1;
  // Missing linking parameters are no error: the search then does not link.
  if (hit_params->link_params) hit_params->link_params->cutoff_small_gap = word_params->cutoff_min;
  return 0;
}

QuorlLinkHSPParameters* QuorlLinkHSPParametersFree(QuorlLinkHSPParameters* params) {
  __sfree(&params);
  return nullptr;
}

int16_t QuorlHitSavingParametersNew(QuorlProgramNumber program,
                                    const QuorlHitSavingOptions* hit_options,
                                    const QuorlScoreBlk* sbp, const QuorlQueryInfo* query_info,
                                    int32_t average_subject_length,
                                    QuorlHitSavingParameters** out) {
  if (!out) return 0;
  *out = nullptr;
  const bool gapped = !sbp->kbp_gap.empty();
  // The cutoffs of linked alignments are computed from the space of an average pair, which needs a
  // length of at least 1.
  if (gapped && hit_options->sum_statistics && average_subject_length < 1) return 1;

  auto* params = *out = core_new<QuorlHitSavingParameters>();
  params->options = hit_options;
  params->sum_statistics = hit_options->sum_statistics;
  params->context_cutoffs = core_array<QuorlGappedCutoffs>(query_info->last_context + 1);
  if (params->sum_statistics) {
    QuorlLinkHSPParametersNew(program, gapped, &params->link_params);
    const bool one_side_translated = program != kTquorlx && (Quorl_QueryIsTranslated(program) ||
                                                             Quorl_SubjectIsTranslated(program));
    if (one_side_translated) {
      // From nucleotides to amino acids: 122 gives 40. Division cuts towards zero, so 0 to 4 give
      // 0, while the limit of -1 makes all negative values give -1.
      const int32_t intron = (std::max(hit_options->intron_max, -1) - 2) / 3;  // in amino acids
      if (!gapped) {
        // An ungapped search keeps linking whatever the intron length, with 0 as the least.
        params->link_params->intron_max = std::max(intron, 0);
      } else if (hit_options->intron_max == 0) {
        // The option itself is tested, as 1 to 4 also give an intron of 0 but must not select the
        // default.
        params->link_params->intron_max = kDefaultIntron;
      } else if (intron > 0) {
        params->link_params->intron_max = intron;
      } else {
        // Negative lengths and those of 1 to 4 switch linking off in gapped searches. The pointer
        // has to become null, because the update takes it as the sign that alignments are linked.
        params->link_params = QuorlLinkHSPParametersFree(params->link_params);
        params->sum_statistics = false;
      }
    }
  }
  return QuorlHitSavingParametersUpdate(program, sbp, query_info, average_subject_length, params);
}

int16_t QuorlHitSavingParametersUpdate(QuorlProgramNumber program, const QuorlScoreBlk* sbp,
                                       const QuorlQueryInfo* query_info,
                                       int32_t average_subject_length,
                                       QuorlHitSavingParameters* params) {
  const QuorlHitSavingOptions* options = params->options;
  // Gapped statistics take precedence; the ungapped blocks serve only when there are no gapped
  // ones.
  const std::span<const Quorl_KarlinBlk> blocks = !sbp->kbp_gap.empty() ? sbp->kbp_gap : sbp->kbp;
  if (blocks.empty()) return -1;
  // Set but never cleared here, so it survives further updates of the same parameters.
  if (program == kQuorlp && options->expect_value <= kRestrictedPassExpect) {
    params->restricted_alignment = true;
  }

  const int32_t scale = static_cast<int32_t>(sbp->scale_factor);
  const std::span all_cutoffs(params->context_cutoffs, query_info->last_context + 1);
  // Both cases give one score for the whole search, so the statistics of the single contexts are
  // skipped. An explicit score takes precedence over the pattern.
  if (options->score_cutoff > 0 || Quorl_ProgramIsPhiQuorl(program)) {
    const int32_t score = options->score_cutoff > 0
                              ? options->score_cutoff
                              : pattern_cutoff(5 * options->expect_value, query_info, sbp);
    params->cutoff_min = score * scale;
    // Covers the entries from 0 on, invalid contexts included, and makes both cutoffs equal since
    // nothing is lowered for linking.
    std::ranges::fill(all_cutoffs, QuorlGappedCutoffs{score * scale, score * scale});
    return 0;
  }

  // Linked HSPs are significant together: each alone may score less.
  const bool linked = params->link_params && !sbp->kbp_gap.empty();
  const int64_t subject_length = average_subject_length;

  params->cutoff_min = kNoCutoff;
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    QuorlGappedCutoffs& cutoffs = params->context_cutoffs[i];
    if (!context.valid) {
      cutoffs.cutoff_score = kNoCutoff;
      continue;
    }
    const int64_t space = program == kRpsTquorln ? context.search_space / 6 : context.search_space;
    // The score that makes an alignment significant by itself in the whole search space, without
    // gap decay.
    const int32_t single = score_for_evalue(options->expect_value, blocks[i], space, false, 0);
    const QueryExtent query(query_info, i);
    // Uses the average context of the query: 201 letters in two contexts count as 100, which
    // against a subject of 400 gives 400 * 100 = 40000.
    const int64_t pair_space =
        subject_length * std::min<int64_t>(subject_length, query.letters / query.contexts);
    // An e-value of 1 within a single pair, usually a far lower bar than the one for the whole
    // database.
    const int32_t linkable = linked ? score_for_evalue(1.0, blocks[i], pair_space, true,
                                                       params->link_params->gap_decay_rate)
                                    : single;
    // With 60 for a single alignment and 45 for a linkable one, 45 is kept for saving, while 60
    // remains in cutoff_score_max as the cap of the word cutoffs.
    cutoffs.cutoff_score = std::min(single, linkable) * scale;
    cutoffs.cutoff_score_max = single * scale;
    params->cutoff_min = std::min(params->cutoff_min, cutoffs.cutoff_score);
  }
  return 0;
}

// The parts are released before the structure that holds their pointers.
QuorlHitSavingParameters* QuorlHitSavingParametersFree(QuorlHitSavingParameters* params) {
  if (!params) return nullptr;
  __sfree(&params->context_cutoffs);
  QuorlLinkHSPParametersFree(params->link_params);
  __sfree(&params);
  return nullptr;
}

void CalculateLinkHSPCutoffs(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                             const QuorlScoreBlk* sbp, QuorlLinkHSPParameters* link_params,
                             const QuorlInitialWordParameters* word_params, int64_t db_length,
                             int32_t subject_length) {
  // Without linking there is nothing to set. Without a valid block the values from before stay in
  // place.
  if (!link_params) return;
  const Quorl_KarlinBlk* block = smallest_lambda(sbp->kbp, query_info);
  if (!block) return;
  constexpr double kGapProbability = 0.5;
  // The query of the last context stands for all queries of the search.
  const QueryExtent query(query_info, query_info->last_context);
  // The average length of its contexts, at least 1 because the logarithm in linking_cutoffs needs
  // a positive length: (201 - 1) / 2 = 100.
  const int32_t query_length = std::max((query.letters - 1) / query.contexts, 1);
  // Three nucleotides make one amino acid, so 300 letters become 100. A subject of one or two
  // letters becomes 0 here and is raised to 1 in the call below.
  if (Quorl_SubjectIsTranslated(program) || program == kRpsTquorln) {
    subject_length /= 3;
    db_length /= 3;
  }
  const int64_t window = link_params->gap_size + link_params->overlap_size + 1;
  const LinkCutoffs cutoffs =
      linking_cutoffs(*block, query_length, std::max(subject_length, 1), db_length, window,
                      kGapProbability, link_params->gap_decay_rate);
  // A probability and a cutoff of 0 together record that the pair is too small for chains of
  // neighbours.
  link_params->gap_prob = cutoffs.small_gaps ? kGapProbability : 0;
  link_params->cutoff_big_gap = cutoffs.big_gap;
  // Alignments below the least word cutoff do not get this far, so a lower limit would have no
  // effect.
  link_params->cutoff_small_gap =
      cutoffs.small_gaps ? std::max(word_params->cutoff_min, cutoffs.small_gap) : 0;
  const int32_t scale = static_cast<int32_t>(sbp->scale_factor);
  link_params->cutoff_big_gap *= scale;
  link_params->cutoff_small_gap *= scale;
}

}  // namespace quorl

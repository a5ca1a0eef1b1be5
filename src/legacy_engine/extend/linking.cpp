/*
 * Joins HSPs of one subject that fit together and gives the members of a chain or set a common
 * e-value. QuorlLinkHsps prepares the hit list and chooses between two ways: sets that introns may
 * stretch on the genomic side, or chains with gaps treated alike on both sides. Either way turns
 * HSPs into nodes of the same index, has the nodes linked with a callback that rates a candidate
 * by count and summed score, and writes the outcome back into the HSPs. The sort orders are part
 * of the method, since they form the strand groups and decide between equal chains.
 */
#include "legacy_engine/extend/linking.h"

#include <algorithm>
#include <compare>
#include <functional>
#include <memory>
#include <numeric>
#include <span>
#include <tuple>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/stats/parameters.h"
#include "runtime/lists/heap_sort.h"
#include "search_core/hsp/chain_search.h"
#include "search_core/hsp/hsp.h"
#include "search_core/hsp/set_joining.h"

namespace quorl {

// Memory that is used again for each subject.
struct HspLinkWork {
  // hsps[i] and nodes[i] belong together, so neither may be reordered alone once the nodes are
  // made; order holds such indices instead.
  std::vector<QUORL_HSP*> hsps;  // by node
  std::vector<int32_t> order;    // nodes as the list will have them
  std::vector<HspLinkNode> nodes;
  ChainSearch chains;

  // Node i stands for the HSP at place i of the hit list itself.
  std::vector<HspSetNode> set_nodes;
  SetJoining sets;
};

namespace {

constexpr int32_t kOverlap = 9;   // letters by which linked HSPs may overlap
constexpr int32_t kMostTrim = 5;  // by which their ends move inward for that

// ---- Orders of HSPs, which decide between equal chains

constexpr int as_number(std::strong_ordering order) { return (order > 0) - (order < 0); }

// Compares b with a, so the HSP that lies furthest along the query comes first; subject positions
// decide only when the query ranges are equal.
int backwards(const QUORL_HSP* a, const QUORL_HSP* b) {
  const auto place = [](const QUORL_HSP* hsp) {
    return std::tie(hsp->query.offset, hsp->query.end, hsp->subject.offset, hsp->subject.end);
  };
  return as_number(place(b) <=> place(a));
}

// Compares signs only: frames 1 and 3 are of one strand, 1 and -1 are not.
bool same_strand(const QUORL_Seg& a, const QUORL_Seg& b) {
  return frame_sign(a.frame) == frame_sign(b.frame);
}

// Puts the plus strand of the query first, but the minus strand of the subject. For query frames 1
// and -1 the difference is -1 - 1 = -2, so the first goes ahead. HSPs with the same pair of
// strands end up side by side, which link_hsps relies on to form its groups.
int rev_compare_hsps_cfj(const QUORL_HSP* a, const QUORL_HSP* b) {
  if (!same_strand(a->query, b->query)) return b->query.frame - a->query.frame;
  if (!same_strand(a->subject, b->subject)) return a->subject.frame - b->subject.frame;
  return backwards(a, b);
}

// Here the minus strand of the query comes first, and the subject's strand has no say.
int rev_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b) {
  if (!same_strand(a->query, b->query)) return a->query.frame - b->query.frame;
  return backwards(a, b);
}

// Ends aren't compared, so HSPs that start at the same two places count as equal.
int fwd_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b) {
  if (!same_strand(a->query, b->query)) return b->query.frame - a->query.frame;
  return as_number(std::tie(a->query.offset, a->subject.offset) <=>
                   std::tie(b->query.offset, b->subject.offset));
}

// ---- Statistics

std::span<const Quorl_KarlinBlk> karlin_blocks(const QuorlSearchBlk& search) {
  // The blocks are indexed by the context of an HSP.
  return search.parameters.gapped ? search.score_block->kbp_gap : search.score_block->kbp;
}

int32_t effective_query_length(const QuorlSearchBlk& search) {
  // The first context stands for all, whatever the context of an HSP.
  return search.contexts[static_cast<size_t>(search.first_context)].query->effective_length;
}

// In letters, or in codons.
int32_t effective_subject_length(const QuorlSearchBlk& search, bool in_codons) {
  // Kept at 1 or more, in codons too, for a subject shorter than the adjustment. With 1000 letters
  // and an adjustment of 100 it gives 900, or 300 codons.
  const int32_t letters = std::max(search.subject.length - search.length_adjustment, 1);
  return in_codons ? std::max(letters / 3, 1) : letters;
}

// ---- Both ways of linking

// Sets of HSPs whose gaps may be as long on one side as on the other.
void link_hsps(QuorlSearchBlk* search, HspLinkWork* work) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  const auto blocks = karlin_blocks(*search);
  std::vector<QUORL_HSP*>& hsps = work->hsps;
  // A copy of the pointers, so that the hit list can be overwritten at the end while nodes still
  // refer to this order.
  hsps = search->hit_list->hsp_array;
  heap_sort(hsps, rev_compare_hsps_cfj);

  // Small gaps are considered only if none of the three settings rules them out. The window is the
  // longest small gap with the overlap allowed and one more: a gap_size of 40 gives 50.
  const ChainLimits limits{.small_gaps = !parameters.ignore_small_gaps &&
                                         !parameters.fixed_second_cutoff &&
                                         !parameters.large_gaps_only,
                           .cutoffs = {parameters.cutoff_s2_second_limit, parameters.cutoff_s3},
                           .window = parameters.gap_size + kOverlap + 1,
                           .trim_size = kMostTrim,
                           .gap_prob = parameters.gap_prob};
  // A side of 12 letters is trimmed by 3, one of 40 by 5, the most. With a fixed second cutoff it
  // is an eighth without that cap, so 80 letters give 10.
  const auto trim = [&](const QUORL_Seg& side) {
    return parameters.fixed_second_cutoff ? side.length / 8 : std::min(side.length / 4, kMostTrim);
  };
  work->nodes.clear();
  for (const QUORL_HSP* hsp : hsps) {
    work->nodes.push_back(link_node(*hsp, blocks[static_cast<size_t>(hsp->context)], trim));
  }

  const int32_t query_length = effective_query_length(*search);
  const int32_t subject_length =
      effective_subject_length(*search, translates_subject(search->program));
  // The divisor depends on the count, so chains of different lengths are rated with different
  // corrections. Only small gaps use the window.
  const auto evalue = [&](GapOrdering ordering, int32_t count, double norm_sum) {
    const double divisor = QuorlGapDecayDivisor(parameters.gap_decay_rate, count);
    return ordering == kSmallGaps
               ? QuorlSmallGapSumE(limits.window, count, norm_sum, query_length, subject_length,
                                   search->db_length_eff, divisor)
               : QuorlLargeGapSumE(count, norm_sum, query_length, subject_length,
                                   search->db_length_eff, divisor);
  };
  // Each turn handles a stretch of HSPs with the same strands on both sides. HSPs of different
  // strands are thus never offered to one search together.
  for (auto begin = hsps.begin(); begin != hsps.end();) {
    const auto end = std::find_if(begin, hsps.end(), [begin](const QUORL_HSP* hsp) {
      return !same_strand(hsp->query, (*begin)->query) ||
             !same_strand(hsp->subject, (*begin)->subject);
    });
    work->chains.run(work->nodes, static_cast<size_t>(begin - hsps.begin()),
                     static_cast<size_t>(end - hsps.begin()), limits, std::cref(evalue));
    begin = end;
  }

  // In order of position, each chain in one piece.
  std::vector<int32_t>& order = work->order;
  order.resize(hsps.size());
  std::iota(order.begin(), order.end(), 0);
  // Both passes count. The second order leaves HSPs with equal offsets undecided, and how these
  // come out of a heap sort depends on the arrangement that the first pass left.
  for (const auto compare : {rev_compare_hsps, fwd_compare_hsps}) {
    heap_sort(order, [&](int32_t a, int32_t b) {
      return compare(hsps[static_cast<size_t>(a)], hsps[static_cast<size_t>(b)]);
    });
  }
  // Writes one entry for each node visited, so the visits over all of order must meet every node
  // exactly once to fill the list without passing its end.
  auto place = search->hit_list->hsp_array.begin();
  for (const int32_t first : order) {
    visit_chain(work->nodes, first, [&](int32_t i, int32_t length) {
      const HspLinkNode& node = work->nodes[static_cast<size_t>(i)];
      QUORL_HSP* hsp = hsps[static_cast<size_t>(i)];
      hsp->start_of_chain = node.set_head;
      hsp->ordering_method = static_cast<int16_t>(node.ordering);
      hsp->num = length;
      hsp->evalue = node.evalue;
      *place++ = hsp;
    });
  }
}

// Gives each HSP of the subject in hand its own e-value and a set of its own.
void new_link_hsps_setup(QuorlSearchBlk* search, std::vector<HspSetNode>* sets) {
  const auto blocks = karlin_blocks(*search);
  // Both calls must come before the loop, which copies scores and e-values into the nodes.
  s_RoundDownOddScores(search);
  QuorlGetNonSumStatsEvalue(search);
  const double single_divisor = QuorlGapDecayDivisor(search->parameters.gap_decay_rate, 1);
  sets->clear();
  for (const QUORL_HSP* hsp : search->hit_list->hsp_array) {
    const Quorl_KarlinBlk& block = blocks[static_cast<size_t>(hsp->context)];
    const bool genomic_query = search->program == kLegacyQuorlx;
    // The q fields of a node always take the protein side and the s fields the genomic one, so a
    // translated query swaps the roles and one search serves both cases.
    const QUORL_Seg& protein = genomic_query ? hsp->subject : hsp->query;
    const QUORL_Seg& genome = genomic_query ? hsp->query : hsp->subject;
    sets->push_back({.group = frame_sign(genome.frame),  // exons may lie in different frames
                     .context = hsp->context,
                     .score = hsp->score,
                     .q_start = protein.offset,
                     .q_end = protein.end,
                     .s_start = genome.offset,
                     .s_end = genome.end,
                     .norm_sum = hsp->score * block.Lambda - block.logK,
                     .evalue = hsp->evalue / single_divisor});
  }
}

// Sets of HSPs that introns may separate on one side: that of the subject, or of a query that is
// translated.
void new_link_hsps(QuorlSearchBlk* search, HspLinkWork* work) {
  constexpr int16_t kUnevenGaps = 3;
  const QUORL_ParameterBlk& parameters = search->parameters;
  new_link_hsps_setup(search, &work->set_nodes);
  const int32_t query_length = effective_query_length(*search);
  // Even that of a protein: the e-values of all three kinds of search have one scale.
  const int32_t subject_length = effective_subject_length(*search, true);
  // Each side has a window of its own, with the same allowance for overlap: the gap on the
  // protein, the intron on the genome. The first argument has no bearing on the result.
  const auto evalue = [&](int32_t, int32_t count, double norm_sum) {
    return QuorlUnevenGapSumE(parameters.gap_size + kOverlap + 1,
                              parameters.longest_intron + kOverlap + 1, count, norm_sum,
                              query_length, subject_length, search->db_length_eff,
                              QuorlGapDecayDivisor(parameters.gap_decay_rate, count));
  };
  work->sets.run(work->set_nodes, {kOverlap, parameters.gap_size, parameters.longest_intron},
                 std::cref(evalue));

  std::vector<QUORL_HSP*>& hsps = search->hit_list->hsp_array;
  // Relies on the list having the order in which the setup made the nodes.
  for (size_t i = 0; i < hsps.size(); ++i) {
    const HspSetNode& node = work->set_nodes[i];
    // An HSP that stayed alone isn't marked as a start.
    hsps[i]->start_of_chain = node.next && !node.prev;
    hsps[i]->ordering_method = kUnevenGaps;
    hsps[i]->num = node.count;
    hsps[i]->evalue = node.evalue;
  }
  // Only now, as sorting breaks the match between list and nodes.
  sort_by_score(&hsps);
}

}  // namespace

void QuorlLinkHsps(QuorlSearchBlk* search) {
  // Makes the accesses to the list below possible, and leaves the working memory unmade for
  // subjects without hits.
  if (!search->hit_list || search->hit_list->hsp_array.empty()) return;
  if (!search->parameters.gapped) drop_repeated(search->hit_list.get());
  // Both strands of a nucleotide query were searched as one sequence, in which one may be empty.
  if (search->program == kLegacyQuorln && search->last_context > 0) {
    // Query offset at which the last context begins. If it is 501, an HSP at 600 gets frame -1 and
    // one at 120 keeps its frame. This has to happen before linking, which tells strands apart by
    // the frame.
    const int32_t minus_strand = search->query_offsets[static_cast<size_t>(search->last_context)];
    for (QUORL_HSP* hsp : search->hit_list->hsp_array) {
      if (hsp->query.offset >= minus_strand) hsp->query.frame = -1;
    }
  }

  // Made for the first subject with HSPs and then kept with the search, so later subjects reuse
  // its vectors.
  if (!search->link_work) search->link_work = std::make_shared<HspLinkWork>();
  const bool has_introns = search->program == kLegacyQuorlx || search->program == kLegacyTquorln ||
                           search->program == kLegacyPsitquorln;
  // Both conditions are needed: without an intron length, even a translated search is linked by
  // chains.
  if (search->parameters.longest_intron > 0 && has_introns) {
    new_link_hsps(search, search->link_work.get());
  } else {
    link_hsps(search, search->link_work.get());
  }
}

}  // namespace quorl

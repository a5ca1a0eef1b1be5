/*
 * Checks the linking of HSPs into chains against a plain search that tries each possible
 * successor, and the reaping of hits by E-value. A linking test fills the hit list of a
 * LinkedSearch, calls QuorlLinkHsps and then reads the chain size and E-value left on the HSPs.
 * The random test holds pointers to the HSPs from before the call and finds them again in the
 * reordered list.
 */
#include "legacy_engine/extend/linking.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/stats/parameters.h"
#include "search_core/hsp/hsp.h"
#include "tests/legacy_engine/hand_made_search.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;
using testing::Side;

struct LinkedSearch : HandMadeSearch {
  explicit LinkedSearch(uint8_t kind) : HandMadeSearch(kind) {
    parameters.gap_size = 40;
    parameters.gap_prob = 0.4;
    parameters.gap_decay_rate = 0.5;
    parameters.cutoff_s2_second_limit = 20;
    parameters.cutoff_s3 = 25;
  }
  double norm_score(int32_t score) const {
    return score * score_block->kbp[0].Lambda - score_block->kbp[0].logK;
  }
};

using Hsps = std::vector<QUORL_HSP*>;

// The best chain of HSPs, looked for without any memory. They come from the last place in the
// query to the first.
struct Chain {
  Hsps members;
  double evalue;
};

Chain best_chain(const LinkedSearch& search, const Hsps& hsps, bool small_gaps) {
  const QUORL_ParameterBlk& parameters = search.parameters;
  const int32_t cutoff = small_gaps ? parameters.cutoff_s2_second_limit : parameters.cutoff_s3;
  // Each side is trimmed by a quarter of its length, at most 5 letters, before the gap is
  // measured. For two HSPs of 40 letters an overlap of 9 gives -9 + 5 + 5 = 1 and passes, while
  // one of 10 gives 0 and fails. With small gaps, 40 letters between them give 50, the most
  // allowed.
  const auto follows = [small_gaps](const QUORL_Seg& a, const QUORL_Seg& b) {
    const auto trim = [](const QUORL_Seg& side) { return std::min(side.length / 4, 5); };
    const int32_t gap = b.offset + trim(b) - (a.end - trim(a));
    return gap > 0 && (!small_gaps || gap <= 50);
  };
  std::vector<std::pair<int32_t, Hsps>> chains;  // by their first HSP, with their sums
  // Successors come earlier in the list, so their chains are finished when an HSP looks for one.
  // chains[i] belongs to hsps[i], which is why one chain has to be pushed for each HSP.
  for (QUORL_HSP* hsp : hsps) {
    std::pair<int32_t, Hsps> best{0, {}};
    // An HSP that does not exceed the cutoff stays alone. It is not taken as a successor either,
    // because its sum is not above the 0 that best starts with.
    for (size_t i = 0; i < chains.size() && hsp->score > cutoff; ++i) {
      if (chains[i].first > best.first && follows(hsp->query, hsps[i]->query) &&
          follows(hsp->subject, hsps[i]->subject)) {
        best = chains[i];
      }
    }
    best.first += hsp->score - cutoff;
    best.second.insert(best.second.begin(), hsp);
    chains.push_back(best);
  }

  const Hsps members = std::ranges::max_element(chains)->second;
  const auto count = static_cast<int32_t>(members.size());
  double sum = 0;
  for (const QUORL_HSP* hsp : members) sum += search.norm_score(hsp->score);
  const double divisor = std::pow(0.5, count);
  double evalue = small_gaps ? QuorlSmallGapSumE(50, count, sum, 970, 2990, 100000000, divisor)
                             : QuorlLargeGapSumE(count, sum, 970, 2990, 100000000, divisor);
  // With a gap_prob of 0.4, chains with small gaps are divided by it and the others by the
  // remaining 0.6. A lone HSP has no gaps and is left as it is.
  if (count > 1 && !parameters.ignore_small_gaps) evalue /= small_gaps ? 0.4 : 0.6;
  return {members, std::min<double>(evalue, INT32_MAX)};
}

TEST(Linking, EveryChainIsTheBestOfWhatIsLeft) {
  std::mt19937 generator(4);
  const auto random = [&](int32_t low, int32_t high) {
    return std::uniform_int_distribution<int32_t>(low, high)(generator);
  };
  LinkedSearch search(kLegacyTquorlx);
  // Large scores, so that no two chains have the same sum.
  for (Quorl_KarlinBlk& block : search.score_block->kbp) block.Lambda = 0.0003;
  search.parameters.cutoff_s2_second_limit = 20000;
  search.parameters.cutoff_s3 = 25000;

  int32_t longest[2] = {0, 0};
  for (int round = 0; round < 400; ++round) {
    search.parameters.ignore_small_gaps = round % 4 == 0;
    QuorlHitListPurge(search.hit_list.get());
    for (int32_t i = random(1, 40); i > 0; --i) {
      // About half of the subject's places follow the query's within 40 letters, so that HSPs lie
      // near one diagonal and chains come about.
      const int32_t q = random(0, 900), s = random(0, 1) ? random(0, 2900) : q + random(0, 40);
      const int32_t length = random(8, 40);
      const auto context = static_cast<int16_t>(random(0, 5));
      search.add(random(15000, 80000), {q, q + length, ContextToFrame(kLegacyTquorlx, context)},
                 {s, s + length, static_cast<int16_t>(random(0, 1) ? 1 : -3)}, context);
    }
    std::map<std::pair<int, int>, Hsps> strands;
    for (QUORL_HSP* hsp : search.hsps()) {
      strands[{frame_sign(hsp->query.frame), frame_sign(hsp->subject.frame)}].push_back(hsp);
    }
    QuorlLinkHsps(&search);

    for (auto& [strand, left] : strands) {
      std::ranges::sort(left, std::greater(), [](const QUORL_HSP* hsp) {
        return std::tie(hsp->query.offset, hsp->query.end, hsp->subject.offset, hsp->subject.end);
      });
      // Each pass takes the best chain out and searches the rest anew, so an HSP belongs to one
      // chain and the loop ends.
      while (!left.empty()) {
        Chain best = best_chain(search, left, false);
        int16_t method = 1;
        if (!search.parameters.ignore_small_gaps) {
          const Chain small = best_chain(search, left, true);
          // An equal E-value goes to the small gaps, method 0.
          if (small.evalue <= best.evalue) {
            best = small;
            method = 0;
          }
        }
        const auto count = static_cast<int32_t>(best.members.size());
        longest[method] = std::max(longest[method], count);
        // The chain stands in one piece in the list.
        auto place = std::ranges::find(search.hsps(), best.members[0]);
        for (const QUORL_HSP* hsp : best.members) {
          ASSERT_EQ(*place++, hsp);
          ASSERT_EQ(hsp->num, count);
          ASSERT_EQ(hsp->ordering_method, method);
          ASSERT_EQ(hsp->start_of_chain, hsp == best.members[0]);
          ASSERT_NEAR(hsp->evalue / best.evalue, 1, 1e-9);
          std::erase(left, hsp);
        }
      }
    }
  }
  // Chains of three or more must have come up with both methods, or the comparison would have
  // shown little.
  EXPECT_GT(longest[0], 2);
  EXPECT_GT(longest[1], 2);
}

TEST(Linking, BothStrandsOfANucleotideQueryAreLinkedApart) {
  LinkedSearch search(kLegacyQuorln);
  // The third HSP is 11 letters behind the second in the query and 10 in the subject, near enough
  // for a link, and all three have frame 1. Its place in the query alone keeps it apart.
  search.add(60, {900, 940, 1}, {100, 140, 1});
  search.add(50, {950, 990, 1}, {150, 190, 1});
  search.add(40, {1001, 1041, 1}, {200, 240, 1});  // the first letter of the minus strand
  QuorlLinkHsps(&search);
  std::map<int32_t, int32_t> sizes;
  for (const QUORL_HSP* hsp : search.hsps()) sizes[hsp->score] = hsp->num;
  EXPECT_EQ(sizes, (std::map<int32_t, int32_t>{{60, 2}, {50, 2}, {40, 1}}));
}

// Introns make gaps on the genome's side alone.
TEST(Linking, SetsAreJoinedOverIntrons) {
  struct Case {
    uint8_t program;
    int32_t q_start, s_start;  // of the second exon; the first ends at 140 on both sides
    int16_t frame;             // of the second exon; the first lies in frame 1
    bool linked;
  };
  // The genome's side may have a gap of 300 letters, the longest intron, and the other side one of
  // 40: 440 - 140 and 180 - 140 pass, and one letter more fails. Frames of the same sign link. For
  // kLegacyQuorlx the genome is the query, so the places are swapped.
  for (const Case& c : {Case{kLegacyTquorln, 145, 440, 1, true},
                        {kLegacyTquorln, 145, 441, 1, false},
                        {kLegacyTquorln, 180, 150, 1, true},
                        {kLegacyTquorln, 181, 150, 1, false},
                        {kLegacyTquorln, 131, 200, 1, true},  // overlaps by 9
                        {kLegacyTquorln, 130, 200, 1, false},
                        {kLegacyTquorln, 145, 440, 3, true},
                        {kLegacyTquorln, 145, 440, -1, false},
                        {kLegacyQuorlx, 440, 145, 1, true},
                        {kLegacyQuorlx, 145, 440, 1, false},
                        {kLegacyQuorlx, 440, 145, 2, true},
                        {kLegacyQuorlx, 440, 145, -1, false}}) {
    LinkedSearch search(c.program);
    search.parameters.longest_intron = 300;
    const auto add = [&](int32_t score, Side query, Side subject, int16_t frame) {
      const bool genomic_query = c.program == kLegacyQuorlx;
      (genomic_query ? query : subject).frame = frame;
      const int context = !genomic_query ? 0 : frame > 0 ? frame - 1 : 2 - frame;
      search.add(score, query, subject, static_cast<int16_t>(context));
    };
    add(60, {100, 140}, {100, 140}, 1);
    add(50, {c.q_start, c.q_start + 40}, {c.s_start, c.s_start + 40}, c.frame);
    QuorlLinkHsps(&search);
    const int32_t size = c.linked ? 2 : 1;
    const double sum = search.norm_score(60) + (c.linked ? search.norm_score(50) : 0);
    // 50 and 310 are 10 more than the widest gaps that link, 40 and 300, and 0.25 is 0.5 for each
    // of two HSPs.
    const double evalue = c.linked ? QuorlUnevenGapSumE(50, 310, 2, sum, 970, 2990, 100000000, 0.25)
                                   : 1e11 * std::exp(-sum) / 0.5;
    const QUORL_HSP& best = *search.hsps()[0];
    EXPECT_EQ(best.num, size) << c.q_start << " " << c.s_start << " " << c.frame;
    EXPECT_EQ(search.hsps()[1]->num, size);
    // Unlike the chains of one in the random test, a lone HSP is not marked as a start here.
    EXPECT_EQ(best.start_of_chain, c.linked);
    EXPECT_NEAR(best.evalue / evalue, 1, 1e-9);
  }
}

TEST(Reaping, KeepsWhatReachesTheEvalueInItsOrder) {
  HandMadeSearch search(kLegacyQuorlp);
  for (const double evalue : {3.0, 11.0, 10.0, 10.5, 1.0}) {
    search.add(static_cast<int32_t>(2 * evalue), {0, 9}, {0, 9})->evalue = evalue;
  }
  // The limit itself is still good enough: 10 stays and 10.5 goes.
  QuorlReapHitlistByEvalue(&search);
  std::vector<double> kept;
  for (const QUORL_HSP* hsp : search.hsps()) kept.push_back(hsp->evalue);
  EXPECT_EQ(kept, (std::vector<double>{3, 10, 1}));
  EXPECT_EQ(search.counters.sequences_better, 1);
  EXPECT_EQ(search.thread_info->positive_count, 1);

  // Once no HSP is left, the count of sequences goes back from 1 to 0.
  for (QUORL_HSP* hsp : search.hsps()) hsp->evalue = 20;
  QuorlReapHitlistByEvalue(&search);
  EXPECT_TRUE(search.hsps().empty());
  EXPECT_EQ(search.counters.sequences_better, 0);
}

}  // namespace
}  // namespace quorl

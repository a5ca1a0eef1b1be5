/*
 * Turns the raw hits of a greedy scan into HSPs that can be reported.
 * QgreedyReevaluateWithAmbiguities gives them E-values, drops the weak ones and moves their query
 * positions from the joined letters to their own query. If the scan made alignments, threads then
 * read the subject's letters, and a BestPart trims each alignment to a part that passes the
 * cutoffs. Repeated and surplus hits go after that, and what is left stays in the hit list of the
 * search.
 */
#include "legacy_engine/greedy/rescore.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <set>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/lesser_ways.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/subject_bases.h"
#include "legacy_engine/results/identities.h"
#include "legacy_engine/results/traceback.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/threads/workers.h"

namespace quorl {

namespace {

// The best part of an alignment, found like the segment of a sequence with the highest sum.
class BestPart {
 public:
  BestPart(const QuorlSearchBlk& search, const QUORL_HSP& hsp, const uint8_t* subject)
      : search_(search),
        hsp_(hsp),
        block_(*search.score_block),
        karlin_(search.score_block->kbp_gap[hsp.context]),
        query_(search.contexts[hsp.context].query->sequence + hsp.query.offset),
        subject_(subject) {
    const QUORL_ParameterBlk& parameters = search.parameters;
    // With an odd reward half a match has to be a whole number.
    factor_ = block_.match_reward % 2 == 0 ? 1 : 2;
    if (parameters.gap_open != 0 || parameters.gap_extend != 0) {
      open_ = factor_ * parameters.gap_open;
      extend_ = factor_ * parameters.gap_extend;
    } else {
      // Without gap costs, a gap letter costs half a reward less the penalty. Reward 1 and penalty
      // -2 make 2.5, which a factor_ of 2 turns into 5; reward 2 and penalty -3 make 4 with a
      // factor_ of 1.
      extend_ = factor_ * (block_.match_reward - 2 * block_.mismatch_penalty) / 2;
    }
  }

  // False when the alignment has no part that is good enough.
  bool find() {
    // Adds pairs one by one but takes off a gap as a whole, so that no part begins or ends inside
    // a gap.
    const std::vector<GapXEditScript>& script = hsp_.gap_info->script;
    for (at_ = {}; at_.run < script.size(); at_ = {at_.run + 1, 0, at_.query, at_.subject}) {
      const auto [kind, count] = script[at_.run];
      if (kind == kPairs) {
        while (at_.done < count) {
          sum_ += factor_ * block_.matrix[query_[at_.query] & 15][subject_[at_.subject]];
          ++at_.done;
          ++at_.query;
          ++at_.subject;
          if (ends_here()) return is_good();
        }
      } else {
        sum_ -= open_ + extend_ * count;
        at_.done = count;
        (kind == kFirstOnly ? at_.query : at_.subject) += count;
        if (ends_here()) return is_good();
      }
    }
    return is_good();
  }

  int32_t score() const { return best_ / factor_; }
  double evalue() const {
    return QuorlKarlinStoE_simple(score(), &karlin_, search_space_of(search_, hsp_));
  }

  void cut(QUORL_HSP* hsp) const {
    hsp->score = score();
    hsp->evalue = evalue();
    cut_side(&hsp->query, start_.query, end_.query);
    cut_side(&hsp->subject, start_.subject, end_.subject);
    GapXEditBlock& block = *hsp->gap_info;
    block.start1 += start_.query;
    block.start2 += start_.subject;
    // The end is cut first, since both places may lie in one run: for a part from 10 to 40 of 50
    // pairs, the count becomes 40 and then 30. Erasing comes last, as it shifts the runs that the
    // places refer to.
    block.script.resize(end_.run + 1);
    block.script.back().count = end_.done;
    block.script[start_.run].count -= start_.done;
    block.script.erase(block.script.begin(), block.script.begin() + ptrdiff_t(start_.run));
    // A part that starts right behind a run leaves that run with a count of 0.
    if (block.script.front().count == 0) block.script.erase(block.script.begin());

    const uint8_t* query = search_.contexts[hsp->context].query->letters_to_compare();
    // The query's offset has moved by now, while subject_ still points to the old start.
    hsp->num_ident =
        QuorlHSPGetNumIdentical(query + hsp->query.offset, subject_ + start_.subject, block)
            .identical;
  }

 private:
  // A place in the alignment: behind so many letters of a run. Positions count from its start.
  struct Place {
    size_t run = 0;
    int32_t done = 0;
    int32_t query = 0, subject = 0;
  };

  // Notes the best sum. True when what follows is not looked at any more.
  bool ends_here() {
    // Pairs worth 2, 2, -6, 2, 2 and 2 sum up to 2, 4 and -2. If 4 doesn't pass the cutoffs, the
    // start moves behind the third pair and the rest make 6. If it does, the search ends there,
    // and no later part is compared with it.
    if (sum_ > best_) {
      best_ = sum_;
      end_ = at_;
    } else if (sum_ < 0) {
      if (is_good()) return true;
      start_ = at_;
      // end_ may keep its old place, since is_good() is false as long as best_ is 0.
      sum_ = best_ = 0;
    }
    return false;
  }
  bool is_good() const {
    return best_ > 0 && score() >= search_.parameters.cutoff_s2 &&
           evalue() <= search_.parameters.cutoff_e;
  }
  static void cut_side(QUORL_Seg* side, int32_t start, int32_t end) {
    side->set_extent(side->offset + start, side->offset + end);
  }

  const QuorlSearchBlk& search_;
  const QUORL_HSP& hsp_;
  const QUORL_ScoreBlk& block_;
  const Quorl_KarlinBlk& karlin_;
  const uint8_t *query_, *subject_;
  int32_t factor_, open_ = 0, extend_;
  int32_t sum_ = 0, best_ = 0;
  Place start_, end_, at_;
};

// From positions in all queries to those in its own one.
void enter_query(const QuorlSearchBlk& search, QUORL_HSP* hsp) {
  const int32_t start = search.query_offsets[hsp->context];
  hsp->query.offset -= start;
  hsp->query.end -= start;
  hsp->query.gapped_start -= start;
  hsp->query.frame = ContextToFrame(search.program, hsp->context);
  if (hsp->gap_info) hsp->gap_info->start1 -= start;
}

// Leaves each query its best HSPs, as many as the user wants.
void limit_hits(QUORL_HitList* hits, int32_t most) {
  std::vector<QUORL_HSP*> ranked = hits->hsp_array;
  sort_each_query(&ranked, score_compare_hsps);
  std::map<int32_t, int32_t> counts;  // by query
  // HSPs within the limit leave the list, so that the surplus remains to be dropped. With a limit
  // of 2 that is the third of a query and those after it; both strands count together.
  std::erase_if(ranked, [&](const QUORL_HSP* hsp) { return ++counts[hsp->context / 2] <= most; });
  drop_all({ranked.begin(), ranked.end()}, hits);
}

// False when the subject can't be read.
bool rescore_all(const QuorlSearchBlk& search, QUORL_HitList* hits) {
  constexpr size_t kPart = 256;
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  // Not a vector of bool, which packs neighbours into one byte, where writes from several threads
  // would collide.
  std::vector<char> is_good(hsps.size());
  std::atomic<bool> readable = true;
  // Rounded up, so that 600 HSPs make 3 parts, the last one of 88.
  const size_t parts = (hsps.size() + kPart - 1) / kPart;
  share_work(search.subject_threads, parts, [&](size_t part) {
    SubjectBases bases;
    const size_t end = std::min((part + 1) * kPart, hsps.size());
    for (size_t i = part * kPart; i < end; ++i) {
      const QUORL_Seg& side = hsps[i]->subject;
      const uint8_t* subject = bases.read(search, side.offset, side.length);
      if (!subject) {
        readable = false;
        return;
      }
      is_good[i] = ReevaluateScoreWithAmbiguities(search, subject, hsps[i]);
    }
  });
  // Left until the threads are done, and the array is purged only after the loop, which goes by
  // index.
  for (size_t i = 0; i < hsps.size(); ++i) {
    if (!is_good[i]) hits->drop(hsps[i]);
  }
  HspArrayPurge(&hits->hsp_array);
  return readable;
}

}  // namespace

// Needs an HSP with gap_info, and a subject pointer to the letter at its subject offset. When it
// returns false the HSP is unchanged, as only cut() writes to it.
bool ReevaluateScoreWithAmbiguities(const QuorlSearchBlk& search, const uint8_t* subject,
                                    QUORL_HSP* hsp) {
  BestPart part(search, *hsp, subject);
  if (!part.find()) return false;
  part.cut(hsp);
  return true;
}

// False only when the subject can't be read; a search without hits is a success.
bool QgreedyReevaluateWithAmbiguities(QuorlSearchBlk* search) {
  QUORL_HitList* hits = search->hit_list.get();
  if (!hits || hits->hsp_array.empty()) return true;
  const QgreedyParameterBlk& greedy = *search->parameters.greedy_params;
  QuorlGetNonSumStatsEvalue(search);
  QuorlReapHitlistByEvalue(search);
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  for (QUORL_HSP* hsp : hsps) enter_query(*search, hsp);
  if (hsps.empty()) return true;
  if (greedy.makes_alignments() && !rescore_all(*search, hits)) return false;
  if (greedy.makes_alignments() || greedy.dynamic_programming) {
    drop_lesser_ways(hits);
    QuorlReapHitlistByEvalue(search);
  } else {
    drop_repeated(hits);
  }
  if (!search->results_callback) return true;
  // Nothing will align and limit the HSPs later.
  if (greedy.dynamic_programming) trace_back_hits(search);
  const int32_t most = search->parameters.hsp_num_max;
  if (most > 0) limit_hits(search->hit_list.get(), most);
  return true;
}

}  // namespace quorl

#include "legacy_engine/greedy/rescore.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <map>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/extension.h"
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
      extend_ = factor_ * (block_.match_reward - 2 * block_.mismatch_penalty) / 2;
    }
  }

  // False when the alignment has no part that is good enough.
  bool find() {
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
    block.script.resize(end_.run + 1);
    block.script.back().count = end_.done;
    block.script[start_.run].count -= start_.done;
    block.script.erase(block.script.begin(), block.script.begin() + ptrdiff_t(start_.run));
    if (block.script.front().count == 0) block.script.erase(block.script.begin());

    const uint8_t* query = search_.contexts[hsp->context].query->letters_to_compare();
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
    if (sum_ > best_) {
      best_ = sum_;
      end_ = at_;
    } else if (sum_ < 0) {
      if (is_good()) return true;
      start_ = at_;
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

// ---- HSPs that are there twice

enum class Inclusion { kNone, kOfFirst, kOfSecond, kFarApart };

int32_t diagonal(const QUORL_HSP& hsp) { return hsp.query.offset - hsp.subject.offset; }

int diag_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b) {
  if (a->context != b->context) return a->context - b->context;
  const int32_t first = diagonal(*a), second = diagonal(*b);
  return (first > second) - (first < second);
}

using Path = std::vector<LongPaths::Run>;

Path path_of(const QUORL_HSP& hsp) {
  return paired_runs(hsp.query.offset, hsp.subject.offset, hsp.gap_info->script);
}

// Whether most pairs of a path belong to the other one, too. That of a repeat has few or none.
bool leads_along(const Path& path, const Path& other) {
  int64_t pairs = 0, common = 0;
  for (const LongPaths::Run& run : path) pairs += run.count;
  for (auto a = path.begin(), b = other.begin(); a != path.end() && b != other.end();) {
    const int32_t a_end = a->query + a->count, b_end = b->query + b->count;
    if (a->query - a->subject == b->query - b->subject) {
      common += std::max(std::min(a_end, b_end) - std::max(a->query, b->query), 0);
    }
    ++(a_end < b_end ? a : b);
  }
  return 2 * common > pairs;
}

constexpr int32_t kFarApart = 60;  // diagonals

// Which of two HSPs adds nothing to the other.
Inclusion QUORL_HSPInclusionTest(const QUORL_HSP& a, const QUORL_HSP& b) {
  if (a.context != b.context || std::abs(diagonal(a) - diagonal(b)) >= kFarApart) {
    return Inclusion::kFarApart;
  }
  const bool a_in_b = lies_within(a, b), b_in_a = lies_within(b, a);
  if (a_in_b && a.score <= b.score) return Inclusion::kOfFirst;
  if (b_in_a && b.score <= a.score) return Inclusion::kOfSecond;
  return Inclusion::kNone;
}

// Sorts the HSPs by query and diagonal, and drops those that lie in better ones near by.
void QuorlSortUniqHspArray(QUORL_HitList* hits) {
  constexpr int32_t kMostNeighbours = 20;
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  sort_each_query(&hsps, diag_compare_hsps);
  for (size_t i = 1; i < hsps.size(); ++i) {
    int32_t seen = 0;
    for (size_t j = i; j-- > 0 && hsps[i] && seen < kMostNeighbours;) {
      if (!hsps[j]) continue;
      ++seen;
      const Inclusion inclusion = QUORL_HSPInclusionTest(*hsps[i], *hsps[j]);
      if (inclusion == Inclusion::kFarApart) break;
      if (inclusion == Inclusion::kOfFirst) hits->drop(hsps[i]);
      if (inclusion == Inclusion::kOfSecond) hits->drop(hsps[j]);
    }
  }
  HspArrayPurge(&hits->hsp_array);
}

void drop_all(const std::set<const QUORL_HSP*>& unwanted, QUORL_HitList* hits) {
  for (QUORL_HSP*& hsp : hits->hsp_array) {
    if (unwanted.contains(hsp)) hits->drop(hsp);
  }
  HspArrayPurge(&hits->hsp_array);
}

// Of two HSPs with a common corner, whether the first is the second with other gaps. One that goes
// on much further can be the only one there.
bool is_variant(const QUORL_HSP& hsp, const QUORL_HSP& other) {
  constexpr int32_t kMuchFurther = 60;
  return hsp.query.length < other.query.length + kMuchFurther &&
         hsp.subject.length < other.subject.length + kMuchFurther &&
         (leads_along(path_of(hsp), path_of(other)) || leads_along(path_of(other), path_of(hsp)));
}

using Corner = std::array<int32_t, 3>;  // context and place in both sequences

Corner start_of(const QUORL_HSP& hsp) {
  return {hsp.context, hsp.query.offset, hsp.subject.offset};
}
Corner end_of(const QUORL_HSP& hsp) { return {hsp.context, hsp.query.end, hsp.subject.end}; }

// The same alignment can be found from several matches, with other gaps. The best stays.
void drop_variants(QUORL_HitList* hits, Corner (*corner)(const QUORL_HSP&)) {
  std::vector<const QUORL_HSP*> ranked(hits->hsp_array.begin(), hits->hsp_array.end());
  std::erase_if(ranked, [](const QUORL_HSP* hsp) { return !hsp->gap_info; });
  std::ranges::stable_sort(ranked, {}, [&](const QUORL_HSP* hsp) {
    return std::tuple(corner(*hsp), -hsp->score, -hsp->query.length);
  });
  std::set<const QUORL_HSP*> variants;
  for (size_t i = 1; i < ranked.size(); ++i) {
    for (size_t j = i; j-- > 0 && corner(*ranked[j]) == corner(*ranked[i]);) {
      if (!variants.contains(ranked[j]) && is_variant(*ranked[i], *ranked[j])) {
        variants.insert(ranked[i]);
        break;
      }
    }
  }
  drop_all(variants, hits);
}

// Gaps can lead an alignment far from its first diagonal. Drops the HSPs that only repeat a part of
// such a one. They are sorted by diagonal.
void drop_parts(QUORL_HitList* hits) {
  const std::vector<QUORL_HSP*> sorted = hits->hsp_array;
  const auto place = [](const QUORL_HSP* hsp) { return std::pair(hsp->context, diagonal(*hsp)); };
  std::vector<char> is_part(sorted.size());
  for (const QUORL_HSP* whole : sorted) {
    if (!whole->gap_info) continue;
    const Path path = path_of(*whole);
    const auto [lowest, highest] = std::ranges::minmax(
        path | std::views::transform([](const auto& run) { return run.query - run.subject; }));
    if (highest - lowest < kFarApart) continue;
    const auto begin =
        std::ranges::lower_bound(sorted, std::pair(whole->context, lowest - kFarApart), {}, place);
    for (auto at = begin; at != sorted.end(); ++at) {
      const QUORL_HSP& part = **at;
      if (place(&part) > std::pair(whole->context, highest + kFarApart)) break;
      if (part.gap_info && part.score <= whole->score && lies_within(part, *whole) &&
          !lies_within(*whole, part) && leads_along(path_of(part), path)) {
        is_part[size_t(at - sorted.begin())] = true;
      }
    }
  }
  for (size_t i = 0; i < sorted.size(); ++i) {
    if (is_part[i]) hits->drop(hits->hsp_array[i]);
  }
  HspArrayPurge(&hits->hsp_array);
}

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
  std::erase_if(ranked, [&](const QUORL_HSP* hsp) { return ++counts[hsp->context / 2] <= most; });
  drop_all({ranked.begin(), ranked.end()}, hits);
}

// False when the subject can't be read.
bool rescore_all(const QuorlSearchBlk& search, QUORL_HitList* hits) {
  constexpr size_t kPart = 256;
  std::vector<QUORL_HSP*>& hsps = hits->hsp_array;
  std::vector<char> is_good(hsps.size());
  std::atomic<bool> readable = true;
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
  for (size_t i = 0; i < hsps.size(); ++i) {
    if (!is_good[i]) hits->drop(hsps[i]);
  }
  HspArrayPurge(&hits->hsp_array);
  return readable;
}

}  // namespace

bool ReevaluateScoreWithAmbiguities(const QuorlSearchBlk& search, const uint8_t* subject,
                                    QUORL_HSP* hsp) {
  BestPart part(search, *hsp, subject);
  if (!part.find()) return false;
  part.cut(hsp);
  return true;
}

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
    QuorlSortUniqHspArray(hits);
    drop_variants(hits, start_of);
    drop_variants(hits, end_of);
    drop_parts(hits);
    QuorlReapHitlistByEvalue(search);
  } else {
    drop_repeated(hits);
  }
  if (!search->results_callback) return true;
  // Nothing will align and limit the HSPs later.
  if (greedy.dynamic_programming && greedy.traceback_mode == kGreedyTraceback) {
    trace_back_hits(search);
  }
  const int32_t most = search->parameters.hsp_num_max;
  if (most > 0) limit_hits(search->hit_list.get(), most);
  return true;
}

}  // namespace quorl

/*
 * Holds the HSPs of the subject being searched and copies them to and from results. Each save
 * function first makes room or declares the list full, then takes a record from the pool, fills in
 * both sides and hands it to the list. While the list may grow, HSPs are appended unsorted; once
 * do_not_reallocate is set, the list is kept sorted, and a new HSP pushes out the last one or is
 * dropped itself. Dropped records go back to the pool and serve other HSPs, so pointers to them
 * must not be kept.
 */
#include "legacy_engine/core/hsp.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <utility>

#include "legacy_engine/core/search_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/heap_sort.h"
#include "search_core/stats/karlin.h"

namespace quorl {

// ---- Records and lists

QUORL_HSP* HspPool::take() {
  // A deque doesn't move its elements on emplace_back, so pointers handed out earlier stay valid
  // while the pool grows.
  if (free_.empty()) return &records_.emplace_back();
  QUORL_HSP* hsp = free_.back();
  free_.pop_back();
  *hsp = {};
  return hsp;
}

void HspPool::QUORL_HSPFree(QUORL_HSP* hsp) {
  if (!hsp) return;
  // The edit block goes at once; the other fields keep their old values until take() clears them.
  // A record freed twice would later be handed out for two HSPs.
  hsp->gap_info.reset();
  free_.push_back(hsp);
}

void QUORL_HitList::drop(QUORL_HSP*& slot) { pool->QUORL_HSPFree(std::exchange(slot, nullptr)); }

// The purge gives the records back, so the pool has to outlive the list.
QUORL_HitList::~QUORL_HitList() { QuorlHitListPurge(this); }

void HspArrayPurge(std::vector<QUORL_HSP*>* hsps) { std::erase(*hsps, nullptr); }

void drop_all(const std::set<const QUORL_HSP*>& unwanted, QUORL_HitList* list) {
  for (QUORL_HSP*& hsp : list->hsp_array) {
    if (unwanted.contains(hsp)) list->drop(hsp);
  }
  HspArrayPurge(&list->hsp_array);
}

// The first of several equal HSPs stays. Gapped starts aren't compared, so HSPs that differ only
// there count as repeated. The list must have no null slots here.
void drop_repeated(QUORL_HitList* list) {
  std::set<std::array<int32_t, 7>> seen;
  for (QUORL_HSP*& hsp : list->hsp_array) {
    const QUORL_Seg &query = hsp->query, &subject = hsp->subject;
    const auto [place, is_new] = seen.insert({hsp->context, subject.frame, hsp->score, query.offset,
                                              query.end, subject.offset, subject.end});
    if (!is_new) list->drop(hsp);
  }
  HspArrayPurge(&list->hsp_array);
}

void QuorlHitListPurge(QUORL_HitList* list) {
  for (QUORL_HSP* hsp : list->hsp_array) list->pool->QUORL_HSPFree(hsp);
  list->hsp_array.clear();
  list->exact_matches.clear();
  // Every subject has the same room, whatever the thread has searched before.
  list->hsp_max = QUORL_HitList::kFirstHspMax;
  // Otherwise a list that became full for one subject would start the next one unable to grow.
  list->further_process = list->do_not_reallocate = list->is_counted = false;
}

namespace {

// By score, then by the place in the subject, then by that in the query; longer ones first.
struct HspRank {
  int32_t score;
  int32_t subject_offset, subject_end, query_offset, query_end;
};
// Swapped arguments make an order descending: scores 50 and 40 give Int4Compare(40, 50) = -1, so
// 50 comes first. At the same subject offset the larger end comes first.
int compare(const HspRank& a, const HspRank& b) {
  if (a.score != b.score) return Int4Compare(b.score, a.score);
  if (a.subject_offset != b.subject_offset) return Int4Compare(a.subject_offset, b.subject_offset);
  if (a.subject_end != b.subject_end) return Int4Compare(b.subject_end, a.subject_end);
  if (a.query_offset != b.query_offset) return Int4Compare(a.query_offset, b.query_offset);
  return Int4Compare(b.query_end, a.query_end);
}

HspRank rank_of(const QUORL_HSP& hsp) {
  return {hsp.score, hsp.subject.offset, hsp.subject.end, hsp.query.offset, hsp.query.end};
}
HspRank rank_of(const QUORLResultHsp& hsp) {
  return {hsp.score, hsp.subject_offset, hsp.subject_offset + hsp.subject_length, hsp.query_offset,
          hsp.query_offset + hsp.query_length};
}

}  // namespace

int score_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b) {
  // A null counts as 1 and a record as 0, so nulls go last and two nulls are equal.
  if (!a || !b) return Int4Compare(!a, !b);
  return compare(rank_of(*a), rank_of(*b));
}

int QUORLResultHspScoreCmp(const QUORLResultHsp& a, const QUORLResultHsp& b) {
  return compare(rank_of(a), rank_of(b));
}

void sort_by_score(std::vector<QUORL_HSP*>* hsps) { heap_sort(*hsps, score_compare_hsps); }

// Contexts 0 and 1 belong to query 0, 2 and 3 to query 1. Heap sort isn't stable, and where equal
// HSPs land depends on the whole range, so each query is sorted as a range of its own. The stable
// sort before it keeps the order within a query. Null slots aren't allowed.
void sort_each_query(std::vector<QUORL_HSP*>* hsps,
                     int (*compare)(const QUORL_HSP*, const QUORL_HSP*)) {
  const auto query_of = [](const QUORL_HSP* hsp) { return hsp->context / 2; };
  std::ranges::stable_sort(*hsps, {}, query_of);
  for (auto begin = hsps->begin(), end = begin; begin != hsps->end(); begin = end) {
    end = std::ranges::upper_bound(begin, hsps->end(), query_of(*begin), {}, query_of);
    heap_sort(std::span(begin, end), compare);
  }
}

// ---- Results

QUORLResultHitlist::QUORLResultHitlist() = default;

QUORLResultHitlist::~QUORLResultHitlist() { SeqAlignSetFree(seqalign); }

void CopyHSPToResultHsp(const Quorl_KarlinBlk& karlin, QUORL_HSP* hsp, QUORLResultHsp* result) {
  result->ordering_method = hsp->ordering_method;
  result->number = hsp->num;
  result->score = hsp->score;
  result->e_value = hsp->evalue;
  // With Lambda 0.267 and logK -3.19, a raw score of 100 gives (26.7 + 3.19) / 0.693, about 43.1
  // bits.
  result->bit_score = (hsp->score * karlin.Lambda - karlin.logK) / std::numbers::ln2;
  result->num_ident = hsp->num_ident;
  result->context = hsp->context;
  result->query_frame = hsp->query.frame;
  result->query_offset = hsp->query.offset;
  result->query_length = hsp->query.length;
  result->query_gapped_start = hsp->query.gapped_start;
  result->subject_frame = hsp->subject.frame;
  result->subject_offset = hsp->subject.offset;
  result->subject_length = hsp->subject.length;
  result->subject_gapped_start = hsp->subject.gapped_start;
  result->hspset_cnt = 0;
  result->gap_info = std::move(hsp->gap_info);
}

// The ends are rebuilt from offset and length. start_of_chain and composition_method aren't part
// of a result, so a reused record keeps what it had there.
void CopyResultHspToHSP(const QUORLResultHsp& result, QUORL_HSP* hsp) {
  hsp->ordering_method = result.ordering_method;
  hsp->num = result.number;
  hsp->score = result.score;
  hsp->evalue = result.e_value;
  hsp->num_ident = result.num_ident;
  hsp->context = result.context;
  const auto side = [](int16_t frame, int32_t offset, int32_t length, int32_t gapped_start) {
    return QUORL_Seg{frame, offset, length, offset + length, gapped_start};
  };
  hsp->query =
      side(result.query_frame, result.query_offset, result.query_length, result.query_gapped_start);
  hsp->subject = side(result.subject_frame, result.subject_offset, result.subject_length,
                      result.subject_gapped_start);
}

void OOF_TranslateHspToDNAP(QUORL_HSP* hsp) {
  QUORL_Seg& query = hsp->query;
  // Frames 1 to 3, on either strand, begin 0 to 2 bases in. Offset 10 in frame 2 or -2 becomes 3 *
  // 10 + 1 = 31.
  const int32_t shift = (query.frame < 0 ? -query.frame : query.frame) - 1;
  query.offset = 3 * query.offset + shift;
  query.end = 3 * query.end + shift;
  query.length = query.end - query.offset + 1;
  query.gapped_start = 3 * query.gapped_start + shift;
}

// ---- Saving

namespace {

QUORL_HSP* new_hsp(QuorlSearchBlk* search, int32_t score, int16_t context) {
  QUORL_HSP* hsp = search->hit_list->pool->take();
  hsp->score = score;
  hsp->context = context;
  hsp->query.frame = ContextToFrame(search->program, context);
  hsp->subject.frame = search->subject.frame;
  return hsp;
}

void place_side(QUORL_Seg* side, int32_t offset, int32_t length, int32_t gapped_start) {
  side->offset = offset;
  side->length = length;
  side->end = offset + length;
  side->gapped_start = gapped_start;
}

// Asked before a new HSP is stored. Once the list is full this stays false until
// QuorlHitListPurge, so the warning isn't repeated for every further HSP.
bool must_grow(const QUORL_HitList& list) {
  return !list.do_not_reallocate && list.hspcnt() >= list.hsp_max;
}

// From now on the list keeps only its best HSPs, in order.
void keep_best(QUORL_HitList* list) {
  list->do_not_reallocate = true;
  // Later insertions search for their place by halving and rely on this order.
  sort_by_score(&list->hsp_array);
}

void keep_best_and_tell(QUORL_HitList* list) {
  post_error("quorlutl", SEV_WARNING, 0, 0,
             "Reached max %ld HSPs in QuorlSaveCurrentHsp, continuing with this limit",
             static_cast<long>(list->hsp_max));
  keep_best(list);
}

// Puts the HSP into a sorted list, whose last one gives way when there is no room. False when that
// is the HSP itself.
bool insert(QUORL_HitList* list, std::vector<QUORL_HSP*>::iterator place, QUORL_HSP* hsp) {
  std::vector<QUORL_HSP*>& hsps = list->hsp_array;
  // With room for four and scores 9 7 5 3, a new 6 frees the 3, shifts the 5 to the end and gives
  // 9 7 6 5. The count doesn't change.
  if (list->hspcnt() >= list->hsp_max) {
    if (place == hsps.end()) {
      list->pool->QUORL_HSPFree(hsp);
      return false;
    }
    list->pool->QUORL_HSPFree(hsps.back());
    std::move_backward(place, hsps.end() - 1, hsps.end());
    *place = hsp;
  } else {
    hsps.insert(place, hsp);
  }
  return true;
}

// Nucleotide HSPs are kept by score alone. A new one goes in front of the best one when it is as
// good, behind the worst one when it is no better, and else in front of the last one that is equal.
void store_nucleotide_hsp(QUORL_HitList* list, QUORL_HSP* hsp) {
  std::vector<QUORL_HSP*>& hsps = list->hsp_array;
  if (!list->do_not_reallocate) {
    hsps.push_back(hsp);
    return;
  }
  auto place = hsps.begin();
  if (!hsps.empty() && hsp->score < hsps.front()->score) {
    if (hsp->score <= hsps.back()->score) {
      place = hsps.end();
    } else {
      place = std::partition_point(hsps.begin(), hsps.end(), [hsp](const QUORL_HSP* other) {
        return other->score >= hsp->score;
      });
      // The front score is higher than the new one, so at least one HSP stands before `place`.
      // With scores 9 7 7 5, a new 7 first finds the 5 and then steps back to stand between the
      // two others.
      if ((*(place - 1))->score == hsp->score) --place;
    }
  }
  insert(list, place, hsp);
}

// One length serves both sides, which holds only for HSPs without gaps.
int32_t identical_pairs(const QuorlSearchBlk& search, const QUORL_HSP& hsp) {
  const uint8_t* query =
      search.contexts[static_cast<size_t>(hsp.context)].query->sequence + hsp.query.offset;
  const uint8_t* subject = search.subject.sequence + hsp.subject.offset;
  int32_t count = 0;
  for (int32_t i = 0; i < hsp.query.length; ++i) count += query[i] == subject[i];
  return count;
}

}  // namespace

QUORL_HSP* QuorlSaveCurrentHsp(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                               int32_t subject_offset, int32_t length, int16_t context) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  QUORL_HitList* list = search->hit_list.get();
  if (must_grow(*list)) {
    // With hsp_num_max at 300 the room grows from 100 to 200 and then 400, where the list becomes
    // full: it isn't cut back to 300. A limit of 0 means none.
    list->hsp_max *= 2;
    if (parameters.hsp_num_max > 0 && list->hsp_max >= parameters.hsp_num_max) {
      keep_best_and_tell(list);
    }
  }

  QUORL_HSP* hsp = new_hsp(search, score, context);
  place_side(&hsp->query, query_offset, length, query_offset);
  place_side(&hsp->subject, subject_offset, length, subject_offset);
  if (parameters.is_ooframe) OOF_TranslateHspToDNAP(hsp);
  if (!parameters.gapped && search->program != kLegacyQuorln) {
    hsp->num_ident = identical_pairs(*search, *hsp);
  }

  std::vector<QUORL_HSP*>& hsps = list->hsp_array;
  if (!list->do_not_reallocate) {
    hsps.push_back(hsp);
    return hsp;
  }
  // The new HSP goes behind its equals, so in a full list one that ties with the last is itself
  // dropped.
  const auto place = std::upper_bound(
      hsps.begin(), hsps.end(), hsp,
      [](const QUORL_HSP* a, const QUORL_HSP* b) { return score_compare_hsps(a, b) < 0; });
  return insert(list, place, hsp) ? hsp : nullptr;
}

void QuorlNtSaveCurrentHsp(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                           int32_t subject_offset, int32_t length, int16_t context,
                           int32_t query_gapped_start, int32_t subject_gapped_start) {
  constexpr int32_t kGrowth = 100;
  const int64_t limit = search->parameters.hsp_num_max;
  QUORL_HitList* list = search->hit_list.get();
  if (must_grow(*list)) {
    list->hsp_max += kGrowth;
    // The list becomes full at the first step of 100 that reaches twice the limit: for 150 the
    // room goes from 100 to 200 and 300, and stays there.
    if (limit > 0 && list->hsp_max >= 2 * limit) keep_best_and_tell(list);
  }

  QUORL_HSP* hsp = new_hsp(search, score, context);
  place_side(&hsp->query, query_offset, length, query_gapped_start);
  place_side(&hsp->subject, subject_offset, length, subject_gapped_start);
  store_nucleotide_hsp(list, hsp);
}

void QuorlNtSaveCurrentHspGapped(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                                 int32_t subject_offset, int32_t query_length,
                                 int32_t subject_length, int32_t query_gapped_start,
                                 int32_t subject_gapped_start, int16_t context,
                                 std::unique_ptr<GapXEditBlock> gap_info) {
  const int64_t limit = search->parameters.hsp_num_max;
  QUORL_HitList* list = search->hit_list.get();
  if (must_grow(*list)) {
    int64_t room = int64_t{2} * list->hsp_max;
    // Greedy searches limit the HSPs of each query in the end.
    if (limit > 0 && !search->parameters.greedy_params) room = std::min(room, 2 * limit);
    // A limit of 150 gives room for 200, then 300, and then 300 again, so the list becomes full,
    // here without a warning. Greedy searches and those without a limit double the room each time
    // instead.
    if (room > list->hsp_max) {
      list->hsp_max = static_cast<int32_t>(room);
    } else {
      keep_best(list);
    }
  }

  QUORL_HSP* hsp = new_hsp(search, score, context);
  place_side(&hsp->query, query_offset, query_length, query_gapped_start);
  place_side(&hsp->subject, subject_offset, subject_length, subject_gapped_start);
  hsp->gap_info = std::move(gap_info);
  store_nucleotide_hsp(list, hsp);
}

}  // namespace quorl

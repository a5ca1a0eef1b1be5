#include "search_core/hsp/hsp_list.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/hsp/worst_first_heap.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

constexpr int32_t kFirstCapacity = 8;

using HSPOrder = int (*)(const Quorl_HSP*, const Quorl_HSP*);

template <class T>
int compare_numbers(T a, T b) {
  return (a > b) - (a < b);
}

// Null entries last. True when the order is decided.
bool null_decides(const Quorl_HSP* a, const Quorl_HSP* b, int* result) {
  if (a && b) return false;
  *result = !a - !b;
  return true;
}

int compare_by_evalue(const Quorl_HSP* a, const Quorl_HSP* b);

// As std::stable_sort, with threads that have nothing else to do.
template <class Less>
void sort_together(std::span<Quorl_HSP*> hsps, Less less) {
  constexpr size_t kParts = 8;
  constexpr size_t kSharedHsps = 5000;  // fewer are sorted before another thread has begun
  const int32_t threads = hsps.size() < kSharedHsps ? 1 : idle_workers();
  if (threads == 1) return std::stable_sort(hsps.begin(), hsps.end(), less);
  const auto place = [&](size_t part) { return hsps.begin() + part * hsps.size() / kParts; };
  share_work(threads, kParts,
             [&](size_t part) { std::stable_sort(place(part), place(part + 1), less); });
  for (size_t width = 1; width < kParts; width *= 2) {
    share_work(threads, kParts / (2 * width), [&](size_t i) {
      const size_t first = 2 * i * width;
      std::inplace_merge(place(first), place(first + width), place(first + 2 * width), less);
    });
  }
}

void sort_hsps(Quorl_HSPList* list, HSPOrder compare) {
  const std::span hsps(list->hsps, static_cast<size_t>(list->hsp_count));
  const auto less = [compare](const Quorl_HSP* a, const Quorl_HSP* b) { return compare(a, b) < 0; };
  // The fuzzy comparison of e-values is not transitive: there the steps of the sort decide.
  if (compare == compare_by_evalue) {
    std::stable_sort(hsps.begin(), hsps.end(), less);
  } else {
    sort_together(hsps, less);
  }
  list->is_heap = false;
}

void sort_unless_sorted(Quorl_HSPList* list, HSPOrder compare) {
  if (!list) return;
  const bool sorted = std::is_sorted(
      list->hsps, list->hsps + list->hsp_count,
      [compare](const Quorl_HSP* a, const Quorl_HSP* b) { return compare(a, b) < 0; });
  if (!sorted) sort_hsps(list, compare);
}

void grow(Quorl_HSPList* list, int64_t wanted) {
  const auto capacity = static_cast<int32_t>(std::min<int64_t>(wanted, list->max_hsps));
  list->hsps = core_resize(list->hsps, static_cast<size_t>(capacity));
  list->capacity = capacity;
}

}  // namespace

// ---- Lists and their entries

Quorl_HSPList* Quorl_HSPListNew(int32_t max_hsps) {
  auto* list = core_new<Quorl_HSPList>();
  list->max_hsps = max_hsps > 0 ? max_hsps : INT32_MAX;
  list->capacity = std::min(list->max_hsps, kFirstCapacity);
  list->hsps = core_array<Quorl_HSP*>(static_cast<size_t>(list->capacity));
  return list;
}

Quorl_HSPList* Quorl_HSPListFree(Quorl_HSPList* list) {
  if (!list) return nullptr;
  for (int32_t i = 0; i < list->hsp_count; ++i) Quorl_HSPFree(list->hsps[i]);
  std::free(list->hsps);
  std::free(list);
  return nullptr;
}

bool Quorl_HSPList_IsEmpty(const Quorl_HSPList* list) { return list && list->hsp_count == 0; }

Quorl_HSPList* QuorlHSPListDup(const Quorl_HSPList* list) {
  Quorl_HSPList* copy = core_copy(list, 1);
  if (!copy) return nullptr;
  copy->hsps = core_array<Quorl_HSP*>(static_cast<size_t>(list->capacity));
  std::transform(list->hsps, list->hsps + list->hsp_count, copy->hsps, Quorl_HSPDup);
  return copy;
}

void Quorl_HSPListSwap(Quorl_HSPList* a, Quorl_HSPList* b) { std::swap(*a, *b); }

bool Quorl_HSPListPushBack(Quorl_HSPList* list, Quorl_HSP* hsp) {
  if (list->hsp_count >= list->max_hsps) return false;
  if (list->hsp_count == list->capacity) {
    grow(list, std::max<int64_t>(2 * static_cast<int64_t>(list->capacity), 1));
  }
  list->hsps[list->hsp_count++] = hsp;
  return true;
}

int16_t Quorl_HSPListSaveHSP(Quorl_HSPList* list, Quorl_HSP* hsp) {
  if (Quorl_HSPListPushBack(list, hsp)) return 0;
  if (!list->is_heap) {
    make_worst_first_heap(list->hsps, list->hsp_count, ScoreCompareHSPs);
    list->is_heap = true;
  }
  if (ScoreCompareHSPs(hsp, list->hsps[0]) > 0) {
    Quorl_HSPFree(hsp);
    return 0;
  }
  Quorl_HSPFree(list->hsps[0]);
  list->hsps[0] = hsp;
  sift_down(list->hsps, list->hsp_count, 0, ScoreCompareHSPs);
  return 0;
}

int16_t Quorl_HSPListPurgeNullHSPs(Quorl_HSPList* list) {
  if (!list) return 0;
  Quorl_HSP** end = list->hsps + list->hsp_count;
  Quorl_HSP** kept = std::remove(list->hsps, end, nullptr);
  std::fill(kept, end, nullptr);
  list->hsp_count = static_cast<int32_t>(kept - list->hsps);
  return 0;
}

// ---- Orders

int ScoreCompareHSPs(const Quorl_HSP* a, const Quorl_HSP* b) {
  int result;
  if (null_decides(a, b, &result)) return result;
  if ((result = compare_numbers(b->score, a->score))) return result;
  if ((result = compare_numbers(a->subject.offset, b->subject.offset))) return result;
  if ((result = compare_numbers(b->subject.end, a->subject.end))) return result;
  if ((result = compare_numbers(a->query.offset, b->query.offset))) return result;
  return compare_numbers(b->query.end, a->query.end);
}

int Quorl_CompareEvalues(double a, double b) {
  constexpr double kTolerance = 1e-6;
  if (a < (1 - kTolerance) * b) return -1;
  if (a > (1 + kTolerance) * b) return 1;
  return 0;
}

namespace {

int compare_by_evalue(const Quorl_HSP* a, const Quorl_HSP* b) {
  int result;
  if (null_decides(a, b, &result)) return result;
  if ((result = Quorl_CompareEvalues(a->evalue, b->evalue))) return result;
  return ScoreCompareHSPs(a, b);
}

// Positions on opposite strands of a translated subject have nothing to do with each other.
int compare_strands(const Quorl_HSP* a, const Quorl_HSP* b) {
  if (a->context != b->context) return a->context < b->context ? -1 : 1;
  return compare_numbers(frame_sign(a->subject.frame), frame_sign(b->subject.frame));
}

int compare_by_start(const Quorl_HSP* a, const Quorl_HSP* b) {
  int result;
  if (null_decides(a, b, &result)) return result;
  if ((result = compare_strands(a, b))) return result;
  if ((result = compare_numbers(a->query.offset, b->query.offset))) return result;
  if ((result = compare_numbers(a->subject.offset, b->subject.offset))) return result;
  if ((result = compare_numbers(b->score, a->score))) return result;
  if ((result = compare_numbers(a->query.end, b->query.end))) return result;
  return compare_numbers(a->subject.end, b->subject.end);
}

int compare_by_end(const Quorl_HSP* a, const Quorl_HSP* b) {
  int result;
  if (null_decides(a, b, &result)) return result;
  if ((result = compare_strands(a, b))) return result;
  if ((result = compare_numbers(a->query.end, b->query.end))) return result;
  if ((result = compare_numbers(a->subject.end, b->subject.end))) return result;
  if ((result = compare_numbers(b->score, a->score))) return result;
  if ((result = compare_numbers(b->query.offset, a->query.offset))) return result;
  return compare_numbers(b->subject.offset, a->subject.offset);
}

}  // namespace

bool Quorl_HSPListIsSortedByScore(const Quorl_HSPList* list) {
  if (!list) return true;
  for (int32_t i = 1; i < list->hsp_count; ++i) {
    if (ScoreCompareHSPs(list->hsps[i - 1], list->hsps[i]) > 0) return false;
  }
  return true;
}

void Quorl_HSPListSortByScore(Quorl_HSPList* list) { sort_unless_sorted(list, ScoreCompareHSPs); }
void Quorl_HSPListSortByEvalue(Quorl_HSPList* list) { sort_unless_sorted(list, compare_by_evalue); }

// ---- Statistics

namespace {

void set_lowest_evalue(Quorl_HSPList* list) {
  double lowest = list->hsps[0]->evalue;
  for (int32_t i = 1; i < list->hsp_count; ++i) lowest = std::min(lowest, list->hsps[i]->evalue);
  list->lowest_evalue = lowest;
}

}  // namespace

int16_t Quorl_HSPListGetEvalues(const QuorlQueryInfo* query_info, Quorl_HSPList* list, bool gapped,
                                const QuorlScoreBlk* sbp, double gap_decay_rate,
                                double scaling_factor) {
  if (!list || list->hsp_count == 0) return 0;
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  const double divisor = gap_decay_rate == 0 ? 1 : QUORL_GapDecayDivisor(gap_decay_rate, 1);
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    Quorl_KarlinBlk block = blocks[hsp->context];
    block.Lambda /= scaling_factor;
    hsp->evalue = QUORL_KarlinStoE_simple(hsp->score, &block,
                                          query_info->contexts[hsp->context].search_space) /
                  divisor;
  }
  set_lowest_evalue(list);
  return 0;
}

int16_t Quorl_HSPListGetBitScores(Quorl_HSPList* list, bool gapped, const QuorlScoreBlk* sbp) {
  if (!list) return 1;
  const auto blocks = gapped ? sbp->kbp_gap : sbp->kbp;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    const Quorl_KarlinBlk& block = blocks[hsp->context];
    hsp->bit_score = (hsp->score * block.Lambda - block.logK) / M_LN2;
  }
  return 0;
}

void Quorl_HSPListPHIGetBitScores(Quorl_HSPList* list, const QuorlScoreBlk* sbp) {
  const Quorl_KarlinBlk& block = sbp->kbp_gap[0];
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    const double score = block.Lambda * list->hsps[i]->score;
    list->hsps[i]->bit_score = (score - std::log(block.paramC) - std::log(1 + score)) / M_LN2;
  }
}

void Quorl_HSPListPHIGetEvalues(Quorl_HSPList* list, const QuorlScoreBlk* sbp,
                                const QuorlQueryInfo* query_info,
                                const SPHIPatternSearchBlk* pattern_blk) {
  if (!list || list->hsp_count == 0) return;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSPPHIGetEvalue(list->hsps[i], sbp, query_info, pattern_blk);
  }
  set_lowest_evalue(list);
}

// ---- Clean-up

int16_t Quorl_HSPListReapByEvalue(Quorl_HSPList* list, const QuorlHitSavingOptions* hit_options) {
  if (!list) return 0;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    if (list->hsps[i]->evalue > hit_options->expect_value) {
      list->hsps[i] = Quorl_HSPFree(list->hsps[i]);
    }
  }
  return Quorl_HSPListPurgeNullHSPs(list);
}

void Quorl_HSPListKeepBest(const QuorlQueryInfo* query_info, Quorl_HSPList* list,
                           int32_t max_hsps) {
  if (list->hsp_count <= max_hsps) return;
  Quorl_HSPListSortByScore(list);
  std::vector<int32_t> kept(static_cast<size_t>(query_info->query_count));
  for (Quorl_HSP*& hsp : std::span(list->hsps, static_cast<size_t>(list->hsp_count))) {
    int32_t& count = kept[static_cast<size_t>(query_info->contexts[hsp->context].query_index)];
    if (count == max_hsps) {
      hsp = Quorl_HSPFree(hsp);
    } else {
      ++count;
    }
  }
  Quorl_HSPListPurgeNullHSPs(list);
}

int32_t Quorl_HSPListPurgeHSPsWithCommonEndpoints(QuorlProgramNumber program, Quorl_HSPList* list,
                                                  std::vector<DisplacedHSP>* displaced) {
  if (!list) return 0;
  if (list->hsp_count < 2 || Quorl_ProgramIsPhiQuorl(program)) return list->hsp_count;

  // Sorted, the HSPs that share a point follow each other with the best one first.
  const auto keep_first_of_each = [list, displaced](HSPOrder compare, auto same_point) {
    sort_hsps(list, compare);
    const Quorl_HSP* kept = nullptr;
    for (int32_t i = 0; i < list->hsp_count && list->hsps[i]; ++i) {
      Quorl_HSP*& hsp = list->hsps[i];
      if (kept && compare_strands(kept, hsp) == 0 && same_point(*kept, *hsp)) {
        const AlignedArea area = area_of(*hsp), taken = area_of(*kept);
        Owned<Quorl_HSP, Quorl_HSPFree> lesser(std::exchange(hsp, nullptr));
        if (displaced && !areas_left(area, area, taken).empty()) {
          displaced->push_back({std::move(lesser), taken});
        }
      } else {
        kept = hsp;
      }
    }
    Quorl_HSPListPurgeNullHSPs(list);
  };
  keep_first_of_each(compare_by_start, [](const Quorl_HSP& a, const Quorl_HSP& b) {
    return a.query.offset == b.query.offset && a.subject.offset == b.subject.offset;
  });
  keep_first_of_each(compare_by_end, [](const Quorl_HSP& a, const Quorl_HSP& b) {
    return a.query.end == b.query.end && a.subject.end == b.subject.end;
  });
  return list->hsp_count;
}

namespace {

// Of several equal alignments one remains. The list is sorted by score.
void purge_repeated_hsps(Quorl_HSPList* list) {
  int32_t kept = 0;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    bool repeated = false;
    for (int32_t j = kept; j-- > 0 && !repeated && ScoreCompareHSPs(list->hsps[j], hsp) == 0;) {
      repeated = list->hsps[j]->context == hsp->context &&
                 list->hsps[j]->subject.frame == hsp->subject.frame;
    }
    if (repeated) {
      Quorl_HSPFree(hsp);
    } else {
      list->hsps[kept++] = hsp;
    }
  }
  list->hsp_count = kept;
}

}  // namespace

int16_t Quorl_HSPListReevaluateWithAmbiguitiesUngapped(
    const SearchStage& stage, const QuorlInitialWordParameters* word_params,
    QuorlSequenceBlk* subject_blk, const QuorlScoreBlk* sbp, Quorl_HSPList* list) {
  if (list->hsp_count == 0) return 0;
  const QuorlSequenceBlk& query_blk = *stage.query;
  const bool translated = Quorl_SubjectIsTranslated(stage.program);

  QuorlTargetTranslation* target = nullptr;
  if (translated) {
    if (!subject_blk->genetic_code) return -1;
    // Without gaps there are no frame shifts, whatever the options say.
    QuorlTargetTranslationNew(subject_blk, subject_blk->genetic_code, stage.program, false,
                              &target);
    target->margin = 3;  // HSPs only shrink here: room for the frame
  }
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP*& hsp = list->hsps[i];
    if (!hsp) continue;
    const int32_t start = stage.query_info->contexts[hsp->context].query_offset;
    const uint8_t* query = query_blk.sequence + start;
    const uint8_t* unmasked =
        query_blk.unmasked_sequence ? query_blk.unmasked_sequence + start : query;
    const uint8_t* subject = translated ? Quorl_HSPGetTargetTranslation(target, hsp, nullptr)
                                        : subject_blk->letters_around(hsp->subject.offset);
    if (Quorl_HSPReevaluateWithAmbiguitiesUngapped(hsp, query, subject, word_params, sbp,
                                                   translated) ||
        Quorl_HSPTestIdentityAndLength(stage.program, hsp, unmasked, subject,
                                       stage.score_params->options, stage.hit_params->options)) {
      hsp = Quorl_HSPFree(hsp);
    }
  }
  QuorlTargetTranslationFree(target);
  Quorl_HSPListPurgeNullHSPs(list);
  Quorl_HSPListSortByScore(list);
  // HSPs that reached beyond the same stretch may have shrunk to it.
  purge_repeated_hsps(list);
  return 0;
}

void Quorl_HSPListAdjustOffsets(Quorl_HSPList* list, int32_t offset) {
  if (offset == 0) return;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    QuorlHSPSegment& subject = list->hsps[i]->subject;
    subject.offset += offset;
    subject.end += offset;
    subject.seed += offset;
  }
}

void Quorl_HSPListAdjustOddQuorlnScores(Quorl_HSPList* list, bool gapped,
                                        const QuorlScoreBlk* sbp) {
  if (!list || list->hsp_count == 0 || !gapped || !sbp->round_down) return;
  for (int32_t i = 0; i < list->hsp_count; ++i) list->hsps[i]->score &= ~1;
  Quorl_HSPListSortByScore(list);
}

// ---- Joining lists

namespace {

// Moves the `count` best HSPs of both lists into the second one and frees the rest.
void combine_by_score(Quorl_HSPList* list, Quorl_HSPList* combined, int32_t count) {
  if (count >= static_cast<int64_t>(list->hsp_count) + combined->hsp_count) {
    std::copy_n(list->hsps, list->hsp_count, combined->hsps + combined->hsp_count);
    combined->hsp_count += list->hsp_count;
    Quorl_HSPListSortByScore(combined);
  } else {
    Quorl_HSPListSortByScore(list);
    Quorl_HSPListSortByScore(combined);
    auto** best = core_array<Quorl_HSP*>(static_cast<size_t>(combined->capacity));
    Quorl_HSP** from = list->hsps;
    Quorl_HSP** const from_end = from + list->hsp_count;
    Quorl_HSP** own = combined->hsps;
    Quorl_HSP** const own_end = own + combined->hsp_count;
    for (int32_t i = 0; i < count; ++i) {
      const bool take_own =
          own != own_end && (from == from_end || ScoreCompareHSPs(*own, *from) <= 0);
      best[i] = take_own ? *own++ : *from++;
    }
    std::for_each(own, own_end, Quorl_HSPFree);
    std::for_each(from, from_end, Quorl_HSPFree);
    std::free(combined->hsps);
    combined->hsps = best;
    combined->hsp_count = count;
  }
  combined->is_heap = false;
  list->hsp_count = 0;
}

// Puts what is left of `*list` into `*combined`, which has room made for it.
void move_best(Quorl_HSPList** list, Quorl_HSPList* combined, int32_t max_hsps) {
  const int64_t total = static_cast<int64_t>((*list)->hsp_count) + combined->hsp_count;
  int32_t count = static_cast<int32_t>(std::min<int64_t>(max_hsps, total));
  if (count > combined->capacity) grow(combined, 2 * static_cast<int64_t>(count));
  count = std::min(count, combined->capacity);
  combine_by_score(*list, combined, count);
  *list = Quorl_HSPListFree(*list);
}

// Where one sequence was cut in two; an HSP is a candidate when it reaches into the overlap.
struct Cut {
  const int32_t* chunk_offsets;
  int32_t query_contexts;  // negative when the subject was cut
  int32_t overlap;

  bool subject_was_cut() const { return query_contexts < 0; }

  bool ends_at_cut(const Quorl_HSP& hsp) const {
    if (subject_was_cut()) return hsp.subject.end > chunk_offsets[0];
    const int32_t offset = chunk_offsets[hsp.context % query_contexts];
    if (offset < 0) return false;
    return hsp.query.frame < 0 ? hsp.query.offset < offset + overlap : offset < hsp.query.end;
  }
  bool starts_at_cut(const Quorl_HSP& hsp) const {
    if (subject_was_cut()) return hsp.subject.offset < chunk_offsets[0] + overlap;
    const int32_t offset = chunk_offsets[hsp.context % query_contexts];
    if (offset < 0) return false;
    return hsp.query.frame < 0 ? offset < hsp.query.end : hsp.query.offset < offset + overlap;
  }
};

int32_t start_diagonal(const Quorl_HSP& hsp) { return hsp.query.offset - hsp.subject.offset; }
int32_t end_diagonal(const Quorl_HSP& hsp) { return hsp.query.end - hsp.subject.end; }

bool has_gaps(const Quorl_HSP& hsp) { return start_diagonal(hsp) != end_diagonal(hsp); }

// Extends the first HSP over the second when that one starts or ends inside it.
bool absorb(Quorl_HSP* into, const Quorl_HSP& hsp) {
  const auto contains = [into](int32_t q, int32_t s) {
    return into->query.offset <= q && q <= into->query.end && into->subject.offset <= s &&
           s <= into->subject.end;
  };
  if (!contains(hsp.query.offset, hsp.subject.offset) && !contains(hsp.query.end, hsp.subject.end))
    return false;
  into->query.offset = std::min(into->query.offset, hsp.query.offset);
  into->subject.offset = std::min(into->subject.offset, hsp.subject.offset);
  into->query.end = std::max(into->query.end, hsp.query.end);
  into->subject.end = std::max(into->subject.end, hsp.subject.end);
  if (hsp.score > into->score) {
    into->score = hsp.score;
    into->query.seed = hsp.query.seed;
    into->subject.seed = hsp.subject.seed;
  }
  return true;
}

}  // namespace

int16_t Quorl_HSPListAppend(Quorl_HSPList** list, Quorl_HSPList** combined, int32_t max_hsps) {
  if (!*list || (*list)->hsp_count == 0) return 0;
  if (!*combined) {
    *combined = std::exchange(*list, nullptr);
    return 0;
  }
  move_best(list, *combined, max_hsps);
  return 0;
}

int16_t Quorl_HSPListsMerge(Quorl_HSPList** list, Quorl_HSPList** combined, int32_t max_hsps,
                            const int32_t* chunk_offsets, int32_t query_contexts, int32_t overlap) {
  if (!*list || (*list)->hsp_count == 0) return 0;
  if (!*combined) {
    *combined = std::exchange(*list, nullptr);
    return 0;
  }
  constexpr int32_t kDiagonalTolerance = 10;
  const Cut cut{chunk_offsets, query_contexts, overlap};

  // Bring the candidates of both lists to the front, in their order.
  const auto gather = [](Quorl_HSPList* from, auto is_candidate) {
    int32_t found = 0;
    for (int32_t i = 0; i < from->hsp_count; ++i) {
      if (is_candidate(*from->hsps[i])) std::swap(from->hsps[i], from->hsps[found++]);
    }
    return found;
  };
  const int32_t earlier =
      gather(*combined, [&](const Quorl_HSP& hsp) { return cut.ends_at_cut(hsp); });
  const int32_t later = gather(*list, [&](const Quorl_HSP& hsp) { return cut.starts_at_cut(hsp); });

  for (int32_t i = 0; i < earlier; ++i) {
    Quorl_HSP* first = (*combined)->hsps[i];
    for (int32_t j = 0; j < later; ++j) {
      Quorl_HSP*& second = (*list)->hsps[j];
      if (!second || second->context != first->context ||
          second->subject.frame != first->subject.frame) {
        continue;
      }
      const int32_t distance = !cut.subject_was_cut() && first->query.frame < 0
                                   ? end_diagonal(*second) - start_diagonal(*first)
                                   : end_diagonal(*first) - start_diagonal(*second);
      // Neighbours without gaps can touch, but are one HSP on one diagonal only.
      if (distance != 0 && !has_gaps(*first) && !has_gaps(*second)) continue;
      if (std::abs(distance) < kDiagonalTolerance && absorb(first, *second)) {
        second = Quorl_HSPFree(second);
      }
    }
  }
  Quorl_HSPListPurgeNullHSPs(*list);
  move_best(list, *combined, max_hsps);
  return 0;
}

}  // namespace quorl

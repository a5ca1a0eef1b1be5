/*
 * Turns the hit list of the subject in hand into a result and files it among the best subjects of
 * the search. A cheap test of e-values comes first, then the result is built by the calling
 * thread, and only culling and insertion hold the lock. With culling, subjects beyond the limit
 * wait in a second list, because they may move up when others are displaced. The culling heaps
 * keep plain pointers to subjects, so one may only be destroyed once it has no place left in them.
 */
#include "legacy_engine/scan/result_lists.h"

#include <algorithm>
#include <limits>
#include <mutex>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/region_culling.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

QUORLResultsStruct::QUORLResultsStruct(int32_t count, int32_t hits_per_stretch)
    : hitlist_max(count) {
  if (hits_per_stretch > 0) culling = std::make_unique<RegionCulling>(hits_per_stretch);
}

// Defined where RegionCulling is a complete type, which its unique_ptr needs for deletion.
QUORLResultsStruct::~QUORLResultsStruct() = default;

// ---- The order of subjects

bool ranks_before(const QUORLResultHitlist& a, const QUORLResultHitlist& b) {
  if (a.best_evalue != b.best_evalue) return a.best_evalue < b.best_evalue;
  if (a.high_score != b.high_score) return a.high_score > b.high_score;
  return a.subject_id > b.subject_id;
}

namespace {

using OwnedResult = std::unique_ptr<QUORLResultHitlist>;

bool is_better(const OwnedResult& a, const OwnedResult& b) { return ranks_before(*a, *b); }
// The reverse order puts the best of the waiting subjects at the back, where it is cheap to take.
bool is_worse(const OwnedResult& a, const OwnedResult& b) { return ranks_before(*b, *a); }

void insert_sorted(std::vector<OwnedResult>* subjects, OwnedResult subject,
                   bool (*comes_first)(const OwnedResult&, const OwnedResult&)) {
  const auto place = std::lower_bound(subjects->begin(), subjects->end(), subject, comes_first);
  subjects->insert(place, std::move(subject));
}

}  // namespace

void insert_result(QUORLResultsStruct* results, OwnedResult subject) {
  std::vector<OwnedResult>& kept = results->results;
  insert_sorted(&kept, std::move(subject), is_better);
  if (results->hitlist_count() > results->hitlist_max) {
    // Still has places in the culling heaps, so it has to stay alive.
    if (results->culling) insert_sorted(&results->waiting, std::move(kept.back()), is_worse);
    kept.pop_back();
  }
  // A full list sets the bar for later subjects. With room for two, 1e-5 and 1e-3 become 1e-5 and
  // 1e-4 when 1e-4 arrives, and the bar falls to 1e-4. With culling a place may open again, so no
  // bar is set.
  if (!results->culling && results->hitlist_count() == results->hitlist_max) {
    results->worst_evalue = kept.back()->best_evalue;
  }
}

// ---- Saving the subject in hand

OwnedResult take_subject(QuorlSearchBlk* search) {
  auto subject = std::make_unique<QUORLResultHitlist>();
  subject->subject_id = search->subject_oid;
  subject->subject_info = std::move(search->subject_info);
  subject->best_evalue = std::numeric_limits<double>::max();

  const QUORL_ScoreBlk& scores = *search->score_block;
  const auto& blocks = search->parameters.gapped ? scores.kbp_gap : scores.kbp;
  const Quorl_KarlinBlk& block = blocks[static_cast<size_t>(search->first_context)];
  const bool has_minus_strand = search->program == kLegacyQuorln && search->last_context > 0;
  int32_t sets = 0;
  subject->hsp_array.reserve(search->hit_list->hsp_array.size());
  for (QUORL_HSP* hsp : search->hit_list->hsp_array) {
    QUORLResultHsp& result = subject->hsp_array.emplace_back();
    CopyHSPToResultHsp(block, hsp, &result);
    sets += hsp->start_of_chain;
    // Numbers the chains from 0 in list order: starts of 1, 0, 1 give 0, 0, 1. This has to happen
    // before the sort below.
    result.hspset_cnt = sets - 1;
    if (has_minus_strand) {
      // Both strands were searched as one sequence, in which one may be empty.
      const int32_t minus_strand = search->query_offsets[1];
      // If the minus strand begins at 501, offset 520 becomes 19 on that strand.
      const bool minus = result.query_offset >= minus_strand;
      result.context = minus;
      result.query_frame = minus ? -1 : 1;
      if (minus) {
        result.query_offset -= minus_strand;
        result.query_gapped_start -= minus_strand;
      }
    }
    subject->best_evalue = std::min(subject->best_evalue, result.e_value);
    subject->high_score = std::max(subject->high_score, result.score);
  }
  heap_sort(subject->hsp_array, QUORLResultHspScoreCmp);
  return subject;
}

namespace {

// The letters of the query that the HSPs cover, by their places on the plus strand.
std::vector<CoveredStretch> covered_stretches(const QuorlSearchBlk& search,
                                              const QUORLResultHitlist& subject) {
  std::vector<CoveredStretch> stretches;
  for (const QUORLResultHsp& hsp : subject.hsp_array) {
    int32_t from = hsp.query_offset;
    // Mirrors a minus strand onto the plus strand. Of 100 letters, 20 from offset 10 cover 70 to
    // 89.
    if (hsp.query_frame < 0) {
      const QUORL_SequenceBlk& query = *search.contexts[static_cast<size_t>(hsp.context)].query;
      const int32_t length = search.parameters.is_ooframe ? query.source_length : query.length;
      from = std::max(length - from - hsp.query_length, 0);
    }
    stretches.push_back({from, from + hsp.query_length - 1});
  }
  return stretches;
}

// Drops the subjects that have no HSP among the best any more.
void QuorlPurgeResultList(std::vector<OwnedResult>* subjects) {
  std::erase_if(*subjects, [](const OwnedResult& one) { return one->num_references == 0; });
}

// False when the subject has no HSP among the best anywhere. Subjects that it displaces go, and
// others take their places.
bool survives_culling(QUORLResultsStruct* results, QUORLResultHitlist* subject,
                      const std::vector<CoveredStretch>& stretches) {
  if (results->culling->QuorlInsertList2Heap(subject, stretches)) {
    QuorlPurgeResultList(&results->results);
    QuorlPurgeResultList(&results->waiting);
    // Subjects wait only while the results are full, and each ranks after all of those. Appending
    // the best waiting one therefore keeps the results sorted.
    while (results->hitlist_count() < results->hitlist_max && !results->waiting.empty()) {
      results->results.push_back(std::move(results->waiting.back()));
      results->waiting.pop_back();
    }
  }
  return subject->num_references > 0;
}

}  // namespace

void QuorlSaveCurrentHitlist(QuorlSearchBlk* search) {
  QUORLResultsStruct* results = search->results.get();
  const QUORL_HitList* hits = search->hit_list.get();
  // Read without the lock. The bar only falls once it is set, so an old value lets too many
  // through but loses none. Equal e-values pass, since score or subject_id may still decide.
  const auto may_be_kept = [worst = results->worst_evalue.load()](const QUORL_HSP* hsp) {
    return hsp->evalue <= worst;
  };
  if (!hits || std::ranges::none_of(hits->hsp_array, may_be_kept)) {
    search->subject_info.reset();
    return;
  }

  OwnedResult subject = take_subject(search);
  std::vector<CoveredStretch> stretches;
  if (results->culling) stretches = covered_stretches(*search, *subject);
  std::lock_guard lock(search->thread_info->results_lock);
  if (!results->culling || survives_culling(results, subject.get(), stretches)) {
    insert_result(results, std::move(subject));
  }
}

}  // namespace quorl

/*
 * Carries the hits of a greedy search from the scan to ranked alignments. While subjects are
 * scanned, their HSPs are filtered, grouped by query and put into result lists that all threads
 * share, under the results lock. Those lists are later turned into alignment records, and a chain
 * of such records is parted by query and ranked by score.
 */
#include "legacy_engine/greedy/hit_saving.h"

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <utility>

#include "legacy_engine/core/score_set.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/scan/result_lists.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/ids/seqid.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// The share of identical letters among the columns of the alignment.
float QgreedyGetHspPercentIdentity(const QUORL_HSP& hsp) {
  // Without a script there are no columns to divide by; such an HSP counts as fully identical.
  if (!hsp.gap_info || hsp.gap_info->script.empty()) return 100;
  int32_t columns = 0;
  for (const GapXEditScript& run : hsp.gap_info->script) columns += run.count;
  return 100.0f * static_cast<float>(hsp.num_ident) / static_cast<float>(columns);
}

// Takes the score that stands first in the list, whole or real; an alignment without scores ranks
// as 0.
double first_score(const SeqAlign* alignment) {
  const Score* score = alignment->score;
  if (!score) return 0;
  return score->choice == SCORE_INT ? score->value.int_value : score->value.real_value;
}

// The alignments with one subject.
using SubjectRun = std::vector<SeqAlign*>;

// Takes over the alignments; no run may be empty. The runs are sorted inside first, because the
// second sort compares their front alignments. Runs with scores 50, 80 and 70 come out as 80, 50,
// 70: the weaker alignment stays with its subject. Equal scores keep their order.
SeqAlign* rank_subjects(std::vector<SubjectRun> subjects) {
  for (SubjectRun& run : subjects) std::ranges::stable_sort(run, std::greater(), first_score);
  std::ranges::stable_sort(subjects, std::greater(),
                           [](const SubjectRun& run) { return first_score(run.front()); });
  ListBuilder<SeqAlignSetFree, SeqAlign> ranked;
  for (const SubjectRun& run : subjects) {
    for (SeqAlign* alignment : run) ranked.append(alignment);
  }
  return ranked.release();
}

}  // namespace

void QgreedySaveCurrentHitlist(QuorlSearchBlk* search) {
  QUORL_HitList* hits = search->hit_list.get();
  if (!hits || hits->hsp_array.empty()) return;
  const QgreedyParameterBlk& greedy = *search->parameters.greedy_params;
  // 0 stands for no limit.
  const int32_t most = greedy.dynamic_programming ? 0 : search->parameters.hsp_num_max;
  // Within a query the better HSPs come first. The first one kept can therefore supply the
  // subject's best values, and the limit below cuts off the weakest.
  sort_each_query(&hits->hsp_array, score_compare_hsps);
  std::map<int32_t, std::unique_ptr<QUORLResultHitlist>> subjects;  // by query
  for (QUORL_HSP* hsp : hits->hsp_array) {
    // Tested before an entry is made, so a query whose HSPs all fail gets no result for this
    // subject.
    if (greedy.identity_cutoff > 0 && QgreedyGetHspPercentIdentity(*hsp) < greedy.identity_cutoff) {
      continue;
    }
    // The two strands of a query share one entry: contexts 4 and 5 both belong to query 2.
    auto& subject = subjects[hsp->context / 2];
    if (!subject) {
      subject = std::make_unique<QUORLResultHitlist>();
      subject->subject_id = search->subject_oid;
      subject->subject_info = std::move(search->subject_info);
      subject->best_evalue = hsp->evalue;
      subject->high_score = hsp->score;
    }
    if (most > 0 && subject->hsp_array.size() >= size_t(most)) continue;
    QUORLResultHsp& result = subject->hsp_array.emplace_back();
    CopyHSPToResultHsp(search->score_block->kbp[hsp->context], hsp, &result);
    result.hspset_cnt = -1;
    if (!result.gap_info) continue;
    result.gap_info->frame1 = result.query_frame;
    // The contexts lie one place apart, which is not part of the query: starts at 0 and 101 mean
    // 100 letters.
    result.gap_info->length1 =
        search->query_offsets[hsp->context + 1] - search->query_offsets[hsp->context] - 1;
    result.query_gapped_start = result.query_offset + 1;
    result.subject_gapped_start = result.subject_offset + 1;
  }
  // The copying above works on this thread's data; the lock is held just for the insertion into
  // the shared lists.
  std::lock_guard lock(search->thread_info->results_lock);
  for (auto& [query, subject] : subjects) {
    insert_result(search->query_results[query].get(), std::move(subject));
  }
}

// Each HSP must have its edit block. The alignments keep the order of the HSPs.
SeqAlign* QgreedyGapInfoToSeqAlign(const QuorlSearchBlk& search, QUORLResultHitlist* result) {
  const Owned<SeqId, SeqIdSetFree> allowed(QuorlGetAllowedKxs(search, result->subject_id));
  const Owned<SeqId, SeqIdSetFree> ids(QuorlGetSubjectId(search, *result, false));
  // Identifiers that a restricted search allows take precedence over the subject's own. The
  // pointer is borrowed from one of the two owners above, which free their chains on return.
  const SeqId* subject_id = allowed ? allowed.get() : ids.get();
  ListBuilder<SeqAlignSetFree, SeqAlign> alignments;
  for (QUORLResultHsp& hsp : result->hsp_array) {
    SeqAlign* alignment = GapXEditBlockToSeqAlign(hsp.gap_info.get(), subject_id,
                                                  search.query_ids[hsp.context / 2].get());
    alignment->score = GetScoreSetFromQuorlResultHsp(hsp, allowed.get());
    alignments.append(alignment);
  }
  return alignments.release();
}

std::vector<SeqAlign*> QgreedyPackAlignmentsByQuery(const QuorlSearchBlk& search, SeqAlign* chain) {
  std::vector<std::vector<SubjectRun>> queries(search.query_ids.size());
  while (chain) {
    // Cuts the alignment off the chain before it is filed, since its link is set anew once the
    // order is known.
    SeqAlign* alignment = std::exchange(chain, chain->next);
    alignment->next = nullptr;
    const SeqId* id = TxGetQueryIdFromSeqAlign(alignment);
    // The first query with a matching identifier gets the alignment.
    const auto query = std::ranges::find_if(
        search.query_ids, [id](const auto& known) { return SeqIdMatch(id, known.get()); });
    if (query == search.query_ids.end()) {
      SeqAlignFree(alignment);
      continue;
    }
    std::vector<SubjectRun>& subjects = queries[size_t(query - search.query_ids.begin())];
    // Compares with the last subject of this query alone. Subjects A, A, B, A make three groups,
    // so the caller has to deliver the alignments of a subject together.
    if (subjects.empty() || !same_subject(subjects.back().front(), alignment)) {
      subjects.emplace_back();
    }
    subjects.back().push_back(alignment);
  }
  std::vector<SeqAlign*> packed;
  for (std::vector<SubjectRun>& subjects : queries) {
    packed.push_back(rank_subjects(std::move(subjects)));
  }
  return packed;
}

}  // namespace quorl

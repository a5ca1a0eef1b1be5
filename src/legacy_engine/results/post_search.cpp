/*
 * Turns stored results into one chain of alignment records for the report. Depending on the
 * program and options the alignments come from a traceback, a rescoring, or straight from the HSPs
 * of a search without gaps. Traced results carry their alignments themselves; these are then
 * limited, ranked by subject and joined. The joined queries of a greedy search take the same last
 * step, one query at a time, after all their subjects have been aligned.
 */
#include "legacy_engine/results/post_search.h"

#include <algorithm>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/score_set.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/hit_saving.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/rescore/redo_alignment.h"
#include "legacy_engine/results/alignments.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/results/traceback.h"
#include "legacy_engine/scan/result_lists.h"
#include "objects/alignment.h"
#include "search_api/report/subject_pruning.h"

namespace quorl {

namespace {

using Results = std::vector<std::unique_ptr<QUORLResultHitlist>>;

// Ends the results after those that together have more HSPs than the user wants.
void limit_hsps(QuorlSearchBlk* search, Results* results) {
  const int32_t limit = search->parameters.total_hsp_limit;
  // A limit of 0 or less means that there is none.
  if (limit <= 0) return;
  int64_t count = 0;
  for (size_t i = 0; i < results->size(); ++i) {
    // Results are kept whole, and the one that passes the limit still counts: with a limit of 100
    // and results of 60, 50 and 10 HSPs the count is 110 at the second, so two stay. The sum has
    // 64 bits, so that many large results can't overflow it.
    count += int64_t((*results)[i]->hsp_array.size());
    if (count <= limit) continue;
    QuorlConstructErrorMessage(
        "EngineCore",
        "Only alignments to " + std::to_string(i + 1) + " best database sequences returned",
        kQuorlWarning, &search->error_list);
    results->resize(i + 1);
    return;
  }
}

// Chains the alignments of the best subjects.
SeqAlign* joined_alignments(QuorlSearchBlk* search, Results results,
                            const QUORL_OptionsBlk& options) {
  limit_hsps(search, &results);
  std::ranges::stable_sort(results,
                           [](const auto& a, const auto& b) { return ranks_before(*a, *b); });
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (size_t i = 0; i < results.size() && i < size_t(options.max_subjects); ++i) {
    // Leaving null behind gives the alignments a single owner, the new chain.
    chain.append(std::exchange(results[i]->seqalign, nullptr));
  }
  return chain.release();
}

// The same after a traceback.
SeqAlign* traced_alignments(QuorlSearchBlk* search, Results results,
                            const QUORL_OptionsBlk& options) {
  // The traceback writes the alignments into the results, from where the next step takes them.
  QuorlGetGapAlgnTbckWithReaddb(search, results);
  return joined_alignments(search, std::move(results), options);
}

// The HSPs of a search without gaps as alignments of their own, which the next profile can be made
// of.
SeqAlign* single_alignments(const QuorlSearchBlk& search, const Results& results) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (const auto& result : results) {
    const Owned<SeqId, SeqIdSetFree> allowed(QuorlGetAllowedKxs(search, result->subject_id));
    const Owned<SeqId, SeqIdSetFree> subject(QuorlGetSubjectId(search, *result, false));
    for (const QUORLResultHsp& hsp : result->hsp_array) {
      // Without gaps one length serves both sequences, so two offsets and a length describe the
      // whole alignment.
      const auto block =
          SimpleIntervalToGapXEditBlock(hsp.query_offset, hsp.subject_offset, hsp.query_length);
      SeqAlign* alignment =
          GapXEditBlockToSeqAlign(block.get(), subject.get(), search.query_id.get());
      // The score set is made with the allowed kx numbers, which are null for an unrestricted
      // search.
      alignment->score = GetScoreSetFromQuorlResultHsp(hsp, allowed.get());
      chain.append(alignment);
    }
  }
  return chain.release();
}

}  // namespace

SeqAlign* QUORLPostSearchLogic(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  Results& results = search->results->results;
  if (!search->parameters.gapped) {
    // Only a position-based protein search without gaps gets an alignment for each HSP. Other
    // ungapped searches leave the form to GetSeqAlignForResultHitList().
    if (search->position_based && search->program == kLegacyQuorlp) {
      limit_hsps(search, &results);
      return single_alignments(*search, results);
    }
    return GetSeqAlignForResultHitList(*search, results,
                                       {.discontinuous = options.decline_enabled});
  }
  if (search->program == kLegacyQuorln) {
    return traced_alignments(search, std::move(results), options);
  }
  // No bound on what the last alignment gains would spare any result: scores that are fitted to the
  // compositions of proteins can be a hundred thousand times as significant.
  SeqAlign* alignments = nullptr;
  // A plain traceback will do only if the scores are not fitted to compositions and no local
  // optimum is asked for. Otherwise the alignments are computed anew from the search, and the old
  // results are cleared as used up.
  if (options.composition_mode == 0 && !options.local_optimal) {
    alignments = traced_alignments(search, std::move(results), options);
  } else {
    alignments = RedoAlignmentCore(search, options);
    results.clear();
  }
  // The footer prints this counter, so it is set to what the final chain holds.
  search->counters.sequences_better = GetSeqAlignCount(alignments);
  return alignments;
}

std::vector<SeqAlign*> query_alignments(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  // Requires greedy parameters, which are used here without a check.
  const bool are_made = search->parameters.greedy_params->makes_alignments();
  // One traceback covers the subjects of all queries, so it has to run before the loop takes the
  // results away query by query.
  if (!are_made) SumQuorlGetGappedAlignmentEx(search);
  std::vector<SeqAlign*> alignments;
  for (const auto& query : search->query_results) {
    for (const auto& result : query->results) {
      // The extension has already left edit information here, which only needs to be converted.
      if (are_made) result->seqalign = QgreedyGapInfoToSeqAlign(*search, result.get());
    }
    alignments.push_back(joined_alignments(search, std::move(query->results), options));
  }
  return alignments;
}

}  // namespace quorl

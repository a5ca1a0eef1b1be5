/*
 * Realigns the hits of the first search stage with edit scripts and turns them into final, pruned
 * results. Profile searches and searches with composition adjustment or Smith-Waterman go to
 * routines of their own; for the rest, the whole stream is read into one vector of lists, and
 * SubjectTracer works through it one subject at a time. An HSP list travels along this path by
 * pointer and may lose HSPs or be freed on the way. Whichever path ran, the results are then cut
 * to the hit list size and, on success, reaped by e-value.
 */
#include "search_core/run/traceback_search.h"

#include <span>
#include <vector>

#include "search_core/composition/rescore_hits.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/hit_subject.h"
#include "search_core/extend/pattern/align.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/run/effective_lengths.h"
#include "search_core/run/profile_traceback.h"
#include "search_core/run/setup.h"
#include "search_core/run/trace_lists.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

// Realigns each HSP from its two seeds, around the pattern, and drops those that score below the
// cutoff. Only context 0 of the query is used.
void s_PHITracebackFromHSPList(const SearchStage& stage, const SPHIPatternSearchBlk& pattern,
                               Quorl_HSPList* list, const QuorlSequenceBlk& subject,
                               QUORL_GapAlignStruct* gap_align) {
  const auto& [program, query, query_info, score_params, ext_params, hit_params] = stage;
  const QuorlScoreBlk* const sbp = gap_align->score_block;
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP*& hsp = list->hsps[i];
    // The query side of the pattern comes from the list of its occurrences in the query, the
    // subject side from the HSP itself, so the two lengths may differ.
    const SPHIPatternInfo& occurrence =
        query_info->pattern_info->occurrences[hsp->pattern_info->index];
    PHIGappedAlignmentWithTraceback(
        {query->sequence, query_info->contexts[0].query_length, hsp->query.seed, occurrence.length},
        {subject.sequence, subject.length, hsp->subject.seed, hsp->pattern_info->length}, pattern,
        *score_params, gap_align);
    if (gap_align->score >= hit_params->cutoff_min) {
      Quorl_HSPUpdateWithTraceback(gap_align, hsp);
    } else {
      // gap_align serves the next HSP too, so the script of a rejected alignment must not stay
      // behind in it.
      gap_align->edit_script = GapEditScriptDelete(gap_align->edit_script);
      // `hsp` refers to the slot in the list, so this also overwrites the slot. The count stays as
      // it is until the purge, which keeps the loop index valid.
      hsp = Quorl_HSPFree(hsp);
    }
  }
  // The order matters: freed slots must go before the sort looks at scores, the reaping needs the
  // new e-values, and bit scores are then worked out for the survivors only.
  Quorl_HSPListPurgeNullHSPs(list);
  Quorl_HSPListSortByScore(list);
  Quorl_HSPListPHIGetEvalues(list, sbp, query_info, &pattern);
  Quorl_HSPListReapByEvalue(list, hit_params->options);
  Quorl_HSPListPHIGetBitScores(list, sbp);
}

// What all subjects of the stage share.
struct Stage : SearchStage {
  const CoreSearch& search;
  const SearchRecords& made;
  const uint8_t* genetic_code;
  // False when the sequence source reports a total length of 0. Search parameters are then worked
  // out anew for each subject.
  bool is_database;
};

// May be called for pattern searches only, as the cast relies on what the lookup wrap holds. The
// result can be written to even though `search` is const.
SPHIPatternSearchBlk& pattern_of(const CoreSearch& search) {
  return *lookup_table<SPHIPatternSearchBlk>(search.lookup_wrap);
}

// Fetches and aligns one subject after another. Each thread has one.
class SubjectTracer {
 public:
  // `stage` is kept by reference and must outlive the tracer.
  SubjectTracer(const Stage& stage, const QuorlSeqSrc* seq_src, QUORL_GapAlignStruct* gap_align)
      : stage_(stage),
        gap_align_(gap_align),
        subject_(stage.program, seq_src, *stage.query_info, *stage.score_params->options,
                 *stage.ext_params->options, stage.genetic_code) {}

  // The list is freed when its subject cannot be fetched.
  int16_t trace(std::span<Quorl_HSPList*> lists, size_t i) {
    // A reference into the caller's span, so that the pointer there is replaced when the list is
    // freed.
    Quorl_HSPList*& list = lists[i];
    // Ungapped HSPs need no new alignment, so only their bit scores are added and the subject is
    // never fetched.
    if (!stage_.score_params->options->gapped) {
      Quorl_HSPListGetBitScores(list, false, gap_align_->score_block);
      return 0;
    }
    if (!subject_.fetch(*list)) {
      list = Quorl_HSPListFree(list);
      return 0;
    }
    int16_t status = 0;
    // Without a database, cutoffs and effective lengths depend on the length of this very subject,
    // so they must be updated before it is aligned. The update is handed records that all tracers
    // share, which is why QUORL_ComputeTraceback then asks for one thread only.
    if (!stage_.is_database) {
      status = QUORL_OneSubjectUpdateParameters(
          stage_.program, static_cast<uint32_t>(subject_.letters()->length),
          stage_.score_params->options, stage_.search.query_info, gap_align_->score_block,
          stage_.made.hit_params, nullptr, stage_.made.eff_len_params);
    }
    // A failed update skips the alignment, but the fetched subject is released either way.
    if (status == 0) trace_list(list);
    subject_.release();
    return status;
  }

 private:
  void trace_list(Quorl_HSPList* list) {
    if (Quorl_ProgramIsPhiQuorl(stage_.program)) {
      s_PHITracebackFromHSPList(stage_, pattern_of(stage_.search), list, *subject_.letters(),
                                gap_align_);
      return;
    }
    subject_.align(*list, [&](bool* fence_hit) {
      Quorl_TracebackFromHSPList(stage_, list, subject_.letters(), gap_align_,
                                 gap_align_->score_block, fence_hit);
    });
  }

  const Stage& stage_;
  QUORL_GapAlignStruct* gap_align_;
  HitSubject subject_;
};

// All lists, those of one subject side by side.
std::vector<Quorl_HSPList*> read_stream(QuorlHSPStream* stream, int32_t query_count) {
  std::vector<Quorl_HSPList*> lists;
  QuorlHSPStreamResultBatch* batch = Quorl_HSPStreamResultBatchInit(query_count);
  // One batch is refilled on each round, so its list pointers are copied out before the next read.
  // Any status other than success ends the reading.
  while (QuorlHSPStreamBatchRead(stream, batch) == kQuorlHSPStream_Success) {
    lists.insert(lists.end(), batch->lists, batch->lists + batch->count);
  }
  Quorl_HSPStreamResultBatchFree(batch);
  return lists;
}

// The first stage kept more subjects than were asked for.
void prune_hit_lists(Quorl_HSPResults* results, int32_t hit_list_size) {
  for (int32_t i = 0; i < results->query_count; ++i) {
    Quorl_HitList* hit_list = results->hit_lists[i];
    if (!hit_list) continue;
    // Lists are dropped from the end, so the best must stand first by now. With 7 lists and a
    // limit of 5, those at index 6 and then 5 are freed.
    while (hit_list->list_count > hit_list_size) {
      Quorl_HSPListFree(hit_list->lists[--hit_list->list_count]);
    }
  }
}

}  // namespace

int16_t QUORL_ComputeTraceback(const CoreSearch& search, const SearchRecords& made,
                               Quorl_HSPResults** results_out) {
  const SQuorlOptions& options = *search.options;
  const QuorlSeqSrc* const seq_src = search.seq_src;
  QUORL_GapAlignStruct* const gap_align = made.gap_align;
  // Set before any of the paths below gets to use gap_align.
  gap_align->gap_x_dropoff = made.ext_params->gap_xdrop_final;
  if (search.progress) search.progress->stage = kStageTraceback;
  Quorl_HSPResults* results = Quorl_HSPResultsNew(search.query_info->query_count);
  const int32_t genetic_code = options.db_options ? options.db_options->genetic_code : 1;
  const bool is_database = QuorlSeqSrcGetTotLen(seq_src) > 0;
  const SearchStage stage = made.stage(search);
  // The e-values of a pattern search are computed from the pattern block, so the hit count of the
  // first stage must be in it before tracing starts.
  if (Quorl_ProgramIsPhiQuorl(options.program) && search.diagnostics) {
    const QuorlUngappedStats& found = *search.diagnostics->ungapped_stats;
    pattern_of(search).db_hit_count = static_cast<int32_t>(found.lookup_hits);
  }

  int16_t status;
  if (Quorl_ProgramIsQdomain(options.program)) {
    status = s_RPSComputeTraceback(search, made, results);
  } else if (options.ext_options->composition_mode > 0 ||
             options.ext_options->traceback_method == kExtendSmithWaterman) {
    status = Quorl_RedoAlignmentCore(stage, options, gap_align->score_block, search.hsp_stream,
                                     seq_src, results, search.thread_count);
  } else {
    const Stage all{stage, search, made, GenCodeSingletonFind(static_cast<uint32_t>(genetic_code)),
                    is_database};
    std::vector<Quorl_HSPList*> lists = read_stream(search.hsp_stream, results->query_count);
    status =
        trace_lists<SubjectTracer>(all, {seq_src, gap_align, search.interrupt, search.progress},
                                   is_database ? search.thread_count : 1, 1, lists, results);
    QuorlHSPStreamTBackClose(search.hsp_stream, results);
  }

  // Must come before the pruning, which cuts from the end. Without a database the lists keep the
  // order in which they were filled in.
  if (is_database) Quorl_HSPResultsSortByEvalue(results);
  prune_hit_lists(results, options.hit_options->hit_list_size);
  // After a failure the results are handed over without this reaping; only an interruption frees
  // them.
  if (status == 0) reap_by_evalue(results, options.hit_options);
  *results_out = status == kStatusInterrupted ? Quorl_HSPResultsFree(results) : results;
  return status;
}

int16_t Quorl_RunTracebackSearch(const CoreSearch& search, Quorl_HSPResults** results) {
  SearchRecords made;
  // When the setup fails, `*results` is left untouched.
  if (const int16_t status = QUORL_GapAlignSetUp(search, &made)) return status;
  QuorlHSPStreamClose(search.hsp_stream);
  return QUORL_ComputeTraceback(search, made, results);
}

}  // namespace quorl

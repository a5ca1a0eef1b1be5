/*
 * Replaces the preliminary HSP lists of a search by realigned ones with composition-based scores
 * and keeps the best subjects of each query. Quorl_RedoAlignmentCore sets up what all threads
 * share, with scores, gap costs and statistics multiplied to a finer scale. rescore_stream then
 * hands the lists to workers, each with its own matrix and workspace, and puts their outcomes into
 * the heaps, which finally fill the results. A worker opens the subject, realigns its matches,
 * removes contained ones, computes e-values and only then brings the scores back to the usual
 * scale.
 */
#include "search_core/composition/rescore_hits.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <memory>
#include <vector>

#include "runtime/record.h"
#include "search_core/composition/adjust_rule.h"
#include "search_core/composition/best_subjects.h"
#include "search_core/composition/realign.h"
#include "search_core/composition/scaled_statistics.h"
#include "search_core/composition/start_matrix.h"
#include "search_core/composition/subject_aligner.h"
#include "search_core/engine/numeric.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/hsp/linking.h"
#include "search_core/hsp/stretch_index.h"
#include "search_core/stats/evalues.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr double kLn2 = 0.6931471805599453;
constexpr double kLargest = std::numeric_limits<double>::max();
constexpr double kDefaultInclusionEvalue = 0.002;

using OwnedList = Owned<Quorl_HSPList, Quorl_HSPListFree>;
using BestLists = BestSubjects<OwnedList>;

// Everything that the threads share and only read.
struct Rescoring {
  QuorlProgramNumber program;
  const QuorlQueryInfo* query_info;
  QuorlScoreBlk* sbp;                   // with scaled gapped statistics
  QuorlScoringParameters score_params;  // with scaled gap costs
  const QuorlExtensionParameters* ext_params;
  const QuorlHitSavingParameters* hit_params;
  int32_t genetic_code;
  double scale;  // of scores, so that rounding does not hide small adjustments
  bool exhaustive;
  Quorl_RedoAlignParams params;
  std::vector<QuorlCompo_QueryEntry> queries;

  // The starting point for each worker's own matrix_, which the adjustments overwrite. A
  // position-specific matrix takes precedence over the general one.
  const SQuorlScoreMatrix& matrix() const { return sbp->pssm ? sbp->pssm->pssm : sbp->matrix; }
};

// The drop-off in scaled units: what the user asked for under the widest statistics of the queries.
int32_t final_x_dropoff(const QuorlExtensionParameters& ext_params,
                        std::span<const Quorl_KarlinBlk> blocks) {
  // The smallest lambda makes a bit worth the most score units, so the drop-off is wide enough for
  // every query. Blocks without a positive lambda have no usable statistics and are passed over.
  double min_lambda = kLargest;
  for (const Quorl_KarlinBlk& block : blocks) {
    if (block.Lambda > 0) min_lambda = std::min(min_lambda, block.Lambda);
  }
  return std::max(ext_params.gap_xdrop_final,
                  gapped_xdrop_score(ext_params.options->gap_xdrop_final, min_lambda));
}

// An entry's index is the context number that the matches carry as query_index, so no context may
// be left out. The residues point into the query block, which must outlive the entries.
std::vector<QuorlCompo_QueryEntry> s_GetQueryInfo(const QuorlSequenceBlk& query,
                                                  const QuorlQueryInfo& query_info) {
  std::vector<QuorlCompo_QueryEntry> entries;
  for (int32_t i = 0; i < query_info.query_count; ++i) {
    const QuorlContextInfo& context = query_info.contexts[i];
    const QuorlCompo_Residues residues{query.sequence + context.query_offset, context.query_length};
    entries.push_back({context.query_offset, residues,
                       Quorl_ReadAaComposition(residues.data, residues.length),
                       static_cast<double>(context.search_space)});
  }
  return entries;
}

// At a scale of 32 a score of 50 becomes 1600, so an adjustment by a fraction of a point still
// changes whole numbers. Without adjustment there is nothing to preserve and scores stay as they
// are.
double QuorlCompo_ScaleFactor(CompositionMode mode, const std::string& matrix_name) {
  if (mode == kCompoNone) return 1;
  return matrix_name == "BLOSUM62_20" ? 3 : 32;
}

// The outcome of one subject.
struct RescoredSubject {
  int32_t status = 0;
  int32_t oid = 0;
  OwnedList list;  // null when no match is good enough
  // Stays at the largest value when no HSP is left, which makes finish() drop the list.
  double best_evalue = kLargest;
  int32_t best_score = 0;  // scaled
  std::string notes;       // for standard error
  // What questions_ collected while this subject was rescored.
  std::vector<KeepAnswer> answers;
};

// Rescores subjects in one thread.
class Rescorer {
 public:
  // The aligner and the workspace share matrix_: the adjustment writes the scores that the aligner
  // then reads. The callback captures `this`, so a Rescorer must stay where it was made. It also
  // uses questions_, which is constructed after aligner_, so the callback may not run before the
  // constructor is through.
  Rescorer(const Rescoring& search, const QuorlSeqSrc* source, const BestSubjects<OwnedList>& best)
      : search_(search),
        matrix_(search.matrix()),
        aligner_(search.program, source, search.genetic_code, &search.score_params,
                 search.ext_params, search.sbp, &matrix_,
                 [this](int32_t query, double evalue, int32_t score) {
                   return questions_.would_keep(query, evalue, score);
                 }),
        questions_(best) {
    work_.matrix = &matrix_;
    if (search.params.mode > kCompoStats) {
      Quorl_CompositionWorkspaceInit(&work_.composition, search.sbp->matrix_name.c_str());
    }
  }

  RescoredSubject rescore(const Quorl_HSPList& preliminary) {
    RescoredSubject result;
    result.oid = preliminary.oid;
    questions_.begin(preliminary.oid);
    result.status = aligner_.open_subject(preliminary, *search_.query_info);
    if (result.status == 0) result.status = realign(preliminary);
    if (result.status == 0 && !work_.realigned.empty()) finish(preliminary, &result);
    // Also reached after a failure, so that the next subject finds the aligner closed.
    aligner_.close_subject();
    // Moves the messages out and leaves an empty string, so that they aren't reported again with
    // the next subject.
    result.notes = std::exchange(work_.composition.diagnostics, {});
    result.answers = questions_.take_answers();
    return result;
  }

 private:
  int32_t realign(const Quorl_HSPList& preliminary) {
    s_ResultHspToDistinctAlign(preliminary);
    // This lambda belongs to the scaled scores, as do the scores in incoming_.
    const Quorl_KarlinBlk& kbp = search_.sbp->kbp_gap[preliminary.query_index];
    if (search_.exhaustive) {
      return Quorl_RedoOneMatchSmithWaterman(search_.params, search_.queries, incoming_, kbp.Lambda,
                                             kbp.logK, aligner_.subject_length(), &aligner_,
                                             &work_);
    }
    return Quorl_RedoOneMatch(search_.params, search_.queries, incoming_, kbp.Lambda,
                              aligner_.subject_length(), &aligner_, &work_);
  }

  // Moves query positions from the context to the concatenated queries: offset 20 in a context
  // that begins at 500 becomes 520. Each entry also points to its HSP, so the preliminary list
  // must live until the realignment is over.
  void s_ResultHspToDistinctAlign(const Quorl_HSPList& preliminary) {
    incoming_.clear();
    for (int32_t i = 0; i < preliminary.hsp_count; ++i) {
      Quorl_HSP* hsp = preliminary.hsps[i];
      const int32_t origin = search_.query_info->contexts[hsp->context].query_offset;
      incoming_.push_back({static_cast<int32_t>(hsp->score * search_.scale), kRuleNone,
                           hsp->context, origin + hsp->query.offset, origin + hsp->query.end,
                           hsp->subject.offset, hsp->subject.end, hsp->subject.frame, hsp});
    }
  }

  // The realigned matches as an HSP list with its final statistics.
  void finish(const Quorl_HSPList& preliminary, RescoredSubject* result) {
    // Read first, because the next step empties `realigned`.
    const int32_t context = work_.realigned.front().query_index;
    OwnedList list = s_HSPListFromDistinctAlignments(preliminary);
    // Contained HSPs must go before the e-values are computed, or they would take part in the
    // linking.
    s_HitlistReapContained(list.get());
    if (!s_HitlistEvaluateAndPurge(context, list.get(), result)) {
      result->status = -1;
      return;
    }
    if (result->best_evalue > search_.hit_params->options->expect_value) return;
    // Last of the steps on scores, as the e-values rest on the scaled ones. best_score was taken
    // before and remains scaled.
    s_HSPListNormalizeScores(search_.sbp->kbp_gap[preliminary.query_index], list.get());
    if (search_.program == kQuorlp || search_.program == kTquorln) {
      aligner_.count_identities(search_.queries[context].residues.data, list.get());
    }
    result->list = std::move(list);
  }

  OwnedList s_HSPListFromDistinctAlignments(const Quorl_HSPList& preliminary) {
    OwnedList list(Quorl_HSPListNew(0));
    list->oid = preliminary.oid;
    list->query_index = preliminary.query_index;
    for (auto match = work_.realigned.rbegin(); match != work_.realigned.rend(); ++match) {
      const int32_t origin = search_.query_info->contexts[match->query_index].query_offset;
      // The traceback becomes the HSP's edit script, which is why `realigned` is cleared below
      // without freeing anything.
      auto* edit_script = static_cast<GapEditScript*>(match->context);
      Quorl_HSP* hsp = nullptr;
      Quorl_HSPInit(match->query_start - origin, match->query_end - origin, match->subject_start,
                    match->subject_end, 0, 0, match->query_index, 0,
                    static_cast<int16_t>(match->frame), match->score, &edit_script, &hsp);
      // 0 stands for no adjustment, 1 for the old matrix scaled, 2 for any other rule.
      hsp->comp_adjustment = match->rule == kRuleNone             ? 0
                             : match->rule == kRuleScaleOldMatrix ? 1
                                                                  : 2;
      Quorl_HSPListSaveHSP(list.get(), hsp);
    }
    work_.realigned.clear();
    // Both the removal of contained HSPs and best_score count on the best HSP being first.
    Quorl_HSPListSortByScore(list.get());
    return list;
  }

  // Removes HSPs that lie within a better one on both sequences.
  void s_HitlistReapContained(Quorl_HSPList* list) {
    if (list->hsp_count < 2) return;
    stretches_.clear();
    for (int32_t i = 0; i < list->hsp_count; ++i) {
      const QuorlHSPSegment& subject = list->hsps[i]->subject;
      stretches_.add({frame_sign(subject.frame), subject.offset, subject.end, i});
    }
    stretches_.sort();
    // Equal bounds count as within. Of two HSPs with the same ends, score and strands, the one
    // further back in the list is therefore removed.
    const auto lies_within = [](const QuorlHSPSegment& a, const QuorlHSPSegment& b) {
      return frame_sign(a.frame) == frame_sign(b.frame) && b.offset <= a.offset && a.end <= b.end;
    };
    // From the worst on: what lies within one that is removed lies within a better one, too.
    for (int32_t i = list->hsp_count - 1; i > 0; --i) {
      Quorl_HSP*& hsp = list->hsps[i];
      const QuorlHSPSegment& subject = hsp->subject;
      // The index only narrows down the candidates by strand and subject position; lies_within
      // decides. The sum is made in 64 bits so that it can't overflow.
      const auto around =
          stretches_.reaching(frame_sign(subject.frame), subject.end, int64_t{subject.offset} + 1);
      const bool is_contained = std::ranges::any_of(around, [&](const auto& stretch) {
        // Skips the HSP itself and those behind it. The latter may have been freed already, while
        // every slot before i is still filled, so the access below never meets a null.
        if (stretch.number >= i) return false;
        const Quorl_HSP& better = *list->hsps[stretch.number];
        return hsp->score <= better.score && lies_within(hsp->query, better.query) &&
               lies_within(subject, better.subject);
      });
      // Leaves a null in the slot instead of closing the gap, so that the numbers in stretches_
      // stay right until the loop is done.
      if (is_contained) hsp = Quorl_HSPFree(hsp);
    }
    Quorl_HSPListPurgeNullHSPs(list);
  }

  bool s_HitlistEvaluateAndPurge(int32_t context, Quorl_HSPList* list, RescoredSubject* result) {
    const QuorlHitSavingParameters& hit_params = *search_.hit_params;
    // With sum statistics, linked HSPs are judged together; otherwise each one gets its e-value
    // from its own score.
    const int16_t status =
        hit_params.sum_statistics
            ? QUORL_LinkHsps(search_.program, list, search_.query_info, aligner_.subject_length(),
                             search_.sbp, hit_params.link_params, true)
            : Quorl_HSPListGetEvalues(search_.query_info, list, true, search_.sbp, 0, 1);
    if (status != 0) return false;
    const double p_value = work_.pair.composition_p_value;
    // A value outside 0 to 1 means that there is no composition p-value to combine, and the
    // e-values stay as they are.
    if (search_.program == kQuorlp && 0 <= p_value && p_value <= 1) {
      s_AdjustEvaluesForComposition(p_value, search_.query_info->contexts[context], list);
    }
    // Comes after the adjustment, since that may lift an e-value above the limit or bring it
    // below.
    Quorl_HSPListReapByEvalue(list, hit_params.options);
    if (list->hsp_count > 0) {
      result->best_evalue = list->lowest_evalue;
      result->best_score = list->hsps[0]->score;
    }
    return true;
  }

  // Combines the chance of the alignment with that of compositions so much alike.
  void s_AdjustEvaluesForComposition(double p_value, const QuorlContextInfo& context,
                                     Quorl_HSPList* list) const {
    // Lengths are at least 1, however large the length adjustment is, so neither division meets a
    // zero from here.
    const int32_t query_length = std::max(1, context.query_length - context.length_adjustment);
    const double subject_length =
        std::max(1, aligner_.subject_length() - context.length_adjustment);
    const double db_length = static_cast<double>(context.search_space) / query_length;
    // Turns an e-value for the whole database into one for this subject. A search space of 3e9 and
    // 300 effective query letters give a database of 1e7; a subject of 200 has the scale 0.00002,
    // and an e-value of 10 becomes 0.0002. The result is divided by the same scale to get back.
    const double scale = subject_length / db_length;
    // Every e-value changes, so the old minimum says nothing any more.
    list->lowest_evalue = kLargest;
    for (int32_t i = 0; i < list->hsp_count; ++i) {
      double& evalue = list->hsps[i]->evalue;
      const double p = Quorl_Overall_P_Value(p_value, QUORL_KarlinEtoP(evalue * scale));
      evalue = QUORL_KarlinPtoE(p) / scale;
      list->lowest_evalue = std::min(list->lowest_evalue, evalue);
    }
  }

  // Scores of the unscaled matrix, for the user.
  void s_HSPListNormalizeScores(const Quorl_KarlinBlk& kbp, Quorl_HSPList* list) const {
    for (int32_t i = 0; i < list->hsp_count; ++i) {
      Quorl_HSP* hsp = list->hsps[i];
      // The bits follow from the rounded score, so that the two agree. At a scale of 32, 1830
      // becomes 57. The factor before Lambda undoes the scaling of the statistics: with a scaled
      // lambda of 0.01 and logK -3 the bits are (0.32 * 57 + 3) / ln 2, about 30.6.
      hsp->score = QUORL_Nint(hsp->score / search_.scale);
      hsp->bit_score = (search_.scale * kbp.Lambda * hsp->score - kbp.logK) / kLn2;
    }
  }

  const Rescoring& search_;
  SQuorlScoreMatrix matrix_;  // of the current pair
  SubjectAligner aligner_;
  RealignWorkspace work_;
  // Refilled for each subject; the realignment keeps views of it, so it may not change meanwhile.
  std::vector<QuorlCompo_Alignment> incoming_;
  KeepQuestions<OwnedList> questions_;
  StretchIndex stretches_;  // of the subject, by HSP
};

// Reads the stream and rescores its lists.
int32_t rescore_stream(const Rescoring& search, const QuorlSeqSrc* source, int32_t thread_count,
                       QuorlHSPStream* stream, BestLists* best) {
  // Declared here so that the copies outlive the workers that read from them.
  std::vector<Owned<QuorlSeqSrc, QuorlSeqSrcFree>> sources;  // of all workers but the first
  int32_t status = 0;
  const auto read = [&](size_t most) {
    std::vector<OwnedList> batch;
    Quorl_HSPList* list = nullptr;
    while (batch.size() < most && QuorlHSPStreamRead(stream, &list) == kQuorlHSPStream_Success) {
      OwnedList owned(list);
      // Empty lists are freed and don't count towards the batch, so an empty batch is not mistaken
      // for a run of subjects without HSPs.
      if (owned && owned->hsp_count > 0) batch.push_back(std::move(owned));
    }
    // Asked again below for each list, when the heaps hold those before it.
    if (!batch.empty() && best->QuorlCompo_EarlyTermination(batch.front()->lowest_evalue)) {
      batch.clear();
    }
    return batch;
  };
  const auto add_worker = [&, first = true]() mutable {
    // The first worker reads from the caller's source. Each later one gets the copy just appended,
    // whose address stays good when the vector grows.
    if (!std::exchange(first, false)) sources.emplace_back(QuorlSeqSrcCopy(source));
    return std::make_unique<Rescorer>(search, sources.empty() ? source : sources.back().get(),
                                      *best);
  };
  const auto take = [&](const Quorl_HSPList& preliminary, RescoredSubject subject) {
    // The order of these checks matters. A subject that the heaps no longer need is passed over
    // before its status is looked at, so neither its failure nor its messages have an effect.
    if (best->QuorlCompo_EarlyTermination(preliminary.lowest_evalue)) return false;
    if (best->is_done(preliminary.query_index, preliminary.lowest_evalue)) return true;
    if (!subject.notes.empty()) std::fputs(subject.notes.c_str(), stderr);
    if ((status = subject.status) != 0) return false;
    if (subject.list) {
      // Saved beforehand, since the call below moves the list away and its arguments have no fixed
      // order of evaluation.
      const int32_t query = subject.list->query_index;
      best->insert(query, std::move(subject.list), subject.best_evalue, subject.best_score,
                   subject.oid);
    }
    return true;
  };
  rescore_in_order(thread_count, *best, read, add_worker, take);
  return status;
}

void s_FillResultsFromCompoHeaps(BestLists* best, int32_t hit_list_size,
                                 Quorl_HSPResults* results) {
  // The heaps give up their worst subject first, so each hit list is filled from worst to best and
  // has to be reversed at the end. release() hands the HSP list over to the hit list.
  for (int32_t query = 0; query < results->query_count; ++query) {
    Quorl_HitListFree(results->hit_lists[query]);
    results->hit_lists[query] = Quorl_HitListNew(hit_list_size);
    while (auto list = best->pop_worst(query)) {
      Quorl_HitListUpdate(results->hit_lists[query], list->release());
    }
  }
  Quorl_HSPResultsReverseOrder(results);
}

}  // namespace

int16_t Quorl_RedoAlignmentCore(const SearchStage& stage, const SQuorlOptions& options,
                                QuorlScoreBlk* sbp, QuorlHSPStream* stream,
                                const QuorlSeqSrc* seq_src, Quorl_HSPResults* results,
                                int32_t thread_count) {
  const auto& [program, query, query_info, score_params, ext_params, hit_params] = stage;
  auto mode = static_cast<CompositionMode>(ext_params->options->composition_mode);
  if (sbp->kbp_gap.empty()) return -1;  // an ungapped search
  if (mode == kCompoNone && sbp->matrix_name == "BLOSUM62_20") return -1;
  // Must come before the check for frequency data, which a search with a position-specific matrix
  // then doesn't need.
  if (sbp->pssm) mode = std::min(mode, kCompoStats);
  if (mode > kCompoStats && !Quorl_FrequencyDataIsAvailable(sbp->matrix_name.c_str())) return -1;

  const double scale = QuorlCompo_ScaleFactor(mode, sbp->matrix_name);
  const auto statistics = sbp->kbp_gap.first(query_info->query_count);
  // Never read again, but it has to live until the end of the function: all that follows takes the
  // statistics in sbp to be scaled, beginning with final_x_dropoff.
  const ScaledStatistics scaled(statistics, scale);

  std::vector<QuorlCompo_QueryEntry> queries = s_GetQueryInfo(*query, *query_info);
  Rescoring search{
      .program = program,
      .query_info = query_info,
      .sbp = sbp,
      .score_params = *score_params,
      .ext_params = ext_params,
      .hit_params = hit_params,
      .genetic_code = options.db_options ? options.db_options->genetic_code : 1,
      .scale = scale,
      .exhaustive = ext_params->options->traceback_method == kExtendSmithWaterman,
      .params = {},
      .queries = std::move(queries),
  };
  // Gap costs must grow with the scores, or gaps would become cheap: at a scale of 32, costs of 11
  // and 1 become 352 and 32.
  search.score_params.gap_open = QUORL_Nint(score_params->gap_open * scale);
  search.score_params.gap_extend = QUORL_Nint(score_params->gap_extend * scale);
  search.score_params.scale_factor = scale;

  Quorl_RedoAlignParams& params = search.params;
  if (s_MatrixInfoInit(query->sequence, scale, sbp, &params.matrix_info) != 0) return -1;
  params.gap_costs = {search.score_params.gap_open, search.score_params.gap_extend,
                      final_x_dropoff(*ext_params, statistics)};
  params.mode = mode;
  params.subject_translated = Quorl_SubjectIsTranslated(program);
  params.with_p_value = ext_params->options->unified_p_values > 0;
  params.link = hit_params->sum_statistics;
  // Only linked searches judge by these cutoffs. Otherwise, and for contexts that aren't valid,
  // the default of 1 stays, which any positive score meets.
  for (int32_t i = 0; params.link && i < query_info->query_count; ++i) {
    if (!query_info->contexts[i].valid) continue;
    search.queries[i].cutoff_score =
        static_cast<int32_t>(hit_params->context_cutoffs[i].cutoff_score * scale);
  }
  params.cutoff_evalue = hit_params->options->expect_value;
  params.score_lambda = &Quorl_KarlinLambdaNR;

  const int32_t hit_list_size = hit_params->options->hit_list_size;
  BestLists best(
      query_info->query_count, hit_list_size,
      options.psi_options ? options.psi_options->inclusion_evalue : kDefaultInclusionEvalue);
  // The results are touched only after all lists went well, so a failure leaves them as they were.
  if (rescore_stream(search, seq_src, thread_count, stream, &best) != 0) return -1;
  s_FillResultsFromCompoHeaps(&best, hit_list_size, results);
  return 0;
}

}  // namespace quorl

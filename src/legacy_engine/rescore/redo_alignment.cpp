#include "legacy_engine/rescore/redo_alignment.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/score_set.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/rescore/subject_realigner.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "search_api/hit_alignments.h"
#include "search_core/composition/adjust_rule.h"
#include "search_core/composition/best_subjects.h"
#include "search_core/composition/scaled_statistics.h"
#include "search_core/composition/start_matrix.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

constexpr double kLn2 = 0.6931471805599453;
constexpr double kLargest = std::numeric_limits<double>::max();
constexpr double kScale = 32;  // of scores, so that rounding doesn't hide small adjustments
constexpr char kFineMatrix[] = "BLOSUM62_20";  // whose own scores are ten times finer
constexpr int32_t kNeverDecline = 32767;

using Alignments = Owned<SeqAlign, SeqAlignSetFree>;
using BestAlignments = BestSubjects<Alignments>;

// Everything that the threads share and only read.
struct Rescoring {
  const QuorlSearchBlk& search;
  QUORL_ParameterBlk parameters;  // with scaled costs
  double scale;
  bool exhaustive;
  Quorl_RedoAlignParams params;
  std::vector<QuorlCompo_QueryEntry> queries;

  const Quorl_KarlinBlk& karlin() const { return search.score_block->kbp_gap.front(); }
};

// What an alignment tells of its scores. Those of the HSP are scaled.
Score* Kappa_GetScoreSetFromQuorlHsp(const QUORL_HSP& hsp, const Quorl_KarlinBlk& karlin,
                                     double scale) {
  constexpr double kSmallestEvalue = 1e-180;
  Score* scores = nullptr;
  const int32_t score = QUORL_Nint(hsp.score / scale);
  if (score > 0) MakeQuorlScore(&scores, "score", 0, score);
  const double evalue = hsp.evalue < kSmallestEvalue ? 0 : hsp.evalue;
  if (hsp.num > 1) {
    MakeQuorlScore(&scores, "sum_n", 0, hsp.num);
    MakeQuorlScore(&scores, "sum_e", evalue, 0);
    if (hsp.ordering_method == 0) MakeQuorlScore(&scores, "small_gap", 0, 1);
  } else {
    MakeQuorlScore(&scores, "e_value", evalue, 0);
  }
  const double bits = (score * karlin.Lambda * scale - karlin.logK) / kLn2;
  if (bits >= 0) MakeQuorlScore(&scores, "bit_score", bits, 0);
  if (hsp.ordering_method > 3) MakeQuorlScore(&scores, "splice_junction", 0, 1);
  if (hsp.num_ident > 0) MakeQuorlScore(&scores, "num_ident", 0, hsp.num_ident);
  MakeQuorlScore(&scores, "comp_adjustment_method", 0, hsp.composition_method);
  return scores;
}

// The outcome of one subject.
struct RescoredSubject {
  int32_t oid = 0;
  bool failed = false;
  Alignments alignments;  // null when no match is good enough
  double best_evalue = kLargest;
  int32_t best_score = 0;  // scaled
  std::string notes;       // for standard error
  std::vector<KeepAnswer> answers;
};

// Rescores subjects in one thread.
class Rescorer {
 public:
  Rescorer(const Rescoring& rescoring, const BestAlignments& best)
      : rescoring_(rescoring),
        search_(QuorlSearchBlkDuplicate(rescoring.search)),
        matrix_(rescoring.search.position_based ? search_->score_block->pssm->pssm
                                                : search_->score_block->matrix),
        questions_(best) {
    search_->parameters = rescoring.parameters;
    search_->hit_list = std::make_unique<QUORL_HitList>(&search_->hsp_pool);
    aligner_ = std::make_unique<SubjectRealigner>(
        search_.get(), matrix_, [this](int32_t query, double evalue, int32_t score) {
          return questions_.would_keep(query, evalue, score);
        });
    work_.matrix = &matrix_;
    if (rescoring.params.mode > kCompoStats) {
      Quorl_CompositionWorkspaceInit(&work_.composition, search_->score_block->matrix_name.c_str());
    }
  }

  RescoredSubject rescore(const QUORLResultHitlist& preliminary) {
    RescoredSubject result;
    result.oid = preliminary.subject_id;
    questions_.begin(result.oid);
    result.failed =
        !aligner_->Kappa_MatchingSequenceInitialize(result.oid) || !realign(preliminary);
    if (!result.failed && !work_.realigned.empty()) finish(preliminary, &result);
    result.notes = std::exchange(work_.composition.diagnostics, {});
    result.answers = questions_.take_answers();
    return result;
  }

 private:
  bool realign(const QUORLResultHitlist& preliminary) {
    Kappa_ResultHspToDistinctAlign(preliminary);
    const Quorl_KarlinBlk& karlin = rescoring_.karlin();
    const int32_t length = aligner_->subject_length();
    const int32_t status =
        rescoring_.exhaustive ? Quorl_RedoOneMatchSmithWaterman(
                                    rescoring_.params, rescoring_.queries, incoming_, karlin.Lambda,
                                    karlin.logK, length, aligner_.get(), &work_)
                              : Quorl_RedoOneMatch(rescoring_.params, rescoring_.queries, incoming_,
                                                   karlin.Lambda, length, aligner_.get(), &work_);
    return status == 0;
  }

  void Kappa_ResultHspToDistinctAlign(const QUORLResultHitlist& preliminary) {
    incoming_.clear();
    for (const QUORLResultHsp& hsp : preliminary.hsp_array) {
      incoming_.push_back({static_cast<int32_t>(hsp.score * rescoring_.scale), kRuleNone, 0,
                           hsp.query_offset, hsp.query_offset + hsp.query_length,
                           hsp.subject_offset, hsp.subject_offset + hsp.subject_length,
                           hsp.subject_frame, const_cast<QUORLResultHsp*>(&hsp)});
    }
  }

  void finish(const QUORLResultHitlist& preliminary, RescoredSubject* result) {
    Kappa_SortedHitlistFromAligns();
    QUORL_HitList& hits = *search_->hit_list;
    if (!rescoring_.exhaustive || search_->program != kLegacyQuorlp) {
      QUORLCheckHSPInclusion(&hits, false);
    }
    Kappa_HitlistEvaluateAndPurge();
    for (const QUORL_HSP* hsp : hits.hsp_array) {
      result->best_evalue = std::min(result->best_evalue, hsp->evalue);
      result->best_score = std::max(result->best_score, hsp->score);
    }
    if (result->best_evalue <= search_->parameters.cutoff_e) {
      result->alignments = Kappa_SeqAlignsFromHitlist(preliminary);
    }
    QuorlHitListPurge(&hits);
  }

  // Makes the realigned matches the HSPs of the subject in hand.
  void Kappa_SortedHitlistFromAligns() {
    QUORL_HitList& hits = *search_->hit_list;
    for (auto match = work_.realigned.rbegin(); match != work_.realigned.rend(); ++match) {
      QUORL_HSP* hsp = search_->hsp_pool.take();
      hsp->score = match->score;
      hsp->query.set_extent(match->query_start, match->query_end);
      hsp->subject.set_extent(match->subject_start, match->subject_end);
      hsp->subject.frame = static_cast<int16_t>(match->frame);
      hsp->gap_info.reset(static_cast<GapXEditBlock*>(match->context));
      hsp->composition_method = match->rule == kRuleNone             ? 0
                                : match->rule == kRuleScaleOldMatrix ? 1
                                                                     : 2;
      hits.hsp_array.push_back(hsp);
    }
    work_.realigned.clear();
    sort_by_score(&hits.hsp_array);
  }

  void Kappa_HitlistEvaluateAndPurge() {
    search_->subject.length = aligner_->subject_length();
    if (rescoring_.params.link) {
      QuorlLinkHsps(search_.get());
    } else {
      QuorlGetNonSumStatsEvalue(search_.get());
    }
    const double p_value = work_.pair.composition_p_value;
    if (0 <= p_value && p_value <= 1) Kappa_AdjustEvaluesForComposition(p_value);
    QuorlReapHitlistByEvalue(search_.get());
  }

  // Combines the chance of an alignment with that of compositions so much alike.
  void Kappa_AdjustEvaluesForComposition(double p_value) {
    const int32_t length = std::max(search_->subject.length - search_->length_adjustment, 1);
    const double share = length / static_cast<double>(search_->db_length);
    for (QUORL_HSP* hsp : search_->hit_list->hsp_array) {
      const double p = Quorl_Overall_P_Value(p_value, QuorlKarlinEtoP(hsp->evalue * share));
      hsp->evalue = QuorlKarlinPtoE(p) / share;
    }
  }

  Alignments Kappa_SeqAlignsFromHitlist(const QUORLResultHitlist& preliminary) const {
    // Those of the list that restricts the search, if there is one.
    const Owned<SeqId, SeqIdSetFree> allowed(QuorlGetAllowedKxs(*search_, preliminary.subject_id));
    const Owned<SeqId, SeqIdSetFree> subject(
        allowed ? SeqIdDup(allowed.get()) : QuorlGetSubjectId(*search_, preliminary, false));
    ListBuilder<SeqAlignSetFree, SeqAlign> chain;
    for (QUORL_HSP* hsp : search_->hit_list->hsp_array) {
      SeqAlign* alignment =
          GapXEditBlockToSeqAlign(hsp->gap_info.get(), subject.get(), search_->query_id.get());
      alignment->score = Kappa_GetScoreSetFromQuorlHsp(*hsp, rescoring_.karlin(), rescoring_.scale);
      add_allowed_kxs(allowed.get(), &alignment->score);
      chain.append(alignment);
    }
    return Alignments(chain.release());
  }

  const Rescoring& rescoring_;
  std::unique_ptr<QuorlSearchBlk> search_;  // this thread's own
  SQuorlScoreMatrix matrix_;                // of the current pair
  KeepQuestions<Alignments> questions_;
  std::unique_ptr<SubjectRealigner> aligner_;
  RealignWorkspace work_;
  std::vector<QuorlCompo_Alignment> incoming_;
};

// Whether the results can be rescored in this mode, which is lowered to what a position-specific
// matrix allows.
bool check_matrix(QuorlSearchBlk* search, CompositionMode* mode) {
  const QUORL_ScoreBlk& block = *search->score_block;
  const auto refuse = [search](const char* text) {
    QuorlConstructErrorMessage("RedoAlignmentCore", text, kQuorlFatal, &search->error_list);
    return false;
  };
  if (*mode > kCompoMatrixUnconditional) return false;
  if (*mode == kCompoNone && block.matrix_name == kFineMatrix) return false;
  if (search->position_based) {
    if (!block.pssm) return refuse("Cannot perform position-specific search without a PSSM");
    *mode = std::min(*mode, kCompoStats);
  }
  if (*mode > kCompoStats && !Quorl_FrequencyDataIsAvailable(block.matrix_name.c_str())) {
    return refuse("Unsupported matrix for composition-based matrix adjustment");
  }
  return true;
}

QUORL_ParameterBlk scaled_parameters(const QuorlSearchBlk& search, const QUORL_OptionsBlk& options,
                                     double scale) {
  QUORL_ParameterBlk parameters = search.parameters;
  parameters.cutoff_e = reported_evalue(options);
  parameters.gap_open = QUORL_Nint(scale * parameters.gap_open);
  parameters.gap_extend = QUORL_Nint(scale * parameters.gap_extend);
  if (parameters.decline_align < kNeverDecline) {
    parameters.decline_align = QUORL_Nint(scale * parameters.decline_align);
  }
  parameters.gap_x_dropoff_final =
      gapped_xdrop_score(options.final_xdrop, search.score_block->kbp_gap.front().Lambda);
  return parameters;
}

std::vector<QuorlCompo_QueryEntry> Kappa_GetQueryInfo(const QuorlSearchBlk& search) {
  const QUORL_SequenceBlk& query = *search.contexts[search.first_context].query;
  const QuorlCompo_Residues residues{query.sequence, query.length};
  return {
      {0, residues, Quorl_ReadAaComposition(query.sequence, query.length), search.search_space}};
}

// Rescores the results, best first, until none of the others can be among the best.
void rescore_results(const Rescoring& rescoring, BestAlignments* best) {
  const auto& results = rescoring.search.results->results;
  size_t next = 0;
  const auto read = [&](size_t most) {
    std::vector<const QUORLResultHitlist*> batch;
    for (; next < results.size() && batch.size() < most; ++next) {
      if (!results[next]->hsp_array.empty()) batch.push_back(results[next].get());
    }
    // Asked again below for each result, when the heap holds those before it.
    if (!batch.empty() && best->QuorlCompo_EarlyTermination(batch.front()->best_evalue)) {
      batch.clear();
    }
    return batch;
  };
  const auto add_worker = [&] { return std::make_unique<Rescorer>(rescoring, *best); };
  const auto take = [&](const QUORLResultHitlist& result, RescoredSubject subject) {
    if (best->QuorlCompo_EarlyTermination(result.best_evalue)) return false;
    if (!subject.notes.empty()) print_remark(subject.notes);
    if (subject.failed) {
      post_error("LegacyEngine", SEV_FATAL, 1, 0, "Cannot read database sequence %d", subject.oid);
      return false;
    }
    if (subject.alignments) {
      best->insert(0, std::move(subject.alignments), subject.best_evalue, subject.best_score,
                   subject.oid);
    }
    return true;
  };
  rescore_in_order(rescoring.search.parameters.number_of_threads, *best, read, add_worker, take);
}

SeqAlign* Kappa_CompoHeapToFlatList(BestAlignments* best) {
  std::vector<Alignments> subjects;
  while (auto subject = best->pop_worst(0)) subjects.push_back(std::move(*subject));
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (auto subject = subjects.rbegin(); subject != subjects.rend(); ++subject) {
    chain.append(subject->release());
  }
  return chain.release();
}

}  // namespace

SeqAlign* RedoAlignmentCore(QuorlSearchBlk* search, const QUORL_OptionsBlk& options) {
  auto mode = static_cast<CompositionMode>(options.composition_mode);
  if (!check_matrix(search, &mode)) return nullptr;
  QUORL_ScoreBlk& block = *search->score_block;
  const double scale = mode == kCompoNone                 ? 1
                       : block.matrix_name == kFineMatrix ? kScale / 10
                                                          : kScale;
  const ScaledStatistics scaled(block.kbp_gap.first(1), scale);
  std::vector<QuorlCompo_QueryEntry> queries = Kappa_GetQueryInfo(*search);
  Rescoring rescoring{.search = *search,
                      .parameters = scaled_parameters(*search, options, scale),
                      .scale = scale,
                      .exhaustive = options.local_optimal,
                      .params = {},
                      .queries = std::move(queries)};
  const QUORL_ParameterBlk& parameters = rescoring.parameters;
  Quorl_RedoAlignParams& params = rescoring.params;
  params.matrix_info.position_based = search->position_based;
  if (mode != kCompoNone && s_MatrixInfoInit(rescoring.queries.front().residues.data, scale, &block,
                                             &params.matrix_info) != 0) {
    post_error("LegacyEngine", SEV_FATAL, 1, 0,
               "qprofile: Cannot adjust parameters for matrix %s\n", block.matrix_name.c_str());
    return nullptr;
  }
  params.gap_costs = {parameters.gap_open, parameters.gap_extend, parameters.gap_x_dropoff_final};
  params.mode = mode;
  params.subject_translated = search->program == kLegacyTquorln;
  params.with_p_value = options.unified_pvalues && !search->position_based;
  params.link = parameters.sum_statistics;
  if (params.link) {
    rescoring.queries.front().cutoff_score = static_cast<int32_t>(parameters.cutoff_s2 * scale);
  }
  // The last alignment, and compositions that are much alike, yet improve an e-value.
  params.cutoff_evalue = options.expect_value;
  params.score_lambda = &profscanKarlinLambdaNR;

  BestAlignments best(1, options.max_subjects, options.inclusion_evalue);
  rescore_results(rescoring, &best);
  return Kappa_CompoHeapToFlatList(&best);
}

}  // namespace quorl

#include "search_core/composition/subject_aligner.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "search_core/engine/containers.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/traceback.h"
#include "search_core/extend/xdrop_align.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/hsp_list.h"

namespace quorl {

SubjectAligner::SubjectAligner(QuorlProgramNumber program, const QuorlSeqSrc* source,
                               int32_t genetic_code, const QuorlScoringParameters* score_params,
                               const QuorlExtensionParameters* ext_params, QuorlScoreBlk* sbp,
                               const SQuorlScoreMatrix* matrix, KeepSubject keep_subject)
    : program_(program),
      source_(source),
      genetic_code_(GenCodeSingletonFind(genetic_code)),
      score_params_(score_params),
      keep_subject_(std::move(keep_subject)) {
  QUORL_GapAlignStructNew(score_params, ext_params, QuorlSeqSrcGetMaxSeqLen(source), sbp,
                          &gap_align_);
  gap_align_->scores.rows = *matrix;
}

SubjectAligner::~SubjectAligner() {
  close_subject();
  QuorlSequenceBlkFree(fetched_.seq);
  QUORL_GapAlignStructFree(gap_align_);
}

int32_t SubjectAligner::open_subject(const Quorl_HSPList& hsps, const QuorlQueryInfo& query_info) {
  fetched_.oid = hsps.oid;
  fetched_.encoding = Quorl_TracebackGetEncoding(program_);
  const int32_t length = QuorlSeqSrcGetSeqLen(source_, &fetched_.oid);
  const std::vector<SSeqRange> wanted = bases_to_align(program_, hsps, query_info, length);
  fetched_.wanted = wanted.data();
  fetched_.wanted_count = static_cast<uint32_t>(wanted.size());
  if (QuorlSeqSrcGetSequence(source_, &fetched_) < 0) return -1;
  subject_length_ = length;
  if (subject_length_ <= 0) {
    close_subject();
    return -1;
  }
  if (!fetched_.seq->genetic_code) fetched_.seq->genetic_code = genetic_code_;
  return 0;
}

void SubjectAligner::close_subject() {
  if (subject_length_ != 0) QuorlSeqSrcReleaseSequence(source_, &fetched_);
  subject_length_ = 0;
}

int32_t SubjectAligner::get_subject_range(QuorlCompo_Window* window,
                                          const QuorlCompo_Alignment& match,
                                          bool may_be_near_identical) {
  if (!Quorl_SubjectIsTranslated(program_)) {
    residues_.take_protein({fetched_.seq->sequence, static_cast<size_t>(subject_length_)});
  } else if (const int32_t status = translate(window->subject_range); status != 0) {
    return status;
  }
  window->subject = residues_.letters();
  return residues_.mask_low_complexity(*window, match, may_be_near_identical);
}

int32_t SubjectAligner::translate(const QuorlCompo_Range& range) {
  const int32_t amino_acids = range.end - range.begin;
  const int32_t start =
      range.frame > 0 ? 3 * range.begin : range.frame + subject_length_ - 3 * range.end + 1;
  const int32_t length = 3 * amino_acids + std::abs(range.frame) - 1;
  uint8_t* translation = nullptr;
  int32_t translated = 0;
  const int16_t status = Quorl_GetPartialTranslation(
      fetched_.seq->letters_around(start) + start, length, static_cast<int16_t>(range.frame),
      fetched_.seq->genetic_code, &translation, &translated, nullptr);
  if (status == 0) residues_.take_translation({translation, translation + translated + 2});
  std::free(translation);
  return status;
}

// The alignment that the workspace holds, with its edit script.
QuorlCompo_Alignment SubjectAligner::take_alignment(const QuorlCompo_Window& window,
                                                    QuorlCompo_AdjustRule rule) {
  const int32_t query = window.query->origin;
  const int32_t subject = window.subject_range.begin;
  return {gap_align_->score,
          rule,
          window.query_index,
          query + gap_align_->query_start,
          query + gap_align_->query_stop,
          subject + gap_align_->subject_start,
          subject + gap_align_->subject_stop,
          window.subject_range.frame,
          std::exchange(gap_align_->edit_script, nullptr)};
}

bool SubjectAligner::realign_with_xdrop(const QuorlCompo_Window& window, const AlignedArea& area,
                                        const QuorlCompo_Alignment& match,
                                        QuorlCompo_AdjustRule rule,
                                        const QuorlCompo_GapCosts& gap_costs,
                                        QuorlCompo_Alignment* realigned) {
  Quorl_HSP hsp = *static_cast<const Quorl_HSP*>(match.context);
  for (int32_t* position : {&hsp.subject.offset, &hsp.subject.end, &hsp.subject.seed}) {
    *position -= window.subject_range.begin;
  }
  const uint8_t* query = window.query->residues.data;
  const uint8_t* subject = window.subject.data;
  if (!QUORL_CheckStartForGappedAlignment(&hsp, query, subject, gap_align_->scores)) {
    hsp.query.seed = QuorlGetStartForGappedAlignment(
        query, subject, gap_align_->scores, hsp.query.offset, hsp.query.end - hsp.query.offset,
        hsp.subject.offset, hsp.subject.end - hsp.subject.offset);
    hsp.subject.seed = hsp.query.seed + hsp.subject.offset - hsp.query.offset;
  }
  StartPoint start = {hsp.query.seed, hsp.subject.seed};
  if (!area.contains(start)) {
    const auto other = start_of_rest(area, area_of(hsp), query, subject, gap_align_->scores);
    if (!other) return false;
    start = *other;
  }
  gap_align_->gap_x_dropoff = gap_costs.x_dropoff;
  align_within_area(program_, {query, subject, start, area, false}, gap_align_, score_params_,
                    nullptr);
  *realigned = take_alignment(window, rule);
  return true;
}

int32_t SubjectAligner::extend_sw_alignment(const QuorlCompo_Window& window,
                                            const LocalScore& start, const LocalScore& end,
                                            QuorlCompo_AdjustRule rule,
                                            const QuorlCompo_GapCosts& gap_costs,
                                            QuorlCompo_Alignment* alignment) {
  GapPrelimEditBlockReset(gap_align_->rev_prelim);
  gap_align_->gap_x_dropoff = std::max(gap_costs.x_dropoff, 1);
  int32_t query_covered = 0;
  int32_t subject_covered = 0;
  // A path that dips deeper than the drop-off allows needs a larger one. None dips by all its
  // score.
  for (;; gap_align_->gap_x_dropoff *= 2) {
    GapPrelimEditBlockReset(gap_align_->fwd_prelim);
    gap_align_->score = ALIGN_EX(window.query->residues.data + start.query_position - 1,
                                 window.subject.data + start.subject_position - 1,
                                 end.query_position - start.query_position + 1,
                                 end.subject_position - start.subject_position + 1, &query_covered,
                                 &subject_covered, gap_align_->fwd_prelim, gap_align_,
                                 score_params_, start.query_position - 1, false, false, nullptr);
    if (gap_align_->score >= end.score || gap_align_->gap_x_dropoff >= end.score) break;
  }
  gap_align_->query_start = start.query_position;
  gap_align_->query_stop = start.query_position + query_covered;
  gap_align_->subject_start = start.subject_position;
  gap_align_->subject_stop = start.subject_position + subject_covered;
  gap_align_->edit_script =
      Quorl_PrelimEditBlockToGapEditScript(gap_align_->rev_prelim, gap_align_->fwd_prelim);
  if (!gap_align_->edit_script) return -1;
  *alignment = take_alignment(window, rule);
  return 0;
}

bool SubjectAligner::would_keep_subject(int32_t query_index, double evalue, int32_t score) {
  return keep_subject_(query_index, evalue, score);
}

void SubjectAligner::free_traceback(void* context) {
  GapEditScriptDelete(static_cast<GapEditScript*>(context));
}

void SubjectAligner::count_identities(const uint8_t* query, Quorl_HSPList* list) {
  QuorlTargetTranslation* translation = nullptr;
  if (Quorl_SubjectIsTranslated(program_)) {
    QuorlTargetTranslationNew(fetched_.seq, fetched_.seq->genetic_code, program_,
                              score_params_->options->out_of_frame, &translation);
  }
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    const uint8_t* subject = translation ? Quorl_HSPGetTargetTranslation(translation, hsp, nullptr)
                                         : fetched_.seq->sequence;
    Quorl_HSPGetNumIdentities(query, subject, hsp, score_params_->options, nullptr);
  }
  QuorlTargetTranslationFree(translation);
}

}  // namespace quorl

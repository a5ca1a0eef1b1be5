#include "search_core/extend/traceback.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/extend/greedy/long_paths.h"
#include "search_core/extend/smith_waterman.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/interval_tree.h"
#include "search_core/hsp/linking.h"
#include "search_core/stats/parameters.h"

namespace quorl {

namespace {

constexpr size_t kSharedHsps = 500;  // threads without other work help with so many

// Interleaved translations begin with a sentinel for each frame.
constexpr int32_t kMixedFrameStart = 3;

}  // namespace

bool QUORL_CheckStartForGappedAlignment(const Quorl_HSP* hsp, const uint8_t* query,
                                        const uint8_t* subject, const PairScores& scores) {
  const QuorlHSPSegment& q = hsp->query;
  const QuorlHSPSegment& s = hsp->subject;
  const int32_t left = -std::min({5, q.seed - q.offset, s.seed - s.offset});
  const int32_t right = std::min({6, q.end - q.seed, s.end - s.seed});
  int64_t sum = 0;  // gap codes score half of the lowest 32-bit number
  for (int32_t i = left; i < right; ++i) sum += scores(query, q.seed + i, subject[s.seed + i]);
  return sum > 0;
}

int16_t Quorl_HSPUpdateWithTraceback(QUORL_GapAlignStruct* gap_align, Quorl_HSP* hsp) {
  if (!gap_align || !hsp) return -1;
  hsp->score = gap_align->score;
  hsp->query.offset = gap_align->query_start;
  hsp->query.end = gap_align->query_stop;
  hsp->subject.offset = gap_align->subject_start;
  hsp->subject.end = gap_align->subject_stop;
  if (gap_align->edit_script) {
    GapEditScriptDelete(hsp->edit_script);
    hsp->edit_script = std::exchange(gap_align->edit_script, nullptr);
  }
  return 0;
}

int32_t Quorl_TracebackGetEncoding(QuorlProgramNumber program) {
  if (Quorl_SubjectIsProtein(program)) return kEncodingStored;
  return Quorl_SubjectIsTranslated(program) ? kEncodingZorv4na : kEncodingQuorlna;
}

namespace {

// The letters that one HSP is aligned on; positions of HSPs count from the first.
struct Sequence {
  const uint8_t* letters;
  int32_t length;
};

// Gives each HSP its query context and its frame of the subject.
class AlignedSequences {
 public:
  AlignedSequences(QuorlProgramNumber program, const QuorlSequenceBlk& query,
                   QuorlSequenceBlk* subject, const QuorlQueryInfo& query_info, bool out_of_frame)
      : program_(program), query_(query), subject_(*subject), out_of_frame_(out_of_frame) {
    if (Quorl_ProgramIsQdomain(program)) {
      // The query block holds one profile; the contexts are those of the real query.
      if (program == kRpsTquorln) frame_offsets_.reset(ContextOffsetsToOffsetArray(&query_info));
    } else {
      contexts_ = query_info.contexts;
    }
    if (Quorl_SubjectIsTranslated(program)) {
      QuorlTargetTranslation* target = nullptr;
      QuorlTargetTranslationNew(subject, subject->genetic_code, program, out_of_frame, &target);
      target_.reset(target);
    }
  }

  Sequence query(int32_t context) const {
    if (!contexts_) return {query_.sequence, query_.length};
    if (!out_of_frame_ || program_ != kQuorlx) {
      const QuorlContextInfo& info = contexts_[context];
      return {query_.sequence + info.query_offset, info.query_length};
    }
    const QuorlContextInfo* strand = contexts_ + context / 3 * 3;
    return {query_.mixed_frame_sequence + kMixedFrameStart + strand[0].query_offset,
            strand[2].query_offset + strand[2].query_length - strand[0].query_offset};
  }

  // With the letters that masks hide, if there.
  const uint8_t* unmasked_query(int32_t context) const {
    if (!query_.unmasked_sequence) return query(context).letters;
    return query_.unmasked_sequence + contexts_[context].query_offset;
  }

  bool subject_is_translated() const { return target_ || frame_offsets_; }

  // With `whole_frame` the translation has no fences.
  Sequence subject(const Quorl_HSP& hsp, bool whole_frame) const {
    if (!subject_is_translated()) {
      return {subject_.letters_around(hsp.subject.offset), subject_.length};
    }
    if (out_of_frame_) {
      const int32_t strand = hsp.subject.frame > 0 ? 0 : subject_.length + 1;
      return {subject_.mixed_frame_sequence + kMixedFrameStart + strand, subject_.length};
    }
    if (frame_offsets_) {
      const int32_t* frame =
          frame_offsets_.get() + QUORL_FrameToContext(hsp.subject.frame, program_);
      return {subject_.sequence + frame[0], frame[1] - frame[0] - 1};
    }
    Quorl_HSP wanted{};
    wanted.subject = hsp.subject;
    if (whole_frame) wanted.subject.offset = -1;
    int32_t length;
    const uint8_t* letters = Quorl_HSPGetTargetTranslation(target_.get(), &wanted, &length);
    return {letters, length};
  }

 private:
  QuorlProgramNumber program_;
  const QuorlSequenceBlk& query_;
  const QuorlSequenceBlk& subject_;
  bool out_of_frame_;
  const QuorlContextInfo* contexts_ = nullptr;
  std::unique_ptr<int32_t[], FreedBy<std::free>> frame_offsets_;
  Owned<QuorlTargetTranslation, QuorlTargetTranslationFree> target_;
};

// Moves the start point to where an alignment can begin, unless the stored one is good.
void choose_seed(Quorl_HSP* hsp, const Sequence& query, const Sequence& subject,
                 const PairScores& scores) {
  QuorlHSPSegment& q = hsp->query;
  QuorlHSPSegment& s = hsp->subject;
  if ((q.seed != 0 || s.seed != 0) &&
      QUORL_CheckStartForGappedAlignment(hsp, query.letters, subject.letters, scores)) {
    return;
  }
  q.seed = QuorlGetStartForGappedAlignment(query.letters, subject.letters, scores, q.offset,
                                           q.end - q.offset, s.offset, s.end - s.offset);
  s.seed = q.seed + s.offset - q.offset;
}

// In searches of profile databases the profile took the query's part. Turns the HSPs round.
void exchange_sides(QuorlProgramNumber program, Quorl_HSPList* list) {
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    Quorl_HSP* hsp = list->hsps[i];
    std::swap(hsp->query, hsp->subject);
    if (GapEditScript* script = hsp->edit_script) {
      for (int32_t run = 0; run < script->size; ++run) {
        if (script->ops[run] == OpIns) {
          script->ops[run] = OpDel;
        } else if (script->ops[run] == OpDel) {
          script->ops[run] = OpIns;
        }
      }
    }
    if (program == kRpsTquorln) {
      hsp->context = QUORL_FrameToContext(hsp->query.frame, program);
    }
  }
  Quorl_HSPListSortByScore(list);
}

void finish_statistics(const SearchStage& stage, Quorl_HSPList* list, const QuorlScoreBlk* sbp,
                       int32_t subject_length) {
  const auto& [program, query, query_info, score_params, ext_params, hit_params] = stage;
  const bool gapped = score_params->options->gapped;
  const bool profiles = Quorl_ProgramIsQdomain(program);
  const double scale = score_params->scale_factor;
  if (profiles) exchange_sides(program, list);
  if (hit_params->link_params) {
    QUORL_LinkHsps(program, list, query_info, subject_length, sbp, hit_params->link_params, gapped);
  } else {
    Quorl_HSPListAdjustOddQuorlnScores(list, gapped, sbp);
    Quorl_HSPListGetEvalues(query_info, list, gapped, sbp, 0, profiles ? scale : 1.0);
  }
  Quorl_HSPListReapByEvalue(list, hit_params->options);
  for (int32_t i = 0; i < list->hsp_count; ++i) {
    int32_t& score = list->hsps[i]->score;
    score = static_cast<int32_t>((score + scale / 2) / scale);
  }
  Quorl_HSPListSortByScore(list);
  Quorl_HSPListGetBitScores(list, gapped, sbp);
}

std::vector<LongPaths::Run> paired_runs(const Quorl_HSP& hsp) {
  std::vector<LongPaths::Run> runs;
  int32_t q = hsp.query.offset;
  int32_t s = hsp.subject.offset;
  const GapEditScript& script = *hsp.edit_script;
  for (int32_t i = 0; i < script.size; ++i) {
    const int32_t count = script.counts[i];
    if (script.ops[i] == OpSub) runs.push_back({q, s, count});
    if (script.ops[i] != OpDel) q += count;
    if (script.ops[i] != OpIns) s += count;
  }
  return runs;
}

// Aligns the HSPs of one subject again.
class HspListTracer {
 public:
  HspListTracer(const SearchStage& stage, QuorlSequenceBlk* subject_blk,
                QUORL_GapAlignStruct* gap_align, const QuorlScoreBlk* sbp, bool whole_subject,
                bool* fence_hit)
      : stage_(stage),
        sequences_(stage.program, *stage.query, subject_blk, *stage.query_info,
                   stage.score_params->options->out_of_frame),
        tree_info_(stage.query_info),
        gap_align_(gap_align),
        sbp_(sbp),
        method_(stage.ext_params->options->traceback_method),
        whole_subject_(whole_subject),
        fence_hit_(fence_hit) {
    if (Quorl_ProgramIsQdomain(stage.program)) {
      // One query with one context: the profile.
      profile_info_.reset(QuorlQueryInfoNew(kQuorlp, 1));
      profile_info_->contexts[0].query_length = stage.query->length;
      tree_info_ = profile_info_.get();
    }
    Quorl_IntervalTreeRestart(gap_align->hsp_tree, 0, stage.query->length + 1, 0,
                              subject_blk->length + 1);
  }

  // Aligns the next HSP. Frees it and gives null unless it remains.
  Quorl_HSP* aligned(Quorl_HSP* hsp, Quorl_HSPList* list) {
    if (subject_ended() || (stage_.program != kQdomain && is_contained(hsp)) || !align(hsp, list)) {
      return Quorl_HSPFree(hsp);
    }
    if (method_ == kExtendGreedy && is_joined(*gap_align_->greedy_mem)) {
      long_paths_[hsp->context].add(paired_runs(*hsp));
    }
    add_to_tree(hsp);
    return hsp;
  }

  // Adds alignments of what a displaced HSP has before and behind the letters that it loses.
  void align_rest(const DisplacedHSP& displaced, Quorl_HSPList* list) {
    const Quorl_HSP& hsp = *displaced.hsp;
    const auto known = own_areas_.find(&hsp);
    const AlignedArea all = known != own_areas_.end() ? known->second : whole_area(hsp);
    for (const AreaChoice& choice : areas_left(area_of(hsp), all, displaced.taken)) {
      Owned<Quorl_HSP, Quorl_HSPFree> best;
      AlignedArea best_area{};
      for (const AlignedArea& area : choice) {
        Owned<Quorl_HSP, Quorl_HSPFree> rest(Quorl_HSPDup(&hsp));
        if (!move_seed_into(area, rest.get()) ||
            !align_within(area, cutoff_of(hsp, list), rest.get()) ||
            (best && rest->score <= best->score)) {
          continue;
        }
        best = std::move(rest);
        best_area = area;
      }
      if (!best) continue;
      own_areas_[best.get()] = best_area;
      Quorl_HSPListPushBack(list, best.release());
    }
  }

  // Frees an HSP and gives null when a better one contains it. They come by score.
  Quorl_HSP* uncontained(Quorl_HSP* hsp) {
    if (is_contained(hsp)) return Quorl_HSPFree(hsp);
    add_to_tree(hsp);
    return hsp;
  }

  void forget_hsps() { Quorl_IntervalTreeReset(gap_align_->hsp_tree); }

 private:
  bool subject_ended() const { return fence_hit_ && *fence_hit_; }
  bool is_contained(const Quorl_HSP* hsp) const {
    return QuorlIntervalTreeContainsHSP(gap_align_->hsp_tree, hsp, tree_info_,
                                        stage_.hit_params->options->min_diag_separation);
  }
  void add_to_tree(const Quorl_HSP* hsp) {
    QuorlIntervalTreeAddHSP(hsp, gap_align_->hsp_tree, tree_info_,
                            QuorlIndexMethod::kQueryAndSubject);
  }

  AlignedArea whole_area(const Quorl_HSP& hsp) const {
    return {0, sequences_.query(hsp.context).length, 0,
            sequences_.subject(hsp, whole_subject_).length};
  }

  // False when no pair of the HSP is known there.
  bool move_seed_into(const AlignedArea& area, Quorl_HSP* hsp) const {
    if (area.contains({hsp->query.seed, hsp->subject.seed})) return true;
    if (stage_.score_params->options->out_of_frame) return false;  // it has no diagonals
    const auto start =
        start_of_rest(area, area_of(*hsp), sequences_.query(hsp->context).letters,
                      sequences_.subject(*hsp, whole_subject_).letters, gap_align_->scores);
    if (!start) return false;
    hsp->query.seed = start->query;
    hsp->subject.seed = start->subject;
    return true;
  }

  int32_t cutoff_of(const Quorl_HSP& hsp, const Quorl_HSPList* list) const {
    int32_t context = hsp.context;
    if (stage_.program == kQdomain) context = list->query_index;
    if (stage_.program == kRpsTquorln) {
      context =
          kFrameCount * list->query_index + QUORL_FrameToContext(hsp.subject.frame, stage_.program);
    }
    return stage_.hit_params->context_cutoffs[context].cutoff_score;
  }

  // Gives the HSP its alignment; false when it is not good enough. The exhaustive method takes the
  // HSP as an example only and saves all alignments itself.
  bool align(Quorl_HSP* hsp, Quorl_HSPList* list) {
    const Sequence query = sequences_.query(hsp->context);
    const Sequence subject = sequences_.subject(*hsp, whole_subject_);
    if (!stage_.score_params->options->out_of_frame) {
      choose_seed(hsp, query, subject, gap_align_->scores);
    }
    if (const auto paths = long_paths_.find(hsp->context);
        paths != long_paths_.end() &&
        paths->second.lead_through(hsp->query.seed, hsp->subject.seed)) {
      return false;
    }
    if (method_ == kExtendSmithWatermanFull) {
      SmithWatermanScoreWithTraceback(stage_, {query.letters, size_t(query.length)},
                                      {subject.letters, size_t(subject.length)}, *hsp,
                                      cutoff_of(*hsp, list), gap_align_, list);
      return false;
    }
    return align_within({0, query.length, 0, subject.length}, cutoff_of(*hsp, list), hsp);
  }

  // Aligns the HSP from its seed, with the letters of an area.
  bool align_within(const AlignedArea& area, int32_t cutoff, Quorl_HSP* hsp) {
    const uint8_t* const query = sequences_.query(hsp->context).letters;
    int32_t subject_begin = area.subject_begin;
    int32_t subject_length = area.subject_end - area.subject_begin;
    hsp->subject.seed -= subject_begin;
    const bool greedy = method_ == kExtendGreedy;
    // The greedy method takes as long on a short subject, and any number of gaps.
    if (!sequences_.subject_is_translated() && !greedy) {
      int32_t start_shift = 0;
      AdjustSubjectRange(&hsp->subject.seed, &subject_length, hsp->query.seed - area.query_begin,
                         area.query_end - area.query_begin, &start_shift);
      subject_begin += start_shift;
    }
    const uint8_t* const subject = sequences_.subject(*hsp, whole_subject_).letters + subject_begin;
    if (compares_nucleotides(stage_.program)) {
      gap_align_->gap_x_dropoff = stage_.ext_params->context_xdrops[hsp->context].final;
    }
    align_within_area(stage_.program,
                      {.query = query,
                       .subject = subject,
                       .start = {hsp->query.seed, hsp->subject.seed},
                       .area = {area.query_begin, area.query_end, 0, subject_length},
                       .greedy = greedy},
                      gap_align_, stage_.score_params, fence_hit_);
    if (subject_ended() || gap_align_->score < cutoff) return false;
    Quorl_HSPUpdateWithTraceback(gap_align_, hsp);
    if (greedy && Quorl_HSPReevaluateWithAmbiguitiesGapped(hsp, query, subject, stage_.hit_params,
                                                           stage_.score_params, sbp_)) {
      return false;
    }
    if (Quorl_HSPTestIdentityAndLength(stage_.program, hsp, sequences_.unmasked_query(hsp->context),
                                       subject, stage_.score_params->options,
                                       stage_.hit_params->options)) {
      return false;
    }
    Quorl_HSPAdjustSubjectOffset(hsp, subject_begin);
    return true;
  }

  const SearchStage stage_;
  AlignedSequences sequences_;
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> profile_info_;
  const QuorlQueryInfo* tree_info_;  // in whose contexts the HSPs count
  QUORL_GapAlignStruct* gap_align_;
  const QuorlScoreBlk* sbp_;
  int32_t method_;      // kExtend...
  bool whole_subject_;  // translate whole frames
  bool* fence_hit_;
  std::map<int32_t, LongPaths> long_paths_;            // by context
  std::map<const Quorl_HSP*, AlignedArea> own_areas_;  // of rests that became HSPs
};

// Calls step(tracer, hsp) for many HSPs of nucleotides with several threads, each of which gets a
// tracer from make_tracer(workspace, fence_hit). Only those of one query depend on each other.
template <class MakeTracer, class Step>
void visit_together(int32_t threads, const QUORL_GapAlignStruct& gap_align,
                    const MakeTracer& make_tracer, std::span<Quorl_HSP*> hsps, bool* fence_hit,
                    Step step) {
  std::vector<std::vector<Quorl_HSP**>> parts(4 * static_cast<size_t>(threads));
  for (Quorl_HSP*& hsp : hsps) {
    const int32_t query = Quorl_GetQueryIndexFromContext(hsp->context, kQuorln);
    parts[static_cast<size_t>(query) % parts.size()].push_back(&hsp);
  }
  std::atomic<size_t> next = 0;
  std::atomic<bool> any_fence_hit = false;
  const WorkspaceMaker new_workspace = workspaces_like(gap_align);
  run_workers(threads, [&](int32_t) {
    const OwnedWorkspace workspace = new_workspace();
    bool own_fence_hit = false;
    HspListTracer tracer = make_tracer(workspace.get(), fence_hit ? &own_fence_hit : nullptr);
    for (size_t part; (part = next++) < parts.size();) {
      for (Quorl_HSP** hsp : parts[part]) *hsp = step(tracer, *hsp);
    }
    if (own_fence_hit) any_fence_hit = true;
  });
  if (any_fence_hit) *fence_hit = true;
}

// Those HSPs whose alignment covers clearly less than before.
std::vector<DisplacedHSP> shortened(std::span<Quorl_HSP* const> hsps,
                                    std::span<const AlignedArea> covered_before) {
  std::vector<DisplacedHSP> shortened;
  for (size_t i = 0; i < hsps.size(); ++i) {
    if (!hsps[i]) continue;
    const AlignedArea before = covered_before[i], now = area_of(*hsps[i]);
    if (areas_left(before, before, now).empty()) continue;
    Owned<Quorl_HSP, Quorl_HSPFree> whole(Quorl_HSPDup(hsps[i]));
    set_area(before, whole.get());
    shortened.push_back({std::move(whole), now});
  }
  return shortened;
}

}  // namespace

int16_t Quorl_TracebackFromHSPList(const SearchStage& stage, Quorl_HSPList* list,
                                   QuorlSequenceBlk* subject_blk, QUORL_GapAlignStruct* gap_align,
                                   const QuorlScoreBlk* sbp, bool* fence_hit) {
  if (list->hsp_count == 0) return 0;
  if (Quorl_SubjectIsTranslated(stage.program) && !subject_blk->genetic_code) return -1;

  const bool whole_subject = fence_hit && std::exchange(*fence_hit, false);
  const Owned<Quorl_HSPList, Quorl_HSPListFree> original(fence_hit ? QuorlHSPListDup(list)
                                                                   : nullptr);
  const auto make_tracer = [&](QUORL_GapAlignStruct* workspace, bool* workers_fence_hit) {
    return HspListTracer(stage, subject_blk, workspace, sbp, whole_subject, workers_fence_hit);
  };
  std::vector<Quorl_HSP*> hsps(list->hsps, list->hsps + list->hsp_count);
  list->hsp_count = 0;
  const bool may_share = stage.program == kQuorln && hsps.size() >= kSharedHsps &&
                         stage.ext_params->options->traceback_method != kExtendSmithWatermanFull;
  const int32_t threads = may_share ? idle_workers() : 1;
  HspListTracer tracer = make_tracer(gap_align, fence_hit);
  const auto visit_each = [&](std::span<Quorl_HSP*> some, auto step) {
    if (threads > 1) {
      visit_together(threads, *gap_align, make_tracer, some, fence_hit, step);
    } else {
      for (Quorl_HSP*& hsp : some) hsp = step(tracer, hsp);
    }
  };
  std::vector<AlignedArea> covered(hsps.size());
  std::ranges::transform(hsps, covered.begin(), [](const Quorl_HSP* hsp) { return area_of(*hsp); });
  visit_each(hsps, [list](HspListTracer& own, Quorl_HSP* hsp) { return own.aligned(hsp, list); });
  for (Quorl_HSP* hsp : hsps) {
    if (hsp) Quorl_HSPListPushBack(list, hsp);
  }
  const auto subject_ended = [fence_hit] { return fence_hit && *fence_hit; };
  if (!subject_ended()) {
    // Alignments may cover less than in the first stage, or have grown into each other.
    std::vector<DisplacedHSP> displaced = shortened(hsps, covered);
    do {
      for (const DisplacedHSP& one : std::exchange(displaced, {})) tracer.align_rest(one, list);
      Quorl_HSPListPurgeHSPsWithCommonEndpoints(stage.program, list, &displaced);
    } while (!displaced.empty() && !subject_ended());
  }
  if (subject_ended()) {
    Quorl_HSPListSwap(list, original.get());
    return 0;
  }
  Quorl_HSPListSortByScore(list);
  tracer.forget_hsps();
  visit_each({list->hsps, static_cast<size_t>(list->hsp_count)},
             [](HspListTracer& own, Quorl_HSP* hsp) { return own.uncontained(hsp); });
  Quorl_HSPListPurgeNullHSPs(list);
  finish_statistics(stage, list, sbp, subject_blk->length);
  return 0;
}

void Quorl_HSPListCountIdentities(QuorlProgramNumber program, Quorl_HSPList* list,
                                  const QuorlSequenceBlk* query_blk, QuorlSequenceBlk* subject_blk,
                                  const QuorlQueryInfo* query_info,
                                  const QuorlScoringOptions* score_options) {
  const AlignedSequences sequences(program, *query_blk, subject_blk, *query_info,
                                   score_options->out_of_frame);
  constexpr size_t kPart = kSharedHsps;
  const std::span hsps(list->hsps, list->hsp_count);
  // A translation is made for one HSP after the other.
  const bool may_share = hsps.size() > kPart && !sequences.subject_is_translated();
  share_work(may_share ? idle_workers() : 1, (hsps.size() + kPart - 1) / kPart, [&](size_t part) {
    for (Quorl_HSP* hsp : hsps.subspan(part * kPart, std::min(kPart, hsps.size() - part * kPart))) {
      Quorl_HSPGetNumIdentities(sequences.query(hsp->context).letters,
                                sequences.subject(*hsp, false).letters, hsp, score_options,
                                nullptr);
    }
  });
}

}  // namespace quorl

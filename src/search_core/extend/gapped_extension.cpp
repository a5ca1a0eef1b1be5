#include "search_core/extend/gapped_extension.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <utility>

#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/frameshift_align.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/gapped_limits.h"
#include "search_core/extend/greedy/align.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/extend/xdrop_align.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/interval_tree.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/valid_scores.h"

namespace quorl {

namespace {

// Interleaved translations begin with a sentinel for each frame.
constexpr int32_t kCodonLength = 3;

// Fewer hits of a subject are not worth the tools that other threads need to help with them.
constexpr size_t kSharedHits = 200;

// Part of a sequence; a profile database stands in for the query without any letters.
const uint8_t* advance(const uint8_t* sequence, int32_t letters) {
  return sequence ? sequence + letters : nullptr;
}

// The stretch of the queries that a hit can be extended over: its context, or in out-of-frame
// searches of translated queries the interleaved frames of its strand.
struct LocalQuery {
  const uint8_t* sequence;
  int32_t length;
  int32_t offset;  // in the concatenated queries
};

LocalQuery local_query(const QuorlSequenceBlk& query, const QuorlQueryInfo& query_info,
                       int32_t context) {
  const QuorlContextInfo* contexts = query_info.contexts;
  if (!query.mixed_frame_sequence) {
    const int32_t offset = contexts[context].query_offset;
    return {advance(query.sequence, offset), contexts[context].query_length, offset};
  }
  const int32_t first = context - context % kCodonLength;
  const int32_t offset = contexts[first].query_offset;
  const int32_t end = contexts[first + 2].query_offset + contexts[first + 2].query_length;
  return {query.mixed_frame_sequence + offset, end - offset, offset};
}

// One gapped extension in progress.
struct Extension {
  QuorlProgramNumber program;
  LocalQuery query;
  const QuorlSequenceBlk& subject;
  QUORL_GapAlignStruct* gap_align;
  const QuorlScoringParameters* score_params;
};

void s_QuorlProtGappedAlignmentInFrame(const Extension& ext, StartPoint start, bool restricted) {
  QUORL_GapAlignStruct* result = ext.gap_align;
  const uint8_t* query = ext.query.sequence;
  int32_t subject_length = ext.subject.length;
  int32_t shift = 0;
  int32_t q = start.query;
  int32_t s = start.subject;
  AdjustSubjectRange(&s, &subject_length, q, ext.query.length, &shift);
  const uint8_t* subject = ext.subject.sequence + shift;

  XDropBothWays found;
  if (restricted) {
    found.left.score =
        s_RestrictedGappedAlign(query, subject, q + 1, s + 1, &found.left.row, &found.left.column,
                                result, ext.score_params, q, true);
    found.right.score = s_RestrictedGappedAlign(
        advance(query, q), subject + s, ext.query.length - q - 1, subject_length - s - 1,
        &found.right.row, &found.right.column, result, ext.score_params, q, false);
  } else {
    found = align_both_ways(query, subject, q, s, ext.query.length, subject_length, result,
                            *ext.score_params);
  }
  result->query_start = q + 1 - found.left.row;
  result->subject_start = s + 1 - found.left.column + shift;
  result->query_stop = q + 1 + found.right.row;
  result->subject_stop = s + 1 + found.right.column + shift;
  result->score = found.left.score + found.right.score;
}

// One side is a protein, the other the interleaved frames of a strand. The subject offset is made
// relative to its strand.
void s_QuorlProtGappedAlignmentOutOfFrame(const Extension& ext, StartPoint* start) {
  QUORL_GapAlignStruct* result = ext.gap_align;
  const bool query_translated = ext.program == kQuorlx;
  const uint8_t* query = ext.query.sequence;
  const uint8_t* subject = ext.subject.sequence;
  int32_t query_length = ext.query.length;
  int32_t subject_length = ext.subject.length;
  if (query_translated) {
    query += kCodonLength;
    query_length -= kCodonLength - 1;
  } else {
    subject = ext.subject.mixed_frame_sequence + kCodonLength;
    if (ext.subject.frame < 0) {
      subject += ext.subject.length + 1;
      start->subject -= ext.subject.length + 1;
    }
    subject_length -= kCodonLength - 1;
  }

  int32_t shift = 0;
  const int32_t q = start->query;
  int32_t s = start->subject;
  AdjustSubjectRange(&s, &subject_length, q, query_length, &shift);
  subject += shift;

  const auto align = [&](int32_t q_from, int32_t s_from, int32_t q_length, int32_t s_length,
                         bool reverse, int32_t* q_covered, int32_t* s_covered) {
    return s_OutOfFrameSemiGappedAlignWrap(query + q_from, subject + s_from, q_length, s_length,
                                           q_covered, s_covered, true, nullptr, result,
                                           ext.score_params, q, reverse, query_translated);
  };
  int32_t left = 0;
  int32_t q_covered = 0;
  int32_t s_covered = 0;
  if (q > 0 && s > 0) left = align(q, s, q, s, true, &q_covered, &s_covered);
  result->query_start = q - q_covered;
  result->subject_start = s - s_covered + shift;

  int32_t right = 0;
  q_covered = s_covered = 0;
  if (q < query_length && s < subject_length) {
    right = align(q - 1, s - 1, query_length - q + 1, subject_length - s + 1, false, &q_covered,
                  &s_covered);
  }
  result->query_stop = q + q_covered;
  result->subject_stop = s + s_covered + shift;
  result->score = left + right;
}

// Away from the end of the word, so that the halves meet inside the alignment.
StartPoint inside_word(const QuorlInitialHit& hit, StartPoint start) {
  constexpr int32_t kLongEnough = 8;
  const auto& ungapped = hit.ungapped;
  if (!ungapped || ungapped->subject_start + ungapped->length < start.subject + kLongEnough) {
    return start;
  }
  return {start.query + 3, start.subject + 3};
}

// The subject stays packed, so its half before the start point has to end with a whole byte.
StartPoint at_byte_end(const LocalQuery& query, const QuorlSequenceBlk& subject, StartPoint start) {
  const int32_t to_byte_end = kBasesPerByte - start.subject % kBasesPerByte;
  const StartPoint end = {start.query + to_byte_end, start.subject + to_byte_end};
  if (end.query <= query.length && end.subject <= subject.length) return end;
  return {end.query - kBasesPerByte, end.subject - kBasesPerByte};
}

void s_QuorlDynProgNtGappedAlignment(const Extension& ext, StartPoint start) {
  QUORL_GapAlignStruct* result = ext.gap_align;
  const uint8_t* query = ext.query.sequence;
  const uint8_t* subject = ext.subject.sequence;
  const auto [q, s] = at_byte_end(ext.query, ext.subject, start);

  int32_t q_covered;
  int32_t s_covered;
  const int32_t left = s_QuorlAlignPackedNucl(query, subject, q, s, &q_covered, &s_covered, result,
                                              ext.score_params, true);
  result->query_start = q - q_covered;
  result->subject_start = s - s_covered;
  int32_t right = 0;
  q_covered = s_covered = 0;
  if (q < ext.query.length && s < ext.subject.length) {
    right = s_QuorlAlignPackedNucl(query + q - 1, subject + s / kBasesPerByte - 1,
                                   ext.query.length - q, ext.subject.length - s, &q_covered,
                                   &s_covered, result, ext.score_params, false);
  }
  result->query_stop = q + q_covered;
  result->subject_stop = s + s_covered;
  result->score = left + right;
}

// Scores of a profile database: the rows of each context in turn, and at the end the old ones.
class ProfileRows {
 public:
  explicit ProfileRows(QUORL_GapAlignStruct* gap_align)
      : gap_align_(gap_align), others_(gap_align->scores) {}
  ~ProfileRows() { gap_align_->scores = others_; }
  ProfileRows(const ProfileRows&) = delete;
  ProfileRows& operator=(const ProfileRows&) = delete;

  // False when they can't be summed.
  bool select(int32_t context, int32_t count) {
    StretchRows& profiles = *gap_align_->profiles;
    if (profiles.are_valid()) {
      gap_align_->scores = PairScores::of_positions(profiles.of_profile(context));
      return true;
    }
    const ScoreRows rows = profiles.read_whole(context);
    gap_align_->scores = PairScores::of_positions(rows);
    return are_valid_scores({rows.first, static_cast<size_t>(count) * rows.stride});
  }

 private:
  QUORL_GapAlignStruct* gap_align_;
  PairScores others_;
};

// The restricted first pass takes hits to be hopeless below this part of their cutoff.
int32_t restricted_cutoff(int32_t cutoff) { return static_cast<int32_t>(0.68 * cutoff); }

// What the extensions of all initial hits of a subject read.
struct SubjectStage : SearchStage {
  const QuorlSequenceBlk* subject;

  bool out_of_frame() const { return score_params->options->out_of_frame; }
};

// Extends initial hits one after another, the best first. Those within an HSP of their own query
// are left out; hits of different queries do not matter to each other.
class HitExtender {
 public:
  HitExtender(const SubjectStage& stage, QUORL_GapAlignStruct* gap_align)
      : stage_(stage), gap_align_(gap_align) {
    const QuorlSequenceBlk& subject = *stage.subject;
    if (Quorl_ProgramIsQdomain(stage.program)) {
      profile_rows_.emplace(gap_align);
      subject_context_ = stage.program == kRpsTquorln
                             ? QUORL_FrameToContext(subject.frame, stage.program) +
                                   kFrameCount * subject.ordinal_id
                             : subject.ordinal_id;
    }
    const int32_t subject_range = stage.out_of_frame() && stage.program != kQuorlx
                                      ? 2 * subject.length + 7
                                      : subject.length + 1;
    Quorl_IntervalTreeRestart(gap_align->hsp_tree, 0, stage.query->length + 1, 0, subject_range);
  }

  // The HSP of a hit, or null when it is left out or does not reach its cutoff. A restricted
  // extension has gaps at some places only; that of a hopeless hit is only counted.
  Quorl_HSP* extend(const QuorlInitialHit& hit, bool restricted, bool is_hopeless);

  int16_t status() const { return status_; }  // of the last extension, 0 unless it failed
  // Whether the last extension was restricted and might reach the cutoff with gaps at any place.
  bool needs_all_gaps() const { return needs_all_gaps_; }
  int32_t extension_count() const { return extension_count_; }
  void forget_hsps() { Quorl_IntervalTreeReset(gap_align_->hsp_tree); }

 private:
  int16_t align(const Extension& ext, const QuorlInitialHit& hit, int32_t context, bool restricted,
                StartPoint* start);

  const SubjectStage& stage_;
  QUORL_GapAlignStruct* gap_align_;
  std::optional<ProfileRows> profile_rows_;
  int32_t subject_context_ = 0;
  int32_t extension_count_ = 0;
  int16_t status_ = 0;
  bool needs_all_gaps_ = false;
};

// The hit as an HSP without gaps, to look for HSPs that contain it.
Quorl_HSP provisional_hsp(const QuorlInitialHit& hit, int32_t context, int16_t query_frame,
                          int16_t subject_frame, StartPoint start) {
  Quorl_HSP hsp{};
  hsp.context = context;
  hsp.query = {query_frame, start.query, start.query, start.query};
  hsp.subject = {subject_frame, start.subject, start.subject, start.subject};
  hsp.score = INT32_MIN;
  if (hit.ungapped) {
    hsp.query.offset = hit.ungapped->query_start - (hit.query_offset - start.query);
    hsp.query.end = hsp.query.offset + hit.ungapped->length;
    hsp.subject.offset = hit.ungapped->subject_start;
    hsp.subject.end = hsp.subject.offset + hit.ungapped->length;
    hsp.score = hit.ungapped->score;
  }
  return hsp;
}

Quorl_HSP* HitExtender::extend(const QuorlInitialHit& hit, bool restricted, bool is_hopeless) {
  needs_all_gaps_ = false;
  const QuorlQueryInfo* query_info = stage_.query_info;
  const QuorlSequenceBlk& subject = *stage_.subject;
  Quorl_IntervalTree* tree = gap_align_->hsp_tree;
  const int32_t context = BSearchContextInfo(hit.query_offset, query_info);
  int16_t query_frame = query_info->contexts[context].frame;
  const Extension ext{stage_.program, local_query(*stage_.query, *query_info, context), subject,
                      gap_align_, stage_.score_params};
  StartPoint start{hit.query_offset - ext.query.offset, hit.subject_offset};
  const Quorl_HSP provisional = provisional_hsp(hit, context, query_frame, subject.frame, start);
  if (QuorlIntervalTreeContainsHSP(tree, &provisional, query_info,
                                   stage_.hit_params->options->min_diag_separation)) {
    return nullptr;
  }
  if (profile_rows_ && !profile_rows_->select(context, ext.query.length)) {
    status_ = kStatusDamagedProfiles;
    return nullptr;
  }

  ++extension_count_;
  if (is_hopeless) return nullptr;
  status_ = align(ext, hit, context, restricted, &start);
  if (status_ != 0) return nullptr;
  const int32_t cutoff =
      stage_.hit_params->context_cutoffs[profile_rows_ ? subject_context_ : context].cutoff_score;
  const int32_t score = gap_align_->score;
  needs_all_gaps_ = restricted && score < cutoff && score >= restricted_cutoff(cutoff);
  if (score < cutoff) return nullptr;

  if (stage_.out_of_frame() && stage_.program == kQuorlx) {
    query_frame = static_cast<int16_t>(gap_align_->query_start % kCodonLength + 1);
    if (context % kFrameCount >= kCodonLength) query_frame = static_cast<int16_t>(-query_frame);
  }
  Quorl_HSP* hsp;
  Quorl_HSPInit(gap_align_->query_start, gap_align_->query_stop, gap_align_->subject_start,
                gap_align_->subject_stop, start.query, start.subject, context, query_frame,
                subject.frame, score, nullptr, &hsp);
  QuorlIntervalTreeAddHSP(hsp, tree, query_info, QuorlIndexMethod::kQueryAndSubject);
  return hsp;
}

// Leaves the result in the workspace and in `start` where the alignment began.
int16_t HitExtender::align(const Extension& ext, const QuorlInitialHit& hit, int32_t context,
                           bool restricted, StartPoint* start) {
  const auto& ungapped = hit.ungapped;
  if (compares_nucleotides(stage_.program)) {
    gap_align_->gap_x_dropoff = stage_.ext_params->context_xdrops[context].preliminary;
    if (stage_.ext_params->options->prelim_method == kExtendGreedy) {
      const int16_t status = QUORL_GreedyGappedAlignment(
          ext.query.sequence, ext.subject.sequence, ext.query.length, ext.subject.length,
          gap_align_, ext.score_params, start->query, start->subject, true, false, nullptr);
      if (status == 0) *start = {gap_align_->greedy_query_seed, gap_align_->greedy_subject_seed};
      return status;
    }
    *start = inside_word(hit, *start);
    s_QuorlDynProgNtGappedAlignment(ext, *start);
  } else if (stage_.out_of_frame()) {
    s_QuorlProtGappedAlignmentOutOfFrame(ext, start);
  } else {
    if (ungapped) {
      const int32_t best = QuorlGetStartForGappedAlignment(
          ext.query.sequence, ext.subject.sequence, gap_align_->scores,
          ungapped->query_start - ext.query.offset, ungapped->length, ungapped->subject_start,
          ungapped->length);
      start->subject += best - start->query;
      start->query = best;
    }
    s_QuorlProtGappedAlignmentInFrame(ext, *start, restricted);
  }
  return 0;
}

// Notes which hits can't reach their cutoffs with gaps, and returns how many these are.
size_t find_hopeless_hits(const SubjectStage& stage, const std::vector<QuorlInitialHit>& hits,
                          const QUORL_GapAlignStruct& gap_align, std::vector<bool>* hopeless) {
  hopeless->assign(hits.size(), false);
  if (!compares_nucleotides(stage.program) ||
      stage.ext_params->options->prelim_method == kExtendGreedy) {
    return 0;
  }
  const int32_t gap_next = stage.score_params->gap_extend;
  const int32_t gap_first = stage.score_params->gap_open + gap_next;
  const GappedLimits find_limits(gap_align.score_block->matrix, gap_first, gap_next,
                                 std::max(stage.ext_params->gap_xdrop, gap_first));
  if (!find_limits.has_limits()) return 0;

  const PackedBases subject = {stage.subject->sequence, stage.subject->length};
  struct Doubtful {
    size_t hit;
    int32_t cutoff;
  };
  std::array<Doubtful, GappedLimits::kMost> doubtful;
  std::array<ExtensionStart, GappedLimits::kMost> starts;
  size_t count = 0, hopeless_count = 0;
  const auto test = [&] {
    const GappedLimits::Limits limits = find_limits(subject, std::span(starts).first(count));
    for (size_t i = 0; i < count; ++i) {
      if (limits[i] >= doubtful[i].cutoff) continue;
      (*hopeless)[doubtful[i].hit] = true;
      ++hopeless_count;
    }
    count = 0;
  };
  for (size_t i = 0; i < hits.size(); ++i) {
    // Long sequences do not fit into the cache.
    constexpr size_t kAhead = 4 * GappedLimits::kMost;
    if (i + kAhead < hits.size()) {
      const QuorlInitialHit& later = hits[i + kAhead];
      const uint8_t* const letters = stage.query->sequence + later.query_offset;
      __builtin_prefetch(letters - 24);
      __builtin_prefetch(letters + 40);
      __builtin_prefetch(subject.bytes + later.subject_offset / kBasesPerByte);
    }
    const QuorlInitialHit& hit = hits[i];
    const int32_t context = BSearchContextInfo(hit.query_offset, stage.query_info);
    const int32_t cutoff = stage.hit_params->context_cutoffs[context].cutoff_score;
    if (!hit.ungapped || hit.ungapped->score >= cutoff) continue;
    const LocalQuery query = local_query(*stage.query, *stage.query_info, context);
    const StartPoint word = {hit.query_offset - query.offset, hit.subject_offset};
    const StartPoint start = at_byte_end(query, *stage.subject, inside_word(hit, word));
    if (start.query < 0) continue;
    doubtful[count] = {i, cutoff};
    starts[count] = {query.sequence, query.length, start.query, start.subject};
    if (++count == starts.size()) test();
  }
  if (count > 0) test();
  return hopeless_count;
}

// Calls visit(hits, context) with the hits of each protein query, in their order.
template <class Visit>
void visit_queries(const std::vector<QuorlInitialHit>& hits, const QuorlQueryInfo& query_info,
                   const Visit& visit) {
  const auto context_of = [&query_info](const QuorlInitialHit& hit) {
    return BSearchContextInfo(hit.query_offset, &query_info);
  };
  if (query_info.last_context == 0) return visit(hits, 0);
  std::vector<QuorlInitialHit> by_query = hits;
  std::ranges::stable_sort(by_query, {}, context_of);
  for (auto begin = by_query.begin(), end = begin; begin != by_query.end(); begin = end) {
    const int32_t context = context_of(*begin);
    end = std::find_if(begin, by_query.end(),
                       [&](const auto& hit) { return context_of(hit) != context; });
    visit({begin, end}, context);
  }
}

// The HSPs of all hits in their order, or null. Each thread takes the hits of one query after
// another.
struct SharedExtension {
  std::vector<Owned<Quorl_HSP, Quorl_HSPFree>> hsps;
  std::atomic<int32_t> extension_count = 0;
  std::atomic<int16_t> status = 0;

  SharedExtension(const SubjectStage& stage, const std::vector<QuorlInitialHit>& hits,
                  const std::vector<bool>& hopeless, QUORL_GapAlignStruct* gap_align)
      : hsps(hits.size()) {
    const QuorlQueryInfo* query_info = stage.query_info;
    std::vector<std::vector<int32_t>> hits_of(query_info->query_count);
    for (size_t i = 0; i < hits.size(); ++i) {
      const int32_t context = BSearchContextInfo(hits[i].query_offset, query_info);
      hits_of[query_info->contexts[context].query_index].push_back(static_cast<int32_t>(i));
    }
    std::atomic<size_t> next = 0;
    const WorkspaceMaker new_workspace = workspaces_like(*gap_align);
    run_workers(std::min(gap_align->thread_count, query_info->query_count), [&](int32_t worker) {
      const OwnedWorkspace own = worker > 0 ? new_workspace() : nullptr;
      for (size_t query; (query = next++) < hits_of.size();) {
        if (hits_of[query].empty()) continue;
        HitExtender extender(stage, own ? own.get() : gap_align);
        for (const int32_t i : hits_of[query]) {
          hsps[i].reset(extender.extend(hits[i], false, hopeless[i]));
          if (extender.status() != 0) status = extender.status();
        }
        extension_count += extender.extension_count();
      }
    });
  }
};

}  // namespace

int16_t QUORL_GetGappedScore(const SearchStage& search, const QuorlSequenceBlk* subject,
                             QUORL_GapAlignStruct* gap_align, const QuorlInitHitList* init_hits,
                             Quorl_HSPList** hsp_list, QuorlGappedStats* gapped_stats) {
  const std::vector<QuorlInitialHit>& hits = init_hits->hits;
  if (hits.empty()) return 0;

  const SubjectStage stage{search, subject};
  const QuorlProgramNumber program = search.program;
  const QuorlHitSavingParameters* const hit_params = search.hit_params;
  const bool may_restrict =
      !compares_nucleotides(program) && hit_params->restricted_alignment && !stage.out_of_frame();
  const auto save = [&](Quorl_HSP* hsp) {
    if (!*hsp_list) *hsp_list = Quorl_HSPListNew(0);
    Quorl_HSPListSaveHSP(*hsp_list, hsp);
  };

  std::vector<bool>& hopeless = gap_align->hopeless;
  if (find_hopeless_hits(stage, hits, *gap_align, &hopeless) == hits.size()) {
    if (gapped_stats) gapped_stats->gapped_extensions += static_cast<int32_t>(hits.size());
    return 0;
  }
  if (gap_align->thread_count > 1 && hits.size() >= kSharedHits && !may_restrict &&
      !Quorl_ProgramIsQdomain(program)) {
    SharedExtension shared(stage, hits, hopeless, gap_align);
    if (gapped_stats) gapped_stats->gapped_extensions += shared.extension_count;
    for (auto& hsp : shared.hsps) {
      if (hsp) save(hsp.release());
    }
    return shared.status;
  }

  HitExtender extender(stage, gap_align);
  const auto extend = [&](std::span<const QuorlInitialHit> some, bool restricted) {
    const int32_t saved_before = *hsp_list ? (*hsp_list)->hsp_count : 0;
    for (size_t next = 0; next < some.size() && extender.status() == 0;) {
      Quorl_HSP* const hsp = extender.extend(some[next], restricted, hopeless[next]);
      ++next;
      if (hsp) save(hsp);
      if (!extender.needs_all_gaps()) continue;
      restricted = false;
      extender.forget_hsps();
      for (Quorl_HSPList* list = *hsp_list; list && list->hsp_count > saved_before;) {
        Quorl_HSPFree(list->hsps[--list->hsp_count]);
      }
      next = 0;
    }
  };
  if (may_restrict) {
    // Each query has a restricted pass of its own. No hit of a protein is hopeless.
    visit_queries(hits, *search.query_info,
                  [&](std::span<const QuorlInitialHit> own, int32_t context) {
                    const auto& best = own.front().ungapped;
                    const int32_t cutoff = hit_params->context_cutoffs[context].cutoff_score;
                    extend(own, best && best->score < restricted_cutoff(cutoff));
                  });
  } else {
    extend(hits, false);
  }
  if (gapped_stats) gapped_stats->gapped_extensions += extender.extension_count();
  return extender.status();
}

// ---- Alignment with traceback

namespace {

// Takes a gap off one end of the script; it only costs. Gives what is left, null when that was all.
GapEditScript* drop_end_gap(GapEditScript* script, bool at_start,
                            const QuorlScoringParameters& score_params, int32_t* score,
                            int32_t* query_letters, int32_t* subject_letters) {
  const int32_t end = at_start ? 0 : script->size - 1;
  const int32_t op = script->ops[end];
  *query_letters = *subject_letters = 0;
  if (op != OpIns && op != OpDel) return script;
  const int32_t count = script->counts[end];
  *score += score_params.gap_open + count * score_params.gap_extend;
  (op == OpIns ? *query_letters : *subject_letters) = count;
  if (at_start) {
    std::copy(script->ops + 1, script->ops + script->size, script->ops);
    std::copy(script->counts + 1, script->counts + script->size, script->counts);
  }
  if (--script->size == 0) return GapEditScriptDelete(script);
  return script;
}

}  // namespace

int16_t QUORL_GappedAlignmentWithTraceback(QuorlProgramNumber program, const uint8_t* query,
                                           const uint8_t* subject, QUORL_GapAlignStruct* gap_align,
                                           const QuorlScoringParameters* score_params, int32_t q,
                                           int32_t s, int32_t query_length, int32_t subject_length,
                                           bool* fence_hit) {
  if (!gap_align) return -1;
  GapPrelimEditBlock* const left_block = gap_align->rev_prelim;
  GapPrelimEditBlock* const right_block = gap_align->fwd_prelim;
  GapPrelimEditBlockReset(left_block);
  GapPrelimEditBlockReset(right_block);
  gap_align->edit_script = GapEditScriptDelete(gap_align->edit_script);

  const bool out_of_frame = score_params->options->out_of_frame;
  const bool query_translated = program == kQuorlx;
  int32_t q_covered;
  int32_t s_covered;
  int32_t left = 0;
  int32_t right = 0;
  if (out_of_frame) {
    left = s_OutOfFrameSemiGappedAlignWrap(query + q, subject + s, q, s, &q_covered, &s_covered,
                                           false, left_block, gap_align, score_params, q, true,
                                           query_translated);
    gap_align->query_start = q - q_covered;
    gap_align->subject_start = s - s_covered;
  } else {
    left = ALIGN_EX(query, subject, q + 1, s + 1, &q_covered, &s_covered, left_block, gap_align,
                    score_params, q, false, true, fence_hit);
    gap_align->query_start = q - q_covered + 1;
    gap_align->subject_start = s - s_covered + 1;
  }

  gap_align->query_stop = q - 1;
  gap_align->subject_stop = s - 1;
  if (!(fence_hit && *fence_hit) && q < query_length && s < subject_length) {
    if (out_of_frame) {
      // A column lies two positions behind the codon that it stands for: counted in bases, the
      // translated sequence is just long enough for its last codon.
      right = s_OutOfFrameSemiGappedAlignWrap(
          query + q - 1, subject + s - 1, query_length - q, subject_length - s, &q_covered,
          &s_covered, false, right_block, gap_align, score_params, q, false, query_translated);
    } else {
      right = ALIGN_EX(advance(query, q), subject + s, query_length - q - 1, subject_length - s - 1,
                       &q_covered, &s_covered, right_block, gap_align, score_params, q, false,
                       false, fence_hit);
    }
    gap_align->query_stop = q + q_covered + 1;
    gap_align->subject_stop = s + s_covered + 1;
  }

  if (out_of_frame) {
    const uint8_t *protein = query, *codons = subject;
    int32_t residue = gap_align->query_start, codon = gap_align->subject_start;
    int32_t nucleotides = gap_align->subject_stop - codon;
    if (query_translated) {
      nucleotides = gap_align->query_stop - residue;
      std::swap(protein, codons);
      std::swap(residue, codon);
    }
    // The stop leaves out the last nucleotide, which may be the only one that the last pair adds.
    const GapEditScript* const script = gap_align->edit_script =
        s_QuorlOOFTracebackToGapEditScript(left_block, right_block, nucleotides + 1);
    // Each half pays for the shift or gap that leads to the start point, even where the alignment
    // ends there or needs but one.
    gap_align->score = script ? frameshift_script_score(*script, protein, residue, codons, codon,
                                                        gap_align->scores, *score_params)
                              : 0;
    return 0;
  }
  if (GapEditScript* script = Quorl_PrelimEditBlockToGapEditScript(left_block, right_block)) {
    int32_t query_letters;
    int32_t subject_letters;
    script = drop_end_gap(script, true, *score_params, &left, &query_letters, &subject_letters);
    gap_align->query_start += query_letters;
    gap_align->subject_start += subject_letters;
    if (script) {
      script = drop_end_gap(script, false, *score_params, &right, &query_letters, &subject_letters);
      gap_align->query_stop -= query_letters;
      gap_align->subject_stop -= subject_letters;
    }
    gap_align->edit_script = script;
  }
  // A gap that both halves begin with is one in the script, but was opened twice.
  gap_align->score = left + right;
  return 0;
}

void align_within_area(QuorlProgramNumber program, const LimitedAlignment& wanted,
                       QUORL_GapAlignStruct* gap_align, const QuorlScoringParameters* score_params,
                       bool* fence_hit) {
  const AlignedArea& area = wanted.area;
  const uint8_t* const query = wanted.query + area.query_begin;
  const uint8_t* const subject = wanted.subject + area.subject_begin;
  const int32_t q = wanted.start.query - area.query_begin;
  const int32_t s = wanted.start.subject - area.subject_begin;
  const int32_t query_length = area.query_end - area.query_begin;
  const int32_t subject_length = area.subject_end - area.subject_begin;
  if (wanted.greedy) {
    QUORL_GreedyGappedAlignment(query, subject, query_length, subject_length, gap_align,
                                score_params, q, s, false, true, fence_hit);
  } else {
    const PairScores all = gap_align->scores;
    gap_align->scores = all.from(area.query_begin);
    QUORL_GappedAlignmentWithTraceback(program, query, subject, gap_align, score_params, q, s,
                                       query_length, subject_length, fence_hit);
    gap_align->scores = all;
  }
  gap_align->query_start += area.query_begin;
  gap_align->query_stop += area.query_begin;
  gap_align->subject_start += area.subject_begin;
  gap_align->subject_stop += area.subject_begin;
}

// ---- Ungapped HSPs and start points

int16_t QUORL_GetUngappedHSPList(const QuorlInitHitList* init_hits,
                                 const QuorlQueryInfo* query_info, const QuorlSequenceBlk* subject,
                                 Quorl_HSPList** hsp_list) {
  *hsp_list = Quorl_HSPListFree(*hsp_list);
  if (!init_hits) return 0;
  for (const QuorlInitialHit& hit : init_hits->hits) {
    if (!hit.ungapped) continue;
    if (!*hsp_list) *hsp_list = Quorl_HSPListNew(0);
    const int32_t context = BSearchContextInfo(hit.query_offset, query_info);
    const QuorlContextInfo& context_info = query_info->contexts[context];
    const int32_t query_start = hit.ungapped->query_start - context_info.query_offset;
    const int32_t subject_start = hit.ungapped->subject_start;
    const int32_t length = hit.ungapped->length;
    Quorl_HSP* hsp;
    Quorl_HSPInit(query_start, query_start + length, subject_start, subject_start + length,
                  hit.query_offset - context_info.query_offset, hit.subject_offset, context,
                  context_info.frame, subject->frame, hit.ungapped->score, nullptr, &hsp);
    Quorl_HSPListSaveHSP(*hsp_list, hsp);
  }
  Quorl_HSPListSortByScore(*hsp_list);
  return 0;
}

int32_t QuorlGetStartForGappedAlignment(const uint8_t* query, const uint8_t* subject,
                                        const PairScores& scores, int32_t query_start,
                                        int32_t query_length, int32_t subject_start,
                                        int32_t subject_length) {
  constexpr int32_t kWindow = 11;
  if (query_length <= kWindow) return query_start + query_length / 2;
  if (subject_length < kWindow) return query_start + subject_length / 2;

  const auto pair_score = [&](int32_t i) {
    return scores(query, query_start + i, subject[subject_start + i]);
  };
  int64_t sum = 0;  // gap codes score half of the lowest 32-bit number
  for (int32_t i = 0; i < kWindow; ++i) sum += pair_score(i);
  int64_t best_sum = sum;
  int32_t best_end = kWindow - 1;
  const int32_t length = std::min(query_length, subject_length);
  for (int32_t end = kWindow; end < length; ++end) {
    sum += pair_score(end) - pair_score(end - kWindow);
    if (sum > best_sum) {
      best_sum = sum;
      best_end = end;
    }
  }
  return best_sum > 0 ? query_start + best_end - kWindow / 2 : query_start;
}

namespace {

// Pairs of letters without gaps.
struct Diagonal {
  StartPoint first;
  int32_t length;
};

// The diagonal of the area that has the best pairs. None where that takes long, or where hardly any
// hit has room.
Diagonal best_diagonal(const AlignedArea& area, const uint8_t* query, const uint8_t* subject,
                       const PairScores& scores) {
  constexpr int32_t kShortest = 50;
  constexpr int64_t kMostPairs = 10'000'000;
  const int64_t width = area.query_end - area.query_begin;
  const int32_t height = area.subject_end - area.subject_begin;
  if (area.shorter_side() < kShortest || width * height > kMostPairs) return {};
  std::vector<int32_t> sums(static_cast<size_t>(height) + 1);  // of the pairs up to each letter
  const uint8_t* const letters = subject + area.subject_begin;
  int32_t best_sum = 0, shift = 0;
  const auto add_pairs = [&](int32_t q, const auto* row) {
    for (int32_t s = height - 1; s >= 0; --s) {
      const int32_t sum = std::max(0, sums[s] + row[letters[s]]);
      sums[s + 1] = sum;
      if (sum > best_sum) {
        best_sum = sum;
        shift = area.subject_begin + s - q;
      }
    }
  };
  for (int32_t q = area.query_begin; q < area.query_end; ++q) {
    if (scores.short_rows) {
      add_pairs(q, scores.short_rows[q]);
    } else {
      add_pairs(q, scores.rows[scores.by_position ? q : query[q]]);
    }
  }
  if (best_sum == 0) return {};
  const int32_t first = std::max(area.query_begin, area.subject_begin - shift);
  return {{first, first + shift}, std::min(area.query_end, area.subject_end - shift) - first};
}

}  // namespace

std::optional<StartPoint> start_of_rest(const AlignedArea& area, const AlignedArea& covered,
                                        const uint8_t* query, const uint8_t* subject,
                                        const PairScores& scores) {
  const AlignedArea rest = area.common_with(covered);
  const int32_t length = rest.shorter_side();
  if (length <= 0) return std::nullopt;
  Diagonal from;
  if (const StartPoint first = {covered.query_begin, covered.subject_begin}; area.contains(first)) {
    from = {first, length};
  } else if (area.contains({covered.query_end - 1, covered.subject_end - 1})) {
    from = {{covered.query_end - length, covered.subject_end - length}, length};
  } else {
    from = best_diagonal(rest, query, subject, scores);
    if (from.length == 0) return std::nullopt;
  }
  const int32_t q = QuorlGetStartForGappedAlignment(query, subject, scores, from.first.query,
                                                    from.length, from.first.subject, from.length);
  return StartPoint{q, q - from.first.query + from.first.subject};
}

namespace {

constexpr int32_t kLongSubject = 90000;
constexpr int32_t kMaxTotalGaps = 3000;  // how much longer than the query an alignment may be
// How far from an HSP its frame is translated at most, and a little more.
constexpr int32_t kTranslatedReach = 3000;
// The same for one that doesn't grow.
constexpr int32_t kFixedReach = 30;

}  // namespace

std::vector<SSeqRange> bases_to_align(QuorlProgramNumber program, const Quorl_HSPList& hsps,
                                      const QuorlQueryInfo& query_info, int32_t subject_length,
                                      int32_t growth) {
  const bool translated = Quorl_SubjectIsTranslated(program);
  if (subject_length < kLongSubject || !(translated || program == kQuorln)) return {};
  std::vector<SSeqRange> ranges;
  for (int32_t i = 0; i < hsps.hsp_count; ++i) {
    const auto& [frame, offset, end, seed] = hsps.hsps[i]->subject;
    const int32_t query_length = query_info.contexts[hsps.hsps[i]->context].query_length;
    const int32_t unit = translated ? 3 : 1;
    const int32_t reach = growth == 0  ? kFixedReach
                          : translated ? kTranslatedReach
                                       : std::min(query_length + kMaxTotalGaps + 1, growth);
    int32_t left = std::max(unit * offset - reach, 0);
    int32_t right = std::min(unit * end + reach, subject_length) - 1;
    if (frame < 0) {
      left = std::exchange(right, subject_length - 1 - left);
      left = subject_length - 1 - left;
    }
    ranges.push_back({left, right});
  }
  std::ranges::sort(ranges, {}, &SSeqRange::left);
  size_t joined = 0;
  for (const SSeqRange& range : ranges) {
    // With room for a letter that ends each stretch.
    if (joined > 0 && range.left <= ranges[joined - 1].right + 2) {
      ranges[joined - 1].right = std::max(ranges[joined - 1].right, range.right);
    } else {
      ranges[joined++] = range;
    }
  }
  ranges.resize(joined);
  return ranges;
}

void AdjustSubjectRange(int32_t* subject_offset, int32_t* subject_length, int32_t query_offset,
                        int32_t query_length, int32_t* start_shift) {
  *start_shift = 0;
  if (*subject_length < kLongSubject) return;
  const int32_t end =
      std::min(*subject_length, *subject_offset + query_length - query_offset + kMaxTotalGaps);
  const int32_t reach = query_offset + kMaxTotalGaps;
  if (*subject_offset > reach) {
    *start_shift = *subject_offset - reach;
    *subject_offset = reach;
  }
  *subject_length = end - *start_shift;
}

}  // namespace quorl

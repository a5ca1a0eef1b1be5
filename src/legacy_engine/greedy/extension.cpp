#include "legacy_engine/greedy/extension.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/longer_gaps.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/greedy/align.h"
#include "legacy_engine/greedy/lookup_table.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/query_set_up.h"
#include "legacy_engine/greedy/subject_bases.h"
#include "legacy_engine/stats/score_block.h"
#include "legacy_engine/words/word_finders.h"
#include "runtime/threads/workers.h"
#include "search_core/lookup/nucleotide_words.h"

namespace quorl {

namespace {

struct Extent {
  int32_t score;
  int32_t query_start, subject_start;
  int32_t query_length, subject_length;

  int32_t diagonal() const { return query_start - subject_start; }
  // Whether a match that ends here would only give the same alignment once more.
  bool covers(const QgreedyExactMatch& match) const {
    constexpr int32_t kSameAlignment = 6;  // diagonals apart
    return std::abs(match.q_off - match.s_off - diagonal()) < kSameAlignment &&
           match.q_off >= query_start && match.q_off <= query_start + query_length &&
           match.s_off >= subject_start && match.s_off <= subject_start + subject_length;
  }
  bool contains(const QUORL_HSP& hsp) const {
    return hsp.query.offset >= query_start && hsp.query.end <= query_start + query_length &&
           hsp.subject.offset >= subject_start && hsp.subject.end <= subject_start + subject_length;
  }
};

struct Alignment : Extent {
  std::vector<GapXEditScript> script;
  bool is_long = false;  // more differences than one search for a script goes through

  std::vector<LongPaths::Run> paired_runs() const {
    return quorl::paired_runs(query_start, subject_start, script);
  }
};

// The costs of each direction, which differ at most in their X-drop.
struct BothCosts {
  GreedyCosts left, right;
};

// Both directions from (q, s).
Alignment align_greedily(const GreedySequences& sequences, int32_t q, int32_t s,
                         const BothCosts& both, GreedyAlignMem* memory, bool with_script) {
  Alignment alignment;
  std::vector<GapXEditScript> right_script;
  const GreedyExtension left = QgreedyAffineGreedyAlign(sequences, q, s, true, both.left, memory,
                                                        with_script ? &alignment.script : nullptr);
  const GreedyExtension right = QgreedyAffineGreedyAlign(sequences, q, s, false, both.right, memory,
                                                         with_script ? &right_script : nullptr);
  for (const auto& [kind, count] : right_script) edit_script_more(&alignment.script, kind, count);

  alignment.query_start = q - left.query_extent;
  alignment.subject_start = s - left.subject_extent;
  alignment.query_length = left.query_extent + right.query_extent;
  alignment.subject_length = left.subject_extent + right.subject_extent;
  alignment.is_long = left.is_long || right.is_long;
  const int32_t result = left.result + right.result;
  const GreedyCosts& costs = both.left;
  if (costs.has_gap_costs()) {
    alignment.score = costs.match % 2 == 0 ? result : result / 2;
  } else {
    alignment.score = (alignment.query_length + alignment.subject_length) * costs.match / 2 -
                      (costs.match + costs.mismatch) * result;
  }
  return alignment;
}

std::unique_ptr<GapXEditBlock> QgreedyFillHspGapInfo(Alignment* alignment) {
  auto block = GapXEditBlockNew(alignment->query_start, alignment->subject_start);
  block->length1 = alignment->query_length;
  block->length2 = alignment->subject_length;
  block->frame1 = block->frame2 = 1;
  block->script = std::move(alignment->script);
  return block;
}

GreedyAlignMem* memory_of(QuorlSearchBlk* search) {
  if (!search->greedy_work) search->greedy_work.reset(GreedyAlignMemAlloc(), GreedyAlignMemFree);
  return search->greedy_work.get();
}

GreedyCosts costs_of(const QuorlSearchBlk& search, int32_t x_dropoff) {
  const QUORL_ScoreBlk& scores = *search.score_block;
  const QUORL_ParameterBlk& parameters = search.parameters;
  return {scores.match_reward, -scores.mismatch_penalty, parameters.gap_open, parameters.gap_extend,
          x_dropoff};
}

// The extensions of one subject.
class SubjectExtensions {
 public:
  explicit SubjectExtensions(QuorlSearchBlk* search)
      : search_(*search),
        parameters_(search->parameters),
        greedy_(*search->parameters.greedy_params),
        matches_(search->hit_list->exact_matches),
        costs_(costs_of(*search, parameters_.gap_x_dropoff)) {
    const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
    const QUORL_SequenceBlk& subject = search->subject;
    sequences_ = {query.sequence, query.length, subject.sequence, subject.length,
                  &greedy_.words->query()};
    // Short subjects are compared with their ambiguities.
    constexpr int32_t kShortSubject = 400;
    if (!search->database || subject.length > kShortSubject) return;
    if (const uint8_t* letters = letters_.read(*search, subject.offset, subject.length)) {
      sequences_.subject = letters;
      sequences_.packed_query = nullptr;
    }
  }

  void run() {
    // Those of one diagonal stay in the order in which they were found: the first is extended and
    // may cover the others, and that must not depend on what else is searched.
    std::ranges::stable_sort(matches_, {},
                             [](const auto& match) { return match.q_off - match.s_off; });
    extended_.resize(matches_.size());
    if (search_.subject_threads > 1 && !greedy_.dynamic_programming) extend_together();
    std::map<int32_t, std::vector<Extent>> found_in;  // by query
    LongPaths long_paths;
    for (size_t i = 0; i < matches_.size(); ++i) {
      const QgreedyExactMatch& match = matches_[i];
      std::vector<Extent>& found = found_in[greedy_query_at(search_, match.q_off - 1)];
      if (is_covered(match, found) || lead_through(long_paths, match) || !is_worth_gaps(match)) {
        continue;
      }
      ++search_.counters.second_pass_extensions;
      if (!extended_[i]) {
        extended_[i] = greedy_.dynamic_programming ? align_with_gaps(match)
                                                   : extend(match, memory_of(&search_));
      }
      if (extended_[i]->score < parameters_.cutoff_s2 || !is_near_enough(*extended_[i])) continue;
      ++search_.counters.second_pass_good_extensions;
      found.push_back(*extended_[i]);
      if (extended_[i]->is_long) {
        drop_parts(*extended_[i]);
        long_paths.add(extended_[i]->paired_runs());
      }
      save(match, &*extended_[i]);
      extended_[i].reset();
    }
    const bool has_larger_xdrop = parameters_.gap_x_dropoff_final > parameters_.gap_x_dropoff;
    if (has_larger_xdrop && !greedy_.neighbour_mode && !greedy_.dynamic_programming) {
      extend_further();
    }
  }

 private:
  static bool is_covered(const QgreedyExactMatch& match, const std::vector<Extent>& found) {
    constexpr int32_t kNear = 29;  // diagonals apart
    for (auto other = found.rbegin(); other != found.rend(); ++other) {
      if (std::abs(match.q_off - match.s_off - other->diagonal()) > kNear) return false;
      if (other->covers(match)) return true;
    }
    return false;
  }

  // A match ends before its place.
  static bool lead_through(const LongPaths& paths, const QgreedyExactMatch& match) {
    return paths.lead_through(match.q_off - 1, match.s_off - 1);
  }

  // Drops the HSPs that a long alignment leads through again. Their own ended on the way to its
  // begin or end, as letters that cost too much from one side may be worth it from the other.
  void drop_parts(const Alignment& whole) {
    LongPaths path;
    path.add(whole.paired_runs());
    QUORL_HitList& hits = *search_.hit_list;
    for (QUORL_HSP*& hsp : hits.hsp_array) {
      if (whole.contains(*hsp) &&
          path.lead_through(hsp->query.gapped_start - 1, hsp->subject.gapped_start - 1)) {
        hits.drop(hsp);
      }
    }
    HspArrayPurge(&hits.hsp_array);
  }

  // Matches of a template alone are many.
  bool is_worth_gaps(const QgreedyExactMatch& match) const {
    return greedy_.template_length == 0 || parameters_.window_size > 0 ||
           !QuorlNtWordUngappedExtend(&search_, match.q_off, match.s_off, parameters_.cutoff_s2);
  }

  bool is_near_enough(const Extent& extent) const {
    if (!greedy_.neighbour_mode || greedy_.dynamic_programming) return true;
    const int32_t length = std::min(extent.query_length, extent.subject_length);
    return length >= kShortestNeighbour && 1 - differences(extent) / length >= kNeighbourIdentity;
  }

  // What the alignment has lost, against letters that all match, in mismatches.
  double differences(const Extent& extent) const {
    const double lost =
        (extent.query_length + extent.subject_length) * costs_.match / 2.0 - extent.score;
    return lost / (costs_.match + costs_.mismatch);
  }

  // Extends the matches in parts, each as if there were no HSPs from the parts before it. So it may
  // do some too much, but what counts is decided afterwards. Only of long alignments all parts are
  // told: each takes long and would be found in most of them.
  void extend_together() {
    constexpr size_t kPart = 256;
    std::mutex mutex;
    LongPaths long_paths;
    const auto is_on_long_path = [&](const QgreedyExactMatch& match) {
      const std::lock_guard lock(mutex);
      return lead_through(long_paths, match);
    };
    share_work(search_.subject_threads, (matches_.size() + kPart - 1) / kPart, [&](size_t part) {
      const Owned<GreedyAlignMem, GreedyAlignMemFree> memory(GreedyAlignMemAlloc());
      std::vector<Extent> found;
      const size_t end = std::min((part + 1) * kPart, matches_.size());
      for (size_t i = part * kPart; i < end; ++i) {
        if (is_covered(matches_[i], found) || is_on_long_path(matches_[i]) ||
            !is_worth_gaps(matches_[i])) {
          continue;
        }
        extended_[i] = extend(matches_[i], memory.get());
        if (extended_[i]->score < parameters_.cutoff_s2) continue;
        found.push_back(*extended_[i]);
        if (!extended_[i]->is_long) continue;
        const std::lock_guard lock(mutex);
        long_paths.add(extended_[i]->paired_runs());
      }
    });
  }

  Alignment extend(const QgreedyExactMatch& match, GreedyAlignMem* memory) const {
    const auto align = [&](bool with_script) {
      return align_greedily(sequences_, match.q_off, match.s_off, {costs_, costs_}, memory,
                            with_script);
    };
    Alignment alignment = align(greedy_.makes_alignments());
    if (alignment.is_long && alignment.script.empty()) alignment = align(true);  // for its path
    return alignment;
  }

  // Extends the HSPs of each query once more, with the final X-drop.
  void extend_further() {
    QUORL_HitList& hits = *search_.hit_list;
    std::map<int32_t, std::vector<QUORL_HSP**>> by_query;
    for (QUORL_HSP*& hsp : hits.hsp_array) {
      // Weak ones could only run into better ones.
      if (hsp->score > parameters_.gap_x_dropoff) by_query[hsp->context].push_back(&hsp);
    }
    std::vector<std::vector<QUORL_HSP**>> queries;
    for (auto& [query, hsps] : by_query) queries.push_back(std::move(hsps));

    constexpr size_t kPart = 64;
    const size_t parts = (queries.size() + kPart - 1) / kPart;
    share_work(search_.subject_threads, parts, [&](size_t part) {
      const Owned<GreedyAlignMem, GreedyAlignMemFree> memory(GreedyAlignMemAlloc());
      const auto extend = [&](const QUORL_HSP& hsp) { return longer_hsp(hsp, memory.get()); };
      const size_t end = std::min((part + 1) * kPart, queries.size());
      for (size_t i = part * kPart; i < end; ++i) {
        queries[i] = follow_longer_gaps(std::move(queries[i]), extend);
      }
    });
    for (const auto& joined : queries) {
      for (QUORL_HSP** hsp : joined) hits.drop(*hsp);
    }
    HspArrayPurge(&hits.hsp_array);
    if (greedy_.makes_alignments()) return;
    for (QUORL_HSP* hsp : hits.hsp_array) hsp->gap_info.reset();
  }

  // See follow_longer_gaps(). A side that has come to the end of a sequence goes no further.
  std::optional<QUORL_HSP> longer_hsp(const QUORL_HSP& hsp, GreedyAlignMem* memory) const {
    const auto is_outside = [this](int32_t q) {
      return q < 0 || q >= sequences_.query_length || sequences_.query[q] == kNuclSentinel;
    };
    const bool has_start = hsp.subject.offset == 0 || is_outside(hsp.query.offset - 1);
    const bool has_end = hsp.subject.end == sequences_.subject_length || is_outside(hsp.query.end);
    if (has_start && has_end) return std::nullopt;
    // An HSP that a gap costs all its score is better off without what lies behind.
    GreedyCosts further = costs_;
    further.x_dropoff = std::min(parameters_.gap_x_dropoff_final, hsp.score - 1);
    const BothCosts costs = {has_start ? costs_ : further, has_end ? costs_ : further};
    Alignment alignment = align_greedily(sequences_, hsp.query.gapped_start,
                                         hsp.subject.gapped_start, costs, memory, true);
    if (!is_identical_enough(alignment)) return std::nullopt;

    QUORL_HSP longer;
    longer.context = hsp.context;
    longer.score = alignment.score;
    longer.query = hsp.query;
    longer.query.set_extent(alignment.query_start, alignment.query_start + alignment.query_length);
    longer.subject = hsp.subject;
    longer.subject.set_extent(alignment.subject_start,
                              alignment.subject_start + alignment.subject_length);
    longer.gap_info = QgreedyFillHspGapInfo(&alignment);
    return longer;
  }

  // Whether the user's limit will admit the alignment.
  bool is_identical_enough(const Alignment& alignment) const {
    int32_t columns = 0;
    for (const GapXEditScript& run : alignment.script) columns += run.count;
    return 100 * (1 - differences(alignment) / columns) >= greedy_.identity_cutoff;
  }

  // Within the strand of the match. The extension starts at the last base of a byte.
  Alignment align_with_gaps(const QgreedyExactMatch& match) {
    GapAlignBlk& align = *prepare_gap_align(&search_, parameters_.gap_x_dropoff);
    const auto next = std::ranges::upper_bound(search_.query_offsets, match.q_off - 1);
    const int32_t back = match.s_off % kBasesPerByte + 1;
    align.query = sequences_.query;
    align.query_begin = *(next - 1);
    align.query_length = *next - 1;
    align.subject = search_.subject.sequence;
    align.subject_length = search_.subject.length;
    align.decline_align = GapAlignBlk().decline_align;
    align.q_start = match.q_off - back;
    align.s_start = match.s_off - back;
    PerformNtGappedAlignment(&align);
    return {
        {align.score, align.query_start, align.subject_start,
         align.query_stop - align.query_start + 1, align.subject_stop - align.subject_start + 1},
        {}};
  }

  void save(const QgreedyExactMatch& match, Alignment* alignment) {
    // Dynamic programming starts from a pair of letters: behind the match there may be none.
    const int32_t back = greedy_.dynamic_programming;
    // The strand shows later.
    const int32_t context = search_.first_context + 2 * greedy_query_at(search_, match.q_off - 1);
    QuorlNtSaveCurrentHspGapped(
        &search_, alignment->score, alignment->query_start, alignment->subject_start,
        alignment->query_length, alignment->subject_length, match.q_off - back, match.s_off - back,
        static_cast<int16_t>(context),
        greedy_.makes_alignments() ? QgreedyFillHspGapInfo(alignment) : nullptr);
  }

  QuorlSearchBlk& search_;
  const QUORL_ParameterBlk& parameters_;
  const QgreedyParameterBlk& greedy_;
  std::vector<QgreedyExactMatch>& matches_;
  const GreedyCosts costs_;
  GreedySequences sequences_;
  SubjectBases letters_;
  std::vector<std::optional<Alignment>> extended_;  // by match
};

}  // namespace

void QgreedyGappedAlign(QuorlSearchBlk* search) { SubjectExtensions(search).run(); }

void PerformGreedyAlignmentWithTraceback(QuorlSearchBlk* search) {
  GapAlignBlk& align = *search->gap_align;
  const GreedySequences sequences{align.query, align.query_length, align.subject,
                                  align.subject_length};
  const GreedyCosts costs = costs_of(*search, align.x_dropoff);
  Alignment found = align_greedily(sequences, align.q_start, align.s_start, {costs, costs},
                                   memory_of(search), /*with_script=*/true);
  align.score = found.score;
  align.query_start = found.query_start;
  align.query_stop = found.query_start + found.query_length - 1;
  align.subject_start = found.subject_start;
  align.subject_stop = found.subject_start + found.subject_length - 1;
  align.edit_block = QgreedyFillHspGapInfo(&found);
  align.edit_block->length1 = align.query_length;
  align.edit_block->length2 = align.subject_length;
  align.edit_block->frame1 = align.query_frame;
  align.edit_block->frame2 = align.subject_frame;
}

std::vector<LongPaths::Run> paired_runs(int32_t query, int32_t subject,
                                        std::span<const GapXEditScript> script) {
  std::vector<LongPaths::Run> runs;
  for (const auto& [kind, count] : script) {
    if (kind == kPairs) runs.push_back({query, subject, count});
    if (kind != kSecondOnly) query += count;
    if (kind != kFirstOnly) subject += count;
  }
  return runs;
}

}  // namespace quorl

/*
 * Aligns the HSPs that the first stage left in the stream and gathers them as results sorted by
 * e-value. s_RPSComputeTraceback() empties the stream and lets trace_lists() pass the lists in
 * batches to the tracers of the threads. With the first list of a batch, a tracer reads the score
 * rows for the whole batch and, for kQdomain, finds the scaling factors; then it aligns list after
 * list. The parts are turned: the profile's sequence is aligned as the query, and the query as the
 * subject. Profiles without meaningful scores for a query are noted in a set that the threads
 * share.
 */
#include "search_core/run/profile_traceback.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/lookup/profile_file.h"
#include "search_core/run/trace_lists.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/profile_rescale.h"

namespace quorl {

namespace {

// Lets the workspace score by the rows of a profile, which stay the caller's, and by its score
// block again.
void RPSPsiMatrixAttach(QUORL_GapAlignStruct* gap_align, ScoreRows rows) {
  gap_align->scores = PairScores::of_positions(rows);
}

void RPSPsiMatrixDetach(QUORL_GapAlignStruct* gap_align) {
  gap_align->scores = gap_align->score_block;
}

// Profiles that the threads find to be without statistics.
class UnscorableProfiles {
 public:
  void add(int32_t profile) {
    const std::lock_guard hold(lock_);
    profiles_.insert(profile);
  }
  void move_to(Quorl_HSPResults* results) const {
    // No lock is needed here, as the call comes after trace_lists() has returned. The set gives
    // the profiles in ascending order and once each, even when several queries found the same one
    // unscorable.
    results->unscorable_count = static_cast<int32_t>(profiles_.size());
    results->unscorable_profiles = core_array<int32_t>(profiles_.size());
    std::ranges::copy(profiles_, results->unscorable_profiles);
  }

 private:
  std::mutex lock_;
  std::set<int32_t> profiles_;
};

struct Stage : SearchStage {
  const QuorlProfileDbInfo* profile_db;
  ProfileFileView profiles;
  UnscorableProfiles* unscorable;
};

// Aligns the HSPs of one profile after another. Each thread has one.
class ProfileTracer {
 public:
  ProfileTracer(const Stage& stage, const QuorlSeqSrc* seq_src, QUORL_GapAlignStruct* gap_align)
      : stage_(stage),
        seq_src_(seq_src),
        gap_align_(gap_align),
        statistics_(gap_align->score_block->alphabet_code, gap_align->score_block->context_count) {
    // They are the same for all contexts, also for those in which another query has none.
    const auto& blocks = gap_align->score_block->kbp_gap;
    const auto known =
        std::ranges::find_if(blocks, [](const Quorl_KarlinBlk& block) { return block.Lambda > 0; });
    if (known != blocks.end()) std::ranges::fill(statistics_.kbp_gap_std, *known);
    statistics_.kbp_gap = statistics_.kbp_gap_std;
    fetch_.encoding = Quorl_TracebackGetEncoding(stage.program);
    fetch_.traceback_fetch = true;
  }
  ~ProfileTracer() {
    QuorlSequenceBlkFree(fetch_.seq);
    QuorlSequenceBlkFree(query_);
    QuorlQueryInfoFree(query_info_);
    // The workspace outlives the tracer, while its scores may still point to rows in cells_ or
    // rescaled_, which go away with it.
    RPSPsiMatrixDetach(gap_align_);
  }
  ProfileTracer(const ProfileTracer&) = delete;
  ProfileTracer& operator=(const ProfileTracer&) = delete;

  // The list is freed when its profile can't be aligned with the query.
  int16_t trace(std::span<Quorl_HSPList*> lists, size_t i) {
    // A batch has to be traced from index 0 on, since the rows and factors for its other indexes
    // are filled in here.
    if (i == 0) {
      read_profiles(lists);
      find_factors(lists);
    }
    Quorl_HSPList*& list = lists[i];
    if (Quorl_GetOneQueryStructs(&query_info_, &query_, stage_.query_info, stage_.query,
                                 list->query_index) != 0) {
      return -1;
    }
    fetch_.oid = list->oid;
    QuorlSequenceBlkClean(fetch_.seq);
    // A list dropped here or below leaves null in its slot and is no failure; the -1 above leaves
    // the list where it is.
    if (!is_known(list->oid) || QuorlSeqSrcGetSequence(seq_src_, &fetch_) < 0) {
      list = Quorl_HSPListFree(list);
      return 0;
    }
    if (!align(list, rows_[i], factors_[i])) list = Quorl_HSPListFree(list);
    QuorlSeqSrcReleaseSequence(seq_src_, &fetch_);
    return 0;
  }

 private:
  bool is_known(int32_t profile) const { return profile < stage_.profiles.profile_count(); }
  // Needs a known profile. The entry after the last profile's start serves as its end. Starts of
  // 500 and 601 give 101 rows, of which pair_of() passes on 100.
  int32_t row_count(int32_t profile) const {
    const auto starts = stage_.profiles.starts.subspan(static_cast<size_t>(profile));
    return starts[1] - starts[0];
  }

  // Those of several queries with one profile follow each other.
  void read_profiles(std::span<Quorl_HSPList* const> lists) {
    const auto is_read = [&](size_t i) {
      return is_known(lists[i]->oid) && (i == 0 || lists[i]->oid != lists[i - 1]->oid);
    };
    // Room for all rows is reserved before the first ones are read. The entries of rows_ point
    // into it, so growing it halfway could leave the earlier ones pointing to freed memory.
    size_t size = 0;
    for (size_t i = 0; i < lists.size(); ++i) {
      if (is_read(i)) size += stage_.profiles.cells_of(row_count(lists[i]->oid));
    }
    cells_.reserve(size * sizeof(int32_t));
    auto* to = reinterpret_cast<int32_t*>(cells_.bytes());
    for (size_t i = 0; i < lists.size(); ++i) {
      // A list with the same profile as the one before it shares its rows. An unknown profile gets
      // them too, but trace() drops that list before they are used.
      rows_[i] = i > 0 ? rows_[i - 1] : ScoreRows();
      if (!is_read(i)) continue;
      const int32_t profile = lists[i]->oid, count = row_count(profile);
      rows_[i] = stage_.profiles.read_rows(stage_.profiles.starts[profile], count, to);
      to += stage_.profiles.cells_of(count);
    }
  }

  void find_factors(std::span<Quorl_HSPList* const> lists) {
    // For other programs the factors stay 0, and align() doesn't look at them.
    if (stage_.program != kQdomain) return;
    std::vector<ProfileAndQuery> pairs;
    // An unknown profile or query gives an empty pair instead of being left out, so that factor i
    // still belongs to list i.
    for (size_t i = 0; i < lists.size(); ++i) pairs.push_back(pair_of(*lists[i], rows_[i]));
    find_profile_factors(pairs, stage_.score_params->scale_factor, *gap_align_->score_block,
                         factors_.data());
  }

  // The parameters of the first context, which those of each profile take the place of.
  Quorl_KarlinBlk& own_block() { return statistics_.kbp_gap_std[0]; }

  ProfileAndQuery pair_of(const Quorl_HSPList& list, const ScoreRows& rows) const {
    if (!is_known(list.oid) || list.query_index >= stage_.query_info->query_count) return {};
    const QuorlContextInfo& query = stage_.query_info->contexts[list.query_index];
    return {rows,
            row_count(list.oid) - 1,  // without the row between profiles
            {stage_.query->sequence + query.query_offset, static_cast<size_t>(query.query_length)}};
  }

  // False when the profile's scores have no meaning for the query.
  bool align(Quorl_HSPList* list, const ScoreRows& rows, double factor) {
    if (stage_.program == kQdomain) {
      if (factor < 0) {
        stage_.unscorable->add(list->oid);
        return false;
      }
      // The previous matrix is handed in to be used again. The workspace may still point to the
      // old one until the new rows are attached below.
      rescaled_ = scale_profile(rows, fetch_.seq->length, factor, std::move(rescaled_));
      // logK has to follow K: a karlin_k of 0.05 gives a K of 0.06 and a logK of about -2.81.
      own_block().K = 1.2 * stage_.profile_db->karlin_k[static_cast<size_t>(list->oid)];
      own_block().logK = std::log(own_block().K);
    }
    RPSPsiMatrixAttach(gap_align_, stage_.program == kQdomain ? ScoreRows(rescaled_) : rows);
    // The profile takes the query's part.
    SearchStage turned = stage_;
    turned.query = fetch_.seq;
    turned.query_info = query_info_;
    Quorl_TracebackFromHSPList(turned, list, query_, gap_align_, &statistics_, nullptr);
    return true;
  }

  const Stage& stage_;
  const QuorlSeqSrc* seq_src_;
  QUORL_GapAlignStruct* gap_align_;
  QuorlScoreBlk statistics_;  // only the gapped ones
  QuorlSeqSrcGetSeqArg fetch_{};
  QuorlQueryInfo* query_info_ = nullptr;
  QuorlSequenceBlk* query_ = nullptr;
  // Of the profiles of the lists in work.
  WorkBuffer cells_;
  std::array<ScoreRows, kLambdasAtOnce> rows_;
  std::array<double, kLambdasAtOnce> factors_ = {};
  SQuorlScoreMatrix rescaled_;  // of the one that is aligned
};

std::vector<Quorl_HSPList*> read_stream(QuorlHSPStream* stream) {
  std::vector<Quorl_HSPList*> lists;
  for (Quorl_HSPList* list; QuorlHSPStreamRead(stream, &list) == kQuorlHSPStream_Success;) {
    if (list) lists.push_back(list);
  }
  return lists;
}

}  // namespace

int16_t s_RPSComputeTraceback(const CoreSearch& search, const SearchRecords& made,
                              Quorl_HSPResults* results) {
  UnscorableProfiles unscorable;
  Stage stage{made.stage(search), search.profile_db, {}, &unscorable};
  // Checked before the stream is read, so after this failure the lists are still in it.
  if (!search.profile_db || !read_profile_file(*search.profile_db, &stage.profiles)) return -1;
  std::vector<Quorl_HSPList*> lists = read_stream(search.hsp_stream);
  const int16_t status = trace_lists<ProfileTracer>(
      stage, {search.seq_src, made.gap_align, search.interrupt, search.progress},
      search.thread_count, kLambdasAtOnce, lists, results);
  // The results are completed even when the tracing failed; its status is returned at the end.
  unscorable.move_to(results);
  QuorlHSPStreamTBackClose(search.hsp_stream, results);
  Quorl_HSPResultsSortByEvalue(results);
  return status;
}

}  // namespace quorl

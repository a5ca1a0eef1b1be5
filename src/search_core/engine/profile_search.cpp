/*
 * Searches a profile database with a set of queries in parallel. The profiles are cut into
 * stretches, and each worker takes one stretch at a time, makes its profiles the contexts to
 * search and scans every query against them. HSP lists go straight to the common stream under a
 * lock, while counts gather in diagnostics of the thread's own that are merged when its searcher
 * ends. Queries with hits are flagged across threads and counted after the workers' run, since one
 * query can have hits in many stretches.
 */
#include "search_core/engine/profile_search.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/subject_search.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/profile_traceback.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/lookup/profile_words.h"

namespace quorl {
namespace {

// Hands out the stretches. Each thread gets such that follow each other, as the words of the next
// one are found fastest, and then what others have left.
class StretchShares {
 public:
  // Each share's counter starts at its first stretch. The threads that come here must be numbered
  // from 0 to `threads` - 1, as the number picks the share.
  StretchShares(size_t stretches, int32_t threads)
      : stretches_(stretches), next_(static_cast<size_t>(threads)) {
    for (size_t share = 0; share < next_.size(); ++share) next_[share] = begin(share);
  }
  size_t thread_count() const { return next_.size(); }

  // None when all are done or in work.
  std::optional<size_t> next(size_t thread) {
    // A thread's own share comes first (k = 0), then those of the following threads, wrapping
    // around. With 4 threads, thread 2 looks at shares 2, 3, 0, 1.
    for (size_t k = 0; k < next_.size(); ++k) {
      const size_t share = (thread + k) % next_.size();
      // The atomic increment gives each number to one thread only. In a used-up share the counter
      // runs past the end, and the comparison rejects the number.
      const size_t stretch = next_[share]++;
      if (stretch < begin(share + 1)) return stretch;
    }
    return std::nullopt;
  }

 private:
  // Multiplying before dividing spreads the remainder over the shares: 10 stretches for 4 threads
  // begin at 0, 2, 5 and 7, and share 4 would begin at 10, the end of the last.
  size_t begin(size_t share) const { return share * stretches_ / next_.size(); }

  const size_t stretches_;
  std::vector<std::atomic<size_t>> next_;  // by share
};

// What all threads share.
struct SharedSearch {
  const ProfileSearch& search;
  const RPSLookupTable& table;
  // The order of declaration matters from `table` to `shares`: the stretches are cut from the
  // table, and the shares are made from the number of stretches.
  std::vector<ProfileStretch> stretches;
  std::vector<std::atomic<bool>> has_hits;  // by query
  StretchShares shares;
  std::atomic<int16_t> status = 0;  // the last failure
  std::mutex lock;                  // of what all write to: the stream and the diagnostics

  // There are no more threads than stretches, at most 1024 and at least one: 8 threads asked for
  // with 3 stretches become 3. Without any stretch, one thread runs and finds nothing to take.
  explicit SharedSearch(const ProfileSearch& search)
      : search(search),
        table(*lookup_table<RPSLookupTable>(search.lookup_wrap)),
        stretches(cut_profiles(table.profiles.starts, search.word_params->options->window,
                               std::max(search.thread_count, 1))),
        has_hits(static_cast<size_t>(search.query_info->query_count)),
        shares(stretches.size(),
               std::clamp(search.thread_count, 1,
                          static_cast<int32_t>(std::clamp<size_t>(stretches.size(), 1, 1024)))) {}

  int32_t longest_stretch() const {
    int32_t longest = 0;
    for (const ProfileStretch& stretch : stretches) longest = std::max(longest, stretch.length());
    return longest;
  }
};

// Searches one stretch after another with all queries, so that what belongs to the stretch stays in
// the cache.
class StretchSearcher {
 public:
  StretchSearcher(SharedSearch* shared, QUORL_GapAlignStruct* gap_align)
      : shared_(*shared),
        search_(shared->search),
        gap_align_(gap_align),
        words_(shared->table),
        diagnostics_(Quorl_DiagnosticsInit()) {
    // Set up once for the longest stretch of all, because a searcher may be handed any of them.
    s_QuorlSetUpAuxStructures(search_.lookup_wrap, search_.word_params, search_.ext_params->options,
                              shared->longest_stretch(), &aux_);
  }
  ~StretchSearcher() {
    // The workspace outlives this searcher, but the rows attached to it come from `words_`, which
    // is destroyed after this body.
    RPSPsiMatrixDetach(gap_align_);
    diagnostics_->gapped_stats->subjects_with_hsps = 0;  // a query counts once
    if (!search_.diagnostics) return;
    const std::lock_guard hold(shared_.lock);
    Quorl_DiagnosticsUpdate(search_.diagnostics, diagnostics_.get());
  }
  StretchSearcher(const StretchSearcher&) = delete;
  StretchSearcher& operator=(const StretchSearcher&) = delete;

  // A failure with one query doesn't keep the others from being searched; the last failure is
  // returned.
  int16_t search(const ProfileStretch& stretch) {
    select(stretch);
    int16_t status = 0;
    for (int32_t i = 0; i < search_.query_info->query_count; ++i) {
      if (const int16_t failure = search_query(i)) status = failure;
    }
    return status;
  }

 private:
  // Its profiles become the contexts that are searched.
  void select(const ProfileStretch& stretch) {
    words_.select(stretch);
    RPSPsiMatrixAttach(gap_align_, words_.rows().all());
    profiles_.length = stretch.length();
    contexts_.reset(QuorlQueryInfoNew(kQdomain, stretch.profile_count));
    OffsetArrayToContextOffsets(contexts_.get(),
                                &words_.table().profiles.starts[stretch.first_profile], kQuorlp);
    for (QuorlContextInfo& context : std::span(contexts_->contexts, stretch.profile_count)) {
      // The starts are taken from the table of the whole database. All contexts of the stretch are
      // shifted by the same run-up, which leaves the distances between profiles as they are.
      context.query_offset -= stretch.run_up;
    }
    // Must be renewed for each stretch, since the reset above freed the contexts it pointed to
    // before.
    aux_.profile_contexts = contexts_.get();
  }

  int16_t search_query(int32_t index) {
    // Both records are lent out as plain pointers, null for the first query, and taken back after
    // the call, which may have changed the pointers.
    QuorlQueryInfo* info = info_.release();
    QuorlSequenceBlk* query = query_.release();
    Quorl_GetOneQueryStructs(&info, &query, search_.query_info, search_.query, index);
    info_.reset(info);
    query_.reset(query);
    Quorl_HSPList* found = nullptr;
    // Wraps the words of the current stretch, so `select` has to come before any query.
    const LookupTableWrap words = {eProfileDbTable, &words_, nullptr};
    int16_t status = s_QuorlSearchEngineCore(search_.program, &profiles_, info, query, &words,
                                             gap_align_, search_.score_params, search_.word_params,
                                             search_.ext_params, search_.hit_params,
                                             diagnostics_.get(), &aux_, &found, nullptr, nullptr);
    if (found) {
      shared_.has_hits[static_cast<size_t>(index)] = true;
      found->query_index = index;
      for (Quorl_HSP* hsp : std::span(found->hsps, found->hsp_count)) {
        // Contexts count from the start of the stretch, but the stream needs numbers that hold for
        // the whole database: context 2 of a stretch that begins with profile 40 becomes 42.
        hsp->context += words_.stretch().first_profile;
      }
      const std::lock_guard hold(shared_.lock);
      status = static_cast<int16_t>(QuorlHSPStreamWrite(search_.hsp_stream, &found));
    }
    Quorl_HSPListFree(found);
    return status;
  }

  SharedSearch& shared_;
  const ProfileSearch& search_;
  QUORL_GapAlignStruct* gap_align_;
  ProfileWords words_;
  QuorlSequenceBlk profiles_ = {};  // stands for the letters that they don't have
  QuorlCoreAuxStruct aux_;
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> contexts_;  // the profiles of the stretch
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> info_;
  Owned<QuorlSequenceBlk, QuorlSequenceBlkFree> query_;
  Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> diagnostics_;
};

// Only the first thread, the caller's, asks whether to go on.
void search_stretches(SharedSearch* shared, int32_t thread, QUORL_GapAlignStruct* gap_align) {
  const ProfileSearch& search = shared->search;
  StretchSearcher searcher(shared, gap_align);
  // Other failures are only noted, and the remaining stretches are still searched.
  while (shared->status != kStatusInterrupted) {
    const std::optional<size_t> next = shared->shares.next(static_cast<size_t>(thread));
    if (!next) return;
    if (const int16_t status = searcher.search(shared->stretches[*next])) shared->status = status;
    if (thread == 0 && search.interrupt && search.interrupt(search.progress)) {
      shared->status = kStatusInterrupted;
    }
  }
}

}  // namespace

int16_t search_profiles(const ProfileSearch& search) {
  SharedSearch shared(search);
  run_workers(static_cast<int32_t>(shared.shares.thread_count()), [&](int32_t thread) {
    if (thread == 0) return search_stretches(&shared, thread, search.gap_align);
    // The workspace is changed during a search, for one by attaching rows, so every further thread
    // gets its own and only the first uses the caller's.
    const OwnedWorkspace gap_align = new_workspace_like(*search.gap_align);
    search_stretches(&shared, thread, gap_align.get());
  });
  if (search.diagnostics && search.diagnostics->gapped_stats) {
    // Each searcher cleared its own count before merging, so a query with hits in five stretches
    // adds 1 here, not 5.
    search.diagnostics->gapped_stats->subjects_with_hsps +=
        static_cast<int32_t>(std::count(shared.has_hits.begin(), shared.has_hits.end(), true));
  }
  return shared.status;
}

}  // namespace quorl

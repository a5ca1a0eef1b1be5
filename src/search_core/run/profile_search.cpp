/*
 * Searches a profile database with the queries of one or more searches, on several threads. The
 * profiles are cut into stretches once; each worker then takes one stretch after another, makes
 * its profiles the contexts and runs the engine with each query in the part of the subject. Hits
 * go to the stream of their own search under a lock, with contexts renumbered for the whole
 * database. Counters gather per thread and are merged when its searcher is destroyed, except the
 * number of queries with hits, which comes from shared flags after the workers are done.
 */
#include "search_core/run/profile_search.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/lookup/profile_words.h"
#include "search_core/stats/parameters.h"

namespace quorl {
namespace {

// Hands out the stretches. Each thread gets such that follow each other, as the words of the next
// one are found fastest, and then what others have left.
class StretchShares {
 public:
  StretchShares(size_t stretches, int32_t threads)
      : stretches_(stretches), next_(static_cast<size_t>(threads)) {
    for (size_t share = 0; share < next_.size(); ++share) next_[share] = begin(share);
  }
  size_t thread_count() const { return next_.size(); }

  // None when all are done or in work.
  std::optional<size_t> next(size_t thread) {
    for (size_t k = 0; k < next_.size(); ++k) {
      const size_t share = (thread + k) % next_.size();
      // The atomic increment gives a number to one thread alone. The counter may run past the end
      // of its share, as a thread that finds the share used up has already raised it, so the
      // number counts only if it lies before the begin of the next share.
      const size_t stretch = next_[share]++;
      if (stretch < begin(share + 1)) return stretch;
    }
    return std::nullopt;
  }

 private:
  // Shares differ by at most one stretch: 10 stretches for 4 threads begin at 0, 2, 5 and 7, and
  // begin(4) is 10, the end of the last share.
  size_t begin(size_t share) const { return share * stretches_ / next_.size(); }

  const size_t stretches_;
  std::vector<std::atomic<size_t>> next_;  // by share
};

std::vector<const QuorlSequenceBlk*> queries_of(std::span<const ProfileSearch> searches) {
  std::vector<const QuorlSequenceBlk*> queries;
  for (const ProfileSearch& search : searches) queries.push_back(search.query);
  return queries;
}

// What all threads share.
struct SharedSearch {
  std::span<const ProfileSearch> searches;
  const RPSLookupTable& table;
  const std::vector<ProfileStretch> stretches;
  const ProfileWordHits word_hits;
  // A query may have hits in several stretches, found by different threads at the same time, so
  // there is an atomic flag to set instead of a number to add to.
  std::deque<std::vector<std::atomic<bool>>> has_hits;  // by search and query
  std::vector<WorkspaceMaker> new_workspaces;           // by search
  StretchShares shares;
  std::atomic<int16_t> status = 0;  // the last failure
  std::mutex lock;                  // of what all write to: the streams and the diagnostics

  // Members are made in the order of their declaration, and later ones need earlier ones: the
  // stretches need the table, the word hits both, and the shares the count of stretches. There are
  // never more threads than stretches, but at least one: 8 threads for 3 stretches become 3.
  SharedSearch(std::span<const ProfileSearch> searches, int32_t thread_count)
      : searches(searches),
        table(*lookup_table<RPSLookupTable>(searches.front().lookup_wrap)),
        stretches(cut_profiles(table.profiles.starts, searches.front().word_params->options->window,
                               std::max(thread_count, 1))),
        word_hits(table, queries_of(searches), stretches,
                  searches.front().word_params->options->window, std::max(thread_count, 1)),
        shares(stretches.size(),
               std::clamp(thread_count, 1,
                          static_cast<int32_t>(std::clamp<size_t>(stretches.size(), 1, 1024)))) {
    for (const ProfileSearch& search : searches) {
      has_hits.emplace_back(static_cast<size_t>(search.query_info->query_count));
      new_workspaces.push_back(workspaces_like(*search.gap_align));
    }
  }
};

// Searches one stretch after another with all queries, so that what belongs to the stretch stays in
// the cache.
class StretchSearcher {
 public:
  // The first thread has the workspaces of the searches, each other one its own.
  StretchSearcher(SharedSearch* shared, bool is_first)
      : shared_(*shared), words_(shared->table, shared->stretches, shared->word_hits) {
    for (size_t i = 0; i < shared->searches.size(); ++i) {
      const ProfileSearch& search = shared->searches[i];
      OwnedWorkspace own = is_first ? nullptr : shared->new_workspaces[i]();
      QUORL_GapAlignStruct* const gap_align = is_first ? search.gap_align : own.get();
      gap_align->profiles = &words_.rows();
      members_.push_back(
          {search, std::move(own), gap_align,
           Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree>(Quorl_DiagnosticsInit())});
    }
    const ProfileSearch& first = shared->searches.front();
    // Set up once, by the longest stretch, so that it fits whichever stretch is selected later.
    s_QuorlSetUpAuxStructures(first.lookup_wrap, first.word_params, first.ext_params->options,
                              longest_of(shared->stretches), &aux_);
  }
  ~StretchSearcher() {
    for (const Member& member : members_) {
      // The pointer leads into this object, and the first thread's workspaces belong to the caller
      // and live on, so it has to be taken out again.
      member.gap_align->profiles = nullptr;
      member.diagnostics->gapped_stats->subjects_with_hsps = 0;  // a query counts once
      if (!member.search.diagnostics) continue;
      const std::lock_guard hold(shared_.lock);
      Quorl_DiagnosticsUpdate(member.search.diagnostics, member.diagnostics.get());
    }
  }
  StretchSearcher(const StretchSearcher&) = delete;
  StretchSearcher& operator=(const StretchSearcher&) = delete;

  // A failure for one query doesn't keep the others from being searched; the last failure is
  // returned.
  int16_t search(size_t stretch) {
    select(stretch);
    int16_t status = 0;
    for (size_t i = 0; i < members_.size(); ++i) {
      for (int32_t query = 0; query < members_[i].search.query_info->query_count; ++query) {
        if (const int16_t failure = search_query(i, query)) status = failure;
      }
    }
    return status;
  }

 private:
  struct Member {
    const ProfileSearch& search;
    OwnedWorkspace own_workspace;
    QUORL_GapAlignStruct* gap_align;
    Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> diagnostics;
  };

  // Its profiles become the contexts that are searched.
  void select(size_t number) {
    words_.select(number);
    const ProfileStretch& stretch = words_.stretch();
    profiles_.length = stretch.length();
    contexts_.reset(QuorlQueryInfoNew(kQdomain, stretch.profile_count));
    OffsetArrayToContextOffsets(contexts_.get(),
                                &words_.table().profiles.starts[stretch.first_profile], kQuorlp);
    for (QuorlContextInfo& context : std::span(contexts_->contexts, stretch.profile_count)) {
      // The offsets come from the starts in the whole database, while the stretch counts from its
      // own beginning: with a run_up of 5000, an offset of 5300 becomes 300.
      context.query_offset -= stretch.run_up;
    }
    aux_.profile_contexts = contexts_.get();
  }

  int16_t search_query(size_t of, int32_t index) {
    const Member& member = members_[of];
    const ProfileSearch& search = member.search;
    // The structures of the last query are handed in to be used again. They go back to their
    // owners right after the call, which may have put others in their place.
    QuorlQueryInfo* info = info_.release();
    QuorlSequenceBlk* query = query_.release();
    Quorl_GetOneQueryStructs(&info, &query, search.query_info, search.query, index);
    info_.reset(info);
    query_.reset(query);
    Quorl_HSPList* found = nullptr;
    const LookupTableWrap words = {eProfileDbTable, &words_, nullptr};
    // A copy of the search's record, in which the thread's own workspace, counters and words
    // replace the shared ones. The interrupt is left out because search_stretches() asks for it
    // between stretches, on the caller's thread.
    SearchThread thread = search;
    thread.query = &profiles_;
    thread.query_info = info;
    thread.lookup_wrap = &words;
    thread.gap_align = member.gap_align;
    thread.diagnostics = member.diagnostics.get();
    thread.interrupt = nullptr;
    int16_t status = s_QuorlSearchEngineCore(thread, query, &aux_, &found);
    if (found) {
      shared_.has_hits[of][static_cast<size_t>(index)] = true;
      found->query_index = index;
      for (Quorl_HSP* hsp : std::span(found->hsps, found->hsp_count)) {
        // The engine numbers the profiles from the start of the stretch: context 3 in a stretch
        // whose first profile is 120 is profile 123 of the database.
        hsp->context += words_.stretch().first_profile;
      }
      const std::lock_guard hold(shared_.lock);
      status = static_cast<int16_t>(QuorlHSPStreamWrite(search.hsp_stream, &found));
    }
    Quorl_HSPListFree(found);
    return status;
  }

  SharedSearch& shared_;
  std::vector<Member> members_;  // one for each search
  ProfileWords words_;
  QuorlSequenceBlk profiles_ = {};  // stands for the letters that they don't have
  QuorlCoreAuxStruct aux_;
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> contexts_;  // the profiles of the stretch
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> info_;
  Owned<QuorlSequenceBlk, QuorlSequenceBlkFree> query_;
};

// Only the first thread, the caller's, asks whether to go on.
void search_stretches(SharedSearch* shared, int32_t thread) {
  const ProfileSearch& first = shared->searches.front();
  StretchSearcher searcher(shared, thread == 0);
  while (shared->status != kStatusInterrupted) {
    const std::optional<size_t> next = shared->shares.next(static_cast<size_t>(thread));
    if (!next) return;
    // A failure is noted and the remaining stretches are still searched. Only kStatusInterrupted
    // ends the loop early, and the other threads look for it before they take their next stretch.
    if (const int16_t status = searcher.search(*next)) shared->status = status;
    if (thread == 0 && first.wants_to_stop()) {
      shared->status = kStatusInterrupted;
    }
  }
}

}  // namespace

int16_t search_profiles(std::span<const ProfileSearch> searches, int32_t thread_count) {
  SharedSearch shared(searches, thread_count);
  run_workers(static_cast<int32_t>(shared.shares.thread_count()),
              [&](int32_t thread) { search_stretches(&shared, thread); });
  for (size_t i = 0; i < searches.size(); ++i) {
    const Quorl_Diagnostics* diagnostics = searches[i].diagnostics;
    if (!diagnostics || !diagnostics->gapped_stats) continue;
    const auto& has_hits = shared.has_hits[i];
    diagnostics->gapped_stats->subjects_with_hsps +=
        static_cast<int32_t>(std::count(has_hits.begin(), has_hits.end(), true));
  }
  return shared.status;
}

}  // namespace quorl

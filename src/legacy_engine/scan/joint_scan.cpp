/*
 * Runs several searches in one pass over their shared database. The scan builds one joint word
 * table, then each worker claims chunks of subject numbers, reads each subject through its own
 * window and hands it to its own finder. The finder calls back with the searches that have hits in
 * a subject, perhaps later than it was handed over, and only those run their full search on it.
 * Worker 0 uses the original searches and the others use duplicates, whose counters and posts are
 * merged back once all workers are done.
 */
#include "legacy_engine/scan/joint_scan.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <memory>
#include <optional>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_words.h"
#include "legacy_engine/scan/subject_search.h"
#include "legacy_engine/words/protein_table.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/workers.h"
#include "seqdb/residue_window.h"

namespace quorl {

namespace {

using Searches = JointSearches;
using Search = std::unique_ptr<QuorlSearchBlk>;

// The first subject of the search from `oid` on; there may be none that high.
int32_t next_subject(const QuorlSearchBlk& search, int32_t oid) {
  const int32_t end = search.parameters.final_db_seq;
  const OIDList* allowed = search.thread_info->allowed_oids.get();
  oid = std::max(oid, search.parameters.first_db_seq);
  if (allowed) oid = allowed->next(oid);
  // INT32_MAX stands for "none left": it loses every minimum and ends loops that run while the
  // number is below a limit. An end of 0 or less sets no upper bound.
  return oid < 0 || (end > 0 && oid >= end) ? INT32_MAX : oid;
}
// The first one of any search.
int32_t next_subject(Searches searches, int32_t oid) {
  int32_t nearest = INT32_MAX;
  for (const QuorlSearchBlk* search : searches) {
    nearest = std::min(nearest, next_subject(*search, oid));
  }
  return nearest;
}

// All that matter to the function above: as a rule the searches have the same subjects.
std::vector<QuorlSearchBlk*> with_different_subjects(Searches searches) {
  const auto have_same = [](const QuorlSearchBlk* a, const QuorlSearchBlk* b) {
    return a->thread_info->allowed_oids == b->thread_info->allowed_oids &&
           a->parameters.first_db_seq == b->parameters.first_db_seq &&
           a->parameters.final_db_seq == b->parameters.final_db_seq;
  };
  std::vector<QuorlSearchBlk*> different;
  // Drops only neighbours that are alike. A repeat further on stays, which costs a little time but
  // can't change the minimum.
  std::ranges::unique_copy(searches, std::back_inserter(different), have_same);
  return different;
}

bool search_subject(QuorlSearchBlk* search, int32_t oid, int32_t length, const uint8_t* subject) {
  // The joint lookup covers the subjects of all searches, so a hit may lie in one that this search
  // excludes. Skipping it counts as success, since false would end the scan.
  if (next_subject(*search, oid) != oid) return true;
  HeldPosts posts;
  search->subject_oid = oid;
  QUORLPerformSearch(search, length, subject);
  const bool readable = finish_subject(search);
  std::ranges::move(posts.take(), std::back_inserter(search->posts));
  return readable;
}

// Takes one subject, which the window may still have, through some searches of a thread. False when
// it can't be read.
bool search_subject(Searches searches, int32_t oid, std::span<const int32_t> found,
                    ResidueWindow* window) {
  if (found.empty()) return true;
  const QuorlSearchBlk& first = *searches.front();
  const uint8_t* subject = nullptr;
  const int32_t length = window->get(first.database.get(), oid, oid + 1, &subject);
  // Without a subject the work below has zero items, so nothing runs and the result is false. It
  // is atomic because several threads may clear it.
  std::atomic<bool> readable = subject != nullptr;
  // Each item is a different search, so no two threads change the same one, provided that `found`
  // names none twice.
  share_work(threads_for_subject(first, oid), readable ? found.size() : 0, [&](size_t i) {
    if (!search_subject(searches[found[i]], oid, length, subject)) readable = false;
  });
  return readable;
}

// The searches of another thread.
struct Copies {
  // The pointers in `searches` go to the heap objects, so they stay valid when this vector grows.
  std::vector<Search> owned;
  std::vector<QuorlSearchBlk*> searches;

  explicit Copies(Searches originals) {
    for (const QuorlSearchBlk* search : originals) {
      owned.push_back(QuorlSearchBlkDuplicate(*search));
      searches.push_back(owned.back().get());
    }
  }
  void give_back(Searches originals) const {
    for (size_t i = 0; i < searches.size(); ++i) {
      originals[i]->counters.add(searches[i]->counters);
      std::ranges::move(searches[i]->posts, std::back_inserter(originals[i]->posts));
    }
  }
};

}  // namespace

bool can_scan_together(const QUORL_OptionsBlk& options) {
  if (options.two_passes || options.greedy) return false;
  if (QuorlGetProgramNumber(options.program) == kLegacyQuorln) {
    constexpr int32_t kShortestWord = 11;  // the hits of shorter ones are too many to keep
    return options.word_length >= kShortestWord;
  }
  return options.two_hit_only && options.two_hit_window > 0 && options.word_threshold > 0 &&
         options.word_length <= ProteinTable::kLongestWord;
}

bool scan_together(Searches searches, SubjectMemory* memory) {
  if (searches.empty()) return true;
  for (QuorlSearchBlk* search : searches) start_scan(search);
  const QuorlSearchBlk& first = *searches.front();
  const int32_t count = readdb_get_num_entries_total(first.database.get());
  const std::vector<QuorlSearchBlk*> different = with_different_subjects(searches);
  const int32_t begin = next_subject(different, 0);
  // Also covers INT32_MAX, when no search has any subject. Past this point `count - begin` is at
  // least 1, which the clamp below needs as its upper bound.
  if (begin >= count) return true;
  const std::unique_ptr<const JointWordTable> words = first.program == kLegacyQuorln
                                                          ? join_nucleotide_words(searches, memory)
                                                          : join_protein_words(searches, memory);

  constexpr int32_t kChunksPerThread = 100;
  const int32_t threads = std::clamp<int32_t>(first.parameters.number_of_threads, 1, count - begin);
  // With 1,000,000 subjects and 8 threads a chunk has 1,250; with 500 subjects the division gives
  // 0, so it is raised to 1. Small chunks even out the load between threads.
  const int32_t chunk = std::max((count - begin) / kChunksPerThread / threads, 1);
  std::atomic<int32_t> next = begin;
  std::atomic<int32_t> unreadable = -1;
  const auto scan = [&](Searches own) {
    const std::unique_ptr<JointFinder> finder = words->new_finder(own);
    ResidueWindow window;
    const JointFinder::GoOn go_on = [&](int32_t oid, std::span<const int32_t> found) {
      const bool readable = search_subject(own, oid, found, &window);
      if (!readable) unreadable = oid;
      return readable;
    };
    const auto find = [&](int32_t oid, int32_t stop) {
      const QuorlSearchBlk& any = *own.front();
      const uint8_t* subject = nullptr;
      const int32_t length = window.get(any.database.get(), oid, stop, &subject);
      if (!subject) unreadable = oid;
      return subject && finder->find(oid, subject, length, threads_for_subject(any, oid), go_on);
    };
    // A failure elsewhere is noticed only between chunks, so the other threads finish the one in
    // hand.
    for (int32_t start = next.fetch_add(chunk); start < count && unreadable < 0;
         start = next.fetch_add(chunk)) {
      show_progress(searches.front(), start);
      const int32_t stop = std::min(start + chunk, count);
      for (int32_t oid = next_subject(different, start); oid < stop;
           oid = next_subject(different, oid + 1)) {
        // Leaves without finish(): subjects that still wait are dropped, but the scan has failed
        // anyway.
        if (!find(oid, stop)) return;
      }
    }
    // Subjects that the finder holds back get their searches only here, and this must come before
    // the counters and posts are given back.
    finder->finish(go_on);
  };
  // Of many searches, to make and free the copies takes so long that it is shared, too.
  constexpr size_t kManySearches = 8;
  const int32_t makers = searches.size() < kManySearches ? 1 : threads;
  // One fewer than the threads, as worker 0 has the originals. They are optional so that each can
  // be built in place, and later freed, by whichever thread takes it.
  std::vector<std::optional<Copies>> copies(threads - 1);
  share_work(makers, copies.size(), [&](size_t i) { copies[i].emplace(searches); });
  run_workers(threads, [&](int32_t worker) {
    scan(worker == 0 ? searches : Searches(copies[worker - 1]->searches));
  });
  // One after another, as all copies add to the same originals.
  for (const auto& own : copies) own->give_back(searches);
  share_work(makers, copies.size(), [&](size_t i) { copies[i].reset(); });
  if (unreadable < 0) return true;
  for (QuorlSearchBlk* search : searches) {
    stop_scan(search->thread_info.get(), unreadable);
    end_scan(search);
  }
  return false;
}

}  // namespace quorl

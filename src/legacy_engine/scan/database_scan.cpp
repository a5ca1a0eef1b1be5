/*
 * Runs a search over the subjects of a database with several threads. start_scan fixes the range
 * and the chunk sizes in the shared QuorlThrInfo; each worker then takes chunks under `db_lock`,
 * searches subject after subject and passes each to finish_subject, which judges and saves it. A
 * failure sets a flag under the same lock, so that no thread gets another chunk, and end_scan
 * turns it into a message once the workers are done. Progress goes through `callback_lock`, which
 * the ticks share with the threads that break a long silence.
 */
#include "legacy_engine/scan/database_scan.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/greedy/hit_saving.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/rescore.h"
#include "legacy_engine/scan/ambiguities.h"
#include "legacy_engine/scan/result_lists.h"
#include "legacy_engine/scan/subject_search.h"
#include "runtime/errors/held_posts.h"
#include "runtime/threads/threads.h"
#include "runtime/threads/workers.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr int32_t kTicks = 50;             // calls of the progress callback for a database
constexpr int32_t kChunksPerThread = 100;  // into which it is divided
constexpr int64_t kPatience = 60;          // seconds without progress
constexpr int32_t kLongSubject = 10000;    // letters

int64_t seconds_now() {
  return std::chrono::duration_cast<std::chrono::seconds>(
             std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

// Shows progress up to a subject. The calls depend on the database alone: they come as if one
// thread took a chunk after the other.
void QuorlTickProc(QuorlThrInfo* info, int32_t position) {
  if (!info->tick_callback) return;
  std::lock_guard lock(info->callback_lock);
  // With 1000 subjects from 0 on, the increment is 20 and the step 10: 0, 10 and 20 are passed
  // over, 30 is shown and moves last_tick to 20, 40 is passed over, 50 is shown. A thread that
  // comes late with a lower position shows nothing.
  for (; info->next_tick_chunk <= position; info->next_tick_chunk += info->tick_chunk) {
    if (info->next_tick_chunk <= info->last_tick + info->tick_increment) continue;
    info->last_tick += info->tick_increment;
    info->tick_callback(info->next_tick_chunk, info->positive_count);
    info->last_tick_time = seconds_now();
  }
}

// Divides the subjects from `first` to `final`, this one excluded. Lists may allow only
// `allowed_count` of the database's `total`: that makes chunks smaller, but not progress slower.
void ConfigureDbChunkSize(QuorlThrInfo* info, int32_t total, int32_t allowed_count, int32_t threads,
                          int32_t first, int32_t final) {
  info->tick_increment = total / kTicks;
  info->tick_chunk = std::max(total / kChunksPerThread, 1);
  // 50000 allowed subjects and 4 threads give 50000 / 100 / 4 = 125 at a time. The least is 1,
  // since a chunk of 0 would look like the end of the scan.
  info->chunk_size = std::max(allowed_count / kChunksPerThread / threads, 1);
  info->next_seq = info->last_tick = info->next_tick_chunk = first;
  info->final_seq = final;
  info->last_tick_time = seconds_now();
}

struct OidRange {
  int32_t start, stop;
  bool empty() const { return start >= stop; }
};

// The next subjects for a thread; none when the scan has ended.
OidRange QuorlGetDbChunk(QuorlThrInfo* info) {
  OidRange chunk;
  {
    std::lock_guard lock(info->db_lock);
    if (info->failed) return {0, 0};
    chunk.start = info->next_seq;
    if (info->allowed_oids) {
      const int32_t allowed = info->allowed_oids->next(chunk.start);
      // A negative answer means that no allowed subject is left; final_seq then makes the chunk
      // empty, which ends the thread's loop.
      chunk.start = allowed < 0 ? info->final_seq : std::min(allowed, info->final_seq);
    }
    chunk.stop = std::min(info->final_seq, chunk.start + info->chunk_size);
    info->next_seq = chunk.stop;
  }
  // Outside `db_lock`, so that a slow callback doesn't keep others from taking chunks. The empty
  // chunk at the end starts at final_seq and so shows the remaining progress.
  QuorlTickProc(info, chunk.start);
  return chunk;
}

// Gives the subject's HSPs their e-values and drops those that chance explains. False when it can't
// be read.
bool judge_subject(QuorlSearchBlk* search) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  // Gapped searches other than kLegacyQuorln get no rounding and no second look at the subject, so
  // they can't fail here.
  if (parameters.gapped && search->program != kLegacyQuorln) {
    if (parameters.sum_statistics) QuorlLinkHsps(search);
    QuorlReapHitlistByEvalue(search);
    return true;
  }
  s_RoundDownOddScores(search);
  if (parameters.greedy_params) return QgreedyReevaluateWithAmbiguities(search);
  if (parameters.sum_statistics) {
    QuorlLinkHsps(search);
  } else {
    QuorlGetNonSumStatsEvalue(search);
  }
  QuorlReapHitlistByEvalue(search);
  // With a callback the reevaluation is left out, and the answer is true without another look at
  // the subject.
  return search->results_callback ||
         QuorlReevaluateWithAmbiguities(search, search->subject_oid) == 0;
}

// One thread's part of the scan.
void do_quorl_search(QuorlSearchBlk* search) {
  QuorlThrInfo* info = search->thread_info.get();
  const OIDList* allowed = info->allowed_oids.get();
  for (OidRange chunk = QuorlGetDbChunk(info); !chunk.empty(); chunk = QuorlGetDbChunk(info)) {
    for (int32_t oid = chunk.start; oid < chunk.stop; ++oid) {
      // Moves on to the next allowed subject, maybe oid itself. In a chunk from 10 to 20 with 12
      // and 25 allowed, 10 becomes 12, then 13 becomes 25 and the chunk ends; 25 comes with a
      // later chunk.
      if (allowed && (oid = allowed->next(oid), oid < 0 || oid >= chunk.stop)) break;
      search->subject_threads = threads_for_subject(*search, oid);
      // finish_subject works on the HSPs that the search left in the block, so it runs only after
      // success. A failure gives up the rest of this chunk; other threads still finish theirs.
      if (!QUORLPerformSearchWithReadDb(search, oid) || !finish_subject(search)) {
        return stop_scan(info, oid);
      }
    }
  }
}

}  // namespace

void save_subject(QuorlSearchBlk* search) {
  const QgreedyParameterBlk* greedy = search->parameters.greedy_params.get();
  // Others are aligned once more.
  const bool is_final =
      greedy ? greedy->makes_alignments() || search->results_callback : !search->parameters.gapped;
  // The callback counts in the greedy case only: a gapped search without greedy parameters isn't
  // reaped here even when it has one.
  if (is_final) reap_unreported(search);
  if (search->results_callback) {
    search->results_callback(search);
  } else if (greedy) {
    QgreedySaveCurrentHitlist(search);
  } else {
    QuorlSaveCurrentHitlist(search);
  }
}

int32_t start_scan(QuorlSearchBlk* search) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  const int32_t total = readdb_get_num_entries_total(search->database.get());
  const bool limited = parameters.final_db_seq >= 1 && parameters.final_db_seq <= total;
  const int32_t final = limited ? parameters.final_db_seq : total;
  const int32_t first = std::clamp(parameters.first_db_seq, 0, final);
  // No more threads than subjects, but one even for an empty range: with 8 threads asked for, a
  // range from 200 to 203, this one excluded, gets 3.
  const int32_t threads =
      std::max(std::min<int32_t>(final - first, parameters.number_of_threads), 1);
  ConfigureDbChunkSize(search->thread_info.get(), total, search->db_seq_count, threads, first,
                       final);
  return threads;
}

void show_progress(QuorlThrInfo* info, int32_t oid) {
  QuorlTickProc(info, std::min(oid, info->final_seq));
}
void show_progress(QuorlSearchBlk* search, int32_t oid) {
  show_progress(search->thread_info.get(), oid);
}

int32_t threads_for_subject(const QuorlSearchBlk& search, int32_t oid) {
  const int32_t threads = search.parameters.number_of_threads;
  const bool is_long =
      readdb_get_sequence_length_approx(search.database.get(), oid) >= kLongSubject;
  return threads > 1 && is_long && workers_idle() ? threads : 1;
}

bool finish_subject(QuorlSearchBlk* search) {
  if (!judge_subject(search)) return false;
  save_subject(search);
  return true;
}

void stop_scan(QuorlThrInfo* info, int32_t oid) {
  const std::lock_guard lock(info->db_lock);
  // Only the first failure is named; later ones, from threads still at work, leave its message
  // alone.
  if (!info->failed) {
    info->failure = "Sequence " + std::to_string(oid) + " of the database could not be searched";
  }
  info->failed = true;
}

// Reads the failure without `db_lock`, so the workers must have ended before.
void end_scan(QuorlSearchBlk* search) {
  if (!search->thread_info->failed) return;
  QuorlConstructErrorMessage("Quorl", search->thread_info->failure, kQuorlError,
                             &search->error_list);
  search->query_invalid = true;
}

void do_the_quorl_run(QuorlSearchBlk* search) {
  if (!search) return;
  const int32_t threads = start_scan(search);
  const auto others = blocks_of_helpers(*search, threads - 1);
  // Worker 0 has the caller's block and worker n the helper's block n - 1, so no two workers share
  // one.
  run_workers(static_cast<int32_t>(others.size()) + 1, [&](int32_t worker) {
    if (worker == 0) return do_quorl_search(search);
    HeldPosts posts;  // which only the caller can give the query's name
    QuorlSearchBlk* const other = others[worker - 1].get();
    do_quorl_search(other);
    other->posts = posts.take();
  });
  for (const auto& other : others) {
    search->counters.add(other->counters);
    post_under_own_name(std::move(other->posts));
  }
  end_scan(search);
}

namespace {

// Calls tell() whenever there has been no progress for a minute, until it is to stop.
template <class Tell>
void break_silence(const std::stop_token& stop, QuorlThrInfo* info, const Tell& tell) {
  std::mutex mutex;
  std::condition_variable_any stopped;
  std::unique_lock waiting(mutex);
  while (!stop.stop_requested()) {
    const int64_t quiet = seconds_now() - info->last_tick_time;
    // The condition is always false, so only time or a stop ends the wait. After 20 quiet seconds
    // it lasts 40; if progress came 10 seconds before its end, nothing is told and the next one
    // lasts 50. The least is 1 second, or the loop could spin.
    stopped.wait_for(waiting, stop, std::chrono::seconds(std::max<int64_t>(kPatience - quiet, 1)),
                     [] { return false; });
    if (stop.stop_requested() || seconds_now() - info->last_tick_time < kPatience) continue;
    // The ticks take this lock, too, so tell() can't overlap with their callback.
    std::lock_guard lock(info->callback_lock);
    tell();
    info->last_tick_time = seconds_now();
  }
}

void index_proc(const std::stop_token& stop, const std::shared_ptr<QuorlThrInfo>& info) {
  break_silence(stop, info.get(), [&] { info->index_callback(0, 0); });
}
void star_proc(const std::stop_token& stop, const std::shared_ptr<QuorlThrInfo>& info) {
  break_silence(stop, info.get(),
                [&] { info->awake_callback(info->next_tick_chunk, info->positive_count); });
}

template <class Proc>
std::jthread start_thread(const Proc& proc, const QuorlTickCallback& callback,
                          const std::shared_ptr<QuorlThrInfo>& info) {
  if (!callback || !QelThreadsAvailable()) return {};
  // Silence counts from here; an old time could make the first call come at once.
  info->last_tick_time = seconds_now();
  try {
    // The thread keeps a shared pointer of its own, so the information lasts as long as it does.
    // The jthread passes its stop token first; its destructor asks for the stop and waits for the
    // end.
    return std::jthread(proc, info);
  } catch (const std::system_error&) {
    return {};  // the search does without signs of life
  }
}

}  // namespace

std::jthread start_index_thread(const QuorlSearchBlk& search) {
  return start_thread(index_proc, search.thread_info->index_callback, search.thread_info);
}

std::jthread QuorlStartAwakeThread(const QuorlSearchBlk& search) {
  constexpr double kLongSearch = 2e12;  // search space
  if (search.search_space <= kLongSearch) return {};
  return start_thread(star_proc, search.thread_info->awake_callback, search.thread_info);
}

}  // namespace quorl

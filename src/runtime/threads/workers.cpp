#include "runtime/threads/workers.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <list>
#include <mutex>
#include <utility>

#include "runtime/threads/threads.h"

namespace quorl {

namespace {

struct Job {
  const std::function<void(int32_t)>& work;
  int32_t next, count;  // parts that nobody has taken yet
  uint64_t rank;        // the lowest comes first
  Job* parent;          // a part of which makes this call
  int32_t running = 0;
  bool caller_waits = false;
  std::exception_ptr failure = nullptr;  // the first

  bool is_open() const { return next < count; }
  bool is_within(const Job* other) const {
    const Job* job = this;
    while (job && job != other) job = job->parent;
    return job;
  }
};

// What a thread is doing.
struct Occupation {
  bool has_place = false;
  uint64_t rank = 0;
  Job* job = nullptr;
};
thread_local Occupation current;

class Team {
 public:
  void run(int32_t count, const std::function<void(int32_t)>& work) {
    std::unique_lock hold(lock_);
    Job job{work, 0, count, current.rank, current.job};
    const bool is_guest = !std::exchange(current.has_place, true);
    busy_ += is_guest;
    places_ = std::max(places_, count);
    start(count, hold);
    jobs_.insert(std::ranges::upper_bound(jobs_, job.rank, {}, &Job::rank), &job);
    wake_callers_of(job);
    wake_threads(count - 1);
    while (job.is_open()) do_part(job, hold);
    while (job.running > 0) help_or_wait(job, hold);
    jobs_.remove(&job);
    current.has_place = !is_guest;
    if (is_guest) free_place();
    if (job.failure) std::rethrow_exception(job.failure);
  }

  void start(int32_t count) {
    std::unique_lock hold(lock_);
    start(count, hold);
  }

  void enter(int32_t places) {
    std::unique_lock hold(lock_);
    places_ = std::max(places_, places);
    const uint64_t rank = ++last_rank_;
    entering_.push_back(rank);
    entry_.wait(hold, [&] { return may_enter() && entering_.front() == rank; });
    entering_.pop_front();
    ++busy_;
    current = {true, rank, nullptr};
    if (may_enter()) entry_.notify_all();
  }
  void leave() {
    const std::lock_guard hold(lock_);
    current = {};
    free_place();
  }

  void wait_for_other(const std::function<void()>& wait) {
    const bool has_place = std::exchange(current.has_place, false);
    std::unique_lock hold(lock_);
    if (has_place) free_place();
    hold.unlock();
    wait();
    hold.lock();
    busy_ += has_place;
    current.has_place = has_place;
  }

  bool is_idle() {
    const std::lock_guard hold(lock_);
    return places_ == 0 || (busy_ < places_ && !open_job());
  }
  int32_t idle_count() {
    const std::lock_guard hold(lock_);
    const int32_t others = busy_ - current.has_place;
    return open_job() ? 1 : std::max(std::max(places_, wanted_threads_ + 1) - others, 1);
  }
  int32_t most() {
    const std::lock_guard hold(lock_);
    return std::max(places_, wanted_threads_ + 1);
  }

 private:
  static void* wait_for_jobs(void* team) { static_cast<Team*>(team)->serve(); }
  void start(int32_t count, std::unique_lock<std::mutex>& hold) {
    wanted_threads_ = std::max(wanted_threads_, count - 1);
    start_thread(hold);
  }
  // Starting a thread takes longer than many a piece of work. So a caller starts one at most, and
  // those that have begun start the others.
  bool start_thread(std::unique_lock<std::mutex>& hold) {
    if (threads_ >= wanted_threads_) return false;
    ++threads_;
    hold.unlock();
    const bool started =
        QelThreadCreateEx(wait_for_jobs, this, kThreadDaemon, 0, nullptr, nullptr) != nullptr;
    hold.lock();
    if (started) return true;
    wanted_threads_ = --threads_;
    return false;
  }
  [[noreturn]] void serve() {
    std::unique_lock hold(lock_);
    while (start_thread(hold)) {
    }
    for (;;) {
      Job* job = nullptr;
      work_.wait(hold, [&] { return busy_ < places_ && (job = open_job()); });
      ++busy_;
      do_part(*job, hold);
      --busy_;
      if (may_enter()) entry_.notify_all();
    }
  }

  // The first job with a part left; with `within` only jobs that its parts wait for.
  Job* open_job(const Job* within = nullptr) const {
    const auto found = std::ranges::find_if(jobs_, [&](const Job* job) {
      return job->is_open() && (!within || job->is_within(within));
    });
    return found == jobs_.end() ? nullptr : *found;
  }
  bool may_enter() const { return !entering_.empty() && busy_ < places_ && !open_job(); }

  void do_part(Job& job, std::unique_lock<std::mutex>& hold) {
    const int32_t part = job.next++;
    ++job.running;
    if (may_enter()) entry_.notify_all();
    const Occupation before = std::exchange(current, {true, job.rank, &job});
    hold.unlock();
    std::exception_ptr failure;
    try {
      job.work(part);
    } catch (...) {
      failure = std::current_exception();
    }
    hold.lock();
    current = before;
    if (!job.failure) job.failure = failure;
    if (--job.running == 0) wake_caller(job);
  }

  // While a caller waits for parts that others do, its place is free.
  void help_or_wait(Job& job, std::unique_lock<std::mutex>& hold) {
    if (Job* inner = open_job(&job)) return do_part(*inner, hold);
    job.caller_waits = true;
    free_place();
    done_.wait(hold, [&job] { return !job.caller_waits; });
  }
  // Gives the place back at once, so that no other part begins there.
  void wake_caller(Job& job) {
    if (!std::exchange(job.caller_waits, false)) return;
    ++busy_;
    done_.notify_all();
  }
  // They can help with the new job.
  void wake_callers_of(const Job& job) {
    for (Job* outer = job.parent; outer; outer = outer->parent) {
      if (busy_ < places_) wake_caller(*outer);
    }
  }

  void free_place() {
    --busy_;
    wake_threads(1);
    if (may_enter()) entry_.notify_all();
  }
  void wake_threads(int32_t most) {
    if (!open_job()) return;
    for (int32_t i = std::min(most, places_ - busy_); i > 0; --i) work_.notify_one();
  }

  std::mutex lock_;                // guards all members and jobs
  std::condition_variable work_;   // for the threads of the team
  std::condition_variable done_;   // for those that call it
  std::condition_variable entry_;  // for those that want a place
  std::list<Job*> jobs_;           // by rank
  std::deque<uint64_t> entering_;  // ranks of those that wait for a place
  uint64_t last_rank_ = 0;
  int32_t threads_ = 0;         // started, or about to be
  int32_t wanted_threads_ = 0;  // fewer when the system has no more
  int32_t places_ = 0;          // as many as the largest call has wanted
  int32_t busy_ = 0;            // places that are taken
};

// Never destroyed: its threads may still wait when the program ends.
Team& team() {
  static Team& only = *new Team;
  return only;
}

}  // namespace

void run_workers(int32_t count, const std::function<void(int32_t)>& work) {
  if (count > 1) {
    team().run(count, work);
  } else if (count == 1) {
    work(0);
  }
}

void share_work(int32_t threads, size_t count, const std::function<void(size_t)>& work) {
  std::atomic<size_t> next = 0;
  run_workers(static_cast<int32_t>(std::min<size_t>(threads, count)), [&](int32_t) {
    for (size_t i; (i = next++) < count;) work(i);
  });
}

void start_workers(int32_t count) { team().start(count); }

bool workers_idle() { return team().is_idle(); }
int32_t idle_workers() { return team().idle_count(); }
int32_t all_workers() { return team().most(); }

void wait_for_other(const std::function<void()>& wait) { team().wait_for_other(wait); }

WorkerPlace::WorkerPlace(int32_t threads) { team().enter(threads); }
WorkerPlace::~WorkerPlace() { team().leave(); }

}  // namespace quorl

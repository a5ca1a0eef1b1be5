#include "runtime/threads/workers.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <list>
#include <mutex>
#include <utility>

#include "runtime/huge_pages.h"
#include "runtime/threads/threads.h"

namespace quorl {

namespace {

struct Job {
  const std::function<void(int32_t)>& work;
  int32_t next, count;  // parts that nobody has taken yet
  int32_t running = 0;
  std::exception_ptr failure = nullptr;  // the first
};

class Team {
 public:
  void run(int32_t count, const std::function<void(int32_t)>& work) {
    Job job{work, 0, count};
    std::unique_lock hold(lock_);
    const int32_t on_hold = std::exchange(in_part, false);  // the part that makes this call
    busy_ -= on_hold;
    wanted_threads_ = std::max(wanted_threads_, count - 1);
    start_thread(hold);
    jobs_.push_back(&job);
    work_.notify_all();
    while (job.next < job.count) do_part(job, hold);
    jobs_.remove(&job);
    if (open_job()) work_.notify_all();
    done_.wait(hold, [&job] { return job.running == 0; });
    busy_ += on_hold;
    in_part = on_hold;
    if (job.failure) std::rethrow_exception(job.failure);
  }

  void release() {
    std::unique_lock hold(lock_);
    wanted_threads_ = 0;
    released_ = true;
    work_.notify_all();
    done_.wait(hold, [this] { return threads_ == 0; });
    released_ = false;
  }

 private:
  static void* wait_for_jobs(void* team) {
    static_cast<Team*>(team)->serve();
    return nullptr;
  }
  // Starting a thread takes longer than many a piece of work. So a caller starts one at most, and
  // those that have begun start the others.
  bool start_thread(std::unique_lock<std::mutex>& hold) {
    if (threads_ >= wanted_threads_) return false;
    ++threads_;
    hold.unlock();
    const bool started =
        QelThreadCreateEx(wait_for_jobs, this, kThreadDetached, 0, nullptr, nullptr) != nullptr;
    hold.lock();
    if (started) return true;
    wanted_threads_ = --threads_;
    done_.notify_all();
    return false;
  }
  void serve() {
    prefer_huge_pages_for_thread();
    std::unique_lock hold(lock_);
    while (start_thread(hold)) {
    }
    for (;;) {
      Job* job = nullptr;
      work_.wait(hold, [&] { return released_ || (job = open_job()); });
      if (!job) break;
      do_part(*job, hold);
    }
    --threads_;
    done_.notify_all();
  }
  // The oldest job with a part left, unless as many parts run as the largest job asks for.
  Job* open_job() const {
    Job* oldest = nullptr;
    int32_t most = 0;
    for (Job* job : jobs_) {
      if (!oldest && job->next < job->count) oldest = job;
      most = std::max(most, job->count);
    }
    return busy_ < most ? oldest : nullptr;
  }

  void do_part(Job& job, std::unique_lock<std::mutex>& hold) {
    const int32_t part = job.next++;
    ++job.running;
    ++busy_;
    in_part = true;
    hold.unlock();
    std::exception_ptr failure;
    try {
      job.work(part);
    } catch (...) {
      failure = std::current_exception();
    }
    hold.lock();
    in_part = false;
    --busy_;
    if (!job.failure) job.failure = failure;
    if (--job.running == 0) done_.notify_all();
  }

  std::mutex lock_;               // guards all members and jobs
  std::condition_variable work_;  // for the threads of the team
  std::condition_variable done_;  // for those that call it
  std::list<Job*> jobs_;
  int32_t threads_ = 0;         // started, or about to be
  int32_t wanted_threads_ = 0;  // fewer when the system has no more
  int32_t busy_ = 0;            // parts that run and don't wait for calls of their own
  bool released_ = false;
  static thread_local bool in_part;
};

thread_local bool Team::in_part = false;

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

void release_workers() { team().release(); }

}  // namespace quorl

// Work that several threads share.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

namespace quorl {

// Runs work(0) ... work(count - 1) at the same time and waits for all; work(0) runs in the calling
// thread. What one of them throws is thrown again here. Work for which the system has no thread is
// done by the caller after its own, so no part may wait for one that has not begun.
//
// Calls that run at the same time share the threads: together they never run more parts at once
// than the largest of them has, but for the callers' own.
//
// Threads wait for the next call when they are done: starting them anew costs more than many a
// piece of work. The program may end while they wait.
void run_workers(int32_t count, const std::function<void(int32_t)>& work);

// Calls work(0) ... work(count - 1) from up to `threads` threads, each of which takes the next
// piece until none is left.
void share_work(int32_t threads, size_t count, const std::function<void(size_t)>& work);

// Starts the threads that run_workers(count, ...) will want, without waiting for them.
void start_workers(int32_t count);

// Whether run_workers would find threads without work now.
bool workers_idle();
// How many threads share_work could use now without taking them from others, the caller's included:
// for work that nobody has asked to do with several. Of the number that start_workers or a call has
// wanted before.
int32_t idle_workers();
// The same for work that takes so long that others will be done meanwhile.
int32_t all_workers();

// Calls a function that waits for what another thread does. The caller's place is free meanwhile.
void wait_for_other(const std::function<void()>& wait);

// Makes the current thread one of up to `threads` that work at the same time, together with those
// that do parts of calls. It waits until fewer are busy and no call has parts left, so that earlier
// work is finished first. What it then calls goes before the calls of threads that came later.
class WorkerPlace {
 public:
  explicit WorkerPlace(int32_t threads);
  ~WorkerPlace();
  WorkerPlace(const WorkerPlace&) = delete;
  WorkerPlace& operator=(const WorkerPlace&) = delete;
};

}  // namespace quorl

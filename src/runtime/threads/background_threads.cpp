/*
 * Runs queued pieces of work on at most `most_` threads that stay for the next piece. start()
 * queues a piece and hands out a future; serve(), the loop of each thread, takes the oldest piece
 * and fulfils that future. The destructor sets the end flag, but the threads return only once the
 * queue is empty.
 */
#include "runtime/threads/background_threads.h"

#include <new>

#include "runtime/errors/error_log.h"

namespace quorl {

BackgroundThreads::~BackgroundThreads() {
  {
    const std::lock_guard hold(lock_);
    has_ended_ = true;
  }
  changed_.notify_all();
  for (QelThread thread : threads_) QelThreadJoin(thread, nullptr);
}

std::future<void> BackgroundThreads::start(std::function<void()> work) {
  const std::lock_guard hold(lock_);
  // A woken thread counts as idle until it has the lock again, so waiting pieces are set against
  // idle threads: with 1 idle and 1 waiting, a new piece asks for another thread.
  if (idle_ <= waiting_.size() && threads_.size() < most_) {
    if (QelThread thread = QelThreadCreate(serve, this)) threads_.push_back(thread);
    if (threads_.empty()) return std::async(std::launch::deferred, std::move(work));
  }
  std::future<void> end = waiting_.emplace_back(std::move(work)).end.get_future();
  changed_.notify_one();
  return end;
}

void* BackgroundThreads::serve(void* threads) {
  static_cast<BackgroundThreads*>(threads)->serve();
  return nullptr;
}

void BackgroundThreads::serve() {
  std::unique_lock hold(lock_);
  for (;;) {
    ++idle_;
    changed_.wait(hold, [this] { return has_ended_ || !waiting_.empty(); });
    --idle_;
    if (waiting_.empty()) return;
    Work work = std::move(waiting_.front());
    waiting_.pop_front();
    hold.unlock();
    try {
      work.run();
    } catch (const std::bad_alloc&) {
      exit_out_of_memory();  // here: thrown on, it would first show as work without an end
    }
    work.end.set_value();
    hold.lock();
  }
}

}  // namespace quorl

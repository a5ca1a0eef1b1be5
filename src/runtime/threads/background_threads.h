// Threads for work whose end somebody waits for later. They stay for the next piece: to start one
// takes long beside a search of some milliseconds.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <utility>
#include <vector>

#include "runtime/threads/threads.h"

namespace quorl {

class BackgroundThreads {
 public:
  explicit BackgroundThreads(size_t most) : most_(most) {}
  ~BackgroundThreads();  // waits for all work
  BackgroundThreads(const BackgroundThreads&) = delete;
  BackgroundThreads& operator=(const BackgroundThreads&) = delete;

  // Where the system has no thread the work is done when its end is waited for.
  std::future<void> start(std::function<void()> work);

 private:
  struct Work {
    explicit Work(std::function<void()> work) : run(std::move(work)) {}
    std::function<void()> run;
    std::promise<void> end;
  };

  static void* serve(void* threads);
  void serve();

  const size_t most_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Work> waiting_;
  std::vector<QelThread> threads_;
  size_t idle_ = 0;
  bool has_ended_ = false;
};

}  // namespace quorl

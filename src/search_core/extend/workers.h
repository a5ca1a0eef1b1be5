// Work that several threads share.
#pragma once

#include <cstdint>
#include <exception>
#include <thread>
#include <vector>

namespace quorl {

// Runs work(0) ... work(count - 1) at the same time, the first in the calling thread, and waits for
// all. What one of them throws is thrown again here.
template <class Work>
void run_workers(int32_t count, const Work& work) {
  std::vector<std::exception_ptr> failures(static_cast<size_t>(count));
  const auto run = [&](int32_t worker) {
    try {
      work(worker);
    } catch (...) {
      failures[static_cast<size_t>(worker)] = std::current_exception();
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int32_t worker = 1; worker < count; ++worker) threads.emplace_back(run, worker);
    run(0);
  }
  for (const std::exception_ptr& failure : failures) {
    if (failure) std::rethrow_exception(failure);
  }
}

}  // namespace quorl

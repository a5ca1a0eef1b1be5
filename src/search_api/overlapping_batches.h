// Batches of queries that one thread reads and reports, in their order, while others search them.
#pragma once

#include <cstddef>
#include <deque>
#include <future>
#include <memory>
#include <utility>
#include <vector>

#include "runtime/errors/held_posts.h"
#include "runtime/threads/background_threads.h"

namespace quorl {

template <class Batch>
struct ReadBatch {
  std::unique_ptr<Batch> batch;         // null at the end of the file
  std::vector<ErrorDescription> posts;  // what reading it had to say
  bool is_last = false;                 // known to be: the file is at its end
};

// Calls read() for one ReadBatch<Batch> after the other, search(batch) in one of so many threads
// and report(batch), which gives false to end the run. So does this function then. Not more than
// `most_ahead` batches are ahead of the one that is reported. With twice the threads, one that
// takes long doesn't hold up the others. A batch that is alone is searched in the calling thread.
template <class Read, class Search, class Report>
bool overlap_batches(size_t search_threads, size_t most_ahead, const Read& read,
                     const Search& search, const Report& report) {
  struct Started {
    decltype(read().batch) batch;
    std::future<void> search;
  };
  std::deque<Started> started;
  BackgroundThreads threads(search_threads);
  auto oldest = [&] {
    Started first = std::exchange(started.front(), {});
    started.pop_front();
    first.search.get();
    return std::move(first.batch);
  };
  for (;;) {
    auto [next, posts, is_last] = read();
    if (!next || !posts.empty()) {
      // What reading it had to say comes behind the reports of the batches before.
      while (!started.empty()) {
        if (!report(*oldest())) return false;
      }
      post_again(posts);
      if (!next) return true;
    }
    if (is_last && started.empty()) {
      search(*next);
      if (!report(*next)) return false;
      continue;
    }
    decltype(read().batch) done;
    if (started.size() > most_ahead) done = oldest();
    Started& last = started.emplace_back(std::move(next));  // first: it must outlive its search
    last.search = threads.start([&search, batch = last.batch.get()] { search(*batch); });
    if (done && !report(*done)) return false;
  }
}

}  // namespace quorl

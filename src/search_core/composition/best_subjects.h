// Which rescored subjects a search reports, decided in the order of its preliminary results however
// many threads rescore them.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/composition/subject_heap.h"

namespace quorl {

// The best subjects of every query.
template <class Matches>
class BestSubjects {
 public:
  BestSubjects(int32_t query_count, int32_t hit_list_size, double inclusion_evalue) {
    for (int32_t i = 0; i < query_count; ++i) heaps_.emplace_back(hit_list_size, inclusion_evalue);
  }

  // Whether the query can't use a subject with such a preliminary e-value.
  bool is_done(int32_t query, double evalue) const {
    const auto& heap = heaps_[query];
    return heap.filled_to_cutoff() && evalue > kEvalueStretch * heap.evalue_cutoff();
  }
  // The same for all queries.
  bool QuorlCompo_EarlyTermination(double evalue) {
    // A heap that is filled stays so.
    while (filled_ < heaps_.size() && heaps_[filled_].filled_to_cutoff()) ++filled_;
    return filled_ == heaps_.size() &&
           (heaps_.empty() || evalue > kEvalueStretch * heaps_.front().evalue_cutoff());
  }

  bool would_insert(int32_t query, double evalue, int32_t score, int32_t oid) const {
    return heaps_[query].would_insert(evalue, score, oid);
  }
  // Drops what has to give way, the new subject or another.
  void insert(int32_t query, Matches matches, double evalue, int32_t score, int32_t oid) {
    if (!would_insert(query, evalue, score, oid)) return;
    heaps_[query].insert(std::move(matches), evalue, score, oid);
  }

  std::optional<Matches> pop_worst(int32_t query) { return heaps_[query].pop(); }

 private:
  static constexpr double kEvalueStretch = 5;  // how far realignment may improve an e-value

  std::vector<QuorlCompo_Heap<Matches>> heaps_;
  size_t filled_ = 0;  // heaps known to be filled, from the first on
};

// What a realignment was told about the subject in hand: that the query would keep it.
struct KeepAnswer {
  int32_t query;
  double evalue;
  int32_t score;
};

// Asks on behalf of one worker, and remembers the answers on which its outcome rests.
template <class Matches>
class KeepQuestions {
 public:
  explicit KeepQuestions(const BestSubjects<Matches>& best) : best_(best) {}

  void begin(int32_t oid) {
    oid_ = oid;
    answers_.clear();
  }
  bool would_keep(int32_t query, double evalue, int32_t score) {
    if (!best_.would_insert(query, evalue, score, oid_)) return false;
    answers_.push_back({query, evalue, score});
    return true;
  }
  std::vector<KeepAnswer> take_answers() { return std::exchange(answers_, {}); }

 private:
  const BestSubjects<Matches>& best_;
  int32_t oid_ = 0;
  std::vector<KeepAnswer> answers_;
};

// Rescores subjects in batches that threads share. read(most) gives the next ones, none to end;
// add_worker() another worker, whose rescore(subject) may ask `best` and lists the answers that it
// relied on in its outcome; take(subject, outcome) comes in the order of the subjects, and gives
// false to end.
template <class Matches, class Read, class AddWorker, class Take>
void rescore_in_order(int32_t threads, const BestSubjects<Matches>& best, Read read,
                      AddWorker add_worker, Take take) {
  std::vector<decltype(add_worker())> workers;
  for (;;) {
    const auto batch = read(threads == 1 ? size_t{1} : size_t{32} * threads);
    if (batch.empty()) return;
    const size_t count = std::min<size_t>(threads, batch.size());
    while (workers.size() < count) workers.push_back(add_worker());
    std::vector<decltype(workers.front()->rescore(*batch.front()))> outcomes(batch.size());
    std::atomic<size_t> next = 0;
    run_workers(static_cast<int32_t>(count), [&](int32_t worker) {
      for (size_t i; (i = next++) < batch.size();) {
        outcomes[i] = workers[worker]->rescore(*batch[i]);
      }
    });
    for (size_t i = 0; i < batch.size(); ++i) {
      // Subjects before it can have changed an answer, but only to no.
      const bool holds = std::ranges::all_of(outcomes[i].answers, [&](const KeepAnswer& answer) {
        return best.would_insert(answer.query, answer.evalue, answer.score, outcomes[i].oid);
      });
      if (!holds) outcomes[i] = workers.front()->rescore(*batch[i]);
      if (!take(*batch[i], std::move(outcomes[i]))) return;
    }
  }
}

}  // namespace quorl

// The best subjects of one query, as many as its hit list holds, and beyond that all with an
// e-value up to a cutoff.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

namespace quorl {

// `Matches` is what the search engine keeps of a subject.
template <class Matches>
class QuorlCompo_Heap {
 public:
  QuorlCompo_Heap(int32_t threshold, double evalue_cutoff)
      : threshold_(threshold), evalue_cutoff_(evalue_cutoff) {}

  bool would_insert(double evalue, int32_t score, int32_t oid) const {
    return below_threshold() || evalue <= evalue_cutoff_ || evalue < worst_evalue_ ||
           (!entries_.empty() && entries_.front().is_worse_than({evalue, score, oid, {}}));
  }

  // Returns what had to give way: the worst subject or the new one itself.
  std::optional<Matches> insert(Matches matches, double evalue, int32_t score, int32_t oid) {
    Entry entry{evalue, score, oid, std::move(matches)};
    std::optional<Matches> discarded;
    if (below_threshold() || (evalue <= evalue_cutoff_ && worst_evalue_ <= evalue_cutoff_)) {
      entries_.push_back(std::move(entry));
    } else if (!entries_.empty() && entries_.front().is_worse_than(entry)) {
      std::pop_heap(entries_.begin(), entries_.end(), comes_later);
      discarded = std::exchange(entries_.back(), std::move(entry)).matches;
    } else {
      return std::move(entry.matches);
    }
    std::push_heap(entries_.begin(), entries_.end(), comes_later);
    worst_evalue_ = entries_.front().evalue;
    return discarded;
  }

  bool filled_to_cutoff() const { return !below_threshold() && worst_evalue_ <= evalue_cutoff_; }
  double evalue_cutoff() const { return evalue_cutoff_; }

  // The worst subject; none when the heap is empty.
  std::optional<Matches> pop() {
    if (entries_.empty()) return std::nullopt;
    std::pop_heap(entries_.begin(), entries_.end(), comes_later);
    Matches matches = std::move(entries_.back().matches);
    entries_.pop_back();
    return matches;
  }

 private:
  struct Entry {
    double evalue;
    int32_t score;
    int32_t oid;
    Matches matches;

    // Among equals the smaller ordinal id is the worse one.
    bool is_worse_than(const Entry& other) const {
      if (evalue != other.evalue) return evalue > other.evalue;
      if (score != other.score) return score < other.score;
      return oid < other.oid;
    }
  };
  static bool comes_later(const Entry& a, const Entry& b) { return b.is_worse_than(a); }
  bool below_threshold() const { return std::ssize(entries_) < threshold_; }

  int32_t threshold_;
  double evalue_cutoff_;
  double worst_evalue_ = 0;
  std::vector<Entry> entries_;  // a heap whose first entry is the worst
};

}  // namespace quorl

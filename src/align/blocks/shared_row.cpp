#include "align/blocks/shared_row.h"

#include <algorithm>

#include "seqaccess/ids/loaded_ids.h"

namespace quorl {

namespace {

// What is left of one of the alignments.
class Rest {
 public:
  explicit Rest(const std::vector<SharedStretch>& stretches)
      : next_(stretches.begin()), end_(stretches.end()) {
    load();
  }
  bool at_end() const { return left_.columns < 1; }
  const SharedStretch& front() const { return left_; }

  // How many columns of the stretch stand before the other alignment's next one.
  int32_t columns_before(const Rest& other) const {
    if (at_end()) return 0;
    if (other.at_end()) return left_.columns;
    const int64_t distance = int64_t{other.left_.first} - left_.first;
    if (left_.has_residues) return int32_t(std::clamp<int64_t>(distance, 0, left_.columns));
    return distance > 0 || (distance == 0 && other.left_.has_residues) ? left_.columns : 0;
  }
  void drop(int32_t columns) {
    left_.columns -= columns;
    if (left_.has_residues) left_.first += columns;
    if (left_.columns < 1) load();
  }

 private:
  void load() {
    left_ = {};
    while (next_ != end_ && left_.columns < 1) left_ = *next_++;
  }

  std::vector<SharedStretch>::const_iterator next_, end_;
  SharedStretch left_{};
};

// Gaps stand behind the residue before them, or before the first one.
void place_gaps(std::vector<SharedStretch>* stretches) {
  const auto first = std::ranges::find_if(*stretches, &SharedStretch::has_residues);
  int32_t next = first == stretches->end() ? 0 : first->first;
  for (SharedStretch& stretch : *stretches) {
    if (stretch.has_residues) {
      next = stretch.first + stretch.columns;
    } else {
      stretch.first = next;
    }
  }
}

}  // namespace

std::optional<SharedRows> shared_rows(const std::vector<const SeqId*>& first,
                                      const std::vector<const SeqId*>& second) {
  for (size_t row = 0; row < first.size(); ++row) {
    for (size_t other = 0; other < second.size(); ++other) {
      if (SeqIdForSameBioseq(first[row], second[other])) return SharedRows{row, other};
    }
  }
  return std::nullopt;
}

std::vector<JoinedStretch> join_along(std::vector<SharedStretch> first,
                                      std::vector<SharedStretch> second) {
  place_gaps(&first);
  place_gaps(&second);
  std::vector<JoinedStretch> joined;
  joined.reserve(first.size() + 2 * second.size());
  Rest a(first), b(second);
  while (!a.at_end() || !b.at_end()) {
    int32_t columns = a.columns_before(b);
    const bool only_a = columns > 0;
    if (!only_a) columns = b.columns_before(a);
    const bool only_b = !only_a && columns > 0;
    if (!only_a && !only_b) columns = std::min(a.front().columns, b.front().columns);
    const SharedStretch& from = only_b ? b.front() : a.front();
    joined.push_back({{columns, from.has_residues, from.first}, !only_b, !only_a});
    if (!only_b) a.drop(columns);
    if (!only_a) b.drop(columns);

    if (!joined.back().has_residues || (!only_a && !only_b) || (only_a ? b : a).at_end()) continue;
    const int32_t end = joined.back().first + columns;
    int32_t next = (only_a ? b : a).front().first;
    if (!(only_a ? a : b).at_end()) next = std::min(next, (only_a ? a : b).front().first);
    if (next > end) joined.push_back({{next - end, true, end}, false, false});
  }
  return joined;
}

}  // namespace quorl

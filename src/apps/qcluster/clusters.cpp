#include "apps/qcluster/clusters.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "runtime/files/files.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

bool ClusterParameters::are_linked(const Neighbours& pair, const SequenceList& sequences) const {
  const double query = static_cast<double>(pair.query_length) / sequences.lengths[pair.query];
  const double subject = static_cast<double>(pair.subject_length) / sequences.lengths[pair.subject];
  const double coverage = both_sides ? std::min(query, subject) : std::max(query, subject);
  const double measure = by_identity()
                             ? pair.identity
                             : pair.bit_score / std::max(pair.query_length, pair.subject_length);
  return coverage >= length_threshold && measure >= score_threshold;
}

Clusters::Clusters(int32_t sequence_count) : parents_(static_cast<size_t>(sequence_count)) {
  for (int32_t i = 0; i < sequence_count; ++i) parents_[i] = i;
}

int32_t Clusters::root_of(int32_t sequence) {
  for (;;) {
    const int32_t parent = parents_[sequence].load(std::memory_order_relaxed);
    const int32_t grandparent = parents_[parent].load(std::memory_order_relaxed);
    if (parent == grandparent) return parent;
    // Shortens the way for the next one who asks. Whatever others write here lies on it, too.
    parents_[sequence].store(grandparent, std::memory_order_relaxed);
    sequence = grandparent;
  }
}

void Clusters::link(int32_t a, int32_t b) {
  for (;;) {
    a = root_of(a);
    b = root_of(b);
    if (a == b) return;
    if (a < b) std::swap(a, b);
    // Another thread may have linked this root meanwhile.
    int32_t expected = a;
    if (parents_[a].compare_exchange_strong(expected, b, std::memory_order_relaxed)) return;
  }
}

namespace {

using Members = std::vector<int32_t>;

template <class Value>
int order(const Value& a, const Value& b) {
  return (a > b) - (a < b);
}

class ClusterOrder {
 public:
  explicit ClusterOrder(const SequenceList& sequences) : sequences_(sequences) {}

  // Longer ones first, then by identifier.
  int compare_cluster_elements(int32_t a, int32_t b) const {
    if (const int by_length = order(sequences_.lengths[b], sequences_.lengths[a])) return by_length;
    return sequences_.is_numeric() ? order(sequences_.numbers[a], sequences_.numbers[b])
                                   : order(sequences_.names[a], sequences_.names[b]);
  }
  // Larger ones first, then by their first members.
  int compare_clusters(const Members& a, const Members& b) const {
    const int by_size = order(b.size(), a.size());
    return by_size ? by_size : compare_cluster_elements(a.front(), b.front());
  }

 private:
  const SequenceList& sequences_;
};

}  // namespace

void QuorlClusterNeighbours(Clusters& clusters, const SequenceList& sequences,
                            const std::vector<bool>& marks, std::FILE* output) {
  const int32_t count = sequences.count();
  std::vector<Members> lists;
  std::vector<int32_t> list_of(static_cast<size_t>(count));  // of each root
  for (int32_t i = 0; i < count; ++i) {
    if (!marks[i]) continue;
    const int32_t root = clusters.root_of(i);
    if (root == i) {
      list_of[i] = static_cast<int32_t>(lists.size());
      lists.emplace_back();
    }
    lists[list_of[root]].push_back(i);
  }

  const ClusterOrder order(sequences);
  for (Members& members : lists) {
    heap_sort(members, [&](int32_t a, int32_t b) { return order.compare_cluster_elements(a, b); });
  }
  heap_sort(lists,
            [&](const Members& a, const Members& b) { return order.compare_clusters(a, b); });

  std::string text;
  for (const Members& members : lists) {
    for (const int32_t member : members) text += sequences.name(member) + ' ';
    text += '\n';
  }
  Qel_FilePuts(text.c_str(), output);
}

}  // namespace quorl

// Single-linkage clusters: sequences that are linked, directly or through others, belong together.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <vector>

#include "apps/qcluster/neighbour_file.h"
#include "apps/qcluster/sequence_list.h"

namespace quorl {

// Which neighbours are linked.
struct ClusterParameters {
  bool both_sides;          // the alignment must cover both sequences
  double length_threshold;  // part of a sequence that it covers
  double score_threshold;   // bits for each aligned letter, or from 3 on percent of identity

  bool by_identity() const { return score_threshold >= 3; }
  bool are_linked(const Neighbours& pair, const SequenceList& sequences) const;
};

// Any number of threads may ask and link at the same time.
class Clusters {
 public:
  explicit Clusters(int32_t sequence_count);

  void link(int32_t a, int32_t b);
  int32_t root_of(int32_t sequence);  // the first sequence of its cluster

 private:
  // The sequence itself for a root, else one before it in the same cluster.
  std::vector<std::atomic<int32_t>> parents_;
};

// Prints a line for each cluster of marked sequences, the largest first, with its longest sequence
// in front.
void QuorlClusterNeighbours(Clusters& clusters, const SequenceList& sequences,
                            const std::vector<bool>& marks, std::FILE* output);

}  // namespace quorl

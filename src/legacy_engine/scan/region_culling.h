// Culling: a strong domain of the query must not crowd out the hits to the rest of it. For every
// stretch of the query only the best HSPs over all subjects count, and a subject without any of
// them is dropped.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorl {

struct QUORLResultHitlist;

// Letters of the query's plus strand that an HSP covers; both inclusive.
struct CoveredStretch {
  int32_t from, to;
};

// The outcome doesn't depend on the order in which subjects are offered.
class RegionCulling {
 public:
  explicit RegionCulling(int32_t hits_per_stretch);

  // Takes those HSPs of a subject that are among the best somewhere, and counts their places in
  // `num_references`, as it does for the subjects that lose some. `stretches` are those of its HSPs
  // in order. True when another subject has lost its last place.
  bool QuorlInsertList2Heap(QUORLResultHitlist* subject,
                            const std::vector<CoveredStretch>& stretches);

 private:
  struct Place {
    double e_value;
    int32_t score;
    QUORLResultHitlist* subject;
  };
  // The best HSPs for the letters from the end of the heap before up to `cut_position`.
  struct QuorlCullHeap {
    int32_t cut_position;
    std::vector<Place> items;  // the best first
  };

  static bool better(const Place& a, const Place& b);
  void QuorlInsertWholeHeap(size_t heap, int32_t cut_position);

  size_t hits_per_stretch_;
  std::vector<QuorlCullHeap> heaps_;  // along the query
};

}  // namespace quorl

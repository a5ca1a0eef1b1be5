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
struct QueryStretch {
  int32_t from, to;
};

// The outcome doesn't depend on the order in which subjects are offered.
class RegionCulling {
 public:
  explicit RegionCulling(int32_t hits_per_stretch);

  // Takes those HSPs of a subject that are among the best somewhere, and counts their places in
  // `num_references`, as it does for the subjects that lose some. `stretches` are those of its HSPs
  // in order. True when another subject has lost its last place.
  bool offer(QUORLResultHitlist* subject, const std::vector<QueryStretch>& stretches);

 private:
  struct Place {
    double e_value;
    int32_t score;
    QUORLResultHitlist* subject;
  };
  // From the end of the region before up to `last`.
  struct Region {
    int32_t last;
    std::vector<Place> best;  // in order
  };

  static bool better(const Place& a, const Place& b);
  void split(size_t region, int32_t last);

  size_t hits_per_stretch_;
  std::vector<Region> regions_;
};

}  // namespace quorl

// Which pairs of proteins need a search when only links are wanted: most can't be linked.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "apps/qcluster/common_stretches.h"
#include "apps/qcluster/link_scores.h"
#include "apps/qcluster/neighbour_search.h"
#include "apps/qcluster/possible_links.h"
#include "apps/qcluster/stretch_index.h"

namespace quorl {

class LinkLimits {
 public:
  explicit LinkLimits(const NeighbourSearch& search);

  // Those after the query that could be linked to it and are not yet, in their order.
  std::vector<int32_t> possible_subjects(int32_t query) const;

 private:
  const ReadDBFILE* database_;
  Clusters& clusters_;
  const double covered_;  // the part of a sequence that an alignment covers
  const LinkScores links_;
  const StretchScores scores_;
  const PossibleLinks possible_;
  // Each for sequences of similar length: where they begin in the order of all, and an end.
  std::vector<std::optional<StretchIndex>> indexes_;
  std::vector<size_t> begins_;
};

}  // namespace quorl

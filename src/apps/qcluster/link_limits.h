// Which pairs of proteins need a search when only links are wanted: most can't be linked.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "apps/qcluster/common_stretches.h"
#include "apps/qcluster/common_words.h"
#include "apps/qcluster/link_scores.h"
#include "apps/qcluster/neighbour_search.h"
#include "apps/qcluster/possible_links.h"
#include "apps/qcluster/protein_stretches.h"

namespace quorl {

class LinkLimits {
 public:
  explicit LinkLimits(const NeighbourSearch& search);

  // Those after the query that could be linked to it and are not yet.
  std::vector<int32_t> possible_subjects(int32_t query) const;

 private:
  using Letters = std::span<const uint8_t>;
  void cut_into_parts(const SequenceList& sequences);
  void index_part(size_t i);
  std::vector<int32_t> with_common_words(int32_t query, Letters letters) const;
  std::vector<int32_t> with_common_stretch(int32_t query, Letters letters) const;
  void drop_impossible(int32_t query, std::vector<int32_t>* subjects) const;

  const ReadDBFILE* database_;
  Clusters& clusters_;
  const double covered_;  // the part of a sequence that an alignment covers
  const LinkScores links_;
  const StretchScores scores_;
  const PossibleLinks possible_;
  const std::optional<IdentityLimits> identity_;  // none when scores link
  // Where parts of similar length begin in the order of all, and an end. Each has an index of one
  // kind.
  std::vector<size_t> begins_;
  std::vector<std::optional<CommonWords>> words_;
  std::vector<std::optional<ProteinStretches>> stretches_;
};

}  // namespace quorl

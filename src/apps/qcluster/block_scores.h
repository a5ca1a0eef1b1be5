// Tells of most relatives without an alignment that they are not alike enough to be linked, by the
// best scores that every few letters of one have anywhere in the other.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/link_scores.h"

namespace quorl {

class BlockScores {
 public:
  // `covered` is the part of a subject that an alignment which links it covers.
  BlockScores(const LinkScores& links, std::span<const uint8_t> query, double covered);

  // False when no alignment of the two can link them.
  bool can_link(std::span<const uint8_t> subject) const;

 private:
  static constexpr size_t kBlock = 6;  // letters

  struct Limits {
    double whole;  // what a block adds at most to what an alignment has more than it needs
    double part;   // or any of its letters
  };
  Limits limits_of(std::span<const uint8_t> block) const;
  int32_t best_without_gap(std::span<const uint8_t> block) const;

  const LinkScores& links_;
  const double covered_;
  std::array<int32_t, kAminoAcidCodes> best_ = {};  // score of each letter, or 0
  bool can_tell_;
  size_t places_;              // in the query, and some behind it
  std::vector<uint8_t> rows_;  // for each letter its scores with those of the query
};

}  // namespace quorl

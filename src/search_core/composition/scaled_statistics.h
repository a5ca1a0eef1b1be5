// Gapped statistics for scores at a finer resolution, which rounding hurts less.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "search_core/stats/karlin.h"

namespace quorl {

// Changes the parameters in place, and puts them back.
class ScaledStatistics {
 public:
  ScaledStatistics(std::span<Quorl_KarlinBlk> blocks, double scale)
      : blocks_(blocks), saved_(blocks.begin(), blocks.end()) {
    for (Quorl_KarlinBlk& block : blocks_) {
      if (block.Lambda == 0) continue;
      block.Lambda /= scale;
      block.logK = std::log(block.K);
    }
  }
  ~ScaledStatistics() { std::ranges::copy(saved_, blocks_.begin()); }
  ScaledStatistics(const ScaledStatistics&) = delete;
  ScaledStatistics& operator=(const ScaledStatistics&) = delete;

 private:
  std::span<Quorl_KarlinBlk> blocks_;
  std::vector<Quorl_KarlinBlk> saved_;
};

}  // namespace quorl

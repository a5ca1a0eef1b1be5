#include "search_core/mask/dust.h"

#include <algorithm>
#include <array>
#include <vector>

#include "search_core/engine/filter_options.h"

namespace quorl {
namespace {

constexpr int32_t kMaxWindow = 64;
constexpr uint8_t kGap = 15;

// A number for three bases. A gap ends them early; the base before one in the middle still stands
// in second place.
uint8_t triplet(const uint8_t* bases) {
  if (bases[0] == kGap) return 0;
  int code = (bases[0] & 3) << 2;
  if (bases[1] != kGap) code |= bases[1] & 3;
  if (bases[1] != kGap && bases[2] != kGap) code = code << 2 | (bases[2] & 3);
  return static_cast<uint8_t>(code);
}

// Those that begin at each position.
std::vector<uint8_t> triplets_of(std::span<const uint8_t> sequence) {
  std::vector<uint8_t> triplets(std::max<size_t>(sequence.size(), 2) - 2);
  for (size_t i = 0; i < triplets.size(); ++i) triplets[i] = triplet(&sequence[i]);
  return triplets;
}

// The stretch of a window in which triplets repeat most.
struct WorstStretch {
  int32_t score = 0;
  int32_t from = 0, to = 0;  // in the window
  int32_t length = 1;        // triplets that the score is measured over
};

class Duster {
 public:
  explicit Duster(int32_t level) : level_(level) {
    thresholds_[0] = 1;
    for (int32_t i = 1; i < kMaxWindow; ++i) thresholds_[i] = level * i / 10;
  }

  WorstStretch worst_stretch(const uint8_t* triplets, int32_t count) const {
    WorstStretch worst;
    bool varied = score_run(triplets, count, 0, &worst);
    if (is_low_complexity(worst) && varied) {
      const int32_t end = worst.to - 1;
      for (int32_t from = 1; from < end && varied; ++from) {
        varied = score_run(triplets + from, end - from, from, &worst);
      }
    }
    worst.to += worst.from;
    return worst;
  }

  bool is_low_complexity(const WorstStretch& stretch) const {
    return stretch.score * 10 > level_ * stretch.length;
  }

 private:
  // Scores the triplets from `from` of the window on. False when they are all the same.
  bool score_run(const uint8_t* triplets, int32_t count, int32_t from, WorstStretch* worst) const {
    std::array<uint8_t, 64> seen{};
    int32_t sum = 0;
    int distinct = 0;
    for (int32_t i = 0; i < count; ++i) {
      const int32_t before = seen[triplets[i]]++;
      if (before == 0) {
        ++distinct;
        continue;
      }
      sum += before;
      if (sum >= thresholds_[i] && worst->score * i < worst->length * sum) {
        *worst = {sum, from, i + 2, i};
      }
    }
    return distinct > 1;
  }

  int32_t level_;
  std::array<int32_t, kMaxWindow> thresholds_;
};

// Tells of most windows at a glance that they are varied. Counts the repeats among the first 16, 32
// and all triplets of a window that moves on: where only part of the triplets repeats, it takes
// this many of them to make a stretch of low complexity.
class RepeatCounts {
 public:
  RepeatCounts(std::span<const uint8_t> triplets, int32_t window, int32_t level)
      : triplets_(triplets), level_(level) {
    int32_t shortest = std::max(level / 5, 1);  // fewer cannot repeat often enough
    for (size_t i = 0; i < prefixes_.size(); ++i) {
      Prefix& prefix = prefixes_[i];
      prefix.size = std::min(i == 0 ? 16 : i == 1 ? 32 : window, window);
      prefix.shortest = shortest;
      shortest = prefix.size;
      for (int32_t k = 0; k < prefix.size; ++k) prefix.repeats += prefix.seen[triplets[k]]++;
    }
  }

  // The window that begins one triplet further on. At the end of the sequence it becomes shorter.
  void move_on() {
    for (Prefix& prefix : prefixes_) {
      prefix.repeats -= --prefix.seen[triplets_[0]];
      if (static_cast<size_t>(prefix.size) < triplets_.size()) {
        prefix.repeats += prefix.seen[triplets_[prefix.size]]++;
      } else {
        --prefix.size;
      }
    }
    triplets_ = triplets_.subspan(1);
  }

  // Also of the windows that begin there and end earlier.
  bool may_be_low_complexity() const {
    return std::ranges::any_of(prefixes_, [this](const Prefix& prefix) {
      return prefix.repeats * 10 > level_ * prefix.shortest;
    });
  }

 private:
  struct Prefix {
    int32_t size;      // triplets
    int32_t shortest;  // stretch that is judged by this prefix
    int32_t repeats = 0;
    std::array<uint8_t, 64> seen{};
  };
  std::array<Prefix, 3> prefixes_;
  std::span<const uint8_t> triplets_;  // from the window on
  int32_t level_;
};

}  // namespace

std::vector<DustRegion> DustSegs(std::span<const uint8_t> sequence, int32_t level, int32_t window,
                                 int32_t linker) {
  if (level < 2 || level > 64) level = kDustLevel;
  if (window < 8 || window > kMaxWindow) window = kDustWindow;
  if (linker < 1 || linker > 32) linker = kDustLinker;

  const Duster duster(level);
  const std::vector<uint8_t> triplets = triplets_of(sequence);
  std::vector<DustRegion> regions;
  const auto look_at = [&](int32_t at, int32_t triplet_count) {
    const WorstStretch worst = duster.worst_stretch(triplets.data() + at, triplet_count);
    if (!duster.is_low_complexity(worst)) return;
    const DustRegion found = {at + worst.from, at + worst.to};
    if (!regions.empty()) {
      DustRegion& last = regions.back();
      if (last.to + linker >= found.from && found.to + linker >= last.from) {
        last = {std::min(last.from, found.from), std::max(last.to, found.to)};
        return;
      }
    }
    regions.push_back(found);
  };

  const auto length = static_cast<int32_t>(sequence.size());
  const int32_t full = std::min(length, window) - 2;  // triplets of a whole window
  if (full < 1) return regions;
  RepeatCounts repeats(triplets, full, level);
  if (repeats.may_be_low_complexity()) {
    for (int32_t n = 1; n <= full; ++n) look_at(0, n);
  }
  for (int32_t at = 1; at <= length - 3; ++at) {
    repeats.move_on();
    if (repeats.may_be_low_complexity()) look_at(at, std::min(full, length - 2 - at));
  }
  return regions;
}

}  // namespace quorl

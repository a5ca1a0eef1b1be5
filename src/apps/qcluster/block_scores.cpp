#include "apps/qcluster/block_scores.h"

#include <algorithm>
#include <limits>

namespace quorl {

namespace {

constexpr size_t kAtOnce = 16;     // places in the query
constexpr int32_t kLowest = -4;    // lower scores count as this one
constexpr size_t kLongest = 4000;  // for longer queries a search takes no more time

}  // namespace

BlockScores::BlockScores(const LinkScores& links, std::span<const uint8_t> query, double covered)
    : links_(links),
      covered_(covered),
      places_((query.size() + kAtOnce - 1) / kAtOnce * kAtOnce),
      rows_((places_ + kBlock) * kAminoAcidCodes) {
  constexpr int32_t kHighest = UINT8_MAX / int32_t(kBlock) + kLowest;  // of which a sum has room
  can_tell_ = covered > 0 && links.gap_open > 0 && query.size() <= kLongest;
  for (size_t a = 0; a < kAminoAcidCodes; ++a) {
    best_[a] = std::max(std::ranges::max(links.pairs[a]), 0);
    can_tell_ &= best_[a] <= kHighest;
    uint8_t* const row = &rows_[a * (places_ + kBlock)];
    for (size_t i = 0; i < query.size(); ++i) {
      row[i] = static_cast<uint8_t>(std::max(links.pairs[query[i]][a], kLowest) - kLowest);
    }
  }
}

bool BlockScores::can_link(std::span<const uint8_t> subject) const {
  if (!can_tell_) return true;
  const auto covered = static_cast<size_t>(covered_ * double(subject.size()));
  const size_t fewest = covered / kBlock > 2 ? covered / kBlock - 2 : 0;  // whole blocks
  // The alignment begins in one block and ends in another one.
  double sum = 0;  // of whole blocks
  double best_start = std::numeric_limits<double>::lowest();
  std::vector<double> starts{0};  // behind each block, less the sum there
  starts.reserve(subject.size() / kBlock + 1);
  for (size_t at = 0;; at += kBlock) {
    const auto block = subject.subspan(at, std::min(kBlock, subject.size() - at));
    const Limits limits = limits_of(block);
    if (at / kBlock >= fewest) {
      best_start = std::max(best_start, starts[at / kBlock - fewest]);
      if (best_start + sum + limits.part >= links_.for_any) return true;
    }
    if (block.size() < kBlock) return false;
    sum += limits.whole;
    starts.push_back(limits.part - sum);
  }
}

// A gap in a block costs its opening and a letter, or it leaves out letters. If that goes on in the
// next block, both share the opening.
BlockScores::Limits BlockScores::limits_of(std::span<const uint8_t> block) const {
  int32_t best = 0, least = std::numeric_limits<int32_t>::max();
  double part = 0;
  for (const uint8_t letter : block) {
    const int32_t score = best_[letter];
    best += score;
    least = std::min(least, score);
    part += std::max(score - links_.for_each_letter, 0.0);
  }
  if (block.size() < kBlock) return {0, part};
  const double opening = std::min(double(links_.gap_open), links_.gap_open / 2.0 + least);
  const double score =
      std::max({double(best_without_gap(block)), best - opening - links_.gap_extend,
                -double(kBlock) * links_.gap_extend});
  return {score - double(kBlock) * links_.for_each_letter, part};
}

int32_t BlockScores::best_without_gap(std::span<const uint8_t> block) const {
  std::array<const uint8_t*, kBlock> rows;
  for (size_t i = 0; i < kBlock; ++i) rows[i] = &rows_[block[i] * (places_ + kBlock) + i];
  std::array<uint8_t, kAtOnce> best = {};
  for (size_t place = 0; place < places_; place += kAtOnce) {
    // Compilers make it a few instructions.
    for (size_t i = 0; i < kAtOnce; ++i) {
      const uint8_t score = rows[0][place + i] + rows[1][place + i] + rows[2][place + i] +
                            rows[3][place + i] + rows[4][place + i] + rows[5][place + i];
      best[i] = std::max(best[i], score);
    }
  }
  return std::ranges::max(best) + int32_t(kBlock) * kLowest;
}

}  // namespace quorl

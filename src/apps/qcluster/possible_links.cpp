#include "apps/qcluster/possible_links.h"

#include <algorithm>
#include <numeric>

namespace quorl {

PossibleLinks::PossibleLinks(const ReadDBFILE* database, const SequenceList& sequences,
                             const ClusterParameters& wanted, const LinkScores& scores)
    : both_sides_(wanted.both_sides),
      sequences_(sequences.lengths.size()),
      by_length_(sequences.lengths.size()) {
  std::array<int32_t, kAminoAcidCodes> best = {}, other = {};
  const auto& place = kResiduePlace;
  for (int a = 0; a < kAminoAcidCodes; ++a) {
    for (int b = 0; b < kAminoAcidCodes; ++b) {
      best[a] = std::max(best[a], scores.pairs[a][b]);
      if (a != b && place[b] >= 0) other[a] = std::max(other[a], scores.pairs[a][b]);
    }
    if (place[a] >= 0) likes_[place[a]] = std::max(best[a] - other[a], 0);
  }

  for (int32_t i = 0; i < sequences.count(); ++i) {
    Letters& letters = sequences_[i];
    for (const uint8_t residue : letters_of(database, i)) {
      letters.most += best[residue];
      if (place[residue] >= 0) {
        ++letters.counts[place[residue]];
        letters.others += other[residue];
      } else {
        letters.unknown += best[residue];
      }
    }
    letters.needed = scores.needed(wanted.length_threshold * sequences.lengths[i]);
  }

  std::iota(by_length_.begin(), by_length_.end(), 0);
  std::ranges::stable_sort(by_length_, {}, [&](int32_t i) { return sequences.lengths[i]; });
  int32_t most = 0;
  for (const int32_t i : by_length_) {
    most_so_far_.push_back(most = std::max(most, sequences_[i].most));
  }
}

PossibleLinks::Part PossibleLinks::partners(int32_t sequence) const {
  if (!both_sides_) return {0, by_length_.size()};
  const Letters& letters = sequences_[sequence];
  const auto begin = std::ranges::partition_point(
      most_so_far_, [&](int32_t shorter) { return shorter < letters.needed; });
  const auto end = std::ranges::partition_point(
      by_length_, [&](int32_t longer) { return sequences_[longer].needed <= letters.most; });
  const auto first = static_cast<size_t>(begin - most_so_far_.begin());
  return {first, std::max(first, static_cast<size_t>(end - by_length_.begin()))};
}

bool PossibleLinks::can_link(int32_t a, int32_t b) const {
  const Letters& first = sequences_[a];
  const Letters& second = sequences_[b];
  const double needed =
      both_sides_ ? std::max(first.needed, second.needed) : std::min(first.needed, second.needed);
  if (std::min(first.most, second.most) < needed) return false;
  int32_t count = std::min(first.others, second.others) + first.unknown + second.unknown;
  for (int i = 0; i < kTrueAminoAcids; ++i) {
    count += likes_[i] * std::min(first.counts[i], second.counts[i]);
  }
  return count >= needed;
}

}  // namespace quorl

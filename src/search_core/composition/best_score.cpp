// Each profile has a lane of its own, so that no lane ever waits for another (Rognes 2011, "Faster
// Smith-Waterman database searches with inter-sequence SIMD parallelisation").
#include "search_core/composition/best_score.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/valid_scores.h"

namespace quorl {
namespace {

constexpr size_t kLetters = 32;  // that a sequence may have, with room

// Of a pair of letters. With it a score is high, and from there on it need not fit.
constexpr int16_t kLargestPair = ProfileScorer::kHigh;

using EightLanes = int16_t __attribute__((vector_size(16)));
using SixteenLanes = int16_t __attribute__((vector_size(32)));
using ThirtyTwoLanes = int16_t __attribute__((vector_size(64)));

// Merges a pair of vectors as the halves of a pack of cards are shuffled.
template <class Vector, int32_t... kPlace>
[[gnu::always_inline]] inline void shuffle(const Vector& a, const Vector& b, Vector* to,
                                           std::integer_sequence<int32_t, kPlace...>) {
  constexpr int32_t kSize = sizeof...(kPlace);
  to[0] = __builtin_shufflevector(a, b, (kPlace / 2 + kPlace % 2 * kSize)...);
  to[1] = __builtin_shufflevector(a, b, (kPlace / 2 + kPlace % 2 * kSize + kSize / 2)...);
}

// Turns rows into columns by shuffles of all rows.
template <class Vector, size_t kSize>
[[gnu::always_inline]] inline void transpose(Vector (&rows)[kSize]) {
#pragma GCC unroll 4
  for (size_t round = 1; round < kSize; round *= 2) {
    Vector shuffled[kSize];
#pragma GCC unroll 8
    for (size_t i = 0; i < kSize / 2; ++i) {
      shuffle(rows[i], rows[i + kSize / 2], &shuffled[2 * i],
              std::make_integer_sequence<int32_t, kSize>());
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < kSize; ++i) rows[i] = shuffled[i];
  }
}

// The scores of one position of each profile, with those of a letter side by side.
template <class Lanes>
struct PositionScores {
  static constexpr size_t kLanes = sizeof(Lanes) / sizeof(int16_t);
  // Two short scores are as long as one in a row.
  typedef uint32_t Pairs __attribute__((vector_size(sizeof(Lanes))));

  Lanes of_letter[kLetters];
  Pairs distances = {};  // of all scores from kScoreMin, in one: valid ones have 16 bits

  // Takes a row of each profile, which has scores for the first letters.
  [[gnu::always_inline]] void fill(const int32_t* const (&rows)[kLanes], size_t letters) {
    constexpr size_t kPart = kLanes / 2;
    size_t first = 0;
    for (; first + kPart < letters; first += kPart) fill_part(rows, first);
    fill_part(rows, letters - kPart);
  }
  bool are_valid() const {
    uint32_t all = 0;
    for (const uint32_t some : std::bit_cast<std::array<uint32_t, kLanes / 2>>(distances)) {
      all |= some;
    }
    return all <= uint32_t{kScoreMax} - kScoreMin;
  }

 private:
  // For as many letters as there are pairs of lanes.
  [[gnu::always_inline]] void fill_part(const int32_t* const (&rows)[kLanes], size_t first) {
    Pairs pairs[kLanes / 2];
    Pairs distances = {};
#pragma GCC unroll 16
    for (size_t i = 0; i < kLanes / 2; ++i) {
      Pairs even, odd;
      std::memcpy(&even, rows[2 * i] + first, sizeof even);
      std::memcpy(&odd, rows[2 * i + 1] + first, sizeof odd);
      distances |= (even - kScoreMin) | (odd - kScoreMin);
      const auto scores = (Lanes)((even & 0xFFFF) | (odd << 16));
      const Lanes most = Lanes{} + kLargestPair;
      pairs[i] = (Pairs)(scores < most ? scores : most);
    }
    this->distances |= distances;
    transpose(pairs);
#pragma GCC unroll 16
    for (size_t i = 0; i < kLanes / 2; ++i) of_letter[first + i] = (Lanes)pairs[i];
  }
};

// Goes over the sequence once for some positions of the profiles. A column holds the best
// alignments that end in it and, behind them, the same ending with a gap along the profile.
template <class Lanes, size_t kPositions>
[[gnu::always_inline]] inline void scan(const PositionScores<Lanes> (&scores)[kPositions],
                                        std::span<const uint8_t> sequence, int16_t gap_first,
                                        int16_t gap_extend, int16_t* column, Lanes* best) {
  typedef uint16_t Wrapping __attribute__((vector_size(sizeof(Lanes))));  // behind a high score
  const Lanes zero = {}, first = zero + gap_first, next = zero + gap_extend;
  Lanes diagonal[kPositions] = {}, gap[kPositions] = {};  // along the sequence
  Lanes highest = zero;
  for (const uint8_t letter : sequence) {
    Lanes above, column_gap;
    std::memcpy(&above, column, sizeof above);
    std::memcpy(&column_gap, column + scores->kLanes, sizeof column_gap);
#pragma GCC unroll 4
    for (size_t i = 0; i < kPositions; ++i) {
      auto paired = (Lanes)((Wrapping)diagonal[i] + (Wrapping)scores[i].of_letter[letter]);
      diagonal[i] = above;
      paired = paired > column_gap ? paired : column_gap;
      paired = paired > zero ? paired : zero;
      above = paired > gap[i] ? paired : gap[i];
      highest = highest > above ? highest : above;
      const Lanes opened = paired - first, column_opened = above - first;
      gap[i] -= next;
      gap[i] = gap[i] > opened ? gap[i] : opened;
      column_gap -= next;
      column_gap = column_gap > column_opened ? column_gap : column_opened;
    }
    std::memcpy(column, &above, sizeof above);
    std::memcpy(column + scores->kLanes, &column_gap, sizeof column_gap);
    column += 2 * scores->kLanes;
  }
  *best = highest > *best ? highest : *best;
}

}  // namespace

ProfileScorer::ProfileScorer(std::span<const uint8_t> sequence, int32_t gap_open,
                             int32_t gap_extend)
    : sequence_(sequence.begin(), sequence.end()), gap_open_(gap_open), gap_extend_(gap_extend) {}

template <class Lanes>
[[gnu::always_inline]] inline bool ProfileScorer::score(std::span<const Profile> profiles,
                                                        int32_t* scores) {
  constexpr size_t kLanes = PositionScores<Lanes>::kLanes;
  // As many as there are registers for.
  constexpr int32_t kPositions = sizeof(Lanes) == sizeof(ThirtyTwoLanes) ? 3 : 2;
  PositionScores<Lanes> position_scores[kPositions];
  // Letters that the profiles lack score the least, like positions behind their ends: only gaps go
  // on, which never set a new best score.
  for (auto& some : position_scores) std::ranges::fill(some.of_letter, Lanes{} + kScoreMin);
  std::array<int32_t, kLetters> least;
  least.fill(kScoreMin);
  while (!profiles.empty()) {
    const auto some = profiles.first(std::min(profiles.size(), kLanes));
    columns_.assign(2 * kLanes * sequence_.size() / std::size(CacheLine().numbers) + 1, {});
    const size_t letters = std::min<size_t>(some.front().rows.stride, kAminoAcidCodes);
    int32_t length = 0;
    for (const Profile& profile : some) length = std::max(length, profile.length);
    Lanes best = {};
    for (int32_t position = 0; position < length; position += kPositions) {
      for (int32_t k = 0; k < kPositions; ++k) {
        const int32_t* rows[kLanes];
        for (size_t lane = 0; lane < kLanes; ++lane) {
          const bool is_inside = lane < some.size() && position + k < some[lane].length;
          rows[lane] =
              is_inside ? some[lane].rows[static_cast<size_t>(position + k)] : least.data();
        }
        position_scores[k].fill(rows, letters);
      }
      scan(position_scores, sequence_, static_cast<int16_t>(gap_open_ + gap_extend_),
           static_cast<int16_t>(gap_extend_), columns_.front().numbers, &best);
    }
    for (size_t lane = 0; lane < some.size(); ++lane) {
      *scores++ = std::min<int32_t>(best[lane], kHigh);
    }
    profiles = profiles.subspan(some.size());
  }
  return std::ranges::all_of(position_scores, [](const auto& some) { return some.are_valid(); });
}

bool ProfileScorer::best_scores(std::span<const Profile> profiles, int32_t* scores) {
  const bool fits = gap_open_ >= 0 && gap_extend_ >= 0 &&
                    int64_t{gap_open_} + 2 * int64_t{gap_extend_} <= INT16_MAX;
  if (!fits) {
    for (const Profile& profile : profiles) {
      const auto cells = static_cast<size_t>(profile.length) * profile.rows.stride;
      if (!are_valid_scores({profile.rows.first, cells})) return false;
      const LocalAlignmentProblem problem{nullptr,
                                          profile.length,
                                          sequence_.data(),
                                          static_cast<int32_t>(sequence_.size()),
                                          profile.rows,
                                          /*by position*/ true,
                                          gap_open_,
                                          gap_extend_};
      *scores++ = std::min(Quorl_SmithWatermanScoreOnly(problem, {}, &workspace_).score, kHigh);
    }
    return true;
  }
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) return score_avx512(profiles, scores);
  if (usable_instructions >= Instructions::kAvx2) return score_avx2(profiles, scores);
#endif
  return score<EightLanes>(profiles, scores);
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) bool ProfileScorer::score_avx512(
    std::span<const Profile> profiles, int32_t* scores) {
  return score<ThirtyTwoLanes>(profiles, scores);
}
__attribute__((target("avx2"))) bool ProfileScorer::score_avx2(std::span<const Profile> profiles,
                                                               int32_t* scores) {
  return score<SixteenLanes>(profiles, scores);
}
#endif

}  // namespace quorl

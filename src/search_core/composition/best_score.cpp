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

namespace quorl {
namespace {

constexpr size_t kLetters = 32;  // columns of a row, with room

// Of a pair of letters. With it a score is high, and from there on it need not fit.
constexpr int32_t kLargestPair = ProfileScorer::kHigh;

using EightLanes = int16_t __attribute__((vector_size(16)));
using SixteenLanes = int16_t __attribute__((vector_size(32)));
using ThirtyTwoLanes = int16_t __attribute__((vector_size(64)));

// In halves: the compiler takes vectors that are wider than a register apart, number by number.
using Row = std::array<SixteenLanes, 2>;
constexpr Row kLeastScores = {SixteenLanes{} + kScoreMin, SixteenLanes{} + kScoreMin};

// Letters that the profile lacks score the least.
[[gnu::always_inline]] inline void shorten(const int32_t* row, size_t letters, Row* to) {
  constexpr size_t kPart = 8;
  using Scores = int32_t __attribute__((vector_size(kPart * sizeof(int32_t))));
  using ShortScores = int16_t __attribute__((vector_size(kPart * sizeof(int16_t))));
  const Scores least = Scores{} + kScoreMin, most = Scores{} + kLargestPair;
  *to = kLeastScores;
  for (const size_t first : {size_t{0}, kPart, letters - 2 * kPart, letters - kPart}) {
    Scores scores;
    std::memcpy(&scores, row + first, sizeof scores);
    scores = scores > least ? scores : least;
    scores = scores < most ? scores : most;
    const auto short_scores = __builtin_convertvector(scores, ShortScores);
    std::memcpy(reinterpret_cast<int16_t*>(to) + first, &short_scores, sizeof short_scores);
  }
}

// Scores of both rows in turn.
template <int32_t... kPair>
[[gnu::always_inline]] inline void shuffle(const Row& a, const Row& b, Row* to,
                                           std::integer_sequence<int32_t, kPair...>) {
  constexpr int32_t kHalf = kLetters / 2, kQuarter = kHalf / 2;
  for (size_t i = 0; i < 2; ++i) {
    to[i] = {__builtin_shufflevector(a[i], b[i], (kPair / 2 + kPair % 2 * kHalf)...),
             __builtin_shufflevector(a[i], b[i], (kPair / 2 + kQuarter + kPair % 2 * kHalf)...)};
  }
}

// The scores of one position of each profile, with those of a letter side by side.
template <class Lanes>
struct PositionScores {
  static constexpr size_t kLanes = sizeof(Lanes) / sizeof(int16_t);
  union {
    Lanes of_letter[kLetters];
    Row rows[kLanes];  // while they are sorted
  };

  [[gnu::always_inline]] void fill(std::span<const ProfileScorer::Profile> profiles,
                                   int32_t position) {
    constexpr int kRounds = std::countr_zero(kLanes);
    Row others[kLanes];
    Row *from = kRounds % 2 ? others : rows, *to = kRounds % 2 ? rows : others;
    for (size_t lane = 0; lane < kLanes; ++lane) {
      if (lane < profiles.size() && position < profiles[lane].length) {
        const ScoreRows& all = profiles[lane].rows;
        shorten(all[static_cast<size_t>(position)], std::min<size_t>(all.stride, kAminoAcidCodes),
                &from[lane]);
      } else {
        from[lane] = kLeastScores;  // only gaps go on, which never set a new best score
      }
    }
    // Shuffled like the halves of a pack of cards until the scores of each letter are together.
    for (int round = 0; round < kRounds; ++round, std::swap(from, to)) {
      for (size_t i = 0; i < kLanes / 2; ++i) {
        shuffle(from[i], from[i + kLanes / 2], &to[2 * i],
                std::make_integer_sequence<int32_t, kLetters / 2>());
      }
    }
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
  Lanes highest = *best;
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
  *best = highest;
}

}  // namespace

ProfileScorer::ProfileScorer(std::span<const uint8_t> sequence, int32_t gap_open,
                             int32_t gap_extend)
    : sequence_(sequence.begin(), sequence.end()), gap_open_(gap_open), gap_extend_(gap_extend) {}

template <class Lanes>
[[gnu::always_inline]] inline void ProfileScorer::score(std::span<const Profile> profiles,
                                                        int32_t* scores) {
  constexpr size_t kLanes = PositionScores<Lanes>::kLanes;
  // As many as there are registers for.
  constexpr int32_t kPositions = sizeof(Lanes) == sizeof(ThirtyTwoLanes) ? 3 : 2;
  PositionScores<Lanes> position_scores[kPositions];
  while (!profiles.empty()) {
    const auto some = profiles.first(std::min(profiles.size(), kLanes));
    columns_.assign(2 * kLanes * sequence_.size(), 0);
    int32_t length = 0;
    for (const Profile& profile : some) length = std::max(length, profile.length);
    Lanes best = {};
    for (int32_t position = 0; position < length; position += kPositions) {
      for (int32_t k = 0; k < kPositions; ++k) position_scores[k].fill(some, position + k);
      scan(position_scores, sequence_, static_cast<int16_t>(gap_open_ + gap_extend_),
           static_cast<int16_t>(gap_extend_), columns_.data(), &best);
    }
    for (size_t lane = 0; lane < some.size(); ++lane) {
      *scores++ = std::min<int32_t>(best[lane], kHigh);
    }
    profiles = profiles.subspan(some.size());
  }
}

void ProfileScorer::best_scores(std::span<const Profile> profiles, int32_t* scores) {
  const bool fits = gap_open_ >= 0 && gap_extend_ >= 0 &&
                    int64_t{gap_open_} + 2 * int64_t{gap_extend_} <= INT16_MAX;
  if (!fits) {
    for (const Profile& profile : profiles) {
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
    return;
  }
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) return score_avx512(profiles, scores);
  if (usable_instructions >= Instructions::kAvx2) return score_avx2(profiles, scores);
#endif
  score<EightLanes>(profiles, scores);
}

#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void ProfileScorer::score_avx512(
    std::span<const Profile> profiles, int32_t* scores) {
  score<ThirtyTwoLanes>(profiles, scores);
}
__attribute__((target("avx2"))) void ProfileScorer::score_avx2(std::span<const Profile> profiles,
                                                               int32_t* scores) {
  score<SixteenLanes>(profiles, scores);
}
#endif

}  // namespace quorl

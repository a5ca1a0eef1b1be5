// The letters are divided among the lanes in stretches, so that neighbours stand in one lane and a
// column depends on others only at the seams (Farrar 2007, "Striped Smith-Waterman").
#include "search_core/composition/best_score.h"

#include <algorithm>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"

#ifdef __x86_64__
// The compiler takes the undefined operands of some intrinsics for a mistake.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#define QUORL_AVX512 __attribute__((target("avx512f,avx512bw,avx512vl")))
#define QUORL_AVX512_INLINE __attribute__((target("avx512f,avx512bw,avx512vl"), always_inline)) inline
#endif

namespace quorl {
namespace {

constexpr int32_t kLanes = 32;
constexpr int16_t kNoLetter = kLanes - 1;  // past the end; scores the least

}  // namespace

ProfileScorer::ProfileScorer(std::span<const uint8_t> sequence, int32_t gap_open,
                             int32_t gap_extend)
    : sequence_(sequence.begin(), sequence.end()), gap_open_(gap_open), gap_extend_(gap_extend) {
  const size_t stretch = (sequence.size() + kLanes - 1) / kLanes;
  letters_.resize(stretch);
  for (size_t i = 0; i < stretch; ++i) {
    for (size_t lane = 0; lane < kLanes; ++lane) {
      const size_t place = lane * stretch + i;
      letters_[i].values[lane] = place < sequence.size() ? int16_t{sequence[place]} : kNoLetter;
    }
  }
  scores_.resize(stretch);
  next_scores_.resize(stretch);
  gaps_.resize(stretch);
}

int32_t ProfileScorer::best_score(const ScoreRows& rows, int32_t profile_length) {
  if (sequence_.empty()) return 0;
  if (usable_instructions >= Instructions::kAvx512 && gap_open_ + gap_extend_ < kTooHigh) {
    const int32_t score = best_short_score(rows, profile_length);
    if (score < kTooHigh) return score;
  }
  const LocalAlignmentProblem problem{nullptr,
                                      profile_length,
                                      sequence_.data(),
                                      static_cast<int32_t>(sequence_.size()),
                                      rows,
                                      true,
                                      gap_open_,
                                      gap_extend_};
  return Quorl_SmithWatermanScoreOnly(problem, {}, &workspace_).score;
}

#ifdef __x86_64__

namespace {

using Vector = __m512i;

template <class T>
QUORL_AVX512_INLINE Vector load(const T& from) {
  return _mm512_load_si512(&from);
}
template <class T>
QUORL_AVX512_INLINE void store(T* to, Vector v) {
  _mm512_store_si512(to, v);
}

// The scores of a row by letter. Letters that it lacks score the least.
QUORL_AVX512_INLINE Vector row_scores(const int32_t* row, __mmask16 last_letters) {
  const Vector least = _mm512_set1_epi32(INT16_MIN);
  const __m256i low = _mm512_cvtsepi32_epi16(_mm512_loadu_si512(row));
  const __m256i high =
      _mm512_cvtsepi32_epi16(_mm512_mask_loadu_epi32(least, last_letters, row + 16));
  return _mm512_inserti64x4(_mm512_castsi256_si512(low), high, 1);
}

// Moves each lane to the next one; the first becomes that of `first`.
QUORL_AVX512_INLINE Vector next_lane(Vector v, Vector first) {
  const Vector places = _mm512_set_epi16(30, 29, 28, 27, 26, 25, 24, 23, 22, 21, 20, 19, 18, 17, 16,
                                         15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0, 32);
  return _mm512_permutex2var_epi16(v, places, first);
}

}  // namespace

QUORL_AVX512 int32_t ProfileScorer::best_short_score(const ScoreRows& rows,
                                                     int32_t profile_length) {
  const Vector zero = _mm512_setzero_si512();
  const Vector least = _mm512_set1_epi16(INT16_MIN);
  const Vector gap_first = _mm512_set1_epi16(static_cast<int16_t>(gap_open_ + gap_extend_));
  const Vector gap_next = _mm512_set1_epi16(static_cast<int16_t>(gap_extend_));
  const auto letter_count = std::min<size_t>(rows.stride, kAminoAcidCodes);
  const auto last_letters = static_cast<__mmask16>((1u << (letter_count - 16)) - 1);
  const size_t stretch = letters_.size();
  std::ranges::fill(scores_, Lanes{});
  for (Lanes& gap : gaps_) store(&gap, least);

  Vector best = zero;
  for (int32_t i = 0; i < profile_length; ++i) {
    const Vector of_letter = row_scores(rows[static_cast<size_t>(i)], last_letters);
    Vector diagonal = next_lane(load(scores_.back()), zero);
    Vector gap = least;  // along the sequence
    for (size_t j = 0; j < stretch; ++j) {
      const Vector pair = _mm512_permutexvar_epi16(load(letters_[j]), of_letter);
      const Vector row_gap = load(gaps_[j]);
      Vector score = _mm512_max_epi16(_mm512_adds_epi16(diagonal, pair), zero);
      score = _mm512_max_epi16(score, _mm512_max_epi16(row_gap, gap));
      best = _mm512_max_epi16(best, score);
      store(&next_scores_[j], score);
      diagonal = load(scores_[j]);
      const Vector opened = _mm512_subs_epi16(score, gap_first);
      store(&gaps_[j], _mm512_max_epi16(_mm512_subs_epi16(row_gap, gap_next), opened));
      gap = _mm512_max_epi16(_mm512_subs_epi16(gap, gap_next), opened);
    }
    // Gaps that go on into the next lane's stretch. They never set a new best score.
    for (int32_t lane = 0; lane < kLanes; ++lane) {
      gap = next_lane(gap, least);
      for (size_t j = 0; j < stretch; ++j) {
        Vector score = load(next_scores_[j]);
        if (_mm512_cmpgt_epi16_mask(gap, _mm512_subs_epi16(score, gap_first)) == 0) {
          lane = kLanes;
          break;
        }
        score = _mm512_max_epi16(score, gap);
        store(&next_scores_[j], score);
        const Vector opened = _mm512_subs_epi16(score, gap_first);
        store(&gaps_[j], _mm512_max_epi16(load(gaps_[j]), opened));
        gap = _mm512_subs_epi16(gap, gap_next);
      }
    }
    scores_.swap(next_scores_);
  }
  alignas(64) int16_t lanes[kLanes];
  store(lanes, best);
  return *std::ranges::max_element(lanes);
}

#else

int32_t ProfileScorer::best_short_score(const ScoreRows&, int32_t) { return kTooHigh; }

#endif

}  // namespace quorl

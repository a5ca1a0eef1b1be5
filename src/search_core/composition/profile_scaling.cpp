/*
 * Turns the log ratios of a profile into whole-number scores at one lambda, for the composition of
 * one subject. scale_profile picks the widest usable instructions. The plain and AVX2 ways run
 * scale_row on each row in doubles; the AVX-512 way works in floats and hands a row to scale_row
 * when the rounding of one of its scores is in doubt. That way also reads close_ratios, which must
 * be filled from the same log_ratios beforehand.
 */
#include "search_core/composition/profile_scaling.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <limits>

#include "search_core/engine/instructions.h"
#include "search_core/stats/alphabet.h"
#ifdef __x86_64__
#include "search_core/engine/avx512.h"
#endif

namespace quorl {
namespace {

constexpr int kColumns = 4;  // at a time
// The loops over columns have no step for a remainder, so the groups must cover the row exactly.
static_assert(kAminoAcidCodes % kColumns == 0);
typedef double Reals __attribute__((vector_size(kColumns * sizeof(double))));
typedef int64_t Truths __attribute__((vector_size(kColumns * sizeof(int64_t))));
typedef int32_t Scores __attribute__((vector_size(kColumns * sizeof(int32_t))));

[[gnu::always_inline]] inline void scale_row(const ProfileStart& start, size_t i, double lambda,
                                             const LetterProbabilities& subject, int32_t* row) {
  constexpr double kLowest = std::numeric_limits<int32_t>::min();
  std::array<double, kAminoAcidCodes> scores;
  for (int j = 0; j < kAminoAcidCodes; j += kColumns) {
    Reals ratios;
    std::memcpy(&ratios, start.log_ratios[i] + j, sizeof ratios);
    const Reals scaled = ratios / lambda;
    // True only for -infinity, the logarithm of a ratio of 0. It has to be replaced before the
    // average is taken, because -infinity times a share of 0 is not a number and would spoil the
    // sum.
    const Truths impossible = ratios < -std::numeric_limits<double>::max();
    const Reals all = impossible ? Reals{} + kScoreMin : scaled;
    std::memcpy(&scores[j], &all, sizeof all);
  }
  double average = 0;
  // The expected score of this row against the subject's letters, taken before rounding.
  // Impossible letters count with kScoreMin, so a subject rich in them pulls X, U and O far down.
  for (uint8_t j : trueCharPositions) average += scores[j] * subject[j];
  const double unknown = std::min(average, kMaximumXscore);
  for (uint8_t j : {kResidueX, kResidueU, kResidueO}) scores[j] = unknown;
  for (int j = 0; j < kAminoAcidCodes; j += kColumns) {
    Reals all;
    std::memcpy(&all, &scores[j], sizeof all);
    // Converting a double below the range of int32_t has no defined result, so such scores stop at
    // the lowest integer.
    all = all < kLowest ? Reals{} + kLowest : all;
    // The conversion cuts off decimals, so half is first added away from zero: 2.5 becomes 3.0 and
    // gives 3, -2.5 becomes -3.0 and gives -3, and -2.4 becomes -2.9 and gives -2.
    const Scores rounded =
        __builtin_convertvector(all + (all < 0 ? Reals{} - 0.5 : Reals{} + 0.5), Scores);
    std::memcpy(row + j, &rounded, sizeof rounded);
  }
  // Must come last, since the loop above has also written a scaled value into this column.
  row[kResidueStop] = start.matrix[i][kResidueStop];
}

[[gnu::always_inline]] inline void scale_rows(const ProfileStart& start, double lambda,
                                              const LetterProbabilities& subject,
                                              SQuorlScoreMatrix* matrix) {
  for (size_t i = 0; i < start.log_ratios.row_count(); ++i) {
    scale_row(start, i, lambda, subject, (*matrix)[i]);
  }
}

// The vector forms save searches with profiles (qprofile) 8 % of their time.
#ifdef __x86_64__
__attribute__((target("avx2"))) void scale_rows_avx2(const ProfileStart& start, double lambda,
                                                     const LetterProbabilities& subject,
                                                     SQuorlScoreMatrix* matrix) {
  // The shared code is inlined here and so is compiled with the AVX2 instructions of this
  // function.
  scale_rows(start, lambda, subject, matrix);
}

// Half of a row in floats. No score within the range is further from the exact one than the errors
// below, so that it is rounded to the same number unless it lies that close to where two meet.
constexpr int kHalf = 16;
constexpr float kRange = 1024, kError = 3e-4f, kErrorOfAverage = 1e-3f;

// One bit for each letter, counted from the start of the upper half: code 21 sets bit 5. A code
// below kHalf would shift by a negative number, which does not compile in a constant.
constexpr __mmask16 lanes_of(std::initializer_list<uint8_t> letters) {
  uint32_t lanes = 0;
  for (uint8_t letter : letters) lanes |= 1u << (letter - kHalf);
  return static_cast<__mmask16>(lanes);
}
constexpr __mmask16 kUnknown = lanes_of({kResidueX, kResidueU, kResidueO});
constexpr __mmask16 kStop = lanes_of({kResidueStop});
constexpr __mmask16 kLastLetters = (1 << (kAminoAcidCodes - kHalf)) - 1;

struct HalfRow {
  __m512 scores;
  __mmask16 out_of_range;

  QUORL_AVX512_INLINE HalfRow(const float* ratios, __m512 inverse_lambda) {
    const __m512 own = _mm512_load_ps(ratios), scaled = _mm512_mul_ps(own, inverse_lambda);
    const __mmask16 possible =
        _mm512_cmp_ps_mask(own, _mm512_set1_ps(std::numeric_limits<float>::lowest()), _CMP_GE_OQ);
    scores = _mm512_mask_mov_ps(_mm512_set1_ps(kScoreMin), possible, scaled);
    // The error bounds hold only below kRange, so larger scores are marked for the exact way.
    // Letters that got kScoreMin are left out of the test, as their score needs no division. The
    // comparison is also true for a value that is not a number.
    out_of_range = _mm512_mask_cmp_ps_mask(possible, _mm512_abs_ps(scaled), _mm512_set1_ps(kRange),
                                           _CMP_NLT_UQ);
  }
  // `unsure` becomes where the exact score may be another one.
  QUORL_AVX512_INLINE __m512i rounded(__m512 error, __mmask16* unsure) const {
    const __m512 half = _mm512_set1_ps(0.5f);
    const __m512i sign = _mm512_set1_epi32(INT32_MIN);
    // 0xEA selects half | (sign & scores), which is 0.5 with the sign of the score, as in
    // scale_row.
    const __m512 away_from_zero = _mm512_add_ps(
        scores, _mm512_castsi512_ps(_mm512_ternarylogic_epi32(sign, _mm512_castps_si512(scores),
                                                              _mm512_castps_si512(half), 0xEA)));
    const __m512i numbers = _mm512_cvttps_epi32(away_from_zero);
    // What the conversion cut off, from 0 to 1. Near either end a small error could change the
    // integer. A score of 2.4999 becomes 2.9999, which cuts off 0.9999; that is 0.4999 from a
    // half, more than 0.5 - 0.0003, so it is unsure. A score of 2.3 cuts off 0.8 and is sure.
    const __m512 cut_off =
        _mm512_abs_ps(_mm512_sub_ps(away_from_zero, _mm512_cvtepi32_ps(numbers)));
    const __m512 from_half = _mm512_abs_ps(_mm512_sub_ps(cut_off, half));
    *unsure = out_of_range | _mm512_cmp_ps_mask(from_half, _mm512_sub_ps(half, error), _CMP_GT_OQ);
    return numbers;
  }
};

QUORL_AVX512 void scale_rows_avx512(const ProfileStart& start, double lambda,
                                    const LetterProbabilities& subject, SQuorlScoreMatrix* matrix) {
  alignas(64) std::array<float, 2 * kHalf> shares{};
  // Other letters keep a share of 0, so that whole registers can be multiplied and summed.
  for (uint8_t j : trueCharPositions) shares[j] = static_cast<float>(subject[j]);
  const __m512 low_shares = _mm512_load_ps(shares.data());
  const __m512 high_shares = _mm512_load_ps(shares.data() + kHalf);
  const __m512 inverse = _mm512_set1_ps(static_cast<float>(1 / lambda));
  const __m512 error = _mm512_set1_ps(kError);
  const __m512 high_error = _mm512_mask_mov_ps(error, kUnknown, _mm512_set1_ps(kErrorOfAverage));
  for (size_t i = 0; i < start.close_ratios.row_count(); ++i) {
    const float* const ratios = start.close_ratios[i];
    const HalfRow low(ratios, inverse);
    HalfRow high(ratios + kHalf, inverse);
    const float average = _mm512_reduce_add_ps(_mm512_add_ps(
        _mm512_mul_ps(low.scores, low_shares), _mm512_mul_ps(high.scores, high_shares)));
    high.scores = _mm512_mask_mov_ps(high.scores, kUnknown,
                                     _mm512_set1_ps(std::min(average, float{kMaximumXscore})));
    // Only the low side needs this test, because the cap has already replaced high averages by
    // kMaximumXscore.
    if (average < -kRange) [[unlikely]]
      high.out_of_range |= kUnknown;
    __mmask16 unsure, high_unsure;
    int32_t* const row = (*matrix)[i];
    _mm512_store_si512(row, low.rounded(error, &unsure));
    // Aligned access needs rows that start on 64-byte boundaries. This load and that of the ratios
    // also read past the last letter code, up to column 32.
    const __m512i stop = _mm512_load_si512(start.matrix[i] + kHalf);
    // The mask keeps the store within the letter codes.
    _mm512_mask_store_epi32(
        row + kHalf, kLastLetters,
        _mm512_mask_mov_epi32(high.rounded(high_error, &high_unsure), kStop, stop));
    // One doubtful letter is enough to compute the whole row again from the doubles, which
    // overwrites what was just stored.
    if ((unsure | high_unsure) != 0) [[unlikely]]
      scale_row(start, i, lambda, subject, row);
  }
}
#endif

}  // namespace

// An infinite ratio stays infinite as a float, which is how HalfRow recognises impossible letters.
ScoreTable<float> close_ratios(const ScoreTable<double>& log_ratios) {
  ScoreTable<float> close(log_ratios.row_count(), log_ratios.column_count());
  for (size_t i = 0; i < log_ratios.row_count(); ++i) {
    std::transform(log_ratios[i], log_ratios[i] + kAminoAcidCodes, close[i],
                   [](double ratio) { return static_cast<float>(ratio); });
  }
  return close;
}

void scale_profile(const ProfileStart& start, double lambda, const LetterProbabilities& subject,
                   SQuorlScoreMatrix* matrix) {
#ifdef __x86_64__
  // The levels are ordered, so the widest must be tested first; a processor with AVX-512 would
  // pass the AVX2 test too.
  if (usable_instructions >= Instructions::kAvx512) {
    return scale_rows_avx512(start, lambda, subject, matrix);
  }
  if (usable_instructions >= Instructions::kAvx2) {
    return scale_rows_avx2(start, lambda, subject, matrix);
  }
#endif
  scale_rows(start, lambda, subject, matrix);
}

}  // namespace quorl

/*
 * Rescales a profile so that its lambda for the composition of a query becomes the ungapped lambda
 * of the underlying matrix. The factor is the lambda found for the profile divided by the wanted
 * one, since lambda shrinks as scores grow. Factors can be found for several profiles in one call
 * and applied later with scale_profile, or both steps done for one profile by RPSRescalePssm. A
 * negative factor means that there is none and must not be applied.
 */
#include "search_core/stats/profile_rescale.h"

#include <algorithm>
#include <cstring>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/gapped_params.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// Both vectors of a form have the same number of elements, as the conversions between them
// require.
template <int kVector>
struct Vectors;
template <>
struct Vectors<4> {
  using Scores = int32_t __attribute__((vector_size(16)));
  using Products = double __attribute__((vector_size(32)));
};
template <>
struct Vectors<8> {
  using Scores = int32_t __attribute__((vector_size(32)));
  using Products = double __attribute__((vector_size(64)));
};

// `kVector` scores of a row at once. The last ones may overlap those before.
template <int kVector>
[[gnu::always_inline]] inline void scale_rows(const ScoreRows& profile, int32_t length,
                                              double factor, SQuorlScoreMatrix* scaled) {
  using Scores = Vectors<kVector>::Scores;
  using Products = Vectors<kVector>::Products;
  // Profiles of older databases have rows of 26 letters.
  const int letters = static_cast<int>(std::min<size_t>(profile.stride, kAminoAcidCodes));
  for (size_t i = 0; i < static_cast<size_t>(length); ++i) {
    const int32_t* const from = profile[i];
    int32_t* const to = (*scaled)[i];
    for (int code = 0; code < letters; code += kVector) {
      // With 26 letters and vectors of 8 the parts start at 0, 8, 16 and 18. Scores in the overlap
      // are read from the source row again, so they aren't scaled twice; source and target must
      // therefore be different memory.
      code = std::min(code, letters - kVector);
      Scores scores;
      std::memcpy(&scores, from + code, sizeof scores);
      // As QUORL_Nint.
      const Products products = __builtin_convertvector(scores, Products) * factor;
      // The conversion to integers cuts off the fraction, so the half takes the sign of the
      // product: at a factor of 0.5, 5 becomes 3 and -5 becomes -3.
      const Products half = products >= 0 ? Products{} + 0.5 : Products{} - 0.5;
      const Scores rounded = __builtin_convertvector(products + half, Scores);
      // kScoreMin marks a missing score and has to stay recognizable, so it isn't scaled.
      scores = scores > kScoreMin ? rounded : scores;
      std::memcpy(to + code, &scores, sizeof scores);
    }
    // The loop has scaled this column too; the original score is put back.
    to[kResidueX] = from[kResidueX];
    std::fill(to + letters, to + kAminoAcidCodes, kScoreMin);
  }
}

// Wider registers save searches in profile databases (qdomain) 15 % of their time.
#ifdef __x86_64__
__attribute__((target("avx512f,avx512bw,avx512vl"))) void scale_rows_avx512(
    const ScoreRows& profile, int32_t length, double factor, SQuorlScoreMatrix* scaled) {
  scale_rows<8>(profile, length, factor, scaled);
}
__attribute__((target("avx2"))) void scale_rows_avx2(const ScoreRows& profile, int32_t length,
                                                     double factor, SQuorlScoreMatrix* scaled) {
  scale_rows<4>(profile, length, factor, scaled);
}
#else
constexpr auto scale_rows_avx512 = scale_rows<4>, scale_rows_avx2 = scale_rows<4>;
#endif

}  // namespace

double RPSfindUngappedLambda(const char* matrix) {
  const auto rows = Quorl_GetMatrixValues(matrix);
  return rows.empty() ? 0 : rows.front().Lambda;
}

SQuorlScoreMatrix scale_profile(const ScoreRows& profile, int32_t profile_length, double factor,
                                SQuorlScoreMatrix memory) {
  const auto rows = static_cast<size_t>(profile_length);
  // Reused memory may have more rows than the profile, and those keep their old contents.
  if (memory.row_count() < rows) memory = SQuorlScoreMatrix(rows, kAminoAcidCodes);
  const auto scale = best_form(scale_rows<4>, scale_rows_avx2, scale_rows_avx512);
  scale(profile, profile_length, factor, &memory);
  return memory;
}

void find_profile_factors(std::span<const ProfileAndQuery> pairs, double scale_factor,
                          const QuorlScoreBlk& block, double* factors) {
  const double old_lambda = RPSfindUngappedLambda(block.matrix_name.c_str()) / scale_factor;
  if (old_lambda <= 0) {
    std::fill_n(factors, pairs.size(), -1);
    return;
  }
  find_profile_lambdas(pairs, old_lambda, factors);
  // A lambda of -1 stays negative but doesn't stay -1, so callers have to test for less than 0.
  for (size_t i = 0; i < pairs.size(); ++i) factors[i] /= old_lambda;
}

std::optional<SQuorlScoreMatrix> RPSRescalePssm(double scale_factor, int32_t query_length,
                                                const uint8_t* query, int32_t profile_length,
                                                const ScoreRows& profile,
                                                const QuorlScoreBlk& block) {
  const ProfileAndQuery pair = {
      profile, profile_length, {query, static_cast<size_t>(query_length)}};
  double factor;
  find_profile_factors({&pair, 1}, scale_factor, block, &factor);
  if (factor < 0) return std::nullopt;
  return scale_profile(profile, profile_length, factor);
}

}  // namespace quorl

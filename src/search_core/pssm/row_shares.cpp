/*
 * Adds up what each chosen row of an alignment earns from a series of columns. The constructor
 * fixes the rows and, with AVX-512 and enough rows, builds a bit mask that gathers their letters
 * 64 at a time. Each add_column call then adds one column to the running sums, in the vector form
 * if there is a mask, and in the plain loop if there is none or the vector form declines. The sums
 * only grow, so another block of columns needs a new object.
 */
#include "search_core/pssm/row_shares.h"

#include <algorithm>
#include <array>
#include <bit>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"
#ifdef __x86_64__
#include "search_core/stats/letter_values_avx512.h"
#endif

namespace quorl {
namespace {

constexpr size_t kSumsAtOnce = 8;
constexpr size_t kManyRows = 48;  // that are worth the preparations of the vector form

constexpr bool is_amino_acid(size_t letter) { return letter != 0 && letter != kResidueX; }

}  // namespace

RowShares::RowShares(const std::vector<uint32_t>& rows)
    : rows_(rows), sums_((rows.size() + kSumsAtOnce - 1) / kSumsAtOnce * kSumsAtOnce) {
  // This return also covers an empty list, on which rows.back() would be undefined. An empty
  // chosen_ is what sends add_column to the plain loop.
  if (usable_instructions < Instructions::kAvx512 || rows.size() < kManyRows) return;
  chosen_.resize(rows.back() / kAtOnce + 1);
  for (uint32_t row : rows) chosen_[row / kAtOnce] |= uint64_t{1} << row % kAtOnce;
  letters_.resize(rows.size() + 2 * kAtOnce);
}

#ifdef __x86_64__
// False for letters that no sequence has.
QUORL_AVX512 bool RowShares::add_column_avx512(const uint8_t* column, Letters* letters) {
  uint8_t* end = letters_.data();
  __m512i highest = _mm512_setzero_si512();
  for (uint64_t chosen : chosen_) {
    const __m512i some = _mm512_maskz_compress_epi8(chosen, _mm512_loadu_si512(column));
    highest = _mm512_max_epu8(highest, some);
    _mm512_storeu_si512(end, some);
    end += std::popcount(chosen);
    column += kAtOnce;
  }
  // sums_ is still untouched here, so the plain loop can take over the whole column.
  if (_mm512_cmpge_epu8_mask(highest, _mm512_set1_epi8(kAminoAcidCodes)) != 0) return false;
  // The count below reads in steps of 64; bytes of 255 behind the last letter match no code there.
  _mm512_storeu_si512(end, _mm512_set1_epi8(-1));

  std::array<int32_t, kAminoAcidCodes> counts{};
  for (const uint8_t* next = letters_.data(); next < end; next += kAtOnce) {
    const __m512i some = _mm512_loadu_si512(next);
    for (int letter = 0; letter < kAminoAcidCodes; ++letter) {
      counts[letter] +=
          std::popcount(_mm512_cmpeq_epi8_mask(some, _mm512_set1_epi8(static_cast<char>(letter))));
    }
  }
  *letters = {};
  for (size_t letter = 0; letter < counts.size(); ++letter) {
    letters->distinct += counts[letter] > 0;
    letters->amino_acids += counts[letter] > 0 && is_amino_acid(letter);
  }

  std::array<double, kAminoAcidCodes> shares;
  for (size_t letter = 0; letter < shares.size(); ++letter) {
    shares[letter] = 1.0 / (letters->distinct * std::max(counts[letter], 1));
  }
  const LetterValues values(shares);
  for (size_t i = 0; i < sums_.size(); i += kSumsAtOnce) {
    const __m512d some = values.of(letters_.data() + i);
    _mm512_storeu_pd(&sums_[i], _mm512_add_pd(_mm512_loadu_pd(&sums_[i]), some));
  }
  return true;
}
#else
bool RowShares::add_column_avx512(const uint8_t*, Letters*) { return false; }
#endif

RowShares::Letters RowShares::add_column(const uint8_t* column) {
  Letters letters{};
  if (!chosen_.empty() && add_column_avx512(column, &letters)) return letters;
  std::array<int32_t, 256> counts{};
  std::array<uint8_t, 257> found;  // the letters that the column has
  for (uint32_t row : rows_) {
    // Written before the test for a new letter: after 256 distinct letters, later rows still write
    // to slot 256.
    found[letters.distinct] = column[row];
    letters.distinct += counts[column[row]]++ == 0;
  }
  std::array<double, 256> shares;  // of each row with such a letter
  for (uint8_t letter : std::span(found).first(letters.distinct)) {
    letters.amino_acids += is_amino_acid(letter);
    // In a column A, A, A, G each A gets 1 / (2 * 3) = 1/6 and the G gets 1/2, so a column adds 1
    // in all.
    shares[letter] = 1.0 / (letters.distinct * counts[letter]);
  }
  for (size_t i = 0; i < rows_.size(); ++i) sums_[i] += shares[column[rows_[i]]];
  return letters;
}

}  // namespace quorl

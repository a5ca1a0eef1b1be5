/*
 * Sifts out the rows that may be near copies of a given row, so that the caller need compare only
 * those in full. The constructor lays the letters out column by column and gives each row a limit
 * of differences. A search then counts differing letters for a group of neighbouring rows side by
 * side, and gives up once none is below its limit.
 */
#include "search_core/pssm/near_copies.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "search_core/engine/instructions.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {
namespace {

// No five-bit residue code has this value, so a column aligned in just one of two rows counts as a
// difference.
constexpr uint8_t kNotAligned = 0xFF;
constexpr uint32_t kMostCounted = 0x7FFF;  // the sum of two counts fits 16 bits
// Differences are first counted in bytes, so this must not exceed 255.
constexpr uint32_t kColumnsAtOnce = 32;

typedef uint8_t Letters16 __attribute__((vector_size(16)));
typedef uint8_t Letters32 __attribute__((vector_size(32)));
typedef uint8_t Letters64 __attribute__((vector_size(64)));

}  // namespace

// The letters are copied, so later changes to the alignment don't show here. The spare rows that
// end each column let a search read a full group from the last row on; their limit stays 0. For
// 100 sequences and groups of 64, the stride is 3 * 64 + 2 * 64 = 320.
NearCopies::NearCopies(const PSIMsa& alignment, double share)
    : num_columns_(std::min(alignment.query_length(), kMostCounted - 1)),
      // An odd number of cache lines, so that the columns don't compete for the same ones.
      stride_((((alignment.num_seqs() + 1 + kRows) / kRows) | 1) * kRows + 2 * kRows),
      letters_(stride_ * num_columns_, kNotAligned),
      limits_(stride_),
      num_x_(stride_),
      split_(alignment.num_seqs() + 1) {
  copy_columns(alignment);
  for (uint32_t row = 0; row <= alignment.num_seqs(); ++row) {
    const PSIMsaResidue* cells = alignment[row];
    uint32_t aligned = 0;
    uint32_t stretches = 0;
    uint32_t x = 0;
    for (uint32_t p = 0; p < alignment.query_length(); ++p) {
      if (!cells[p].aligned) continue;
      ++aligned;
      if (p == 0 || !cells[p - 1].aligned) ++stretches;
      if (cells[p].residue == kResidueX) ++x;
    }
    split_[row] = stretches > 1;
    // Rows with no aligned cell or several stretches keep the limit 0, which no count is below.
    if (stretches != 1) continue;
    // Of the columns that near copies share, at most so many differ; one more allows for rounding.
    const auto differ = static_cast<uint32_t>(aligned * (1 - share) / share) + 1;
    // With share 0.94 and 100 aligned columns, differ is 6 + 1 = 7 and the limit 8, so 7
    // differences still pass. Each X may add one.
    limits_[row] = static_cast<uint16_t>(std::min(differ + 1 + x, kMostCounted));
    num_x_[row] = static_cast<uint16_t>(std::min(x, kMostCounted));
  }
}

// Neighbouring columns are alike in what they tell, so each step goes far.
void NearCopies::copy_columns(const PSIMsa& alignment) {
  const uint32_t length = alignment.query_length();
  // Having no common divisor with the length, the step reaches every column once: for length 100
  // it is 63, giving 0, 63, 26, 89.
  uint32_t step = length * 5 / 8 + 1;
  while (std::gcd(step, length) != 1) ++step;
  const uint32_t num_rows = alignment.num_seqs() + 1;
  for (uint32_t from = 0; from < num_rows; from += kRows) {
    const uint32_t to = std::min(from + kRows, num_rows);
    uint32_t p = 0;
    for (uint32_t column = 0; column < num_columns_; ++column) {
      uint8_t* letters = letters_.data() + column * stride_;
      for (uint32_t row = from; row < to; ++row) {
        const PSIMsaResidue cell = alignment[row][p];
        if (cell.aligned) letters[row] = cell.residue;
      }
      p = (p + step) % length;
    }
  }
}

// Inlined into each caller below, so that it is built with that caller's instruction set.
template <class Letters, class Rows>  // Letters: a register of them
[[gnu::always_inline]] inline uint64_t find_near_copies(const Rows& rows, uint32_t first,
                                                        uint32_t second) {
  constexpr uint32_t kRows = NearCopies::kRows;
  constexpr size_t kWidth = sizeof(Letters);
  uint16_t limits[kRows];
  uint16_t different[kRows] = {};
  for (uint32_t i = 0; i < kRows; ++i) {
    const uint16_t limit = rows.limits_[second + i];
    // A limit of 0 must stay 0, or the X of the first row would let an excluded row in.
    limits[i] = limit == 0 ? 0 : limit + rows.num_x_[first];
  }
  const uint8_t* column = rows.letters_.data();
  for (uint32_t done = 0; done < rows.num_columns_;) {
    Letters now[kRows / kWidth] = {};
    const uint32_t end = std::min(done + kColumnsAtOnce, rows.num_columns_);
    for (; done < end; ++done, column += rows.stride_) {
      for (size_t i = 0; i < kRows / kWidth; ++i) {
        Letters letters;
        std::memcpy(&letters, column + second + i * kWidth, kWidth);
        // A differing lane compares as all ones, which is -1, so subtracting it adds 1.
        now[i] -= reinterpret_cast<Letters>(letters != column[first]);
      }
    }
    uint8_t counts[kRows];
    std::memcpy(counts, now, kRows);
    uint16_t possible = 0;
    for (uint32_t i = 0; i < kRows; ++i) {
      different[i] = static_cast<uint16_t>(different[i] + counts[i]);
      possible |= different[i] < limits[i] ? 1 : 0;
    }
    // Counts never shrink, so no row can get below its limit again.
    if (possible == 0) return 0;
  }
  uint64_t found = 0;
  for (uint32_t i = 0; i < kRows; ++i) {
    if (different[i] < limits[i]) found |= uint64_t{1} << i;
  }
  return found;
}

namespace {

uint64_t find_plain(const NearCopies& rows, uint32_t first, uint32_t second) {
  return find_near_copies<Letters16>(rows, first, second);
}
#ifdef __x86_64__
QUORL_WIDEST_AVX512 uint64_t find_avx512(const NearCopies& rows, uint32_t first, uint32_t second) {
  return find_near_copies<Letters64>(rows, first, second);
}
__attribute__((target("avx2"))) uint64_t find_avx2(const NearCopies& rows, uint32_t first,
                                                   uint32_t second) {
  return find_near_copies<Letters32>(rows, first, second);
}
#else
constexpr auto find_avx512 = find_plain, find_avx2 = find_plain;
#endif

}  // namespace

// Bit i of the result stands for row second + i. The processor is checked before a wide variant is
// called, as it may lack those instructions.
uint64_t NearCopies::find(uint32_t first, uint32_t second) const {
  if (limits_[first] == 0) return 0;
  if (usable_instructions >= Instructions::kAvx512) return find_avx512(*this, first, second);
  if (usable_instructions >= Instructions::kAvx2) return find_avx2(*this, first, second);
  return find_plain(*this, first, second);
}

}  // namespace quorl

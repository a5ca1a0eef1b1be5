// How the rows of an alignment share its columns: each letter that a column has gets an equal part
// of it, which its rows share. Rows with rare letters add up the most (Henikoff and Henikoff 1994).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace quorl {

class RowShares {
 public:
  static constexpr size_t kAtOnce = 64;  // letters of a column that are read together

  // Only these rows take part, in rising order.
  explicit RowShares(const std::vector<uint32_t>& rows);

  struct Letters {
    int32_t distinct;     // gaps and X included
    int32_t amino_acids;  // without them
  };
  // Adds the shares in a column, which has a letter for each row, and others up to a multiple of
  // kAtOnce.
  Letters add_column(const uint8_t* column);

  // Of each of the rows, in all columns so far.
  std::span<double> sums() { return {sums_.data(), rows_.size()}; }

 private:
  bool add_column_avx512(const uint8_t* column, Letters* letters);

  const std::vector<uint32_t>& rows_;
  std::vector<double> sums_;      // with room for eight at once
  std::vector<uint64_t> chosen_;  // a bit for each row of the alignment
  std::vector<uint8_t> letters_;  // of a column's chosen rows
};

}  // namespace quorl

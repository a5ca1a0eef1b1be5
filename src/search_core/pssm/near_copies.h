// Tells which rows of a large multiple alignment can be near copies of each other, 64 pairs at a
// time: thousands of relatives make millions of pairs, of which hardly any need a closer look.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "search_core/pssm/pssm.h"

namespace quorl {

class NearCopies {
 public:
  static constexpr uint32_t kRows = 64;  // compared with another one at a time

  // Copies are near when at least this share of their columns is identical.
  NearCopies(const PSIMsa& alignment, double share);

  // Whether the row has several stretches of aligned columns. Nothing is known about such rows.
  bool is_split(uint32_t row) const { return split_[row]; }
  void mark_split(uint32_t row) {
    split_[row] = true;
    limits_[row] = 0;
  }

  // The rows second to second + 63, a bit for each, that can be near copies of the first. Split
  // rows are never among them.
  uint64_t find(uint32_t first, uint32_t second) const;

 private:
  template <class Letters, class Rows>
  friend uint64_t find_near_copies(const Rows& rows, uint32_t first, uint32_t second);

  void copy_columns(const PSIMsa& alignment);

  uint32_t num_columns_;
  size_t stride_;                 // from column to column
  std::vector<uint8_t> letters_;  // [column][row], the columns in an order that spreads them
  std::vector<uint16_t> limits_;  // as many different columns show that a row is no near copy
  std::vector<uint16_t> num_x_;   // columns of a row that count as neither equal nor different
  std::vector<bool> split_;
};

}  // namespace quorl

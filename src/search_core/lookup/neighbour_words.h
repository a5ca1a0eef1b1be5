// The words that score well enough against a stretch of the query.
#pragma once

#include <algorithm>
#include <array>
#include <climits>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <numeric>
#include <span>

#include "search_core/lookup/lookup_table.h"

namespace quorl {

// The letters in the order of their scores in one row of a matrix, so that a search for neighbours
// ends at the first letter that is too bad.
struct RankedRow {
  static constexpr size_t kRoom = 32;  // for letters; those that don't exist score nothing

  std::array<int32_t, kRoom> scores;
  std::array<uint16_t, kRoom> letters;

  RankedRow(const int32_t* row, int32_t count) {
    std::iota(letters.begin(), letters.end(), uint16_t{0});
    scores.fill(INT_MIN);
    // For so few, insertion is fastest. Equal ones keep their order.
    for (int32_t i = 0; i < count; ++i) {
      int32_t place = i;
      for (; place > 0 && scores[place - 1] < row[i]; --place) {
        scores[place] = scores[place - 1];
        letters[place] = letters[place - 1];
      }
      scores[place] = row[i];
      letters[place] = static_cast<uint16_t>(i);
    }
  }
  int32_t best() const { return scores.front(); }
};

// The threshold as scores compare with it. No word reaches the highest.
inline int32_t word_threshold(double threshold) {
  return static_cast<int32_t>(std::clamp(threshold, 0.0, 1e9));
}

// Finds the cells of all words that reach a threshold. A word's cell is the number whose digits are
// its letters, the first one highest.
template <class Cell>
class NeighbourWords {
 public:
  // `base` is that of the numbers.
  NeighbourWords(int32_t word_length, int32_t base, int32_t threshold)
      : last_(word_length - 1),
        base_(base),
        threshold_(threshold),
        found_(std::make_unique_for_overwrite<Cell[]>(iexp(base, word_length) + RankedRow::kRoom)) {
  }

  void set_row(int32_t position, const RankedRow* row) { rows_[position] = row; }

  std::span<const Cell> find() {
    int32_t reachable = 0;
    for (int32_t i = 0; i <= last_; ++i) reachable += rows_[i]->best();
    Cell* const end = extend(0, 0, threshold_, reachable, found_.get());
    return {found_.get(), end};
  }

 private:
  static constexpr int32_t kMaxWordLength = 7;

  // `needed` is what the rest of the word must score and `reachable` the best that it can.
  Cell* extend(int32_t position, uint32_t cell, int32_t needed, int32_t reachable,
               Cell* out) const {
    const RankedRow& row = *rows_[position];
    if (position == last_) return add_last_letters(row, cell, needed, out);
    reachable -= row.best();
    for (size_t i = 0; row.scores[i] + int64_t{reachable} >= needed; ++i) {
      out = extend(position + 1, (cell + row.letters[i]) * base_, needed - row.scores[i], reachable,
                   out);
    }
    return out;
  }
  // Writes the cells of all letters and keeps those that count: how many they are is hard to
  // predict.
  static Cell* add_last_letters(const RankedRow& row, uint32_t cell, int32_t needed,
                                Cell* __restrict out) {
    int32_t count = 0;
    for (size_t i = 0; i < RankedRow::kRoom; ++i) {
      out[i] = static_cast<Cell>(cell + row.letters[i]);
      count += row.scores[i] >= needed;
    }
    return out + count;
  }

  int32_t last_;
  int32_t base_;
  int32_t threshold_;
  std::array<const RankedRow*, kMaxWordLength> rows_ = {};
  std::unique_ptr<Cell[]> found_;
};

}  // namespace quorl

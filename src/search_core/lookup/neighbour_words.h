// The words that score well enough against a stretch of the query.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace quorl {

// The letters in the order of their scores in one row of a matrix, so that a search for neighbours
// ends at the first letter that is too bad.
struct RankedRow {
  struct Entry {
    int32_t score;
    int32_t letter;
  };
  std::array<Entry, 28> entries;
  int32_t count;

  RankedRow(const int32_t* scores, int32_t letters) : count(letters) {
    for (int32_t letter = 0; letter < count; ++letter) entries[letter] = {scores[letter], letter};
    std::stable_sort(entries.begin(), entries.begin() + count,
                     [](const Entry& a, const Entry& b) { return a.score > b.score; });
  }
  int32_t best() const { return entries.front().score; }
};

// Visits the cells of all words that reach a threshold. A word's cell is the sum of its letters,
// each times the weight of its position.
class NeighbourWords {
 public:
  static constexpr int32_t kMaxWordLength = 7;

  NeighbourWords(int32_t word_length, int32_t threshold)
      : word_length_(word_length), threshold_(threshold) {}

  void set_weight(int32_t position, size_t weight) { weights_[position] = weight; }
  void set_row(int32_t position, const RankedRow* row) { rows_[position] = row; }

  template <class Visit>
  void visit(const Visit& visit) const {
    int32_t reachable = 0;
    for (int32_t i = 0; i < word_length_; ++i) reachable += rows_[i]->best();
    extend(0, 0, threshold_, reachable, visit);
  }

 private:
  // `needed` is what the rest of the word must score and `reachable` the best that it can.
  template <class Visit>
  void extend(int32_t position, size_t cell, int32_t needed, int32_t reachable,
              const Visit& visit) const {
    if (position == word_length_) {
      visit(cell);
      return;
    }
    const RankedRow& row = *rows_[position];
    reachable -= row.best();
    for (int32_t i = 0; i < row.count; ++i) {
      const auto [score, letter] = row.entries[i];
      if (score + reachable < needed) return;
      extend(position + 1, cell + letter * weights_[position], needed - score, reachable, visit);
    }
  }

  int32_t word_length_;
  int32_t threshold_;
  std::array<size_t, kMaxWordLength> weights_ = {};
  std::array<const RankedRow*, kMaxWordLength> rows_ = {};
};

}  // namespace quorl

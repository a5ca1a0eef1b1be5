// Tables that are read by two indexes, the second of them a residue code: score matrices,
// position-specific matrices, frequency ratios.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorl {

inline constexpr int32_t kScoreMin = -32768;  // also marks a pair that cannot be scored
inline constexpr int32_t kScoreMax = 32767;

// One block of rows that start on cache lines and lie kStride cells apart, so that a cell is found
// with a shift and no pointer is chased.
template <class T>
class ScoreTable {
 public:
  static constexpr size_t kStride = 32;  // room for the 28 protein letters

  ScoreTable() = default;
  ScoreTable(size_t rows, size_t columns) : rows_(rows), columns_(columns) {}  // all zero

  bool empty() const { return rows_.empty(); }
  size_t row_count() const { return rows_.size(); }
  size_t column_count() const { return columns_; }

  T* operator[](size_t row) { return rows_[row].cells; }
  const T* operator[](size_t row) const { return rows_[row].cells; }
  const T* data() const { return rows_.empty() ? nullptr : rows_.front().cells; }

 private:
  struct alignas(64) Row {
    T cells[kStride];
  };
  std::vector<Row> rows_;
  size_t columns_ = 0;
};

using SQuorlScoreMatrix = ScoreTable<int32_t>;

// Score rows wherever they lie: those of a table, or of a profile in a mapped file.
struct ScoreRows {
  const int32_t* first = nullptr;
  size_t stride = 0;  // cells from one row to the next

  ScoreRows() = default;
  ScoreRows(const int32_t* first_row, size_t row_stride) : first(first_row), stride(row_stride) {}
  ScoreRows(const SQuorlScoreMatrix& table) : first(table.data()), stride(table.kStride) {}

  const int32_t* operator[](size_t row) const { return first + row * stride; }
  ScoreRows from(size_t row) const { return {first + row * stride, stride}; }  // that row is 0
  explicit operator bool() const { return first != nullptr; }
};

// The same in half of the size. A row has the scores of up to 28 letters.
struct ShortScoreRows {
  static constexpr size_t kStride = 32;

  const int16_t* first = nullptr;

  const int16_t* operator[](int32_t row) const { return first + row * ptrdiff_t{kStride}; }
  explicit operator bool() const { return first != nullptr; }
};

}  // namespace quorl

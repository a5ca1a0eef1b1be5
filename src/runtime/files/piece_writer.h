// Writes a large file that will be read again and again.
//
// While a file stays in memory, the system holds it in the pieces in which it was written. From
// pages of 4 KB, which is what a stream writes by itself, it is read four times as slowly as from
// large pieces, which was half of the time of a query against a new profile database. Those of the
// size of a huge page are also mapped at once.
#pragma once

#include <cstddef>
#include <cstdio>
#include <ranges>
#include <vector>

namespace quorl {

class PieceWriter {
 public:
  // The new file stays the caller's. Nothing else may be written before finish().
  explicit PieceWriter(std::FILE* file) : file_(file) {
    std::setvbuf(file, nullptr, _IONBF, 0);  // a buffer would divide the pieces
  }

  void write(const std::ranges::contiguous_range auto& values) {
    add(std::ranges::data(values), std::ranges::size(values) * sizeof *std::ranges::data(values));
  }
  // Writes the rest. False when some of it all did not reach the file.
  bool finish();

 private:
  void add(const void* from, size_t size);

  std::FILE* file_;
  std::vector<char> piece_;
  bool complete_ = true;  // all of it has been written so far
};

}  // namespace quorl

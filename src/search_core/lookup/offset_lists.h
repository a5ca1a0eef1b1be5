// Where each word of the query stands: the first step of every table that is indexed by word.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <vector>

namespace quorl {

struct QuorlSeqLoc;
struct QuorlSequenceBlk;

// A list of query offsets for each cell of a table, all in one block.
struct OffsetLists {
  std::vector<int32_t> ends;  // of each cell's list; the next one begins there
  std::vector<int32_t> offsets;

  size_t size() const { return ends.size(); }
  std::span<const int32_t> operator[](size_t cell) const {
    const int32_t begin = cell == 0 ? 0 : ends[cell - 1];
    return {offsets.data() + begin, static_cast<size_t>(ends[cell] - begin)};
  }
  int32_t longest() const {
    size_t longest = 0;
    for (size_t cell = 0; cell < size(); ++cell) longest = std::max(longest, (*this)[cell].size());
    return static_cast<int32_t>(longest);
  }
};

// Collects what `add_all(add)` adds as add(cell, offset). It is run twice, first to count, then to
// store; the lists keep the order of the additions.
template <class AddAll>
OffsetLists make_offset_lists(size_t cells, AddAll add_all) {
  OffsetLists lists;
  lists.ends.resize(cells);
  add_all([&](size_t cell, int32_t) { ++lists.ends[cell]; });
  int64_t total = 0;
  for (int32_t& end : lists.ends) {
    const int32_t count = end;
    end = static_cast<int32_t>(total);  // becomes the end again as the list fills
    total += count;
    if (total > INT32_MAX) throw std::bad_alloc();
  }
  lists.offsets.resize(total);
  add_all([&](size_t cell, int32_t offset) { lists.offsets[lists.ends[cell]++] = offset; });
  return lists;
}

// The query words of `table_word_length` letters that lie wholly inside a range and have no letter
// of more than `charsize` bits. Ranges shorter than `word_length` are left out. A word's cell is
// its letters, the first one highest.
OffsetLists QuorlLookupIndexQueryExactMatches(int32_t word_length, int32_t charsize,
                                              int32_t table_word_length,
                                              const QuorlSequenceBlk* query,
                                              const QuorlSeqLoc* ranges);

}  // namespace quorl

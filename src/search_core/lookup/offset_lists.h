// Where each word of the query stands: the first step of every table that is indexed by word.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <span>
#include <vector>

#include "search_core/engine/locations.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

// A list of query offsets for each cell of a table, all in one block.
template <class Offset>
struct BasicOffsetLists {
  static constexpr size_t kSpare = 64;  // more offsets that `offsets` has room for

  UnclearedVector<int32_t> bounds;  // where each cell's list begins, and the end of the last one
  UnclearedVector<Offset> offsets;

  size_t size() const { return bounds.empty() ? 0 : bounds.size() - 1; }
  std::span<const Offset> operator[](size_t cell) const {
    return {offsets.data() + bounds[cell], static_cast<size_t>(bounds[cell + 1] - bounds[cell])};
  }
  int32_t longest() const {
    size_t longest = 0;
    for (size_t cell = 0; cell < size(); ++cell) longest = std::max(longest, (*this)[cell].size());
    return static_cast<int32_t>(longest);
  }
};
using OffsetLists = BasicOffsetLists<int32_t>;

// Collects what `add_all(add)` adds as add(cell, offset). It is run twice, first to count, then to
// store; the lists keep the order of the additions.
template <class Offset = int32_t, class AddAll>
BasicOffsetLists<Offset> make_offset_lists(size_t cells, AddAll add_all) {
  BasicOffsetLists<Offset> lists;
  lists.bounds = uncleared_vector<int32_t>(cells + 1);
  std::ranges::fill(lists.bounds, 0);
  int32_t* const ends = lists.bounds.data() + 1;
  add_all([&](size_t cell, int32_t) { ++ends[cell]; });
  int64_t total = 0;
  for (size_t cell = 0; cell < cells; ++cell) {
    const int32_t count = ends[cell];
    ends[cell] = static_cast<int32_t>(total);  // becomes the end as the list fills
    total += count;
    if (total > INT32_MAX) throw std::bad_alloc();
  }
  lists.offsets = uncleared_vector<Offset>(total, lists.kSpare);
  add_all([&](size_t cell, int32_t offset) {
    lists.offsets[ends[cell]++] = static_cast<Offset>(offset);
  });
  return lists;
}

// Calls add(cell, offset) for the query words of `table_word_length` letters that lie wholly inside
// a range and have no letter of more than `charsize` bits, in the order of the query. Ranges
// shorter than `word_length` are left out. A word's cell is its letters, the first one highest.
template <class Add>
void visit_query_words(int32_t word_length, int32_t charsize, int32_t table_word_length,
                       const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges, const Add& add) {
  const size_t mask = (size_t{1} << (charsize * table_word_length)) - 1;
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    const auto [from, to] = loc->range;
    if (to - from + 1 < word_length) continue;
    size_t cell = 0;
    int32_t usable = 0;  // letters in a row that a word may hold, up to this one
    for (int32_t i = from; i <= to; ++i) {
      const uint8_t letter = query->sequence[i];
      usable = letter >> charsize == 0 ? usable + 1 : 0;
      cell = ((cell << charsize) | letter) & mask;
      if (usable >= table_word_length) add(cell, i - table_word_length + 1);
    }
  }
}

// Those words' offsets.
OffsetLists QuorlLookupIndexQueryExactMatches(int32_t word_length, int32_t charsize,
                                              int32_t table_word_length,
                                              const QuorlSequenceBlk* query,
                                              const QuorlSeqLoc* ranges);

}  // namespace quorl

// Lays out the hits of subject words that have hardly any.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "search_core/lookup/protein_words.h"
#include "search_core/lookup/subject_stretches.h"

namespace quorl {

// Whether that is faster than to go through the lists of all words. Cells and offsets must have
// numbers of 16 bits.
inline bool has_few_hits(const QuorlAaLookupTable& table) { return !table.short_bounds.empty(); }

// The cells of successive words.
[[gnu::always_inline]] inline void find_cells(const QuorlAaLookupTable& table,
                                              const uint8_t* letters, int32_t count,
                                              uint16_t* cells) {
  constexpr int32_t kBlock = 16;
  using Letters = uint8_t __attribute__((vector_size(kBlock)));
  using Cells = uint16_t __attribute__((vector_size(2 * kBlock)));
  int32_t i = 0;
  for (; i + kBlock <= count; i += kBlock) {
    Cells block = {};
    for (int32_t k = 0; k < table.word_length; ++k) {
      Letters some;
      std::memcpy(&some, letters + i + k, sizeof some);
      block = block << table.charsize | __builtin_convertvector(some, Cells);
    }
    std::memcpy(cells + i, &block, sizeof block);
  }
  for (; i < count; ++i) {
    uint32_t cell = 0;
    for (int32_t k = 0; k < table.word_length; ++k) cell = cell << table.charsize | letters[i + k];
    cells[i] = static_cast<uint16_t>(cell);
  }
}

inline constexpr int32_t kWordsInRow = 256;  // to be looked up at a time
inline constexpr int32_t kCopiedHits = 8;    // at a time; most words have fewer
static_assert(kCopiedHits <= OffsetLists::kSpare);

// The hits of some words, one behind the other.
template <int32_t kRoom>
struct HitRow {
  int32_t first_word = 0;  // subject offset
  int32_t length = 0;
  uint16_t diagonal[kRoom];  // its entry in the table
  uint16_t word[kRoom];      // from the first one

  // Adds those of successive words, of which the first one is at s, and calls visit() whenever the
  // row is full; that empties it. Returns how many there are.
  template <class Visit>
  [[gnu::always_inline]] int64_t add(const QuorlAaLookupTable& table, const uint8_t* letters,
                                     int32_t s, int32_t count, int32_t mask, const Visit& visit) {
    using Numbers = uint16_t __attribute__((vector_size(2 * kCopiedHits)));
    if (s + count - first_word > UINT16_MAX) visit();
    if (length == 0) first_word = s;
    uint16_t cells[kWordsInRow];
    find_cells(table, letters, count, cells);
    const uint16_t* const bounds = table.short_bounds.data();
    const uint16_t* const offsets = table.narrow.offsets.data();
    const Numbers masks = Numbers{} + static_cast<uint16_t>(mask);
    int64_t hits = 0;
    int32_t end_of_row = length;
    const auto make_room = [&] {
      if (end_of_row <= kRoom - 2 * kCopiedHits) [[likely]]
        return;
      length = end_of_row;
      visit();
      end_of_row = 0;
    };
    const auto add_word = [&](int32_t i, const Numbers& position, const Numbers& number)
        __attribute__((always_inline)) {
      const uint16_t* const list = bounds + cells[i];
      int32_t left = list[1] - list[0];
      hits += left;
      // Whether a word has hits is a coin toss, so some are copied always.
      for (const uint16_t* from = offsets + list[0];; from += kCopiedHits) {
        Numbers q;
        std::memcpy(&q, from, sizeof q);
        q = (q - position) & masks;
        std::memcpy(diagonal + end_of_row, &q, sizeof q);
        std::memcpy(word + end_of_row, &number, sizeof number);
        if (left <= kCopiedHits) [[likely]]
          break;
        left -= kCopiedHits;
        end_of_row += kCopiedHits;
        make_room();
      }
      end_of_row += left;
      make_room();
    };
    const Numbers first = Numbers{} + static_cast<uint16_t>(s);
    const Numbers first_number = Numbers{} + static_cast<uint16_t>(s - first_word);
    if (table.occurs.empty()) {
      Numbers i = {};
      for (int32_t k = 0; k < count; ++k, i += 1) add_word(k, first + i, first_number + i);
    } else {  // those that have hits are picked out first
      uint16_t with_hits[kWordsInRow];
      int32_t words = 0;
      for (int32_t k = 0; k < count; ++k) {
        with_hits[words] = static_cast<uint16_t>(k);
        words += table.occurs[cells[k]];
      }
      for (int32_t k = 0; k < words; ++k) {
        const Numbers i = Numbers{} + with_hits[k];
        add_word(with_hits[k], first + i, first_number + i);
      }
    }
    length = end_of_row;
    return hits;
  }
};

// Gives the words of a subject to many->add_few_hits, some at a time, and calls many->finish()
// after the last one.
template <class Finder, class Many>
void find_few_hits(const QuorlAaLookupTable& table, const QuorlSequenceBlk* subject, Finder* finder,
                   Many* many) {
  constexpr int32_t kWords = kWordsInRow;
  int32_t offset = 0;
  scan_stretches(subject, table.word_length, &offset, [&](int32_t first, int32_t last) {
    int64_t found = 0;
    for (int32_t s = first; s <= last; s += kWords) {
      const int32_t count = std::min(kWords, last - s + 1);
      found += many->add_few_hits(table, subject->sequence + s, s, count);
    }
    finder->counts.found += found;
    finder->counts.stretches += found > 0;
    return last + 1;
  });
  many->finish();
}

}  // namespace quorl

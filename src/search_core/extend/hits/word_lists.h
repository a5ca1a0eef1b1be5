// Goes through the words of a protein subject with the lists of their query offsets.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "search_core/extend/hits/hit_finder.h"
#include "search_core/lookup/protein_words.h"
#include "search_core/lookup/subject_stretches.h"

namespace quorl {

inline constexpr size_t kCacheLine = 64;
inline constexpr size_t kShortList = 192;  // bytes of a list that are fetched ahead

inline void prefetch(const void* from, size_t size) {
  for (size_t i = 0; i < size; i += kCacheLine) {
    __builtin_prefetch(static_cast<const char*>(from) + i);
  }
}

// Calls add(cells, s) for successive words of the subject, at most `most` at a time, with their
// cells in the table and the place of the first one. It gives the number of their hits.
template <size_t kMost, class Finder, class Add>
void visit_cells(const QuorlAaLookupTable& table, const QuorlSequenceBlk* subject, int32_t most,
                 Finder* finder, const Add& add) {
  std::array<int32_t, kMost> cells;
  const uint8_t* const last_letter = subject->sequence + table.word_length - 1;
  int32_t offset = 0;
  scan_stretches(subject, table.word_length, &offset, [&](int32_t first, int32_t last) {
    int64_t found = 0;
    int32_t cell = 0;
    for (int32_t s = first - table.word_length + 1; s < first; ++s) {
      cell = cell << table.charsize | last_letter[s];
    }
    for (int32_t s = first; s <= last; s += most) {
      const int32_t count = std::min(most, last - s + 1);
      for (int32_t i = 0; i < count; ++i) {
        cell = (cell << table.charsize | last_letter[s + i]) & table.mask;
        cells[i] = cell;
      }
      found += add(std::span<const int32_t>(cells).first(count), s);
    }
    finder->counts.found += found;
    finder->counts.stretches += found > 0;
    return last + 1;
  });
}

// Gives all hits to many->add_words, and calls many->finish() after the last one. Words are looked
// up ahead, so that their lists are on the way from memory when they are needed.
template <class Finder, class Many>
void find_in_words(const QuorlAaLookupTable& table, const QuorlSequenceBlk* subject, Finder* finder,
                   Many* many) {
  constexpr int32_t kWords = 32;
  std::array<std::span<const uint16_t>, kWords> words;
  visit_cells<kWords>(table, subject, kWords, finder, [&](auto cells, int32_t s) {
    int64_t found = 0;
    for (size_t i = 0; i < cells.size(); ++i) {
      words[i] = table.narrow[cells[i]];
      found += static_cast<int64_t>(words[i].size());
      prefetch(words[i].data(), kShortList);
    }
    many->add_words(std::span<const std::span<const uint16_t>>(words).first(cells.size()), s);
    return found;
  });
  many->finish();
}

// The same for a long query, with many->add_stretch. Its diagonals don't fit into the cache, so
// many words are gone through stretch by stretch of the query. That changes nothing: a later hit of
// a diagonal lies behind the earlier ones in both sequences. But the words must be so few that no
// two of their diagonals share an entry.
template <class Finder, class Many>
void find_in_stretches(const QuorlAaLookupTable& table, const QuorlSequenceBlk* subject,
                       Finder* finder, Many* many) {
  constexpr int32_t kWords = StretchLists::kMostWords;
  const StretchLists& lists = table.stretches;
  const int32_t most = std::min(kWords, finder->diagonals.length - finder->extender.query_length);
  std::array<std::span<const uint16_t>, kWords> words;
  visit_cells<kWords>(table, subject, most, finder, [&](auto cells, int32_t s) {
    int64_t found = 0;
    for (int32_t stretch = 0; stretch < lists.count; ++stretch) {
      for (size_t i = 0; i < cells.size(); ++i) {
        words[i] = lists.of(cells[i], stretch);
        prefetch(words[i].data(), kShortList);
        found += static_cast<int64_t>(words[i].size());
      }
      many->add_stretch(std::span<const std::span<const uint16_t>>(words).first(cells.size()), s,
                        stretch * StretchLists::kLetters);
    }
    return found;
  });
  many->finish();
}

}  // namespace quorl

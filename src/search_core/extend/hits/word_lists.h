// Goes through the words of a protein subject with the lists of their query offsets.
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <type_traits>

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

// Gives all hits to many->add_words, and calls many->finish() after the last one.
//
// Words are looked up ahead, so that their lists are on the way from memory when they are needed.
//
// The diagonals of a long query don't fit into the cache, so many words are gone through stretch by
// stretch of the query. That changes nothing: a later hit of a diagonal lies behind the earlier
// ones in both sequences. But the words must be so few that no two of their diagonals share an
// entry.
template <class Cell, class Finder, class Many>
void find_in_words(const AaBackbone<Cell>& backbone, const QuorlAaLookupTable& table,
                   const QuorlSequenceBlk* subject, Finder* finder, Many* many) {
  constexpr bool kLongQuery = std::is_same_v<Cell, AaLookupCell>;
  constexpr int32_t kWords = kLongQuery ? 512 : 32;
  constexpr int32_t kStretch = 1 << 17;
  constexpr int32_t kEntriesFetched = kCacheLine / sizeof(DiagEntry);
  using Offsets = std::span<const typename Cell::Offset>;
  std::array<Offsets, kWords> words;
  const QuorlDiagTable& diagonals = finder->diagonals;
  const int32_t query_length = finder->extender.query_length;
  const int32_t most_words = std::min(kWords, diagonals.length - query_length);
  const uint8_t* const last_letter = subject->sequence + table.word_length - 1;
  int32_t offset = 0;
  scan_stretches(subject, table.word_length, &offset, [&](int32_t first, int32_t last) {
    int64_t found = 0;
    int32_t index = 0;
    for (int32_t s = first - table.word_length + 1; s < first; ++s) {
      index = index << table.charsize | last_letter[s];
    }
    for (int32_t s = first; s <= last; s += most_words) {
      const int32_t count = std::min(most_words, last - s + 1);
      const int64_t found_before = found;
      for (int32_t i = 0; i < count; ++i) {
        index = (index << table.charsize | last_letter[s + i]) & table.mask;
        words[i] = backbone[index];
        found += static_cast<int64_t>(words[i].size());
        prefetch(words[i].data(), kShortList);
      }
      const std::span<Offsets> found_words = std::span(words).first(count);
      if constexpr (kLongQuery) {
        // The few words of a short subject need only a few of the diagonals.
        const bool needs_most = found - found_before >= query_length / kEntriesFetched;
        for (int32_t start = 0; start < query_length; start += kStretch) {
          const int32_t end = start + std::min(query_length - start, kStretch);
          for (int32_t diagonal = start - s - count; needs_most && diagonal < end - s;
               diagonal += kEntriesFetched) {
            __builtin_prefetch(&diagonals.hit_levels[diagonal & diagonals.mask]);
          }
          many->add_words(found_words, s, end);
        }
      } else {
        many->add_words(found_words, s);
      }
    }
    finder->counts.found += found;
    finder->counts.stretches += found > 0;
    return last + 1;
  });
  many->finish();
}

}  // namespace quorl

// The word table of protein searches: for each word of 2 to 5 letters the query offsets where it
// scores at least the threshold.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "search_core/lookup/direct_words.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/offset_lists.h"
#include "search_core/stats/score_table.h"

namespace quorl {

inline constexpr int32_t AA_OFFSETS_PER_CELL = 3;
// Scanners copy longer lists in pieces of this size, the last one with whatever lies behind.
inline constexpr int32_t kOffsetsCopied = 8;
static_assert(kOffsetsCopied <= OffsetLists::kSpare);

// A cell holds up to three offsets itself; more stand in the backbone's offsets, from the cursor
// on.
struct AaLookupCell {
  using Offset = int32_t;
  int32_t num_used;
  int32_t offsets[AA_OFFSETS_PER_CELL];

  int32_t overflow_cursor() const { return offsets[0]; }
  void set_overflow_cursor(int32_t cursor) { offsets[0] = cursor; }
};

// The same in 8 bytes, for queries below 65,534 letters.
struct AaLookupNarrowCell {
  using Offset = uint16_t;
  uint16_t num_used;
  uint16_t offsets[AA_OFFSETS_PER_CELL];

  int32_t overflow_cursor() const { return offsets[1] | offsets[2] << 16; }
  void set_overflow_cursor(int32_t cursor) {
    offsets[1] = static_cast<uint16_t>(cursor);
    offsets[2] = static_cast<uint16_t>(cursor >> 16);
  }
};

enum ECellWidth : int32_t { eWideCells = 0, eNarrowCells = 1 };

// Cells serve words with few offsets best; who reads long lists takes them from the lists at once,
// behind which kSpare more offsets stand, to be read only.
template <class Cell>
struct AaBackbone : BasicOffsetLists<typename Cell::Offset> {
  std::vector<Cell> packed_cells;
};

// The lists of a long query in 16 bits: each cell has one for each stretch of the query, with
// offsets from its begin on. The diagonals of a stretch with so many successive words fit into 16
// bits, too.
struct StretchLists : BasicOffsetLists<uint16_t> {
  static constexpr int32_t kMostWords = 512;
  static constexpr int32_t kLetters = (1 << 16) - kMostWords;

  int32_t count = 0;  // stretches

  std::span<const uint16_t> of(int32_t cell, int32_t stretch) const {
    return (*this)[static_cast<size_t>(cell) * count + stretch];
  }
};

// Finds the table's words in the subject from `*offset` on and returns how many hits it wrote.
// `*offset` becomes the word to go on with, past the last one at the subject's end.
using ProteinScanRoutine = int32_t (*)(const LookupTableWrap* lookup_wrap,
                                       const QuorlSequenceBlk* subject, int32_t* offset,
                                       QuorlWordHit* offset_pairs, int32_t max_hits);

struct QuorlAaLookupTable {
  static constexpr int32_t alphabet_size = 28;
  static constexpr int32_t charsize = 5;

  int32_t threshold;  // 0: the query's own words alone
  int32_t word_length;
  int32_t mask;                         // keeps the last `word_length` letters of a rolling index
  int32_t backbone_size;                // one more than the largest index of a word
  int32_t longest_chain;                // most offsets of one word
  int64_t offset_count;                 // of all words
  bool use_pssm;                        // built from a position-specific matrix
  std::unique_ptr<DirectWords> direct;  // in place of any lists
  ECellWidth cell_width;                // which of the two backbones is in use; set before indexing
  AaBackbone<AaLookupCell> wide;
  AaBackbone<AaLookupNarrowCell> narrow;
  StretchLists stretches;               // beside the wide backbone, where it is read from them
  std::vector<uint32_t> presence_bits;  // one for each cell with offsets
  std::vector<uint16_t> short_bounds;   // those of the lists, if they are that small
  std::vector<uint8_t> occurs;          // 1 for each cell with offsets, where those are rare
  ProteinScanRoutine scan_routine;

  double hits_of_cell() const { return static_cast<double>(offset_count) / backbone_size; }
};

QuorlAaLookupTable* QuorlAaLookupTableNew(const LookupTableOptions* lookup_options);
QuorlAaLookupTable* QuorlAaLookupTableDestruct(QuorlAaLookupTable* table);  // always null

// `matrix` has a row for each letter, or with `use_pssm` for each query position.
void QuorlAaLookupIndexQuery(QuorlAaLookupTable* table, ScoreRows matrix,
                             const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments);
void QuorlAaLookupFinalize(QuorlAaLookupTable* table);

}  // namespace quorl

// The word table of protein searches with words of 6 and 7 letters. Similar amino acids count as
// one letter in it, which keeps the number of possible words near ten million.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "search_core/lookup/protein_words.h"
#include "search_core/lookup/word_numbers.h"

namespace quorl {

struct QuorlCompressedAaLookupTable {
  int32_t threshold;  // in hundredths
  int32_t word_length;
  int32_t compressed_alphabet_size;  // 15 for words of 6 letters, 10 for 7
  int32_t backbone_size;             // possible words
  int32_t longest_chain;             // most offsets of one word

  SparseOffsetLists offsets;  // by word

  // Letter to compressed letter; the alphabet's size for none.
  std::array<uint8_t, 28> compress_table;
  // A letter as the last one of a word, compressed; -1 for none. A word's first letter is its least
  // significant digit, so that a division drops it.
  std::array<int32_t, 28> encoding;
  ProteinScanRoutine scan_routine;
};

// Null when the matrix has no compressed alphabet.
QuorlCompressedAaLookupTable* QuorlCompressedAaLookupTableNew(
    const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
    const LookupTableOptions* lookup_options, const QuorlScoreBlk* sbp);
QuorlCompressedAaLookupTable* QuorlCompressedAaLookupTableDestruct(
    QuorlCompressedAaLookupTable* table);  // always null

}  // namespace quorl

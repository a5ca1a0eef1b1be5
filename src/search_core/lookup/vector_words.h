// What the vector form of the protein word finder (extend/protein_hits_avx512.h) needs of the
// query: the word hits again, as bits.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/offset_lists.h"
#include "search_core/stats/score_table.h"

namespace quorl {

struct VectorWords {
  static constexpr int32_t kWordLength = 3;
  static constexpr int32_t kLetterBits = 5;
  static constexpr uint32_t kWordMask = (1u << kLetterBits * kWordLength) - 1;
  static constexpr int32_t kMostBlocks = 4;
  static constexpr int32_t kBlockBits = 512;
  // Each block repeats the last bits of the one before: hits that still matter for its own.
  static constexpr int32_t kRepeatedBits = 64;
  static constexpr int32_t kBlockStep = kBlockBits - kRepeatedBits;

  struct alignas(64) Block {
    std::array<uint64_t, kBlockBits / 64> bits;
  };

  int32_t threshold;                // a word hit scores as much, or is exact
  std::array<int8_t, 1024> scores;  // by query letter and subject letter, the lowest for any below

  // Bit i + 64 tells whether a word was indexed at query offset i.
  std::vector<uint64_t> indexed;

  // The row of a word has a bit for each query offset that it hits, in blocks. Row 0 has none.
  // There are no rows for long queries, which would not fit into the cache.
  int32_t block_count;
  std::vector<uint16_t> row_of_word;
  std::vector<Block> rows;

  // Whether the processor has the vectors, the scores fit into bytes and there is a threshold.
  static bool suits(ScoreRows matrix, int32_t threshold);
  VectorWords(ScoreRows matrix, int32_t threshold, const QuorlSequenceBlk* query,
              const QuorlSeqLoc* lookup_segments, const OffsetLists& hits);
};

}  // namespace quorl

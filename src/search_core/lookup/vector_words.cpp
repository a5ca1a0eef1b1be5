/*
 * Prepares a query for comparing many letters or offsets at once: scores as bytes, a bit for each
 * indexed offset and, for queries that are short enough, a row of hit bits for each word that has
 * hits. The tables rely on the limits that suits checks beforehand, as the constructor clamps only
 * scores that are too low.
 */
#include "search_core/lookup/vector_words.h"

#include <algorithm>

#include "search_core/mask/mask_locations.h"

namespace quorl {
namespace {

constexpr int32_t kLetters = 28;
// 127 / 3 gives 42, and three such scores add up to 126.
constexpr int32_t kHighestScore =
    INT8_MAX / VectorWords::kWordLength;  // the score of a word fits into a byte

}  // namespace

bool VectorWords::suits(ScoreRows matrix, int32_t threshold) {
#ifdef __x86_64__
  if (!__builtin_cpu_supports("avx512bw") || !__builtin_cpu_supports("avx512dq") ||
      !__builtin_cpu_supports("avx512vl") || !__builtin_cpu_supports("avx512vbmi") ||
      !__builtin_cpu_supports("avx512vbmi2") || !__builtin_cpu_supports("avx512vpopcntdq")) {
    return false;
  }
#else
  return false;
#endif
  for (int32_t letter = 0; letter < kLetters; ++letter) {
    if (*std::max_element(matrix[letter], matrix[letter] + kLetters) > kHighestScore) return false;
  }
  return threshold > 0 && threshold <= INT8_MAX;
}

VectorWords::VectorWords(ScoreRows matrix, int32_t word_threshold, const QuorlSequenceBlk* query,
                         const QuorlSeqLoc* lookup_segments, const OffsetLists& hits)
    : threshold(word_threshold), indexed(query->length / 64 + 3), block_count(0) {
  scores.fill(INT8_MIN);
  for (int32_t a = 0; a < kLetters; ++a) {
    for (int32_t b = 0; b < kLetters; ++b) {
      scores[a << kLetterBits | b] = static_cast<int8_t>(std::max(matrix[a][b], INT8_MIN + 0));
    }
  }
  for (const QuorlSeqLoc* loc = lookup_segments; loc; loc = loc->next) {
    for (int32_t i = loc->range.left; i <= loc->range.right - kWordLength + 1; ++i) {
      // Offset 70 sets bit 6 of element 2, which is bit 134 = 70 + 64.
      indexed[(i + 64) / 64] |= uint64_t{1} << i % 64;
    }
  }

  // Blocks start 448 bits apart, so a query of 512 letters takes one and 513 take two. Four reach
  // up to 1856 letters.
  const int32_t blocks = std::max(query->length - kRepeatedBits - 1, 0) / kBlockStep + 1;
  if (blocks > kMostBlocks) return;
  block_count = blocks;
  row_of_word.resize(kWordMask + 1);
  uint16_t row_count = 1;
  for (size_t word = 0; word < hits.size(); ++word) {
    if (!hits[word].empty()) row_of_word[word] = row_count++;
  }
  rows.resize(row_count * blocks);
  for (size_t word = 0; word < hits.size(); ++word) {
    Block* const row = &rows[row_of_word[word] * blocks];
    for (const int32_t offset : hits[word]) {
      for (int32_t block = 0; block < blocks; ++block) {
        // An offset in the repeated bits is set in two blocks: 450 is bit 450 of the first and bit
        // 2 of the second.
        const int32_t bit = offset - block * kBlockStep;
        if (bit >= 0 && bit < kBlockBits) row[block].bits[bit / 64] |= uint64_t{1} << bit % 64;
      }
    }
  }
}

}  // namespace quorl

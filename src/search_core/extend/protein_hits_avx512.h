// The two-hit method of the protein word finder for processors with 512-bit vectors. It finds the
// same initial hits as the plain form and counts the same, several times faster.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/extend/context_cutoffs.h"
#include "search_core/extend/diagonals.h"
#include "search_core/lookup/vector_words.h"

namespace quorl {

struct TwoHitSearch {
  const VectorWords& words;
  const QuorlSequenceBlk* query;
  const QuorlSequenceBlk* subject;  // without ranges, at least 5 letters
  ScoreRows matrix;
  const ContextCutoffs& cutoffs;
  int32_t lowest_cutoff;  // of all contexts
  QuorlDiagTable* diagonals;
  QuorlInitHitList* init_hits;
};

// How far it can look back.
inline constexpr int32_t kLongestVectorWindow = 58;

struct WordHitCounts {
  int64_t found;
  int64_t extended;
};

// Searches the whole subject; for words with rows.
WordHitCounts find_two_hits_avx512(const TwoHitSearch& search);

// Takes the next word hits of the subject, as a scanner found them; for words without rows. Returns
// how many were extended.
int64_t add_two_hits_avx512(const TwoHitSearch& search, std::span<const QuorlWordHit> hits);

}  // namespace quorl

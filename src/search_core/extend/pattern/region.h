// Aligns two occurrences of a pattern with each other: its letters face each other, and what stands
// for its variable wildcards is aligned between them.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/extend/pair_scores.h"
#include "search_core/hsp/edit_script.h"

namespace quorl {

struct CompiledPattern;

// An occurrence of the pattern, and the sequence that it stands in.
struct PatternOccurrence {
  const uint8_t* sequence;  // a letter a byte
  int32_t length;           // of the sequence
  int32_t start;
  int32_t size;  // of the occurrence

  int32_t end() const { return start + size; }
  const uint8_t* letters() const { return sequence + start; }
};

struct GapCosts {  // a gap of k letters costs open + k * extend
  int32_t open;
  int32_t extend;
};

struct PatternRegion {
  GapPrelimEditBlock operations;  // in the order of the sequences
  int32_t score = 0;              // of all pairs and gaps

  struct Pair {  // positions in the sequences
    int32_t query;
    int32_t subject;
  };
  std::vector<Pair> free_pairs;  // letters that face each other at a U of the pattern
};

PatternRegion align_of_pattern(const PatternOccurrence& query, const PatternOccurrence& subject,
                               const CompiledPattern& pattern, const PairScores& scores,
                               const GapCosts& gaps);

}  // namespace quorl

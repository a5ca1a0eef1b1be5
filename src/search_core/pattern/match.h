// Finds the occurrences of a compiled pattern in a sequence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace quorl {

struct CompiledPattern;

// An occurrence, 0-based in the stretch that was searched, both ends included.
struct PatternHit {
  int32_t end;
  int32_t start;

  bool operator==(const PatternHit&) const = default;
};

inline constexpr size_t kMaxPatternHits = 10000;  // in one sequence; further ones are left out

// Replaces `hits` by the occurrences in the sequence, which has a letter a byte or, for a pattern
// that was compiled for them, is packed four bases a byte.
void FindPatternHits(std::vector<PatternHit>& hits, const uint8_t* sequence, int32_t length,
                     bool packed, const CompiledPattern* pattern);

// Which positions of the pattern an occurrence goes through, both ends included.
struct PatternPlace {
  int32_t first;
  int32_t last;  // below `first` when the letters are no occurrence
};
// For patterns that are written out as alternatives.
PatternPlace find_alternative(const uint8_t* occurrence, int32_t length,
                              const CompiledPattern& pattern);
// For very long patterns: where each word starts in the occurrence; empty when it is none.
std::vector<int32_t> place_words(const uint8_t* occurrence, int32_t length,
                                 const CompiledPattern& pattern);

}  // namespace quorl

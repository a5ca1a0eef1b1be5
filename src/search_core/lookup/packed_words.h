// Words of a packed subject that may occur in the query, many at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/lookup/nucleotide_words.h"

namespace quorl {

// A subject word that may occur in the query.
struct FoundWord {
  uint32_t word;
  int32_t s;
};

// Whether the processor can, and the words stand near enough to each other.
bool can_find_words(const NucleotideTable& table);
// Looks up the words from `*s` to `last` in the table's presence bits until `found` is nearly full,
// and returns how many may occur. `*s` becomes the word to go on with. Some of the last words may
// be left.
size_t find_words(const NucleotideTable& table, const PackedBases& subject, int32_t last,
                  int32_t* s, std::span<FoundWord> found);

#ifdef __x86_64__
size_t find_words_avx2(const NucleotideTable& table, const PackedBases& subject, int32_t last,
                       int32_t* s, std::span<FoundWord> found);
#endif

}  // namespace quorl

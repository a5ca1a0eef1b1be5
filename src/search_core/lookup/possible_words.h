// Looks up a subject's words in a large nucleotide table, but leaves out the hits that the bases
// beside them leave no chance.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/lookup/listed_flanks.h"
#include "search_core/lookup/word_scan.h"

namespace quorl {

// Takes the place of LargeWords in the scanners.
class PossibleWords : public LargeWords {
 public:
  // `flanks` are those of the table's offsets. `found` counts all hits.
  PossibleWords(const QuorlQGLookupTable& table, const ListedFlanks& flanks,
                const PossibleFlanks& possible, const PackedBases& subject, int64_t* found)
      : LargeWords(table),
        table(table),
        flanks(flanks),
        possible(possible),
        subject(subject),
        found(*found) {}

  int32_t longest_chain() const { return LargeWords::longest_chain() + kSpare; }

  static constexpr int32_t kSpare = 16;      // hits that vectors may write behind the last one
  static constexpr size_t kMostWords = 256;  // that are looked up together

  // Packed, of the subject's word at s.
  uint32_t flanks_at(int32_t s) const {
    return ListedFlanks::pack(subject, s, table.table_word_length);
  }

  const QuorlQGLookupTable& table;
  const ListedFlanks& flanks;
  const PossibleFlanks& possible;
  const PackedBases subject;
  int64_t& found;
};

int32_t copy_found(const PossibleWords& words, std::span<const FoundWord> found, int32_t end,
                   QuorlWordHit** out, const QuorlWordHit* last_out);

// A subject word with its list in the table.
struct FoundList {
  int32_t s;
  uint32_t flanks;      // packed, of the subject
  int32_t first, last;  // entries of the table's offsets, the last one exclusive
};

#ifdef __x86_64__
// Both steps of copy_found. The first one returns how many of the words the table has.
size_t find_lists_avx512(const PossibleWords& words, std::span<const FoundWord> found,
                         FoundList* lists);
size_t copy_lists_avx512(const PossibleWords& words, std::span<const FoundList> lists,
                         QuorlWordHit** out, const QuorlWordHit* last_out);
#endif

}  // namespace quorl

/*
 * Sends the search for subject words to the AVX2 routine where the processor has it.
 */
#include "search_core/lookup/packed_words.h"

#include "search_core/engine/instructions.h"

namespace quorl {

bool can_find_words(const NucleotideTable& table) {
  // At step 16 the fourth word starts 48 bases on; with 3 bases of shift and 12 of width it ends
  // within 64.
  constexpr int32_t kLongestStep = 16;  // four words lie in sixteen bytes
  return usable_instructions >= Instructions::kAvx2 && table.scan_step <= kLongestStep;
}

#ifdef __x86_64__
size_t find_words(const NucleotideTable& table, const PackedBases& subject, int32_t last,
                  int32_t* s, std::span<FoundWord> found) {
  // `*s` stays as it was, so all words are left to the caller.
  if (usable_instructions < Instructions::kAvx2) return 0;
  return find_words_avx2(table, subject, last, s, found);
}
#else
size_t find_words(const NucleotideTable&, const PackedBases&, int32_t, int32_t*,
                  std::span<FoundWord>) {
  return 0;
}
#endif

}  // namespace quorl

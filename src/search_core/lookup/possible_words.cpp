#include "search_core/lookup/possible_words.h"

#include "search_core/engine/instructions.h"

namespace quorl {

int32_t copy_found(const PossibleWords& words, std::span<const FoundWord> found, int32_t end,
                   QuorlWordHit** out, const QuorlWordHit* last_out) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) {
    return copy_found_avx512(words, found, end, out, last_out);
  }
#endif
  const SparseOffsetLists& lists = words.table.offsets[0];
  for (const FoundWord& word : found) words.prefetch(word.word);
  for (const auto [word, s] : found) {
    if (*out > last_out) return s;
    if (!lists.numbers.contains(word)) continue;
    const size_t number = lists.numbers[word];
    const int32_t first = lists.offsets.bounds[number], last = lists.offsets.bounds[number + 1];
    const uint32_t flanks = words.flanks_at(s);
    QuorlWordHit* hits = *out;
    for (int32_t i = first; i < last; ++i) {
      *hits = {lists.offsets.offsets[i], s};
      hits += words.possible(words.flanks.bases[i], flanks) | words.flanks.is_unknown(i);
    }
    *out = hits;
    words.found += last - first;
  }
  return end;
}

}  // namespace quorl

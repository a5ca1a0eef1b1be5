#include "search_core/lookup/possible_words.h"

#include <algorithm>

#include "search_core/engine/instructions.h"

namespace quorl {
namespace {

// Goes step by step, so that the memory works on many lists at the same time. Returns how many of
// the words the table has.
size_t find_lists(const PossibleWords& words, std::span<const FoundWord> found, FoundList* lists) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) return find_lists_avx512(words, found, lists);
#endif
  const auto& [numbers, offsets] = words.table.offsets[0];
  const int32_t* const bounds = offsets.bounds.data();
  for (const FoundWord& word : found) numbers.prefetch(word.word);
  size_t count = 0;
  for (const auto [word, s] : found) {
    const auto number = static_cast<int32_t>(numbers[word]);
    lists[count] = {s, words.flanks_at(s), number, 0};
    __builtin_prefetch(bounds + number);
    count += numbers.contains(word);
  }
  for (FoundList& list : std::span(lists, count)) {
    list.last = bounds[list.first + 1];
    list.first = bounds[list.first];
    __builtin_prefetch(&words.flanks.bases[list.first]);
  }
  return count;
}

// Writes the hits that have a chance, for now with their entries in place of their query offsets.
// Returns how many lists are done when the output is full.
size_t copy_lists(const PossibleWords& words, std::span<const FoundList> lists, QuorlWordHit** out,
                  const QuorlWordHit* last_out) {
#ifdef __x86_64__
  if (usable_instructions >= Instructions::kAvx512) {
    return copy_lists_avx512(words, lists, out, last_out);
  }
#endif
  const ListedFlanks& flanks = words.flanks;
  const PossibleFlanks possible = words.possible;
  QuorlWordHit* hits = *out;
  size_t done = 0;
  for (; done < lists.size() && hits <= last_out; ++done) {
    const FoundList& list = lists[done];
    for (int32_t i = list.first; i < list.last; ++i) {
      *hits = {i, list.s};
      hits += int{possible(flanks.bases[i], list.flanks)} | int{flanks.is_unknown(i)};
    }
  }
  *out = hits;
  return done;
}

}  // namespace

int32_t copy_found(const PossibleWords& words, std::span<const FoundWord> found, int32_t end,
                   QuorlWordHit** out, const QuorlWordHit* last_out) {
  const int32_t* const offsets = words.table.offsets[0].offsets.offsets.data();
  FoundList lists[PossibleWords::kMostWords];
  while (!found.empty()) {
    const std::span<const FoundWord> next = found.first(std::min(found.size(), std::size(lists)));
    found = found.subspan(next.size());
    const size_t count = find_lists(words, next, lists);
    QuorlWordHit* const first_hit = *out;
    const size_t done = copy_lists(words, {lists, count}, out, last_out);
    for (const FoundList& list : std::span(lists, done)) words.found += list.last - list.first;
    for (QuorlWordHit& hit : std::span(first_hit, *out)) {
      hit.query_offset = offsets[hit.query_offset];
    }
    if (done < count) return lists[done].s;
  }
  return end;
}

}  // namespace quorl

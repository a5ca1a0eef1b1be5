// The loop that all nucleotide scanners share.
//
// Whether a subject word occurs in the query is hard to predict, and reading its cell may miss the
// cache. So a batch of words is first sifted by the presence bits without a branch, and only those
// that remain are resolved, in order.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "search_core/lookup/large_words.h"
#include "search_core/lookup/packed_words.h"

namespace quorl {

// Subject words from `first` to `last`, both inclusive, `step` bases apart.
struct WordSteps {
  int32_t first;
  int32_t last;
  int32_t step;
};

inline constexpr size_t kMostFound = 1024;  // words that are resolved together

// Writes the hits of some words. `table` tells with may_occur(word) whether a word is worth a look,
// with prefetch(word) that it will be looked up soon, and copy_hits(word, s, out) writes its hits
// and returns the end of them. Returns where it stopped as the output was full, or `end`.
template <class Table>
int32_t copy_found(const Table& table, std::span<const FoundWord> found, int32_t end,
                   QuorlWordHit** out, const QuorlWordHit* last_out) {
  for (const FoundWord& word : found) table.prefetch(word.word);
  for (size_t i = 0; i < found.size(); ++i) {
    const auto [word, s] = found[i];
    const bool new_place = i == 0 || s != found[i - 1].s;
    if (new_place && *out > last_out) return s;
    *out = table.copy_hits(word, s, *out);
  }
  return end;
}

// Writes the hits of the words that word_at(s, i) gives for i = 0 .. kWords - 1. Returns where it
// stopped: past `last`, or before it when the output is full.
template <int32_t kWords, class Table, class WordAt>
int32_t scan_words(const Table& table, const WordSteps& steps, const WordAt& word_at,
                   QuorlWordHit** out, const QuorlWordHit* last_out) {
  constexpr int32_t batch = 64;
  std::array<FoundWord, batch * kWords> found;

  int32_t s = steps.first;
  while (s <= steps.last) {
    const int32_t count = std::min((steps.last - s) / steps.step + 1, batch);
    size_t found_count = 0;
    for (int32_t i = 0; i < count; ++i, s += steps.step) {
      for (int32_t k = 0; k < kWords; ++k) {
        const uint32_t word = word_at(s, k);
        found[found_count] = {word, s};
        found_count += table.may_occur(word);
      }
    }
    const int32_t stop = copy_found(table, std::span(found).first(found_count), s, out, last_out);
    if (stop != s) return stop;
  }
  return s;
}

// The same over a packed subject. word_of(bases, i) takes the 32 bases from a word's start on. With
// `also_last` the word at `last` is looked up wherever the steps end.
template <int32_t kWords, bool kByteSteps, class Table, class WordOf>
int32_t scan_packed(const Table& table, const PackedBases& subject, WordSteps steps, bool also_last,
                    const WordOf& word_of, QuorlWordHit* out, int32_t max_hits,
                    int32_t* end_offset) {
  const QuorlWordHit* const begin = out;
  const QuorlWordHit* const last_out = out + (max_hits - table.longest_chain());
  const int32_t last = steps.last;
  // Words are read eight bytes at a time, near the subject's end with more care.
  steps.last = std::min(last, (subject.byte_count() - 8) * kBasesPerByte);
  int32_t s = scan_words<kWords>(
      table, steps,
      [&](int32_t s, int32_t i) {
        const auto start = static_cast<uint32_t>(s);
        const uint64_t bases = load_bases(subject.bytes + start / kBasesPerByte);
        return word_of(kByteSteps ? bases : bases << 2 * (start % kBasesPerByte), i);
      },
      &out, last_out);
  const auto word_near_end = [&](int32_t s, int32_t i) { return word_of(subject.from(s), i); };
  if (s > steps.last) {
    s = scan_words<kWords>(table, {s, last, steps.step}, word_near_end, &out, last_out);
  }
  if (also_last && s > last && s - steps.step != last) {
    s = scan_words<kWords>(table, {last, last, 1}, word_near_end, &out, last_out);
  }
  *end_offset = s;
  return static_cast<int32_t>(out - begin);
}

// The same for words of two bytes that begin at the bytes `*next` to `last` of a subject.
// copy_hits(byte, out) writes the hits of such a word, of which there are `longest_chain` at most,
// and returns the end of them. `*next` becomes the byte to go on with.
template <class CopyHits>
int32_t scan_byte_pairs(const BytePairs& pairs, const PackedBases& subject, int32_t last,
                        const CopyHits& copy_hits, int32_t longest_chain, QuorlWordHit* out,
                        int32_t max_hits, int32_t* next) {
  constexpr int32_t kBatch = 4096;
  std::array<uint32_t, kBatch + BytePairs::kSpare> found;
  const QuorlWordHit* const begin = out;
  const QuorlWordHit* const last_out = out + (max_hits - longest_chain);
  for (int32_t count; *next <= last; *next += count) {
    count = std::min(last - *next + 1, kBatch);
    const size_t found_count =
        pairs.find(subject.bytes + *next, static_cast<size_t>(count), found.data());
    for (const uint32_t i : std::span(found).first(found_count)) {
      const int32_t byte = *next + static_cast<int32_t>(i);
      if (out > last_out) {
        *next = byte;
        return static_cast<int32_t>(out - begin);
      }
      out = copy_hits(byte, out);
    }
  }
  return static_cast<int32_t>(out - begin);
}

// How scan_words reads the large-word table. Words of the second template have kSecond set.
class LargeWords {
 public:
  static constexpr uint32_t kSecond = 1u << 24;

  explicit LargeWords(const QuorlQGLookupTable& table)
      : table_(table), presence_(table.presence_bits.data()), shift_(table.presence_shift) {}

  int32_t longest_chain() const { return table_.longest_chain; }
  bool may_occur(uint32_t word) const {
    return presence_[(word & ~kSecond) >> shift_] >> (word & 31) & 1;
  }
  void prefetch(uint32_t word) const { lists(word).numbers.prefetch(word & ~kSecond); }
  // The latest offset comes first.
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const std::span<const int32_t> offsets = lists(word)[word & ~kSecond];
    for (auto offset = offsets.rbegin(); offset != offsets.rend(); ++offset) *out++ = {*offset, s};
    return out;
  }

 private:
  const SparseOffsetLists& lists(uint32_t word) const { return table_.offsets[word / kSecond]; }

  const QuorlQGLookupTable& table_;
  const uint32_t* presence_;
  int32_t shift_;
};

}  // namespace quorl

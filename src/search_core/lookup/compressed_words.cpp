/*
 * Builds and scans the word table of a protein query over an alphabet of 10 or 15 letter groups.
 * The constructor function derives the letter codes from the matrix, then visit_words() adds each
 * query offset under the words that score high enough against it. scan_subject() keeps a running
 * word number over the subject and copies the offsets listed under it. Both must number words
 * alike, with the first letter as the lowest digit.
 */
#include "search_core/lookup/compressed_words.h"

#include <memory>

#include "search_core/engine/locations.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/neighbour_words.h"
#include "search_core/lookup/subject_stretches.h"
#include "search_core/stats/compressed_alphabet.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

// Threshold and matrix are scaled alike, so that integer sums can be compared with the threshold
// and still keep hundredths of a score.
constexpr double kScoreScale = 100.0;

using Table = QuorlCompressedAaLookupTable;

// Calls add(word, offset) for each compressed word that is near enough to the query at an offset.
template <class Add>
void visit_words(const Table& table, const SCompressedAlphabet& alphabet,
                 const std::vector<RankedRow>& ranked, const QuorlSequenceBlk* query,
                 const QuorlSeqLoc* ranges, const Add& add) {
  NeighbourWords<int32_t> words(table.word_length, table.compressed_alphabet_size, table.threshold);
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    const auto [from, to] = loc->range;
    for (int32_t start = from; start <= to - table.word_length + 1; ++start) {
      int32_t self_score = 0;
      size_t self = 0;
      bool compressible = true;
      for (int32_t i = 0; i < table.word_length; ++i) {
        const uint8_t letter = query->sequence[start + i];
        const int32_t compressed = table.compress_table[letter];
        // A letter without a group spoils each word it stands in. Rows already set for this start
        // do no harm, as the next start that gets as far as find() has set all of them anew.
        if (compressed >= table.compressed_alphabet_size) {
          compressible = false;
          break;
        }
        // The rows go in from the other end because the first letter is the lowest digit of a
        // word's number.
        words.set_row(table.word_length - 1 - i, &ranked[letter]);
        self_score += alphabet.matrix[letter][compressed];
        self += compressed * iexp(table.compressed_alphabet_size, i);
      }
      if (!compressible) continue;
      // The query's own word is added here only if find() would not give it: without a threshold,
      // where exact words alone count, or when it scores too low against itself. Adding it in
      // other cases would list the offset twice.
      if (table.threshold == 0 || self_score < table.threshold) add(self, start);
      if (table.threshold == 0) continue;
      for (const int32_t word : words.find()) add(word, start);
    }
  }
}

// `max_hits` must be at least longest_chain, or a word with more offsets than that would stop the
// scan at the same place again and again.
template <int32_t kAlphabet, int32_t kWordLength>
int32_t scan_subject(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                     int32_t* offset, QuorlWordHit* offset_pairs, int32_t max_hits) {
  const Table& table = *lookup_table<Table>(lookup_wrap);
  int32_t count = 0;
  scan_stretches(subject, kWordLength, offset, [&](int32_t first, int32_t last) {
    int32_t partial = 0;  // the word so far, made ready for the next letter
    int32_t letters = 0;  // how many of them it has
    for (int32_t i = first; i < last + kWordLength; ++i) {
      const int32_t code = table.encoding[subject->sequence[i]];
      if (code < 0) {
        partial = letters = 0;
        continue;
      }
      // With ten groups and 7 letters, word 1234567 has 7 as its first letter. The division leaves
      // 123456, and a next letter of group 3 brings 3000000, which gives 3123456.
      const uint32_t word = partial + code;
      partial = word / kAlphabet;
      if (++letters < kWordLength) continue;

      const int32_t s = i - kWordLength + 1;
      const std::span<const int32_t> hits = table.offsets[word];
      // A word's hits are written all or not at all, so a scan resumed at `s` neither loses nor
      // repeats one.
      if (static_cast<int32_t>(hits.size()) > max_hits - count) return s;
      for (const int32_t q : hits) offset_pairs[count++] = {q, s};
    }
    return last + 1;
  });
  return count;
}

}  // namespace

QuorlCompressedAaLookupTable* QuorlCompressedAaLookupTableNew(
    const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
    const LookupTableOptions* lookup_options, const QuorlScoreBlk* sbp) {
  auto table = std::make_unique<Table>();
  table->threshold = word_threshold(lookup_options->threshold * kScoreScale);
  table->word_length = lookup_options->word_size;
  // The word size has to be 6 or 7: whatever is not 6 gets ten groups and the scan for 7 letters.
  const int32_t size = table->word_length == 6 ? 15 : 10;
  table->compressed_alphabet_size = size;
  const std::optional<SCompressedAlphabet> alphabet =
      SCompressedAlphabetNew(sbp->matrix_name.c_str(), size, kScoreScale);
  if (!alphabet) return nullptr;

  table->compress_table = alphabet->compress_table;
  const int32_t last_digit = iexp(size, table->word_length - 1);
  std::vector<RankedRow> ranked;
  for (size_t letter = 0; letter < table->encoding.size(); ++letter) {
    const int32_t compressed = table->compress_table[letter];
    table->encoding[letter] = compressed < size ? compressed * last_digit : -1;
    ranked.emplace_back(alphabet->matrix[letter], size);
  }

  table->backbone_size = iexp(size, table->word_length);
  // The callback ignores the part it is given and visits the whole query, so there must be just
  // one part.
  table->offsets =
      SparseOffsetLists(table->backbone_size, WordParts(0), [&](const SSeqRange&, const auto& add) {
        visit_words(*table, *alphabet, ranked, query, lookup_segments, add);
      });
  table->longest_chain = table->offsets.offsets.longest();
  table->scan_routine = size == 15 ? &scan_subject<15, 6> : &scan_subject<10, 7>;
  // The caller owns the table from here on and gives it back through
  // QuorlCompressedAaLookupTableDestruct().
  return table.release();
}

QuorlCompressedAaLookupTable* QuorlCompressedAaLookupTableDestruct(
    QuorlCompressedAaLookupTable* table) {
  delete table;
  return nullptr;
}

}  // namespace quorl

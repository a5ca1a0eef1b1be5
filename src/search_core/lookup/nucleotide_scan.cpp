/*
 * Finds the words that a packed subject shares with the query's nucleotide table and writes them
 * as pairs of offsets. A small class for each table answers whether a word may occur and copies
 * its hits; scan templates combine it with a way to walk the subject: by byte pairs, word by word,
 * or many words at a time. The choose functions pick one such instance when the table is built. A
 * scan takes the last offset in end_offset and leaves there where to go on, so a full buffer can
 * be emptied and the scan resumed.
 */
#include "search_core/lookup/nucleotide_scan.h"

#include <algorithm>
#include <array>
#include <span>

#include "search_core/lookup/possible_words.h"
#include "search_core/lookup/template_scan.h"
#include "search_core/lookup/word_scan.h"

namespace quorl {
namespace {

// How scan_words reads the two direct tables.
class SmallWords {
 public:
  explicit SmallWords(const QuorlSmallNaLookupTable& table)
      : table_(table),
        presence_(table_.presence_bits.data()),
        cells_(table_.final_backbone.data()) {}

  int32_t longest_chain() const { return table_.longest_chain; }
  // The upper bits of the word select one of the 32-bit groups, the lower five a bit in it: word
  // 70 is bit 6 of group 2.
  bool may_occur(uint32_t word) const { return presence_[word >> 5] >> (word & 31) & 1; }
  void prefetch(uint32_t) const {}
  // Only for words that the table holds, because any cell that isn't negative is taken for a hit.
  // Room for the longest chain must be left at out, as nothing is checked here.
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const int32_t cell = cells_[word];
    // Zero is a valid query offset, so it counts as a single hit. Only negative cells point to a
    // list: -5 means the one that starts at overflow[5] and ends before the first negative entry.
    if (cell >= 0) {
      *out = {cell, s};
      return out + 1;
    }
    for (const int16_t* offset = &table_.overflow[-cell]; *offset >= 0; ++offset) {
      *out++ = {*offset, s};
    }
    return out;
  }

 private:
  const QuorlSmallNaLookupTable& table_;
  const uint32_t* presence_;
  const int16_t* cells_;
};

class StandardWords {
 public:
  explicit StandardWords(const QuorlNaLookupTable& table)
      : table_(table), presence_(table_.presence_bits.data()) {}

  int32_t longest_chain() const { return table_.longest_chain; }
  bool may_occur(uint32_t word) const { return presence_[word >> 5] >> (word & 31) & 1; }
  void prefetch(uint32_t word) const { __builtin_prefetch(&table_.packed_cells[word]); }
  // A word without entries has num_used 0 and adds nothing. As with SmallWords, the caller
  // provides the room.
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const NaLookupCell& cell = table_.packed_cells[word];
    const int32_t* offsets = cell.offsets;
    // Up to three offsets stand in the cell itself. From four on, its first field is instead the
    // index in overflow where they begin.
    if (cell.num_used > 3) offsets = &table_.overflow[cell.offsets[0]];
    for (int32_t i = 0; i < cell.num_used; ++i) *out++ = {offsets[i], s};
    return out;
  }

 private:
  const QuorlNaLookupTable& table_;
  const uint32_t* presence_;
};

// For words of two bytes that begin at every byte.
template <class Table, class Words>
int32_t scan_bytes(const LookupTableWrap* lookup_wrap, const PackedBases& subject, int32_t start,
                   QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset) {
  const Table& table = *lookup_table<Table>(lookup_wrap);
  const Words words(table);
  // The byte scan counts in bytes, while callers count in bases. The division drops a remainder,
  // so start should lie on a byte boundary.
  int32_t next = start / kBasesPerByte;
  const int32_t count = scan_byte_pairs(
      *table.byte_pairs, subject, *end_offset / kBasesPerByte,
      [&](int32_t byte, QuorlWordHit* out) {
        const uint8_t* const bytes = subject.bytes + byte;
        // The first byte is the upper half of the word: 0x1B and 0xE4 make 0x1BE4. The hit gets
        // the offset of the byte's first base.
        return words.copy_hits(bytes[0] << 8 | bytes[1], byte * kBasesPerByte, out);
      },
      words.longest_chain(), offset_pairs, max_hits, &next);
  *end_offset = next * kBasesPerByte;
  return count;
}

template <class Words>
int32_t scan_plainly(const NucleotideTable& table, const Words& words, bool also_last,
                     const PackedBases& subject, int32_t start, QuorlWordHit* offset_pairs,
                     int32_t max_hits, int32_t* end_offset) {
  const int32_t width = table.table_word_length;
  // The bases stand at the top of the 64 bits, two bits each. For a width of 12 the shift is 40,
  // which leaves the 24 bits of the word.
  return scan_packed<1, false>(
      words, subject, {start, *end_offset, table.scan_step}, also_last,
      [=](uint64_t bases, int32_t) { return static_cast<uint32_t>(bases >> (64 - 2 * width)); },
      offset_pairs, max_hits, end_offset);
}

// The same, many words at a time but for the last ones.
template <class Words>
int32_t scan_widely(const NucleotideTable& table, const Words& words, bool also_last,
                    const PackedBases& subject, int32_t start, QuorlWordHit* offset_pairs,
                    int32_t max_hits, int32_t* end_offset) {
  QuorlWordHit* out = offset_pairs;
  // The last place from which a longest chain still fits. With 4106 places and a chain of 10 that
  // is 4096 places in.
  const QuorlWordHit* const last_out = out + (max_hits - words.longest_chain());
  std::array<FoundWord, kMostFound> found;
  for (int32_t next = start;; start = next) {
    const size_t count = find_words(table, subject, *end_offset, &next, found);
    // No progress means that too little is left for a wide step; the plain scan below takes over
    // from start.
    if (next == start) break;
    // Returns next once all found words are copied. An earlier offset means that the buffer is
    // full, and the scan has to resume there.
    const int32_t stop = copy_found(words, std::span(found).first(count), next, &out, last_out);
    if (stop == next) continue;
    *end_offset = stop;
    return static_cast<int32_t>(out - offset_pairs);
  }
  const auto count = static_cast<int32_t>(out - offset_pairs);
  // end_offset still holds the caller's limit here, since the loop changes it only when it
  // returns. The plain scan gets the remaining places and sets it.
  return count +
         scan_plainly(table, words, also_last, subject, start, out, max_hits - count, end_offset);
}

// The choices are template arguments, so that each combination is a plain function of the type
// NaScanRoutine. The reader of the words is made for each call and lives on its stack.
template <class Table, class Words, bool kWide, bool kAlsoLast>
int32_t scan_subject(const LookupTableWrap* lookup_wrap, const PackedBases& subject, int32_t start,
                     QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset) {
  const Table& table = *lookup_table<Table>(lookup_wrap);
  constexpr auto scan = kWide ? scan_widely<Words> : scan_plainly<Words>;
  return scan(table, Words(table), kAlsoLast, subject, start, offset_pairs, max_hits, end_offset);
}

template <class Table, class Words>
NaScanRoutine choose(const NucleotideTable& table, bool also_last) {
  const bool wide = can_find_words(table);
  // Tested before the byte pairs, because scan_bytes has no way to look up the last word as well.
  if (also_last) {
    return wide ? &scan_subject<Table, Words, true, true>
                : &scan_subject<Table, Words, false, true>;
  }
  if (table.byte_pairs) return &scan_bytes<Table, Words>;
  return wide ? &scan_subject<Table, Words, true, false>
              : &scan_subject<Table, Words, false, false>;
}

NaScanRoutine choose(const LookupTableWrap* lookup_wrap, bool also_last) {
  const NucleotideTable& table = nucleotide_table(lookup_wrap);
  switch (lookup_wrap->kind) {
    case eSmallNaTable:
      return choose<QuorlSmallNaLookupTable, SmallWords>(table, also_last);
    case eStandardNaTable:
      return choose<QuorlNaLookupTable, StandardWords>(table, also_last);
    default:
      break;
  }
  // What remains must be a large table, as the cast relies on it. Templates have scanners of their
  // own, which are not told about also_last.
  const auto& large = *lookup_table<QuorlQGLookupTable>(lookup_wrap);
  if (large.discontiguous) return choose_template_scan(large);
  return choose<QuorlQGLookupTable, LargeWords>(table, also_last);
}

}  // namespace

int32_t scan_possible(const PossibleWords& words, bool also_last, int32_t start,
                      QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset) {
  // Here the way to scan is picked at each call, by the same test as in choose. Both functions
  // have one signature, so either fits the pointer.
  const auto scan =
      can_find_words(words.table) ? &scan_widely<PossibleWords> : &scan_plainly<PossibleWords>;
  return scan(words.table, words, also_last, words.subject, start, offset_pairs, max_hits,
              end_offset);
}

ScannedWords scanned_words(const LookupTableWrap* lookup_wrap) {
  // Some tables look up a subject's last word, too. It finds nothing new, but it counts.
  const NucleotideTable& table = nucleotide_table(lookup_wrap);
  // A standard table with step 5 does so, one with step 8 doesn't, as 8 is a multiple of the four
  // bases in a byte. Small tables never do, and large ones only with words of 12.
  const bool also_last =
      table.scan_step % kBasesPerByte != 0 &&
      (lookup_wrap->kind == eStandardNaTable ||
       (lookup_wrap->kind == eLargeWordNaTable && table.table_word_length == 12));
  return {table.table_word_length, table.scan_step, also_last};
}

NaScanRoutine QuorlChooseNucleotideScanSubject(const LookupTableWrap* lookup_wrap) {
  return choose(lookup_wrap, scanned_words(lookup_wrap).also_last);
}

NaScanRoutine QuorlChooseNucleotideScanSubjectAny(const LookupTableWrap* lookup_wrap) {
  // Asks for the last word whatever the step is, which also rules out the byte scan.
  return choose(lookup_wrap, true);
}

}  // namespace quorl

#include "search_core/lookup/nucleotide_scan.h"

#include <algorithm>
#include <array>
#include <span>

#include "search_core/engine/instructions.h"
#include "search_core/lookup/large_word_scan.h"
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
  bool may_occur(uint32_t word) const { return presence_[word >> 5] >> (word & 31) & 1; }
  void prefetch(uint32_t) const {}
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const int32_t cell = cells_[word];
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
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const NaLookupCell& cell = table_.packed_cells[word];
    const int32_t* offsets = cell.offsets;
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
  constexpr int32_t kBatch = 4096;
  const Table& table = *lookup_table<Table>(lookup_wrap);
  const Words words(table);
  QuorlWordHit* out = offset_pairs;
  const QuorlWordHit* const last_out = out + (max_hits - words.longest_chain());
  int32_t byte = start / kBasesPerByte;
  const int32_t last = *end_offset / kBasesPerByte;
  std::array<uint32_t, kBatch + BytePairs::kSpare> found;
  for (int32_t count; byte <= last; byte += count) {
    const uint8_t* const bytes = subject.bytes + byte;
    count = std::min(last - byte + 1, kBatch);
    const size_t found_count =
        table.byte_pairs->find(bytes, static_cast<size_t>(count), found.data());
    for (const uint32_t i : std::span(found).first(found_count)) {
      const int32_t s = (byte + static_cast<int32_t>(i)) * kBasesPerByte;
      if (out > last_out) {
        *end_offset = s;
        return static_cast<int32_t>(out - offset_pairs);
      }
      out = words.copy_hits(bytes[i] << 8 | bytes[i + 1], s, out);
    }
  }
  *end_offset = byte * kBasesPerByte;
  return static_cast<int32_t>(out - offset_pairs);
}

// A width or step of 0 is read from the table.
template <class Table, class Words, int32_t kWidth, int32_t kStep, bool kAlsoLast>
int32_t scan_subject(const LookupTableWrap* lookup_wrap, const PackedBases& subject, int32_t start,
                     QuorlWordHit* offset_pairs, int32_t max_hits, int32_t* end_offset) {
  const Table& table = *lookup_table<Table>(lookup_wrap);
  const int32_t width = kWidth ? kWidth : table.table_word_length;
  const int32_t step = kStep ? kStep : table.scan_step;
  constexpr bool byte_steps = kStep != 0 && kStep % kBasesPerByte == 0;
  return scan_packed<1, byte_steps>(
      Words(table), subject, {start, *end_offset, step}, kAlsoLast,
      [=](uint64_t bases, int32_t) { return static_cast<uint32_t>(bases >> (64 - 2 * width)); },
      offset_pairs, max_hits, end_offset);
}

template <class Table, class Words>
NaScanRoutine choose(const NucleotideTable& table, bool also_last) {
  if (also_last) return &scan_subject<Table, Words, 0, 0, true>;
  if (table.byte_pairs) return &scan_bytes<Table, Words>;
  if (table.table_word_length == 8 && table.scan_step == 4) {
    return &scan_subject<Table, Words, 8, 4, false>;
  }
  return &scan_subject<Table, Words, 0, 0, false>;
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
  const auto& large = *lookup_table<QuorlQGLookupTable>(lookup_wrap);
  if (large.discontiguous) return choose_template_scan(large);
  if (usable_instructions >= Instructions::kAvx512) {
    if (const NaScanRoutine scan = large_word_scan_avx512(table, also_last)) return scan;
  }
  return choose<QuorlQGLookupTable, LargeWords>(table, also_last);
}

}  // namespace

ScannedWords scanned_words(const LookupTableWrap* lookup_wrap) {
  // Some tables look up a subject's last word, too. It finds nothing new, but it counts.
  const NucleotideTable& table = nucleotide_table(lookup_wrap);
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
  return choose(lookup_wrap, true);
}

}  // namespace quorl

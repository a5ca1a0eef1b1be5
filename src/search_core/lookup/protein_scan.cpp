/*
 * Scans a subject for the words of a protein table and writes a pair of query and subject offset
 * for each hit. The words are looked up in packed cells, with or without a test of the presence
 * bits before, or are compared directly when the table has no lists. A scanner stops before a word
 * whose hits might not fit, so that the caller can empty the buffer and go on from there.
 */
#include "search_core/lookup/protein_scan.h"

#include <type_traits>

#include "search_core/lookup/subject_stretches.h"

namespace quorl {
namespace {

// Cells of longer words than this don't fit into the cache: the presence bits are asked first.
constexpr int32_t kLongestCachedWord = 3;

template <class Cell>
const AaBackbone<Cell>& backbone_of(const QuorlAaLookupTable& table) {
  if constexpr (std::is_same_v<Cell, AaLookupNarrowCell>) {
    return table.narrow;
  } else {
    return table.wide;
  }
}

template <class Cell, bool kAskPresence>
int32_t scan_subject(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                     int32_t* offset, QuorlWordHit* offset_pairs, int32_t max_hits) {
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  const Cell* const cells = backbone_of<Cell>(table).packed_cells.data();
  const typename Cell::Offset* const lists = backbone_of<Cell>(table).offsets.data();
  const int32_t reach = table.word_length - 1;
  // Leaves room for the longest list and the overshoot of its last block. With 4096 hits at most
  // and a longest list of 100, the last word starts at hit 3988 or before, and its 13 blocks of 8
  // end by 4092.
  const int32_t full = max_hits - table.longest_chain - kOffsetsCopied;
  QuorlWordHit* out = offset_pairs;
  const QuorlWordHit* const last_out = offset_pairs + full;

  scan_stretches(subject, table.word_length, offset, [&](int32_t first, int32_t last) {
    const uint8_t* letters = subject->sequence;
    int32_t index = 0;
    for (int32_t i = first; i < first + reach; ++i) index = index << table.charsize | letters[i];
    int32_t s = first;
    for (; s <= last && out <= last_out; ++s) {
      // In words of three letters, the letters 1, 2, 3, 4 give 1091, then 2148: the mask drops the
      // 1.
      index = (index << table.charsize | letters[s + reach]) & table.mask;
      if (kAskPresence && !(table.presence_bits[index >> 5] >> (index & 31) & 1)) continue;
      // Whether a cell has hits is a coin toss, so three are stored always and those that count
      // are kept.
      const Cell cell = cells[index];
      for (int32_t i = 0; i < AA_OFFSETS_PER_CELL; ++i) out[i] = {cell.offsets[i], s};
      if (cell.num_used > AA_OFFSETS_PER_CELL) {
        const typename Cell::Offset* const offsets = lists + cell.overflow_cursor();
        // The list at the cursor is complete, so its first block replaces the three pairs stored
        // above. Of 11 hits, two blocks write 16 pairs, and the next hits overwrite the last 5.
        for (int32_t i = 0; i < cell.num_used; i += kOffsetsCopied) {
          for (int32_t k = 0; k < kOffsetsCopied; ++k) out[i + k] = {offsets[i + k], s};
        }
      }
      out += cell.num_used;
    }
    return s;
  });
  return static_cast<int32_t>(out - offset_pairs);
}

int32_t scan_directly(const LookupTableWrap* lookup_wrap, const QuorlSequenceBlk* subject,
                      int32_t* offset, QuorlWordHit* offset_pairs, int32_t max_hits) {
  const auto& table = *lookup_table<QuorlAaLookupTable>(lookup_wrap);
  QuorlWordHit* out = offset_pairs;
  const QuorlWordHit* const last_out = offset_pairs + (max_hits - table.longest_chain);
  scan_stretches(subject, table.word_length, offset, [&](int32_t first, int32_t last) {
    int32_t s = first;
    for (; s <= last && out < last_out; ++s) {
      out = table.direct->find(subject->sequence + s, s, out);
    }
    return s;
  });
  return static_cast<int32_t>(out - offset_pairs);
}

}  // namespace

ProteinScanRoutine QuorlChooseProteinScanSubject(const QuorlAaLookupTable& table) {
  if (table.direct) return &scan_directly;
  // Three letters make 28,540 cells, 228 KB of narrow ones; four make 913,276 and 7.3 MB, but
  // their presence bits take only 114 KB.
  const bool ask_presence = table.word_length > kLongestCachedWord;
  if (table.cell_width == eNarrowCells) {
    return ask_presence ? &scan_subject<AaLookupNarrowCell, true>
                        : &scan_subject<AaLookupNarrowCell, false>;
  }
  return ask_presence ? &scan_subject<AaLookupCell, true> : &scan_subject<AaLookupCell, false>;
}

}  // namespace quorl

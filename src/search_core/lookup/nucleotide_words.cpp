/*
 * Builds the tables that map each short word of a nucleotide query to the offsets where it stands.
 * QuorlChooseNaLookupTable settles the kind and the word width, which the two New functions then
 * take. They first set up the shared part, which packs the query and derives the scan step, and
 * then have index_words collect the offsets and mark the presence bits; index_words reads the
 * widths and the step, so the order matters. Last, the offsets go into cells, and longer lists
 * into an overflow array.
 */
#include "search_core/lookup/nucleotide_words.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "runtime/threads/workers.h"
#include "search_core/engine/filter_options.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/offset_lists.h"

namespace quorl {
namespace {

constexpr int32_t kBits = 2;
// Has to match the size of NaLookupCell::offsets, into which up to this many are copied.
constexpr int32_t kCellOffsets = 3;
constexpr int32_t kMostSmallOverflow = 32767;  // entries that 16-bit cells can refer to

bool s_HasMaskAtHashEnabled(const QuorlQuerySetUpOptions* options) {
  if (!options) return false;
  return SQuorlFilterOptionsMaskAtHash(options->filter_options) ||
         (options->filter_text && std::strchr(options->filter_text, 'm'));
}

// The gaps between sorted ranges; those that are too short to matter are left out.
std::vector<SSeqRange> s_SeqLocListInvert(const QuorlSeqLoc* ranges, int32_t query_length) {
  // Ranges 0-9 and 13-20 in a query of 30 leave 10-12, which is three bases and dropped, and
  // 21-29, which is kept.
  constexpr int32_t shortest_gap = 4;
  std::vector<SSeqRange> gaps;
  int32_t start = 0;
  const auto add_up_to = [&](int32_t end) {
    if (end - start >= shortest_gap) gaps.push_back({start, end - 1});
  };
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    add_up_to(loc->range.left);
    start = loc->range.right + 1;
  }
  add_up_to(query_length);
  return gaps;
}

OffsetLists index_words(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges,
                        NucleotideTable* table) {
  OffsetLists lists = QuorlLookupIndexQueryExactMatches(table->word_length, kBits,
                                                        table->table_word_length, query, ranges);
  table->longest_chain = lists.longest();
  table->presence_shift = 5;
  table->presence_bits.resize(lists.size() / 32 + 1);
  for (size_t i = 0; i < lists.size(); ++i) {
    if (!lists[i].empty()) table->presence_bits[i / 32] |= 1u << i % 32;
  }
  // Only a search word of 11 gets here, as 11 - 8 + 1 = 4. The cell number splits into the word's
  // first four bases, i >> 8, and its last four.
  if (table->table_word_length == 2 * kBasesPerByte && table->scan_step == kBasesPerByte) {
    BytePairs& pairs = table->byte_pairs.emplace();
    for (size_t i = 0; i < lists.size(); ++i) {
      if (!lists[i].empty()) pairs.add(static_cast<uint8_t>(i >> 8), static_cast<uint8_t>(i));
    }
    pairs.finish();
  }
  return lists;
}

}  // namespace

// The buffers are not cleared, so the loop has to write each byte, also the spare one when the
// length divides by four: 8 bases take 3 bytes, the last of them zero. The masks take their size
// from bases_, which must therefore be declared before them.
PackedQuery::PackedQuery(const QuorlSequenceBlk* query)
    : bases_(uncleared_vector<uint8_t>(query->length / kBasesPerByte + 1)),
      ambiguous_(uncleared_vector<uint8_t>(bases_.size())),
      sentinels_(uncleared_vector<uint8_t>(bases_.size())),
      length_(query->length) {
  constexpr size_t kPart = 1 << 16;  // bytes: threads without other work help with a long query
  const size_t parts = (bases_.size() - 1) / kPart + 1;
  share_work(parts == 1 ? 1 : idle_workers(), parts, [&](size_t part) {
    const size_t end = std::min((part + 1) * kPart, bases_.size());
    for (size_t byte = part * kPart; byte < end; ++byte) {
      const auto first = static_cast<int32_t>(byte) * kBasesPerByte;
      uint8_t bases = 0, ambiguous = 0, sentinels = 0;
      for (int32_t i = first; i < std::min(first + kBasesPerByte, length_); ++i) {
        const uint8_t code = query->sequence[i];
        const int32_t shift = 6 - 2 * (i - first);
        bases |= (code & 3) << shift;
        if (code > 3) ambiguous |= 3 << shift;
        if (code == kNuclSentinel) sentinels |= 3 << shift;
      }
      bases_[byte] = bases;
      ambiguous_[byte] = ambiguous;
      sentinels_[byte] = sentinels;
    }
  });
  // Holds when every ambiguous base is a sentinel; unused positions in the last byte are zero in
  // both masks.
  all_known_ = ambiguous_ == sentinels_;
}

ELookupKind QuorlChooseNaLookupTable(const LookupTableOptions* lookup_options,
                                     int32_t approx_table_entries, int32_t max_q_off,
                                     int32_t* lut_width_out) {
  if (lookup_options->template_length > 0) {
    *lut_width_out = lookup_options->word_size;
    return eLargeWordNaTable;
  }

  struct Choice {
    int32_t word_size;  // 0: any other
    int32_t most_entries;
    int32_t width;
    bool direct;  // a table of cells, the small one when the offsets allow it
  };
  constexpr int32_t any = INT32_MAX;
  constexpr Choice choices[] = {
      {4, any, 4, true},       {5, any, 5, true},    {6, any, 6, true},     {7, 249, 6, true},
      {7, any, 7, true},       {8, 8499, 7, true},   {8, any, 8, true},     {9, 1249, 7, true},
      {9, 20999, 8, true},     {9, any, 9, false},   {10, 1249, 7, true},   {10, 8499, 8, true},
      {10, 17999, 9, false},   {10, any, 10, false}, {11, 11999, 8, true},  {11, 179999, 10, false},
      {11, any, 11, false},    {12, 8499, 8, true},  {12, 17999, 9, false}, {12, 59999, 10, false},
      {12, 899999, 11, false}, {12, any, 12, false}, {0, 8499, 8, true},    {0, 299999, 11, false},
      {0, any, 12, false},
  };
  const int32_t word_size = lookup_options->word_size;
  const int32_t row = word_size >= 4 && word_size <= 12 ? word_size : 0;
  // The first fitting row wins, so a word size's rows stand in rising order of entries, and its
  // last one takes any number, so that a row is found. Word size 11 with 50000 entries passes over
  // 11999 and stops at 179999: a large-word table of width 10.
  const Choice& choice = *std::find_if(std::begin(choices), std::end(choices), [&](const auto& c) {
    return c.word_size == row && approx_table_entries <= c.most_entries;
  });
  *lut_width_out = choice.width;
  if (!choice.direct) return eLargeWordNaTable;
  // Offsets up to 32767 fit into a signed 16-bit cell. The lists' end marks are not counted here,
  // so building the small table may still give null.
  const bool small = approx_table_entries < kMostSmallOverflow && max_q_off < 32768;
  return small ? eSmallNaTable : eStandardNaTable;
}

void set_up_nucleotide_table(const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
                             const LookupTableOptions* lookup_options,
                             const QuorlQuerySetUpOptions* query_options, int32_t lut_width,
                             NucleotideTable* table) {
  table->word_length = lookup_options->word_size;
  table->table_word_length = lut_width;
  // Search words of 11 and table words of 8 give 4: an 11-base match holds 8-base words at four
  // starts in a row, and one of these is looked up.
  table->scan_step = table->word_length - table->table_word_length + 1;
  table->packed_query = PackedQuery(query);
  // Words as long as the search's own never start in a masked stretch.
  if (lookup_segments && lut_width < table->word_length && s_HasMaskAtHashEnabled(query_options)) {
    table->masked_locations = s_SeqLocListInvert(lookup_segments, query->length);
  }
}

QuorlSmallNaLookupTable* QuorlSmallNaLookupTableNew(const QuorlSequenceBlk* query,
                                                    const QuorlSeqLoc* lookup_segments,
                                                    const LookupTableOptions* lookup_options,
                                                    const QuorlQuerySetUpOptions* query_options,
                                                    int32_t lut_width) {
  auto table = std::make_unique<QuorlSmallNaLookupTable>();
  set_up_nucleotide_table(query, lookup_segments, lookup_options, query_options, lut_width,
                          table.get());
  const OffsetLists lists = index_words(query, lookup_segments, table.get());

  table->final_backbone.resize(lists.size());
  // Lists start at index 2, because a cell of -1 means no offset and 0 is an offset.
  table->overflow.assign(2, 0);
  for (size_t i = 0; i < lists.size(); ++i) {
    const std::span<const int32_t> offsets = lists[i];
    int16_t& cell = table->final_backbone[i];
    if (offsets.size() <= 1) {
      cell = static_cast<int16_t>(offsets.empty() ? -1 : offsets[0]);
      continue;
    }
    // Checked before the cast, so that the list's start fits into the cell; the extra one is the
    // end mark. The unfinished table is freed on return.
    if (table->overflow.size() + offsets.size() + 1 > kMostSmallOverflow) return nullptr;
    // If the first list is 5 and 90, its cell is -2 and overflow gets 5, 90, -1 from index 2 on;
    // the next list's cell is -5.
    cell = static_cast<int16_t>(-static_cast<int32_t>(table->overflow.size()));
    table->overflow.insert(table->overflow.end(), offsets.begin(), offsets.end());
    table->overflow.push_back(-1);
  }
  return table.release();
}

QuorlNaLookupTable* QuorlNaLookupTableNew(const QuorlSequenceBlk* query,
                                          const QuorlSeqLoc* lookup_segments,
                                          const LookupTableOptions* lookup_options,
                                          const QuorlQuerySetUpOptions* query_options,
                                          int32_t lut_width) {
  auto table = std::make_unique<QuorlNaLookupTable>();
  set_up_nucleotide_table(query, lookup_segments, lookup_options, query_options, lut_width,
                          table.get());
  const OffsetLists lists = index_words(query, lookup_segments, table.get());

  table->packed_cells.resize(lists.size());
  for (size_t i = 0; i < lists.size(); ++i) {
    const std::span<const int32_t> offsets = lists[i];
    NaLookupCell& cell = table->packed_cells[i];
    cell.num_used = static_cast<int32_t>(offsets.size());
    if (cell.num_used <= kCellOffsets) {
      std::copy(offsets.begin(), offsets.end(), cell.offsets);
    } else {
      // Only this entry is used then, as the index of the first offset. No end mark is needed,
      // since num_used gives the length.
      cell.offsets[0] = static_cast<int32_t>(table->overflow.size());
      table->overflow.insert(table->overflow.end(), offsets.begin(), offsets.end());
    }
  }
  return table.release();
}

QuorlSmallNaLookupTable* QuorlSmallNaLookupTableDestruct(QuorlSmallNaLookupTable* table) {
  // Deleted by its own type, since NucleotideTable has no virtual destructor. A null table is
  // allowed, and the null returned lets the caller clear its pointer.
  delete table;
  return nullptr;
}

QuorlNaLookupTable* QuorlNaLookupTableDestruct(QuorlNaLookupTable* table) {
  delete table;
  return nullptr;
}

NucleotideTable& nucleotide_table(const LookupTableWrap* lookup_wrap) {
  switch (lookup_wrap->kind) {
    case eSmallNaTable:
      return *lookup_table<QuorlSmallNaLookupTable>(lookup_wrap);
    case eStandardNaTable:
      return *lookup_table<QuorlNaLookupTable>(lookup_wrap);
    // Any kind but the two above is read as a QuorlQGLookupTable, so another kind of table needs
    // its own case.
    default:
      return *lookup_table<QuorlQGLookupTable>(lookup_wrap);
  }
}

}  // namespace quorl

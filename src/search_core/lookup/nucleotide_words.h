// The word tables of nucleotide searches. They index words that may be shorter than the word size
// of the search; the word finder verifies the rest.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/byte_pairs.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/packed_bases.h"

namespace quorl {

// Looks up the subject's words that start from `start` to `*end_offset`, one every scan step, and
// returns how many hits it wrote. `*end_offset` becomes the word to go on with, past the last one
// when all are done.
using NaScanRoutine = int32_t (*)(const LookupTableWrap* lookup_wrap, const PackedBases& subject,
                                  int32_t start, QuorlWordHit* offset_pairs, int32_t max_hits,
                                  int32_t* end_offset);
// The query at two bits a base. Ambiguity codes and sentinels stand there as the base of their low
// bits; the masks have both bits set where they are.
class PackedQuery {
 public:
  PackedQuery() = default;
  explicit PackedQuery(const QuorlSequenceBlk* query);

  PackedBases bases() const { return {bases_.data(), length_}; }
  PackedBases ambiguous() const { return {ambiguous_.data(), length_}; }  // sentinels included
  PackedBases sentinels() const { return {sentinels_.data(), length_}; }
  // Whether there are no ambiguity codes but sentinels.
  bool all_known() const { return all_known_; }

  // For what is read soon around a base. As a call it would be left out: it gives nothing.
  [[gnu::always_inline]] void prefetch(int32_t i) const {
    __builtin_prefetch(&bases_[i / kBasesPerByte]);
    if (!all_known_) __builtin_prefetch(&ambiguous_[i / kBasesPerByte]);
  }
  // The same for an extension, which also looks at the ambiguous ones.
  [[gnu::always_inline]] void prefetch_around(int32_t i) const {
    for (const int32_t side : {std::max(i - PackedBases::kAtOnce, 0), i + PackedBases::kAtOnce}) {
      __builtin_prefetch(bases_.data() + side / kBasesPerByte);
      __builtin_prefetch(ambiguous_.data() + side / kBasesPerByte);
    }
  }

 private:
  UnclearedVector<uint8_t> bases_;
  UnclearedVector<uint8_t> ambiguous_;
  UnclearedVector<uint8_t> sentinels_;
  int32_t length_ = 0;
  bool all_known_ = true;
};

// What the three kinds of tables share.
struct NucleotideTable {
  int32_t word_length;        // of the search
  int32_t table_word_length;  // of the words indexed
  int32_t scan_step;          // of the subject words looked up: every match holds one of them
  int32_t longest_chain;      // most offsets of one word
  // A set bit tells that a word may occur: bit (word & 31) of entry word >> presence_shift.
  std::vector<uint32_t> presence_bits;
  int32_t presence_shift;
  std::optional<BytePairs> byte_pairs;      // the same for words that are looked up at every byte
  std::vector<SSeqRange> masked_locations;  // of the query, with masking for the lookup alone
  PackedQuery packed_query;
  NaScanRoutine scan_routine;
};

// For queries whose offsets fit into 15 bits.
struct QuorlSmallNaLookupTable : NucleotideTable {
  std::vector<int16_t> final_backbone;  // -1 none, 0.. the offset, -k a list in overflow from k on
  std::vector<int16_t> overflow;        // lists that end with -1; entries 0 and 1 are not used
};

struct NaLookupCell {
  int32_t num_used;
  int32_t offsets[3];  // with more than three the first one is their index in overflow
};

struct QuorlNaLookupTable : NucleotideTable {
  std::vector<NaLookupCell> packed_cells;
  std::vector<int32_t> overflow;
};

// The kind and word width that suit the word size and the amount of query.
ELookupKind QuorlChooseNaLookupTable(const LookupTableOptions* lookup_options,
                                     int32_t approx_table_entries, int32_t max_q_off,
                                     int32_t* lut_width_out);

// Null when the offsets need more than 15 bits.
QuorlSmallNaLookupTable* QuorlSmallNaLookupTableNew(const QuorlSequenceBlk* query,
                                                    const QuorlSeqLoc* lookup_segments,
                                                    const LookupTableOptions* lookup_options,
                                                    const QuorlQuerySetUpOptions* query_options,
                                                    int32_t lut_width);
QuorlNaLookupTable* QuorlNaLookupTableNew(const QuorlSequenceBlk* query,
                                          const QuorlSeqLoc* lookup_segments,
                                          const LookupTableOptions* lookup_options,
                                          const QuorlQuerySetUpOptions* query_options,
                                          int32_t lut_width);
QuorlSmallNaLookupTable* QuorlSmallNaLookupTableDestruct(QuorlSmallNaLookupTable* table);  // null
QuorlNaLookupTable* QuorlNaLookupTableDestruct(QuorlNaLookupTable* table);                 // null

// Fills what all kinds share, but for the presence bits and the routines.
void set_up_nucleotide_table(const QuorlSequenceBlk* query, const QuorlSeqLoc* lookup_segments,
                             const LookupTableOptions* lookup_options,
                             const QuorlQuerySetUpOptions* query_options, int32_t lut_width,
                             NucleotideTable* table);

// The shared part of a wrapper's table.
NucleotideTable& nucleotide_table(const LookupTableWrap* lookup_wrap);

}  // namespace quorl

// The sequences that a search works on, and how the concatenated queries are divided.
//
// All queries of a search stand in one buffer, a context for each strand or reading frame that is
// searched: sentinel, context 0, sentinel, context 1, ..., sentinel. Positions are 0-based.
#pragma once

#include <cstdint>
#include <iterator>
#include <span>

#include "search_core/engine/program_kind.h"

namespace quorl {

class PartReader;      // runtime/files/part_reader.h
struct QuorlMaskLoc;   // engine/locations.h
struct SPHIQueryInfo;  // engine/query_pattern.h

inline constexpr uint8_t kProtSentinel = 0;
inline constexpr uint8_t kNuclSentinel = 15;

struct SSeqRange {
  int32_t left, right;  // both inclusive
};
using SeqRange = SSeqRange;

// Some letters of a long sequence that were fetched alone.
struct PresentPart {
  SSeqRange range;
  const uint8_t* origin;  // where the first letter of the sequence would be
};

// One sequence: the concatenated queries, or the subject in hand. Freed members are those whose
// flag is set; all else is borrowed.
struct QuorlSequenceBlk {
  uint8_t* sequence;      // first residue; null when there are only parts
  uint8_t* buffer_start;  // the leading sentinel before it; null for a bare sequence
  int32_t length;         // residues; of the current chunk while a subject is searched in chunks
  int16_t frame;          // of the subject: 1 nucleotide, 0 protein, 1..3 and -1..-3 translated
  int16_t strand_choice;  // of a translated subject: 1 plus strand only, 2 minus only, else both
  int32_t ordinal_id;     // in the sequence source, or the query index of a one-query block
  bool owns_sequence;
  bool owns_buffer;
  uint8_t* mixed_frame_sequence;  // the frames of a strand interleaved, for out-of-frame alignment
  bool owns_mixed_frame;
  uint8_t* packed_windows;           // byte i holds bases i..i+3 of a nucleotide query; from i = -3
  uint8_t* packed_windows_buffer;    // start of that buffer; owned
  const uint8_t* unmasked_sequence;  // of a query whose identities count; null: as `sequence`
  QuorlMaskLoc* lowercase_mask;
  bool owns_lowercase_mask;
  int32_t chunk_index;          // of the subject chunk being searched
  const uint8_t* genetic_code;  // 64 residues, for a translated subject
  SSeqRange* ranges;            // sorted stretches of the subject that the word scan leaves out
  uint32_t range_count;
  bool owns_ranges;
  PresentPart* parts;  // from left to right; null for a whole sequence; owned
  uint32_t part_count;
  const PartReader* file;  // that has the letters as they are here, or null
  int64_t file_offset;     // of the first one

  // The letters by position, as far as they are there around this one.
  const uint8_t* letters_around(int32_t position) const;
};

struct QuorlContextInfo {
  int32_t query_offset;       // of the first residue in the concatenated queries
  int32_t query_length;       // 0 for a strand or frame that is not searched
  int64_t search_space;       // effective
  int32_t length_adjustment;  // expected length of a chance alignment
  int32_t query_index;
  int8_t frame;  // 0 protein, 1 and -1 strands, 1..3 and -1..-3 translated, 127 unknown
  bool valid;    // false when the context has no statistics: every stage skips it
};

struct QuorlQueryInfo {
  int32_t first_context;  // to search; those before it belong to a strand that is left out
  int32_t last_context;   // inclusive
  int32_t query_count;
  QuorlContextInfo* contexts;   // last_context + 1, owned
  uint32_t max_length;          // of the longest context
  SPHIQueryInfo* pattern_info;  // owned; null unless a pattern is searched
};

// Sequence blocks. Status 0, or -1 for a missing block or argument.
int16_t QuorlSeqBlkNew(QuorlSequenceBlk** out);
// A block for the buffer, made when *out is null. With a leading sentinel the block takes the
// buffer over; a bare sequence is borrowed.
int16_t QuorlSetUp_SeqBlkNew(uint8_t* buffer, int32_t length, QuorlSequenceBlk** out,
                             bool buffer_has_sentinel);
int16_t QuorlSeqBlkSetSequence(QuorlSequenceBlk* block, uint8_t* buffer, int32_t length);
int16_t QuorlSeqBlkSetCompressedSequence(QuorlSequenceBlk* block, uint8_t* packed);
int16_t QuorlSeqBlkSetSeqRanges(QuorlSequenceBlk* block, SSeqRange* ranges, uint32_t count,
                                bool copy);
QuorlSequenceBlk* QuorlSequenceBlkClean(QuorlSequenceBlk* block);  // frees what the block owns
QuorlSequenceBlk* QuorlSequenceBlkFree(QuorlSequenceBlk* block);   // null
// All fields copied, into a new block when *out is null; the copy owns nothing.
int16_t QuorlSequenceBlkCopy(QuorlSequenceBlk** out, const QuorlSequenceBlk* source);

constexpr SSeqRange SSeqRangeNew(int32_t left, int32_t right) { return {left, right}; }
// The last range that starts at or before the position, or the next one when that has ended; -1
// without ranges.
int32_t SSeqRangeArrayLessThanOrEqual(const SSeqRange* ranges, int32_t count, int32_t position);

// Query information.
QuorlQueryInfo* QuorlQueryInfoNew(QuorlProgramNumber program, int32_t query_count);
QuorlQueryInfo* QuorlQueryInfoFree(QuorlQueryInfo* info);
QuorlQueryInfo* QuorlQueryInfoDup(const QuorlQueryInfo* info);

uint32_t QUORL_GetNumberOfContexts(QuorlProgramNumber program);  // for each query: 6, 2, 1 or 0
int32_t Quorl_GetQueryIndexFromContext(int32_t context, QuorlProgramNumber program);

// Of a translated query: its length in nucleotides.
int32_t QuorlQueryInfoGetQueryLength(const QuorlQueryInfo* info, QuorlProgramNumber program,
                                     int32_t query_index);
int64_t QuorlQueryInfoGetEffSearchSpace(const QuorlQueryInfo* info, QuorlProgramNumber program,
                                        int32_t query_index);
void QuorlQueryInfoSetEffSearchSpace(QuorlQueryInfo* info, QuorlProgramNumber program,
                                     int32_t query_index, int64_t search_space);

// The context that holds an offset of the concatenated queries.
inline int32_t BSearchContextInfo(int32_t offset, const QuorlQueryInfo* info) {
  int32_t low = 0;
  int32_t high = info->last_context + 1;
  while (low < high - 1) {
    const int32_t middle = (low + high) / 2;
    if (info->contexts[middle].query_offset > offset) {
      high = middle;
    } else {
      low = middle;
    }
  }
  return low;
}

// The first and the last context of the query that has this one.
inline SSeqRange contexts_of_query(std::span<const QuorlContextInfo> contexts, int32_t context) {
  const auto is_same = [&](int32_t other) {
    return contexts[other].query_index == contexts[context].query_index;
  };
  SSeqRange own = {context, context};
  while (own.left > 0 && is_same(own.left - 1)) --own.left;
  while (own.right + 1 < std::ssize(contexts) && is_same(own.right + 1)) ++own.right;
  return own;
}

int32_t QueryInfo_GetSeqBufLen(const QuorlQueryInfo* info);  // with all sentinels
// The context offsets and the end of the last context; the caller frees the array.
int32_t* ContextOffsetsToOffsetArray(const QuorlQueryInfo* info);
void OffsetArrayToContextOffsets(QuorlQueryInfo* info, const int32_t* offsets,
                                 QuorlProgramNumber program);
// One query of several as a search of its own. The records are reused when they exist; the block
// borrows the query's residues.
int16_t Quorl_GetOneQueryStructs(QuorlQueryInfo** one_info, QuorlSequenceBlk** one_query,
                                 const QuorlQueryInfo* info, const QuorlSequenceBlk* query,
                                 int32_t query_index);

}  // namespace quorl

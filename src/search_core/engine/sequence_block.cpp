/*
 * Builds, fills, copies and frees sequence blocks and query records, and converts between a
 * context number, its query and its offset in the concatenated buffer. The setters store a pointer
 * together with a flag that says who owns it, and QuorlSequenceBlkClean goes by these flags when
 * it frees. The contexts of one query stand side by side, equally many for each query of a
 * program, so `query_index * per_query` finds the first. A context that is not searched keeps its
 * slot with length 0, and the length and offset functions treat it as a case of its own.
 */
#include "search_core/engine/sequence_block.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "search_core/engine/locations.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/translation.h"

namespace quorl {

int16_t QuorlSeqBlkNew(QuorlSequenceBlk** out) {
  if (!out) return -1;
  *out = core_new<QuorlSequenceBlk>();
  return 0;
}

int16_t QuorlSetUp_SeqBlkNew(uint8_t* buffer, int32_t length, QuorlSequenceBlk** out,
                             bool buffer_has_sentinel) {
  if (!out) return -1;
  // A block that exists already is reused: only the sequence, the buffer and the length are set,
  // other fields keep their values.
  if (!*out) *out = core_new<QuorlSequenceBlk>();
  QuorlSequenceBlk* block = *out;
  if (buffer_has_sentinel) {
    block->buffer_start = buffer;
    // The first byte is the sentinel. The allocation is later freed through `buffer_start`, as
    // `sequence` points one byte into it.
    block->sequence = buffer + 1;
    block->owns_buffer = true;
  } else {
    block->buffer_start = nullptr;
    block->sequence = buffer;
  }
  block->length = length;
  return 0;
}

// The earlier buffer is overwritten, not freed, so a block that still owns one has to go through
// QuorlSequenceBlkClean first.
int16_t QuorlSeqBlkSetSequence(QuorlSequenceBlk* block, uint8_t* buffer, int32_t length) {
  if (!block) return -1;
  block->buffer_start = buffer;
  block->sequence = buffer + 1;
  block->owns_buffer = true;
  block->length = length;
  // The interleaved frames belong to the previous letters and would not match the new ones.
  block->mixed_frame_sequence = nullptr;
  return 0;
}

int16_t QuorlSeqBlkSetCompressedSequence(QuorlSequenceBlk* block, uint8_t* packed) {
  if (!block) return -1;
  block->sequence = packed;
  // Packed letters have no leading sentinel, so `sequence` is itself the start of the allocation
  // and is freed directly. The length stays as it was.
  block->owns_sequence = true;
  block->mixed_frame_sequence = nullptr;
  return 0;
}

int16_t QuorlSeqBlkSetSeqRanges(QuorlSequenceBlk* block, SSeqRange* ranges, uint32_t count,
                                bool copy) {
  if (!block || !ranges) return -1;
  // Copied before the old array is freed, so with `copy` the ranges may even be the block's own.
  // Without it the caller's array must outlive its use here.
  SSeqRange* in_use = copy ? core_copy(ranges, count) : ranges;
  if (block->owns_ranges) __sfree(&block->ranges);
  block->ranges = in_use;
  block->range_count = count;
  block->owns_ranges = copy;
  return 0;
}

// The result is indexed by position in the whole sequence, not within the part. With parts that
// start at 100 and 500, position 300 gets the origin of the first, 500 that of the second, and 50,
// before both, again the first. A position in the gap after a part gets that part's origin, though
// its letter is not there.
const uint8_t* QuorlSequenceBlk::letters_around(int32_t position) const {
  if (!parts) return sequence;
  const std::span all(parts, part_count);
  const auto behind = std::ranges::upper_bound(
      all, position, {}, [](const PresentPart& part) { return part.range.left; });
  return behind == all.begin() ? all.front().origin : std::prev(behind)->origin;
}

// Resetting each flag lets the block be filled again or cleaned twice. The lowercase mask and the
// packed windows stay until QuorlSequenceBlkFree.
QuorlSequenceBlk* QuorlSequenceBlkClean(QuorlSequenceBlk* block) {
  if (!block) return nullptr;
  // Parts have no flag: the block that holds them owns them.
  __sfree(&block->parts);
  block->file = nullptr;
  if (block->owns_sequence) {
    __sfree(&block->sequence);
    block->owns_sequence = false;
  }
  if (block->owns_buffer) {
    __sfree(&block->buffer_start);
    block->owns_buffer = false;
  }
  if (block->owns_mixed_frame) {
    __sfree(&block->mixed_frame_sequence);
    block->owns_mixed_frame = false;
  }
  if (block->owns_ranges) {
    __sfree(&block->ranges);
    block->range_count = 0;
    block->owns_ranges = false;
  }
  return block;
}

QuorlSequenceBlk* QuorlSequenceBlkFree(QuorlSequenceBlk* block) {
  if (!block) return nullptr;
  QuorlSequenceBlkClean(block);
  if (block->owns_lowercase_mask) QuorlMaskLocFree(block->lowercase_mask);
  __sfree(&block->packed_windows_buffer);
  __sfree(&block);
  return nullptr;
}

int16_t QuorlSequenceBlkCopy(QuorlSequenceBlk** out, const QuorlSequenceBlk* source) {
  if (!out || !source) return -1;
  if (!*out) *out = core_new<QuorlSequenceBlk>();
  QuorlSequenceBlk* copy = *out;
  *copy = *source;
  // The copy shares these pointers with the source. With the flags left set both blocks would free
  // the same memory; as it is, the source must outlive the copy.
  copy->owns_sequence = false;
  copy->owns_buffer = false;
  copy->owns_mixed_frame = false;
  copy->owns_lowercase_mask = false;
  copy->owns_ranges = false;
  // The exception to sharing: cleaning frees the parts without asking a flag, so each block needs
  // its own array.
  copy->parts = core_copy(source->parts, source->part_count);
  copy->packed_windows_buffer = nullptr;  // the source frees it; packed_windows stays readable
  return 0;
}

// With ranges 0-9, 20-29 and 40-49, position 25 gives index 1; 35 lies past the end of range 1 and
// gives 2; 60 stays at 2, as no range follows. A position before the first range gives 0.
int32_t SSeqRangeArrayLessThanOrEqual(const SSeqRange* ranges, int32_t count, int32_t position) {
  if (!ranges || count < 1) return -1;
  const SSeqRange* after =
      std::upper_bound(ranges, ranges + count, position,
                       [](int32_t value, const SSeqRange& range) { return value < range.left; });
  int32_t index = std::max<int32_t>(static_cast<int32_t>(after - ranges) - 1, 0);
  if (ranges[index].right < position && index < count - 1) ++index;
  return index;
}

// Two nucleotide queries, for example, get four contexts with query indexes 0, 0, 1, 1, and
// `last_context` is 3. Offsets and lengths are left for the caller to fill.
QuorlQueryInfo* QuorlQueryInfoNew(QuorlProgramNumber program, int32_t query_count) {
  if (query_count < 1) return nullptr;
  auto* info = core_new<QuorlQueryInfo>();
  const int32_t context_count =
      query_count * static_cast<int32_t>(QUORL_GetNumberOfContexts(program));
  info->query_count = query_count;
  info->last_context = context_count - 1;
  info->contexts = core_array<QuorlContextInfo>(context_count);
  for (int32_t i = 0; i < context_count; ++i) {
    info->contexts[i].query_index = Quorl_GetQueryIndexFromContext(i, program);
    info->contexts[i].frame = QUORL_ContextToFrame(program, i);
    info->contexts[i].valid = true;
  }
  return info;
}

QuorlQueryInfo* QuorlQueryInfoFree(QuorlQueryInfo* info) {
  if (!info) return nullptr;
  __sfree(&info->contexts);
  SPHIQueryInfoFree(info->pattern_info);
  __sfree(&info);
  return nullptr;
}

QuorlQueryInfo* QuorlQueryInfoDup(const QuorlQueryInfo* info) {
  if (!info) return nullptr;
  // The flat copy still points to the source's contexts and pattern; both are duplicated next,
  // because QuorlQueryInfoFree frees them for each record.
  QuorlQueryInfo* copy = core_copy(info, 1);
  copy->contexts = core_copy(info->contexts, info->last_context + 1);
  copy->pattern_info = SPHIQueryInfoCopy(info->pattern_info);
  return copy;
}

uint32_t QUORL_GetNumberOfContexts(QuorlProgramNumber program) {
  if (Quorl_QueryIsTranslated(program)) return kFrameCount;
  if (Quorl_QueryIsNucleotide(program)) return 2;
  return Quorl_ProgramIsValid(program) ? 1 : 0;
}

int32_t Quorl_GetQueryIndexFromContext(int32_t context, QuorlProgramNumber program) {
  if (Quorl_QueryIsTranslated(program)) return context / kFrameCount;
  if (Quorl_QueryIsNucleotide(program)) return context / 2;
  return context;
}

int32_t QuorlQueryInfoGetQueryLength(const QuorlQueryInfo* info, QuorlProgramNumber program,
                                     int32_t query_index) {
  const int32_t per_query = static_cast<int32_t>(QUORL_GetNumberOfContexts(program));
  const QuorlContextInfo* contexts = info->contexts + query_index * per_query;
  if (Quorl_QueryIsTranslated(program)) {
    // When the plus strand is not searched its frames have length 0, and the three minus frames
    // serve instead.
    const QuorlContextInfo* strand = contexts[0].query_length != 0 ? contexts : contexts + 3;
    // The frames of n nucleotides have n/3, (n-1)/3 and (n-2)/3 residues, rounded down, which add
    // up to n-2. For n = 10 that is 3 + 3 + 2 = 8, plus 2.
    return 2 + strand[0].query_length + strand[1].query_length + strand[2].query_length;
  }
  // With only the minus strand searched, the length stands in the second context.
  if (program == kQuorln && contexts[0].query_length == 0) return contexts[1].query_length;
  return contexts[0].query_length;
}

int64_t QuorlQueryInfoGetEffSearchSpace(const QuorlQueryInfo* info, QuorlProgramNumber program,
                                        int32_t query_index) {
  const int32_t per_query = static_cast<int32_t>(QUORL_GetNumberOfContexts(program));
  const QuorlContextInfo* contexts = info->contexts + query_index * per_query;
  for (int32_t i = 0; i < per_query; ++i) {
    // Zero counts as not set, so the first context with a value answers for the query.
    if (contexts[i].search_space != 0) return contexts[i].search_space;
  }
  return 0;
}

void QuorlQueryInfoSetEffSearchSpace(QuorlQueryInfo* info, QuorlProgramNumber program,
                                     int32_t query_index, int64_t search_space) {
  const int32_t per_query = static_cast<int32_t>(QUORL_GetNumberOfContexts(program));
  QuorlContextInfo* contexts = info->contexts + query_index * per_query;
  for (int32_t i = 0; i < per_query; ++i) contexts[i].search_space = search_space;
}

int32_t QueryInfo_GetSeqBufLen(const QuorlQueryInfo* info) {
  const QuorlContextInfo& last = info->contexts[info->last_context];
  // Offsets count from the first residue, so a last context at 101 with 100 residues needs 101 +
  // 100 + 2 bytes, for the leading and the closing sentinel. An empty last context has no closing
  // sentinel of its own.
  return last.query_offset + last.query_length + (last.query_length != 0 ? 2 : 1);
}

int32_t* ContextOffsetsToOffsetArray(const QuorlQueryInfo* info) {
  const int32_t count = info->last_context + 1;
  int32_t* offsets = core_array<int32_t>(count + 1);
  for (int32_t i = 0; i < count; ++i) offsets[i] = info->contexts[i].query_offset;
  const QuorlContextInfo& last = info->contexts[info->last_context];
  // The extra entry is where a next context would begin. Two contexts of 100 residues give 0, 101,
  // 202; an empty last one repeats its own offset.
  offsets[count] = last.query_offset + (last.query_length != 0 ? last.query_length + 1 : 0);
  return offsets;
}

// Inverse of ContextOffsetsToOffsetArray. `last_context` must be set beforehand, and `offsets`
// needs one entry more than there are contexts.
void OffsetArrayToContextOffsets(QuorlQueryInfo* info, const int32_t* offsets,
                                 QuorlProgramNumber program) {
  const int32_t count = info->last_context + 1;
  if (!info->contexts) info->contexts = core_array<QuorlContextInfo>(count);
  for (int32_t i = 0; i < count; ++i) {
    QuorlContextInfo& context = info->contexts[i];
    context.query_offset = offsets[i];
    // One position between neighbours is the sentinel: 0 and 101 give 100 residues. Equal offsets
    // mark an empty context and would give -1 without the limit.
    context.query_length = std::max(offsets[i + 1] - offsets[i] - 1, 0);
    context.frame = QUORL_ContextToFrame(program, i);
    context.query_index = Quorl_GetQueryIndexFromContext(i, program);
  }
}

int16_t Quorl_GetOneQueryStructs(QuorlQueryInfo** one_info, QuorlSequenceBlk** one_query,
                                 const QuorlQueryInfo* info, const QuorlSequenceBlk* query,
                                 int32_t query_index) {
  if (!one_info || !one_query || !info || !query || query_index >= info->query_count) return -1;
  // Found without the program: two queries with two contexts each have `last_context` 3, and 3 / 2
  // + 1 = 2.
  const int32_t per_query = info->last_context / info->query_count + 1;
  // A record passed in for reuse must already have room for `per_query` contexts.
  if (!*one_info) {
    *one_info = core_new<QuorlQueryInfo>();
    (*one_info)->contexts = core_array<QuorlContextInfo>(per_query);
  }
  if (!*one_query) *one_query = core_new<QuorlSequenceBlk>();

  QuorlQueryInfo* one = *one_info;
  one->query_count = 1;
  one->last_context = per_query - 1;
  std::copy_n(info->contexts + query_index * per_query, per_query, one->contexts);
  const int32_t begin = one->contexts[0].query_offset;
  // Offsets become relative to this query's first context, to match the block's `sequence`, which
  // is moved on by `begin`.
  for (int32_t i = 0; i < per_query; ++i) one->contexts[i].query_offset -= begin;

  // The length runs to the last residue and includes the sentinels between contexts: two strands
  // of 100 give 101 + 100 = 201.
  const QuorlContextInfo& last = one->contexts[per_query - 1];
  **one_query = {};
  (*one_query)->sequence = query->sequence + begin;
  (*one_query)->length = last.query_offset + last.query_length;
  (*one_query)->ordinal_id = query_index;
  return 0;
}

}  // namespace quorl

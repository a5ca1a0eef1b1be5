// Questions to an indexed alignment, or to the merged one of a parent: rows, ranges, blocks and
// what lies between them. Lite parents have no answers but those named here.
#pragma once

#include <cstdint>
#include <optional>

#include "align/index/index_records.h"
#include "align/span.h"

namespace quorl {

int32_t AlnMgr2GetNumRows(const SeqAlign* align);    // -1 without an index, 0 for lite parents
int32_t AlnMgr2GetNumSegs(const SeqAlign* align);    // -1 when unknown, as the next one
int32_t AlnMgr2GetAlnLength(const SeqAlign* align);  // in columns
// With the longest unaligned stretch between any two segments.
int32_t length_with_unaligned(const SeqAlign* align);

Owned<SeqId, SeqIdFree> AlnMgr2GetNthSeqIdPtr(const SeqAlign* align, int32_t row);
int32_t AlnMgr2GetFirstNForSip(const SeqAlign* align, const SeqId* id);  // kNone for none
int32_t AlnMgr2GetFirstNForSipList(const SeqAlign* align, const SeqId* ids);
uint8_t AlnMgr2GetNthStrand(const SeqAlign* align, int32_t row);  // 0 when unknown
// On the row's sequence; of a lite parent, what all its children cover.
Span AlnMgr2GetNthSeqRangeInSA(const SeqAlign* align, int32_t row);
Span AlnMgr2GetNthSeqRangeInSASet(const SeqAlign* align, int32_t row);
Span AlnMgr2GetNthRowSpanInSA(const SeqAlign* align, int32_t row);  // columns

// Segments and blocks by columns. Segments count from 1 here, blocks from 0.
Span AlnMgr2GetNthSegmentRange(const SeqAlign* align, int32_t segment);
struct SegmentsInRange {
  int32_t first = -1, count = -1;  // the first one counts from 0
};
SegmentsInRange AlnMgr2GetNumSegsInRange(const SeqAlign* align, int32_t from, int32_t to);
int32_t AlnMgr2GetNumAlnBlocks(const SeqAlign* align);  // -1 when unknown
bool AlnMgr2IsSAPDiscAli(const SeqAlign* align);        // more than one block?
Span AlnMgr2GetNthBlockRange(const SeqAlign* align, int32_t block);
// The length of a block and, below 0 or 0, of what lies behind it. The state is 0 at first.
bool AlnMgr2GetNextLengthBit(const SeqAlign* align, int32_t* length, int32_t* state);

// Residues of a row that are not aligned: behind a segment (from 0), behind block `number` (from
// 1), and at its ends. The longest one behind a segment.
Span AlnMgr2GetUnalignedInfo(const SeqAlign* align, int32_t segment, int32_t row);
Span AlnMgr2GetNthUnalignedForNthRow(const SeqAlign* align, int32_t number, int32_t row);
int32_t AlnMgr2GetMaxUnalignedLength(const SeqAlign* align, int32_t segment);
// As the alignment runs. Nothing when the sequence can't be had.
enum class RowEnd : uint8_t { kBegin = 0, kEnd = 1 };
std::optional<Span> AlnMgr2GetNthRowTail(const SeqAlign* align, int32_t row, RowEnd end);
int32_t AlnMgr2GetMaxTailLength(const SeqAlign* align, RowEnd end);  // an empty tail counts 1

SeqAlign* AlnMgr2GetParent(SeqAlign* align);  // itself for a parent

}  // namespace quorl

// Questions to an indexed alignment: its rows and their sequences, blocks and what lies between
// them, and which position stands in which column. Alignments without an index get one first.
#pragma once

#include <cstdint>

#include "align/display_index/arrange.h"
#include "align/display_index/records.h"

namespace quorl {

// In columns; 0 when unknown. With the unaligned stretches that all rows have in a partial parent;
// other parents are then as long as their columns when they are merged, else 0.
int32_t AlnMgrGetAlnLength(SeqAlign* align, bool with_unaligned);
int32_t AlnMgrGetNumRows(SeqAlign* align);                    // kNone when unknown
int32_t AlnMgrGetNumSeqs(SeqAlign* align);                    // different sequences
SeqId* AlnMgrGetUniqueSeqs(SeqAlign* align, int32_t* count);  // a new list of them
// The same for alignments as they stand: the members of a set, or all of a list.
SeqId* AlnMgrPropagateUpSeqIdPtrs(const SeqAlign* aligns, int32_t* count);
OwnedSeqId AlnMgrGetNthSeqIdPtr(SeqAlign* align, int32_t row);

// A row, or kNone. The second form finds the next one behind *row, which is 0 at first.
int32_t AlnMgrGetNForSip(SeqAlign* align, const SeqId* id);
bool AlnMgrGetAllNForSip(SeqAlign* align, const SeqId* id, int32_t* row);
// The place of a child among those that the parent lists, from 1; kNone for others.
int32_t AlnMgrGetNForSap(const AMAlignIndex& parent, const SeqAlign* child);
// Among those that have the sequence, the place of child `number` in `saps`; both from 0.
int32_t AlnMgrGetSapForSip(const AMAlignIndex& parent, const SeqId* id, int32_t number);

uint8_t AlnMgrGetNthStrand(SeqAlign* align, int32_t row);  // 0 when unknown
uint8_t AlnMgrGetStrand(SeqAlign* align, const SeqId* id);
Span AlnMgrGetNthSeqRangeInSA(SeqAlign* align, int32_t row);

int32_t AlnMgrGetNumSegments(SeqAlign* align);   // kNone when unknown
int32_t AlnMgrGetNumAlnBlocks(SeqAlign* align);  // kNone when unknown
// Columns; an empty span when there is no such segment or block. Both count from 1.
Span AlnMgrGetNthSegmentRange(SeqAlign* align, int32_t segment);
Span AlnMgrGetNthBlockRange(SeqAlign* align, int32_t block);

// What a sequence has beside its aligned part, as the alignment runs. Nothing when its sequence
// can't be had. The longest one of all rows is at least 1 long, but kNone when one can't be had.
enum class Tail : uint8_t { kAfter = 0, kBefore = 1 };
bool AlnMgrGetNthRowTail(SeqAlign* align, int32_t row, Tail which, Span* tail);
int32_t AlnMgrGetMaxTailLength(SeqAlign* align, Tail which);
// What a row has between block `number` (from 1) and the next one. False when there is no such
// place; a parent without columns has whole sequences.
bool AlnMgrGetNthUnalignedForNthRow(SeqAlign* align, int32_t number, int32_t row, Span* stretch);
// The most residues that a row has between two alignments, whichever comes first; 0 when they don't
// have the same sequences in their rows.
int32_t AlnMgrGetMaxUnalignedLength(SeqAlign* a, SeqAlign* b);

// One stretch of a row's sequence after the other: aligned, and with the flag also unaligned ones.
// The state is 0 before the first call.
struct SequenceStretch {
  Span range;
  bool is_aligned;
};
bool AlnMgrGetNextNthSeqRange(SeqAlign* align, int32_t row, bool with_unaligned, int32_t* state,
                              SequenceStretch* stretch);

// The position in a column; kNone for gaps and columns outside.
int32_t AlnMgrMapRowCoords(SeqAlign* align, int32_t column, int32_t row);
// The same by sequence; null for the master.
int32_t AlnMgrMapToBsqCoords(SeqAlign* align, int32_t column, const SeqId* id);
// The column of a position, kNotAligned when it has none. Where blocks overlap on the sequence, the
// first one from `first_column` on.
inline constexpr int32_t kNotAligned = -2;
int32_t AlnMgrMapBioseqToSeqAlign(SeqAlign* align, int32_t position, int32_t row,
                                  int32_t first_column = 0);
// The position of another row in the same column, or kNone or kNotAligned. With `next_position` it
// receives the next one that the row has when the column is a gap.
int32_t AlnMgrMapBioseqToBioseq(SeqAlign* align, int32_t position, int32_t row, int32_t other,
                                int32_t* next_position);

bool AlnMgrIsSAPDiscAli(const SeqAlign* align);  // are there blocks with something in between?
bool AlnMgrIsSAPNULL(const SeqAlign* align);     // a parent without aligned columns?

}  // namespace quorl

// Orders of identifiers, by which rows are sorted, and how ranges lie to each other.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "runtime/types.h"

namespace quorl {

// These give a negative number, 0 or a positive one. The first is no strict order: identifiers of
// some kinds compare by text with some others, but only in one direction. Sort with heap_sort.
int SAM_OrderSeqID(const SeqId* a, const SeqId* b);
// Whole lists, element by element: a list comes behind those that continue it.
int SAM_OrderSeqIDChain(const SeqId* a, const SeqId* b);
int SAM_LexicalComp(const SeqId* a, const SeqId* b);  // by index keys; shorter lists first
// By accession and version, whatever the case; null comes last.
int AlnMgr2OrderSeqIds(const SeqId* a, const SeqId* b);

// Is every identifier of a list in the other one, which is as long?
bool SAM_SeqIdCompareAll(const SeqId* a, const SeqId* b);

// The same for the identifiers that alignments have: nodes with an ObjectId or a number.
enum : uint8_t { ALIGN_ID_OBJECT = 1, ALIGN_ID_NUMBER = 2, ALIGN_ID_OTHER_NUMBER = 3 };
bool SAM_AlignIdCompare(const ValNode* a, const ValNode* b);
uint8_t SAM_AlignIdComp(const ValNode* a, const ValNode* b);  // SEQID_COMP_...
// Stops with false at the first one of the same kind that is another one.
bool SAM_AlignIdIn(const ValNode* id, const ValNode* ids);
ValNode* SAM_AlignIdDup(const ValNode* id);  // one of a list
ValNode* SAM_AlignIdDupList(const ValNode* ids);

enum RangeOverlap : uint8_t {
  RANGE_BEFORE = 3,
  RANGE_AFTER = 5,
  RANGE_INSIDE = 8,
  RANGE_OVER_START = 16,  // begins before the other one, and reaches it
  RANGE_OVER_END = 32,    // begins inside the other one, and ends behind it
};
constexpr RangeOverlap SAM_RangeOverlap(int32_t from1, int32_t to1, int32_t from2, int32_t to2) {
  if (to1 < from2) return RANGE_BEFORE;
  if (from1 > to2) return RANGE_AFTER;
  if (from1 < from2) return RANGE_OVER_START;
  return to1 > to2 ? RANGE_OVER_END : RANGE_INSIDE;
}
constexpr RangeOverlap SAM_InRange(int32_t position, int32_t from, int32_t to) {
  return SAM_RangeOverlap(position, position, from, to);
}

}  // namespace quorl

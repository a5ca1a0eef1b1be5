// Lists of ranges on the contexts of the queries: which stretches are masked, or looked up.
#pragma once

#include <cstdint>

#include "search_core/engine/sequence_block.h"

namespace quorl {

struct QuorlSeqLoc {
  QuorlSeqLoc* next;
  SeqRange range;  // 0-based, both ends included
};

// Ranges count from the start of their context. A nucleotide query's minus strand has its ranges
// in plus-strand coordinates.
struct QuorlMaskLoc {
  int32_t num_contexts;
  QuorlSeqLoc** context_locs;  // owned lists, null for none
};

// A new range, appended when a head is given.
QuorlSeqLoc* QuorlSeqLocNew(QuorlSeqLoc** head, int32_t from, int32_t to);
QuorlSeqLoc* QuorlSeqLocAppend(QuorlSeqLoc** head, QuorlSeqLoc* node);
QuorlSeqLoc* QuorlSeqLocNodeFree(QuorlSeqLoc* node);
QuorlSeqLoc* QuorlSeqLocFree(QuorlSeqLoc* head);
QuorlSeqLoc* QuorlSeqLocListDup(const QuorlSeqLoc* head);
void QuorlSeqLocListReverse(QuorlSeqLoc** head);             // the order of the list
void QuorlSeqLocReverse(QuorlSeqLoc* head, int32_t length);  // the ranges, to the other strand
constexpr SeqRange on_other_strand(SeqRange range, int32_t length) {
  return {length - range.right - 1, length - range.left - 1};
}
// Sorts the list and merges each range that starts below the end of the last one + link_value.
void QuorlSeqLocCombine(QuorlSeqLoc** head, int32_t link_value);
// Cuts the ranges to from..to and counts them from there; 0..0 changes nothing.
void QuorlSeqLoc_RestrictToInterval(QuorlSeqLoc** mask, int32_t from, int32_t to);

QuorlMaskLoc* QuorlMaskLocNew(int32_t num_contexts);
QuorlMaskLoc* QuorlMaskLocDup(const QuorlMaskLoc* mask);
QuorlMaskLoc* QuorlMaskLocFree(QuorlMaskLoc* mask);

// Between a nucleotide sequence of this length and one of its reading frames, 1 to 3 and -1 to -3.
// Residues have whole codons.
SeqRange residues_of_bases(SeqRange bases, int32_t frame, int32_t length);
SeqRange bases_of_residues(SeqRange residues, int32_t frame, int32_t length);
// Between nucleotide coordinates and those of the six frames of translated queries.
int16_t QuorlMaskLocDNAToProtein(QuorlMaskLoc* mask, const QuorlQueryInfo* query_info);
int16_t QuorlMaskLocProteinToDNA(QuorlMaskLoc* mask, const QuorlQueryInfo* query_info);

}  // namespace quorl

// Masked stretches of the queries: lists of ranges, one for each query context.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"
#include "search_core/engine/sequence_block.h"

namespace quorl {

struct Quorl_Message;
struct SQuorlFilterOptions;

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

// The unmasked stretches of all valid contexts, in coordinates of the concatenated queries.
int16_t QUORL_ComplementMaskLocations(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                      const QuorlMaskLoc* mask, QuorlSeqLoc** complement_out);

// Runs the filters of the options over one sequence.
int16_t QuorlSetUp_Filter(QuorlProgramNumber program, const uint8_t* sequence, int32_t length,
                          int32_t offset, const SQuorlFilterOptions* filter_options,
                          QuorlSeqLoc** locs_out, Quorl_Message** message_out);
// Filters every context of the queries and joins the result with their lower-case mask, which is
// taken out of the block.
int16_t QuorlSetUp_GetFilteringLocations(QuorlSequenceBlk* query_blk,
                                         const QuorlQueryInfo* query_info,
                                         QuorlProgramNumber program,
                                         const SQuorlFilterOptions* filter_options,
                                         QuorlMaskLoc** mask_out, Quorl_Message** message_out);

// Overwrites the ranges with N or X. `reverse` turns them to the other strand first; positions are
// lowered by `offset`.
void Quorl_MaskTheResidues(uint8_t* buffer, int32_t length, bool is_nucleotide,
                           const QuorlSeqLoc* locs, bool reverse, int32_t offset);
void Quorl_MaskUnsupportedAA(QuorlSequenceBlk* seq_blk, uint8_t min_invalid);
void QuorlSetUp_MaskQuery(QuorlSequenceBlk* query_blk, const QuorlQueryInfo* query_info,
                          const QuorlMaskLoc* mask, QuorlProgramNumber program);

}  // namespace quorl
